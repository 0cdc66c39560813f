// A scan conversion. Each column of the grid is a plane section of the meshes, and each segment of a section gives its
// interpolated height to the rows that it spans. The border is the meshes' outline, walked in steps of half a cell and
// snapped to the nearest node on its inner side.
#include "kyl/algo/extraction/ExtractGridFromMeshes.h"

#include <cassert>
#include <limits>
#include <optional>
#include <set>

#include "kyl/algo/extraction/contour/ExtractMeshContourFromView.h"
#include "kyl/algo/extraction/contour/ExtractMultilineContour.h"
#include "kyl/algo/extraction/GridHeights_internal.h"
#include "kyl/algo/section/MeshPlaneSection.h"
#include "kyl/data/line/MultilineArea.h"
#include "kyl/data/surface/Mesh.h"
#include "kyl/foundation/Algorithm.h"
#include "kyl/foundation/ThrowIfStopped_internal.h"
#include "kyl/platform/Progress.h"

namespace kyl::Algo::Extraction {

namespace {

using Input = ExtractGridFromMeshes::Input;
using Output = ExtractGridFromMeshes::Output;
using ExitCode = ExtractGridFromMeshes::ExitCode;
using General::ThermProgress;
using Math::Utility::s_AbsoluteAccuracy;

constexpr double MostNodes = 1 << 30;    // of a grid; beyond, a step is in the wrong unit
constexpr double MostColumns = 100'000;  // that MeshPlaneSection cuts in one call
constexpr double Infinity = std::numeric_limits<double>::infinity();
constexpr double WalkingStep = 0.49999;       // of a cell: under a half, so that no node is passed and no tie is met
constexpr int MostStepsPerSegment = 100'000;  // ends walks along a segment that is much too long for the grid

// The length in steps; whole when it is so within the accuracy. Else a mesh that ends on a row would lose it or not by
// the rounding of its file.
double StepsIn(double length, double step) {
    // Without this limit, a step as fine as the accuracy would make every length whole. For a step
    // of 1, a length of 2.9999999 gives 3, so that a later floor keeps the third step.
    constexpr double MostOfStep = 0.01;  // for steps that are as fine as the accuracy
    const double steps = length / step, whole = std::round(steps);
    return std::abs(steps - whole) <= std::min(s_AbsoluteAccuracy / step, MostOfStep) ? whole : steps;
}

// Starts inside out, so that the first value added becomes both ends. As the old end comes first
// in min and max, a NaN changes nothing.
struct Range {
    double low = Infinity, high = -Infinity;

    bool IsEmpty() const { return low > high; }
    void Add(double value) { low = std::min(low, value), high = std::max(high, value); }
};

using Node = std::pair<int, int>;  // column and row

// The frame in which all steps work. The axes are perpendicular, and startU and startV place node
// (0, 0) along the first two, measured from the origin of the coordinates. Heights are measured
// from there too, not from the grid. The members after the steps have defaults, because they are
// known only once the sections are cut.
struct Grid {
    GVector3 first, second, up;  // of length 1
    double firstStep, secondStep;
    double startU = 0.0, startV = 0.0;
    int columns = 0, rows = 0;
    std::vector<Range> heights = {};  // column by column

    // Both from node (0, 0), along the grid's axes.
    GVector3 PlaceOf(const GPointDouble& p) const {
        const GVector3 v(p);
        return {Dot(v, first) - startU, Dot(v, second) - startV, Dot(v, up)};
    }
    GVector3 PlaceOf(Node n) const { return {n.first * firstStep, n.second * secondStep, 0.0}; }

    GPointDouble CoordinatesOf(Node n) const { return GPointDouble(startU, startV, 0.0) + PlaceOf(n); }
    // Turns grid coordinates back into a point in space, which works because the axes are
    // perpendicular and of length 1. With first along y, second along z and up along x,
    // coordinates (16, 0) and height 7 give (7, 16, 0).
    GPointDouble PointOf(Node n, double height) const {
        const GPointDouble c = CoordinatesOf(n);
        return GPointDouble() + c.x * first + c.y * second + height * up;
    }

    bool Has(Node n) const { return n.first >= 0 && n.first < columns && n.second >= 0 && n.second < rows; }
    // With 4 rows, node (2, 1) is at 2 * 4 + 1 = 9. The caller must have asked Has before, as a
    // row beyond the end would land in the next column.
    std::size_t IndexOf(Node n) const { return std::size_t(n.first) * std::size_t(rows) + std::size_t(n.second); }
};

// ---- Heights

bool HasTooManyColumns(const Mesh& mesh, const Grid& grid) {
    // Only vertices that a triangle uses count, since others can't be cut. A mesh without any
    // leaves the range empty, and its extent of minus infinity passes as few columns.
    Range u;
    for (const Data::Primitive::MeshVertex* v : mesh.GetVertices())
        if (v->TriUsing && v->Position.IsValid()) u.Add(Dot(GVector3(v->Position), grid.first));
    return (u.high - u.low) / grid.firstStep >= MostColumns;
}

std::vector<Multiline> CutColumns(const Input& iParam, const Grid& grid, Thermometer* gauge) {
    using Section::MeshPlaneSection;
    ThermProgress progress(gauge, double(iParam.Meshes.size()));
    StopGauge onlyForStop(gauge);
    std::vector<Multiline> sections;
    for (const Mesh& mesh : iParam.Meshes) {
        // All meshes are cut from the same origin with the same step, so their planes coincide and
        // sections of different meshes can share a column. A mesh that gives no sections is passed
        // over; Run fails only when none gives any.
        const auto [output, code] = MeshPlaneSection::Compute({.Mesh = mesh,
                                                               .Normal = grid.first,
                                                               .PointOnTheFirstPlane = iParam.Origin,
                                                               .DistanceBetweenPlanes = grid.firstStep,
                                                               .Thermo = &onlyForStop});
        if (code == MeshPlaneSection::ExitCode::Success)
            sections.insert(sections.end(), output.Multilines.begin(), output.Multilines.end());
        progress.Progress(1, ProgressMode::Increment);
    }
    return sections;
}

// False for too many nodes.
bool FitToSections(Grid& grid, const std::vector<Multiline>& sections, const GPointDouble& origin) {
    Range u, v;
    for (const Multiline& section : sections) {
        // One point is enough, as a section lies in a plane across the first axis.
        u.Add(Dot(GVector3(section[0]), grid.first));
        for (const GPointDouble& p : section) v.Add(Dot(GVector3(p), grid.second));
    }
    const double originV = Dot(GVector3(origin), grid.second);
    grid.startU = u.low;
    // The first row is the lowest one on the lattice through the origin that isn't below the
    // sections. With origin 0, step 2 and sections from 3 to 9, it is ceil(1.5) * 2 = 4, and
    // floor(2.5) + 1 = 3 rows follow, at 4, 6 and 8.
    grid.startV = originV + std::ceil(StepsIn(v.low - originV, grid.secondStep)) * grid.secondStep;
    // Sections lie whole steps apart, but only within the accuracy.
    const double columns = std::round((u.high - u.low) / grid.firstStep) + 1.0;
    const double rows = std::floor(StepsIn(v.high - grid.startV, grid.secondStep)) + 1.0;
    // Tested before the casts, which would overflow on larger counts; put as a negation, it also
    // turns down NaN. Sections that lie between two rows give no rows, and the max keeps the
    // columns limited even then.
    if (!(columns * std::max(rows, 1.0) <= MostNodes)) return false;
    grid.columns = int(columns);
    grid.rows = std::max(int(rows), 0);
    grid.heights.resize(std::size_t(grid.columns) * std::size_t(grid.rows));
    return true;
}

void ScanSection(Grid& grid, const Multiline& section) {
    assert(grid.columns > 0);
    // Rounded, since a section is off its plane by a rounding error, and clamped so that this
    // can't lead out of the grid.
    const int column = std::clamp(int(std::lround(grid.PlaceOf(section[0]).x / grid.firstStep)), 0, grid.columns - 1);
    for (unsigned k = 1; k < section.GetPointCount(); ++k) {
        GVector3 low = grid.PlaceOf(section[k - 1]), high = grid.PlaceOf(section[k]);
        // Low and high are meant along the rows, not in height: low.z may be the greater one.
        if (low.y > high.y) std::swap(low, high);
        // Both end rows are included, so a row through a point shared by two segments gets its
        // height twice. That does no harm, as a range only keeps the extremes.
        const int firstRow = std::max(int(std::ceil(StepsIn(low.y, grid.secondStep))), 0);
        const int lastRow = std::min(int(std::floor(StepsIn(high.y, grid.secondStep))), grid.rows - 1);
        const bool isUpright = Math::Utility::EqualR(low.y, high.y);
        for (int row = firstRow; row <= lastRow; ++row) {
            // The share of the way from low to high at which the row is met; an upright segment
            // would divide by about zero. With step 2, a segment from y 1, z 10 to y 5, z 18 spans
            // rows 1 and 2, at shares 0.25 and 0.75, and gives them heights 12 and 16. The clamp
            // is for rows that StepsIn has let in just beyond an end.
            const double t = isUpright ? 0.0 : (row * grid.secondStep - low.y) / (high.y - low.y);
            grid.heights[grid.IndexOf({column, row})].Add(std::lerp(low.z, high.z, std::clamp(t, 0.0, 1.0)));
        }
    }
}

// ---- Border

// Anticlockwise around the direction.
std::optional<Multiline> FindOutline(const std::vector<Mesh>& meshes, const GVector3& up, Thermometer* gauge) {
    using Analysis::MultilineArea;
    ThermProgress progress(gauge, double(meshes.size()) + 1.0);
    StopGauge onlyForStop(gauge);
    std::vector<Multiline> contours;
    for (const Mesh& mesh : meshes) {
        const auto [output, code] =
            ExtractMeshContourFromView::Compute({.Mesh = mesh,
                                                 .ViewDirection = up,
                                                 .Type = ExtractMeshContourFromView::ContourFromViewType::Contour3D,
                                                 .ProgressBar = &onlyForStop});
        if (code == ExtractMeshContourFromView::ExitCode::Success)
            contours.insert(contours.end(), output.Contours.begin(), output.Contours.end());
        progress.Progress(1, ProgressMode::Increment);
    }
    if (contours.empty()) return {};

    const auto [united, code] =
        ExtractMultilineContour::Compute({.Multilines = contours,
                                          .Type = ExtractMultilineContour::ContourType::Contour3D,
                                          .Direction = up,
                                          .ProgressBar = &onlyForStop});
    // Has to come before the code is looked at, or a stop would be reported as a missing outline.
    ThrowIfStopped(gauge);
    if (code != ExtractMultilineContour::ExitCode::Success || united.Contours.empty()) return {};
    Multiline outline = united.Contours.front();
    const auto [area, areaCode] = MultilineArea::Compute({outline, up});
    if (areaCode != MultilineArea::ExitCode::Success) return {};
    // NearestInnerNode takes the left of the walking direction for the inside, which holds only
    // for an anticlockwise outline.
    if (std::abs(area.NegativeArea) > area.PositiveArea) outline.Reverse();
    return outline;
}

// Of the corners of the cell around a place, the nearest that isn't on the right of the direction.
Node NearestInnerNode(const Grid& grid, const GVector3& place, const GVector3& along, Node otherwise) {
    const double i = place.x / grid.firstStep, j = place.y / grid.secondStep;
    // Beyond this the casts to int below could overflow. The caller then stays at the node it had.
    if (std::max(std::abs(i), std::abs(j)) > MostNodes) return otherwise;
    const double rounding = 1e-9 * std::min(grid.firstStep, grid.secondStep);  // for outlines along a grid line
    Node nearest = otherwise;
    double least = Infinity;
    for (const double column : {std::floor(i), std::ceil(i)}) {
        for (const double row : {std::floor(j), std::ceil(j)}) {
            const Node node{int(column), int(row)};
            const GVector3 offset = grid.PlaceOf(node) - place;
            // As along has length 1, the cross product is the distance to the left of the line.
            // Walking along x through (2.3, 1.4) with steps of 1, node (2, 1) is the nearest but
            // lies 0.4 to the right, so (2, 2) is taken. On a grid line floor and ceil agree, and
            // the repeated corner is dropped as no nearer.
            if (Cross(along, offset).z < -rounding || offset.SquareLength() >= least) continue;
            least = offset.SquareLength();
            nearest = node;
        }
    }
    return nearest;
}

void AppendToBorders(const Grid& grid, Node node, Output& output) {
    // A node near the outline may lie outside the grid or have no height. It is left out of all
    // three borders alike, so that their points correspond one to one.
    if (!grid.Has(node)) return;
    const Range& heights = grid.heights[grid.IndexOf(node)];
    if (heights.IsEmpty()) return;
    output.BaseBorder.InsertBack(grid.PointOf(node, 0.0), 0.0);
    output.LowerBorder.InsertBack(grid.PointOf(node, heights.low), 0.0);
    output.UpperBorder.InsertBack(grid.PointOf(node, heights.high), 0.0);
}

void WalkBorder(const Grid& grid, const Multiline& outline, Output& output, Thermometer* gauge) {
    ThermProgress progress(gauge, outline.GetPointCount());
    const double step = WalkingStep * std::min(grid.firstStep, grid.secondStep);
    Node first{}, last{};
    for (unsigned k = 1; k < outline.GetPointCount(); ++k) {
        GVector3 from = grid.PlaceOf(outline[k - 1]), to = grid.PlaceOf(outline[k]);
        // The walk is in the plane of the grid; heights would distort lengths and feet.
        from.z = to.z = 0.0;
        const GVector3 along = (to - from).Normalized();
        // The distance along the segment at which a node lies beside it. It is negative for a node
        // behind the start.
        const auto footOf = [&](Node node) { return Dot(grid.PlaceOf(node) - from, along); };
        first = NearestInnerNode(grid, from, along, first);
        last = NearestInnerNode(grid, to, along, last);
        AppendToBorders(grid, first, output);

        // The walk jumps to the foot of each new node, and may so miss the last one: it must not run on beyond that.
        const double end = std::max(footOf(last), (to - from).Length()) + step;
        // Nodes already met on this segment aren't appended again, and don't pull the position
        // back to their foot, so the walk keeps advancing.
        std::set<Node> met{first};
        Node node = first;
        double position = footOf(first);
        for (int steps = 0; steps < MostStepsPerSegment && node != last && position < end; ++steps) {
            // From (0.2, 0.4) to (2.9, 0.4) with cells of 1, the walk starts at node (0, 1), whose
            // foot is at -0.2. One step leads to x 0.49999, still the same node, and the next to x
            // 0.99998, which is node (1, 1) with its foot at 0.8. So it goes on, two steps a node,
            // to the last node (3, 1).
            position += step;
            node = NearestInnerNode(grid, from + position * along, along, node);
            if (!met.insert(node).second) continue;
            position = footOf(node);
            if (position < end) AppendToBorders(grid, node, output);
        }
        progress.Progress(1, ProgressMode::Increment);
    }
    output.BaseBorder.Close();
}

// ---- Clouds

void ListNodes(Grid& grid, double tolerance, Output& output, Thermometer* gauge) {
    // Has to precede the passes below, which tell single heights by exact equality. With a
    // tolerance of 0.01, heights 4.000 and 4.006 both become 4.003.
    for (Range& heights : grid.heights)
        if (!heights.IsEmpty() && heights.high - heights.low < tolerance)
            heights.low = heights.high = (heights.low + heights.high) / 2.0;

    ThermProgress progress(gauge, 2.0 * grid.columns);
    // Nodes with two different heights come first, those with a single one after them. The point
    // lists and the coordinates are filled together, so an index means the same node in each.
    for (const bool isSingle : {false, true}) {
        for (int column = 0; column < grid.columns; ++column) {
            for (int row = 0; row < grid.rows; ++row) {
                const Node node{column, row};
                const Range& heights = grid.heights[grid.IndexOf(node)];
                if (heights.IsEmpty() || (heights.low == heights.high) != isSingle) continue;
                output.LowerPoints.AddPoint(grid.PointOf(node, heights.low));
                output.UpperPoints.AddPoint(grid.PointOf(node, heights.high));
                output.LowerGridCoordinates.AddPoint(grid.CoordinatesOf(node));
            }
            progress.Progress(1, ProgressMode::Increment);
        }
    }
    output.UpperGridCoordinates = output.LowerGridCoordinates.Clone();
}

enum class Borders { Wanted, Left };

Result<Output, ExitCode> Run(const Input& iParam, Borders borders) {
    // NaN passes the comparison and is caught by the second test, as is infinity.
    for (const double step : {iParam.FirstStep, iParam.SecondStep})
        if (step < s_AbsoluteAccuracy || !std::isfinite(step)) return {{}, ExitCode::InvalidStep};
    if (iParam.Meshes.empty()) return {{}, ExitCode::NoMesh};
    const GVector3 first = iParam.FirstDirection.Normalized(), second = iParam.SecondDirection.Normalized();
    if (double dot; !GVector3::ProdScalPerp(dot, first, second)) return {{}, ExitCode::NotPerpendicular};

    ProgressStages progress(iParam.ProgressBar, {3, borders == Borders::Wanted ? 4.0 : 0.0, 1});
    // Needs the check above: only perpendicular axes of length 1 give an up of length 1.
    Grid grid{first, second, Cross(first, second), iParam.FirstStep, iParam.SecondStep};
    // Must come before the cutting, and looks at each mesh by itself because each is cut in a call
    // of its own. The grid over all of them is limited in FitToSections.
    if (std::ranges::any_of(iParam.Meshes, [&](const Mesh& mesh) { return HasTooManyColumns(mesh, grid); }))
        return {{}, ExitCode::TooManyNodes};
    const std::vector<Multiline> sections = CutColumns(iParam, grid, progress.Next());
    if (sections.empty()) return {{}, ExitCode::NoSection};
    if (!FitToSections(grid, sections, iParam.Origin)) return {{}, ExitCode::TooManyNodes};
    // Only now do the ranges exist that the scan fills, and the borders below read them.
    for (const Multiline& section : sections) ScanSection(grid, section);

    Output output;
    output.FirstCount = grid.columns;
    output.SecondCount = grid.rows;
    output.GridOrigin = grid.PointOf({0, 0}, 0.0);
    // The stage is taken even when no borders are wanted, or ListNodes would report to the wrong
    // one.
    if (Thermometer* const bordering = progress.Next(); borders == Borders::Wanted) {
        ProgressStages atBorders(bordering, {3, 1});
        const std::optional<Multiline> outline = FindOutline(iParam.Meshes, grid.up, atBorders.Next());
        if (!outline) return {{}, ExitCode::NoOutline};
        WalkBorder(grid, *outline, output, atBorders.Next());
    }
    // Zero stands for the default, since the comparison in ListNodes is strict and would merge
    // nothing with it.
    ListNodes(grid, iParam.Tolerance == 0.0 ? s_AbsoluteAccuracy : iParam.Tolerance, output, progress.Next());
    return {std::move(output), ExitCode::Success};
}

}  // namespace

Result<Output, ExitCode> ExtractGridFromMeshes::Compute(const Input& iParam) {
    return RunAlgorithm(ExitCode::UnexpectedError, Run, iParam, Borders::Wanted);
}

// The same run without the borders: they stay empty, and meshes without an outline don't make it
// fail.
Result<Output, ExitCode> Details::ExtractGridHeights(const Input& iParam) {
    return RunAlgorithm(ExitCode::UnexpectedError, Run, iParam, Borders::Left);
}

}  // namespace kyl::Algo::Extraction
