// Clouds whose points have exact normals.
#pragma once

#include <functional>

#include "kyl/data/cloud/component/ExtraData.h"
#include "kyl/testing/Clouds.h"

namespace kyl::Testing::Clouds {

// The normals may have any length; null ones stay null.
inline PointCloud WithNormals(PointCloud cloud, const std::function<GVector3(const GPointDouble&)>& normalAt) {
    namespace Component = Data::Cloud::Component;
    for (auto [p, normal] : Data::Cloud::CloudRange(cloud, Component::Coordinate(), Component::WriteNormal))
        normal = p.IsValid() ? normalAt(p).Normalized() : GVector3();
    return cloud;
}

}  // namespace kyl::Testing::Clouds
