// A snapshot of the parts of a cloud: what belongs to which part, without the points.
//
//     GCloud::SplitEDataContainer before;
//     cloud.DuplicateSplitEDataToContainer(before);
//     ...                                    // move points between parts
//     cloud.ApplySplitEDataContainer(before);  // undo
//
// It fits its cloud as long as no stored point comes or goes. Copies share the numbers of the points, and so does the
// cloud after ApplySplitEDataContainer, until one of them is changed by the operations of GCloud.
#pragma once

#include <cstdint>
#include <memory>
#include <vector>

#include "kyl/data/cloud/GCloud.h"
#include "kyl/data/cloud/split/SplitEDataTable.h"
#include "kyl/data/SplitEData.h"
#include "kyl/platform/Span.h"

namespace kyl::Data::Cloud {

class GCloud::SplitEDataContainer : public SplitEData::ISplitEDataContainerBase {
public:
    const GCloud* Cloud = nullptr;                                           // that it was taken from
    std::vector<std::shared_ptr<GCloudExtraDataContainer>> EDataContainers;  // one for each subset
    SplitEDataTable Table;

    std::unique_ptr<SplitEDataContainer> DuplicateEData() const;       // a copy that shares nothing
    std::uint64_t GetSplitEDataEltsNumber(unsigned short part) const;  // 0 for a part that doesn't exist
    int SetSplitEDataColor(unsigned short part, unsigned color);       // always 1

    // Bytes of the numbers of points that only snapshots keep. The clouds must be alive.
    static std::uint64_t GetMemorySize(Collection::Span<SplitEDataContainer* const> containers);
};

bool IsSplitEDataContainerCompatible(const GCloud::SplitEDataContainer& container, const GCloud& cloud);

}  // namespace kyl::Data::Cloud
