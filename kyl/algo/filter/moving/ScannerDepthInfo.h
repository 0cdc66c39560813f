// What MovingObjectsFilter knows about one scanner position, and its record in a stream: for callers who keep the
// depth maps in a file, and bring them back one at a time.
//
//     bytes    content, little-endian
//     1        the version, 0
//     24       the position
//     4 + 8v   v, and the depths
//     49       the box, see GBBox::SaveBin
//     4 + 4m   m, and the ids of the overlapping scans
#pragma once

#include <cstdint>
#include <limits>
#include <unordered_map>
#include <vector>

#include "kyl/data/primitive/GBBox.h"

namespace kyl::Algo::Filter::Details {

struct ScannerDepthInfo {
    using IdMap = std::unordered_map<const ScannerDepthInfo*, std::uint32_t>;
    using ScanMap = std::unordered_map<std::uint32_t, const ScannerDepthInfo*>;

    static constexpr double EmptyCell = std::numeric_limits<double>::max();

    GPointDouble Position;
    // The distance of the nearest point in each direction, row by row. Rows run from straight up to straight down,
    // columns around z from -x on. Without any cell while it isn't held in memory.
    std::vector<double> DepthMap;
    GBBox BoundingBox;                                      // of the position and its points
    std::vector<const ScannerDepthInfo*> OverlappingScans;  // borrowed: the others whose boxes meet this one

    ScannerDepthInfo(const GPointDouble& position, std::uint32_t side, bool holdDepthMap);

    // False when the stream fails, or is damaged: then what was written or read before stays. The ids are the caller's;
    // one that a map lacks throws std::out_of_range. Loading appends to the overlapping scans.
    bool Save(IO::ReadWrite& stream, const IdMap& ids) const;
    bool Load(IO::ReadWrite& stream, const ScanMap& scans);
    bool LoadWithoutDepthMap(IO::ReadWrite& stream, const ScanMap& scans);
    bool LoadDepthMap(IO::ReadWrite& stream, std::uint64_t recordPosition);
    std::uint64_t GetSizeInFile(std::uint32_t side) const;  // with a map of that side, held or not
};

}  // namespace kyl::Algo::Filter::Details
