// A watertight skin around a cloud. It follows the points from the outside, and bridges the gaps that are too narrow
// for a circle of radius Alpha. The cloud needs no normals, and need not lie on a surface.
//
//     const auto [output, code] = PseudoConvexHullCloud::Compute(
//         {.Cloud = cloud, .Alpha = 0.1, .Offset = 0.02, .OffsetTolerance = 0.5, .RepairPinching = true});
//
// The skin faces outwards, doesn't cross itself, and leaves no point outside. The number of its triangles grows as
// 1 / Alpha². The result doesn't depend on the number of threads.
#pragma once

#include "kyl/data/cloud/PointCloud.h"
#include "kyl/data/surface/Mesh.h"
#include "kyl/platform/Result.h"

namespace kyl::Algo::Extraction {

struct PseudoConvexHullCloud {
    struct Input {
        PointCloud Cloud;    // only read; points that aren't finite are left out
        double Alpha = 0.0;  // triangles with a circumradius from this on are refined; at least Offset
        // The distance of the skin's vertices from the cloud, which they exceed by half of it at most. With 0 no
        // vertex is found, and the result is what is left of a box around the cloud.
        double Offset = 0.0;
        // From 0 to 1: the part of Offset by which the triangles may sag towards the cloud. 0 stands for 0.001, which
        // refines curved parts far beyond Alpha; with 1 the triangles may touch the points.
        double OffsetTolerance = 0.0;
        // Refinement stops above this number of triangles; 0: no limit. Those that still reach out to the box around
        // the cloud are then drawn in, so the result has some more.
        int MaxNumberOfFaces = 0;
        bool RepairPinching = false;         // fills in where the skin touches itself, which makes it manifold
        bool RemoveQuasiEmptyTetra = false;  // takes off spikes that hold no point
        Thermometer* ProgressBar = nullptr;  // may be null
    };
    struct Output {
        Data::Surface::Mesh Mesh;  // empty, unless the code is Success or NonManifoldResult
    };
    enum class ExitCode {
        Success = 0,
        InvalidParameters = 1,
        EmptyCloud = 2,
        NonManifoldResult = 3,  // the skin is there, but touches itself
        UnexpectedError = 4,    // also after a stop
    };

    static Container::Result<Output, ExitCode> Compute(const Input& iParam);
};

}  // namespace kyl::Algo::Extraction
