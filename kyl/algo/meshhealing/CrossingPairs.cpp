#include "kyl/algo/meshhealing/CrossingPairs_internal.h"

#include <array>

#include "kyl/data/primitive/Triangle.h"
#include "kyl/data/surface/boolean/DeepCrossing_internal.h"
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

std::vector<std::pair<std::uint32_t, std::uint32_t>> FindDeepCrossingPairs(MeshCore& mesh, double depth,
                                                                           Thermometer* progress) {
    const auto cornersOf = [&mesh](std::uint32_t i) {
        const Triangle& t = *mesh.Triangles[i];
        return std::array{t.Corner(0), t.Corner(1), t.Corner(2)};
    };
    auto pairs = FindCrossingPairs(mesh, progress);
    std::erase_if(pairs, [&](const auto& pair) {
        return !Data::Surface::Details::DoCrossDeeply(cornersOf(pair.first), cornersOf(pair.second), depth);
    });
    return pairs;
}

}  // namespace kyl::Algo::MeshHealing::Details
