// Region growing and refitting in turn. Each round takes the points near the wall out of the octree, floods those that
// are connected to the selection, refits, and drops what the cylinder has moved away from.
//
// A cylinder from a few small patches is unsure of its axis. So it first grows only around, between its ends and with
// the given values held, and is let go along its axis when that gains nothing more.
#include "kyl/algo/extraction/shape/ExtractCylinderFromCloud.h"

#include <algorithm>

#include "kyl/algo/extraction/shape/CylinderFit_internal.h"
#include "kyl/algo/extraction/shape/Fits_internal.h"
#include "kyl/algo/extraction/shape/SeedNeighbourhood.h"
#include "kyl/data/cloud/CloudRange.h"
#include "kyl/data/line/GMultiLine.h"
#include "kyl/foundation/Algorithm.h"
#include "kyl/partition/RemainingPoints.h"
#include "kyl/partition/selection/shape/SelPrcCyl.h"
#include "kyl/platform/Progress.h"

namespace kyl::Algo::Extraction {
namespace {

using namespace Data::Cloud;
using Flag = GCloud::CylinderFit;

// Of fitting and gathering; until the latter, what the start gives is held.
constexpr int MostRounds = 10, MostRoundsBetweenEnds = 7;
constexpr int MostCleaningRefits = 20;  // each drops fewer points than the one before
constexpr double ProgressSteps = 42;    // about as many as it mostly takes

// Adds the candidates to the selection that a chain of steps no longer than the reach leads to.
void Flood(const GCloud& candidates, double reach, GCloud& selection, General::ThermProgress& progress) {
    std::vector<GPointDouble> places;
    std::vector<GCloudPointRef> stored;
    for (const auto [p, info] : CloudRange(candidates, Component::Coordinate(), Component::CloudPointInfo())) {
        places.push_back(p);
        stored.push_back({info.Subset->GetIndexInCloud(), info.Index});
    }
    Partition::RemainingPoints waiting(places);
    std::vector<std::uint32_t> reached;
    const auto spreadFrom = [&](const GPointDouble& p) {
        progress.Progress(0.0, ProgressMode::Increment);  // only looks for a stop
        waiting.ForEachWithin(p, reach * reach, [&](std::uint32_t i, double) {
            waiting.Remove(i);
            reached.push_back(i);
        });
    };
    for (const GPointDouble& p : CloudRange(selection, Component::Coordinate())) spreadFrom(p);
    for (std::size_t next = 0; next < reached.size(); ++next) spreadFrom(waiting[reached[next]]);
    for (const std::uint32_t i : reached) selection.SetBit(stored[i], true);
}

class CylinderGrowth {
public:
    CylinderGrowth(const PointCloud& cloud, double tolerance, unsigned flags, RefittedCylinder& cylinder,
                   GCloud& selection, Thermometer* progress)
        : m_Cloud(cloud),
          m_Tolerance(tolerance),
          m_Flags(flags),
          m_Cylinder(cylinder),
          m_Selection(selection),
          m_Progress(progress, ProgressSteps) {}

    bool Run(const std::vector<GPointDouble>& seeds) {
        const double radius = SelectSeedNeighbourhood(m_Cloud, seeds, m_Selection, &m_Progress);
        std::vector<GPointDouble> nearSeeds;
        for (const GPointDouble& p : CloudRange(m_Selection, Component::Coordinate())) nearSeeds.push_back(p);
        return Grow(ReachFromSeeds(m_Cloud, seeds, radius)) && Clean() && m_Cylinder.IsToldBy(m_Selection, m_Flags) &&
               !OnlyGrazes(nearSeeds);
    }

private:
    // A fit to the points around a sharp edge gives a small cylinder whose wall cuts through both faces. It misses
    // many of those points; it grows little; and its points fill the tolerance. A true one may show any of these.
    bool OnlyGrazes(const std::vector<GPointDouble>& nearSeeds) const {
        constexpr double NearlyAll = 0.8, ClearGrowth = 20.0;  // times the number near the seeds
        constexpr double EvenSpread = 0.4;  // of the tolerance: points that fill it evenly deviate by 0.58 of it
        const auto count = double(nearSeeds.size());
        const auto isOnWall = [&](const GPointDouble& p) { return std::abs(m_Cylinder.Deviation(p)) < m_Tolerance; };
        const double share = double(std::ranges::count_if(nearSeeds, isOnWall)) / count;
        return share < NearlyAll && double(m_Deviations.Count) < ClearGrowth * count &&
               m_Cylinder.StandardDeviation > EvenSpread * m_Tolerance;
    }

    bool Grow(double reach) {
        constexpr unsigned StartValues = Flag::FromRadius | Flag::FromPoint | Flag::FromDirection;
        const unsigned allHeld = m_Flags | (m_Flags & StartValues) >> 1;
        if (!Fit(allHeld)) return false;
        bool isLetGo = false;
        for (int round = 1; round <= MostRounds; ++round) {
            const bool hasGrown = TakeConnectedPoints(reach, isLetGo);
            if (!hasGrown && isLetGo) break;
            isLetGo = isLetGo || !hasGrown || round == MostRoundsBetweenEnds;
            if (!Fit(isLetGo ? m_Flags : allHeld)) return false;
            DropFarPoints();
        }
        return true;
    }

    // Until the cylinder is the fit of just the points that it keeps.
    bool Clean() {
        for (int refits = 0; refits < MostCleaningRefits && !m_IsFitCurrent; ++refits) {
            if (!Fit(m_Flags)) return false;
            DropFarPoints();
        }
        m_Cylinder.DistWorstPoint = std::max(m_Deviations.Max, -m_Deviations.Min);
        m_Cylinder.StandardDeviation = m_Deviations.GetRootMeanSquare();
        return m_Deviations.Count >= 4;
    }

    bool TakeConnectedPoints(double reach, bool beyondEnds) {
        Partition::Selection::SelPrcCyl wall(m_Cylinder.First, m_Cylinder.Second, m_Cylinder.Radius, m_Tolerance,
                                             beyondEnds);
        GCloud candidates;
        m_Cloud.Convert().ApplySelectionProcedure(wall, &candidates, nullptr, nullptr, GCloud::AutoCompactOption::None);
        candidates -= m_Selection;
        const std::size_t before = m_Selection.GetNumber();
        Flood(candidates, reach, m_Selection, m_Progress);
        return m_Selection.GetNumber() > before;
    }

    bool Fit(unsigned flags) {
        m_Progress.Progress(m_Progress.GetStep(), ProgressMode::Increment);
        return m_Cylinder.Fit(m_Selection, flags);
    }

    void DropFarPoints() {
        const std::size_t before = m_Selection.GetNumber();
        m_Deviations =
            KeepWithin(m_Selection, m_Tolerance, [&](const GPointDouble& p) { return float(m_Cylinder.Deviation(p)); });
        m_IsFitCurrent = m_Deviations.Count == before;
    }

    const PointCloud& m_Cloud;
    const double m_Tolerance;
    const unsigned m_Flags;
    RefittedCylinder& m_Cylinder;
    GCloud& m_Selection;
    General::ThermProgress m_Progress;
    Deviations m_Deviations;  // of the selection
    bool m_IsFitCurrent = false;
};

// Each receiver keeps its own habit of compacting itself.
void Deliver(GCloud& result, GCloud& receiver) {
    const bool autoCompacts = receiver.AutoCompacts;
    GCloud::Swap(result, receiver);
    receiver.AutoCompacts = autoCompacts;
    receiver.AutoCompact();
}

unsigned FlagOf(bool isGiven, bool isFixed, unsigned keep, unsigned from) {
    return !isGiven ? 0 : isFixed ? keep : from;
}

Result<ExtractCylinderFromCloud::Output, ExtractCylinderFromCloud::ExitCode> Run(
    const ExtractCylinderFromCloud::Input& iParam) {
    using ExitCode = ExtractCylinderFromCloud::ExitCode;
    if (!(iParam.Tolerance >= 0.0) || (iParam.Radius && !(*iParam.Radius > 0.0)) ||
        (iParam.AxisDirection && !iParam.AxisDirection->Normalized().IsValid())) {
        return {{}, ExitCode::InvalidParameter};
    }
    const unsigned flags =
        FlagOf(iParam.Radius.has_value(), iParam.IsRadiusFixed, Flag::KeepRadius, Flag::FromRadius) |
        FlagOf(iParam.PointOnAxis.has_value(), iParam.IsPointFixed, Flag::KeepPoint, Flag::FromPoint) |
        FlagOf(iParam.AxisDirection.has_value(), iParam.IsAxisFixed, Flag::KeepDirection, Flag::FromDirection);
    GPointDouble first = iParam.PointOnAxis.value_or(GPointDouble());
    GPointDouble second = first + iParam.AxisDirection.value_or(GVector3()).Normalized();
    double radius = iParam.Radius.value_or(0.0);

    ExtractCylinderFromCloud::Output output;
    if (!ExtractCylinder(iParam.Cloud, iParam.Tolerance, iParam.SeedPoints, flags, first, second, radius,
                         output.DistWorstPoint, output.StandardDeviation,
                         iParam.WithExtractedCloud ? &output.ExtractedCloud.Convert() : nullptr,
                         iParam.WithCylinderMultiline ? &output.CylinderMultiline.Convert() : nullptr, iParam.Thermo,
                         iParam.WithRemainingCloud ? &output.RemainingCloud.Convert() : nullptr)) {
        return {{}, ExitCode::ExtractionFailed};
    }
    output.Cylinder.Init(first, second - first, radius, (second - first).Length());
    return {std::move(output), ExitCode::Success};
}

}  // namespace

Result<ExtractCylinderFromCloud::Output, ExtractCylinderFromCloud::ExitCode> ExtractCylinderFromCloud::Compute(
    const Input& iParam) {
    return RunAlgorithm(ExitCode::ExtractionFailed, Run, iParam);
}

}  // namespace kyl::Algo::Extraction

namespace kyl::Data::Cloud {

bool ExtractCylinder(const PointCloud& cloud, double iTolerance, const std::vector<GPointDouble>& iSeedPoints,
                     unsigned iForce, GPointDouble& ioCenter1, GPointDouble& ioCenter2, double& ioRadius,
                     double& oDistWorstPoint, double& oStandardDeviation, GCloud* ioExtractedCloud,
                     GMultiLine* ioCylMulti, Thermometer* iTheThermo, GCloud* ioCloudWithoutExtractedPts) {
    using namespace Algo::Extraction;
    KYL_TRACE(cloud, iTolerance, iSeedPoints, iForce, ioCenter1, ioCenter2, ioRadius, oDistWorstPoint,
              oStandardDeviation, ioExtractedCloud, ioCylMulti, iTheThermo, ioCloudWithoutExtractedPts);
    return RunAlgorithm(false, [&] {
        if (cloud.GetPointCount() < 4) return false;
        PointCloud extracted = EmptySelectionOf(cloud.Convert());
        GCloud& selection = extracted.Convert();
        RefittedCylinder cylinder(ioCenter1, ioCenter2, ioRadius);
        CylinderGrowth growth(cloud, ToleranceOrAccuracy(iTolerance), iForce, cylinder, selection, iTheThermo);
        if (!growth.Run(iSeedPoints)) return false;

        if (ioCloudWithoutExtractedPts) {
            GCloud remaining(cloud.Convert());
            remaining -= selection;
            Deliver(remaining, *ioCloudWithoutExtractedPts);
        }
        if (ioExtractedCloud) {
            StoreDeviations(selection, cylinder.AsFeature());
            Deliver(selection, *ioExtractedCloud);
        }
        if (ioCylMulti) *ioCylMulti = cylinder.Drawing.Convert();
        ioCenter1 = cylinder.First;
        ioCenter2 = cylinder.Second;
        ioRadius = cylinder.Radius;
        oDistWorstPoint = cylinder.DistWorstPoint;
        oStandardDeviation = cylinder.StandardDeviation;
        return true;
    });
}

}  // namespace kyl::Data::Cloud
