// Cleans a noisy cloud with small polynomial surfaces, which follow its bends. They are fitted around centres spread
// over the cloud, and the points around a centre go onto its surface.
//
//     ImproveCloud::InOut inOut{cloud};
//     const auto code = ImproveCloud::Compute({3.0 * spacing, Unit::Radian{0.5}}, inOut);
//
// The two sides of a thin wall stay apart as long as noise leaves a gap of a third of the radius between them.
//
// Isolated points are removed: those without another point of a like normal within 2.5 radii. If that is all of them,
// as with a radius far below their spacing, the call fails and none is. Afterwards the cloud has new normals and a
// space tree. Centres are picked in the order of the points, so another order gives a slightly different result.
//
// Where no scanner is known, normals keep the sides that they have. If these differ at random from point to point,
// delete the normals first: else more points count as isolated, and thinning keeps more.
#pragma once

#include <cstdint>

#include "kyl/Fwd.h"
#include "kyl/platform/File.h"
#include "kyl/platform/Result.h"
#include "kyl/platform/Small.h"

namespace kyl::Algo::Polish {

struct ImproveCloud {
    struct Input {
        // About how far centres lie apart. A surface is fitted over 2.5 times as much, and finer detail than that is
        // lost.
        double RadiusDisplacement = 0.0;
        Unit::Radian CompatibilityAngle = {};  // the largest between the normals of a centre and its neighbour; not 0
        bool StoreStats = false;               // how far each point moved, as CloudImprovementStatsExtraData
        Thermometer* ProgressBar = nullptr;
    };
    struct InOut {
        PointCloud& Cloud;
    };
    enum class ExitCode : std::uint8_t {
        Success = 0,
        EmptyCloud = 1,
        // Nothing to do, a radius that isn't positive and finite, or an angle that is 0 or no number. Also when no
        // point would be left: then the cloud has got its normals, and is otherwise as it came.
        InvalidParameters = 2,
        Failed = 3,  // no normals, no export, an exception or a stop. What has changed in the cloud stays
    };
    static ExitCode Compute(const Input& iParam, InOut& ioParam);
};

namespace Details {

// The same with all its settings and statistics. It can also thin a cloud to its centres, which then lie closer
// together where the surface bends.
struct ImproveCloud_details {
    // The dispersion of normals is the mean of (1 - cosine) / 2 against that of the centre: from 0 to 1.
    struct Fit {
        enum : std::uint8_t {
            Degree3 = 0,
            Degree5 = 1,
            Degree7 = 2,
            ByDispersion = 3,        // a plane, or the lowest degree whose limit the dispersion is below
            ShrunkPlaneOrCubic = 4,  // in a radius that is shrunk until the dispersion is low
            ShrunkByDispersion = 5,  // likewise. With any higher mode all fits fail
        };
    };
    struct Input {
        double RadiusDisplacement = 0.0;
        Unit::Radian CompatibilityAngle = {};
        bool MovePoints = true;
        bool ReducePoints = false;
        double ReductionRadius = 0.0;  // how far the kept points lie apart where the cloud is flat
        // From 0 to 1. The higher, the more points the thinning keeps on bends.
        double CoverageWeightThreshold = 0.0;
        bool StoreStats = false;  // only with MovePoints
        std::uint8_t FitMode = Fit::Degree3;
        // Modes 4 and 5 halve the squared radius of the fit while it is above this part of the squared search radius...
        double MinFitRadiusRatio4 = 0.1;
        double MinFitRadiusRatio5 = 0.3;
        double PlaneDispersionLimit = 0.001;
        double Degree3DispersionLimit = 0.05;
        double Degree5DispersionLimit = 0.1;
        // ...and the dispersion is above this.
        double HalvingDispersionLimit4 = 0.005;
        double HalvingDispersionLimit5 = 0.01;
        Thermometer* ProgressBar = nullptr;
        // Unless empty: a NumPy file of the cloud as it came, with whether each point was given a target, and the
        // weighted sum of its targets. See IO::Cloud::NPY.
        IO::FilePath ExportPath = {};
    };
    struct InOut {
        PointCloud& Cloud;
    };
    struct Output {                  // all 0 after a failure
        std::uint64_t FitCount = 0;  // the sum of the next five
        std::uint64_t PlaneCount = 0, Degree3Count = 0, Degree5Count = 0, Degree7Count = 0, FailedFitCount = 0;
        std::int64_t TotalTime = 0;  // in milliseconds, as are those of the stages
        std::int64_t NormalTime = 0, NeighbourhoodTime = 0, ApplyTime = 0, FinalNormalTime = 0;
    };
    static Container::Result<Output, ImproveCloud::ExitCode> Compute(const Input& iParam, InOut& ioParam);
};

}  // namespace Details
}  // namespace kyl::Algo::Polish
