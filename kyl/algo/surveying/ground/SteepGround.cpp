// A roof and the top of a bank look alike to the cones: both lie too high to be reached from the ground below. But a
// building gains its height at once, at its walls, and a bank on its way up. So the cells that the cones miss are
// gathered into regions, and each region tells by its heights what it is.
#include "kyl/algo/surveying/ground/SteepGround_internal.h"

#include <algorithm>
#include <limits>

#include "kyl/algo/surveying/ground/GroundWalks_internal.h"

namespace kyl::Algo::Surveying {
namespace {

constexpr double LeastClimb = 2.0;  // of a bank, in heights of its edge. In airborne scans roofs have 1, hillsides 14
constexpr int RuggedMargin = 4;     // cells around a bank, where the ground is as uneven

// From one node to the next.
double SteepestRise(const SelPrcGroundGrid& grid) { return grid.m_Step / grid.m_TanAngle; }

// The other cells up to so many columns and rows away.
template <class Visit>
void ForEachBeside(const SelPrcGroundGrid& grid, GridIndex cell, int reach, const Visit& visit) {
    for (int i = cell.i - reach; i <= cell.i + reach; ++i)
        for (int j = cell.j - reach; j <= cell.j + reach; ++j)
            if (grid.HasCell({i, j}) && (i != cell.i || j != cell.j)) visit(GridIndex{i, j});
}

// The value that a share of all others lies below.
double Quantile(std::vector<double>& values, double share) {
    const auto at = values.begin() + std::ptrdiff_t(share * double(values.size() - 1));
    std::ranges::nth_element(values, at);
    return *at;
}

class BankSearch {
public:
    BankSearch(const SelPrcGroundGrid& grid, const HeightRaster& ground)
        : m_Grid(grid), m_Ground(ground), m_IsMissed(grid.m_Nodes.size()) {
        ForEachCell(grid, [&](GridIndex cell) {
            m_IsMissed[grid.Offset(cell)] =
                IsKnown(cell) && std::ranges::all_of(SelPrcGroundGrid::Corners(cell), [&](GridIndex at) {
                    return grid.Node(at).Position.z < Height(cell);
                });
        });
    }

    // By the offsets of the cells; empty when there are none.
    std::vector<bool> Find() {
        std::vector<bool> isSteep, isSeen(m_IsMissed.size());
        ForEachCell(m_Grid, [&](GridIndex seed) {
            if (!m_IsMissed[m_Grid.Offset(seed)] || isSeen[m_Grid.Offset(seed)]) return;
            const std::vector<GridIndex> region = Gather(seed, isSeen);
            if (!IsBank(region)) return;
            isSteep.resize(m_IsMissed.size());
            for (const GridIndex cell : region) {
                isSteep[m_Grid.Offset(cell)] = true;
                ForEachBeside(m_Grid, cell, RuggedMargin, [&](GridIndex next) {
                    if (IsKnown(next)) isSteep[m_Grid.Offset(next)] = true;
                });
            }
        });
        return isSteep;
    }

private:
    double Height(GridIndex cell) const { return m_Ground.At(cell.i, cell.j); }
    bool IsKnown(GridIndex cell) const { return Height(cell) != HeightRaster::Unknown; }

    std::vector<GridIndex> Gather(GridIndex seed, std::vector<bool>& isSeen) const {
        std::vector<GridIndex> region{seed};
        isSeen[m_Grid.Offset(seed)] = true;
        for (std::size_t n = 0; n < region.size(); ++n)
            ForEachBeside(m_Grid, GridIndex(region[n]), 1, [&](GridIndex next) {
                if (!m_IsMissed[m_Grid.Offset(next)] || isSeen[m_Grid.Offset(next)]) return;
                isSeen[m_Grid.Offset(next)] = true;
                region.push_back(next);
            });
        return region;
    }

    // Whether a region climbs far higher than its edge stands above the ground beside it.
    bool IsBank(const std::vector<GridIndex>& region) const {
        std::vector<double> heights, edge;
        for (const GridIndex cell : region) {
            heights.push_back(Height(cell));
            double rise = 0.0;
            ForEachBeside(m_Grid, cell, 1, [&](GridIndex next) {
                const bool isAcross = next.i != cell.i && next.j != cell.j;
                if (!isAcross && IsKnown(next) && !m_IsMissed[m_Grid.Offset(next)])
                    rise = std::max(rise, Height(cell) - Height(next));
            });
            if (rise > 0.0) edge.push_back(rise);
        }
        if (edge.empty()) return false;
        const double climb = Quantile(heights, 0.9) - Quantile(heights, 0.1);
        return climb > std::max(LeastClimb * Quantile(edge, 0.5), SteepestRise(m_Grid));
    }

    const SelPrcGroundGrid& m_Grid;
    const HeightRaster& m_Ground;
    std::vector<bool> m_IsMissed;  // known ground, above all corners of its cell
};

}  // namespace

void LayOnSteepGround(SelPrcGroundGrid& grid, const VoxOcExplo3D& root, SteepGround where, Thermometer* progress) {
    SelPrcLowestPoints lowest(grid);
    lowest.Walk(root);
    HeightRaster ground = std::move(lowest.m_Heights);
    RemoveRaised(ground, 0.5 * SteepestRise(grid), progress);
    grid.m_IsSteep =
        where == SteepGround::Anywhere ? std::vector<bool>(grid.m_Nodes.size(), true) : BankSearch(grid, ground).Find();
    if (grid.m_IsSteep.empty()) return;

    HeightRaster surface = ground;
    FillGaps(surface);
    std::vector<GridIndex> around;  // the up to four cells that share a node
    for (int i = 0; i < grid.m_ColumnCount; ++i) {
        for (int j = 0; j < grid.m_RowCount; ++j) {
            around.clear();
            for (const GridIndex cell : SelPrcGroundGrid::Corners({i - 1, j - 1}))
                if (grid.HasCell(cell)) around.push_back(cell);
            if (std::ranges::none_of(around, [&](GridIndex cell) { return grid.IsSteep(cell); })) continue;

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

void ComputeClearances(SelPrcGroundGrid& grid, double margin) {
    const double gentleRise = 0.5 * SteepestRise(grid);
    ForEachCell(grid, [&](GridIndex cell) {
        GroundCellRecord* const record = grid.Node(cell).Record;
        if (!record || !grid.IsSteep(cell)) return;
        double low = std::numeric_limits<double>::max(), high = std::numeric_limits<double>::lowest();
        for (const GridIndex at : SelPrcGroundGrid::Corners(cell)) {
            low = std::min(low, grid.Node(at).Position.z);
            high = std::max(high, grid.Node(at).Position.z);
        }
        record->m_Clearance = 2.0 * margin + (gentleRise + high - low) / 2.0;
        record->m_Threshold = high + record->m_Clearance;
    });
}

}  // namespace kyl::Algo::Surveying
