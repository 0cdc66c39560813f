// The policies of the library's own cloud data. Only the registry includes this.
#pragma once

#include <algorithm>
#include <cmath>
#include <memory>
#include <type_traits>
#include <utility>

#include "kyl/data/extradata/CloudCursorInfo.h"
#include "kyl/data/extradata/CloudExtraDataPolicy.h"
#include "kyl/data/extradata/CloudExtraDataTypes.h"
#include "kyl/Fwd.h"
#include "kyl/math/Matrix3x4.h"
#include "kyl/math/Tolerances.h"
#include "kyl/platform/Small.h"

namespace kyl::Data::ExtraData::Details {

using Cloud::CloudCursorInfo;
using ToIndex = NamedType<unsigned, ExtraDataToIndex>;
using ToColor = NamedType<unsigned, ExtraDataToColor>;

// ---- All but the conversions ----

// The value as the matrix moves it. Most types stay as they are.
template <class T>
constexpr bool IsMoved = std::is_same_v<T, CloudProjPointExtraData> || std::is_same_v<T, CloudNormalExtraData> ||
                         std::is_same_v<T, CloudProjDirExtraData> || std::is_same_v<T, CloudScanDirExtraData>;
template <class T>
typename T::Value Moved(typename T::Value value, [[maybe_unused]] const Matrix3x4& matrix) {
    if constexpr (std::is_same_v<T, CloudProjPointExtraData>) {
        value *= matrix;
    } else if constexpr (std::is_same_v<T, CloudScanDirExtraData>) {
        value = matrix * value;
    } else if constexpr (IsMoved<T>) {
        value *= matrix.Linear();
    }
    return value;
}

template <class T>
struct CloudValue {
    using Value = typename T::Value;
    static Value& At(void* value) { return *static_cast<Value*>(value); }
    static const Value& At(const void* value) { return *static_cast<const Value*>(value); }

    static void* Build(void* place, const void*) { return new (place) Value(); }
    static void* Copy(void* place, const void* value) { return new (place) Value(At(value)); }
    static void* Assign(void* place, const void* value) { return &(At(place) = At(value)); }
    static void* Destroy(void* place, const void*) { return std::destroy_at(&At(place)), place; }
    static void Transform(void* value, const Matrix3x4& matrix) { At(value) = Moved<T>(At(value), matrix); }
    static bool IsEqual(const void* a, const void* b) {
        if constexpr (std::is_same_v<Value, CompressedVector32Bits>) {
            return At(a).GetWord() == At(b).GetWord();
        } else {
            return At(a) == At(b);
        }
    }

    static constexpr bool IsExtended = std::is_same_v<T, CloudClassificationExtraData> ||
                                       std::is_same_v<T, CloudMaxProbabilityExtraData> ||
                                       std::is_same_v<T, CloudMultiReturnValuesExtraData>;
    static constexpr CloudValueType Type{
        .GetLabel = T::GetStaticType,
        .Size = sizeof(Value),
        .IsExtended = IsExtended,
        .IsObject = !std::is_trivially_copyable_v<Value>,
        .Build = Build,
        .Copy = Copy,
        .Assign = Assign,
        .Destroy = Destroy,
        .Transform = Transform,
        .IsEqual = IsEqual,
    };
};

template <class T, class V>
class ICloudExtraDataPolicyBase : public ICloudExtraDataConversionPolicy<V>, protected CloudValue<T> {
public:
    ICloudExtraDataPolicyBase() : ICloudExtraDataConversionPolicy<V>(CloudValue<T>::Type) {}
};

// ---- Conversions ----

// To the stored type itself, to a number of another width, or to an index.
template <class T, class V>
class CloudExtraDataPolicy final : public ICloudExtraDataPolicyBase<T, V> {
    using Base = ICloudExtraDataPolicyBase<T, V>;
    using Base::At;
    using typename Base::Value;

public:
    V GetValue(const void* stored, [[maybe_unused]] const CloudCursorInfo& cursor) const override {
        if constexpr (IsMoved<T>) {
            return Moved<T>(At(stored), cursor.GetMatrix());
        } else if constexpr (std::is_same_v<V, ToIndex>) {
            return {unsigned(At(stored))};
        } else {
            return V(At(stored));
        }
    }
    void SetValue(void* stored, const V& value, [[maybe_unused]] const CloudCursorInfo& cursor) const override {
        if constexpr (IsMoved<T>) {
            At(stored) = Moved<T>(value, cursor.GetInverseMatrix());
        } else if constexpr (std::is_same_v<V, ToIndex>) {
            At(stored) = Value(value.Value);
        } else {
            At(stored) = Value(value);
        }
    }
};

class P3DVQualityExtraDataConversionPolicy final : public ICloudExtraDataPolicyBase<CloudP3DVQualityExtraData, double> {
public:
    double GetValue(const void* stored, const CloudCursorInfo&) const override { return At(stored).Sigma; }
    void SetValue(void* stored, const double& value, const CloudCursorInfo&) const override {
        At(stored).Sigma = value;
    }
};

// Reads the class of the structure. What is written counts from 0 for a line: 0, 1 and 2 come back as 1, 2 and 3.
class CloudLocalStructureExtraDataConversionPolicy final
    : public ICloudExtraDataPolicyBase<CloudLocalStructureExtraData, double> {
public:
    double GetValue(const void* stored, const CloudCursorInfo&) const override { return double(At(stored).Structure); }
    void SetValue(void* stored, const double& value, const CloudCursorInfo&) const override {
        At(stored).Structure = LocalStructure::Class::Undetermined;
        if (!std::isfinite(value)) return;
        for (const int k : {0, 1, 2}) {
            const double tolerance = std::max({1.0, double(k), std::abs(value)}) * Math::Utility::EPSIL_DBLE;
            if (std::abs(value - k) <= tolerance) At(stored).Structure = LocalStructure::Class(k + 1);
        }
    }
};

// 1: the only return of its pulse, 2: the first of several, 3: one between, 4: the last; 0: not known. Can't be
// written.
class CloudMultiReturnValuesExtraDataConversionPolicy final
    : public ICloudExtraDataPolicyBase<CloudMultiReturnValuesExtraData, ToIndex> {
public:
    ToIndex GetValue(const void* stored, const CloudCursorInfo&) const override {
        if (!stored) return {0};
        const auto [rank, count] = At(stored);
        if (count <= 1) return {count};
        if (rank == 0 || rank > count) return {0};
        return {rank == 1 ? 2u : rank < count ? 3u : 4u};
    }
    void SetValue(void*, const ToIndex&, const CloudCursorInfo&) const override {}
};

// Shows normals as colours: each coordinate from -1 to 1 as a byte. The blue byte of a colour that is written counts
// for nothing: z is always -1 before the vector is brought to length 1.
class CloudNormalExtraDataConversionPolicy final : public ICloudExtraDataPolicyBase<CloudNormalExtraData, ToColor> {
public:
    ToColor GetValue(const void* stored, const CloudCursorInfo& cursor) const override {
        GVector3 normal;
        At(stored).VectorGet(normal);
        normal = cursor.GetMatrix() * normal;
        const auto byte = [](double x) { return unsigned(std::fmin(std::fmax((x * 0.5 + 0.5) * 255.0, 0.0), 255.0)); };
        return {byte(normal.x) | byte(normal.y) << 8 | byte(normal.z) << 16};
    }
    void SetValue(void* stored, const ToColor& color, const CloudCursorInfo& cursor) const override {
        const GVector3 normal((color.Value & 255u) / 127.5 - 1.0, (color.Value >> 8 & 255u) / 127.5 - 1.0, -1.0);
        At(stored).VectorSet(cursor.GetInverseMatrix() * normal.Normalized());
    }
};

}  // namespace kyl::Data::ExtraData::Details
