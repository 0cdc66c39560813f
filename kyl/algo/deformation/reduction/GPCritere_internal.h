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
#include "kyl/data/surface/MeshCore.h"
#include "kyl/Fwd.h"
#include "kyl/platform/Pool.h"

namespace kyl::Data::Surface::Details {
class CrossingSearch;
}
namespace kyl::General {
class ThermProgress;
}

namespace kyl::Data::Surface {

struct GPCritereData : PooledObject {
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
    std::size_t MeasuredFan = 0;  // the size of the fan when the criterion was computed
};

class GPCritere {
public:
    static GPCritereData* RecordOf(const MeshVertex& v) { return static_cast<GPCritereData*>(v.Scratch); }  // or null

    // The life of the records, in this order.
    static void CalculVoisinage(MeshCore& mesh);  // makes them, with neighbours, fan and state
    // Deletes the vertices that no triangle uses, and measures the others.
    static void DebutFonction(MeshCore& mesh, double displacement);
    static void FinFonction(MeshCore& mesh);  // releases those that there are

    class Scope {  // the first two at its start, the third at its end
    public:
        // The progress isn't advanced, but tells of a stop.
        Scope(MeshCore& mesh, double displacement, General::ThermProgress* progress = nullptr);
        ~Scope() { FinFonction(m_Mesh); }
        Scope(const Scope&) = delete;
        Scope& operator=(const Scope&) = delete;

    private:
        MeshCore& m_Mesh;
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

    // What the triangles behind a vertex may cross if its own cross others already.
    enum class Tangled {
        Refused,  // none
        NoWorse,  // no more than these: such a vertex needs the removal most
    };
    static constexpr std::size_t LargestFan = 42;  // into the hole of a larger one, the filler would put new vertices
    // Takes a vertex and its fan out of the mesh, fills the hole, and measures the neighbours anew; they get the corner
    // attribute. The vertex is appended to "removed", and is the caller's to delete: 1. "neighbours" comes empty and
    // gets them. The type has no effect. The search, which may be null, is kept in step.
    //
    // 0, and the surface is as it was: the vertex or a neighbour is fixed, all triangles around the fan touch fixed
    // vertices, it has more than LargestFan triangles, or the hole can't be closed with triangles that have an area.
    // Nor may these lie on their neighbours or, with a search, cross others, or more than the fan did: see Tangled.
    // Given how far the surface may move, it is also 0 when that would go farther, and tells how far.
    static int SuppressionPoint(MeshVertex* v, std::vector<MeshVertex*>& removed, int type,
                                std::vector<MeshVertex*>& neighbours, MeshCore& mesh, Details::CrossingSearch* search,
                                Tangled tangled = Tangled::NoWorse, double* mostMoved = nullptr);

    // ---- Spikes (GPCritereSpikes.cpp). The records exist. Searches may be null, and are kept in step.
    struct SpikeType {  // which vertices go
        enum : int {
            All = -4,
            RoughlyFlat = -3,
            NearlyFlat = -2,
            Flat = -1,
            None = 0,
            Low = 1,  // the sharpest spikes
            Intermediate = 2,
            High = 3,  // blunt ones too
        };
    };
    struct SpikeOptions {
        int Passes = 1;
        int Propagation = 0;  // how many rings around a removed spike are judged at once
        int Type = SpikeType::None;
        bool Flip = false;  // sharp edges, at vertices that don't stick out
        // Vertices farther than this from the mean plane of their neighbours go too; if it is negative, those nearer.
        double PlaneThreshold = 0.0;
        bool Relax = false;                 // spikes that can't go are moved to that plane
        double MaximumDisplacement = -2.0;  // if it is positive, Displacement stays between 0 and this
    };
    struct SpikeCounts {
        unsigned Removed = 0;
        unsigned Moved = 0;  // a vertex counts each time

        bool operator==(const SpikeCounts&) const = default;
    };
    enum class Action { Keep = 0, RemoveAndSpread = 1, Flip = 2, Remove = 3 };

    static SpikeCounts RemoveSpikes(GPolyhedron& mesh, const SpikeOptions& options, General::ThermProgress* progress);
    static Action ClassifyPoint(const MeshVertex& v, const SpikeOptions& options);
    // Does what the vertex's class asks for, and adds to the counts. Vertices that it removes are deleted.
    static void TreatPoint(MeshVertex& v, GPolyhedron& mesh, Details::CrossingSearch* search,
                           const SpikeOptions& options, SpikeCounts& counts);
    // Flips an edge at the vertex whose normals differ by more than the angle, and goes on around it to that depth.
    static void FlipAroundPoint(MeshVertex& v, double threshold, int depth, Details::CrossingSearch* search);
    // Moves it that part of the way to the mean plane of its neighbours; 0: all the way. False when there is no such
    // plane, or its Displacement is 0 or the maximum.
    static bool RelaxPoint(MeshVertex& v, double maximum, double factor, Details::CrossingSearch* search);
};

namespace Details {

// What GPolyhedron::Decimate does, for triangles that face alike. The caller looks after what the mesh carries, and may
// have attached the records, some of them rejected.
void Decimate(GPolyhedron& mesh, int count, General::ThermProgress* progress);

}  // namespace Details
}  // namespace kyl::Data::Surface
