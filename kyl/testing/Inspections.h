// GCompHelper::CompareInspect with named arguments, and what its results hold.
//
//     const auto inspected = Inspection{.Offset = 0.5}.Cloud(mesh, cloud);
//     EXPECT_TRUE(AreNear(ValuesOf(*inspected), {0.5, None}));
#pragma once

#include <gtest/gtest.h>

#include <memory>
#include <vector>

#include "kyl/algo/inspection/GCompHelper.h"
#include "kyl/data/cloud/component/ExtraData.h"
#include "kyl/data/extradata/CloudExtraDataTypes.h"
#include "kyl/data/surface/GPolyhedron.h"
#include "kyl/Fwd.h"
#include "kyl/testing/Clouds.h"

namespace kyl::Testing::Inspections {

using enum Data::GCompHelper::ProjMask;
using enum Data::GCompHelper::CompareMode;

using Values = std::vector<double>;
constexpr double None = Data::Primitive::ColorValue::NoValue;

// Designated initializers have to name the members in the order of their declaration.
struct Inspection {
    double Offset = 0.0, DistMax = 0.0;
    int Mask = 0;
    GVector3 Direction = {};
    // Below every cosine, as those end at -1.
    double MinCosine = -2.0;
    PointCloud *Feet = nullptr, *Shifted = nullptr;
    General::Thermometer* Progress = nullptr;
    int SharpEdges = 0;

    template <class T = Data::GComp>
    std::unique_ptr<T> Run(const Data::GComp& reference, const Data::GComp& compared, int mode) const {
        // The unique_ptr takes over the result. It is null if there is none or if it isn't a T, so
        // T has to suit the mode. A Direction that isn't valid is handed over as null.
        return std::unique_ptr<T>(dynamic_cast<T*>(Data::GCompHelper::CompareInspect(
            const_cast<Data::GComp*>(&reference), &compared, Offset, DistMax, Mask, mode, Progress, nullptr, Feet,
            Shifted, SharpEdges, Direction.IsValid() ? &Direction : nullptr, MinCosine)));
    }
    std::unique_ptr<GCloud> Cloud(const Data::GComp& reference, const PointCloud& compared) const {
        return Run<GCloud>(reference, compared.Convert(), CompareMode_OnCompared);
    }
};

inline Values ValuesOf(const GCloud& cloud) {
    Values values;
    // Values are read against the cloud's own minimum and maximum, and keep the order of the
    // range, by which AreNear pairs them.
    for (const auto& value : Data::Cloud::CloudRange(cloud, Data::Cloud::Component::ReadUntypedColor()))
        values.push_back(value.GetValue(cloud.GetValMin(), cloud.GetValMax()));
    return values;
}
inline Values ValuesOf(const GPolyhedron& mesh) {
    Values values;
    for (const auto* const vertex : mesh.Vertices) values.push_back(vertex->Colour.GetValueFloat());
    return values;
}

// The feet or the directions, in world coordinates.
template <class T>
Clouds::Points Stored(const GCloud& cloud) {
    Clouds::Points found;
    const Data::Cloud::CloudRange range(cloud, Data::Cloud::Component::ReadExtraData<T>());
    for (auto stored = range.begin(); stored != range.end(); ++stored) {
        const auto& frame = stored.GetCursor().GetMatrix();
        const bool isPlace = std::is_same_v<T, Data::ExtraData::CloudProjPointExtraData>;
        // A place takes the whole matrix, a direction only the linear part: under a frame shifted
        // by (5, 0, 0) the foot (1, 0, 0) becomes (6, 0, 0), while the direction (1, 0, 0) stays.
        found.push_back(isPlace ? frame * GPointDouble(*stored) : frame.Linear() * GPointDouble(*stored));
    }
    return found;
}

inline testing::AssertionResult AreNear(const Values& found, const Values& expected, double tolerance = 1e-5) {
    if (found.size() != expected.size()) return testing::AssertionFailure() << found.size() << " values";
    for (std::size_t i = 0; i < found.size(); ++i) {
        // Both tests are negated comparisons, so a NaN fails either way. Where None is expected, a
        // value just below it passes, which leaves room for rounding; the tolerance doesn't apply
        // there.
        if (expected[i] == None ? !(found[i] > 0.99 * None) : !(std::abs(found[i] - expected[i]) <= tolerance))
            return testing::AssertionFailure() << "value " << i << " is " << found[i] << ", not " << expected[i];
    }
    return testing::AssertionSuccess();
}

// Flattens the points to coordinates, so the tolerance holds for each of these and not for the
// distance, and "value 7" in a message is the y of the point with index 2.
inline testing::AssertionResult AreAt(const Clouds::Points& found, const Clouds::Points& expected) {
    const auto numbersOf = [](const Clouds::Points& points) {
        Values numbers;
        for (const GPointDouble& p : points) numbers.insert(numbers.end(), {p.x, p.y, p.z});
        return numbers;
    };
    return AreNear(numbersOf(found), numbersOf(expected));
}

}  // namespace kyl::Testing::Inspections
