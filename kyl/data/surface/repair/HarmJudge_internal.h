// Tells whether an operation has made a mesh worse. Whatever repairs, reduces, smooths or joins asks it, keeps the
// better mesh of the two, and reports what it couldn't do.
//
//     const HarmJudge judge(mesh, reach);  // before; keeps the places and corners only
//     Smooth(mesh);
//     if (judge.FindHarm(mesh).IsAny()) mesh = former;
//
// Where a mesh has pieces, judge each by itself: one that fails then costs nothing but itself.
//
// Faults that the mesh had from the beginning are no harm, also where they have moved a little, or where the triangles
// at them were split. Only triangles that aren't the same as before are searched for crossings, folds and lost surface:
// that takes one or two microseconds for each, on one core.
#pragma once

#include <cstddef>
#include <cstdint>
#include <utility>
#include <vector>

#include "kyl/data/surface/repair/EdgeTable_internal.h"
#include "kyl/Fwd.h"

namespace kyl::Data::Surface::Details {

// What a mesh has more of than before.
struct Harm {
    double OpenLength = 0.0;          // of edges with one triangle
    double NonManifoldLength = 0.0;   // of edges with more than two
    double TurnedLength = 0.0;        // of edges whose two triangles face opposite ways
    std::size_t PinchedVertices = 0;  // with several fans of triangles, but for those at non-manifold edges
    std::size_t Crossings = 0;        // pairs of triangles that run through each other
    std::size_t Folds = 0;            // pairs of neighbours that lie on each other, and triangles that are there twice
    double LostArea = 0.0;            // of the former surface, farther than the reach from the new one: estimated
    double AddedArea = 0.0;  // of the new surface, farther than that from the former one, as where a hole was filled
    // The triangles of the new mesh that cross, are folded or are added, by ascending indices.
    std::vector<std::uint32_t> Triangles;
    std::vector<std::uint32_t> Twisted;  // those of them that cross or are folded

    // Added surface is none: whether it is right depends on the operation.
    bool IsAny() const {
        return OpenLength + NonManifoldLength + TurnedLength + LostArea > 0.0 ||
               PinchedVertices + Crossings + Folds > 0;
    }
};

// The gauges may be null. After a stop, the searches that have one throw Exception::E_Escape.
class HarmJudge {
public:
    // The surface may move by the reach. What lies closer to another part of the mesh may vanish unseen.
    HarmJudge(const GPolyhedron& before, double reach) : m_Before(before), m_Reach(reach) {}
    // Of two that are to become one.
    HarmJudge(const GPolyhedron& before, const GPolyhedron& joined, double reach);
    void SetReach(double reach) { m_Reach = reach; }  // where only the work tells how far it went

    Harm FindHarm(const GPolyhedron& after, Thermometer* progress = nullptr) const;
    double FindLostArea(const GPolyhedron& after) const;  // only that, in less time
    std::vector<GPointDouble> FindLostPlaces(
        const GPolyhedron& after, Thermometer* progress = nullptr) const;  // samples of the former surface there
    // Only those of Harm::Twisted that the former mesh hadn't: takes a small part of that time. Also those at an edge
    // through which more triangles run one way than the other, though some have vertices of their own in the same
    // places.
    std::vector<std::uint32_t> FindTwisted(const GPolyhedron& after) const { return FindTwisted(after, nullptr); }
    std::vector<std::uint32_t> FindTwisted(const GPolyhedron& after, Thermometer* progress) const;
    // The same, as pairs, which may have one triangle of the former mesh; in ascending order. Of two meshes that were
    // joined, those that both judges find are new, though each of the two triangles may have been in one mesh.
    using Pair = std::pair<std::uint32_t, std::uint32_t>;
    std::vector<Pair> FindTwistedPairs(const GPolyhedron& after, Thermometer* progress = nullptr) const;
    // The same for the triangles that are added.
    std::vector<std::uint32_t> FindAdded(const GPolyhedron& after) const;

private:
    double GetTolerance(const MeshShape& after) const;

    MeshShape m_Before;
    double m_Reach;
};

}  // namespace kyl::Data::Surface::Details
