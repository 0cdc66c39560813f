// One frame of an area scanner: rows and columns of points, seen from one place. Cells without a measurement are
// invalid.
//
//     TilePointGrid grid(rows, columns);
//     grid.At(row, column) = TilePoint(measured);
//     TileData tile(identifier, &direction, &position);
//     tile.SetGrid(std::move(grid));
//
// A point with a z of 9999 or more is invalid, however it got there: a tile that is moved so high loses its points.
#pragma once

#include <cstdint>
#include <span>
#include <vector>

#include "kyl/scanner/sensor/SensorData.h"

namespace kyl::Data::Primitive {
class GOrientedBBox;
}
namespace kyl::IO {
class ReadWrite;
}

namespace kyl::Scanner {

struct TilePoint {
    static constexpr float Invalid = 10000.0f;

    float x = Invalid, y = Invalid, z = Invalid;

    constexpr TilePoint() = default;
    constexpr TilePoint(float x_, float y_, float z_) : x(x_), y(y_), z(z_) {}
    explicit constexpr TilePoint(const GPointDouble& p) : x(float(p.x)), y(float(p.y)), z(float(p.z)) {}

    constexpr bool IsValid() const { return z < 9999.0f; }
    constexpr GPointDouble ToDouble() const { return {x, y, z}; }
};

struct TilePointGrid {
    TilePointGrid() = default;
    TilePointGrid(std::uint64_t rows, std::uint64_t columns);  // all invalid. Throws std::length_error for too many

    TilePoint& At(std::uint64_t row, std::uint64_t column) { return Points[row * Columns + column]; }
    const TilePoint& At(std::uint64_t row, std::uint64_t column) const { return Points[row * Columns + column]; }

    std::uint64_t Columns = 0;
    std::uint64_t Rows = 0;
    std::vector<TilePoint> Points;  // Rows * Columns, row after row
};

class TileData : public SensorData {
public:
    TileData() = default;
    TileData(unsigned identifier, const GVector3* direction, const GPointDouble* position);  // with an empty grid
    TileData(const TileData& other) = default;
    TileData& operator=(const TileData& other) = default;
    // The source is left with an empty grid.
    TileData(TileData&& other) noexcept;
    TileData& operator=(TileData&& other) noexcept;

    // ---- Points
    const TilePointGrid& GetGrid() const { return m_Grid; }
    void SetGrid(TilePointGrid grid);
    std::uint64_t GetRowCount() const { return m_Grid.Rows; }
    std::uint64_t GetColumnCount() const { return m_Grid.Columns; }
    std::span<const TilePoint> GetPoints() const { return m_Grid.Points; }
    std::span<const TilePoint> GetRow(std::uint64_t row) const {
        return GetPoints().subspan(row * m_Grid.Columns, m_Grid.Columns);
    }
    unsigned GetValidCount() const { return m_ValidCount; }
    // Adds the valid points to the box. False when there is none.
    bool ComputeBoundingBox(Data::Primitive::GOrientedBBox& box) const;

    // ---- Changes of the whole
    void Transform(const Matrix3x4& matrix) override;  // invalid points stay as they are
    // Moves the tile by the matrix, a rigid motion or null. Only the points that then lie strictly in front of the
    // plane stay valid. A tile without cells isn't moved.
    void Clip(const Matrix3x4* matrix, const GVector3& direction, const GPointDouble& point);

    // ---- Records: all but the transient tag. 0, or 1 on failure. A failed read leaves the grid as it was.
    int SaveBin(IO::ReadWrite& stream) const;
    int ReadBin(IO::ReadWrite& stream);

    std::uint32_t Identifier = 0;  // as that of a cloud's tile

private:
    void CountValidPoints();

    TilePointGrid m_Grid;
    std::uint32_t m_ValidCount = 0;
};

}  // namespace kyl::Scanner
