// The plane on which a few picked points of a cloud lie, with its points: those within a tolerance of it that are
// connected to the seeds. A separate panel in the same plane stays out.
//
//     const auto [wall, code] = ExtractPlaneFromCloud::Compute(
//         {.Cloud = room, .SeedPoints = {picked}, .ExtractionTolerance = 0.004, .FillCloseCloud = true});
//
// A seed at the edge of a face may give the plane of the face beside it, or with a wide tolerance one between the two.
// On a plate that was scanned from both sides, and is thinner than some six spacings, it may give any plane through
// both: pass the points of one side. In a scan of up to some 100 lines that lie over four times as far apart as their
// points, a seed may give a plane through a single line: pass seeds on two lines.
// Gaps stop it that are wider than the reach in SeedNeighbourhood.h, or that leave a cell of the octree empty.
// The octree is built if it is missing. No point is copied. The growth marks leaves of the octree, and may fill in
// normals that are null: no two extractions may run on one cloud together.
#pragma once

#include <cstdint>
#include <optional>
#include <vector>

#include "kyl/data/cloud/PointCloud.h"
#include "kyl/data/feature/fitted/FPlane.h"
#include "kyl/Fwd.h"
#include "kyl/platform/Result.h"
#include "kyl/platform/Small.h"

namespace kyl::Algo::Extraction {

struct ExtractPlaneFromCloud {
    struct Input {
        const PointCloud& Cloud;
        const std::vector<GPointDouble>& SeedPoints;  // best points of the cloud: one in an empty cell doesn't grow
        double ExtractionTolerance = 0.0;             // to both sides of the plane; 0: the absolute accuracy
        bool FillCloseCloud = false;
        bool FillFarCloud = false;
        std::optional<GPointDouble> ForcedPoint = {};  // that the plane passes through
        std::optional<GVector3> ForcedNormal = {};     // of any length
        // The plane only enters cells where the normal of some point is so near to its own, or to the opposite. Normals
        // that aren't stored are estimated.
        std::optional<Unit::Radian> MaxAngleWithPointNormal = {};
        bool StoreDistancesInCloseCloud = false;  // signed, as its values
        Thermometer* ProgressBar = nullptr;
        bool UseOldVersion = false;  // GCloud::ExtractPlane does the work; its exceptions aren't caught here
    };
    struct Output {
        double MaxDistance = 0.0;  // the largest signed one; of the old version the largest absolute one
        double RmsDistance = 0.0;
        PointCloud CloseCloud;        // the points of the plane; a clone of the cloud that doesn't compact itself
        PointCloud FarCloud;          // all others
        Data::Feature::FPlane Plane;  // without size; it faces the scanner, if all points know where that was
    };
    enum class ExitCode : std::uint32_t {
        Success = 0,
        NotEnoughPoints = 1,   // fewer than three
        PlaneNotFound = 2,     // no seed, no plane around the seeds, or no point within the tolerance
        ExtractionFailed = 3,  // an exception or a requested stop; any failure of the old version
    };
    static Container::Result<Output, ExitCode> Compute(const Input& iParam);
};

}  // namespace kyl::Algo::Extraction
