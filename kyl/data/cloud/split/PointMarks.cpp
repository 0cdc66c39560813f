#include "kyl/data/cloud/split/PointMarks_internal.h"

#include <cassert>

#include "kyl/data/cloud/ScopeOctreeRegen.h"

namespace kyl::Data::Cloud {
namespace {

// For each subset, by storage positions.
std::vector<Collection::QuickTableOfBit> BitsOf(const GCloud& cloud, const PointMarks& marks) {
    assert(marks.size() == cloud.GetNumber());
    std::vector<Collection::QuickTableOfBit> bits;
    for (const GCloudSubset* const subset : cloud.GetSubsets()) bits.emplace_back(subset->GetTotalNumber());
    const auto mark = [&](std::size_t i, const PointInfo& point) {
        if (marks[i]) bits[point.Subset->GetIndexInCloud()].SwitchOnShared(point.Index);
    };
    ParallelForEachPoint(cloud, nullptr, mark, Component::CloudPointInfo());
    return bits;
}

}  // namespace

void KeepMarked(GCloud& cloud, const PointMarks& marks) {
    const auto bits = BitsOf(cloud, marks);
    const ScopeOctreeRegen scope(cloud);
    for (std::size_t s = 0; s < bits.size(); ++s) cloud.GetSubsets()[s]->ApplyBitTable(bits[s]);
}

MarkedAndOthers SplitByMarks(const GCloud& cloud, const PointMarks& marks) {
    const auto bits = BitsOf(cloud, marks);
    MarkedAndOthers parts{cloud.GetClone(), cloud.GetClone()};
    for (std::size_t s = 0; s < bits.size(); ++s) {
        Collection::QuickTableOfBit others = cloud.GetSubsets()[s]->GetBitTableConst();
        others -= bits[s];
        parts.Marked.Convert().GetSubsets()[s]->ApplyBitTable(bits[s]);
        parts.Others.Convert().GetSubsets()[s]->ApplyBitTable(others);
    }
    return parts;
}

}  // namespace kyl::Data::Cloud
