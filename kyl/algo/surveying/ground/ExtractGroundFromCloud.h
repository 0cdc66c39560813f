// The bare terrain under a scanned scene, as a mesh, and the points split into ground and what stands on it.
//
//     const auto [terrain, code] = ExtractGroundFromCloud::Compute(
//         {.Cloud = scan,
//          .Step = 2.0,  // twice the distance between points, as seen from above
//          .AngleRad = Unit::Radian{0.52},
//          .groundExtractionStrategy = ExtractGroundFromCloud::GroundExtractionStrategy::ExtendNoiseElimination,
//          .meshingStrategy = ExtractGroundFromCloud::MeshingStrategy::OriginalCloudMeshing,
//          .ComputeGroundCloud = true});
//
// With NoNoiseFilter the ground is the lowest surface that nowhere rises more steeply than the given slope: steeper
// ground, and all that lies above it, is lost. For real terrain take one of the others. They look for what is raised on
// all sides, by more than half that slope climbs from its edge to its middle, or by walls, and keep the banks and
// ridges that slopes lead up to. The 30 degrees of the example then suit most terrain. Less, such as 20, finds lower
// bushes and sheds in flat country; more, such as 45, keeps sharper rocks, but also low bushes.
//
// Time and memory grow with the number of points and that of the nodes. These fill the box of the cloud, also where it
// has no points, and take some 125 bytes each. So turn a long survey to run along x, and cut a bent one into pieces.
// The result doesn't depend on the number of threads.
#pragma once

#include <cstdint>

#include "kyl/data/cloud/PointCloud.h"
#include "kyl/data/surface/Mesh.h"
#include "kyl/Fwd.h"
#include "kyl/math/GVector3.h"
#include "kyl/platform/Result.h"
#include "kyl/platform/Small.h"

namespace kyl::Algo::Surveying {

struct ExtractGroundFromCloud {
    enum class GroundExtractionStrategy : std::uint32_t {
        NoNoiseFilter = 0,  // a stray point below the ground leaves a pit
        // Such points are excluded, the heights are averaged, and the ground is as thick as its noise. But
        // several of them close together may pass for a valley, and where one in a few hundred points lies well below
        // the ground, as echoes do, they pass for all of it: the ground is lost, with Success. Take them out first, as
        // examples/extract_ground.cpp does: a plain filter takes the sparse ground of a closed wood for strays.
        // The ground may be steeper than the slope: hillsides, terraces, plateaus behind walls.
        NoiseElimination = 1,
        ExtendNoiseElimination = 2,  // the same
    };
    enum class MeshingStrategy : std::uint32_t {
        // The vertices are the nodes of the grid. With NoNoiseFilter these lie above the ground, by up to the steepest
        // slope times their distance from the next point: too high for volumes. The outermost ones lie up to a step and
        // a half beyond the points, where no height is sure on a slope.
        GridMeshing = 0,
        OriginalCloudMeshing = 1,  // the points of the cloud that stand for the nodes
        // And that mesh is pulled onto the ground points, and refined where they bend: from one end on, up to a million
        // triangles. So cut larger surveys into pieces.
        RefineMesh = 2,
    };

    struct Input {
        const PointCloud& Cloud;  // only read
        double Step = 0.0;        // between the nodes of the grid; its sign doesn't count
        Unit::Radian AngleRad;    // the steepest slope, from 0 up to a right angle
        GroundExtractionStrategy groundExtractionStrategy = GroundExtractionStrategy::NoNoiseFilter;
        MeshingStrategy meshingStrategy = MeshingStrategy::GridMeshing;
        GVector3 VectorDirection = {0.0, 0.0, 1.0};  // upwards; of length 1, within 1e-9
        bool ComputeGridCloud = false;
        bool ComputeGroundCloud = false;
        bool ComputeNonGroundCloud = false;
        bool ComputeExcludedCloud = false;
        Thermometer* ProgressBar = nullptr;  // may be null
    };

    // Clouds that weren't asked for are empty, and all is after a failure. The last three divide the input.
    struct Output {
        Data::Surface::Mesh Mesh;
        PointCloud GridCloud;  // the nodes that lie on the ground
        PointCloud GroundCloud;
        PointCloud NonGroundCloud;
        PointCloud ExcludedCloud;  // the bottoms of pits, and the strays outside GCloud::GetRestrictedBBox
    };

    enum class ExitCode : std::uint32_t {
        Success = 0,
        EmptyCloud = 1,
        NoGroundGrid = 2,  // the step is 0, or asks for more than 2^28 nodes, or for more than the memory holds
        InvalidAngle = 3,
        InvalidDirection = 4,
        ExtractionFailed = 5,        // the ground gives no triangle, as at a right angle; or its refinement failed
        IncompatibleStrategies = 6,  // NoNoiseFilter with RefineMesh
        InternalError = 7,           // or a requested stop
    };

    static Container::Result<Output, ExitCode> Compute(const Input& iParam);
};

}  // namespace kyl::Algo::Surveying
