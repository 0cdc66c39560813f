// The points form a grid, one row for each polyline, and each cell of it gives two triangles. Polylines that meet in
// one point would give flat triangles there: such a grid is meshed by its columns, with that point as a pole.
#include "kyl/algo/reconstruction/MeshFromMultilines.h"

#include <algorithm>

#include "kyl/algo/reconstruction/CreateMesh.h"
#include "kyl/data/line/ValidPoints_internal.h"
#include "kyl/data/surface/GPolyhedron.h"
#include "kyl/foundation/Algorithm.h"
#include "kyl/math/Coordinates.h"
#include "kyl/math/Vectors_internal.h"

namespace kyl::Algo::Reconstruction {

using ExitCode = MeshFromMultilines::ExitCode;
using Input = MeshFromMultilines::Input;
using Output = MeshFromMultilines::Output;

namespace {

bool Coincide(const GPointDouble& a, const GPointDouble& b) {
    return (a - b).SquareLength() <= Math::Utility::s_AbsoluteAccuracySquare;
}

// Polylines of different lengths are never coincident: std::equal is given both ends and compares
// the counts as well.
bool AreMultilinesCoincident(const Multiline& a, const Multiline& b) {
    return std::equal(a.begin(), a.end(), b.begin(), b.end(), Coincide);
}

// Rows and columns that repeat the first one don't count.
struct Grid {
    // Needs at least one line. The flags are subtracted as 0 or 1: five polylines of which the
    // last repeats the first give 4 rows, and a closed square stored as five points gives 4
    // columns.
    explicit Grid(const std::vector<Multiline>& lines)
        : IsRing(lines.size() > 1 && AreMultilinesCoincident(lines.front(), lines.back())),
          Rows(unsigned(lines.size()) - IsRing),
          IsClosed(lines.front().IsClosed()),
          Columns(lines.front().GetPointCount() - IsClosed) {}

    // Members are initialised in the order of declaration, so IsRing has to stand before Rows, and
    // IsClosed before Columns.
    bool IsRing;
    unsigned Rows;
    bool IsClosed;
    unsigned Columns;
};

// A single polyline would trivially share each point with itself, hence the test for two. Every
// point is compared with that of the first polyline, not with its neighbour.
bool SharePoint(const std::vector<Multiline>& lines, unsigned k) {
    return lines.size() > 1 &&
           std::ranges::all_of(lines, [&](const Multiline& line) { return Coincide(line[k], lines.front()[k]); });
}

// Transposes the grid for columns begin to end - 1. A repeated last row is left out, and each
// column is closed instead, so that the second pass sees closed polylines.
std::vector<Multiline> GetColumns(const std::vector<Multiline>& lines, const Grid& grid, unsigned begin, unsigned end) {
    std::vector<Multiline> columns;
    for (unsigned k = begin; k < end; ++k) {
        Multiline& column = columns.emplace_back();
        for (unsigned i = 0; i < grid.Rows; ++i) column.InsertBack(lines[i][k], 0.0);
        if (grid.IsRing) column.Close();
    }
    return columns;
}

// Point k of row i becomes vertex i * columns + k, and poles that aren't points of their row
// follow after the whole grid. The fans rely on this numbering.
Mesh MeshRows(const Input& iParam, const Grid& grid) {
    const unsigned columns = grid.Columns, segments = grid.IsClosed ? columns : columns - 1;
    // Counts the repeated polyline too: a ring has as many bands as rows, an open family one
    // fewer.
    const auto bands = unsigned(iParam.Multilines.size() - 1);
    const auto next = [&](unsigned k) { return k + 1 == columns ? 0 : k + 1; };

    std::vector<GPointDouble> points;
    points.reserve(std::size_t(grid.Rows) * columns + 2);
    for (unsigned i = 0; i < grid.Rows; ++i) {
        for (unsigned k = 0; k < columns; ++k) points.push_back(iParam.Multilines[i][k]);
    }

    std::vector<unsigned> corners;
    // Six corners for the two triangles of each cell; the extra band leaves room for two fans of
    // three corners per segment.
    corners.reserve(std::size_t(bands + 1) * segments * 6);
    const auto add = [&](unsigned a, unsigned b, unsigned c) { corners.insert(corners.end(), {a, b, c}); };
    for (unsigned band = 0; band < bands; ++band) {
        // The remainder leads the last band of a ring back to row 0: with 4 rows of 4 columns,
        // band 3 has low = 12 and high = 0.
        const unsigned low = band * columns, high = (band + 1) % grid.Rows * columns;
        for (unsigned k = 0; k < segments; ++k) add(low + k, low + next(k), high + k);
        // The diagonal runs from high + k to low + next(k), against its direction in the first
        // triangle, so both face the same way. With 4 closed columns, band 0 and k = 3 give (3, 0,
        // 7) and (4, 7, 0).
        for (unsigned k = 0; k < segments; ++k) add(high + next(k), high + k, low + next(k));
    }
    // A pole may be a point of its row. The fan then starts at that vertex, and has no triangles on the segments there.
    const auto addFan = [&](const GPointDouble& pole, unsigned row, bool turnsBack) {
        const auto begin = points.begin() + row, end = begin + columns;
        const auto apex = unsigned(std::find_if(begin, end, [&](const auto& p) { return Coincide(p, pole); }) - begin);
        // For a pole off the row this is the index that the push_back below will give it, so it
        // must be read before that.
        const unsigned top = apex < columns ? row + apex : unsigned(points.size());
        for (unsigned k = 0; k < segments; ++k) {
            const unsigned from = row + k, to = row + next(k);
            // The bands run along their low row forwards and along their high row backwards. A fan
            // has to run against them on the shared edges, so the one at the start is turned and
            // the one at the end isn't.
            if (from != top && to != top) turnsBack ? add(to, from, top) : add(from, to, top);
        }
        if (apex == columns) points.push_back(pole);
    };
    if (iParam.StartPole) addFan(*iParam.StartPole, 0, /*turnsBack=*/true);
    if (iParam.EndPole) addFan(*iParam.EndPole, bands * columns, /*turnsBack=*/false);
    return CreateMesh::Compute({points, corners}).Output;
}

Result<Output, ExitCode> Run(const Input& iParam) {
    const std::vector<Multiline>& lines = iParam.Multilines;
    DebugTool::Dump().ListOfMultilines("MeshFromMultilines", Collection::Span<const Multiline>(lines));
    if (lines.empty()) return {{}, ExitCode::NoMultiline};
    const Multiline& first = lines.front();
    if (first.GetPointCount() < 2) return {{}, ExitCode::InvalidInput};
    // SharePoint, GetColumns and MeshRows index every polyline by the counts of the first, so
    // unequal ones have to be refused before.
    for (const Multiline& line : lines) {
        if (line.IsClosed() != first.IsClosed() || line.GetPointCount() != first.GetPointCount()) {
            return {{}, ExitCode::DifferentMultilines};
        }
        if (!HasOnlyValidPoints(line)) return {{}, ExitCode::InvalidInput};
    }
    for (const auto& pole : {iParam.StartPole, iParam.EndPole})
        if (pole && !IsFinite(*pole)) return {{}, ExitCode::InvalidInput};
    const Grid grid(lines);
    // A ring has no free end to put a fan on.
    if (grid.IsRing && (iParam.StartPole || iParam.EndPole)) return {{}, ExitCode::InvalidInput};
    if (iParam.StartPole && iParam.EndPole && Math::Utility::AreCoordinatesEqual(*iParam.StartPole, *iParam.EndPole)) {
        return {{}, ExitCode::InvalidInput};
    }

    const bool shareFirst = SharePoint(lines, 0), shareLast = SharePoint(lines, first.GetPointCount() - 1);
    if (shareFirst || shareLast) {
        // The flags count as 0 or 1 and cut off the shared columns. Meridians of three points with
        // both ends shared leave columns 1 to 1: one polyline between two poles.
        const auto columns = GetColumns(lines, grid, shareFirst, first.GetPointCount() - shareLast);
        const auto start = shareFirst ? std::optional(first.GetFirstPoint()) : std::nullopt;
        return MeshFromMultilines::Compute(
            {columns, iParam.OrientNormals, start, first.GetLastPoint(), iParam.ProgressBar});
    }

    Mesh mesh = MeshRows(iParam, grid);
    // The volume is negative when the triangles face inwards. Grids meshed by columns have
    // returned above, with the flag handed on to the inner call.
    if (iParam.OrientNormals && mesh.Convert().GetVolume(nullptr, false) < 0.0) mesh.FlipTriangleRotation(true, true);
    return {{mesh}, ExitCode::Success};
}

}  // namespace

Result<Output, ExitCode> MeshFromMultilines::Compute(const Input& iParam) {
    KYL_TRACE(iParam.Multilines, iParam.StartPole, iParam.EndPole, iParam.OrientNormals, iParam.ProgressBar);
    return RunAlgorithm(ExitCode::UnexpectedError, Run, iParam);
}

}  // namespace kyl::Algo::Reconstruction
