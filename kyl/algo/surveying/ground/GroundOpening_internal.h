// Tells steep ground from what stands on it, by a progressive morphological filter of a raster of heights.
#pragma once

#include <limits>
#include <vector>

#include "kyl/Fwd.h"

namespace kyl::Algo::Surveying {

struct HeightRaster {
    static constexpr double Unknown = std::numeric_limits<double>::infinity();

    int ColumnCount, RowCount;
    std::vector<double> Heights;  // column by column

    HeightRaster(int columnCount, int rowCount)
        : ColumnCount(columnCount),
          RowCount(rowCount),
          Heights(std::size_t(columnCount) * std::size_t(rowCount), Unknown) {}

    std::size_t Offset(int column, int row) const {
        return std::size_t(column) * std::size_t(RowCount) + std::size_t(row);
    }
    double& At(int column, int row) { return Heights[Offset(column, row)]; }
    double At(int column, int row) const { return Heights[Offset(column, row)]; }
};

// Makes unknown what is raised above all around it: by more than the steepest rise of the ground from one cell to the
// next, times the number of cells from its edge to its middle, or by walls on nearly all sides. A slope isn't, however
// steep, since it goes on upwards, nor is a crest that slopes lead up to. The step is the width of a cell, and the
// noise the standard deviation of the points.
void RemoveRaised(HeightRaster& surface, double step, double steepestRise, double noise,
                  Thermometer* progress = nullptr);

// Spans what is unknown smoothly. Without any height, all stay unknown.
void FillGaps(HeightRaster& surface);

}  // namespace kyl::Algo::Surveying
