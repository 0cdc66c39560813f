// Where a walk over a cloud stands: what the policies of extra data need to express a value in world coordinates.
#pragma once

#include "kyl/Fwd.h"

namespace kyl::Data::Cloud {

class GCloudSubset;

struct CloudCursorInfo {
    const GCloud* Cloud = nullptr;
    const GCloudSubset* Subset = nullptr;  // null at the end of the walk

    const Math::Algebra::Matrix3x4& GetMatrix() const;         // of the subset, from local to world
    const Math::Algebra::Matrix3x4& GetInverseMatrix() const;  // from world to local
};

}  // namespace kyl::Data::Cloud
