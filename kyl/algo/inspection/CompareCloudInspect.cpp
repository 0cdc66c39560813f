// A cloud against a cloud. The distance to the nearest point of the reference would mostly show the gaps between its
// points. So that point only tells whether the reference is near enough; the deviation is measured to the tangent
// planes in an octree whose leaves are about twice as large as these gaps.
#include <algorithm>
#include <bit>
#include <cmath>
#include <limits>
#include <memory>
#include <vector>

#include "kyl/algo/analysis/PointDeviations_internal.h"
#include "kyl/algo/inspection/GCompHelper.h"
#include "kyl/data/cloud/CloudOctree_internal.h"
#include "kyl/data/cloud/GCloud.h"
#include "kyl/data/cloud/PointCloud.h"
#include "kyl/data/cloud/query/CloudQueries_internal.h"
#include "kyl/data/cloud/query/CloudToolbox.h"
#include "kyl/foundation/Algorithm.h"
#include "kyl/foundation/Exceptions.h"
#include "kyl/math/solver/CovarianceAccumulator.h"
#include "kyl/math/solver/LeastSpread_internal.h"
#include "kyl/partition/ClosestPoint_internal.h"
#include "kyl/partition/KDTree.h"
#include "kyl/partition/selection/point/SelPrcRayPnt.h"
#include "kyl/partition/selection/PointTests_internal.h"
#include "kyl/partition/selection/SelectInto_internal.h"
#include "kyl/partition/selection/shape/SelPrcDistanceBestPlane.h"
#include "kyl/partition/VoxBaseMulti.h"

namespace kyl::Data::Cloud {

using namespace Algo::Analysis::Inspection_internal;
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

// How far a place must reach to hold points in more than one line: those of a scanner may lie much farther apart than
// the points on them. 0 where they don't.
double ReachAcrossLines(const GCloud& cloud) {
    constexpr std::size_t MostSamples = 200;
    constexpr unsigned Usual = 16, Most = 512;  // points around a place
    constexpr double StripWidth = 0.01;         // see FindWidth: a strip ten times as long as wide
    const Partition::Octree3D::KDTree tree(cloud);
    const std::size_t step = cloud.GetNumber() / MostSamples + 1;
    Partition::Octree3D::KNNResultSet around(Most);
    std::vector<double> reaches;
    for (std::size_t i = 0; i < cloud.GetNumber(); i += step) {
        tree.KnnSearch(cloud.GetPoint(i), around, false);
        const auto& points = around.GetResults();
        CovarianceAccumulator sums;
        double reach = 0.0;
        bool isLine = true;
        for (std::size_t k = 0; k < points.size() && isLine; ++k) {
            sums.AddOffset(points[k].Point - points[0].Point, 1.0);
            if (k + 1 < Usual || !std::has_single_bit(k + 1)) continue;
            isLine = !(Math::Utility::FindWidth(sums.GetScatterMatrix()) > StripWidth);
            if (isLine) reach = std::sqrt(points[k].SquareDistance);
        }
        reaches.push_back(isLine ? 0.0 : 2.0 * reach);
    }
    std::ranges::nth_element(reaches, reaches.begin() + std::ptrdiff_t(reaches.size() / 2));
    return reaches[reaches.size() / 2];
}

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
            constexpr int Flags = GCloud::OctreeFlag::NearCentroid | GCloud::OctreeFlag::DropFarFromCentre;
            m_Octree.reset(CreateOctree(reference, {.Leaf = std::max(2.0 * spacing, ReachAcrossLines(reference)),
                                                    .SecondLevel = 1,
                                                    .Flags = Flags,
                                                    .Progress = stages.Next()}));
            if (!m_Octree) throw Exception::ImpossibleOperation();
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
        const auto shoot = [&](double side, int tenths, double reach) -> std::optional<Match> {
            GPointDouble hit;
            if (m_Reference.GetProjPoint(point.Position, side * *m_Direction, 0.1 * tenths * m_Octree->leafSide, hit,
                                         Partition::Selection::SelPrcRayPnt::FromOrigin, isLimited ? m_MinCosine : -2.0,
                                         nullptr) != GCloud::QueryResult::Found) {
                return {};
            }
            const double along = Dot(hit - point.Position, *m_Direction);
            return std::abs(along) <= reach ? std::optional(Match{point.Position + along * *m_Direction, side})
                                            : std::nullopt;
        };
        // Mostly one side has nothing, and many points have no match at all: the widest tube tells at once. What it
        // gives is the nearest point, but one beside the line may be nearer along it.
        const double widest = limit + m_Octree->leafSide;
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
            const Partition::Octree3D::VoxOcExplo3D root{m_Octree->rootSide, 0.0, m_Octree->rootCentre,
                                                         m_Octree->GetRoot()};
            Select(root, plane);
            return plane;
        };
        const SelPrcDistanceBestPlane plane = findPlane(!IsForwardOnly());
        if (m_Direction && IsForwardOnly() && !plane.m_IsOnPlane) {
            // What was found ahead lies beside the line. On a slope, that may be the surface just behind the point.
            const SelPrcDistanceBestPlane nearest = findPlane(true);
            const bool isOnSurface = nearest.m_BestSqDist <= Math::Utility::s_AbsoluteAccuracySquare;
            if (nearest.m_IsOnPlane && nearest.m_Sign < 0 && !isOnSurface) return {};
        }
        if (!plane.m_Found) return testsNormal ? Deviation() : toMatch;

        // Where no plane lies below the point, the nearest of all points is better than the nearest representative.
        const double toPlane = std::sqrt(plane.m_BestSqDist);
        if (!plane.m_IsOnPlane && !testsNormal && !m_Direction && distance < toPlane)
            return {plane.m_Sign * distance, match->Point, plane.m_BestNormal};
        return {plane.m_Sign * toPlane, plane.m_BestPoint, plane.m_BestNormal};
    }

    const GCloud& m_Reference;
    GCloud& m_Result;
    std::unique_ptr<VoxBaseMulti> m_Octree;  // of the reference; null when that is empty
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
