// The dark and the bright part of a survey target, by the intensities of its points.
//
// Intensities come from the values of the cloud, for a type id of -1, or from any extra data that can be read as float.
#pragma once

#include "kyl/Fwd.h"

namespace kyl::Algo::Surveying {

// The value halfway between the mean of the darker points and that of the brighter ones. Without a difference, the
// greatest value; the lowest float when some points lack the extra data.
float FindThreshold(const Data::Cloud::GCloud& cloud, int typeId);

// Adds the places of the points to those that the outputs hold. A value at the threshold is a high one. Points without
// a value go nowhere.
void SeparateTargetByIntensity(const Data::Cloud::GCloud& cloud, Data::Cloud::GCloud& high, Data::Cloud::GCloud& low,
                               float threshold, int typeId);

}  // namespace kyl::Algo::Surveying
