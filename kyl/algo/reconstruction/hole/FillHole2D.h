// Closes a hole as it is seen along one direction: cuts off ears that overlap nothing there, well shaped ones first.
//
//     FillHole2D::Compute({}, {&mesh, &hole});
//
// The hole is empty afterwards. When filling fails, the triangles made so far stay, and the hole is what is still open.
//
// A tension bends the patch by the normals of the border's vertices. Compute them first: without, it bends too
// little or not at all.
#pragma once

#include "kyl/algo/reconstruction/hole/FillHole.h"
#include "kyl/math/GVector3.h"

namespace kyl::Algo::Reconstruction {

class FillHole2DExt {
public:
    struct Input {
        std::optional<double> MaxTriLength = {};                    // of the sides of all ears but the last
        std::optional<Math::Algebra::GVector3> ViewDirection = {};  // else across the mean plane of the border
        bool StopIfIntersection = false;                            // no triangle that cuts the mesh
        double Tension = 0.0;  // other than 0: the patch becomes a smooth surface, as tight as that
        General::Thermometer* ProgressBar = nullptr;
        bool CheckDirection = true;  // else the border must turn anticlockwise about the view direction
        bool DoVoronoi = true;       // Delaunay triangles, as long as there are some
        bool CheckTopology = true;   // an ear whose third side is an edge of the mesh gets a new vertex
        // Fills only what would face the view direction, which is needed: inner holes, and the bays of an outline. That
        // ends as FillingFailed when it is convex.
        bool DoConvexContour = false;
        bool IsHoleClockwise = true;  // new triangles run against the border, as they must in a MeshHole of a mesh
        bool IsSimulation = false;    // uses up the hole, but leaves the mesh alone
        bool SetInternalAttribute = false;  // of new triangles
        bool StopIfFolding = false;  // with StopIfIntersection: no triangle either that lies on one beside the hole
    };
    struct InOut {
        Data::Surface::Mesh* Mesh = nullptr;
        MeshHole* Hole = nullptr;
        Data::Primitive::TriangleSearch* TriangleSearch = nullptr;  // of the mesh, learns of new triangles; or null
    };
    static FillHole::ExitCode Compute(const Input& iParam, const InOut& ioParam);
};

class FillHole2D {
public:
    struct Input {  // as above
        std::optional<double> MaxTriLength = {};
        std::optional<Math::Algebra::GVector3> ViewDirection = {};
        bool StopIfIntersection = false;
        double Tension = 0.0;
        General::Thermometer* ProgressBar = nullptr;
    };
    using InOut = FillHole::InOut;
    static FillHole::ExitCode Compute(const Input& iParam, const InOut& ioParam);
};

}  // namespace kyl::Algo::Reconstruction
