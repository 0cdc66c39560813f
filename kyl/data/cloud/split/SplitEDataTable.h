// The parts into which a cloud is divided for cleaning and splitting. Part i has the colour word Colors[i] and
// EltsNumbers[i] points; each point carries the number of its part as CloudSplitColorExtraData. Numbers beyond the
// table, which come with files and from earlier tables, stand for the first part.
#pragma once

#include <cstdint>
#include <vector>

namespace kyl::Data::Cloud {

struct SplitEDataTable {
    std::vector<std::uint32_t> Colors;
    std::vector<std::uint64_t> EltsNumbers;

    std::uint16_t PartWith(std::uint16_t number) const { return number < Colors.size() ? number : 0; }
};

// Returns the number of the new part. There are 65536 parts at most: then none is added, and the last one's number is
// returned.
std::uint16_t AddSplitPart(SplitEDataTable& table, std::uint32_t color, std::uint64_t count);

}  // namespace kyl::Data::Cloud
