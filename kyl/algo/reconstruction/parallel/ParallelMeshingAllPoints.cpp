// Domain decomposition. Whether a triangle belongs to a Delaunay tetrahedrization, and to the surface in it, depends on
// the points near it only. So two boxes that overlap widely enough find the same triangles in the middle of their
// overlap, and their meshes can be joined there: see FuseParallelMeshingMeshes.
//
// What a box can't know is the outside of a surface of which it sees a part. That is decided on the whole, at the end.
#include "kyl/algo/reconstruction/parallel/ParallelMeshingAllPoints.h"

#include <algorithm>
#include <array>
#include <atomic>
#include <numeric>
#include <queue>
#include <string>

#include "kyl/algo/reconstruction/cloud/Mesh3DStages.h"
#include "kyl/algo/reconstruction/parallel/FuseParallelMeshingMeshes.h"
#include "kyl/algo/reconstruction/parallel/MendSeams_internal.h"
#include "kyl/algo/segmentation/cloud/CloudSeparateWithBoundingBox.h"
#include "kyl/algo/toolbox/BBoxToolbox.h"
#include "kyl/algo/toolbox/CloudToolbox.h"
#include "kyl/data/cloud/GCloud.h"
#include "kyl/data/surface/GPolyhedron.h"
#include "kyl/foundation/Algorithm.h"
#include "kyl/foundation/Exceptions.h"
#include "kyl/foundation/TBBHelper.h"
#include "kyl/platform/Thread.h"

namespace kyl::Algo::Reconstruction {

using namespace Multithread;
using namespace ParallelMeshing::Internal;
using ExitCode = ParallelMeshingAllPoints::ExitCode;

namespace {

constexpr int DeepestCut = 200;             // only a bound: a stray 1e13 away takes some 130 halvings
constexpr std::uint32_t SmallestPiece = 6;  // triangles

GBBox Widened(const GBBox& box, double margin) {
    const GVector3 sides(margin, margin, margin);
    return {box.GetLowerPt() - sides, box.GetUpperPt() + sides};
}

// Of equal sides y goes first, then z.
int LongestAxis(const GVector3& size) {
    return size.y >= size.x && size.y >= size.z ? 1 : size.z >= size.x && size.z >= size.y ? 2 : 0;
}

void MeshTask(const PointCloud& cloud, double sizeTriHole, MeshingTask& task, Thermometer* progress) {
    using Separation = Segmentation::CloudSeparateWithBoundingBox;
    const auto [parts, separated] =
        Separation::Compute({cloud, task.BoundingBox, Separation::SeparationRequest::InsideOnly});
    if (separated != Separation::ExitCode::Success) {
        task.Status = Mesh3D::ExitCode::NotEnoughPoints;
        return;
    }
    Mesh3D::Input input{parts.InsideCloud};
    input.SizeTriHole = sizeTriHole;
    input.StopFillingIfIntersection = true;
    input.UseOldVersionOfSurfaceExtraction = true;
    input.MinimumTriangleNumber = SmallestPiece;
    input.ForceRecalculationOfCloudNormals = true;
    input.ProgressBar = progress;
    // Only for FaceOutwards at the end are the directions in walls kept.
    const auto mesh = Details::KnowsScanner(cloud.Convert()) ? Mesh3D::Compute : Details::MeshPart;
    const auto [output, meshed] = mesh(input);
    task.Status = meshed;
    if (meshed == Mesh3D::ExitCode::Success) task.Mesh = output.Mesh;
}

}  // namespace

// A cut pays off if it takes more points off the larger part than both parts have twice. Where points are spread
// evenly, that is so for boxes longer than four margins. But most points of a scan lie near the scanner, and a cut
// beside it only makes two tasks that are nearly as large as one.
std::vector<MeshingTask> ParallelMeshing::Internal::CreateMeshingTasksKDTree(const PointCloud& cloud,
                                                                             std::uint64_t pointsPerTask, double margin,
                                                                             Thermometer* progress) {
    struct Pending {
        GBBox Box;
        std::uint64_t Count, CountWithMargin;
        int Depth;
    };
    const auto countIn = [&](const GBBox& box, double sides) {
        return CloudToolbox::ComputeNumberOfPointsInBBox(cloud, Widened(box, sides));
    };
    std::vector<MeshingTask> tasks;
    General::ThermProgress steps(progress, 2.0 * double(cloud.GetPointCount()) / double(pointsPerTask));
    std::queue<Pending> pending;
    pending.push({cloud.ComputeBoundingBox(), cloud.GetPointCount(), cloud.GetPointCount(), 0});
    for (; !pending.empty(); pending.pop()) {
        const auto [box, count, countWithMargin, depth] = pending.front();
        if (count == 0) continue;
        const GVector3 half = box.GetHalfExtents();
        const int axis = LongestAxis(half);
        std::array parts = {box, box};
        parts[0].GetUpperPt()[axis] = parts[1].GetLowerPt()[axis] = box.GetCenter()[axis];
        std::array<std::uint64_t, 2> counts = {};
        const auto paysOff = [&] {
            std::ranges::transform(parts, counts.begin(), [&](const GBBox& part) { return countIn(part, margin); });
            return counts[0] + counts[1] + std::max(counts[0], counts[1]) <= 2 * countWithMargin;
        };
        if (count <= pointsPerTask || 2.0 * margin >= half[axis] || depth >= DeepestCut || !paysOff()) {
            tasks.push_back({Mesh(), Widened(box, margin), count});
            steps.Progress(1.0, ProgressMode::Increment);
            continue;
        }
        for (std::size_t i = 0; i < 2; ++i)
            pending.push({parts[i], countIn(parts[i], Math::Utility::s_AbsoluteAccuracy), counts[i], depth + 1});
    }
    return tasks;
}

std::array<std::uint32_t, 2> ParallelMeshing::Internal::ProcessMeshingTasks(const PointCloud& cloud, double sizeTriHole,
                                                                            std::vector<MeshingTask>& tasks,
                                                                            Thermometer* progress) {
    std::vector<std::size_t> order(tasks.size());
    std::iota(order.begin(), order.end(), 0);
    std::ranges::stable_sort(order, std::greater(), [&](std::size_t i) { return tasks[i].NumberOfPoints; });

    // Each turn of the loop takes the largest task that is left, so that the threads end together. Isolation keeps a
    // thread that waits inside a task from starting another one, with all its memory. Dumps serve one thread only.
    std::atomic<std::size_t> next = 0;
    const std::size_t grain = DebugTool::Dump().IsActivated() ? std::max<std::size_t>(tasks.size(), 1) : 1;
    TBBHelper::ParallelForEach(Indices<std::size_t>(0, tasks.size(), grain), [&](std::size_t) {
        MeshingTask& task = tasks[order[next++]];
        Thermometer share(1.0 / double(tasks.size()), progress);
        TBBHelper::InvokeInIsolatedTBBContext([&] { MeshTask(cloud, sizeTriHole, task, progress ? &share : nullptr); });
        if (share.IsStopRequested()) throw Exception::E_Escape();
    });
    const auto hasFailed = [](const MeshingTask& task) { return task.Status != Mesh3D::ExitCode::Success; };
    return {std::uint32_t(tasks.size()), std::uint32_t(std::ranges::count_if(tasks, hasFailed))};
}

namespace {

void DumpBoxes(const std::vector<MeshingTask>& tasks) {
    if (!DebugTool::Dump().IsActivated()) return;
    for (std::size_t i = 0; i < tasks.size(); ++i)
        DebugTool::Dump().Mesh("ParallelMeshingAllPoints_Task_BeforeMeshing_" + std::to_string(i),
                               BBoxToolbox::CreateMeshFromBBox(tasks[i].BoundingBox));
}

Result<ParallelMeshingAllPoints::Output, ExitCode> Run(const ParallelMeshingAllPoints::Input& iParam,
                                                       PointCloud& cloud) {
    constexpr std::uint64_t fewest = ParallelMeshingAllPoints::FewestPointsPerTask;
    if (cloud.IsEmpty()) return {{}, ExitCode::EmptyCloud};
    if (!(iParam.SizeTriHole > 0.0)) return {{}, ExitCode::InvalidHoleSize};
    if (iParam.MaxPointsPerTask < fewest || iParam.MaxPointsPerTask > ParallelMeshingAllPoints::MostPointsPerTask)
        return {{}, ExitCode::InvalidMaxPointsPerTask};
    if (!(iParam.OverlapFactor >= 1.0)) return {{}, ExitCode::InvalidOverlapFactor};

    cloud.CreateSpaceTree(PointCloud::SpaceTreeWaitMode::Wait);
    const double margin = iParam.SizeTriHole * iParam.OverlapFactor;
    const std::uint64_t pointsPerTask =
        std::clamp<std::uint64_t>(cloud.GetPointCount() / TBBHelper::GetThreadCount(), fewest, iParam.MaxPointsPerTask);

    ProgressStages progress(iParam.ProgressBar, {0.05, 0.6, 0.3});
    std::vector<MeshingTask> tasks = CreateMeshingTasksKDTree(cloud, pointsPerTask, margin, progress.Next());
    DumpBoxes(tasks);
    if (tasks.empty()) return {{}, ExitCode::EmptyCloud};
    const auto counts = ProcessMeshingTasks(cloud, iParam.SizeTriHole, tasks, progress.Next());
    cloud.DeleteSpaceTree();  // larger than the points

    auto [fused, exitCode] = FuseParallelMeshingMeshes::Compute({tasks, progress.Next(), margin});
    if (iParam.ProgressBar && iParam.ProgressBar->IsStopRequested()) return {{}, ExitCode::UnexpectedError};
    if (exitCode != FuseParallelMeshingMeshes::ExitCode::Success || fused.Mesh.IsEmpty())
        return {{}, ExitCode::FusionFailed};
    MendSeams(fused.Mesh, iParam.SizeTriHole, SmallestPiece);
    if (!Details::KnowsScanner(cloud.Convert())) {
        Details::FaceOutwards(fused.Mesh.Convert());
        for (MeshVertex* const v : fused.Mesh.Convert().Vertices) v->ResetCompressedNormal();
    }

    cloud.Convert().Empty();
    return {{counts, fused.Mesh}, ExitCode::Success};
}

}  // namespace

Result<ParallelMeshingAllPoints::Output, ExitCode> ParallelMeshingAllPoints::Compute(const Input& iParam,
                                                                                     InOut& ioParam) {
    return RunAlgorithm(ExitCode::UnexpectedError, Run, iParam, *ioParam.CloudOfPoints);
}

}  // namespace kyl::Algo::Reconstruction
