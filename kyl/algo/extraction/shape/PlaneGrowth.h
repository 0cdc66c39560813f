// The engine of ExtractPlaneFromCloud, for callers that have a first plane of their own: it grows the plane's points
// from seeds through the leaves of a cloud's octree.
//
//     ExtractPlaneFromCloud_Internal engine(*cloud.GetOctree(true), clone, plane);
//     engine.Extract(seeds, nullptr);  // the clone has the points, engine.CurrentPlane the plane
//
// The result is the same on any number of threads. The octree is the engine's alone meanwhile.
#pragma once

#include <vector>

#include "kyl/Fwd.h"
#include "kyl/math/GPointDouble.h"
#include "kyl/partition/VoxOcExplo3D.h"
#include "kyl/platform/table/TableBits.h"

namespace kyl::Data::Cloud {
class GCloudSubset;
}
namespace kyl::General {
class ThermProgress;
}
namespace kyl::Partition::Octree3D {
class VoxBaseMulti;
}

namespace kyl::Algo::Extraction {

namespace ExtractPlaneFromCloud_Internal_Helpers {

struct PlaneHelpers {
    GPointDouble Point;
    GVector3 Normal;  // of length 1; null when the points don't tell one
    double Tolerance = 0.0;
    double SquaredSeedDistance = 0.0;        // so near to a seed a point joins untested
    double SquaredConnectionDistance = 0.0;  // a point joins so near to one that has; 0: at any distance
    bool IsNormalFixed = false;
    bool IsPointFixed = false;
};

// Appends the leaves in which the seeds lie, each once. Seeds outside the octree or in empty cells have none.
void FindSeedVoxels(const Partition::Octree3D::VoxBaseMulti& octree, const std::vector<GPointDouble>& seeds,
                    std::vector<Partition::Octree3D::VoxOcExplo3D>& voxels);

}  // namespace ExtractPlaneFromCloud_Internal_Helpers

class ExtractPlaneFromCloud_Internal {
public:
    using PlaneHelpers = ExtractPlaneFromCloud_Internal_Helpers::PlaneHelpers;

    struct ExtractPlaneSubsetInfos {
        Data::Cloud::GCloudSubset* Subset;    // of the seed cloud
        Collection::QuickTableOfBit InPlane;  // by storage position
    };

    // Both are borrowed. The seed cloud is a clone of the octree's cloud, without an octree of its own; the points that
    // it has count as on the plane, but aren't fitted.
    ExtractPlaneFromCloud_Internal(const Partition::Octree3D::VoxBaseMulti& octree, GCloud& seedCloud,
                                   const PlaneHelpers& plane);

    // Adds the plane's points to the seed cloud. Each was within the tolerance when it joined, or lies in a seed's leaf
    // and is connected to that seed. The progress, which may be null, gets a step for each front.
    void Extract(const std::vector<GPointDouble>& seeds, General::ThermProgress* progress);
    void ApplyBitTableToCloud();  // the last step of that
    // By its stored normal, or else an estimated one, which is stored where there is room.
    bool IsPointNormalCompatible(const PointInfo& point) const;

    const Partition::Octree3D::VoxBaseMulti* Octree;
    double CosMaxAngle = 0.0;  // between the plane's normal and that of some point of each leaf; 0: any
    PlaneHelpers CurrentPlane;
    std::vector<ExtractPlaneSubsetInfos> SubsetInfos;  // by the index of the subset
};

}  // namespace kyl::Algo::Extraction
