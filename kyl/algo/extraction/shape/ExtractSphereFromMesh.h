// The sphere on which picked points of a mesh lie, with its triangles.
//
//     const auto [dome, code] = ExtractSphereFromMesh::Compute({.Mesh = part, .SeedPoints = {picked}, .Tolerance =
//     0.05});
//
// It is first fitted to the triangle at each seed and some 20 around that lean 14 to 55 degrees away from it: pick well
// inside the spherical face. Then it spreads across edges. The mesh is only read.
#pragma once

#include <cstdint>
#include <optional>
#include <vector>

#include "kyl/data/cloud/PointCloud.h"
#include "kyl/data/feature/fitted/FSphere.h"
#include "kyl/Fwd.h"
#include "kyl/platform/Result.h"

namespace kyl::Algo::Extraction {

struct ExtractSphereFromMesh {
    struct Input {
        const Data::Surface::Mesh& Mesh;
        const std::vector<GPointDouble>& SeedPoints;
        double Tolerance = 0.0;  // vertices lie nearer than this to the sphere; 0: the absolute accuracy
        bool WithTriangles = false;
        bool WithExtractedCloud = false;
        std::optional<GPointDouble> Center = {};  // these two are kept
        std::optional<double> Radius = {};
        Thermometer* Thermo = nullptr;
    };
    struct Output {
        Data::Feature::FSphere Sphere;
        double DistWorstPoint = 0.0;
        double StandardDeviation = 0.0;    // the root of the mean square
        std::vector<Triangle*> Triangles;  // of the mesh, that it was fitted to
        // The vertices that it reaches from the seeds, with their signed deviations as values; none unless they are
        // four.
        PointCloud ExtractedCloud;
    };
    enum class ExitCode : std::uint32_t {
        Success = 0,
        EmptyMesh = 1,
        NoSeedPoints = 2,
        SeedRegionTooSmall = 3,  // fewer than two triangles, as on a flat face
        NegativeRadius = 4,
        InvalidCenter = 5,
        ExceptionRaised = 6,  // or a requested stop
        // The vertices tell no sphere; their standard deviation exceeds a tolerance that is given; or the triangles
        // don't follow the sphere on which their corners lie, as those of a bore don't.
        FitFailed = 7,
    };
    static Container::Result<Output, ExitCode> Compute(const Input& iParam);
};

}  // namespace kyl::Algo::Extraction
