/*
 * Keeps a tile's cells in a grid where a cell without a measurement stays in its place and is
 * merely marked invalid. Reading, moving and clipping all work on the cells in place, and a count
 * of the valid ones is kept in step, which tells whether a bounding box exists.
 */
#include "kyl/scanner/sensor/TileData.h"

#include <algorithm>
#include <cassert>
#include <stdexcept>
#include <utility>

#include "kyl/data/primitive/GOrientedBBox.h"
#include "kyl/scanner/sensor/ClippingPlane_internal.h"

namespace kyl::Scanner {

TilePointGrid::TilePointGrid(std::uint64_t rows, std::uint64_t columns) : Columns(columns), Rows(rows) {
    // Divides because rows * columns could wrap around and pass as a small number; zero columns
    // would divide by zero and need no check.
    if (columns != 0 && rows > Points.max_size() / columns) throw std::length_error("too many cells for a tile");
    Points.resize(rows * columns);
}

TileData::TileData(unsigned identifier, const GVector3* direction, const GPointDouble* position)
    : SensorData(direction, position), Identifier(identifier) {}

TileData::TileData(TileData&& other) noexcept { *this = std::move(other); }

TileData& TileData::operator=(TileData&& other) noexcept {
    SensorData::operator=(other);
    Identifier = other.Identifier;
    m_Grid = std::exchange(other.m_Grid, {});
    m_ValidCount = std::exchange(other.m_ValidCount, 0);
    return *this;
}

void TileData::SetGrid(TilePointGrid grid) {
    assert(grid.Points.size() == grid.Rows * grid.Columns);
    m_Grid = std::move(grid);
    CountValidPoints();
}

void TileData::CountValidPoints() {
    m_ValidCount = std::uint32_t(std::ranges::count_if(m_Grid.Points, &TilePoint::IsValid));
}

bool TileData::ComputeBoundingBox(Data::Primitive::GOrientedBBox& box) const {
    for (const TilePoint& p : m_Grid.Points)
        if (p.IsValid()) box.Update(p.ToDouble());
    return m_ValidCount > 0;
}

void TileData::Transform(const Matrix3x4& matrix) {
    SensorData::Transform(matrix);
    for (TilePoint& p : m_Grid.Points)
        if (p.IsValid()) p = TilePoint(matrix * p.ToDouble());
    CountValidPoints();
}

void TileData::Clip(const Matrix3x4* matrix, const GVector3& direction, const GPointDouble& point) {
    if (m_Grid.Points.empty()) return;
    const ClippingPlane plane(matrix, direction, point);
    for (TilePoint& p : m_Grid.Points) {
        if (!p.IsValid() || plane.Keeps(p.ToDouble())) continue;
        // Marking z alone keeps rows and columns as they are; the count must go down with it.
        p.z = TilePoint::Invalid;
        --m_ValidCount;
    }
    // Comes last, since the cells were tested at their old places.
    if (matrix) Transform(*matrix);
}

}  // namespace kyl::Scanner
