#include "kyl/algo/meshhealing/CrossingPairs_internal.h"

#include "kyl/data/surface/iS3_IntersectionTriTri.h"
#include "kyl/data/surface/MeshCore.h"
#include "kyl/data/surface/MeshEdit.h"
#include "kyl/data/surface/repair/ClearSurface_internal.h"
#include "kyl/platform/table/TableBits.h"

namespace kyl::Algo::MeshHealing::Details {

std::vector<std::pair<std::uint32_t, std::uint32_t>> FindCrossingPairs(MeshCore& mesh, Thermometer* progress) {
    using Crossing = Data::Surface::iS3_IntersectionTriTri;
    const Data::Surface::MeshEdit edit(mesh, Data::Surface::MeshEdit::Octree::Drop);  // it may be that of other places
    if (Data::Surface::Details::IsSurelyClear(mesh, progress)) return {};
    Collection::QuickTableOfBit isCrossing(mesh.Triangles.size());
    std::vector<Crossing> found;
    Crossing::GetIntersections(mesh, isCrossing, found, progress);
    std::vector<std::pair<std::uint32_t, std::uint32_t>> pairs;
    for (const Crossing& crossing : found) pairs.emplace_back(crossing.First->TableIndex, crossing.Second->TableIndex);
    return pairs;
}

}  // namespace kyl::Algo::MeshHealing::Details
