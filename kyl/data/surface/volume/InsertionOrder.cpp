// A biased randomized insertion order (BRIO). Neighbours should come one after another, so that memory is near; but
// early points should be spread over the whole, so that few tetrahedra are built in vain. So the points are dealt at
// random into rounds, each eight times as large as the one before, and within a round they follow the Morton curve.
#include <oneapi/tbb/parallel_sort.h>

#include <algorithm>
#include <bit>

#include "kyl/data/primitive/GBBox.h"
#include "kyl/data/surface/volume/InsertionOrder_internal.h"
#include "kyl/foundation/TBBHelper.h"
#include "kyl/math/geometry/MortonCode_internal.h"
#include "kyl/math/Scalars_internal.h"
#include "kyl/math/Vectors_internal.h"
#include "kyl/platform/LargeArray.h"

namespace kyl::Data::Surface {

using Multithread::Indices;
using Multithread::TBBHelper::ParallelForEach;
using Multithread::TBBHelper::ParallelReduce;

namespace {

struct Entry {
    std::uint64_t Place;
    std::uint32_t Point, Round;
};

}  // namespace

InsertionOrder::InsertionOrder(std::span<const GPointDouble> points) {
    const auto widen = [&](const auto& chunk, GBBox part) {
        for (const std::size_t i : chunk)
            if (IsFinite(points[i])) part.Update(points[i]);
        return part;
    };
    const GBBox box =
        ParallelReduce(Indices(points), GBBox(), widen, [](const GBBox& a, const GBBox& b) { return a + b; });
    const GPointDouble low = box.GetLowerPt(), high = box.GetUpperPt();
    constexpr double last = 65535.0;  // cell on each axis
    const double scale = last / std::max((high - low).MaxAbs(), 1e-300);
    const auto cell = [&](double d) { return std::uint32_t(std::clamp(d * scale, 0.0, last)); };

    LargeArray<Entry> entries(points.size());
    ParallelForEach(Indices(points), [&](std::size_t i) {
        const GVector3 d = IsFinite(points[i]) ? points[i] - low : GVector3();
        // The steps of SplitMix64 make a random number of the index. Each three leading zeros, with a chance of an
        // eighth, move the point to an earlier round.
        const std::uint64_t random = (i + 1) * 0x9e3779b97f4a7c15u;
        entries[i] = {Math::MortonCode(cell(d.x), cell(d.y), cell(d.z)), std::uint32_t(i),
                      std::uint32_t(std::countl_zero((random ^ random >> 29) * 0xbf58476d1ce4e5b9u) / 3)};
    });
    tbb::parallel_sort(entries.begin(), entries.end(), [](const Entry& a, const Entry& b) {
        return a.Round != b.Round ? a.Round > b.Round : a.Place != b.Place ? a.Place < b.Place : a.Point < b.Point;
    });

    Points.resize(points.size());
    ParallelForEach(Indices(points), [&](std::size_t i) { Points[i] = entries[i].Point; });
    for (auto next = entries.begin(); next != entries.end();) {
        next = std::upper_bound(next, entries.end(), *next,
                                [](const Entry& a, const Entry& b) { return a.Round > b.Round; });
        RoundEnds.push_back(std::uint32_t(next - entries.begin()));
    }
}

}  // namespace kyl::Data::Surface
