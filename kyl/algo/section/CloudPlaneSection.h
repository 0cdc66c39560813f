// Cuts a cloud by parallel, equally spaced planes: the points near each plane are projected onto it, and joined into
// polylines. These come plane after plane.
//
// The way of a polyline is found from one point for each leaf of the cloud's octree that has three or more near the
// plane. With noise reduction, a slab too thin for that leaves gaps; without it, leaves with fewer fill them, unless
// they lie alone. Where a face lies in the plane or nearly so, as a floor may, its points fill an area: of that the
// outline is given, with its holes, and the points within are left out.
#pragma once

#include <cstdint>
#include <vector>

#include "kyl/data/line/Multiline.h"
#include "kyl/platform/Result.h"

namespace kyl::Algo::Section {

struct CloudPlaneSection {
    static constexpr std::uint32_t AllPlanes = 0;  // within the cloud, also those before the first

    struct Input {
        PointCloud& Cloud;       // gets its octree, and keeps it
        const GVector3& Normal;  // of any length; the planes follow one another along it
        const GPointDouble& PointOnTheFirstPlane;
        std::uint32_t NumberOfParallelPlanes = AllPlanes;
        double DistanceBetweenPlanes = 0.0;          // not read for a single plane
        std::uint32_t MinPointsInExtractedLine = 0;  // counted in leaves; shorter polylines are dropped
        double PlaneThickness = 0.0;                 // points count up to this distance, on each side
        // Longer gaps part polylines, and one whose ends are nearer is closed; 0: nothing is parted.
        double ChainingDistance = 0.0;
        bool EnableNoiseReduction = false;  // polylines run through the points of the leaves alone, and not through all
        Thermometer* Thermo = nullptr;
    };
    struct Output {
        std::vector<Multiline> Multilines;
    };
    enum class ExitCode : std::uint32_t {
        Success = 0,
        EmptyCloud = 1,
        InvalidNormal = 2,
        InvalidDistance = 3,          // 0 or less
        InvalidThickness = 4,         // 0 or less
        InvalidChainingDistance = 5,  // below 0
        NoSection = 6,                // two or more planes were asked for, and all lie on one side of the cloud
        NoLine = 7,
        UnexpectedError = 8,  // or a requested stop
    };
    static Container::Result<Output, ExitCode> Compute(const Input& iParam);
};

}  // namespace kyl::Algo::Section
