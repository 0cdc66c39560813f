// A feature knows its distance from any point, so nothing is searched.
#include "kyl/algo/inspection/CompareInspect.h"

#include <cmath>
#include <memory>
#include <vector>

#include "kyl/algo/analysis/CompareInspectStruct.h"
#include "kyl/algo/analysis/PointDeviations_internal.h"
#include "kyl/algo/inspection/GCompHelper.h"
#include "kyl/algo/inspection/GCompHelper_internal.h"
#include "kyl/data/cloud/CloudRange.h"
#include "kyl/data/cloud/CloudValues_internal.h"
#include "kyl/data/cloud/component/ExtraData.h"
#include "kyl/data/cloud/GCloud.h"
#include "kyl/data/feature/FeatureQueries_internal.h"
#include "kyl/data/feature/GFeature.h"
#include "kyl/data/primitive/GBBox.h"
#include "kyl/data/surface/GPolyhedron.h"
#include "kyl/platform/Exception.h"
#include "kyl/selection/GCompSel.h"

namespace kyl::Algo::Inspection {

using namespace Analysis::Inspection_internal;
using Data::GCompHelper;
using Data::Cloud::CloudRange;
using Data::Feature::GFeature;
namespace Component = Data::Cloud::Component;

namespace {

// With about five points of the cloud to a vertex, and not finer than a hundredth of the cloud.
Data::Surface::Mesh MeshToCarryValues(const GFeature& feature, const PointCloud& cloud) {
    const Data::Primitive::GBBox box = cloud.ComputeBoundingBox();
    // The longest side is cut into a fifth as many steps as there are points, held between 5 and
    // 100: 50 points give 10 steps, and 5000 give 100 rather than 1000. If all points coincide,
    // the step is 0 and nothing is drawn with it.
    double step = box.GetMaxDimension() / std::clamp(std::floor(0.2 * double(cloud.GetPointCount())), 5.0, 100.0);
    Data::Surface::Mesh mesh;
    const bool isDrawn = step > 0.0 && DrawFeature(feature, {.Mesh = &mesh, .Step = &step}) == 0;
    if (isDrawn && !mesh.IsEmpty()) return mesh;  // outlines draw no mesh
    // Here a vertex count replaces the step. Dividing by the smaller diagonal gives a feature much
    // larger than the cloud more vertices, and a size of 0 gives the lowest count. MeshOf throws
    // for a feature without a surface, which Compute turns into null.
    const double size = std::min(DiagonalOf(feature), box.GetDiagonalLength());
    return MeshOf(feature, VertexCountFor(feature, size));
}

// The limit applies to the signed distance less the offset, so the caller widens it by the offset
// beforehand. The mask is GCompHelper's own, not the shifted one that Compute receives.
ValueRange StoreDistances(GCloud& cloud, const GFeature& feature, double offset, double limit, int mask,
                          double minCosine, General::Thermometer* progress) {
    const bool hasScanDirs = cloud.IsScanningDirectionDefinedOnAllPoints();
    const bool usesNormals = mask & GCompHelper::ProjMask_MaxCosOnNormals;
    // With neither normals in use nor a direction on every point, there is nothing to hold against
    // the feature's normal, so the angle limit is dropped instead of refusing every point.
    const bool hasAngleLimit = minCosine > -1.0 && (usesNormals || hasScanDirs);
    const auto measure = [&](const InspectedPoint& point) -> Deviation {
        GPointDouble foot;
        GVector3 normal;
        const double value = feature.PointDistance(point.Position, false, &foot, &normal) - offset;
        // The negated test also refuses a value that is not a number. A refused point keeps its
        // foot, so a stored foot doesn't prove that the point has a deviation.
        if (!(std::abs(value) <= limit)) return {.Foot = foot};
        if (hasAngleLimit) {
            const double cosine = Dot(normal, usesNormals ? point.Normal() : point.ScanningDirection());
            // With scanning directions the sign counts, even if normals are compared: a cosine of
            // -1 fails a limit of 0.5. Without them a normal may point either way, and -1 passes
            // as 1.
            if ((hasScanDirs ? cosine : std::abs(cosine)) < minCosine) return {.Foot = foot};
        }
        return {value, foot, normal};
    };
    return StoreDeviations(cloud, mask, Order::AsStored, measure, progress);
}

// Where a pick at each point meets the feature, which unlike its distances ends at its borders.
std::vector<GPointDouble> PickFeet(const GFeature& feature, const GCloud& cloud) {
    std::vector<GPointDouble> feet;
    feet.reserve(cloud.GetNumber());
    for (const GPointDouble& p : CloudRange(cloud, Component::Coordinate())) {
        Selection::GCompSel pick(p, 0.0, 0, nullptr);
        feature.IsSelected(pick);
        GPointDouble foot = pick.m_ProjPoint ? GPointDouble(*pick.m_ProjPoint) : p;
        // A pick that leaves no point falls back on the foot of the distance, so that there is one
        // foot for each point, in the cloud's order. The shift in Compute pairs them by position.
        if (!pick.m_ProjPoint) feature.PointDistance(p, false, &foot, nullptr);
        feet.push_back(foot);
    }
    return feet;
}

// A clone that shows a function of the measured values, beside its colours if it has any.
template <class ValueFor>
GCloud CloneWithValues(const GCloud& cloud, const GCloud& measured, const ValueRange& range, const ValueFor& valueFor) {
    GCloud clone(cloud);
    const bool hasColors = cloud.GetType() >= GCloud::RgbColor;
    SetValueType(clone, hasColors ? GCloud::Intensity : GCloud::FloatValue, {.Min = range.Min, .Max = range.Max});
    range.GiveTo(clone);
    const CloudRange values(measured, Component::ReadUntypedColor());
    auto value = values.begin();
    for (auto& stored : CloudRange(clone, Component::WriteUntypedColor())) {
        const float shown = valueFor((*value).GetValueFloat());
        hasColors ? void(stored.SetCompressedValue(shown, range.Min, range.Max)) : stored.SetValueFloat(shown);
        ++value;
    }
    return clone;
}

}  // namespace

Data::GComp* CompareInspect::Compute(const GFeature* iFeature, const PointCloud& iCloud, double iOffset, double DistMax,
                                     int iMode, General::Thermometer* iThermo, PointCloud* oProjectionCloud,
                                     PointCloud* oDeviationCloud, int iProjMask, double iMaxCosVal) try {
    const GCloud& cloud = iCloud.Convert();
    if (iMode != GCompHelper::CompareMode_OnCompared) {
        Data::Surface::Mesh mesh = MeshToCarryValues(*iFeature, iCloud);
        constexpr int NoCut = 0;
        constexpr double AnyAngle = -2.0;
        return GCompHelper::CompareInspect(&mesh.Convert(), &cloud, iOffset, DistMax,
                                           GCompHelper::ProjMask_ExcludeBorders, GCompHelper::CompareMode_OnReference,
                                           iThermo, nullptr, oProjectionCloud, oDeviationCloud, NoCut,
                                           /*Direction=*/nullptr, AnyAngle);
    }

    auto result = std::make_unique<GCloud>(cloud);
    // The values held against the limit already lack the offset, so its size is added whatever its
    // sign. With a maximum of 0.25 and an offset of 0.1 the limit is 0.35: a distance of 0.4
    // passes as 0.3, while 0.5 is refused as 0.4.
    const double limit = DistMax == 0.0 ? HUGE_VAL : DistMax + std::abs(iOffset);
    // The shift to the left undoes the one in the caller's mask, so that StoreDistances can test
    // GCompHelper's bits.
    const ValueRange range = StoreDistances(*result, *iFeature, iOffset, limit, iProjMask << 2, iMaxCosVal, iThermo);
    range.GiveTo(*result);

    const bool shifts = oDeviationCloud && iOffset != 0.0;
    std::vector<GPointDouble> places =
        oProjectionCloud || shifts ? PickFeet(*iFeature, cloud) : std::vector<GPointDouble>();
    if (oProjectionCloud) {
        const auto locationFor = [](float value) {
            return value < 0.5f * NoValue ? Location::Inside : Location::Refused;
        };
        oProjectionCloud->Convert() = CloneWithValues(cloud, *result, {0.0f, Location::Refused}, locationFor);
        // This must come before the loop below, which overwrites the feet with shifted points.
        MovePoints(oProjectionCloud->Convert(), places);
    }
    if (oDeviationCloud) oDeviationCloud->Convert() = CloneWithValues(cloud, *result, range.OrZero(), std::identity());
    if (shifts) {
        auto place = places.begin();
        // Each foot gives way to its point, moved towards it by the offset: (3, 0, 1) with its
        // foot at (2, 0, 1) and an offset of 0.25 becomes (2.75, 0, 1). Refused points move too.
        for (const GPointDouble& p : iCloud) {
            *place = p + iOffset * (*place - p).Normalized();
            ++place;
        }
        MovePoints(oDeviationCloud->Convert(), places);
    }
    return result.release();
} catch (...) {
    // The unfinished result is already freed here, but an output cloud may have been filled before
    // the failure, so null doesn't mean that the outputs are unchanged.
    HandleException();
    return nullptr;
}

}  // namespace kyl::Algo::Inspection
