// How much each vertex of a mesh sticks out, and the removal of single vertices: what decimation and the removal of
// spikes share. Meanwhile every vertex carries a record at its Scratch pointer.
//
//     const GPCritere::Scope records(mesh, 0.0);
//     if (GPCritere::RecordOf(*v)->Criterion < limit && GPCritere::SuppressionPoint(v, gone, 0, around, mesh, nullptr))
//         delete v;
#pragma once

#include <cstdint>
#include <vector>

#include "kyl/data/primitive/MeshVertex.h"
#include "kyl/Fwd.h"

namespace kyl::Data::Primitive {
class TriangleSearch;
}

namespace kyl::Data::Surface {

struct GPCritereData {
    enum Status : std::uint8_t {
        Candidate = 0,
        Fixed = 1,     // on a border, or where the mesh is no oriented manifold: never removed or moved
        Rejected = 2,  // its removal was refused in this run
    };

    std::vector<MeshVertex*> Neighbours;  // each once, in an order that doesn't depend on addresses
    std::vector<Triangle*> Fan;           // each once
    double TotalAngle = 0.0;              // of the fan, at the vertex
    double DihedralSum = 0.0;             // of the angles between the normals at its edges
    double Criterion = 0.0;               // the angle deficit, scaled: 0 where the surface can be unrolled
    double DihedralRatio = 0.0;           // DihedralSum / (4 TotalAngle)
    double Flatness = 0.0;       // 1 in the mean plane of the neighbours, down to -1 when far beyond all of them
    double Displacement = 0.0;   // how far it has been moved, for those who move it
    double PlaneDistance = 0.0;  // from that plane
    Status State = Candidate;
};

class GPCritere {
public:
    static GPCritereData* RecordOf(const MeshVertex& v) { return static_cast<GPCritereData*>(v.Scratch); }  // or null

    // The life of the records, in this order.
    static void CalculVoisinage(GPolyhedron& mesh);  // makes them, with neighbours, fan and state
    // Deletes the vertices that no triangle uses, and measures the others.
    static void DebutFonction(GPolyhedron& mesh, double displacement);
    static void FinFonction(GPolyhedron& mesh);  // releases those that there are

    class Scope {  // the first two at its start, the third at its end
    public:
        Scope(GPolyhedron& mesh, double displacement);
        ~Scope() { FinFonction(m_Mesh); }
        Scope(const Scope&) = delete;
        Scope& operator=(const Scope&) = delete;

    private:
        GPolyhedron& m_Mesh;
    };

    // Builders; they make the records that are missing. PointNotInTriangle when the vertex is no corner.
    struct Borders {
        enum : int { Ignore = 0, Fix = 1 };
    };
    static void AddTriangleToPoint(Triangle& t, MeshVertex& v, int borders);
    static void AjoutTriangle(Triangle& t, int borders);                 // that, for its three corners
    static void BuildPointFan(Triangle& t, MeshVertex& v, int borders);  // adds all that are linked around the vertex
    static void BuildTriangleFans(Triangle& t, int borders);             // that, for its three corners
    // Fan and neighbours anew, from the last triangle of the fan that still has the vertex.
    static void RebuildPointFan(MeshVertex& v);

    // Measures a vertex that isn't fixed anew, from its fan and neighbours.
    static void CalculCriterePoint(MeshVertex& v);

    // Takes a vertex and its fan out of the mesh, fills the hole, and measures the neighbours anew; they get the corner
    // attribute. The vertex is appended to "removed", and is the caller's to delete: 1. "neighbours" comes empty and
    // gets them. The type has no effect. The search, which may be null, is kept in step.
    //
    // 0, and the surface is as it was: the vertex or a neighbour is fixed, all triangles around the fan touch fixed
    // vertices, it has more than 42 triangles, or the hole can't be closed with triangles that have an area.
    static int SuppressionPoint(MeshVertex* v, std::vector<MeshVertex*>& removed, int type,
                                std::vector<MeshVertex*>& neighbours, GPolyhedron& mesh,
                                Primitive::TriangleSearch* search);
};

}  // namespace kyl::Data::Surface
