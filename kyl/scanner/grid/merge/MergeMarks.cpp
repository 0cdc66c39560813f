// Cells first vote by their scores, and a majority filter turns the votes into regions. A seam should not lie on the
// ragged rim of a scan, so a band along each border of the overlap goes to the grid that continues beyond it. Wherever
// regions of the two grids meet, both keep some rings.
#include "kyl/scanner/grid/merge/MergeHexGrids_internal.h"

#include <cassert>

namespace kyl::MergeHexGrids {

namespace {

// ---- The overlap

// Towards the scanner. Taken from the cells around, as a cell's own normal is left behind when its grid is moved.
GVector3 NormalAt(const GridHex& grid, GPoint2DIndex c) {
    const GPointDouble centre = grid.CellPoint(c);
    GVector3 sum;
    for (std::size_t k = 0; k < 6; ++k) {
        const GPoint2DIndex a = c + HexNeighbours[k], b = c + HexNeighbours[(k + 1) % 6];
        if (!grid.FindValid(a) || !grid.FindValid(b)) continue;
        const GVector3 normal = Cross(grid.CellPoint(a) - centre, grid.CellPoint(b) - centre).Normalized();
        sum += Dot(normal, grid.viewAxis) < 0.0 ? -normal : normal;
    }
    return sum.IsValid() ? sum.Normalized() : grid.viewAxis;
}

// Whether the cells show two sides of a thin sheet. Views less than 60 degrees apart hardly ever see both.
bool AreBackToBack(const GridHex& grid, GPoint2DIndex c, const GridHex& other, GPoint2DIndex at) {
    constexpr double Cos60 = 0.5;  // normals 120 degrees apart are more than an edge or noise
    return Dot(grid.viewAxis, other.viewAxis) < Cos60 && Dot(NormalAt(grid, c), NormalAt(other, at)) < -Cos60;
}

// The cell of the other grid that shows the same place.
const GridCellHex* Counterpart(const GridHex& grid, GPoint2DIndex c, const GridHex& other, const GridOptions& options,
                               GPoint2DIndex& at) {
    const GPointDouble p = grid.CellPoint(c);
    at = other.WorldPointToCell(p);
    const GridCellHex* const cell = other.FindValid(at);
    const double limit = options.MaxMergingDist;
    if (!cell || !((other.CellPoint(at) - p).SquareLength() < limit * limit)) return nullptr;
    return AreBackToBack(grid, c, other, at) ? nullptr : cell;
}

WhereToInsert Vote(const GridCellHex& own, const GridCellHex& other) {
    return own.score.GetScore(CellScore::Incidence) < other.score.GetScore(CellScore::Incidence) ? Yield : Keep;
}

// The lattices don't match, so some cells of the old grid are the counterpart of no new one: its neighbours vote too.
void MarkOverlapAround(Party& old, GPoint2DIndex centre, std::span<const GPoint2DIndex> disc, const GridHex& newer,
                       const GridOptions& options) {
    for (const GPoint2DIndex step : disc) {
        const GPoint2DIndex c = centre + step;
        const GridCellHex* const cell = old.Stencil.Find(c) ? nullptr : old.Grid.FindValid(c);
        if (!cell) continue;
        GPoint2DIndex at;
        if (const GridCellHex* const other = Counterpart(old.Grid, c, newer, options, at))
            *old.Stencil.GetOrCreate(c) = Vote(*cell, *other);
    }
}

void MarkOverlapCell(Party& newer, GPoint2DIndex c, const GridCellHex& cell, std::span<Party> older,
                     std::span<const GPoint2DIndex> disc, const GridOptions& options) {
    for (Party& old : older) {
        GPoint2DIndex at;
        const GridCellHex* const other = Counterpart(newer.Grid, c, old.Grid, options, at);
        if (!other) continue;
        *newer.Stencil.GetOrCreate(c) = Vote(cell, *other);
        MarkOverlapAround(old, at, disc, newer.Grid, options);
    }
}

// ---- Its borders

WhereToInsert ClassifyBorderCell(const GridHex& grid, GPoint2DIndex c, const GridOptions& options) {
    const GPointDouble centre = grid.CellPoint(c);
    const double squareSide = grid.cellSize * grid.cellSize;
    GPointDouble ring[6];
    bool isNear = true;
    for (std::size_t k = 0; k < 6; ++k) {
        if (!grid.FindValid(c + HexNeighbours[k])) return OuterBorder;
        ring[k] = grid.CellPoint(c + HexNeighbours[k]);
        isNear &= (ring[k] - centre).SquareLength() <= options.MaxMergingDist * options.MaxMergingDist + squareSide;
    }
    if (isNear) return InnerBorder;
    for (std::size_t k = 0; k < 6; ++k)
        if (!IsSmallTriangle(ring[(k + 5) % 6], ring[k], centre, squareSide, options.MaxTriangleFactor))
            return OuterBorder;
    return InnerBorder;
}

// A step inside the overlap is a border, too: the other grid may go on where this one can't look.
Marks BorderOf(const Party& party, const GridOptions& options) {
    Marks border;
    party.Stencil.ForEach([&](GPoint2DIndex c, WhereToInsert) {
        const WhereToInsert mark = ClassifyBorderCell(party.Grid, c, options);
        if (mark == OuterBorder || !party.Stencil.IsSurrounded(c)) *border.GetOrCreate(c) = mark;
    });
    return border;
}

// The new grid gives way at its rim only where an old one goes on.
WhereToInsert ResolveBorderCell(const GPointDouble& p, std::span<const Party> older, std::span<const Marks> borders) {
    assert(older.size() == borders.size());
    for (std::size_t k = 0; k < older.size(); ++k) {
        const GPoint2DIndex at = older[k].Grid.WorldPointToCell(p);
        const auto goesOn = [&](GPoint2DIndex step) {
            const WhereToInsert* const mark = borders[k].Find(at + step);
            return mark && *mark == InnerBorder;
        };
        if (goesOn({}) || std::ranges::any_of(HexNeighbours, goesOn)) return OuterBorder;
    }
    return InnerBorder;
}

// Where an old grid ends and no other is sewn to it, the new grid keeps what it has, also when another old one begins
// there.
void GoOnWhereOldEnds(const Party& newer, Marks& newBorder, const Party& old, const Marks& oldBorder) {
    oldBorder.ForEach([&](GPoint2DIndex c, WhereToInsert mark) {
        if (mark != OuterBorder || old.Grid.Find(c)->state == GridCellHex::Seam) return;
        const GPoint2DIndex at = newer.Grid.WorldPointToCell(old.Grid.CellPoint(c));
        const auto isBorder = [&](GPoint2DIndex step) { return newBorder.Find(at + step) != nullptr; };
        if (newer.Stencil.Find(at) && !isBorder({}) && std::ranges::none_of(HexNeighbours, isBorder))
            *newBorder.GetOrCreate(at) = InnerBorder;
    });
}

// What a mark becomes within reach of a border cell.
WhereToInsert Reached(WhereToInsert mark, WhereToInsert border) {
    const bool isOuter = border == OuterBorder;
    if (mark == Yield || mark == Keep) return isOuter ? NearOuterBorder : NearInnerBorder;
    if (mark == (isOuter ? NearInnerBorder : NearOuterBorder)) return Seam;
    if (mark == (isOuter ? InnerBorder : OuterBorder)) return isOuter ? InnerBorderSeam : OuterBorderSeam;
    return mark;
}

bool IsOnBorder(WhereToInsert mark) {
    return mark == InnerBorder || mark == OuterBorder || mark == InnerBorderSeam || mark == OuterBorderSeam;
}

}  // namespace

void MarkOverlap(Party& newer, std::span<Party> older, const GridOptions& options) {
    const std::vector<GPoint2DIndex> disc = HexDisc(1);
    newer.Grid.ForEach([&](GPoint2DIndex c, const GridCellHex& cell) {
        if (cell.state != GridCellHex::Excluded) MarkOverlapCell(newer, c, cell, older, disc, options);
    });
}

// In place: the votes before a cell have been filtered already.
void MajorityFilter(Marks& stencil) {
    const std::vector<GPoint2DIndex> disc = HexDisc(5);
    stencil.ForEach([&](GPoint2DIndex c, WhereToInsert& mark) {
        int sum = 0;
        for (const GPoint2DIndex step : disc)
            if (const WhereToInsert* const vote = stencil.Find(c + step)) sum += *vote;
        mark = sum > 0 ? Yield : Keep;
    });
}

void ResolveBorders(Party& newer, std::span<Party> older, const GridOptions& options) {
    Marks newBorder = BorderOf(newer, options);
    std::vector<Marks> oldBorders;
    oldBorders.reserve(older.size());
    for (const Party& old : older) oldBorders.push_back(BorderOf(old, options));
    for (std::size_t k = 0; k < older.size(); ++k) GoOnWhereOldEnds(newer, newBorder, older[k], oldBorders[k]);

    // Where all grids end, the votes decide, as rims up to a cell apart make no sound seam. Thin strips stay in the old
    // grid, though: on the new lattice they may have fewer triangles.
    newBorder.ForEach([&](GPoint2DIndex c, WhereToInsert& mark) {
        if (mark != OuterBorder) return;
        const auto isWide = [&](GPoint2DIndex step) { return newer.Grid.IsSurrounded(c + step); };
        const WhereToInsert resolved = ResolveBorderCell(newer.Grid.CellPoint(c), older, oldBorders);
        if (options.TransferDepth != 0) {
            mark = resolved;
        } else if (resolved != OuterBorder && std::ranges::any_of(HexNeighbours, isWide)) {
            newBorder.Remove(c);
        }
    });

    const auto spread = [&](Marks& stencil, const Marks& border) {
        SpreadBorderMarks(stencil, border, options);
        ClearMixedMarks(stencil, options);
    };
    spread(newer.Stencil, newBorder);
    for (std::size_t k = 0; k < older.size(); ++k) spread(older[k].Stencil, oldBorders[k]);
}

void SpreadBorderMarks(Marks& stencil, const Marks& borderMarks, const GridOptions& options) {
    borderMarks.ForEach([&](GPoint2DIndex c, WhereToInsert border) {
        assert(stencil.Find(c));
        *stencil.Find(c) = border;
    });
    const std::vector<GPoint2DIndex> disc = HexDisc(options.SmoothingFactor);
    borderMarks.ForEach([&](GPoint2DIndex c, WhereToInsert border) {
        for (const GPoint2DIndex step : disc)
            if (WhereToInsert* const mark = stencil.Find(c + step)) *mark = Reached(*mark, border);
    });
}

void ClearMixedMarks(Marks& stencil, const GridOptions& options) {
    const std::vector<GPoint2DIndex> disc = HexDisc(options.BorderRadius);
    std::vector<WhereToInsert*> mixed;
    stencil.ForEach([&](GPoint2DIndex c, WhereToInsert& mark) {
        const auto isOpposite = [&](GPoint2DIndex step) {
            const WhereToInsert* const other = stencil.Find(c + step);
            return other && int(mark) * int(*other) < 0;
        };
        if (!IsOnBorder(mark) && std::ranges::any_of(disc, isOpposite)) mixed.push_back(&mark);
    });
    for (WhereToInsert* const mark : mixed) *mark = Seam;
}

void MirrorStencil(Party& old, const Party& newer) {
    old.Stencil.ForEach([&](GPoint2DIndex c, WhereToInsert& mark) {
        if (const WhereToInsert* const other = newer.Stencil.Find(newer.Grid.WorldPointToCell(old.Grid.CellPoint(c))))
            mark = WhereToInsert(-*other);
    });
}

// A triangle goes with any of its cells. It has to stay where it meets one that the new grid loses: then a corner of
// one of the two lies in the other. What lies behind along a viewing axis has no say in it.
void CoverCracks(Party& old, const Party& newer, const GridOptions& options) {
    const auto isLost = [&](GPoint2DIndex c) {
        const WhereToInsert* const mark = newer.Stencil.Find(c);
        return mark && *mark >= Yield;
    };
    const auto keep = [&](GPoint2DIndex c) {
        if (WhereToInsert* const mark = old.Stencil.Find(c); mark && *mark >= Yield) *mark = Seam;
    };
    GPoint2DIndex at;
    GridHex::LatticeTriangle below;
    old.Stencil.ForEach([&](GPoint2DIndex c, WhereToInsert) {
        newer.Grid.ProjectOn(old.Grid.CellPoint(c), below);
        if (std::ranges::none_of(below, isLost) || !Counterpart(old.Grid, c, newer.Grid, options, at)) return;
        keep(c);
        for (const GPoint2DIndex step : HexNeighbours) keep(c + step);
    });
    newer.Stencil.ForEach([&](GPoint2DIndex c, WhereToInsert mark) {
        if (mark >= Yield || std::ranges::none_of(HexNeighbours, [&](auto step) { return isLost(c + step); }) ||
            !Counterpart(newer.Grid, c, old.Grid, options, at))
            return;
        old.Grid.ProjectOn(newer.Grid.CellPoint(c), below);
        std::ranges::for_each(below, keep);
    });
}

void ApplyWhereToInsert(Party& party) {
    party.Stencil.ForEach([&](GPoint2DIndex c, WhereToInsert mark) {
        assert(party.Grid.Find(c));  // marks are made for cells of the grid
        GridCellHex& cell = *party.Grid.Find(c);
        if (mark >= Yield) {
            party.Grid.Remove(c);
        } else if (mark > Keep) {
            cell.state = GridCellHex::Seam;
        } else if (cell.state != GridCellHex::Seam) {
            cell.state = GridCellHex::Written;
        }
        party.IsChanged = true;
    });
}

}  // namespace kyl::MergeHexGrids
