// Inside an evenly sampled surface a voxel has at least 8 neighbours whose points spread as its own do. At an edge some
// are missing, and others are cut, which turns their directions. Curved and thinly filled voxels are marked as well:
// the grid errs on the side of marking too much.
#include "kyl/algo/extraction/border/VoxelsOnBorder.h"

#include <algorithm>
#include <cmath>

#include "kyl/data/cloud/CloudCore.h"
#include "kyl/data/cloud/CloudRange.h"
#include "kyl/foundation/TBBHelper.h"
#include "kyl/math/Matrix3x3.h"
#include "kyl/math/Scalars_internal.h"
#include "kyl/math/solver/CovarianceAccumulator.h"
#include "kyl/math/solver/SymmetricEigen.h"

namespace kyl::Algo::Extraction::Details {

using Data::Cloud::CloudRange;
using Data::Cloud::Component::Coordinate;
using Multithread::Indices;
namespace TBBHelper = Multithread::TBBHelper;

namespace {

// A voxel on a straight edge of a plane has only 5 neighbours in that plane, and so falls short.
constexpr int NeighborsInside = 8;              // as in a plane
constexpr double GreatestAngle = 5.5 * Degree;  // between normals; where they turn more, a voxel may hold a border

struct VoxelStatistics {
    CovarianceAccumulator Sums;  // over its points, from the first one
    GVector3 Normal;

    void Add(const GPointDouble& point) {
        // Sums taken relative to a point of the voxel stay small, which keeps their digits when
        // the cloud is far from the origin.
        if (Sums.TotalWeight == 0.0) Sums.Reference = point;
        Sums.Add(point, 1.0);
    }

    // The matrix is that of inertia with two signs turned. Its eigenvector isn't the normal of a plane, but it is the
    // same in voxels that are filled alike, and unlike that normal it turns where an edge cuts a voxel.
    void ComputeNormal() {
        const auto [xx, xy, xz, yy, yz, zz] = Sums.GetScatterMatrix();
        const Matrix3x3 matrix(yy + zz, -xy, -xz, -xy, -(xx + zz), -yz, -xz, -yz, -(xx + yy));
        const auto values = Math::Algebra::ComputeSymmetricEigenValues(matrix);
        // The diagonal has entries of both signs, and so may the eigenvalues. The one nearest to
        // zero is therefore sought by magnitude.
        const auto least = std::ranges::min_element(values, {}, [](double value) { return std::abs(value); });
        Normal = Math::Algebra::ComputeSymmetricEigenVectors(matrix, values).Column(int(least - values.begin()));
        Normal.Normalize();
    }
};

}  // namespace

// Lays the grid around the box with a margin, so that points on its faces fall inside. With 10
// divisions each way and an extent of 30, the margin is 1 and a voxel 3 wide: the lower face is at
// position 1/3, in cell 0, and the upper at 31/3, in cell 10. That is why there is one cell more
// than divisions. The divisions must not be zero.
void VoxelsOnBorder::Initialize(const GPointDouble& lower, const GPointDouble& upper, unsigned nx, unsigned ny,
                                unsigned nz) {
    const std::array divisions{nx, ny, nz};
    // A flat cloud has no extent along one axis, which would make the voxel size zero and the
    // division in ComputeKey meaningless. Such an axis gets a thousandth of the diagonal, or 1 if
    // all points coincide.
    const double diagonal = (upper - lower).Length(), leastExtent = diagonal > 0.0 ? 1e-3 * diagonal : 1.0;
    for (std::size_t a = 0; a < 3; ++a) {
        const double own = std::abs(upper[a] - lower[a]), extent = std::max(own, leastExtent);
        const double margin = (extent - own) / 2.0 + extent / (nx + ny + nz);
        m_LowerCorner[a] = lower[a] - margin;
        m_UpperCorner[a] = upper[a] + margin;
        m_VoxelSize[a] = extent / divisions[a];
        m_CellCount[a] = divisions[a] + 1;
    }
}

void VoxelsOnBorder::Initialize(const GCloud& cloud, unsigned nx, unsigned ny, unsigned nz, const DrawCallback* draw) {
    if (CoreOf(cloud).GetNumber() == 0)
        Initialize(GPointDouble(), GPointDouble(), nx, ny, nz);
    else
        Initialize(CoreOf(cloud).GetLowerPoint(), CoreOf(cloud).GetUpperPoint(), nx, ny, nz);

    std::vector<VoxelStatistics> voxels(1);  // the first stands for all empty ones
    // Maps each key to a place in voxels, 0 meaning empty, so that statistics are held only for
    // voxels with points.
    std::vector<std::size_t> slots(GetVoxelCount(), 0);
    for (const GPointDouble& point : CloudRange(cloud, Coordinate())) {
        const Key key = ComputeKey(point);
        // A point without a voxel, such as one with a NaN coordinate, has the voxel count as its
        // key and is left out.
        if (key >= slots.size()) continue;
        if (slots[key] == 0) slots[key] = voxels.size(), voxels.emplace_back();
        voxels[slots[key]].Add(point);
    }
    TBBHelper::ParallelForEach(Indices(1, voxels.size()), [&](std::size_t i) { voxels[i].ComputeNormal(); });

    const double leastCosine = std::cos(GreatestAngle);
    // The bounds are inclusive because each axis has one cell more than divisions.
    for (unsigned ix = 0; ix <= nx; ++ix) {
        for (unsigned iy = 0; iy <= ny; ++iy) {
            for (unsigned iz = 0; iz <= nz; ++iz) {
                const Key key = ComputeKey(ix, iy, iz);
                if (slots[key] == 0) continue;
                const GVector3& normal = voxels[slots[key]].Normal;
                Key around[27];
                Get26NeighborhoodKeys(key, around);
                const auto isAlike = [&](Key other) {
                    // An eigenvector may come out with either sign, so the cosine is taken without
                    // its own. Slots outside the grid, and the middle one, hold the voxel's own
                    // key and must not count as neighbours.
                    return other != key && std::abs(Dot(normal, voxels[slots[other]].Normal)) > leastCosine;
                };
                if (std::ranges::count_if(around, isAlike) >= NeighborsInside) continue;
                m_BorderVoxelKeys.insert(key);
                if (!draw) continue;
                GPointDouble lower, upper;
                GetVoxelBorders(key, lower, upper);
                (*draw)(lower + m_VoxelSize / 2.0, normal, m_VoxelSize.x, 0x00FF00, std::to_string(key));
            }
        }
    }
    // Needs the complete set of marked voxels.
    Segment();
    m_IsInitialized = true;
}

// Splits the marked voxels into connected areas by spreading from each start to its neighbours,
// diagonal ones included. Erasing a key from the set of those left is what puts it in exactly one
// area.
void VoxelsOnBorder::Segment() {
    std::vector<Key> starts(m_BorderVoxelKeys.begin(), m_BorderVoxelKeys.end());
    // The order of a hash set is not defined, so the starts are sorted to give the same areas in
    // the same order each time.
    std::ranges::sort(starts);
    Keys left = m_BorderVoxelKeys;
    m_BorderAreas.clear();
    for (const Key start : starts) {
        if (left.erase(start) == 0) continue;
        std::vector<Key> area{start};
        // The area grows during the loop and serves as its queue. An index stays valid when
        // push_back moves the elements.
        for (std::size_t i = 0; i < area.size(); ++i) {
            Key around[27];
            Get26NeighborhoodKeys(area[i], around);
            for (const Key key : around)
                if (left.erase(key) != 0) area.push_back(key);
        }
        m_BorderAreas.emplace_back(area.begin(), area.end());
    }
    // Smallest first, so an area's index tells its rank by size. Sizes 12, 3, 12 become 3, 12, 12,
    // and the two equal ones keep the order of their lowest keys.
    std::ranges::stable_sort(m_BorderAreas, {}, [](const Keys& area) { return area.size(); });
}

VoxelsOnBorder::Key VoxelsOnBorder::ComputeKey(const GPointDouble& point) const {
    std::uint64_t cell[3];
    for (std::size_t a = 0; a < 3; ++a) {
        const double position = (point[a] - m_LowerCorner[a]) / m_VoxelSize[a];
        // Written as a negation so that NaN fails as well. The upper limit keeps the conversion to
        // an integer defined. The voxel count is one past the last key and stands for no voxel.
        if (!(position >= 0.0 && position < 0x1p63)) return GetVoxelCount();
        cell[a] = std::uint64_t(position);
    }
    return ComputeKey(cell[0], cell[1], cell[2]);
}

// Undoes a numbering in which x runs fastest and z slowest. With 11 cells along each axis, key 150
// is x = 7, y = 2, z = 1, since 7 + 2 * 11 + 1 * 121 = 150.
void VoxelsOnBorder::KeyIDToXYZ(Key key, std::uint64_t& ix, std::uint64_t& iy, std::uint64_t& iz) const {
    ix = key % m_CellCount[0];
    iy = key / m_CellCount[0] % m_CellCount[1];
    iz = key / m_CellCount[0] / m_CellCount[1];
}

void VoxelsOnBorder::GetVoxelBorders(Key key, GPointDouble& lower, GPointDouble& upper) const {
    std::uint64_t cell[3];
    KeyIDToXYZ(key, cell[0], cell[1], cell[2]);
    for (std::size_t a = 0; a < 3; ++a) lower[a] = m_LowerCorner[a] + double(cell[a]) * m_VoxelSize[a];
    upper = lower + m_VoxelSize;
}

// Fills all 27 slots, so the array must have room for them, and returns how many are real
// neighbours. Slots without one hold the key itself. In a corner of the grid, 7 remain.
int VoxelsOnBorder::Get26NeighborhoodKeys(Key key, Key* neighbors) const {
    std::uint64_t ix, iy, iz;
    KeyIDToXYZ(key, ix, iy, iz);
    int count = 0;
    for (unsigned slot = 0; slot < 27; ++slot) {
        // The slot's three base-3 digits are the offsets: slot 5 gives +1, 0, -1, and slot 13 the
        // voxel itself. Below zero the unsigned value becomes huge and fails the upper bound, so
        // one comparison per axis covers both ends.
        const std::uint64_t x = ix + slot % 3 - 1, y = iy + slot / 3 % 3 - 1, z = iz + slot / 9 - 1;  // -1 wraps
        const bool isInside = x < m_CellCount[0] && y < m_CellCount[1] && z < m_CellCount[2];
        neighbors[slot] = isInside ? ComputeKey(x, y, z) : key;
        count += neighbors[slot] != key;
    }
    return count;
}

bool VoxelsOnBorder::IsPointInBorderVoxel(const GPointDouble& point) const {
    // With no voxel marked, every point passes, so an empty grid filters nothing out.
    return m_BorderVoxelKeys.empty() || m_BorderVoxelKeys.contains(ComputeKey(point));
}

std::uint64_t VoxelsOnBorder::GetBorderArea(const GPointDouble& point) const {
    const Key key = ComputeKey(point);
    // The number of areas, one past the last index, stands for a point outside all of them.
    // Callers must check for it before they use the result as an index.
    if (!m_BorderVoxelKeys.contains(key)) return m_BorderAreas.size();
    const auto area = std::ranges::find_if(m_BorderAreas, [&](const Keys& keys) { return keys.contains(key); });
    return std::uint64_t(area - m_BorderAreas.begin());
}

}  // namespace kyl::Algo::Extraction::Details
