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

}  // namespace kyl::Data::Cloud
