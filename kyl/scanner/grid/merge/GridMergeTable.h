// Shares a surface out among the grids that cover it, so that each place is left to the grid that saw it best.
//
// Along the seams both keep some rings of cells, at the same heights: there the grids' meshes can be stitched. The work
// is linear in the new grid, and runs on the calling thread.
#pragma once

#include <cstdint>
#include <vector>

#include "kyl/platform/table/TableSimple.h"
#include "kyl/scanner/grid/GridOptions.h"

namespace kyl {

class GridHex;

class GridMergeTable {
public:
    explicit GridMergeTable(const Scanner::GridOptions& options) : m_Options(options) {}

    void SetAlreadyMergedGrids(const Collection::TableSimpleOf<GridHex>& table);  // borrowed, as all grids here
    // Changes the grid, and those whose boxes come within MaxMergingDist of its own. From then on it is one of the
    // merged grids.
    void MergeInto(GridHex& grid);

    // For each grid: 1 when a merge changed it, or when it joined others and came near none of them.
    std::vector<std::uint32_t> updatedGrids;

private:
    std::vector<GridHex*> m_Grids;
    Scanner::GridOptions m_Options;
};

}  // namespace kyl
