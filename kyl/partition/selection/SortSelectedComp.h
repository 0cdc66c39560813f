// Brings listed points into the order in which they are stored, for loops that then run through memory.
#pragma once

#include <algorithm>
#include <cstdint>
#include <utility>

#include "kyl/foundation/TBBHelper.h"
#include "kyl/partition/selection/Select.h"
#include "kyl/platform/table/TableCluster.h"

namespace kyl {

// By the address of the subset, then by that of the point.
template <class Record>
struct LessPointerIn {
    bool operator()(const Record& a, const Record& b) const {
        const auto key = [](const Record& record) {
            return std::pair(reinterpret_cast<std::uintptr_t>(record.m_Subset),
                             reinterpret_cast<std::uintptr_t>(record.m_Comp));
        };
        return key(a) < key(b);
    }
};
using LessPointerInSelectedComp = LessPointerIn<Partition::Selection::SelectedComp>;

namespace Data::Cloud {
using LessPointerInLightSelectedComp = LessPointerIn<Partition::Selection::LightSelectedComp>;
}

namespace Collection {

// Each cluster by itself, on all cores: the table as a whole doesn't end up sorted.
template <class Record, class Order>
void SortEachClusterInTableClusterOf(TableClusterOf<Record>& table, Order order) {
    Multithread::TBBHelper::ParallelForEach(
        Multithread::Indices(0, table.GetClusterCount(), 1), [&](std::size_t cluster) {
            const std::size_t start = cluster * table.GetClusterSize();
            Record* const first = &table[start];
            std::sort(first, first + std::min(table.GetClusterSize(), table.size() - start), order);
        });
}

}  // namespace Collection
}  // namespace kyl
