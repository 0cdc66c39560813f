// Tells whether an operation has made a mesh worse: where triangles cross or are folded, and where surface is lost.
//
//     const HarmJudge judge(mesh, reach);  // before; keeps the places and corners only
//     Smooth(mesh);
//     if (!judge.FindTwisted(mesh).empty()) return ExitCode::TrianglesCross;
//
// Faults that the mesh had from the beginning are no harm, also where they have moved a little, or where the triangles
// at them were split. Only triangles that aren't the same as before are searched for crossings, folds and lost surface:
// that takes one or two microseconds for each, on one core.
#pragma once

#include <cstdint>
#include <utility>
#include <vector>

#include "kyl/data/surface/repair/EdgeTable_internal.h"
#include "kyl/Fwd.h"

namespace kyl::Data::Surface::Details {

// The gauges may be null. After a stop, the searches that have one throw Exception::E_Escape.
class HarmJudge {
public:
    // The surface may move by the reach. What lies closer to another part of the mesh may vanish unseen.
    HarmJudge(const GPolyhedron& before, double reach) : m_Before(before), m_Reach(reach) {}
    // Of two that are to become one.
    HarmJudge(const GPolyhedron& before, const GPolyhedron& joined, double reach);
    void SetReach(double reach) { m_Reach = reach; }  // where only the work tells how far it went

    // Of the former surface, farther than the reach from the new one: estimated.
    double FindLostArea(const GPolyhedron& after) const;
    std::vector<GPointDouble> FindLostPlaces(const GPolyhedron& after,
                                             Thermometer* progress = nullptr) const;  // samples of it
    // The new triangles that run through others, lie on a neighbour, or are there twice. Also those at an edge through
    // which more triangles run one way than the other, though some have vertices of their own in the same places.
    std::vector<std::uint32_t> FindTwisted(const GPolyhedron& after) const { return FindTwisted(after, nullptr); }
    std::vector<std::uint32_t> FindTwisted(const GPolyhedron& after, Thermometer* progress) const;
    // The same, as pairs, which may have one triangle of the former mesh; in ascending order. Of two meshes that were
    // joined, those that both judges find are new, though each of the two triangles may have been in one mesh.
    using Pair = std::pair<std::uint32_t, std::uint32_t>;
    std::vector<Pair> FindTwistedPairs(const GPolyhedron& after, Thermometer* progress = nullptr) const {
        return FindTwistedPairs(after, {}, progress);
    }
    // Only those with a triangle that isn't in a mesh which was judged already.
    std::vector<Pair> FindTwistedPairs(const GPolyhedron& after, const MeshShape& judged, Thermometer* progress) const;
    // The triangles farther from the former surface than the reach, as where a hole was filled.
    std::vector<std::uint32_t> FindAdded(const GPolyhedron& after) const;

private:
    double GetTolerance(const MeshShape& after) const;

    MeshShape m_Before;
    double m_Reach;
};

}  // namespace kyl::Data::Surface::Details
