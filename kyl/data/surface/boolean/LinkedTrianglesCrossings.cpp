#include <algorithm>
#include <array>
#include <cstdint>
#include <functional>
#include <vector>

#include "kyl/data/primitive/GBBox.h"
#include "kyl/data/surface/boolean/DeepCrossing_internal.h"
#include "kyl/data/surface/boolean/LinkedTriangles_internal.h"
#include "kyl/data/surface/repair/FanTree_internal.h"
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
    MeshShape shape;
    shape.Places = Places;
    shape.Corners.resize(count);
    const auto cornersOf = [&](std::uint32_t t) {
        const auto& [a, b, c] = shape.Corners[t];
        return std::array{Places[a], Places[b], Places[c]};
    };
    std::vector<std::uint32_t> atPlaces;
    std::vector<TriangleWithNormal> chosen;
    std::vector<std::uint32_t> numbers(count, Nowhere);  // among the chosen ones
    GBBox aroundChosen;
    for (std::uint32_t t = 0; t < count; ++t) {
        if (Corners[3 * t] == Nowhere) continue;
        const auto& [a, b, c] = shape.Corners[t] = {Corners[3 * t], Corners[3 * t + 1], Corners[3 * t + 2]};
        if (!isAtPlace[a] && !isAtPlace[b] && !isAtPlace[c]) continue;
        numbers[t] = std::uint32_t(atPlaces.size());
        atPlaces.push_back(t);
        aroundChosen += BoxAround(cornersOf(t));
    }
    if (atPlaces.empty()) return 0;
    chosen.reserve(atPlaces.size());
    for (const std::uint32_t t : atPlaces) chosen.emplace_back(cornersOf(t));
    const FanTree tree(shape, atPlaces, gauge);
    std::vector<std::uint32_t> others;
    for (std::uint32_t t = 0; t < count; ++t)
        if (Corners[3 * t] != Nowhere && numbers[t] == Nowhere &&
            BoxAround(cornersOf(t)).Intersects(aroundChosen, false))
            others.push_back(t);
    const std::uint32_t chosenCount = std::uint32_t(atPlaces.size());
    const std::size_t all = Multithread::TBBHelper::ParallelReduce(
        Multithread::Indices<std::uint32_t>(0, chosenCount + std::uint32_t(others.size()), 256), std::size_t{0},
        [&](const auto& chunk, std::size_t found) {
            const auto countThrough = [&](std::uint32_t t, const TriangleWithNormal& own, std::uint32_t from) {
                const auto visit = [&](std::uint32_t u) {
                    found += DoCrossDeeply(own, chosen[numbers[u]], margin);
                    return found < most;
                };
                tree.ForEachThrough(t, visit, from);
            };
            for (const std::uint32_t i : chunk) {
                if (found >= most) break;
                if (i < chosenCount) {
                    const std::uint32_t t = tree.GetOrder()[i];
                    countThrough(t, chosen[numbers[t]], i + 1);
                } else {
                    const std::uint32_t t = others[i - chosenCount];
                    countThrough(t, TriangleWithNormal(cornersOf(t)), 0);
                }
            }
            return found;
        },
        std::plus(), gauge);
    return std::min(all, most);
}

}  // namespace kyl::Data::Surface::Details
