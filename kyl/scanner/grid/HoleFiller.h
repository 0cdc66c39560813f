// Closes the small holes of a grid with cells on the plane of their rims. New cells have no normal, and a score of 0.
#pragma once

#include "kyl/scanner/grid/iS3_Grid.h"

namespace kyl {

class GridHex;

class HoleFiller {
public:
    // The grid is borrowed. See IsSmallTriangle for the factor.
    HoleFiller(GridHex* grid, double maxHoleSize, double maxTriangleFactor)
        : m_Grid(grid), m_MaxHoleSizeSq(maxHoleSize * maxHoleSize), m_MaxTriangleFactor(maxTriangleFactor) {}

    // Fills the hole in which the seed lies, beside a cell: if its rim is closed, has small triangles only, and lies
    // within the hole size of the seed, as seen along the viewing axis.
    void Fill(const GPoint2DIndex& seed);
    void FillAll();  // from every empty slot, line by line

private:
    GridHex* m_Grid;
    double m_MaxHoleSizeSq;
    double m_MaxTriangleFactor;
};

}  // namespace kyl
