#include <algorithm>
#include <array>
#include <cmath>
#include <cstdint>
#include <functional>
#include <vector>

#include "kyl/data/primitive/GBBox.h"
#include "kyl/data/surface/boolean/DeepCrossing_internal.h"
#include "kyl/data/surface/boolean/LinkedTriangles_internal.h"
#include "kyl/data/surface/boolean/SliverTree_internal.h"
#include "kyl/foundation/TBBHelper.h"

namespace kyl::Data::Surface::Details {

namespace {

GBBox BoxAround(const std::array<GPointDouble, 3>& triangle) {
    GBBox box;
    for (const GPointDouble& p : triangle) box.Update(p);
    return box;
}

}  // namespace

std::size_t LinkedTriangles::CountCrossings(const std::vector<bool>& isAtPlace, double margin, std::size_t most,
                                            Thermometer* gauge) const {
    const std::uint32_t count = std::uint32_t(Corners.size() / 3);
    const auto cornersOf = [&](std::uint32_t t) {
        return std::array{Places[Corners[3 * t]], Places[Corners[3 * t + 1]], Places[Corners[3 * t + 2]]};
    };
    std::vector<std::uint32_t> atPlaces;
    std::vector<bool> isChosen(count);
    for (std::uint32_t t = 0; t < count; ++t) {
        if (Corners[3 * t] == Nowhere) continue;
        isChosen[t] = isAtPlace[Corners[3 * t]] || isAtPlace[Corners[3 * t + 1]] || isAtPlace[Corners[3 * t + 2]];
        if (isChosen[t]) atPlaces.push_back(t);
    }
    std::vector<TriangleWithNormal> chosen;
    std::vector<std::uint32_t> indices;
    chosen.reserve(atPlaces.size());
    GBBox aroundChosen;
    for (const std::uint32_t t : atPlaces) {
        indices.push_back(std::uint32_t(chosen.size()));
        chosen.emplace_back(cornersOf(t));
        aroundChosen += BoxAround(chosen.back().Corners);
    }
    const SliverTree tree(
        indices, [&](std::uint32_t i) { return chosen[i].Corners; }, 0.0, gauge);
    const std::size_t all = Multithread::TBBHelper::ParallelReduce(
        Multithread::Indices<std::uint32_t>(0, count, 256), std::size_t{0},
        [&](const auto& chunk, std::size_t found) {
            for (const std::uint32_t t : chunk) {
                if (found >= most) break;
                if (Corners[3 * t] == Nowhere || !BoxAround(cornersOf(t)).Intersects(aroundChosen, false)) continue;
                const TriangleWithNormal own(cornersOf(t));
                tree.ForEach(SliverTree::Wanted::Through, own.Corners, [&](std::uint32_t i) {
                    const std::uint32_t u = atPlaces[i];
                    if (u != t && (u < t || !isChosen[t])) found += DoCrossDeeply(own, chosen[i], margin);
                });
            }
            return found;
        },
        std::plus(), gauge);
    return std::min(all, most);
}

}  // namespace kyl::Data::Surface::Details
