// A cloud against a cloud. The distance to the nearest point of the reference would mostly show the gaps between its
// points. So that point only tells whether the reference is near enough; the deviation is measured to the tangent
// planes in an octree whose leaves are about twice as large as these gaps. Where the points lie farther apart than
// elsewhere, or the lines of a scanner do, a plane reaches beyond its leaf.
//
// A plane goes through a single point, and the nearest of several counts. So noise brings the surface closer to the
// measured point, and the mean height there, as the points around tell it, puts it back.
#include <algorithm>
#include <array>
#include <cmath>
#include <limits>
#include <memory>

#include "kyl/algo/analysis/PointDeviations_internal.h"
#include "kyl/algo/inspection/GCompHelper.h"
#include "kyl/data/cloud/Bulk.h"
#include "kyl/data/cloud/CloudOctree_internal.h"
#include "kyl/data/cloud/filter/ScanNoise_internal.h"
#include "kyl/data/cloud/GCloud.h"
#include "kyl/data/cloud/PointCloud.h"
#include "kyl/data/cloud/query/CloudQueries_internal.h"
#include "kyl/data/cloud/query/CloudToolbox.h"
#include "kyl/data/cloud/query/SurfaceReach_internal.h"
#include "kyl/foundation/Algorithm.h"
#include "kyl/foundation/Exceptions.h"
#include "kyl/foundation/TBBHelper.h"
#include "kyl/math/Scalars_internal.h"
#include "kyl/math/solver/CovarianceAccumulator.h"
#include "kyl/partition/ClosestPoint_internal.h"
#include "kyl/partition/KDTree.h"
#include "kyl/partition/selection/point/SelPrcRayPnt.h"
#include "kyl/partition/selection/PointTests_internal.h"
#include "kyl/partition/selection/SelectInto_internal.h"
#include "kyl/partition/selection/shape/SelPrcDistanceBestPlane.h"
#include "kyl/partition/VoxBaseMulti.h"
#include "kyl/platform/PerThread.h"

namespace kyl::Data::Cloud {

using namespace Algo::Analysis::Inspection_internal;
using Partition::Octree3D::KDTree;
using Partition::Octree3D::KNNResult;
using Partition::Octree3D::RadiusResultSet;
using Partition::Octree3D::VoxBaseMulti;
using Partition::Selection::SelPrcDistanceBestPlane;

namespace {

constexpr double Epsilon = std::numeric_limits<double>::epsilon();
constexpr double Unlimited = SelPrcDistanceBestPlane::NoLimit;

// A point of the reference; or, along a direction, the place of the line beside it.
struct Match {
    GPointDouble Point;
    double Sign = 1.0;
};

class CompareCloudInspectStruct {
public:
    CompareCloudInspectStruct(GCloud& reference, GCloud& result, int mask, const GVector3* direction, double minCosine,
                              Thermometer* progress)
        : m_Reference(reference),
          m_Result(result),
          m_Mask(mask),
          m_Direction(direction),
          m_MinCosine(minCosine),
          m_HasScanDirs(result.IsScanningDirectionDefinedOnAllPoints()),
          m_HasAngleLimit(mask & GCompHelper::ProjMask_UseMaxCos && minCosine > -1.0 && m_HasScanDirs) {
        ProgressStages stages(progress, {1, 3, 3});
        if (reference.GetNumber() > 0) {
            const double spacing =
                Algo::CloudToolbox::ComputeMeanDistance({&reference, Conversion::DontTakeOwnership()});
            m_Octree.reset(CreateOctree(reference, {.Leaf = 2.0 * spacing,
                                                    .SecondLevel = 1,
                                                    .Flags = GCloud::OctreeFlag::DropFarFromCentre,
                                                    .Progress = stages.Next()}));
            if (!m_Octree) throw Exception::ImpossibleOperation();
            m_Points = KDTree(reference);
            MeasureSurface(reference);
            EstimateNormals(reference, stages.Next());
        }
        EstimateNormals(result, stages.Next());
    }

    // Of a point from its match; 0 when none has one.
    double FindLargestDistance(Thermometer* progress) const {
        const auto distance = [&](const InspectedPoint& point) -> Deviation {
            const std::optional<Match> match = FindMatch(point, Unlimited);
            return match ? Deviation{(match->Point - point.Position).Length()} : Deviation();
        };
        return MeasurePoints(m_Result, Order::ByPlace, distance, progress).OrZero().Max;
    }

    void ComputeDistance(double limit, Thermometer* progress) const {
        const auto measure = [&](const InspectedPoint& point) { return Measure(point, limit); };
        StoreDeviations(m_Result, m_Mask, Order::ByPlace, measure, progress).OrZero().GiveTo(m_Result);
    }

private:
    bool IsForwardOnly() const { return m_Mask & GCompHelper::ProjMask_ForwardOnly; }

    std::optional<Match> FindMatch(const InspectedPoint& point, double limit) const {
        if (!m_Octree) return {};
        if (m_Direction) return FindMatchAlongDirection(point, limit);
        const PointInfo nearest = FindClosestPoint(*m_Octree, {point.Position, limit * limit * (1.0 + 2.0 * Epsilon)});
        if (!nearest.Point) return {};
        return Match{Partition::Selection::WorldPoint(nearest.Point, nearest.Subset)};
    }

    // In a tube around the line, which widens until it holds a point within the limit. On the way to that, a narrow one
    // often slips through the surface next to the point, and only meets the far side of the object.
    std::optional<Match> FindMatchAlongDirection(const InspectedPoint& point, double limit) const {
        const bool isLimited =
            m_HasAngleLimit && !(m_Mask & GCompHelper::ProjMask_MaxCosOnNormals) && point.ScanningDirection().IsValid();
        const double reach = std::max(ReachAt(point.Position), m_Octree->leafSide);
        const auto shoot = [&](double side, int tenths, double most) -> std::optional<Match> {
            GPointDouble hit;
            if (m_Reference.GetProjPoint(point.Position, side * *m_Direction, 0.1 * tenths * reach, hit,
                                         Partition::Selection::SelPrcRayPnt::FromOrigin, isLimited ? m_MinCosine : -2.0,
                                         nullptr) != GCloud::QueryResult::Found) {
                return {};
            }
            const double along = Dot(hit - point.Position, *m_Direction);
            return std::abs(along) <= most ? std::optional(Match{point.Position + along * *m_Direction, side})
                                           : std::nullopt;
        };
        // Mostly one side has nothing, and many points have no match at all: the widest tube tells at once. What it
        // gives is the nearest point, but one beside the line may be nearer along it.
        const double widest = limit + reach;
        const bool isAnyAhead = shoot(1.0, 10, widest).has_value(), isAnyBehind = shoot(-1.0, 10, widest).has_value();
        for (int tenths = 1; tenths <= 10; ++tenths) {
            if (const auto ahead = isAnyAhead ? shoot(1.0, tenths, limit) : std::nullopt) return ahead;
            if (const auto behind = isAnyBehind ? shoot(-1.0, tenths, limit) : std::nullopt) {
                if (!IsForwardOnly()) return behind;
                if (behind->Point.IsEqual(point.Position)) return Match{behind->Point};
            }
        }
        return {};
    }

    Deviation Measure(const InspectedPoint& point, double limit) const {
        const std::optional<Match> match = FindMatch(point, limit);
        if (!match) return {};
        const double distance = (match->Point - point.Position).Length();
        const GVector3 normal = point.Normal();
        const Deviation toMatch{match->Sign * distance, match->Point, normal.Normalized()};
        if (limit * limit >= Unlimited && distance > m_Octree->leafSide) return toMatch;

        const bool testsNormal = m_HasAngleLimit && normal.IsValid();
        const auto findPlane = [&](bool bothWays) {
            SelPrcDistanceBestPlane plane(&m_Reference, point.Position, &normal, limit * limit, m_Direction, bothWays,
                                          testsNormal, m_MinCosine, m_Octree.get(),
                                          m_Mask & GCompHelper::ProjMask_ProcedureFlag);
            plane.m_Reach = ReachAt(point.Position);
            const Partition::Octree3D::VoxOcExplo3D root{m_Octree->rootSide, 0.0, m_Octree->rootCentre,
                                                         m_Octree->GetRoot()};
            Select(root, plane);
            return plane;
        };
        SelPrcDistanceBestPlane plane = findPlane(!IsForwardOnly());
        if (m_Direction && IsForwardOnly() && !plane.m_IsOnPlane) {
            // What was found ahead lies beside the line. On a slope, that may be the surface just behind the point.
            const SelPrcDistanceBestPlane nearest = findPlane(true);
            const bool isOnSurface = nearest.m_BestSqDist <= Math::Utility::s_AbsoluteAccuracySquare;
            if (nearest.m_IsOnPlane && nearest.m_Sign < 0 && !isOnSurface) return {};
        }
        if (!plane.m_Found) return testsNormal ? Deviation() : toMatch;

        MoveToMeanHeight(plane);
        if (m_Direction && IsForwardOnly() && plane.m_Sign < 0) return {};
        return {plane.m_Sign * std::sqrt(plane.m_BestSqDist), plane.m_BestPoint, plane.m_BestNormal};
    }

    void MeasureSurface(GCloud& reference) {
        constexpr std::uint64_t FewestPlaces = 100;
        m_Noise = FindTypicalNoise({&reference, Conversion::DontTakeOwnership()}).Deviation;
        const std::vector<GPointDouble> places =
            SamplePlaces(reference, std::max(reference.GetNumber() / PointsPerReach, FewestPlaces));
        std::vector<double> reaches(places.size());
        Multithread::TBBHelper::ParallelForEach(Multithread::Indices<std::size_t>(0, places.size(), 16), [&](auto i) {
            reaches[i] = FindSurfaceReach(m_Points, places[i], PointsThatShowSurface, true);
        });
        m_Reach = LocalQuantiles(places, reaches, 0.5);
    }

    // How far the surface goes on beside a point, where the lines of a scanner, or all points, lie clearly farther
    // apart than a leaf shows; else 0.
    double ReachAt(const GPointDouble& place) const {
        constexpr double Clearly = 2.0;
        const double reach = m_Reach.At(place);
        return reach > Clearly * m_Octree->leafSide ? reach : 0.0;
    }

    // Of the points around. Without noise, all stays as it is. On a round surface, heights change with the squared
    // distance along the tangent plane: so a line through them tells the height at the foot.
    void MoveToMeanHeight(SelPrcDistanceBestPlane& plane) const {
        constexpr double LeastNoise = 1e-5;  // in leaf sides; less is rounding
        constexpr double Deviations = 5.0;
        constexpr int Steps = 2;  // at first, the far side of the noise may be out of reach
        if (!(m_Noise > LeastNoise * m_Octree->leafSide)) return;
        const double across = Deviations * m_Noise;
        const double along = m_Reach.At(plane.m_BestPoint);
        const GVector3 normal = plane.m_BestNormal, direction = m_Direction ? *m_Direction : normal;
        thread_local PerThread<RadiusResultSet> kept;
        RadiusResultSet& around = *kept;
        around.SquareRadius = Square(along) + Square(across);
        for (int step = 0; step < Steps; ++step) {
            const GPointDouble foot = plane.m_BestPoint;
            m_Points.RadiusSearch(foot, around, true);
            CovarianceAccumulator sums;  // of squared distances, in those of the reach, and heights
            for (const KNNResult& point : around.Results) {
                const GVector3 way = point.Point - foot;
                const double height = Dot(way, normal);
                const double aside = (way - height * normal).SquareLength() / Square(along);
                if (std::abs(height) < across && aside < 1.0) sums.AddOffset({aside, height, 0.0}, 1.0);
            }
            const std::array<double, 6> scatter = sums.GetScatterMatrix();
            const double slope = scatter[1] / scatter[0];  // of the line: the products xy over xx
            const double atFoot = (sums.Sum.y - slope * sums.Sum.x) / sums.TotalWeight;
            if (!(std::abs(atFoot) < across)) return;  // a line through very few points may lead anywhere
            const GVector3 move = direction * (atFoot / Dot(direction, normal));
            // Not where the direction runs along the surface, nor beyond the limit.
            if (!((move - Dot(move, normal) * normal).Length() < along)) return;
            if (!((foot + move - plane.m_QueryPoint).SquareLength() < plane.m_MaxSqDist)) return;
            plane.MoveFoot(foot + move);
        }
    }

    const GCloud& m_Reference;
    GCloud& m_Result;
    std::unique_ptr<VoxBaseMulti> m_Octree;  // of the reference; null when that is empty
    KDTree m_Points;                         // of the reference, too
    LocalQuantiles m_Reach;                  // likewise, and its noise
    double m_Noise = 0.0;
    const int m_Mask;
    const GVector3* const m_Direction;  // of length 1, or null
    const double m_MinCosine;
    const bool m_HasScanDirs;  // only then do the normals point to a known side
    const bool m_HasAngleLimit;
};

}  // namespace

GCloud* GCloud::CompareInspect(GCloud* Comp1, const GCloud* Comp2, double DistMax, int iProjMask, Thermometer* iThermo,
                               const GVector3* Direction, double iMaxCosVal) {
    KYL_TRACE(Comp1, Comp2, DistMax, iProjMask, iThermo, Direction, iMaxCosVal);
    const GVector3 direction = Direction ? Direction->Normalized() : GVector3();
    if (!Comp1 || !Comp2 || (Direction && !direction.IsValid())) return nullptr;
    try {
        const bool findsLimit = DistMax < Epsilon || DistMax >= Unlimited;
        ProgressStages progress(iThermo, {2, findsLimit ? 1.0 : 0.0, 2});
        auto result = std::make_unique<GCloud>(*Comp2);
        const CompareCloudInspectStruct comparison(*Comp1, *result, iProjMask, Direction ? &direction : nullptr,
                                                   iMaxCosVal, progress.Next());
        Thermometer* const searching = progress.Next();
        const double limit = findsLimit ? std::max(1.1 * comparison.FindLargestDistance(searching), Epsilon) : DistMax;
        comparison.ComputeDistance(limit, progress.Next());
        return result.release();
    } catch (...) {
        HandleException();
        return nullptr;
    }
}

}  // namespace kyl::Data::Cloud
