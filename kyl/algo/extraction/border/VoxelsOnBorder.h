// A coarse grid over a cloud that tells where borders are likely, so that the search for them can pass by the rest.
//
// Each voxel with points has a direction, which depends on how they spread. It is a border voxel when fewer than 8 of
// the voxels around it have the same direction, within 5.5 degrees. Any number of threads may ask a finished grid.
#pragma once

#include <array>
#include <cstdint>
#include <functional>
#include <string>
#include <unordered_set>
#include <vector>

#include "kyl/Fwd.h"
#include "kyl/math/GPointDouble.h"
#include "kyl/math/GVector3.h"

namespace kyl::Algo::Extraction::Details {

class VoxelsOnBorder {
public:
    using Key = std::uint64_t;  // x varies fastest, then y
    using Keys = std::unordered_set<Key>;
    // Shows a border voxel: its centre and direction, its size along x, 0xRRGGBB, and its key as a text.
    using DrawCallback = std::function<void(GPointDouble, GVector3, double size, unsigned colour, std::string text)>;

    VoxelsOnBorder() = default;
    VoxelsOnBorder(const GCloud& cloud, unsigned nx, unsigned ny, unsigned nz, const DrawCallback* draw = nullptr) {
        Initialize(cloud, nx, ny, nz, draw);
    }

    // For a new object. The numbers, at least 1, divide the cloud's box; the grid has one more voxel along each axis.
    void Initialize(const GCloud& cloud, unsigned nx, unsigned ny, unsigned nz, const DrawCallback* draw = nullptr);
    // The grid alone. A flat box is given a thickness of a thousandth of its diagonal.
    void Initialize(const GPointDouble& lower, const GPointDouble& upper, unsigned nx, unsigned ny, unsigned nz);
    void Segment();  // groups the border voxels that touch, if only by a corner, into areas

    // The number of voxels for a point below the grid, or one that is no number. Above the grid it means nothing.
    Key ComputeKey(const GPointDouble& point) const;
    Key ComputeKey(std::uint64_t ix, std::uint64_t iy, std::uint64_t iz) const {
        return (iz * m_CellCount[1] + iy) * m_CellCount[0] + ix;
    }
    void KeyIDToXYZ(Key key, std::uint64_t& ix, std::uint64_t& iy, std::uint64_t& iz) const;
    void GetVoxelBorders(Key key, GPointDouble& lower, GPointDouble& upper) const;
    // Fills 27 slots, x fastest, and returns how many hold a neighbour. The others hold the key itself.
    int Get26NeighborhoodKeys(Key key, Key* neighbors) const;

    bool IsPointInBorderVoxel(const GPointDouble& point) const;    // always, when there is no border voxel at all
    std::uint64_t GetBorderArea(const GPointDouble& point) const;  // the number of areas when it lies in none

    bool IsInitialized() const { return m_IsInitialized; }  // from a cloud
    const GVector3& GetVoxelSize() const { return m_VoxelSize; }
    const std::array<unsigned, 3>& GetCellCount() const { return m_CellCount; }
    const std::vector<Keys>& GetBorderAreas() const { return m_BorderAreas; }  // the smallest first

private:
    Key GetVoxelCount() const { return Key(m_CellCount[0]) * m_CellCount[1] * m_CellCount[2]; }

    GPointDouble m_LowerCorner, m_UpperCorner;
    GVector3 m_VoxelSize;
    std::array<unsigned, 3> m_CellCount{};
    bool m_IsInitialized = false;
    Keys m_BorderVoxelKeys;
    std::vector<Keys> m_BorderAreas;
};

}  // namespace kyl::Algo::Extraction::Details
