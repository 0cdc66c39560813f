// Meshes a large cloud through all its points, on all cores.
//
//     ParallelMeshingAllPoints::InOut inOut{&cloud};
//     const auto [output, exitCode] = ParallelMeshingAllPoints::Compute({.SizeTriHole = 20.0 * pointDistance}, inOut);
//
// The cloud is cut into overlapping boxes, each is meshed by Mesh3D, and the meshes are joined. Only holes of up to 5
// edges are filled. The mesh faces the scanner, or, if nobody knows where that was, outwards, and land upwards.
//
// A task takes 1.2 to 2.4 kB for each of its points while it runs, and one runs on each thread. The result takes 0.3
// kB for each point. The mesh is the same on any number of threads.
#pragma once

#include <array>
#include <cstdint>
#include <vector>

#include "kyl/algo/reconstruction/parallel/MeshingTask.h"
#include "kyl/platform/Result.h"

namespace kyl::Algo::Reconstruction {

class ParallelMeshingAllPoints {
public:
    static constexpr std::uint64_t FewestPointsPerTask = 50'000, MostPointsPerTask = 10'000'000;

    struct Input {
        double SizeTriHole = 0.0;  // the longest side of triangles, in the units of the cloud; above 0
        // Boxes reach so many times SizeTriHole into their neighbours; at least 1. That margin should hold ten rows of
        // points or more.
        double OverlapFactor = 1.0;
        // Without those in the margin, and within the limits above. Tasks are smaller where that gives eight of them,
        // and larger where a box is no more than four margins long, or where smaller ones would have too many points in
        // their margins, as beside a scanner. On more than eight cores, less than an eighth of the points is faster.
        std::uint64_t MaxPointsPerTask = 250'000;
        General::Thermometer* ProgressBar = nullptr;  // may be null
        bool KeepNoise = false;                       // else noise that tears is smoothed, as by Mesh3D
    };

    struct InOut {
        // Required. After a success it is EMPTY: pass a Clone, which costs next to nothing, to keep the points. After a
        // failure it has them all.
        Data::Cloud::PointCloud* CloudOfPoints = nullptr;
    };

    struct Output {
        // All tasks, and those that gave no mesh: mostly boxes with a few strays, but also those without enough memory.
        std::array<std::uint32_t, 2> TaskCounts = {};
        Data::Surface::Mesh Mesh;
        double SmoothedNoise = 0.0;  // as of Mesh3D
    };

    enum class ExitCode : std::uint32_t {
        Success = 0,
        UnexpectedError = 1,  // also when a stop was requested
        EmptyCloud = 2,
        InvalidHoleSize = 3,
        InvalidOverlapFactor = 4,
        InvalidMaxPointsPerTask = 5,
        FusionFailed = 6,  // also when no task gave a mesh
    };

    static Container::Result<Output, ExitCode> Compute(const Input& iParam, InOut& ioParam);
};

namespace ParallelMeshing::Internal {

// Halves the bounding box along its longest side, again and again, until no box has more points than asked for or is
// longer than four margins. Cuts whose margins hold too many points are left out. Boxes without points give no task.
// The cloud has its space tree.
std::vector<MeshingTask> CreateMeshingTasksKDTree(const PointCloud& cloud, std::uint64_t pointsPerTask, double margin,
                                                  Thermometer* progress);
// Gives each task its mesh and its status. Layers nearer to each other than the thinnest wall count as one surface. The
// result: how many tasks there are, and how many failed.
std::array<std::uint32_t, 2> ProcessMeshingTasks(const PointCloud& cloud, double sizeTriHole,
                                                 std::vector<MeshingTask>& tasks, Thermometer* progress,
                                                 double thinnestWall = 0.0);

}  // namespace ParallelMeshing::Internal
}  // namespace kyl::Algo::Reconstruction
