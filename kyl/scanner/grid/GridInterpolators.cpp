// The rows of a tile face each other point by point. The runs of two stripes don't: a gap in one may face the middle of
// a run in the other. So the longest run is taken first, and what faces it is found by going from its ends to the
// closest points of the other stripe, and back again. The two stretches are cut out and zipped; what is left of their
// runs waits for its own turn.
#include <limits>
#include <optional>
#include <utility>

#include "kyl/scanner/grid/GridInterpolators_internal.h"
#include "kyl/scanner/grid/ITriangleInterpolator_internal.h"
#include "kyl/scanner/sensor/TileData.h"

namespace kyl::Scanner {

namespace {

using Run = StripeGridInterpolator::Run;

// ---- What stripes and tiles share

std::uint8_t ShareOf255(double share) { return std::uint8_t(share > 0.0 ? std::min(share, 1.0) * 255.0 : 0.0); }

// The head of a strip, in the world: the corners are those of the rasterizer's slots.
class Zip {
public:
    // The scanner's positions are those for the two rows: both, or none.
    Zip(const GridHex& grid, ITriangleInterpolator& rasterizer, const GPointDouble& a, const GPointDouble& b,
        std::array<const GPointDouble*, 2> positions)
        : m_Grid(grid), m_Rasterizer(rasterizer), m_Corners{a, b}, m_Positions(positions) {
        rasterizer.StartStrip({a, {}}, {b, {}});
        m_Centring = {Centring(0), Centring(1)};
    }

    const GPointDouble& Corner(std::size_t slot) const { return m_Corners[slot]; }
    const GVector3& Normal() const { return m_Normal; }
    double SquareGap() const { return m_SquareGap; }  // between the rows: the triangle's height over its new edge

    // Makes the next triangle. False when it shows the scanner no area.
    bool Advance(std::size_t side, const GPointDouble& p) {
        m_Normal = Cross(m_Corners[1] - p, p - m_Corners[0]);
        const double squareEdge = (p - m_Corners[side]).SquareLength();
        m_SquareGap = m_Normal.SquareLength() / squareEdge;
        m_Normal.Normalize();
        m_Corners[2] = std::exchange(m_Corners[side], p);
        m_Centring[2] = std::exchange(m_Centring[side], Centring(side));
        m_Rasterizer.SetVertex({p, {}}, side);
        return Incidence() > 0.0 && squareEdge > 0.0;
    }

    bool Sample(bool fillEmpty) {
        const std::uint8_t incidence = ShareOf255(Incidence());
        const std::uint8_t density =
            ShareOf255(4.0 * m_Grid.cellSize * m_Grid.cellSize / m_SquareGap);  // full at 2 cells
        for (std::size_t slot = 0; slot < 3; ++slot)
            m_Rasterizer.SetScore(slot, {m_Centring[slot], incidence, density, 0, incidence});
        return m_Rasterizer.Rasterize(fillEmpty);
    }

private:
    double Incidence() const { return std::abs(Dot(m_Normal, m_Grid.viewAxis)); }

    std::uint8_t Centring(std::size_t side) const {
        if (!m_Positions[side]) return 0;
        GVector3 toScanner = *m_Positions[side] - m_Corners[side];
        return toScanner.Normalize() > 0.0 ? ShareOf255(0.5 * Dot(toScanner, m_Grid.viewAxis) + 0.5) : 0;
    }

    const GridHex& m_Grid;
    ITriangleInterpolator& m_Rasterizer;
    std::array<GPointDouble, 3> m_Corners;
    std::array<const GPointDouble*, 2> m_Positions;
    std::array<std::uint8_t, 3> m_Centring{};
    GVector3 m_Normal;
    double m_SquareGap = 0.0;
};

void WriteCell(GridCellHex& cell, const PointWithScore& sample, const GVector3& normal) {
    cell.normal.VectorSet(normal);
    cell.height = float(sample.point.z);
    cell.score = sample.score;
    cell.state = GridCellHex::Written;
}

// ---- Stripes

class TriangleInserter final : public ITriangleInterpolator {
public:
    explicit TriangleInserter(GridHex& grid) : ITriangleInterpolator(grid), m_Target(grid) {}

    GVector3 triangleNormal;

private:
    bool ProcessCell(const PointWithScore& sample, const GPoint2DIndex& cell) override {
        WriteCell(*m_Target.GetOrCreate(cell), sample, triangleNormal);
        return true;
    }

    GridHex& m_Target;
};

std::vector<Run> RunsOf(const StripeData& stripe) {
    std::vector<Run> runs;
    for (unsigned r = 0; r < stripe.GetRunCount(); ++r) {
        Run run = stripe.GetRun(r);
        // Runs are matched by their ends, which have to be somewhere.
        while (!run.empty() && !run.front().IsValid()) run = run.subspan(1);
        while (!run.empty() && !run.back().IsValid()) run = run.first(run.size() - 1);
        if (run.size() >= 2) runs.push_back(run);
    }
    return runs;
}

void SortByChord(std::vector<Run>& runs) {
    std::ranges::stable_sort(runs, {}, [](Run run) { return (run.back() - run.front()).SquareLength(); });
}

struct Place {
    std::size_t InRun = 0;  // the index in the list
    const GPointDouble* Point = nullptr;
};

// The places closest to x and to y, in the order of the stripe. None farther than ten times the distance between the
// two.
std::optional<std::pair<Place, Place>> FindClosestPoints(const GPointDouble& x, const GPointDouble& y,
                                                         const std::vector<Run>& runs) {
    Place nearX, nearY;
    double bestX = 100.0 * (x - y).SquareLength(), bestY = bestX;
    for (std::size_t r = 0; r < runs.size(); ++r) {
        for (const GPointDouble& q : runs[r]) {
            if (const double d = (x - q).SquareLength(); d < bestX) bestX = d, nearX = {r, &q};
            if (const double d = (y - q).SquareLength(); d < bestY) bestY = d, nearY = {r, &q};
        }
    }
    if (!nearX.Point || !nearY.Point) return {};
    return nearY.Point < nearX.Point ? std::pair(nearY, nearX) : std::pair(nearX, nearY);
}

struct Stretch {
    std::size_t InRun;
    const GPointDouble *From, *To;
};

// Two stretches that face each other, for the last run of the second list.
std::optional<std::pair<Stretch, Stretch>> FindFacing(const std::vector<Run>& first, const std::vector<Run>& second) {
    const std::size_t t = second.size() - 1;
    const auto there = FindClosestPoints(second[t].front(), second[t].back(), first);
    if (!there) return {};
    const auto [p1, p2] = *there;
    const auto back = FindClosestPoints(*p1.Point, *p2.Point, second);
    if (!back) return {};
    auto [q1, q2] = *back;

    if (q1.InRun != q2.InRun) {
        if (q1.InRun == t) {
            q2 = {t, &second[t].back()};
        } else if (q2.InRun == t) {
            q1 = {t, &second[t].front()};
        } else {
            return {};
        }
    }
    if (p1.InRun == p2.InRun) return {{{p1.InRun, p1.Point, p2.Point}, {q1.InRun, q1.Point, q2.Point}}};

    // The run faces a gap: it is matched up to one side of that.
    if (q1.InRun != t) return {};
    const GPointDouble &gapBegin = first[p1.InRun].back(), &gapEnd = first[p2.InRun].front();
    const auto gap = FindClosestPoints(gapBegin, gapEnd, second);
    if (!gap) return {};
    if (gap->first.InRun == t) return {{{p1.InRun, p1.Point, &gapBegin}, {t, q1.Point, gap->first.Point}}};
    if (gap->second.InRun == t) return {{{p2.InRun, &gapEnd, p2.Point}, {t, gap->second.Point, q2.Point}}};
    return {};
}

// Takes the stretch out of its run; what lies before and behind it goes to the end of the list.
Run CutOut(const Stretch& stretch, std::vector<Run>& runs) {
    const Run run = runs[stretch.InRun];
    runs.erase(runs.begin() + std::ptrdiff_t(stretch.InRun));
    const auto [from, to] = std::minmax(stretch.From, stretch.To);
    for (const Run rest : {Run(run.data(), from), Run(to + 1, run.data() + run.size())})
        if (rest.size() >= 2) runs.push_back(rest);
    return Run(from, to + 1);
}

// ---- Tiles

// Between measured neighbours in the rows, as the scanner sees them. 0 when there are none. Spacings of more than ten
// times the median don't count: a single wild point would outweigh all others.
double MeanSquareSpacing(const TileData& tile, const GVector3& viewAxis) {
    std::vector<double> squares;
    double zeros = 0.0;
    for (std::uint64_t r = 0; r < tile.GetRowCount(); ++r) {
        const std::span<const TilePoint> row = tile.GetRow(r);
        for (std::size_t c = 1; c < row.size(); ++c) {
            const double square = Cross(row[c].ToDouble() - row[c - 1].ToDouble(), viewAxis).SquareLength();
            if (!row[c].IsValid() || !row[c - 1].IsValid() || !std::isfinite(square)) continue;
            if (square > 0.0) {
                squares.push_back(square);
            } else {
                ++zeros;
            }
        }
    }
    if (squares.empty()) return 0.0;
    const auto middle = squares.begin() + std::ptrdiff_t(squares.size() / 2);
    std::nth_element(squares.begin(), middle, squares.end());
    const double largest = 100.0 * *middle;
    double sum = 0.0, count = zeros;
    for (const double square : squares)
        if (square <= largest) sum += square, ++count;
    return sum / count;
}

bool TileCellSample(GridHex& grid, const PointWithScore& sample, GPoint2DIndex c, double tolerance,
                    const GVector3& normal) {
    if (GridCellHex* const cell = grid.Find(c)) {
        if (std::abs(cell->height - sample.point.z) > tolerance) return false;
        cell->Merge(sample);
    } else {
        WriteCell(*grid.GetOrCreate(c), sample, normal);
    }
    return true;
}

}  // namespace

StripeGridInterpolator::StripeGridInterpolator(GridHex& grid, double maxHoleSize, bool fillStripeEnds,
                                               bool limitGapToHoleSize)
    : m_Grid(grid),
      m_SquareGapLimit(limitGapToHoleSize && maxHoleSize > 0.0 ? maxHoleSize * maxHoleSize
                                                               : std::numeric_limits<double>::max()),
      m_FillStripeEnds(fillStripeEnds) {}

bool StripeGridInterpolator::Add(const StripeData& stripe) {
    m_Older = std::exchange(m_Newer, &stripe);
    if (!m_Older) return false;
    std::vector<Run> older = RunsOf(*m_Older), newer = RunsOf(*m_Newer), unmatched;
    const bool isWritten = MatchRuns(older, newer, Order::OlderFirst, &unmatched);
    return MatchRuns(unmatched, older, Order::NewerFirst, nullptr) || isWritten;
}

bool StripeGridInterpolator::MatchRuns(std::vector<Run>& first, std::vector<Run>& second, Order order,
                                       std::vector<Run>* unmatched) {
    bool isWritten = false;
    SortByChord(second);
    while (!first.empty() && !second.empty()) {
        const auto facing = FindFacing(first, second);
        if (!facing) {
            if (unmatched) unmatched->push_back(second.back());
            second.pop_back();
            continue;
        }
        const std::size_t others = second.size() - 1;
        const Run a = CutOut(facing->first, first), b = CutOut(facing->second, second);
        if (second.size() != others) SortByChord(second);
        if (a.size() >= 2 && b.size() >= 2)
            isWritten |= order == Order::OlderFirst ? InterpolatePoints(a, b) : InterpolatePoints(b, a);
    }
    return isWritten;
}

bool StripeGridInterpolator::InterpolatePoints(Run older, Run newer) {
    std::array<const GPointDouble*, 2> positions{};
    if (m_Older->HasPosition && m_Newer->HasPosition) positions = {&m_Older->Position, &m_Newer->Position};
    TriangleInserter inserter(m_Grid);
    Zip zip(m_Grid, inserter, older[0], newer[0], positions);

    Run rest[2] = {older.subspan(1), newer.subspan(1)};
    const auto diagonal = [&](std::size_t side) { return (rest[side][0] - zip.Corner(1 - side)).SquareLength(); };
    bool isWritten = false, isFirst = true;
    while (!rest[0].empty() || !rest[1].empty()) {
        const bool takesNewer =
            rest[0].empty() || (!rest[1].empty() && (!rest[1][0].IsValid() || diagonal(1) <= diagonal(0)));
        const std::size_t side = takesNewer ? 1 : 0;
        const GPointDouble& p = rest[side][0];
        rest[side] = rest[side].subspan(1);
        if (!p.IsValid()) continue;

        const bool isEnd = std::exchange(isFirst, false) || (rest[0].empty() && rest[1].empty());
        if (!zip.Advance(side, p) || zip.SquareGap() >= m_SquareGapLimit) continue;
        inserter.triangleNormal = zip.Normal();
        isWritten |= zip.Sample(isEnd && m_FillStripeEnds);
    }
    return isWritten;
}

bool TileGridInterpolator::Add(const TileData& tile) {
    if (m_AvgSquareSpacing == 0.0) m_AvgSquareSpacing = MeanSquareSpacing(tile, m_Grid.viewAxis);
    const GPointDouble* const position = tile.HasPosition ? &tile.Position : nullptr;
    bool isWritten = false;
    for (std::uint64_t r = 1; r < tile.GetRowCount(); ++r)
        isWritten |= InterpolatePoints(tile.GetRow(r - 1), tile.GetRow(r), position);
    return isWritten;
}

bool TileGridInterpolator::InterpolatePoints(Row rowA, Row rowB, const GPointDouble* position) {
    constexpr double SizeFactor = 10.0;  // see IsSmallTriangle

    Row rest[2] = {rowA, rowB};
    std::size_t side = 1;  // that moved last: the rows take turns
    for (;; side = 1 - side, rest[side] = rest[side].subspan(1)) {
        if (rest[0].empty() || rest[1].empty()) return false;
        if (rest[0][0].IsValid() && rest[1][0].IsValid()) break;
    }

    GVector3 normal;
    TriangleLambda rasterizer(m_Grid, [&](const PointWithScore& sample, GPoint2DIndex c) {
        return TileCellSample(m_Grid, sample, c, m_MaxMergingDist, normal);
    });
    Zip zip(m_Grid, rasterizer, rest[0][0].ToDouble(), rest[1][0].ToDouble(), {position, position});

    bool isWritten = false;
    while (rest[0].size() > 1 || rest[1].size() > 1) {  // each begins with its current point
        if (rest[1 - side].size() > 1) side = 1 - side;
        const bool isValid = rest[0][0].IsValid() && rest[1][0].IsValid() && rest[side][1].IsValid();
        rest[side] = rest[side].subspan(1);
        if (!zip.Advance(side, rest[side][0].ToDouble()) || !isValid) continue;
        if (!IsSmallTriangle(zip.Corner(0), zip.Corner(1), zip.Corner(2), m_AvgSquareSpacing, SizeFactor)) continue;
        normal = zip.Normal();
        isWritten |= zip.Sample(/*fillEmpty=*/false);
    }
    return isWritten;
}

}  // namespace kyl::Scanner
