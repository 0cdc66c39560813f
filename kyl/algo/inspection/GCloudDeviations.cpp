// How far each point lies from a shape becomes its value: a float, or an intensity beside its colour if it has one.
#include <algorithm>
#include <cmath>
#include <limits>

#include "kyl/algo/inspection/CompareCloud_internal.h"
#include "kyl/algo/inspection/GCompHelper.h"
#include "kyl/data/cloud/CloudRange.h"
#include "kyl/data/cloud/CloudValues_internal.h"
#include "kyl/data/cloud/component/ExtraData.h"
#include "kyl/data/cloud/GCloud.h"
#include "kyl/data/extradata/CloudExtraDataTypes.h"
#include "kyl/data/feature/FeatureQueries_internal.h"
#include "kyl/data/feature/GFeature.h"
#include "kyl/data/surface/Mesh.h"
#include "kyl/data/surface/MeshCore.h"
#include "kyl/foundation/TBBHelper.h"

namespace kyl::Data::Cloud {

using Primitive::ColorValue;
namespace TBBHelper = Multithread::TBBHelper;

namespace {

// Measures the points of a cloud in parallel and writes the results into the cloud itself, then
// sets the value range from the extremes found. Plane and feature deviations share one template,
// which picks the value type, stores the distances and returns their extremes; the two callers
// differ in the distance they pass in and in how they turn the extremes into a range. The
// comparison with a mesh stores nothing here, but hands the work on and returns a new cloud.
constexpr std::size_t Grain = 2048;  // the distance to a feature may take a while

// Starts inverted, so that the first value replaces both limits and an untouched chunk changes
// nothing in Join. With no points at all, the inverted pair is what the callers get.
struct Extremes {
    float Min = std::numeric_limits<float>::max();
    float Max = -std::numeric_limits<float>::max();

    // A NaN leaves both limits as they are: comparisons with it are false, and std::min and
    // std::max then return their first argument.
    void Add(float value) { Min = std::min(Min, value), Max = std::max(Max, value); }
    static Extremes Join(const Extremes& a, const Extremes& b) {
        return {std::min(a.Min, b.Min), std::max(a.Max, b.Max)};
    }
};

// Distance takes a point, on any thread.
template <class Distance>
Extremes StoreDistances(GCloud& cloud, const Distance& distance) {
    using Component::Coordinate;
    using Component::WriteExtraData;
    if (cloud.GetType() == GCloud::NoValue) SetValueType(cloud, GCloud::FloatValue);
    if (cloud.GetType() == GCloud::RgbColor) SetValueType(cloud, GCloud::Intensity);

    // Clouds that had no values take this branch, where one pass is enough. Coloured ones and
    // those with intensities already need the two passes below, so distance runs twice for each
    // point there.
    if (cloud.GetType() == GCloud::FloatValue) {
        const CloudRange points(cloud, Coordinate(), WriteExtraData<ExtraData::CloudInspectionExtraData>());
        const auto store = [&](const auto& chunk, Extremes extremes) {
            for (auto&& [point, value] : chunk) {
                // Narrowed before it is stored and added, so that the extremes are exactly those
                // of the stored floats.
                const auto d = float(distance(point));
                value.SetValueFloat(d);
                extremes.Add(d);
            }
            return extremes;
        };
        return TBBHelper::ParallelReduce(TBBHelper::MakeBlockedRange(points, Grain), Extremes(), store, Extremes::Join);
    }

    // Intensities are steps between the extremes, so these come first.
    const CloudRange points(cloud, Coordinate());
    const auto measure = [&](const auto& chunk, Extremes extremes) {
        for (const GPointDouble& point : chunk) extremes.Add(float(distance(point)));
        return extremes;
    };
    const Extremes extremes =
        TBBHelper::ParallelReduce(TBBHelper::MakeBlockedRange(points, Grain), Extremes(), measure, Extremes::Join);
    const CloudRange written(cloud, Coordinate(), WriteExtraData<ExtraData::CloudIntensityExtraData>());
    TBBHelper::ParallelForRange(TBBHelper::MakeBlockedRange(written, Grain), [&](const auto& chunk) {
        for (auto&& [point, value] : chunk) {
            // The same narrowing as in the first pass keeps each value within the extremes,
            // provided that distance gives the same result again.
            value.SetCompressedValue(float(distance(point)), extremes.Min, extremes.Max);
        }
    });
    return extremes;
}

}  // namespace

void GCloud::ComputePlaneDeviations(const GPointDouble& point, const GVector3& normal) {
    // Positive on the side to which the normal points. The normal isn't scaled here, so it must
    // have length 1: with (0, 0, 2), a point 3 above the plane would get 6.
    const Extremes extremes = StoreDistances(*this, [&](const GPointDouble& p) { return Dot(p - point, normal); });
    SetValMin(extremes.Min);
    SetValMax(extremes.Max);
    AutoCompact();
}

void GCloud::ComputeDeviationsToFeature(const Feature::GFeature& feature) {
    const Extremes extremes = StoreDistances(*this, [&](const GPointDouble& p) { return DistanceFrom(feature, p); });
    // A little wider, so that rounding leaves no value outside.
    const auto& [min, max] = extremes;
    // From -2 to 3, the span gives 5e-5 and the size only 3e-6, so the range becomes -2.00005 to
    // 3.00005. Where all values are 100, the span gives 0 and the size 1e-4. An empty cloud is
    // left out, as its inverted extremes would overflow in the subtraction.
    const float margin =
        GetNumber() == 0 ? 0.0f : std::max(1e-6f * std::max(std::abs(min), std::abs(max)), 1e-5f * (max - min));
    SetValMin(min - margin);
    SetValMax(max + margin);
    AutoCompact();
}

GCloud* GCloud::CompareInspectWithMesh(const Surface::Mesh& mesh, double maxDistance, int options,
                                       Thermometer* progress, GCloud* firstCloud, GCloud* secondCloud,
                                       int inspectionFlags, GVector3* direction, double lastValue) {
    std::unique_ptr<GComp> result = CompareCloud(CoreOf(mesh), *this,
                                                 {.MaximumDistance = maxDistance,
                                                  .Mask = options,
                                                  .Mode = GCompHelper::CompareMode_OnCompared,
                                                  .Progress = progress,
                                                  .Feet = firstCloud,
                                                  .Deviations = secondCloud,
                                                  .SharpEdges = inspectionFlags,
                                                  .Direction = direction,
                                                  .LeastCosine = lastValue});
    auto* const cloud = dynamic_cast<GCloud*>(result.get());
    // Ownership passes to the caller only once the cast has succeeded; a result of another kind is
    // deleted with the pointer, and the caller gets null.
    if (cloud) (void)result.release();
    return cloud;
}

}  // namespace kyl::Data::Cloud
