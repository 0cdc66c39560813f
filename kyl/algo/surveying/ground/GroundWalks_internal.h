// The other walks over the cloud that work with the ground grid.
#pragma once

#include "kyl/algo/surveying/ground/GroundOpening_internal.h"
#include "kyl/algo/surveying/ground/SelPrcGroundGrid_internal.h"
#include "kyl/platform/table/TableCluster.h"

namespace kyl::Algo::Surveying {

// Finds the lowest point of each cell.
class SelPrcLowestPoints : public Partition::Selection::SelectProc3D {
public:
    std::vector<LightSelectedComp> m_Points;  // by the offsets of the cells; m_Comp is null where there is none
    HeightRaster m_Heights;

    explicit SelPrcLowestPoints(const SelPrcGroundGrid& grid);
    void Walk(const VoxOcExplo3D& root);
    SelProc_VoxSelectedOutput VoxSelected(VoxOcExplo3D* cell) const;
    SelProc_CompSelectedOutput CompSelected(void* point, const GCloudSubset* subset, SelectedComp*);

private:
    const SelPrcGroundGrid& m_Grid;
};

// Sorts the points by the thresholds of their cells. Those of the ground are also appended to the cells' records.
class SelPrcGroundCellExtract : public Partition::Selection::SelectProc3D {
public:
    struct Wanted {  // which tables are filled
        bool Ground = false, Above = false, Other = false;
    };
    using Table = Collection::TableClusterOf<LightSelectedComp>;

    Table m_GroundTable, m_AboveTable;
    Table m_OtherTable;  // outside the box, or excluded

    SelPrcGroundCellExtract(std::size_t pointCount, SelPrcGroundGrid& grid, Wanted wanted, Thermometer* thermometer)
        : m_Grid(grid), m_Wanted(wanted), m_Progress(thermometer, double(pointCount)) {}
    void Walk(const VoxOcExplo3D& root);
    SelProc_VoxSelectedOutput VoxSelected(VoxOcExplo3D* cell);
    SelProc_CompSelectedOutput CompSelected(void* point, const GCloudSubset* subset, SelectedComp*);

private:
    SelPrcGroundGrid& m_Grid;
    Wanted m_Wanted;
    General::ThermProgress m_Progress;
};

// How far the corners of a cell, and the points in the cube around them, lie from their mean plane. The corners are
// defined nodes, or the points that define them.
struct CellNoise {
    std::size_t PointCount = 0;  // with the corners; 0 when any points there would lie in a plane
    double SumOfSquares = 0.0;
};
CellNoise MeasureCellNoise(const SelPrcGroundGrid& grid, GridIndex cell, bool byDefiningPoints,
                           const VoxOcExplo3D& root);

}  // namespace kyl::Algo::Surveying
