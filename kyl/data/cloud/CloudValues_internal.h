// CloudCore::SetType as the library itself calls it: what isn't usual stands by name.
//
//     SetValueType(cloud, GCloud::FloatValue);
//     SetValueType(cloud, GCloud::Intensity, {.Min = low, .Max = high});
#pragma once

#include "kyl/data/cloud/CloudCore.h"

namespace kyl::Data::Cloud {

struct ValueChange {
    float Min = 0.0f, Max = 0.0f;                  // without a range, that of the values
    const CloudCore::ColorValue* Value = nullptr;  // for all points; null converts those that they have
    bool OnlyType = false;                         // leaves the stored words as they are
};

inline void SetValueType(CloudCore& cloud, int type, const ValueChange& change = {}) {
    cloud.SetType(type, change.Min, change.Max, change.Value, !change.OnlyType);
}

}  // namespace kyl::Data::Cloud
