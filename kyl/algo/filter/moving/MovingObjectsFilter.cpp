// The cloud is split by scanner position, each position gets a depth map of its points, and each point is looked up in
// the maps of the other positions. The parts are clones of the cloud, so that the points that moved are marked in one
// table of bits for all. The cloud itself is touched last, when nothing is left that could be stopped.
#include "kyl/algo/filter/moving/MovingObjectsFilter.h"

#include "kyl/algo/filter/moving/ScanDepthMaps.h"
#include "kyl/data/cloud/attribute/CloudAttributeCursor.h"
#include "kyl/data/cloud/CloudRange.h"
#include "kyl/data/cloud/GCloud.h"
#include "kyl/foundation/Algorithm.h"
#include "kyl/foundation/TBBHelper.h"
#include "kyl/platform/Progress.h"
#include "kyl/platform/table/TableSimple.h"

namespace kyl::Algo::Filter {

namespace TBBHelper = Multithread::TBBHelper;
using Data::Cloud::CloudAttributeRange;
using Data::Cloud::CloudRange;
using Data::Cloud::Attribute::CloudPatch;
using Data::Cloud::Component::Coordinate;

namespace {

using ExitCode = MovingObjectsFilter::ExitCode;
using DepthMaps = Details::MovingObjectsFilter_internal;
using Scans = Collection::TableSimpleDOf<GCloud>;  // the id of a scan is its index

bool HasPatchWithoutPosition(const GCloud& cloud) {
    for (const CloudPatch& patch : CloudAttributeRange<CloudPatch>(cloud)) {
        if (!patch.Position.IsValid()) return true;
    }
    return false;
}

// False unless the patches of each scan tell one position, and that isn't the one before.
bool ListPositions(const Scans& scans, DepthMaps::ScanPositions& positions) {
    for (std::uint32_t id = 0; id < scans.size(); ++id) {
        if (!scans[id]->IsAttributeDefined(General::GetFactoryTypeId<CloudPatch>(), true)) return false;
        for (const CloudPatch& patch : CloudAttributeRange<CloudPatch>(*scans[id])) {
            const GPointDouble& first = positions.try_emplace(id, patch.Position).first->second;
            if (!Math::Utility::EqualR(first, patch.Position)) return false;
        }
        if (!positions.contains(id)) return false;
        if (id > 0 && Math::Utility::EqualR(positions[id - 1], positions[id])) return false;
    }
    return true;
}

// Coarsens the map of a scan until its cells are filled. One step more fills them where the scan is sparser, too.
void FitMapToScan(std::uint32_t id, const GCloud& scan, DepthMaps& maps) {
    constexpr double EnoughCells = 0.85;        // of those that a scan could fill; no reason known
    constexpr std::uint32_t CoarsestSide = 50;  // pixels along a depth map
    std::uint32_t side = DepthMaps::FinestFittedSide;
    const auto coarsen = [&] {
        side = side * 4 / 5;
        maps.RestartDepthMap(id, side);
        for (const GPointDouble& p : CloudRange(scan, Coordinate())) maps.AddPoint(id, p);
    };
    if (maps.GetUsableShare(id) >= EnoughCells) return;
    do coarsen();
    while (side > CoarsestSide && maps.GetUsableShare(id) < EnoughCells);
    coarsen();
}

void RecordPoints(const Scans& scans, bool fitMaps, DepthMaps& maps, Thermometer* progress) {
    const auto record = [&](std::uint32_t id) {
        for (const GPointDouble& p : CloudRange(*scans[id], Coordinate())) {
            maps.AddPoint(id, p);
            maps.UpdateScanBoundingBox(id, p);
        }
        if (fitMaps) FitMapToScan(id, *scans[id], maps);
    };
    TBBHelper::ParallelForEach(Multithread::Indices(0, scans.size(), 1), record, progress);
}

// As a clone of the cloud.
PointCloud FindMovedPoints(const GCloud& cloud, const Scans& scans, const DepthMaps& maps, Thermometer* progress) {
    std::vector<Collection::QuickTableOfBit> marks;
    for (const auto* const subset : cloud.GetSubsets()) marks.emplace_back(subset->GetTotalNumber());
    for (std::uint32_t id = 0; id < scans.size(); ++id) {
        const auto mark = [&](const auto& chunk) {
            for (auto p = chunk.begin(), end = chunk.end(); p != end; ++p) {
                if (!maps.IsPersistent(id, *p))
                    marks[p.GetCursor().GetSubsetIndex()].SwitchOnShared(p.GetCursor().GetPosition());
            }
        };
        const CloudRange points(*scans[id], Coordinate());
        Thermometer share(1.0 / scans.size(), progress);
        TBBHelper::ParallelForRange(TBBHelper::MakeBlockedRange(points), mark, &share);
    }
    PointCloud moved(cloud.GetClone());
    for (unsigned s = 0; s < marks.size(); ++s) moved.Convert().ApplyBitTable(marks[s], s);
    return moved;
}

Result<MovingObjectsFilter::Output, ExitCode> Run(const MovingObjectsFilter::Input& iParam,
                                                  MovingObjectsFilter::InOut& ioParam) {
    DebugTool::Dump().Cloud("MovingObjectsFilter_Cloud", ioParam.Cloud);
    GCloud& cloud = ioParam.Cloud.Convert();
    cloud.AutoCompactReset();

    // Answered before the split, which would make a clone for each stripe of a mobile scan.
    if (!cloud.IsAttributeDefined(General::GetFactoryTypeId<CloudPatch>(), false) &&
        cloud.ScanningPositions(nullptr) > 0)
        return {{}, ExitCode::InconsistentScanPositions};

    ProgressStages progress(iParam.ProgressBar, {1, 4, 5});
    Scans scans;
    if (cloud.ExplodeWithScanPos(scans, 0, progress.Next()) != GCloud::ScanSplitResult::Done || scans.empty() ||
        HasPatchWithoutPosition(cloud)) {
        const bool isStopped = iParam.ProgressBar && iParam.ProgressBar->IsStopRequested();
        return {{}, isStopped ? ExitCode::ComputationFailed : ExitCode::ScanPositionsUnavailable};
    }
    DepthMaps::ScanPositions positions;
    if (!ListPositions(scans, positions)) return {{}, ExitCode::InconsistentScanPositions};
    const bool fitMaps = iParam.DepthMapSize == MovingObjectsFilter::Input::FitToScan;
    if (!fitMaps && !DepthMaps::IsDepthMapSizeValid(iParam.DepthMapSize)) return {{}, ExitCode::ComputationFailed};

    DepthMaps maps(positions, iParam, 0);
    RecordPoints(scans, fitMaps, maps, progress.Next());
    if (!maps.FilterNeighborhood()) return {{}, ExitCode::ComputationFailed};
    maps.ComputeScanOverlap();
    const PointCloud moved = FindMovedPoints(cloud, scans, maps, progress.Next());

    MovingObjectsFilter::Output output;
    if (iParam.FillFilteredPoints) {
        output.FilteredPoints = moved.Clone();
        output.FilteredPoints.Convert().AutoCompact();
    }
    cloud -= moved.Convert();
    return {output, ExitCode::Success};
}

}  // namespace

Result<MovingObjectsFilter::Output, ExitCode> MovingObjectsFilter::Compute(const Input& iParam, InOut& ioParam) {
    KYL_TRACE(iParam.DepthMapSize, iParam.DepthThreshold, iParam.FillFilteredPoints, ioParam.Cloud, iParam.ProgressBar);
    return RunAlgorithm(ExitCode::ComputationFailed, Run, iParam, ioParam);
}

}  // namespace kyl::Algo::Filter
