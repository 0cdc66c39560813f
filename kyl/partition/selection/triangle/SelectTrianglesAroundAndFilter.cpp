/*
 * Walks the octree of the mesh with two tests in a row, where what meets the ball around the
 * centroid goes on to a lambda that drops the seed, asks the filter, keeps the pointer and ends
 * the walk once enough are found.
 */
#include "kyl/partition/selection/triangle/SelectTrianglesAroundAndFilter.h"

#include "kyl/data/primitive/Triangle.h"
#include "kyl/data/surface/Mesh.h"
#include "kyl/partition/selection/CombineSelection.h"
#include "kyl/partition/selection/SelectInto_internal.h"
#include "kyl/partition/selection/SelectWalk.h"
#include "kyl/partition/selection/triangle/SelectProcTri.h"

namespace kyl::Partition::Selection {

std::vector<const Triangle*> SelectTrianglesAroundAndFilter(const Mesh& mesh, std::uint32_t triangleIndex,
                                                            const std::function<bool(std::uint32_t)>& filter,
                                                            std::uint32_t maxCount, double radius) {
    std::vector<const Triangle*> found;
    if (!mesh.HasSpaceTree(Mesh::SpaceTreeWaitMode::Wait)) return found;

    const Triangle& seed = mesh.GetTriangle(triangleIndex);
    SelPrcTriSph ball(mesh.Convert(), radius, (seed.Corner(0) + seed.Corner(1) + seed.Corner(2)) / 3.0,
                      SelectProcTri::WithInside);
    SelectElements take([&](void* triangle, const GCloudSubset*, SelectedComp*) {
        const Triangle* const t = static_cast<const Triangle*>(triangle);
        // The seed contains the centre of the ball, so it is dropped here, before the filter is
        // asked.
        if (t == &seed || !filter(t->TableIndex)) return SelProc_CompOut;
        found.push_back(t);
        // The size is compared after the push: with maxCount 7, the seventh triangle gives 7 < 7
        // and ends the walk.
        return found.size() < maxCount ? SelProc_CompIn : SelProc_CompStopIn;
    });
    CombineSelection<SelPrcTriSph&, decltype(take)&> takeInBall(ball, take);
    Select(Octree3D::ConstructVoxOcExplo3D(mesh), takeInBall);
    return found;
}

}  // namespace kyl::Partition::Selection
