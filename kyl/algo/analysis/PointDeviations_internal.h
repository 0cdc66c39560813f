// What all inspections of a cloud share, whatever it is measured against: the walk over its points on all cores, and
// how the answers are stored with them.
#pragma once

#include <algorithm>
#include <functional>
#include <limits>
#include <optional>
#include <span>

#include "kyl/data/primitive/ColorValue.h"
#include "kyl/data/primitive/PointInfo.h"
#include "kyl/Fwd.h"
#include "kyl/math/GPointDouble.h"

namespace kyl::Algo::Analysis::Inspection_internal {

inline constexpr float NoValue = Data::Primitive::ColorValue::NoValue;

struct ValueRange {
    float Min = std::numeric_limits<float>::max();
    float Max = -std::numeric_limits<float>::max();

    void Add(float value) { Min = std::min(Min, value), Max = std::max(Max, value); }
    static ValueRange Join(const ValueRange& a, const ValueRange& b) {
        return {std::min(a.Min, b.Min), std::max(a.Max, b.Max)};
    }
    ValueRange OrZero() const { return Max < Min ? ValueRange{0.0f, 0.0f} : *this; }  // without any value
    void GiveTo(Data::Cloud::GCloud& cloud) const;
};

struct InspectedPoint {
    Data::Cloud::PointInfo Stored;
    std::size_t Index;  // the point index
    GPointDouble Position;

    GVector3 ScanningDirection() const;  // towards the scanner; null without one
    GVector3 Normal() const;             // the stored one, or null
};

// In world coordinates. By default, that of a point without a match.
struct Deviation {
    std::optional<double> Value = {};
    GPointDouble Foot{NoValue, NoValue, NoValue};
    GVector3 Direction = {};  // a unit normal of the reference, or null
};
using Measure = std::function<Deviation(const InspectedPoint&)>;  // called on several threads

// A measure that searches a tree runs twice as fast on neighbours as on points in no order.
enum class Order { AsStored, ByPlace };

// The range of the values. The cloud is only read.
ValueRange MeasurePoints(const Data::Cloud::GCloud& cloud, Order order, const Measure& measure,
                         General::Thermometer* progress);
// The values also become those of the cloud; feet and directions are stored as the GCompHelper::ProjMask says. Clouds
// that shared extra data with this one keep what they had.
ValueRange StoreDeviations(Data::Cloud::GCloud& cloud, int mask, Order order, const Measure& measure,
                           General::Thermometer* progress);

// Into the frame of the point's subset, as CloudProjPointExtraData and CloudProjDirExtraData have them.
void StoreTransformedProjPoint(const Data::Cloud::PointInfo& at, Math::Algebra::GPointSimple& slot,
                               const GPointDouble& point);
void StoreRotatedProjDir(const Data::Cloud::PointInfo& at, Math::Algebra::GPointSimple& slot,
                         const GVector3& direction);

// Gives the points of a cloud new places, by point index; without any, they stay.
void MovePoints(Data::Cloud::GCloud& cloud, std::span<const GPointDouble> places);

}  // namespace kyl::Algo::Analysis::Inspection_internal
