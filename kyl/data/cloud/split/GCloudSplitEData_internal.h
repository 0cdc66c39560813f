// For the operations on parts of clouds: walks over points with the numbers of their parts.
#pragma once

#include <cstdint>
#include <vector>

#include "kyl/data/cloud/CloudCursor.h"
#include "kyl/data/cloud/GCloud.h"
#include "kyl/data/cloud/storage/GCloudExtraDataContainer.h"
#include "kyl/data/extradata/CloudExtraDataTypes.h"

namespace kyl::Data::Cloud {

// For each subset the number of the part of each stored point. Null for subsets that have none, and no point either.
using PartNumbers = std::vector<GCloud::Container>;

inline int SplitEDataTypeId() { return General::GetFactoryTypeId<ExtraData::CloudSplitColorExtraData>(); }

inline std::uint16_t* PartOf(const PartNumbers& numbers, std::size_t subset, std::size_t position) {
    return static_cast<std::uint16_t*>(numbers[subset]->GetElm(position));
}

// Calls visit(subset, position, part) for the points with the indices first up to, not including, last.
template <class Visit>
void ForEachPart(const GCloud& cloud, const PartNumbers& numbers, std::uint64_t first, std::uint64_t last,
                 const Visit& visit) {
    CloudCursor cursor(cloud, first);
    for (std::uint64_t i = first; i < last; ++i, cursor.Increment()) {
        const std::uint32_t subset = cursor.GetSubsetIndex();
        visit(subset, cursor.GetPosition(), *PartOf(numbers, subset, cursor.GetPosition()));
    }
}

// For a selection that a user has drawn, whose outputs are clones of the cloud: nobody can mean what isn't shown, so
// hidden points go to the rejected ones.
void RejectHidden(const GCloud& cloud, GCloud& selected, GCloud& rejected);
// Ends any selection with such outputs, or null: both get the cloud's parts, and are compacted.
void FinishSelection(const GCloud& cloud, GCloud* selected, GCloud* rejected);

void CountPointsOfParts(const GCloud& cloud, const PartNumbers& numbers, SplitEDataTable& table);

}  // namespace kyl::Data::Cloud
