// A roof and the top of a bank look alike to the cones: both lie too high to be reached from the ground below. So once
// the strays below the ground are gone, the cones have done their work, and the lowest points of the cells take over.
#include "kyl/algo/surveying/ground/SteepGround_internal.h"

#include <algorithm>
#include <limits>

#include "kyl/algo/surveying/ground/GroundWalks_internal.h"

namespace kyl::Algo::Surveying {
namespace {

// Of the steepest rise: with less, humps are lost, and with more, low bushes are ground.
constexpr double Gentle = 0.3;
constexpr double MostRisen = 0.6;  // half a step away from a node, of what the ground rises across the cell
constexpr double MostBent = 1.5;   // there, of the bends around: terraces finer than the grid hardly show in its nodes

// From one node to the next.
double SteepestRise(const SelPrcGroundGrid& grid) { return grid.m_Step / grid.m_TanAngle; }

// The most by which the surface turns up or down at a corner of the cell, from one node to the next.
double BendAround(const SelPrcGroundGrid& grid, GridIndex cell) {
    double largest = 0.0;
    const auto add = [&](GridIndex before, GridIndex at, GridIndex after) {
        if (!grid.HasNode(before) || !grid.HasNode(after)) return;
        const double middle = 0.5 * (grid.Node(before).Position.z + grid.Node(after).Position.z);
        largest = std::max(largest, 2.0 * std::abs(grid.Node(at).Position.z - middle));
    };
    for (const GridIndex at : SelPrcGroundGrid::Corners(cell)) {
        add({at.i - 1, at.j}, at, {at.i + 1, at.j});
        add({at.i, at.j - 1}, at, {at.i, at.j + 1});
    }
    return largest;
}

}  // namespace

void LayOnSteepGround(SelPrcGroundGrid& grid, const VoxOcExplo3D& root, double noise, Thermometer* progress) {
    SelPrcLowestPoints lowest(grid);
    lowest.Walk(root);
    HeightRaster ground = std::move(lowest.m_Heights);
    RemoveRaised(ground, grid.m_Step, 0.5 * SteepestRise(grid), noise, progress);

    HeightRaster surface = ground;
    FillGaps(surface);
    std::vector<GridIndex> around;  // the up to four cells that share a node
    for (int i = 0; i < grid.m_ColumnCount; ++i) {
        for (int j = 0; j < grid.m_RowCount; ++j) {
            around.clear();
            for (const GridIndex cell : SelPrcGroundGrid::Corners({i - 1, j - 1}))
                if (grid.HasCell(cell)) around.push_back(cell);

            GroundNode& node = grid.Node({i, j});
            node.Record = nullptr;
            double heights = 0.0;
            for (const GridIndex cell : around) {
                heights += surface.At(cell.i, cell.j);
                if (ground.At(cell.i, cell.j) != HeightRaster::Unknown)
                    grid.Link({i, j}).m_Point = lowest.m_Points[grid.Offset(cell)];
            }
            node.Position.z = heights / double(around.size());
        }
    }
}

void ComputeClearances(SelPrcGroundGrid& grid, double noise) {
    const double gentleRise = Gentle * SteepestRise(grid);
    ForEachCell(grid, [&](GridIndex cell) {
        GroundCellRecord* const record = grid.Node(cell).Record;
        if (!record) return;
        double low = std::numeric_limits<double>::max(), high = std::numeric_limits<double>::lowest();
        for (const GridIndex at : SelPrcGroundGrid::Corners(cell)) {
            low = std::min(low, grid.Node(at).Position.z);
            high = std::max(high, grid.Node(at).Position.z);
        }
        record->m_Clearance =
            2.0 * noise + gentleRise / 2.0 + std::min(MostRisen * (high - low), MostBent * BendAround(grid, cell));
        record->m_Threshold = high + record->m_Clearance;
    });
}

}  // namespace kyl::Algo::Surveying
