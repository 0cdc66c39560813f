// A tile is a grid of points, some of them missing. In a cloud each point remembers the index of its cell, so that the
// grid can be made again.
#include "kyl/scanner/sensor/TileDataHelpers.h"

#include <algorithm>
#include <numeric>

#include "kyl/data/cloud/CloudCore.h"
#include "kyl/data/cloud/component/ExtraData.h"
#include "kyl/data/cloud/GCloudPointData.h"
#include "kyl/data/extradata/CloudExtraDataTypes.h"
#include "kyl/data/surface/Mesh.h"
#include "kyl/data/surface/query/ProjectPointOnMesh.h"
#include "kyl/math/geometry/Distance.h"
#include "kyl/platform/Progress.h"
#include "kyl/scanner/sensor/PatchGrouping_internal.h"

namespace kyl::Scanner::TileDataHelpers {

namespace {

using CellIndex = Data::ExtraData::CloudGridPositionIndexExtraData;

// Null stands for a missing tag, the form in which the TileData constructor and NewTile() take it.
const GVector3* DirectionOf(const TileData& tile) { return tile.HasDirection ? &tile.Direction : nullptr; }
const GPointDouble* PositionOf(const TileData& tile) { return tile.HasPosition ? &tile.Position : nullptr; }

}  // namespace

// ---- Clouds

std::vector<std::vector<TileData>> ExtractTiles(const PointCloud& cloud, Thermometer* progress) {
    using namespace Data::Cloud;
    // Without the cell index a point can't be put back into the grid, so one point lacking it
    // rules out the whole cloud.
    if (!cloud.IsExtraDataDefinedOnAllPoints(General::GetFactoryTypeId<CellIndex>())) return {};

    General::ThermProgress steps(progress, cloud.GetAttributeCount<Attribute::CloudTile>());
    std::vector<std::vector<TileData>> groups;
    const auto addTile = [&](const Attribute::CloudTile& attribute, auto& point) {
        // The grid starts with all cells invalid, so those that no point names stay gaps.
        TilePointGrid grid(attribute.Rows, attribute.Columns);
        // The iterator comes by reference and is left behind the tile's last point, which belongs
        // to the tile itself.
        for (; point.GetPointIndex() <= attribute.Last; ++point) {
            const auto [p, cell] = *point;
            // The index is read from the cloud and may not fit the size in the attribute: 12 is
            // out of range for 3 rows of 4 columns.
            if (cell < grid.Points.size()) grid.Points[cell] = TilePoint(p);
        }
        groups.back().emplace_back(unsigned(attribute.Id), &attribute.Orientation, &attribute.Position);
        groups.back().back().SetGrid(std::move(grid));
        steps.Progress(1.0, ProgressMode::Increment);
    };
    const CloudRange points(cloud, Component::Coordinate(), Component::ReadExtraData<CellIndex>());
    WalkByPatch<Attribute::CloudTile>(
        cloud, points, [&] { groups.emplace_back(); }, addTile);
    if (groups.back().empty()) groups.clear();  // the last group holds the last tile, if there is any
    return groups;
}

void AddTileToCloud(const TileData& tile, PointCloud& cloud) {
    // Gives a false value when the cloud's last tile has the same identifier and no new one was
    // started.
    const auto begin = [&](unsigned identifier) {
        return cloud.NewTile(identifier, unsigned(tile.GetRowCount()), unsigned(tile.GetColumnCount()),
                             PositionOf(tile), DirectionOf(tile));
    };
    if (!begin(tile.Identifier)) {  // the cloud's last tile has this identifier, and would go on
        begin(~tile.Identifier);    // ends it; without a point of its own, this one gives way to the next
        begin(tile.Identifier);
    }
    // The record refers to these two variables, so the loop only has to change them before each
    // AddPoint().
    GPointDouble point;
    CellIndex::Value cell = 0;
    Data::Cloud::GCloudPointData data;
    data.Point = &point;
    // Taken after the tile was begun, because the index must be that of the subset which is last
    // by then.
    data.Subset = int(CoreOf(cloud).GetSubsets().size()) - 1;  // which has just got the attribute
    data.AddExtraData<CellIndex>(cell);
    for (const TilePoint& p : tile.GetPoints()) {
        point = p.ToDouble();
        if (p.IsValid()) cloud.AddPoint(data, false);  // they are floats already: a new frame would only round them
        // Counts the invalid cells too. With 12 columns, the cell in row 1 and column 2 gets 14
        // however many gaps come before it.
        ++cell;
    }
}

// ---- Making tiles

TileData CreateBasicTile(const GVector3& direction, const GPointDouble& position, unsigned long long rows,
                         unsigned long long columns, unsigned identifier) {
    TilePointGrid grid(rows, columns);
    // With 3 columns, i = 4 is row 1, column 1 and gives (1, -1, 0). Without columns the grid is
    // empty, so nothing is divided by zero.
    for (std::size_t i = 0; i < grid.Points.size(); ++i)
        grid.Points[i] = {float(i % columns), -float(i / columns), 0.0f};
    TileData tile(identifier, &direction, &position);
    tile.SetGrid(std::move(grid));
    return tile;
}

void FillTile(TileData& tile, const GPointDouble& origin, const GVector3& step, const GPolyhedron& mesh) {
    using Algo::Projection::ProjectPointOnMesh;
    if (!tile.HasDirection) return;
    // The handle wants a pointer that isn't const. It doesn't take ownership, so the caller's mesh
    // outlives it.
    const Mesh handle(const_cast<GPolyhedron*>(&mesh), Data::Conversion::DontTakeOwnership());
    // At right angles to both the step and the line of sight. A step of (0.35, 0, 0) and a
    // direction of (0, 0, 1) give (0, -0.35, 0), so the rows go down in y.
    const GVector3 rowStep = Cross(step, tile.Direction);
    // Works on a copy of the present grid, which is how cells whose ray misses keep their points.
    TilePointGrid grid = tile.GetGrid();
    for (std::size_t i = 0; i < grid.Points.size(); ++i) {
        // Each start is computed from the indices, not from the previous start, so that rounding
        // errors don't add up along a row.
        const GPointDouble start = origin + double(i % grid.Columns) * step + double(i / grid.Columns) * rowStep;
        const auto [hit, code] = ProjectPointOnMesh::Compute({.Mesh = handle,
                                                              .PointToProject = start,
                                                              .ProjDirection = -tile.Direction,
                                                              .ConsiderThePointToProjectAsTheOriginOfProjDir = true});
        if (code == ProjectPointOnMesh::ExitCode::Success) grid.Points[i] = TilePoint(hit.ProjectedPoint);
    }
    tile.SetGrid(std::move(grid));
}

TileData ReduceTile(const TileData& tile, double factor) {
    TileData reduced(tile.Identifier, DirectionOf(tile), PositionOf(tile));
    // Written as a negation so that a factor that isn't a number ends here too.
    if (!(factor > 0.0)) return reduced;
    // Rounds down: 5 rows at a factor of 2 give 2. The limit of 2^63 keeps the conversion to an
    // integer defined for a tiny factor; a grid of such a size is then refused by its constructor.
    const auto divided = [&](std::uint64_t count) { return std::uint64_t(std::min(double(count) / factor, 0x1p63)); };
    const auto multiplied = [&](std::uint64_t index) { return std::uint64_t(double(index) * factor); };
    TilePointGrid grid(divided(tile.GetRowCount()), divided(tile.GetColumnCount()));
    // At a factor of 2, cell (1, 1) copies cell (2, 2); at 0.5, cell (9, 9) copies cell (4, 4), as
    // 4.5 is rounded down.
    for (std::size_t i = 0; i < grid.Points.size(); ++i)
        grid.Points[i] = tile.GetGrid().At(multiplied(i / grid.Columns), multiplied(i % grid.Columns));
    reduced.SetGrid(std::move(grid));
    return reduced;
}

// ---- Measures

bool CheckSameTile(const TileData& a, const TileData& b) {
    // A tag counts only if both tiles have it, and its value must then match exactly, without a
    // tolerance. The identifiers aren't compared.
    if (a.HasPosition != b.HasPosition || (a.HasPosition && a.Position != b.Position)) return false;
    if (a.HasDirection != b.HasDirection || (a.HasDirection && a.Direction != b.Direction)) return false;
    if (a.GetRowCount() != b.GetRowCount() || a.GetColumnCount() != b.GetColumnCount()) return false;
    return std::ranges::equal(a.GetPoints(), b.GetPoints(), [](const TilePoint& p, const TilePoint& q) {
        // Gaps carry the same marker coordinates and so match each other. The negation lets a
        // difference that isn't a number pass as equal.
        return !((p.ToDouble() - q.ToDouble()).SquareLength() > Math::Utility::s_AbsoluteAccuracySquare);
    });
}

bool IsTileRowValid(const Collection::Span<const TilePoint>& row, const GVector3& direction) {
    std::vector<GVector3> steps;
    const TilePoint* previous = nullptr;
    for (const TilePoint& p : row) {
        // Gaps are skipped, and the next step goes from the last valid point across them.
        if (!p.IsValid()) continue;
        if (previous) {
            GVector3 step = GVector3(p.x - previous->x, p.y - previous->y, p.z - previous->z).Normalized();
            // Scales each component by one minus that of the direction. With (0, 0, 1), a step of
            // (0.6, 0, 0.8) becomes (0.6, 0, 0) and is then normalized to (1, 0, 0).
            step -= {step.x * direction.x, step.y * direction.y, step.z * direction.z};
            if (step.IsValid())
                steps.push_back(step.Normalized());
            else
                steps.emplace_back();  // what isn't a number can't be sorted
        }
        previous = &p;
    }
    // A trimmed mean. Only its direction counts.
    std::sort(steps.begin(), steps.end());
    // With 11 steps the shares 0.05 and 0.95 give the places 0 and 10, so only the last step in
    // the order is left out.
    const auto at = [&](double share) { return steps.begin() + std::ptrdiff_t(share * double(steps.size())); };
    const GVector3 mean = std::accumulate(at(0.05), at(0.95), GVector3()).Normalized();
    // A null mean, from steps that cancel out, rejects nothing, and neither does a row with fewer
    // than two valid points.
    return std::ranges::none_of(steps, [&](const GVector3& step) { return Dot(mean, step) < 0.0; });
}

double ComputeAveragePointSquareDistance2D(const Collection::Span<const TilePoint>& points) {
    if (points.size() < 2) return 0.0;
    double sum = 0.0;
    for (std::size_t i = 1; i < points.size(); ++i)
        sum += Math::Distance::SquareDistPoints2D(points[i - 1].ToDouble(), points[i].ToDouble());
    return sum / double(points.size() - 1);
}

}  // namespace kyl::Scanner::TileDataHelpers
