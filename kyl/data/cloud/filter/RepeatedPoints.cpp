#include "kyl/data/cloud/filter/RepeatedPoints_internal.h"

#include <oneapi/tbb/parallel_sort.h>

#include <algorithm>
#include <cstdint>
#include <iterator>
#include <tuple>
#include <vector>

#include "kyl/data/cloud/CloudRange.h"
#include "kyl/data/cloud/GCloud.h"
#include "kyl/data/cloud/PointCloud.h"
#include "kyl/data/cloud/ScopeOctreeRegen.h"
#include "kyl/data/primitive/PointInfo.h"

namespace kyl::Data::Cloud {

PointCloud WithoutRepeatedPoints(const PointCloud& cloud) {
    struct Entry {
        GPointDouble Place;
        GCloudPointRef Reference;
    };
    std::vector<Entry> entries;
    entries.reserve(cloud.GetPointCount());
    const CloudRange points(cloud, Component::Coordinate());
    for (auto it = points.begin(), end = points.end(); it != end; ++it) {
        const auto& cursor = it.GetCursor();
        if ((*it).IsValid()) entries.push_back({*it, {cursor.GetSubsetIndex(), std::uint32_t(cursor.GetPosition())}});
    }
    const auto placeOf = [](const Entry& e) { return std::tuple(e.Place.x, e.Place.y, e.Place.z); };
    oneapi::tbb::parallel_sort(entries.begin(), entries.end(), [&](const Entry& a, const Entry& b) {
        if (a.Place.x != b.Place.x) return a.Place.x < b.Place.x;  // settles nearly all
        return std::tuple(placeOf(a), a.Reference.Subset, a.Reference.Position) <
               std::tuple(placeOf(b), b.Reference.Subset, b.Reference.Position);
    });
    const auto isRepeated = [&](const Entry& a, const Entry& b) { return placeOf(a) == placeOf(b); };
    auto next = std::adjacent_find(entries.begin(), entries.end(), isRepeated);
    if (next == entries.end()) return cloud;

    PointCloud result = cloud.Clone();
    const ScopeOctreeRegen octree(result.Convert());
    for (++next; next != entries.end(); ++next)
        if (isRepeated(*std::prev(next), *next)) result.Convert().SetBit(next->Reference, false);
    return result;
}

}  // namespace kyl::Data::Cloud
