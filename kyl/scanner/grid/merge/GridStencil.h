// What a merge notes about some cells of a grid.
#pragma once

#include <cstdint>
#include <cstdlib>
#include <vector>

#include "kyl/scanner/grid/iS3_Grid.h"

namespace kyl {

template <class T>
using GridStencil = iS3_Grid<T>;

namespace MergeHexGrids {

// What becomes of a cell that another grid covers too. Above 0 its grid gives it away, below 0 it keeps it: the other
// grid's cell has the opposite mark. From -1 to 1 both keep theirs, as a seam.
enum WhereToInsert : std::int32_t {
    NearInnerBorder = -4,
    InnerBorder = -3,  // of the overlap, where the grid goes on
    Keep = -2,         // the other grid saw it no better
    InnerBorderSeam = -1,
    Seam = 0,
    OuterBorderSeam = 1,
    Yield = 2,
    OuterBorder = 3,  // of the overlap, where the grid ends or has a step
    NearOuterBorder = 4,
    BesideBand = 6,  // only in a transfer, see ComputeTransferBand
};

using Marks = GridStencil<WhereToInsert>;

// The steps to all cells within so many rings, the cell itself among them, by rising i, then j.
inline std::vector<GPoint2DIndex> HexDisc(int radius) {
    std::vector<GPoint2DIndex> disc;
    for (int i = -std::max(radius, 0); i <= radius; ++i)
        for (int j = -radius; j <= radius; ++j)
            if (std::abs(i + j) <= radius) disc.push_back({i, j});
    return disc;
}

}  // namespace MergeHexGrids
}  // namespace kyl
