// Medians and ranks, which don't care how far away a stray lies.
#include "kyl/data/cloud/Bulk.h"

#include <algorithm>
#include <limits>
#include <tuple>

#include "kyl/data/cloud/CloudCore.h"
#include "kyl/data/cloud/CloudRange.h"
#include "kyl/data/primitive/GBBox.h"

namespace kyl::Data::Cloud {

namespace {

void KeepValidPlaces(std::vector<GPointDouble>& points) {
    const auto key = [](const GPointDouble& p) { return std::tuple(p.x, p.y, p.z); };
    std::erase_if(points, [](const GPointDouble& p) { return !p.IsValid(); });
    std::ranges::sort(points, {}, key);
    points.erase(std::ranges::unique(points, {}, key).begin(), points.end());
}

// The cube reaches the point of that rank by distance.
Bulk Enclose(std::vector<GPointDouble>& points, std::size_t rank) {
    if (points.empty()) return {};
    const auto select = [&](std::size_t n, const auto& measure) {
        std::ranges::nth_element(points, points.begin() + std::ptrdiff_t(n), {}, measure);
        return measure(points[n]);
    };
    Bulk bulk;
    for (int a = 0; a < 3; ++a) bulk.Centre[a] = select(points.size() / 2, [a](const GPointDouble& p) { return p[a]; });
    bulk.Reach = select(rank, [&](const GPointDouble& p) { return (p - bulk.Centre).MaxAbs(); });
    return bulk;
}

}  // namespace

std::vector<GPointDouble> SamplePlaces(const GCloud& cloud, std::uint64_t wanted) {
    const std::uint64_t count = CoreOf(cloud).GetNumber();
    wanted = std::min(wanted, count);
    std::vector<GPointDouble> sample;
    for (std::uint64_t i = 0; i < wanted; ++i) {
        // One of each stretch, but not always its first: the rows of a grid may be as long as the stretches.
        const std::uint64_t index = i * count / wanted + i * 7919 % (count / wanted);
        for (const GPointDouble& p : CloudRange(cloud, index, index + 1, Component::Coordinate())) sample.push_back(p);
    }
    KeepValidPlaces(sample);
    return sample;
}

Bulk FindMajority(std::vector<GPointDouble> points) {
    KeepValidPlaces(points);
    return Enclose(points, points.size() / 2);
}

Bulk FindBulk(const GCloud& cloud) {
    std::vector<GPointDouble> sample = SamplePlaces(cloud, 1000);
    const std::size_t n = sample.size(), spared = std::max(n / 20, std::min<std::size_t>(n / 4, 5));
    Bulk bulk = Enclose(sample, n - 1 - spared);
    if (bulk.Reach == 0.0) bulk.Reach = std::numeric_limits<double>::infinity();
    return bulk;
}

GBBox ComputeBoxWithoutStrays(const GCloud& cloud) {
    const Bulk bulk = FindBulk(cloud);
    const GPointDouble lower = CoreOf(cloud).GetLowerPoint(), upper = CoreOf(cloud).GetUpperPoint();
    if (CoreOf(cloud).GetNumber() > 0 && lower.x <= upper.x && bulk.IsNear(lower) && bulk.IsNear(upper))
        return {lower, upper};
    GBBox box;
    for (const GPointDouble& p : CloudRange(cloud, Component::Coordinate()))
        if (bulk.IsNear(p)) box.Update(p);
    return box;
}

}  // namespace kyl::Data::Cloud
