// One point with its colour and extra data, as file readers hand it to GCloud::AddPoint.
//
//     GCloudPointData data;
//     data.Point = &point;
//     data.AddExtraData<ExtraData::CloudTimestampExtraData>(time);
//     while (Read(point, time)) cloud.AddPoint(data, true);
//
// It borrows all values: the caller changes them from point to point.
#pragma once

#include <cstdint>
#include <memory>
#include <vector>

#include "kyl/Fwd.h"
#include "kyl/platform/Factory.h"

namespace kyl::Data::Primitive {
struct ColorValue;
}

namespace kyl::Data::Cloud {

class GCloudExtraDataContainer;

struct ExtraDataStruct {
    int Type = -1;  // type id
    const void* Value = nullptr;
    std::shared_ptr<GCloudExtraDataContainer> Container;  // where the last value went
};

class GCloudPointData {
public:
    const Math::Algebra::GPointDouble* Point = nullptr;  // in world coordinates
    const Primitive::ColorValue* Color = nullptr;
    bool HasColor = false;
    mutable int Subset = -1;  // that takes the points; -1: the next AddPoint chooses one
    mutable std::vector<ExtraDataStruct> ExtraData;

    // Registers a value of an extra data class. 1 when the type is there already, else 0. A colour type sets Color.
    template <class T>
    int AddExtraData(const typename T::Value& value) {
        return _CreateExtraData(General::GetFactoryTypeId<T>(), &value);
    }
    int _CreateExtraData(int typeId, const void* value);
    int CheckExtraDataPID(int typeId) const;  // 1 when the type is there, else 0
    void Clear();                             // Point and Color stay
};

}  // namespace kyl::Data::Cloud
