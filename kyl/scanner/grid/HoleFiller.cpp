// A wall follower walks along the cells with the empty side on its left. Around a hole its turns add up to one full
// turn to the left, around the grid's outline to one to the right. A second one then spirals through the empty slots,
// and fills them. What it cuts off on its way is a smaller hole, with a rim and a plane of its own.
#include "kyl/scanner/grid/HoleFiller.h"

#include <optional>

#include "kyl/algo/approximation/BestPlaneAlongZDirection.h"
#include "kyl/data/feature/fitted/FPlane.h"
#include "kyl/scanner/grid/GridHex.h"

namespace kyl {

namespace {

using Data::Feature::FPlane;

// Directions count in sixths of a turn, clockwise from the first axis.
constexpr int Left = 5, SharpRight = 2, Back = 3, FullTurn = 6;

GPoint2DIndex StepOf(int direction) { return HexNeighbours[std::size_t(direction + 4) % 6]; }

int TurnBetween(int from, int to) {  // from -2 to 3
    const int turn = (to - from + FullTurn) % FullTurn;
    return turn > Back ? turn - FullTurn : turn;
}

// Walks on the cells, or on the empty slots, and keeps the other kind to its left.
class BoundaryIterator {
public:
    enum class Ground { Cells, EmptySlots };

    // It begins as if it had just come along the boundary.
    BoundaryIterator(const GridHex& grid, Ground ground, GPoint2DIndex start)
        : pos(start), m_Grid(grid), m_Ground(ground) {
        for (int d = FullTurn - 1; d >= 0; --d) {
            if (!IsValidCell(pos + StepOf(d)) || IsValidCell(pos + StepOf(d + 1))) continue;
            dir = (d + Back) % FullTurn;
            break;
        }
    }

    bool Step() {  // false when there is nowhere to go
        for (int turn = Left; turn < Left + FullTurn; ++turn) {
            if (!IsValidCell(pos + StepOf(dir + turn))) continue;
            dir = (dir + turn) % FullTurn;
            pos = pos + StepOf(dir);
            return true;
        }
        return false;
    }

    GPoint2DIndex pos;
    int dir = Left;

private:
    bool IsValidCell(GPoint2DIndex c) const { return (m_Grid.Find(c) != nullptr) == (m_Ground == Ground::Cells); }

    const GridHex& m_Grid;
    Ground m_Ground;
};

struct Hole {
    GPoint2DIndex Entry;  // an empty slot beside the rim
    FPlane Plane;         // in the local frame
};

std::optional<Hole> WalkRim(const GridHex& grid, GPoint2DIndex start, GPoint2DIndex seed, double squareReach,
                            double factor) {
    BoundaryIterator rim(grid, BoundaryIterator::Ground::Cells, start);
    BestPlaneAlongZDirection fit;
    int firstDir = -1, turnSum = 0;
    do {
        const GPoint2DIndex from = rim.pos, offset = from - seed;
        const int dirBefore = rim.dir;
        if ((grid.frame.skewToWorld * GVector3(offset.i, offset.j, 0.0)).SquareLength() > squareReach) return {};
        if (!rim.Step()) return {};
        if (firstDir < 0) {
            firstDir = rim.dir;
        } else {
            turnSum += TurnBetween(dirBefore, rim.dir);
        }
        const GPoint2DIndex outer = rim.pos + StepOf(rim.dir + SharpRight);
        if (grid.Find(outer) && !IsSmallTriangle(grid.CellPoint(from), grid.CellPoint(rim.pos), grid.CellPoint(outer),
                                                 grid.cellSize * grid.cellSize, factor))
            return {};
        fit.AddPoint(grid.CellLocalPoint(rim.pos));
    } while (rim.pos != start);

    if (turnSum + TurnBetween(rim.dir, firstDir) != -FullTurn) return {};
    Hole hole{start + StepOf(firstDir + Left), fit.GetPlane()};
    if (!(hole.Plane.Normal.z > 0.0)) return {};
    return hole;
}

// Leaves the slots that it may have passed by in "pending".
void FillSpiral(GridHex& grid, const Hole& hole, std::vector<GPoint2DIndex>& pending) {
    BoundaryIterator spiral(grid, BoundaryIterator::Ground::EmptySlots, hole.Entry);
    pending.push_back(spiral.pos + StepOf(spiral.dir + Back));
    for (bool goesOn = true; goesOn;) {
        const GPoint2DIndex c = spiral.pos;
        const GVector3 toPlane = hole.Plane.Center - grid.frame.skewToLocal * GPointDouble(c.i, c.j, 0.0);
        GridCellHex& cell = *grid.GetOrCreate(c);
        cell.height = float(Dot(toPlane, hole.Plane.Normal) / hole.Plane.Normal.z);
        cell.state = GridCellHex::Written;
        goesOn = spiral.Step();
        pending.push_back(c + StepOf(spiral.dir + SharpRight));
    }
}

}  // namespace

void HoleFiller::Fill(const GPoint2DIndex& seed) {
    for (std::vector<GPoint2DIndex> pending{seed}; !pending.empty();) {
        const GPoint2DIndex slot = pending.back();
        pending.pop_back();
        if (m_Grid->Find(slot)) continue;
        const auto toRim =
            std::ranges::find_if(HexNeighbours, [&](GPoint2DIndex step) { return m_Grid->Find(slot + step); });
        if (toRim == HexNeighbours.end()) continue;
        if (const auto hole = WalkRim(*m_Grid, slot + *toRim, seed, m_MaxHoleSizeSq, m_MaxTriangleFactor))
            FillSpiral(*m_Grid, *hole, pending);
    }
}

void HoleFiller::FillAll() {
    for (int i = m_Grid->Lines().First(); i < m_Grid->Lines().End(); ++i) {
        const GridHex::Line* const line = m_Grid->Lines().At(i);
        if (!line) continue;
        for (int j = line->First(); j < line->End(); ++j)
            if (!line->At(j)) Fill({i, j});
    }
}

}  // namespace kyl
