// Fills the octree of a cloud with all its points at once.
#pragma once

#include "kyl/Fwd.h"

namespace kyl::Partition::Octree3D {

class VoxBaseMulti;

class CreateOptimStruct {
public:
    struct Result {
        enum : int { Done = 0, Stopped = 1, Failed = 2 };
    };
    // The octree was made for the cloud's box (VoxBaseMulti::Init). Its tree becomes the one that inserting the points
    // one after the other would give, whatever the number of threads; each leaf lists them in the order of the cloud.
    // Whatever it held before is deleted. Afterwards the octree is a growing one.
    // "stop" and the thermometer may be null; another thread sets *stop to something else than 0 to end the work.
    // Unless the Result is Done, the octree is as it was. A cloud without points changes nothing. A lack of memory is
    // an exception.
    static int FillCloudOctree(VoxBaseMulti& octree, const Data::Cloud::GCloud& cloud, const short* stop,
                               General::Thermometer* thermometer);
};

}  // namespace kyl::Partition::Octree3D
