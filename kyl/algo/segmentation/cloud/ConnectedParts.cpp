// Region growing in an octree from which every collected point is removed, so that none is tested twice.
//
// A search around each point is avoided wherever the distance allows it. A leaf that is small against the distance is
// taken whole as soon as one of its points is reached; a larger one is flooded within itself. A leaf that is used up
// then tries its neighbours from its six extreme points alone, which in a dense cloud is enough to take them too. Only
// when nothing else is to be done, and there are still points near such a leaf, do all its points search around them.
#include "kyl/algo/segmentation/cloud/ConnectedParts_internal.h"

#include <algorithm>
#include <array>

#include "kyl/algo/segmentation/cloud/ShrinkingOctree_internal.h"
#include "kyl/data/cloud/GCloud.h"
#include "kyl/foundation/Algorithm.h"
#include "kyl/platform/Progress.h"

namespace kyl::Algo::Segmentation {
namespace {

using Box = ShrinkingOctree::Box;
using Point = ShrinkingOctree::Point;
using Voxel = ShrinkingOctree::Voxel;

constexpr double HalfDiagonal = 0.8660254037;  // of a cube of side 1
constexpr double AboveDiagonal = 1.7321;       // that of the whole cube, rounded up
// In distances. So small a leaf isn't split, however many points it has: they may all be the same. A sphere that
// touches it without reaching a point must test them all, which hardly happens at this size.
constexpr double SmallestLeafSide = 1e-6;
constexpr std::uint32_t NoPart = ~0u;

// Points that were taken from a leaf together.
struct Batch {
    const Voxel* Leaf;
    std::span<const Point> Points;
};

// Which cells share a face with a leaf: the centre of the smaller cube is then half its side from the larger one. At an
// edge it is the square root of 2 times as far.
struct SelProcNeigborVoxels {
    static constexpr double Factor = 1.5;  // between the squares, 1 and 2
    const Box& Leaf;

    bool operator()(const Box& cell) const {
        const bool isCellSmaller = cell.GetSide() < Leaf.GetSide();
        const Box &small = isCellSmaller ? cell : Leaf, &large = isCellSmaller ? Leaf : cell;
        const GPointDouble centre = (small.Low + small.High) * 0.5;
        const double half = 0.5 * small.GetSide();
        return large.SquareDistanceTo({centre, centre}) <= Factor * half * half;
    }
};

// The lowest and the highest point along each axis.
std::array<const Point*, 6> FindExtremePoints(std::span<const Point> points) {
    std::array<const Point*, 6> extremes;
    extremes.fill(points.data());
    for (const Point& point : points) {
        for (std::size_t a = 0; a < 3; ++a) {
            if (point.Place[a] < extremes[2 * a]->Place[a]) extremes[2 * a] = &point;
            if (point.Place[a] > extremes[2 * a + 1]->Place[a]) extremes[2 * a + 1] = &point;
        }
    }
    return extremes;
}

class iS3_GCloudExplode {
public:
    iS3_GCloudExplode(const GCloud& cloud, double distance, Gaps gaps, Thermometer* progress)
        : m_Distance(distance),
          m_SquareDistance(distance * distance),
          m_WholeSide(distance / (gaps == Gaps::Exact ? AboveDiagonal : HalfDiagonal)),
          m_Stages(progress, {5, 1}),
          m_Octree(cloud, distance * SmallestLeafSide, m_Stages.Next()),
          m_Steps(m_Stages.Next(), double(cloud.GetNumber())) {
        m_Parts.PartOfPoint.assign(cloud.GetNumber(), NoPart);
    }

    ConnectedParts FindAll() && {
        for (Voxel& voxel : m_Octree.GetVoxels())
            while (voxel.IsLeaf() && voxel.Left > 0) GrowPart(voxel);
        for (std::uint32_t& part : m_Parts.PartOfPoint) {
            if (part != NoPart) continue;
            part = std::uint32_t(m_Parts.Sizes.size());
            m_Parts.Sizes.push_back(1);
        }
        return std::move(m_Parts);
    }

private:
    // From the last point of a leaf. The cheapest kind of work comes first: it leaves less for the others to find.
    void GrowPart(Voxel& leaf) {
        m_Parts.Sizes.push_back(0);
        const Batch seed = Collect(leaf, 1);
        m_Frontier.push_back(seed);
        ExplodeInLeafVoxel(leaf, seed.Points[0].Place);
        while (!m_Octree.IsEmpty()) {
            if (!m_PendingVoxels.empty()) {
                const Batch taken = Pop(m_PendingVoxels);
                ExploreNeighbors(taken);
                m_ExploredVoxels.push_back(taken);
            } else if (!m_Frontier.empty()) {
                const Batch batch = Pop(m_Frontier);
                for (const Point& point : batch.Points) AddSphereNeighbors(*batch.Leaf, point.Place);
            } else if (!m_ExploredVoxels.empty()) {
                const Batch explored = Pop(m_ExploredVoxels);
                if (IsAnyPointNear(explored)) m_Frontier.push_back(explored);
            } else {
                break;
            }
        }
    }

    static Batch Pop(std::vector<Batch>& stack) {
        const Batch last = stack.back();
        stack.pop_back();
        return last;
    }

    Batch Collect(Voxel& leaf, std::size_t count) {
        const Batch batch{&leaf, m_Octree.TakeLast(leaf, count)};
        for (const Point& point : batch.Points)
            m_Parts.PartOfPoint[point.Index] = std::uint32_t(m_Parts.Sizes.size() - 1);
        m_Parts.Sizes.back() += std::uint32_t(count);
        m_Steps.Progress(double(count), ProgressMode::Increment);
        return batch;
    }

    bool IsWithin(const GPointDouble& a, const GPointDouble& b) const {
        return (a - b).SquareLength() < m_SquareDistance;
    }

    // Collects what a point of the part reaches in a leaf, directly or by way of the leaf's other points.
    void ExplodeInLeafVoxel(Voxel& leaf, const GPointDouble& seed) {
        const std::span<Point> points = m_Octree.PointsOf(leaf);
        std::size_t left = points.size();
        if (leaf.Cell.GetSide() <= m_WholeSide) {
            if (std::ranges::any_of(points, [&](const Point& point) { return IsWithin(point.Place, seed); })) left = 0;
        } else {
            // Reached points go to the end of the leaf, which serves as the queue of the flood.
            const auto reachFrom = [&](const GPointDouble from) {
                for (std::size_t i = left; i-- > 0;)
                    if (IsWithin(points[i].Place, from)) std::swap(points[i], points[--left]);
            };
            reachFrom(seed);
            for (std::size_t next = points.size(); next > left && left > 0;) reachFrom(points[--next].Place);
        }
        if (left < points.size())
            (left == 0 ? m_PendingVoxels : m_Frontier).push_back(Collect(leaf, points.size() - left));
    }

    // The point's own leaf has been flooded from it already.
    void AddSphereNeighbors(const Voxel& leaf, const GPointDouble& p) {
        const Box place{p, p};
        const auto isNear = [&](const Box& cell) { return cell.SquareDistanceTo(place) < m_SquareDistance; };
        m_Octree.AnyLeafAround(leaf, place, m_Distance, isNear, [&](Voxel& other) {
            ExplodeInLeafVoxel(other, p);
            return false;
        });
    }

    void ExploreNeighbors(const Batch& taken) {
        const Box& cell = taken.Leaf->Cell;
        const auto extremes = FindExtremePoints(taken.Points);
        m_Octree.AnyLeafAround(*taken.Leaf, cell, 0.0, SelProcNeigborVoxels{cell}, [&](Voxel& other) {
            const auto squareDistance = [&](const Point* p) {
                return other.Cell.SquareDistanceTo({p->Place, p->Place});
            };
            ExplodeInLeafVoxel(other, std::ranges::min(extremes, {}, squareDistance)->Place);
            return false;
        });
    }

    // Whether a point that is left lies within the distance of the box around the batch.
    bool IsAnyPointNear(const Batch& batch) {
        Box box;
        for (const Point& point : batch.Points) box.Add(point.Place);
        const auto isNear = [&](const Box& other) { return other.SquareDistanceTo(box) < m_SquareDistance; };
        return m_Octree.AnyLeafAround(*batch.Leaf, box, m_Distance, isNear, [&](Voxel& other) {
            return std::ranges::any_of(m_Octree.PointsOf(other), [&](const Point& p) {
                return isNear({p.Place, p.Place});
            });
        });
    }

    const double m_Distance, m_SquareDistance;
    const double m_WholeSide;  // leaves up to this side are taken whole
    ProgressStages m_Stages;
    ShrinkingOctree m_Octree;
    General::ThermProgress m_Steps;
    ConnectedParts m_Parts;  // the last one is growing

    std::vector<Batch> m_PendingVoxels;   // used up; their neighbours are yet to be tried
    std::vector<Batch> m_ExploredVoxels;  // after that
    std::vector<Batch> m_Frontier;        // each of these points is to search around itself
};

}  // namespace

ConnectedParts FindConnectedParts(const GCloud& cloud, double distance, Gaps gaps, Thermometer* progress) {
    // The square of a still smaller distance might be 0, and part even equal points.
    return iS3_GCloudExplode(cloud, std::max(distance, Math::Utility::ZERO_DBLE), gaps, progress).FindAll();
}

}  // namespace kyl::Algo::Segmentation
