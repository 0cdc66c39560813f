// Domain decomposition. Whether a triangle belongs to a Delaunay tetrahedrization, and to the surface in it, depends on
// the points near it only. So two boxes that overlap widely enough find the same triangles in the middle of their
// overlap, and their meshes can be joined there: see FuseParallelMeshingMeshes.
//
// What a box can't know is the outside of a surface of which it sees a part. That is decided on the whole, at the end.
#include "kyl/algo/reconstruction/parallel/ParallelMeshingAllPoints.h"

#include <algorithm>
#include <array>
#include <atomic>
#include <cassert>
#include <numeric>
#include <queue>
#include <ranges>
#include <string>

#include "kyl/algo/reconstruction/cloud/Mesh3DStages.h"
#include "kyl/algo/reconstruction/cloud/NoiseRemoval_internal.h"
#include "kyl/algo/reconstruction/parallel/FuseParallelMeshingMeshes.h"
#include "kyl/algo/reconstruction/parallel/MendSeams_internal.h"
#include "kyl/algo/segmentation/cloud/CloudSeparateWithBoundingBox.h"
#include "kyl/algo/toolbox/BBoxToolbox.h"
#include "kyl/data/cloud/filter/RepeatedPoints_internal.h"
#include "kyl/data/cloud/GCloud.h"
#include "kyl/data/cloud/query/CloudToolbox.h"
#include "kyl/data/surface/MeshCore.h"
#include "kyl/foundation/Algorithm.h"
#include "kyl/foundation/Exceptions.h"
#include "kyl/foundation/TBBHelper.h"
#include "kyl/platform/Thread.h"

namespace kyl::Algo::Reconstruction {

using namespace Multithread;
using namespace ParallelMeshing::Internal;
using Data::Cloud::FindTypicalNoise;
using Data::Cloud::TypicalNoise;
using Data::Cloud::WithoutRepeatedPoints;
using ExitCode = ParallelMeshingAllPoints::ExitCode;

namespace {

constexpr int DeepestCut = 200;             // only a bound: a stray 1e13 away takes some 130 halvings
constexpr std::uint32_t SmallestPiece = 6;  // triangles
// Not that of the threads, on which the mesh would then depend. With 16 tasks, meshing a ball of a million points takes
// a tenth more work than with 8, for the margins.
constexpr std::uint64_t UsualTaskCount = 8;

GBBox Widened(const GBBox& box, double margin) {
    const GVector3 sides(margin, margin, margin);
    return {box.GetLowerPt() - sides, box.GetUpperPt() + sides};
}

// Of equal sides y goes first, then z.
int LongestAxis(const GVector3& size) {
    return size.y >= size.x && size.y >= size.z ? 1 : size.z >= size.x && size.z >= size.y ? 2 : 0;
}

void MeshTask(const PointCloud& cloud, double sizeTriHole, double thinnestWall, MeshingTask& task,
              Thermometer* progress) {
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
    input.NoiseOption = ENoiseOption::Keep;  // the whole cloud has lost it
    input.ProgressBar = progress;
    // A scanner tells the sides itself, so FaceOutwards won't need the directions in walls.
    const auto [output, meshed] = Details::KnowsScanner(cloud.Convert())
                                      ? Mesh3D::Compute(input)
                                      : Details::MeshPart(input, task.BoundingBox, thinnestWall);
    task.Status = meshed;
    if (meshed == Mesh3D::ExitCode::Success) task.Mesh = output.Mesh;
}

}  // namespace

// A cut pays off if it takes more points off the largest task than all tasks together get in addition, in their
// margins. Where points are spread evenly, that is so for boxes longer than four margins. But most points of a scan lie
// near the scanner: one cut beside it only makes two tasks that are nearly as large as one, and pays off only with
// further ones. So the box is first cut as far as it goes. Then, from the smallest boxes up, cuts are taken back that
// pay off neither by themselves nor with those below them.
std::vector<MeshingTask> ParallelMeshing::Internal::CreateMeshingTasksKDTree(const PointCloud& cloud,
                                                                             std::uint64_t pointsPerTask, double margin,
                                                                             Thermometer* progress) {
    struct Node {
        GBBox Box;
        std::uint64_t Count, CountWithMargin;
        int Depth;
        std::size_t FirstHalf = 0;                               // the second one follows; 0: isn't cut
        std::uint64_t CountOfTasks = 0, CountOfLargestTask = 0;  // points of the tasks in this box, margins included
    };
    const auto countIn = [&](const GBBox& box, double sides) {
        return CloudToolbox::ComputeNumberOfPointsInBBox(cloud, Widened(box, sides));
    };
    std::vector<Node> nodes{{cloud.ComputeBoundingBox(), cloud.GetPointCount(), cloud.GetPointCount(), 0}};
    General::ThermProgress steps(progress, 2.0 * double(cloud.GetPointCount()) / double(pointsPerTask));
    for (std::size_t i = 0; i < nodes.size(); ++i) {
        const GBBox box = nodes[i].Box;
        const GVector3 half = box.GetHalfExtents();
        const int axis = LongestAxis(half);
        if (nodes[i].Count <= pointsPerTask || 2.0 * margin >= half[axis] || nodes[i].Depth >= DeepestCut) {
            steps.Progress(1.0, ProgressMode::Increment);
            continue;
        }
        nodes[i].FirstHalf = nodes.size();
        std::array parts = {box, box};
        parts[0].GetUpperPt()[axis] = parts[1].GetLowerPt()[axis] = box.GetCenter()[axis];
        for (const GBBox& part : parts)
            nodes.push_back(
                {part, countIn(part, Math::Utility::s_AbsoluteAccuracy), countIn(part, margin), nodes[i].Depth + 1});
    }

    for (Node& node : std::views::reverse(nodes)) {  // halves stand behind the box that was cut
        assert(node.FirstHalf == 0 || node.FirstHalf > std::size_t(&node - nodes.data()));
        if (node.Count == 0) continue;
        const std::uint64_t whole = node.CountWithMargin;
        const auto paysOff = [&](std::uint64_t all, std::uint64_t largest) { return all + largest <= 2 * whole; };
        if (node.FirstHalf != 0) {
            const Node &a = nodes[node.FirstHalf], &b = nodes[node.FirstHalf + 1];
            node.CountOfTasks = a.CountOfTasks + b.CountOfTasks;
            node.CountOfLargestTask = std::max(a.CountOfLargestTask, b.CountOfLargestTask);
            if (paysOff(a.CountWithMargin + b.CountWithMargin, std::max(a.CountWithMargin, b.CountWithMargin)) ||
                paysOff(node.CountOfTasks, node.CountOfLargestTask))
                continue;
        }
        node.FirstHalf = 0;
        node.CountOfTasks = node.CountOfLargestTask = whole;
    }

    std::vector<MeshingTask> tasks;
    std::queue<std::size_t> pending({0});
    for (; !pending.empty(); pending.pop()) {
        const Node& node = nodes[pending.front()];
        if (node.FirstHalf != 0) {
            pending.push(node.FirstHalf);
            pending.push(node.FirstHalf + 1);
        } else if (node.Count != 0) {
            tasks.push_back({Mesh(), Widened(node.Box, margin), node.Count});
        }
    }
    return tasks;
}

std::array<std::uint32_t, 2> ParallelMeshing::Internal::ProcessMeshingTasks(const PointCloud& cloud, double sizeTriHole,
                                                                            std::vector<MeshingTask>& tasks,
                                                                            Thermometer* progress,
                                                                            double thinnestWall) {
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
        TBBHelper::InvokeInIsolatedTBBContext(
            [&] { MeshTask(cloud, sizeTriHole, thinnestWall, task, progress ? &share : nullptr); });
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
                                                       PointCloud& given) {
    constexpr std::uint64_t fewest = ParallelMeshingAllPoints::FewestPointsPerTask;
    if (given.IsEmpty()) return {{}, ExitCode::EmptyCloud};
    if (!(iParam.SizeTriHole > 0.0)) return {{}, ExitCode::InvalidHoleSize};
    if (iParam.MaxPointsPerTask < fewest || iParam.MaxPointsPerTask > ParallelMeshingAllPoints::MostPointsPerTask)
        return {{}, ExitCode::InvalidMaxPointsPerTask};
    if (!(iParam.OverlapFactor >= 1.0)) return {{}, ExitCode::InvalidOverlapFactor};

    ProgressStages progress(iParam.ProgressBar, {0.1, 0.05, 0.6, 0.2});
    PointCloud cloud = WithoutRepeatedPoints(given);
    TypicalNoise noise = FindTypicalNoise(cloud);
    if (iParam.KeepNoise) noise = {.ThinnestWall = noise.ThinnestWall};
    Thermometer* const smoothing = progress.Next();
    if (noise.TearsMeshes) cloud = WithoutNoise(cloud, noise, cloud.IsScanningDirectionDefinedOnAllPoints(), smoothing);
    cloud.CreateSpaceTree(PointCloud::SpaceTreeWaitMode::Wait);
    const double margin = iParam.SizeTriHole * iParam.OverlapFactor;
    const std::uint64_t pointsPerTask =
        std::clamp<std::uint64_t>(cloud.GetPointCount() / UsualTaskCount, fewest, iParam.MaxPointsPerTask);

    std::vector<MeshingTask> tasks = CreateMeshingTasksKDTree(cloud, pointsPerTask, margin, progress.Next());
    DumpBoxes(tasks);
    if (tasks.empty()) return {{}, ExitCode::EmptyCloud};
    const auto counts = ProcessMeshingTasks(cloud, iParam.SizeTriHole, tasks, progress.Next(), noise.ThinnestWall);
    cloud.DeleteSpaceTree();  // larger than the points

    auto [fused, exitCode] = FuseParallelMeshingMeshes::Compute({tasks, progress.Next(), margin});
    if (iParam.ProgressBar && iParam.ProgressBar->IsStopRequested()) return {{}, ExitCode::UnexpectedError};
    if (exitCode != FuseParallelMeshingMeshes::ExitCode::Success || fused.Mesh.IsEmpty())
        return {{}, ExitCode::FusionFailed};
    MendSeams(fused.Mesh, iParam.SizeTriHole, SmallestPiece);
    if (!Details::KnowsScanner(cloud.Convert())) {
        Details::FaceOutwards(fused.Mesh.Convert());
        for (MeshVertex* const v : CoreOf(fused.Mesh).Vertices) v->ResetCompressedNormal();
    }

    given.Convert().Empty();
    return {{counts, fused.Mesh, noise.TearsMeshes ? noise.Deviation : 0.0}, ExitCode::Success};
}

}  // namespace

Result<ParallelMeshingAllPoints::Output, ExitCode> ParallelMeshingAllPoints::Compute(const Input& iParam,
                                                                                     InOut& ioParam) {
    return RunAlgorithm(ExitCode::UnexpectedError, Run, iParam, *ioParam.CloudOfPoints);
}

}  // namespace kyl::Algo::Reconstruction
