// The cylinder on which a few picked points of a cloud lie, with its points: those within a tolerance of its wall that
// are connected to the seeds.
//
//     const auto [pipe, code] =
//         ExtractCylinderFromCloud::Compute({.Cloud = plant, .SeedPoints = picked, .Tolerance = 0.004});
//
// The first fit has only about 100 points (SeedNeighbourhood.h), so in a noisy scan give three seeds around the
// cylinder. If its wall is thinner than some three spacings, and was scanned inside and outside, pass the points of one
// side: else the other one may be found, or none. Gaps stop it that are wider than the reach told there. The octree is
// built if it is missing.
//
// Pick away from edges, and take a tolerance of three times the noise or more. A standard deviation near half the
// tolerance is a warning: the wall may then just cut through another surface. So is a result of only a dozen points.
#pragma once

#include <cstdint>
#include <optional>
#include <vector>

#include "kyl/data/cloud/PointCloud.h"
#include "kyl/data/feature/fitted/FCylinder.h"
#include "kyl/data/line/Multiline.h"
#include "kyl/Fwd.h"
#include "kyl/platform/Result.h"

namespace kyl::Algo::Extraction {

struct ExtractCylinderFromCloud {
    // A value that is given but not fixed holds while the cylinder grows around the seeds, and is then fitted too.
    struct Input {
        const PointCloud& Cloud;
        const std::vector<GPointDouble>& SeedPoints;
        double Tolerance = 0.0;  // to both sides of the wall; 0: the absolute accuracy
        bool WithExtractedCloud = false;
        bool WithRemainingCloud = false;
        std::optional<double> Radius = {};
        bool IsRadiusFixed = false;
        std::optional<GPointDouble> PointOnAxis = {};
        bool IsPointFixed = false;
        std::optional<GVector3> AxisDirection = {};  // of any length
        bool IsAxisFixed = false;
        Thermometer* Thermo = nullptr;
        bool WithCylinderMultiline = false;
    };
    struct Output {
        double DistWorstPoint = 0.0;
        double StandardDeviation = 0.0;     // the root of the mean square
        PointCloud ExtractedCloud;          // with the signed deviations as values
        PointCloud RemainingCloud;          // all other points
        Data::Feature::FCylinder Cylinder;  // as long as its points reach
        Multiline CylinderMultiline;        // a drawing: both rims and the axis
    };
    enum class ExitCode : std::uint32_t {
        Success = 0,
        InvalidParameter = 1,  // a negative tolerance, a radius that isn't above 0, or a null direction
        ExtractionFailed = 2,  // too few points, or they tell no cylinder, as flat ones don't; an exception or a stop
    };
    static Container::Result<Output, ExitCode> Compute(const Input& iParam);
};

}  // namespace kyl::Algo::Extraction

namespace kyl::Data::Cloud {

// The same by arguments. iForce is a sum of GCloud::CylinderFit, and says what the centres and the radius hold; they
// get the ends of the axis and the radius. All pointers may be null. False after a failure: then nothing is written.
bool ExtractCylinder(const PointCloud& cloud, double iTolerance, const std::vector<GPointDouble>& iSeedPoints,
                     unsigned iForce, GPointDouble& ioCenter1, GPointDouble& ioCenter2, double& ioRadius,
                     double& oDistWorstPoint, double& oStandardDeviation, GCloud* ioExtractedCloud,
                     GMultiLine* ioCylMulti, Thermometer* iTheThermo, GCloud* ioCloudWithoutExtractedPts);

}  // namespace kyl::Data::Cloud
