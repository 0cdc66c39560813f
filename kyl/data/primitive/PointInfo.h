// Names for one stored point of a cloud. A storage position counts all points of the subset's block, those that don't
// belong to the subset included.
#pragma once

#include <cstdint>

#include "kyl/Fwd.h"

namespace kyl::Data::Cloud {

class GCloudSubset;

// By address, as the octrees keep it. Without a point it stands for "none".
struct PointInfo {
    Math::Algebra::GPointSimple* Point = nullptr;  // in the frame of the subset
    const GCloudSubset* Subset = nullptr;
    std::uint32_t Index = 0;  // storage position
};

// By number.
struct GCloudPointRef {
    std::uint32_t Subset = 0;
    std::uint32_t Position = 0;  // storage position
};

}  // namespace kyl::Data::Cloud
