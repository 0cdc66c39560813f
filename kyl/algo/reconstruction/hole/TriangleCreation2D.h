// Turns the ears of a hole into triangles of its mesh, for fillers that choose the ears themselves. An ear is given by
// the cell before its corner: it joins the vertex of that cell, of the next one, and of the one after.
//
//     TriangleCreation2D::InOut inOut{.Mesh = &mesh, .Cell = ear};
//     if (TriangleCreation2D::AddSingleTriangle({}, inOut)) border.RemoveCell(ear->Next);
#pragma once

#include <memory>
#include <vector>

#include "kyl/data/primitive/TriangleSearch.h"
#include "kyl/data/surface/MeshExt.h"
#include "kyl/data/surface/volume/KylContTriExtList.h"

namespace kyl::Algo::Reconstruction::Details {

struct TriangleCreation2D {
    struct Input {
        bool IsHoleClockwise = true;  // the corners of triangles run against the border, as they must to fit a mesh
        bool SetInternalAttribute = false;
        bool IsSimulation = false;        // only the border changes
        bool StopIfIntersection = false;  // refuses triangles that would cut those of NearTriangles
        double Tension = 0.0;             // unless it is 0, NewTriangles get what is made
        bool IsLastTriangle = false;      // the ear is all that is left of the border
    };
    struct InOut {
        using MeshVertex = Data::Primitive::MeshVertex;
        using Triangle = Data::Primitive::Triangle;

        Data::Surface::MeshExt* Mesh = nullptr;
        Data::Surface::KylContTriExtCell* Cell = nullptr;
        // These may be null, but for the last one in a simulation, whose border needs the vertices.
        Data::Primitive::TriangleSearch* TriangleSearch = nullptr;  // learns of all new triangles
        std::vector<Triangle*>* NearTriangles = nullptr;            // get all new triangles but the last
        std::vector<Triangle*>* NewTriangles = nullptr;
        std::vector<std::unique_ptr<MeshVertex>>* NewVertices = nullptr;
    };

    // Both close an ear, or give false and change nothing.
    // With one triangle, which becomes that of the cell. It is for the caller to take the corner out of the border.
    static bool AddSingleTriangle(const Input& iParam, InOut& ioParam);
    // With two, for a mesh that has the third side already. Their new vertex takes the place of the corner.
    static bool AddDoubleTriangles(const Input& iParam, InOut& ioParam);
    // Gives a new triangle to the mesh, and to all that keep account of it.
    static void AddTriangle(const Input& iParam, InOut& ioParam, std::unique_ptr<Data::Primitive::Triangle> triangle);

    // Where AddDoubleTriangles puts its vertex: that far over the ear, in lengths of the third side, and a fifth of the
    // way from there to the corner.
    static constexpr double LiftOfNewVertex = 0.05;
    static Math::Algebra::GPointDouble GetNewCorner(const Data::Surface::KylContTriExtCell& cell, bool isHoleClockwise);
};

}  // namespace kyl::Algo::Reconstruction::Details
