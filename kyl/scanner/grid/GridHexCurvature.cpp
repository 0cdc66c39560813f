// The curvature score of a cell comes from its normal, or from curves fitted to its profiles: the heights along the
// three lattice lines through it. Each cell writes its own score and reads only heights and normals, so the lines of a
// grid are worked on in parallel.
#include <optional>
#include <span>

#include "kyl/scanner/filter/PolynomialFitAccumulator.h"
#include "kyl/scanner/grid/GridHex.h"
#include "kyl/scanner/grid/merge/GridStencil.h"

namespace kyl {

namespace {

// Each step leads to a neighbouring cell, and the opposite directions come from negative
// multiples. So k counts distances in cells along all three lines.
constexpr GPoint2DIndex LatticeLines[] = {{1, 0}, {0, 1}, {-1, 1}};
constexpr int LongWindow = 10, ShortWindow = 5;  // cells to either side
constexpr double Flat = 255.0;                   // the largest radius that its byte holds

// The score is rebuilt as a whole, with the other fields carried over. Negative values and NaN
// become 0, and fractions are dropped: 12.7 is stored as 12.
void SetCurvature(GridCellHex& cell, double value) {
    const Scanner::ScanningScore s = cell.score;
    cell.score = {s.GetScore(CellScore::Centring), s.GetScore(CellScore::Incidence), s.GetScore(CellScore::Density),
                  std::uint8_t(value > 0.0 ? std::min(value, Flat) : 0.0), s.GetMergeQuality()};
}

// A curvature of 0 would divide by zero, so it gets the largest radius. A curvature of 0.02 gives
// 50, while 0.001 gives 1000, which SetCurvature cuts to 255.
double RadiusOf(double curvature) { return curvature == 0.0 ? Flat : 1.0 / curvature; }

// Calls visit(k, index, element) for those that exist k steps from c, from -window to window.
template <class T, class Visit>
void WalkProfile(const iS3_Grid<T>& grid, GPoint2DIndex c, GPoint2DIndex step, int window, const Visit& visit) {
    // Gaps are skipped and don't end the walk, so the visitor may be called fewer than 2 * window
    // + 1 times and has to count for itself.
    for (int k = -window; k <= window; ++k) {
        const GPoint2DIndex at{c.i + k * step.i, c.j + k * step.j};
        if (const T* const element = grid.Find(at)) visit(k, at, *element);
    }
}

// The algebraic circle fit, after Kasa.
std::optional<double> ProfileRadius(const GridHex& grid, GPoint2DIndex c, GPoint2DIndex step) {
    // Coordinates are in cells and relative to the first point found, which keeps the sums small.
    // The points (0, 0), (1, 1) and (2, 0) give the centre (1, 0) and the radius 1.
    double n = 0.0, x0 = 0.0, y0 = 0.0, sx = 0.0, sy = 0.0, sxx = 0.0, sxy = 0.0, syy = 0.0, sxr = 0.0, syr = 0.0;
    WalkProfile(grid, c, step, LongWindow, [&](int k, GPoint2DIndex at, const GridCellHex&) {
        const double height = grid.CellLocalPoint(at).z / grid.cellSize;
        if (n++ == 0.0) x0 = k, y0 = height;
        const double x = k - x0, y = height - y0, square = x * x + y * y;
        sx += x, sy += y, sxx += x * x, sxy += x * y, syy += y * y, sxr += x * square, syr += y * square;
    });
    // A circle needs three points.
    if (n < 3.0) return {};

    // With the means taken out, the fit comes down to two linear equations for the centre, solved
    // by determinants below.
    const double mx = sx / n, my = sy / n;
    const double cxx = sxx / n - mx * mx, cxy = sxy / n - mx * my, cyy = syy / n - my * my;
    const double qx = (sxr - (sxx + syy) * mx) / n, qy = (syr - (sxx + syy) * my) / n;
    const double determinant = cxx * cyy - cxy * cxy;
    // The determinant vanishes when the points lie on one line, and no circle fits them.
    if (determinant == 0.0) return {};
    const double x = 0.5 * (qx * cyy - qy * cxy) / determinant, y = 0.5 * (qy * cxx - qx * cxy) / determinant;
    // The squared radius is the mean squared distance of the points from the centre. Rounding may
    // push it below 0, where the root would be NaN.
    const double square = (sxx + syy) / n - 2.0 * (x * mx + y * my) + x * x + y * y;
    if (square < 0.0) return {};
    return std::max(std::sqrt(square), Math::Utility::s_AbsoluteAccuracySquare);
}

double RadiusByCircles(const GridHex& grid, GPoint2DIndex c) {
    double sum = 0.0;
    int count = 0;
    // Lines without a fit are left out of the mean, rather than counted as 0.
    for (const GPoint2DIndex step : LatticeLines)
        if (const std::optional<double> radius = ProfileRadius(grid, c, step)) sum += *radius, ++count;
    return count == 0 ? 0.0 : sum / count;
}

double RadiusByParabolas(const GridHex& grid, GPoint2DIndex c) {
    const double ownHeight = grid.CellLocalPoint(c).z;
    double largest = 0.0;
    for (const GPoint2DIndex step : LatticeLines) {
        // These are the normal equations of a least squares fit of a * k * k + b * k + c to the
        // heights, both in cells. Each cell adds the outer product of its powers to the matrix.
        Matrix3x3 sums(nullptr);
        GVector3 right;
        WalkProfile(grid, c, step, LongWindow, [&](int k, GPoint2DIndex at, const GridCellHex&) {
            const GVector3 powers(k * k, k, 1.0);
            for (int row = 0; row < 3; ++row) sums.SetRow(row, sums.Row(row) + powers[std::size_t(row)] * powers);
            right += (grid.CellLocalPoint(at).z - ownHeight) / grid.cellSize * powers;
        });
        const GVector3 parabola = sums.Inverse() * right;  // null with fewer than three cells
        // This is the curvature of the parabola at k = 0, the cell itself. With a = 0.05 and b = 0
        // it is 0.1, a radius of 10. The largest curvature over the lines gives the smallest
        // radius.
        largest = std::max(largest, std::abs(2.0 * parabola.x) / std::pow(1.0 + parabola.y * parabola.y, 1.5));
    }
    return RadiusOf(largest);
}

double RadiusByCubics(const GridHex& grid, GPoint2DIndex c, const Scanner::PrecalculatedAlgo& tables) {
    // The cell at c must exist, as it does for those that ParallelForGrid hands out.
    const double ownHeight = grid.Find(c)->height;
    double largest = 0.0;
    for (const GPoint2DIndex step : LatticeLines) {
        GPointDouble profile[2 * ShortWindow + 1];
        std::size_t count = 0;
        WalkProfile(grid, c, step, ShortWindow, [&](int, GPoint2DIndex at, const GridCellHex& cell) {
            profile[count++] = GPointDouble(at.i - c.i, at.j - c.j, (cell.height - ownHeight) / grid.cellSize);
        });
        // A cubic has four coefficients, so a line with fewer cells is left out. If all three
        // lines are, the largest curvature stays 0 and the cell counts as flat.
        if (count < 4) continue;
        Scanner::PolynomialFitAccumulator fit({profile, count}, tables);
        fit.AddNext(int(count));
        Scanner::HermiteCurve curve;
        fit.FitHermite(curve, /*regularise=*/false, /*tangentsPerUnit=*/true);
        largest = std::max(largest, std::abs(Scanner::HermiteCurvature(curve, 0.5)));
    }
    return RadiusOf(largest);
}

void SmoothScores(GridHex& grid) {
    // The scores are copied first, because the cells are overwritten in parallel: each mean has to
    // be taken over unsmoothed scores, whatever the order of the threads.
    iS3_Grid<std::uint8_t> before;
    grid.ForEach([&](GPoint2DIndex c, const GridCellHex& cell) {
        *before.GetOrCreate(c) = cell.score.GetScore(CellScore::Curvature);
    });
    ParallelForGrid(grid, [&](GPoint2DIndex c, GridCellHex& cell) {
        // The cell's own score enters once here and is skipped at k = 0, which all three lines
        // share. At most 31 scores are averaged; 100 with two neighbours of 40 gives 60.
        int sum = *before.Find(c), count = 1;
        for (const GPoint2DIndex step : LatticeLines) {
            WalkProfile(before, c, step, ShortWindow, [&](int k, GPoint2DIndex, std::uint8_t score) {
                if (k != 0) sum += score, ++count;
            });
        }
        SetCurvature(cell, double(sum) / count);
    });
}

}  // namespace

void GridHex::ComputeCurvature() {
    std::vector<GPoint2DIndex> around = MergeHexGrids::HexDisc(2);
    // The cell itself has no direction to normalise and would only falsify the mean.
    std::erase(around, GPoint2DIndex{});
    ParallelForGrid(*this, [&](GPoint2DIndex c, GridCellHex& cell) {
        GVector3 normal;
        // A cell without a usable normal keeps its score, and so does one without neighbours,
        // where the mean would divide by zero.
        if (cell.normal.VectorGet(normal) != 0) return;
        double sines = 0.0;
        int count = 0;
        for (const GPoint2DIndex step : around) {
            const GridCellHex* const other = Find(c + step);
            if (!other) continue;
            // The normal is given in the world, so the way to the neighbour is taken there too.
            // Its product with the normal is the sine of the angle between the way and the cell's
            // plane. If all neighbours rise by 30 degrees, the mean is 0.5 and the score 127.
            const GVector3 way = frame.skewToWorld * GVector3(step.i, step.j, double(other->height) - cell.height);
            sines += std::abs(Dot(normal, way.Normalized()));
            ++count;
        }
        if (count > 0) SetCurvature(cell, (1.0 - sines / count) * Flat);
    });
}

void GridHex::ComputeCurvatureNew(CurvatureType type) {
    // Scoring reads heights and writes scores, so no cell depends on whether another is already
    // done.
    const auto scoreBy = [this](const auto& radius) {
        ParallelForGrid(*this, [&](GPoint2DIndex c, GridCellHex& cell) { SetCurvature(cell, radius(*this, c)); });
    };
    switch (type) {
        case CurvatureType::Circle:
            return scoreBy(RadiusByCircles);
        case CurvatureType::Parabola:
            return scoreBy(RadiusByParabolas);
        case CurvatureType::SmoothedCubic: {
            // The tables are built once and shared, as constants, by the fits of all threads.
            const Scanner::PrecalculatedAlgo tables(2 * ShortWindow + 2);
            scoreBy([&](const GridHex& grid, GPoint2DIndex c) { return RadiusByCubics(grid, c, tables); });
            // Smoothing has to wait until the whole grid is scored, since it reads the scores of
            // the neighbours.
            return SmoothScores(*this);
        }
    }
}

}  // namespace kyl
