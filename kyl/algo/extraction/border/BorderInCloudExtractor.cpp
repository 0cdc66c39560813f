// The cloud is prepared once: scaled so that its spacing is 1, which suits the absolute tolerances whatever its unit,
// and given normals, a k-d tree and a coarse grid of likely borders. All else only reads these.
//
// A dense spot, such as the one below a scanner, can put a hundred thousand points into each neighbourhood there. A few
// hundred tell the same of a border, if they are spread evenly. So where there are such spots, the cloud is also kept
// with one point in each cell of a grid.
#include <array>
#include <atomic>
#include <cassert>
#include <set>

#include "kyl/algo/extraction/border/BorderInCloudExtractor_internal.h"
#include "kyl/algo/extraction/border/OrientNormals_internal.h"
#include "kyl/data/cloud/Bulk.h"
#include "kyl/data/cloud/CloudRange.h"
#include "kyl/data/cloud/component/ExtraData.h"
#include "kyl/data/cloud/component/ScanningInfo.h"
#include "kyl/data/cloud/filter/CloudNormals_internal.h"
#include "kyl/data/cloud/GCloud.h"
#include "kyl/data/cloud/query/CloudQueries_internal.h"
#include "kyl/data/cloud/query/CloudToolbox.h"
#include "kyl/foundation/Algorithm.h"
#include "kyl/foundation/ThrowIfStopped_internal.h"
#include "kyl/math/CompressedVector32Bits.h"
#include "kyl/math/Vectors_internal.h"
#include "kyl/platform/Progress.h"

namespace kyl::Algo::Extraction::Details {

namespace {

constexpr double LeastRadius = 4.0;            // of a neighbourhood, in mean distances
constexpr std::uint64_t MostNeighbors = 2000;  // are all taken
// A disc of this radius covers about pi * 16 * 16 = 804 cells, well below the 2000 points up to
// which a search takes them all.
constexpr double CellsPerRadius = 16.0;        // then some 800 on a sheet

}  // namespace

using Data::Cloud::CloudRange;
using Math::Algebra::CompressedVector32Bits;
namespace Component = Data::Cloud::Component;

// The normals by point index: from a table, or else from the cloud by way of cursors that stand evenly along it.
class Extractor::Normals {
public:
    Normals(const GCloud& cloud, bool store, bool force, Thermometer* progress) : m_Cloud(cloud) {
        // Neither table nor cursors exist then, so At must not be called; GetNormalAt keeps out
        // indices from the point count on.
        if (cloud.GetNumber() == 0) return;
        if (store)
            Store(force, progress);
        else
            PlaceCursors();
    }

    // Looks the normal up in the table, and fills a gap there from the cloud. An empty table means
    // that normals aren't stored, and a cursor is moved to the point instead.
    GVector3 At(Index index) const {
        if (m_StoredNormals.empty()) return FromCursor(index);
        // Relaxed order is enough: one word holds the whole normal, and no other data is read on
        // the strength of it.
        std::uint32_t word = m_StoredNormals[index].load(std::memory_order_relaxed);
        if (word == 0) {  // threads that meet here store the same
            // An estimate that packs to 0 would be made again at every call. The maximum turns it
            // into 1, which counts as known, and leaves all other words alone.
            word = std::max(Pack((*CursorAt(index)).Value(true)), NoNormal);
            m_StoredNormals[index].store(word, std::memory_order_relaxed);
        }
        GVector3 normal;
        CompressedVector32Bits(word).VectorGet(normal);
        return normal;
    }

private:
    using Cursor = Data::Cloud::CloudRangeIterator<1, Component::EstimatedNormal>;

    // A null vector that isn't 0. On a straight line all estimates fail, after a long search: each is made once.
    static constexpr std::uint32_t NoNormal = 1;

    static std::uint32_t Pack(const GVector3& normal) {
        CompressedVector32Bits packed;
        packed.VectorSet(normal);
        return packed.GetWord();
    }

    Cursor CursorAt(Index index) const {
        return CloudRange(m_Cloud, index, m_Cloud.GetNumber(), Component::EstimatedNormal()).begin();
    }

    // Fills the table in parallel. A word that ends as 0 here is worked out by At on first use,
    // then with forcing.
    void Store(bool force, Thermometer* progress) {
        m_StoredNormals = std::vector<std::atomic<std::uint32_t>>(m_Cloud.GetNumber());
        const auto store = [&](const auto& chunk) {
            // The place in the cloud is sought once for a chunk; after that the cursor steps along
            // with i, which needs chunks of consecutive indices.
            Cursor cursor = CursorAt(*chunk.begin());
            for (const std::size_t i : chunk) {
                m_StoredNormals[i].store(Pack((*cursor).Value(force)), std::memory_order_relaxed);
                ++cursor;
            }
        };
        TBBHelper::ParallelForRange(Indices(m_StoredNormals), store, progress);
    }

    void PlaceCursors() {
        const Index points = m_Cloud.GetNumber();
        // For 10,007 points this gives 200 cursors, 50 points apart, the last at 9,950. There are
        // no more cursors than points, so the step is at least 1.
        const Index count = std::min({Index(2.0 * std::sqrt(double(points))), Index(50'000), points});
        m_NormalIteratorStep = points / count;
        m_NormalIterators.reserve(count);
        m_NormalIterators.push_back(CursorAt(0));
        while (m_NormalIterators.size() < count)
            m_NormalIterators.push_back(m_NormalIterators.back() + std::ptrdiff_t(m_NormalIteratorStep));
    }

    GVector3 FromCursor(Index index) const {
        // The step is rounded down, so the last cursor also serves the rest: of 10,007 points,
        // index 10,006 would ask for cursor 200, gets number 199 and moves on by 56.
        const Index nearest = std::min<Index>(index / m_NormalIteratorStep, m_NormalIterators.size() - 1);
        // A copy is moved, so the shared cursors stay where they are while several threads read
        // normals.
        Cursor cursor = m_NormalIterators[nearest];
        cursor += std::ptrdiff_t(index - nearest * m_NormalIteratorStep);
        const GVector3 normal = (*cursor).Value(true);
        if (!normal.IsValid()) LogError("No normal");
        return normal;
    }

    const GCloud& m_Cloud;
    mutable std::vector<std::atomic<std::uint32_t>> m_StoredNormals;  // packed; 0: not yet known
    std::vector<Cursor> m_NormalIterators;
    Index m_NormalIteratorStep = 1;
};

bool Extractor::TimeOutControler::HasTimedOut() const {
    using Minutes = std::chrono::duration<double, std::ratio<60>>;
    // Both values are read through the pointers at each call, so they must outlive the controller,
    // and a changed budget takes effect at once.
    return *TimeOutInMinutes > 0.0 && Minutes(Clock::now() - *StartClock).count() > *TimeOutInMinutes;
}

// ---- Preparation

Extractor::BorderInCloudExtractor(const GCloud& cloud, const VoxelsOnBorder& voxels, bool, bool enablePermutations,
                                  bool useNormalFilter, bool forceNormalComputations, bool workInMeanDistanceUnit,
                                  bool storeNormals, Thermometer* progress)
    : m_VoxelsOnBorder(voxels),
      m_EnablePermutations(enablePermutations),
      m_UseNormalFilter(useNormalFilter),
      m_ForceNormalComputations(forceNormalComputations),
      m_StoreNormals(storeNormals) {
    InitializeWorkingCloud(cloud, workInMeanDistanceUnit, progress);
}

Extractor::BorderInCloudExtractor(const GCloud& cloud, bool useOptimization, bool enablePermutations,
                                  bool useNormalFilter, bool forceNormalComputations, bool workInMeanDistanceUnit,
                                  bool storeNormals, Thermometer* progress)
    : BorderInCloudExtractor(cloud, VoxelsOnBorder(), useOptimization, enablePermutations, useNormalFilter,
                             forceNormalComputations, workInMeanDistanceUnit, storeNormals, progress) {}

Extractor::BorderInCloudExtractor(const GCloud& cloud, const CloudBorderOptions& options, Thermometer* progress)
    : BorderInCloudExtractor(cloud, options.UseOptimization, options.EnablePermutations, options.UseNormalFilter,
                             options.ForceNormalComputations, options.WorkInMeanDistanceUnit, options.StoreNormals,
                             progress) {}

// Defined here because Normals is complete here: the header only declares it, and the unique_ptr
// needs the whole class to delete it.
Extractor::~BorderInCloudExtractor() = default;

// The order of steps matters: the tree and the box need the scaled points, orienting the normals
// needs the tree, thinning needs the tree and the mean distance, and the normals are read once
// they are oriented.
void Extractor::InitializeWorkingCloud(const GCloud& cloud, bool workInMeanDistanceUnit, Thermometer* progress) {
    ProgressStages stages(progress, {0.1, 0.15, 0.75});
    stages.Next();
    m_WorkingCloud = const_cast<GCloud*>(&cloud);  // it gets normals, unless a copy takes its place
    m_PointCount = cloud.GetNumber();
    m_MeanDistance =
        CloudToolbox::ComputeMeanDistance(PointCloud(m_WorkingCloud, Data::Conversion::DontTakeOwnership()));

    if (workInMeanDistanceUnit && m_PointCount > 0) {
        const GPointDouble centre = cloud.GetBBoxCenter();
        Matrix3x4 scale;
        // A spacing of 0.02 gives a factor of 50. For a spacing of 0 the factor stays 1 instead of
        // becoming infinite, and a centre that isn't finite is replaced, since it would spoil all
        // points.
        scale.InitScale(IsFinite(centre) ? centre : GPointDouble(), m_MeanDistance == 0.0 ? 1.0 : 1.0 / m_MeanDistance);
        m_ScaledCopy = std::make_unique<GCloud>(cloud, false);
        m_WorkingCloud = m_ScaledCopy.get();
        m_WorkingCloud->OptimStructDisable();
        m_WorkingCloud->NormalTableReset();
        if (*m_WorkingCloud *= scale) {  // else the copy keeps its units
            m_ToWorkingScale = scale;
            m_FromWorkingScale = scale.Inverse();
            // The old spacing becomes the size of a working unit: with 0.02, a working length of 5
            // is 0.1 in input units. A spacing of 0 is kept as 0, which the conversions of
            // distances take for 1.
            m_WorkingScale = std::exchange(m_MeanDistance, 1.0);
        }
        m_WorkingCloud->OptimStructEnable(GCloud::WaitMode::Wait, nullptr, nullptr);
    }
    m_KDTree = Partition::Octree3D::KDTree(*m_WorkingCloud);
    m_Box = Data::Cloud::ComputeBoxWithoutStrays(*m_WorkingCloud);
    Thermometer* const estimating = stages.Next();
    // Without a copy it is the caller's own cloud that gets the normals. No progress is passed on
    // then, and a stop is noticed afterwards.
    if (m_PointCount > 0) EstimateNormals(*m_WorkingCloud, m_ScaledCopy ? estimating : nullptr);
    ThrowIfStopped(progress);
    if (!Data::Cloud::KnowsScanner(*m_WorkingCloud)) OrientNormals(*m_WorkingCloud, m_KDTree);
    m_HoleThreshold = 10.0 * m_MeanDistance;  // narrower gaps may lie between scattered points
    ThinOutFor(LeastRadius * m_MeanDistance);

    InitializeNormals(stages.Next());
    m_VoxelsOnBorder.Initialize(*m_WorkingCloud, 50, 50, 50);
}

// Samples the neighbourhoods of this radius and, if one holds more than MostNeighbors, adds a
// thinned cloud for it. This changes what SearchEvenly reads, so no search may run meanwhile.
void Extractor::ThinOutFor(double radius) {
    constexpr Index Samples = 1000;  // a spot that none of them meets has few points
    // 5,000,000 points give a stride of 5,000 and so 1,000 samples; below 2,000 points the stride
    // is 1 and all may be tested.
    const Index stride = std::max<Index>(m_PointCount / Samples, 1);
    bool isDense = false;
    for (Index i = 0; i < m_PointCount && !isDense; i += stride)
        isDense = GetNumberNeighbors(GetPoint(i), radius) > MostNeighbors;
    if (!isDense) return;

    const double cellSize = radius / CellsPerRadius;
    std::vector<GPointDouble> points;
    std::vector<Index> indices;
    std::set<std::array<double, 3>> cells;
    Index index = 0;
    for (const GPointDouble& p : CloudRange(*m_WorkingCloud, Component::Coordinate())) {
        // Rounds down rather than towards 0, or the cells on both sides of 0 would merge: with
        // cells of 0.25, -0.1 belongs to cell -1 and 0.1 to cell 0.
        const auto cellOf = [&](double x) { return std::floor(x / cellSize); };
        // The first point met in a cell stands for it. Points that aren't finite must stay out, as
        // a NaN would break the order that the set relies on.
        if (IsFinite(p) && cells.insert({cellOf(p.x), cellOf(p.y), cellOf(p.z)}).second) {
            points.push_back(p);
            indices.push_back(index);
        }
        // Skipped points count too, since these are indices in the whole cloud.
        ++index;
    }
    m_ThinnedClouds.push_back({cellSize, Partition::Octree3D::KDTree(points), std::move(indices)});
    // SearchEvenly finds the fitting grid by binary search, which needs them ordered by cell size.
    std::ranges::sort(m_ThinnedClouds, {}, &ThinnedCloud::CellSize);
}

void Extractor::SetHoleThreshold(double threshold) {
    m_HoleThreshold = threshold;
    // Up to the usual radius, the thinning done during preparation serves. With a spacing of 1, a
    // threshold of 10 gets cells of 0.625 besides those of 0.25, if there are dense spots.
    if (threshold > LeastRadius * m_MeanDistance) ThinOutFor(threshold);
}

// Builds the table or the cursors anew from the working cloud, so it has to follow any change of
// the normals there.
void Extractor::InitializeNormals(Thermometer* progress) {
    m_Normals = std::make_unique<Normals>(*m_WorkingCloud, m_StoreNormals, m_ForceNormalComputations, progress);
}

// ---- Units

CylindricCoords Extractor::GetPointFromWorkingScale(const CylindricCoords& coords) const {
    CylindricCoords scaled = coords;
    scaled.Radius = GetDistanceFromWorkingScale(coords.Radius);
    scaled.Height = GetDistanceFromWorkingScale(coords.Height);
    // The square grows with the square of the scale, so it is taken anew from the scaled radius.
    // Members not set here are copied as they are.
    scaled.SquaredRadius = scaled.Radius * scaled.Radius;
    return scaled;
}

double Extractor::GetDistanceInWorkingScale(double distance) const {
    // The unit is 0 when the cloud was scaled at a spacing of 0. Its points were then scaled by 1,
    // so lengths stay as they are too.
    return m_WorkingScale == 0.0 ? distance : distance / m_WorkingScale;
}

double Extractor::GetDistanceFromWorkingScale(double distance) const {
    return m_WorkingScale == 0.0 ? distance : distance * m_WorkingScale;
}

double Extractor::GetMinimumRadiusToSeekABorder(double factor) const { return m_Box.GetDiagonalLength() * factor; }

// ---- Points

GPointDouble Extractor::GetPoint(Index index) const { return m_WorkingCloud->GetPoint(index); }

Extractor::RadiusResultSet Extractor::Search(const GPointDouble& point, double radius) const {
    RadiusResultSet found(radius);
    if (IsFinite(point)) m_KDTree.RadiusSearch(point, found, true);
    return found;
}

// Counts first: few neighbours are all returned, many are replaced by those of a thinned cloud.
// pointsPerResult tells how many points a result stands for on average, and is 1 where all are
// returned.
Extractor::RadiusResultSet Extractor::SearchEvenly(const GPointDouble& point, double radius,
                                                   double& pointsPerResult) const {
    pointsPerResult = 1.0;
    // The margin keeps rounding from ruling out the grid that was made for just this radius.
    const double greatestCell = radius / CellsPerRadius * (1.0 + s_AbsoluteAccuracy);
    assert(std::ranges::is_sorted(m_ThinnedClouds, {}, &ThinnedCloud::CellSize));
    // This is the first grid too coarse for the radius, so the one before it is the coarsest that
    // fits. With cells of 0.25 and 0.625, a radius of 8 allows 0.5 and takes 0.25; a radius of 2
    // allows 0.125 and finds none.
    const auto coarser = std::ranges::upper_bound(m_ThinnedClouds, greatestCell, {}, &ThinnedCloud::CellSize);
    if (coarser == m_ThinnedClouds.begin()) return Search(point, radius);
    const std::uint64_t count = GetNumberNeighbors(point, radius);
    if (count <= MostNeighbors) return Search(point, radius);

    const ThinnedCloud& thinned = coarser[-1];
    RadiusResultSet found(radius);
    thinned.Tree.RadiusSearch(point, found, true);
    // The tree of a thinned cloud numbers the kept points, while callers expect indices in the
    // whole cloud.
    for (KNNResult& result : found.Results) result.Index = thinned.Indices[result.Index];
    // 100,000 neighbours of which 800 are found give 125 for each. The lower limit of 1 avoids a
    // division by 0 when no kept point lies within the radius.
    pointsPerResult = double(count) / double(std::max<std::size_t>(found.Results.size(), 1));
    return found;
}

Extractor::KNNResult Extractor::FindNearest(const GPointDouble& point) const {
    Partition::Octree3D::KNNResultSet found(1);
    if (IsFinite(point)) m_KDTree.KnnSearch(point, found, true);
    return found.GetResults().empty() ? KNNResult{.Index = NoPoint(), .Point = point} : found.GetResults().front();
}

std::unique_ptr<Extractor::RadiusResultSet> Extractor::GetNeighborhood(const GPointDouble& point, double radius) const {
    return std::make_unique<RadiusResultSet>(Search(point, radius));
}

std::uint64_t Extractor::GetNumberNeighbors(const GPointDouble& point, double radius, Controller timeOut) const {
    // The time is looked at for an infinite radius alone, which takes in the whole cloud. When it
    // is out, the answer is 0, as if there were no neighbours.
    if (!IsFinite(point) || (std::isinf(radius) && IsLate(timeOut))) return 0;
    Partition::Octree3D::LightRadiusResultSet found(radius);
    m_KDTree.RadiusSearch(point, found);
    return found.Count;
}

Index Extractor::GetNearestPointIndex(const GPointDouble& point, const DrawCallback* draw) const {
    const KNNResult nearest = FindNearest(point);
    // With a spacing of 1 this is 0.3. At a spacing of 0, the absolute accuracy still lets a point
    // be found at its own place.
    const double reach = std::max(0.3 * m_MeanDistance, s_AbsoluteAccuracy);  // a place farther off is no point
    if (nearest.SquareDistance < reach * reach) return nearest.Index;
    if (draw) (*draw)(GetPointFromWorkingScale(point), 0xFF0000, 15.0, "bad point");
    return NoPoint();
}

// ---- Normals

GVector3 Extractor::GetNormalAt(Index index) const { return index < m_PointCount ? m_Normals->At(index) : GVector3(); }

GVector3 Extractor::GetNormalAt(const GPointSimple& point) const {
    // Where no point is near enough, the index is NoPoint(), for which the normal is null.
    return GetNormalAt(GetNearestPointIndex(GPointDouble(point)));
}

void Extractor::GetAllNormals(std::vector<std::unique_ptr<Multiline>>& normals, Thermometer* progress) const {
    const double length = GetDistanceFromWorkingScale(GetMinimumRadiusToSeekABorder(1.0 / 30.0));
    normals.clear();
    // Each task writes its own element, so the size must be settled before they start. A point
    // without a normal keeps its null.
    normals.resize(m_PointCount);
    const auto draw = [&](std::size_t i) {
        const GVector3 normal = GetNormalAt(i);
        if (normal.SquareLength() < s_AbsoluteAccuracySquare) return;
        const GPointDouble point = GetPointFromWorkingScale(GetPoint(i));
        // The scale is the same along all axes, so the direction of the normal holds in input
        // units as well; the length was converted above.
        normals[i] = std::make_unique<Multiline>(std::vector{point, point + normal * length});
    };
    TBBHelper::ParallelForEach(Indices(normals), draw, progress);
}

bool Extractor::RepairNormals(GCloud* reported, Thermometer* progress) {
    const auto disagrees = [&](Index i) {
        const GVector3 normal = GetNormalAt(i);
        Neighborhood around;
        GenerateCylindricNeighborhood(i, around, m_EnablePermutations, m_UseNormalFilter, nullptr);
        // A null normal gives a product of 0, so it counts as disagreeing, whether it is the
        // point's own or a neighbour's. A point without neighbours isn't reported.
        return std::ranges::any_of(around.Neighbors,
                                   [&](const auto& n) { return Dot(GetNormalAt(n.Index), normal) <= 0.0; });
    };
    const auto isReported = TestEach(m_PointCount, disagrees, progress);
    if (std::ranges::count(isReported, true) == 0) return false;
    for (Index i = 0; reported && i < m_PointCount; ++i)
        if (isReported[i]) reported->AddPointInMemory(GetPoint(i));
    InitializeNormals(nullptr);
    return true;
}

bool Extractor::RepairNormals(const GVector3& direction, GCloud* reported) {
    // Written as a negation so that a length that is NaN also leads to the test of neighbours.
    if (!(std::abs(direction.Length() - 1.0) < 0.001)) return RepairNormals(reported, nullptr);
    if (m_PointCount == 0) return false;
    // The normals are written into the working cloud, which is the caller's own if no copy was
    // made.
    for (auto&& [point, normal] : CloudRange(*m_WorkingCloud, Component::Coordinate(), Component::WriteNormal)) {
        // The test above lets lengths from 0.999 to 1.001 pass, so the direction is still brought
        // to length 1.
        normal = direction.Normalized();
        if (reported) reported->AddPointInMemory(point);
    }
    // A table filled earlier would go on giving the old normals.
    InitializeNormals(nullptr);
    return true;
}

}  // namespace kyl::Algo::Extraction::Details
