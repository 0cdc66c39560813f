// The corner near a seed where two or three flat faces meet, as in a room or on a box. The cloud needs normals.
//
//     room.ComputeNormals(0.0, false, false, false, nullptr);
//     const auto [output, code] = ExtractCornerFromCloud::Compute(
//         {.Cloud = room, .SeedPoint = picked, .Tolerance = 0.004, .MaximalDistanceToSeed = 0.1});
//
// The whole cloud is cut into planes (PlanarGroups.h). Of those that pass near the seed, the ones with the most points
// are chosen; but no thin scatter of points, and no third plane that runs along the line of the first two. Furniture
// may hide part of a face, so a plane counts as four times as long and wide as its points lie; but it must then reach
// the seed.
//
// Cut a large cloud down to the surroundings first, for speed, and a furnished room to 2 m around an edge: else other
// things may pass for a third face. A corner is best found in the whole room, where its faces have the most points.
#pragma once

#include <cstdint>
#include <optional>
#include <vector>

#include "kyl/data/cloud/PointCloud.h"
#include "kyl/data/feature/fitted/FPlane.h"
#include "kyl/data/line/Multiline.h"
#include "kyl/Fwd.h"
#include "kyl/platform/Result.h"
#include "kyl/platform/Small.h"

namespace kyl::Algo::Extraction {

struct ExtractCornerFromCloud {
    struct Input {
        const PointCloud& Cloud;
        const GPointDouble& SeedPoint;
        // The first plane must be vertical, and is made exactly so. With the next flag, the others vertical or level.
        bool UseVerticalAxis = false;
        bool OrthogonalPlanes = false;                // the planes must be perpendicular, and are made exactly so
        double Tolerance = 0.0;                       // of the points from their plane; above 0
        double MaximalDistanceToSeed = 0.0;           // a plane passes nearer than this; above 0
        Unit::Radian MinimalAngleBetweenPlanes{0.5};  // unless they are orthogonal
        double AngularTolerance = 0.1;  // in radians: for being parallel, perpendicular, vertical and level
        // A plane has more than so many. Fewer lie in one by chance, as along edges, where normals are slanted.
        std::uint32_t MinimalNbOfPoints = 10;
        Thermometer* Progress = nullptr;
    };
    struct Output {
        std::vector<Data::Feature::FPlane> Planes;  // two or three, each as large as its points reach
        std::vector<PointCloud> Clouds;             // these points
        GPointDouble Corner;                        // of two planes, the foot of the seed on their line
        std::optional<Multiline> Line;              // of two planes only
        std::uint64_t ClosestPointIndex = 0;        // of the cloud's point nearest to the corner
    };
    enum class ExitCode : std::uint32_t {
        Success = 0,
        EmptyCloud = 1,
        InvalidSeedPoint = 2,
        CornerNotFound = 3,  // also without normals
        NoVerticalPlane = 4,
        ExceptionRaised = 5,  // or a requested stop
    };
    static Container::Result<Output, ExitCode> Compute(const Input& iParam);
};

}  // namespace kyl::Algo::Extraction
