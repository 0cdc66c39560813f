// Reads the intensities of a cloud: its values, for a type id of -1, or any extra data that can be read as float.
#pragma once

#include "kyl/data/cloud/CloudRange.h"
#include "kyl/data/cloud/component/ExtraData.h"
#include "kyl/data/cloud/GCloud.h"

namespace kyl::Algo::Surveying {

// Calls action(point, value) for all points, in order.
template <class Action>
void ForEachValue(const GCloud& cloud, int typeId, const Action& action) {
    using Data::Cloud::CloudRange;
    namespace Component = Data::Cloud::Component;
    if (typeId != -1) {
        for (auto&& [point, value] :
             CloudRange(cloud, Component::Coordinate(), Component::ReadExtraDataPID<float>{typeId})) {
            action(point, value);
        }
    } else if (cloud.GetType() != GCloud::NoValue) {
        const float min = cloud.GetValMin(), max = cloud.GetValMax();
        for (auto&& [point, value] : CloudRange(cloud, Component::Coordinate(), Component::ReadUntypedColor())) {
            action(point, value.GetValue(min, max));
        }
    }
}

}  // namespace kyl::Algo::Surveying
