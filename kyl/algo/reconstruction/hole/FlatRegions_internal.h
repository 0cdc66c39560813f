// Patches for holes whose borders lie in a plane, as a cut leaves them, with the islands in them. Where a patch stands
// steeply on the mesh, the border may leave that plane by a twentieth of its size.
#pragma once

#include <span>
#include <unordered_map>
#include <vector>

#include "kyl/algo/reconstruction/hole/FaceRegion_internal.h"
#include "kyl/algo/reconstruction/hole/MeshHole.h"

namespace kyl::Data::Surface {
class MeshCore;
}

namespace kyl::Algo::Reconstruction::Details {

// A border that faces the other way and lies within another one belongs to that: what is filled is the ring between
// them. A border stays out where a patch would lie on the triangles beside it, as on a flat sheet, or touch the patch
// of a hole that stays out.
class FlatRegions {
public:
    // The squared length holds for new edges; 0: any. The mesh may get its search octree.
    FlatRegions(const std::vector<const MeshHole*>& holes, double maxSqEdgeLength, Data::Surface::Mesh& mesh);
    const std::vector<const MeshHole*>& GetOtherHoles() const { return m_OtherHoles; }
    // With vertices of their own. Returns those of the holes' mesh for them.
    std::unordered_map<const MeshHole::MeshVertex*, MeshHole::MeshVertex*> AppendTo(
        Data::Surface::MeshCore& mesh) const;

private:
    struct Patch {
        Patch(std::span<const MeshHole* const> holes, const GVector3& normal, double tolerance);
        bool Crosses(Data::Surface::Mesh& mesh) const;

        std::vector<const MeshHole*> Holes;
        std::vector<MeshHole::MeshVertex*> Corners;
        Region Inside;
    };

    void LeaveOutWhatTouchesOthers();

    std::vector<Patch> m_Patches;
    std::vector<const MeshHole*> m_OtherHoles;
};

}  // namespace kyl::Algo::Reconstruction::Details
