// Tiles on their way into and out of clouds, made-up tiles, and measures of their rows.
//
// In a cloud, a tile is an attribute with its size and its scanner, and each point has the index of its cell,
// row * columns + column, as CloudGridPositionIndexExtraData.
#pragma once

#include <vector>

#include "kyl/Fwd.h"
#include "kyl/platform/Span.h"
#include "kyl/scanner/sensor/TileData.h"

namespace kyl::Scanner::TileDataHelpers {

// ---- Clouds

// A group for each patch, up to that of the last tile. Empty without a tile, or unless all points know their cell.
// Points beyond their tile's cells are left out. The gauge may be null; when it asks to stop, E_Escape is thrown.
std::vector<std::vector<TileData>> ExtractTiles(const PointCloud& cloud, Thermometer* progress);
// Appends the valid points, as a tile of its own even when the cloud's last one has the same identifier.
void AddTileToCloud(const TileData& tile, PointCloud& cloud);

// ---- Making tiles

// The point of row r and column c is (c, -r, 0).
TileData CreateBasicTile(const GVector3& direction, const GPointDouble& position, unsigned long long rows,
                         unsigned long long columns, unsigned identifier);
// Scans a mesh with parallel rays against the tile's direction d, from origin + c * step + r * Cross(step, d). Cells
// whose ray misses keep their points, as all do without a direction. Give a large mesh a search octree first.
void FillTile(TileData& tile, const GPointDouble& origin, const GVector3& step, const GPolyhedron& mesh);
// Rows / factor by columns / factor cells, each a copy of the cell at factor times its place. A factor below 1 repeats
// cells; one that isn't positive gives an empty grid. The tags are 0.
TileData ReduceTile(const TileData& tile, double factor);

// ---- Measures

// The same scanner and size, and all cells, valid or not, within the absolute accuracy.
bool CheckSameTile(const TileData& a, const TileData& b);
// Whether no step between valid points goes against their mean direction, which leaves out a tenth of outliers.
// "direction" is the line of sight: the steps are damped along it.
bool IsTileRowValid(const Collection::Span<const TilePoint>& row, const GVector3& direction);
// Between neighbours, valid or not, in x and y. 0 for fewer than two points.
double ComputeAveragePointSquareDistance2D(const Collection::Span<const TilePoint>& points);

}  // namespace kyl::Scanner::TileDataHelpers
