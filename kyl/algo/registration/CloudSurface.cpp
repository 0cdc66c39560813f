// A moving-least-squares surface: around each point, a polynomial of the second degree over the mean plane of its
// neighbours. It is made when somebody first asks for it, and kept. Where the points run along a curve, mean lines take
// its place.
#include "kyl/algo/registration/CloudSurface_internal.h"

#include <algorithm>
#include <array>
#include <cmath>
#include <Eigen/Dense>
#include <random>

#include "kyl/data/cloud/Bulk.h"
#include "kyl/data/cloud/CloudRange.h"
#include "kyl/data/cloud/component/ScanningInfo.h"
#include "kyl/data/cloud/GCloud.h"
#include "kyl/data/cloud/query/SurfaceReach_internal.h"
#include "kyl/math/solver/CovarianceAccumulator.h"
#include "kyl/math/solver/SymmetricEigen.h"
#include "kyl/partition/KnownPlaces_internal.h"
#include "kyl/platform/LargePages.h"
#include "kyl/platform/PerThread.h"

namespace kyl::Algo::Registration {

using Data::Cloud::CloudRange;
using Partition::Octree3D::KNNResult;
using Partition::Octree3D::KNNResultSet;
namespace Component = Data::Cloud::Component;

namespace {

// So many points show any shape well enough. More would only lie closer together than the scanner is exact.
constexpr std::size_t MostPoints = 250'000;

// Where a few neighbours show no surface, more of them may, if it is noise that hides it: 48 see through half a
// spacing, and 256 through a whole one: 128 only just do, and leave half as much error again.
constexpr std::array ManyNeighbors{48u, 256u};

// Along a curve of fewer points, mean lines cut the bends.
constexpr std::size_t FewestForLines = 200;

constexpr std::size_t Probes = 100;  // so many points tell what a cloud is like

// Between the points taken, when there may be so many.
std::size_t StepFor(const GCloud& cloud, std::size_t most) { return (cloud.GetNumber() + most - 1) / most; }

// One point of each stride. Always the first one might lie in the same row of each column of a scan. Points in one
// place count once: they would take the places of others among the nearest ones. On request, tells which of the cloud's
// points were taken.
std::vector<GPointDouble> TakeEachOf(const GCloud& cloud, std::size_t step, std::vector<bool>* areTaken = nullptr) {
    std::vector<GPointDouble> points;
    ReserveLarge(points, cloud.GetNumber() / std::max<std::size_t>(step, 1) + 1);
    Partition::KnownPlaces known;
    std::minstd_rand random;
    std::size_t i = 0, chosen = 0;
    for (const GPointDouble& p : CloudRange(cloud, Component::Coordinate())) {
        if (i % step == 0) chosen = i + random() % step;
        const bool isTaken = i++ == chosen && known.Add(p);
        if (isTaken) points.push_back(p);
        if (areTaken) areTaken->push_back(isTaken);
    }
    return points;
}

CovarianceAccumulator SumsOf(const std::vector<KNNResult>& points) {
    CovarianceAccumulator sums;
    sums.Reference = points.front().Point;
    for (const KNNResult& neighbour : points) sums.Add(neighbour.Point, 1.0);
    return sums;
}

}  // namespace

Neighborhood Measure(const std::vector<KNNResult>& points) {
    // Of mean square extents. Thicker neighbourhoods lie on edges or in foliage, longer ones in a single row of a scan.
    constexpr double LargestThickness = 0.2, LeastWidth = 0.05;
    const CovarianceAccumulator sums = SumsOf(points);
    const Matrix3x3 scatter = SymmetricMatrixOf(sums.GetScatterMatrix());
    const auto [length, width, thickness] = ComputeSymmetricEigenValues(scatter);
    const bool isRow = width <= LeastWidth * length;  // which has no width but its noise
    return {sums.GetCentroid(), ComputeSymmetricEigenVector(scatter, thickness), (length + width) / sums.TotalWeight,
            (isRow ? width : thickness) / sums.TotalWeight, !isRow && thickness <= LargestThickness * width};
}

// A line of the cache. All is relative to the point, so floats are exact enough. There are no constructors: patches
// that nobody asks for are never written.
struct alignas(64) CloudSurface::Patch {
    struct Vector {
        float x, y, z;
        Vector& operator=(const GVector3& v) { return x = float(v.x), y = float(v.y), z = float(v.z), *this; }
        operator GVector3() const { return {x, y, z}; }
    };

    Vector Centre, Up, Along;  // the frame: Up is the normal of the mean plane
    float SquareRadius;        // 0 where the points show no surface
    // The height is h + hx * x + hy * y + hxx * x * x + hxy * x * y + hyy * y * y.
    float h, hx, hy, hxx, hxy, hyy;
};

// How many points lie as near as one must look to see the surface. A scanner's lines may lie much farther apart than
// the points on them, and then these are many; of even points, they are few or none.
static std::size_t CountWithinReach(const Partition::Octree3D::KDTree& tree, const GCloud& cloud) {
    std::vector<std::size_t> counts;
    for (const GPointDouble& place : Data::Cloud::SamplePlaces(cloud, Probes)) {
        Partition::Octree3D::LightRadiusResultSet near(Data::Cloud::FindSurfaceReach(tree, place));
        tree.RadiusSearch(place, near);
        counts.push_back(near.Count);
    }
    if (counts.empty()) return 0;
    const auto middle = counts.begin() + std::ptrdiff_t(counts.size() / 2);
    std::ranges::nth_element(counts, middle);
    return *middle;
}

CloudSurface::CloudSurface(const GCloud& cloud)
    : m_IsCurve(cloud.GetNumber() >= FewestForLines && RunsAlongCurve(cloud)) {
    const std::size_t step = StepFor(cloud, MostPoints);
    std::vector<bool> areTaken;
    std::vector<GPointDouble> points = TakeEachOf(cloud, step, &areTaken);
    m_Tree = Partition::Octree3D::KDTree(points);
    // On dense lines, the nearest points would all lie in one. Half of those within reach lie on several. Where these
    // are many, the cloud is thinned until 32 to 63 are left: of fewer, noise would pass for a slope, and it still
    // would if the fit weren't held.
    constexpr std::size_t FewestOnLines = 32;
    const std::size_t wanted = m_IsCurve ? 0 : CountWithinReach(m_Tree, cloud) / 2;
    if (const std::size_t share = wanted / FewestOnLines; share > 0) {
        m_NeighborCount = unsigned(wanted / share);
        m_Hold = 0.01;
        if (share > 1) {
            areTaken.clear();
            points = TakeEachOf(cloud, share * step, &areTaken);
            m_Tree = Partition::Octree3D::KDTree(points);
        }
    }
    m_PointCount = points.size();
    m_States = std::make_unique<std::atomic<State>[]>(points.size());
    m_Patches = std::make_unique_for_overwrite<Patch[]>(points.size());
    AdviseLargePages(m_Patches.get(), points.size() * sizeof(Patch));

    if (!cloud.IsScanningDirectionDefinedOnAllPoints()) return;
    std::size_t i = 0;
    for (auto&& info : CloudRange(cloud, Component::CloudScanningInfo()))
        if (areTaken[i++]) m_TowardsScanner.push_back(info.GetScanningDirection());
}

CloudSurface::~CloudSurface() = default;

// The mean line of so many points that noise doesn't hide its direction.
CloudSurface::Patch CloudSurface::MakeLine(const KNNResult& point) const {
    // Neighbours of a point: one of 150 points, within these bounds.
    constexpr std::size_t Share = 150, Fewest = 5, Most = 200;
    thread_local PerThread<KNNResultSet> kept;
    KNNResultSet& near = *kept;
    near.Init(unsigned(std::clamp(m_PointCount / Share, Fewest, Most)));
    m_Tree.KnnSearch(m_Tree.GetCentre() + GVector3(point.Point), near, false);
    const auto sums = SumsOf(near.GetResults());
    const Matrix3x3 scatter = SymmetricMatrixOf(sums.GetScatterMatrix());
    const double length = ComputeSymmetricEigenValues(scatter)[0];
    Patch patch{};
    patch.Centre = sums.GetCentroid() - point.Point;
    patch.Along = ComputeSymmetricEigenVector(scatter, length);
    patch.SquareRadius = float(3.0 * length / sums.TotalWeight);  // that of an even row
    return patch;
}

CloudSurface::Patch CloudSurface::MakePatch(const KNNResult& point) const {
    // Of a thin sheet, the points on the other side don't count.
    GVector3 side = m_TowardsScanner.empty() ? GVector3() : m_TowardsScanner[point.Index];
    const auto search = [&](unsigned count) -> const std::vector<KNNResult>& {
        thread_local PerThread<KNNResultSet> kept;
        KNNResultSet& near = *kept;
        near.Init(count);
        m_Tree.FilteredKnnSearch(m_Tree.GetCentre() + GVector3(point.Point), near, false,
                                 {m_TowardsScanner, side, 0.0});
        return near.GetResults();
    };
    const std::vector<KNNResult>& near = search(m_NeighborCount);
    Neighborhood around = Measure(near);
    // Low scanners see the same ground from opposite ends. Once it is known how the surface lies, that tells the sides.
    if (around.IsSurface && !m_TowardsScanner.empty()) {
        side = Dot(around.Up, side) < 0.0 ? -around.Up : around.Up;
        search(m_NeighborCount);
        around = Measure(near);
    }
    if (!around.IsSurface) {
        // Noise is as thick on any scale, but an edge isn't.
        const double thickest = 2.0 * around.SquareThickness;
        for (const unsigned count : ManyNeighbors) {
            search(count);
            around = Measure(near);
            if (around.IsSurface) break;
        }
        if (!around.IsSurface || around.SquareThickness > thickest) return {};
    }

    const GVector3 up =
        !m_TowardsScanner.empty() && Dot(around.Up, m_TowardsScanner[point.Index]) < 0.0 ? -around.Up : around.Up;
    const GVector3 along = GVector3::FindOrthogonal(up), across = Cross(up, along);
    const double radius = std::sqrt(around.SquareRadius);
    Patch patch{};
    patch.Centre = around.Centre - point.Point;
    patch.Up = up;
    patch.Along = along;
    patch.SquareRadius = float(around.SquareRadius);

    // Least squares in units of the radius, held a little, as few points may not tell all six numbers.
    using Vector6 = Eigen::Matrix<double, 6, 1>;
    Eigen::Matrix<double, 6, 6> products = Eigen::Matrix<double, 6, 6>::Identity() * (m_Hold * double(near.size()));
    Vector6 right = Vector6::Zero();
    for (const KNNResult& neighbour : near) {
        const GVector3 off = (neighbour.Point - around.Centre) / radius;
        const double x = Dot(off, along), y = Dot(off, across);
        const Vector6 row{1.0, x, y, x * x, x * y, y * y};
        products.noalias() += row * row.transpose();
        right += row * Dot(off, up);
    }
    const Vector6 shape = products.ldlt().solve(right);
    if (!shape.allFinite()) return patch;
    patch.h = float(shape[0] * radius), patch.hx = float(shape[1]), patch.hy = float(shape[2]);
    patch.hxx = float(shape[3] / radius), patch.hxy = float(shape[4] / radius), patch.hyy = float(shape[5] / radius);
    return patch;
}

std::optional<CloudSurface::Foot> CloudSurface::FootOf(const GPointDouble& p) const {
    thread_local PerThread<KNNResultSet> kept;
    KNNResultSet& near = *kept;
    near.Init(1);
    m_Tree.KnnSearch(p, near, false);
    if (near.GetResults().empty()) return {};

    const KNNResult& nearest = near.GetResults().front();
    const GVector3 off = p - m_Tree.GetCentre() - GVector3(nearest.Point);

    // Threads that want the same new patch at the same time each make it; one of them keeps it for all.
    const std::size_t i = nearest.Index;
    if (m_States[i].load(std::memory_order_acquire) == State::Known) return FootOn(m_Patches[i], p, off);
    const Patch patch = m_IsCurve ? MakeLine(nearest) : MakePatch(nearest);
    if (State state = State::Unknown; m_States[i].compare_exchange_strong(state, State::InWork)) {
        m_Patches[i] = patch;
        m_States[i].store(State::Known, std::memory_order_release);
    }
    return FootOn(patch, p, off);
}

std::optional<CloudSurface::Foot> CloudSurface::FootOn(const Patch& patch, const GPointDouble& p,
                                                       const GVector3& offPoint) {
    const GVector3 up = patch.Up, along = patch.Along, across = Cross(up, along);
    const GVector3 off = offPoint - GVector3(patch.Centre);
    const double x = Dot(off, along), y = Dot(off, across);
    // Beyond the border, the nearest points all lie to one side.
    if (!(x * x + y * y < patch.SquareRadius)) return {};
    if (!up.IsValid()) return Foot{p - (off - x * along), {}};  // on a line

    const double hx = patch.hx, hy = patch.hy, hxx = patch.hxx, hxy = patch.hxy, hyy = patch.hyy;
    const double height = patch.h + (hx + hxx * x + hxy * y) * x + (hy + hyy * y) * y;
    const double slopeX = hx + 2.0 * hxx * x + hxy * y, slopeY = hy + 2.0 * hyy * y + hxy * x;
    const GVector3 normal = (up - slopeX * along - slopeY * across).Normalized();
    return Foot{p - (Dot(off, up) - height) * Dot(up, normal) * normal, normal};
}

// Around most points, the nearest ones lie on a surface.
static bool ShowsSurface(const GCloud& cloud) {
    const std::vector<GPointDouble> points = TakeEachOf(cloud, StepFor(cloud, MostPoints));
    const Partition::Octree3D::KDTree tree(points);
    KNNResultSet near;
    near.Init(NeighborCount);
    std::size_t asked = 0, onSurface = 0;
    for (std::size_t i = 0; i < points.size(); i += points.size() / Probes + 1) {
        if (!points[i].IsValid()) continue;
        tree.KnnSearch(points[i], near, false);
        ++asked, onSurface += Measure(near.GetResults()).IsSurface;
    }
    return 2 * onSurface > asked;
}

// Of a curve, a twentieth of all points lies in a row; of a surface, however rough, it doesn't, unless that is as long
// as a tunnel.
bool RunsAlongCurve(const GCloud& cloud) {
    // Of a sample, and which part of it counts as one point's surroundings.
    constexpr std::size_t EnoughPoints = 2'000, Share = 20;
    constexpr double LargestWidth = 0.1;  // of mean square extents
    const std::vector<GPointDouble> points = TakeEachOf(cloud, StepFor(cloud, EnoughPoints));
    const Partition::Octree3D::KDTree tree(points);
    KNNResultSet near;
    near.Init(unsigned(std::max<std::size_t>(points.size() / Share, NeighborCount)));
    std::size_t asked = 0, inRow = 0;
    for (std::size_t i = 0; i < points.size(); i += points.size() / Probes + 1) {
        if (!points[i].IsValid()) continue;
        tree.KnnSearch(points[i], near, false);
        const auto [length, width, thickness] =
            ComputeSymmetricEigenValues(SymmetricMatrixOf(SumsOf(near.GetResults()).GetScatterMatrix()));
        ++asked, inRow += width <= LargestWidth * length;
    }
    return 2 * inRow > asked && !ShowsSurface(cloud);
}

}  // namespace kyl::Algo::Registration
