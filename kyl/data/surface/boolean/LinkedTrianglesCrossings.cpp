// Two triangles cross where an edge of one pierces the other. Places are rounded, so neighbours always cross by a
// trace: what counts is how far the edge would have to move to be clear.
#include <algorithm>
#include <array>
#include <cstdint>
#include <functional>
#include <utility>
#include <vector>

#include "kyl/data/primitive/GBBox.h"
#include "kyl/data/surface/boolean/BoxTree_internal.h"
#include "kyl/data/surface/boolean/LinkedTriangles_internal.h"
#include "kyl/foundation/TBBHelper.h"

namespace kyl::Data::Surface::Details {

namespace {

using Corners = std::array<GPointDouble, 3>;

bool DoesPierce(const GPointDouble& from, const GPointDouble& to, const Corners& triangle, const GVector3& normal,
                double margin) {
    const double start = Dot(from - triangle[0], normal), end = Dot(to - triangle[0], normal);
    if (!(std::min(start, end) < -margin && std::max(start, end) > margin)) return false;
    const GPointDouble place = from + start / (start - end) * (to - from);
    for (int k = 0; k < 3; ++k) {
        const GVector3 side = triangle[(k + 1) % 3] - triangle[k];
        if (!(Dot(Cross(side, place - triangle[k]), normal) > margin * side.Length())) return false;
    }
    return true;
}

bool DoCross(const Corners& a, const Corners& b, double margin) {
    for (const auto& [own, other] : {std::pair(&a, &b), std::pair(&b, &a)}) {
        const GVector3 normal((*other)[0], (*other)[1], (*other)[2], true);
        for (int k = 0; k < 3; ++k)
            if (DoesPierce((*own)[k], (*own)[(k + 1) % 3], *other, normal, margin)) return true;
    }
    return false;
}

}  // namespace

std::size_t LinkedTriangles::CountCrossings(const std::vector<bool>& isAtPlace, double margin) const {
    const std::uint32_t count = std::uint32_t(Corners.size() / 3);
    const auto cornersOf = [&](std::uint32_t t) {
        return std::array{Places[Corners[3 * t]], Places[Corners[3 * t + 1]], Places[Corners[3 * t + 2]]};
    };
    const auto boxAround = [&](std::uint32_t t) {
        GBBox box;
        for (const GPointDouble& p : cornersOf(t)) box.Update(p);
        return box;
    };
    std::vector<std::uint32_t> atPlaces;
    std::vector<bool> isChosen(count);
    for (std::uint32_t t = 0; t < count; ++t) {
        if (Corners[3 * t] == Nowhere) continue;
        isChosen[t] = isAtPlace[Corners[3 * t]] || isAtPlace[Corners[3 * t + 1]] || isAtPlace[Corners[3 * t + 2]];
        if (isChosen[t]) atPlaces.push_back(t);
    }
    const BoxTree tree(atPlaces, boxAround);
    return Multithread::TBBHelper::ParallelReduce(
        Multithread::Indices<std::uint32_t>(0, count, 256), std::size_t{0},
        [&](const auto& chunk, std::size_t found) {
            for (const std::uint32_t t : chunk) {
                if (Corners[3 * t] == Nowhere) continue;
                tree.ForEachMeeting(boxAround(t), [&](std::uint32_t u) {
                    if (u != t && (u < t || !isChosen[t])) found += DoCross(cornersOf(t), cornersOf(u), margin);
                });
            }
            return found;
        },
        std::plus(), nullptr);
}

}  // namespace kyl::Data::Surface::Details
