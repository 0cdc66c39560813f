// The parts into which a cloud is divided for cleaning and splitting. Part i has the colour word Colors[i] and
// EltsNumbers[i] points; each point carries the number of its part as CloudSplitColorExtraData.
#pragma once

#include <cstdint>
#include <vector>

namespace kyl::Data::Cloud {

struct SplitEDataTable {
    std::vector<std::uint32_t> Colors;
    std::vector<std::uint64_t> EltsNumbers;
};

// Returns the number of the new part. There are 65536 parts at most: then none is added, and the last one's number is
// returned.
std::uint16_t AddSplitPart(SplitEDataTable& table, std::uint32_t color, std::uint64_t count);

}  // namespace kyl::Data::Cloud
