// A scan of thin sheet shows two skins close together. Normals tell them apart: the wall of a hole faces its axis, and
// the skin that is measured faces the same way as the nominal feature.

#include "kyl/algo/feature/qzmm/NormalFilter_internal.h"
#include "kyl/algo/segmentation/cloud/SeparateCloudWithPointsHavingNormalPointingToFeatureMedialAxis.h"
#include "kyl/algo/segmentation/cloud/SeparateCloudWithPointsHavingNormalPointingToPosition.h"
#include "kyl/algo/segmentation/cloud/SeparateCloudWithPointsHavingSimilarNormal.h"
#include "kyl/data/cloud/GCloud.h"
#include "kyl/data/feature/fitted/FCircle.h"
#include "kyl/data/feature/fitted/FRegularPolygon.h"
#include "kyl/data/feature/fitted/FRoundSlot.h"
#include "kyl/data/feature/fitted/FSquareSlot.h"
#include "kyl/data/feature/qzmm/ProcessingSpecificities.h"
#include "kyl/math/Scalars_internal.h"

namespace kyl::Data::Feature::QZMM {

using Steps = ProcessingSpecificities;
namespace Segmentation = Algo::Segmentation;

namespace {

// In radians, as the separations take it: 45 degrees become 0.785, and a setting that is missing
// gives a quarter turn.
double WallAngle(const InputParameter& params) {
    return Degree * AngleOrRightAngle(params, QZ_COMPUTATION_STRATEGY__ANGLE_IN_DEGREES_TO_FILTER_HOLE_WALL_NORMALS);
}

// The address of the cloud behind the handle, so that Separate writes into what the caller holds.
// A null handle stays null and means that this output isn't wanted.
GCloud* CloudOf(PointCloud* handle) { return handle ? &handle->Convert() : nullptr; }

// Runs a separation; only its success changes the outputs.
template <class Algorithm>
bool Separate(const typename Algorithm::Input& input, GCloud* selected, GCloud* others) {
    // Both results are complete before either output is written.
    const auto [output, code] = Algorithm::Compute(input);
    // The public methods below don't pass this answer on, so after a failure their callers find
    // the outputs with their former content.
    if (code != Algorithm::ExitCode::Success) return false;
    if (selected) *selected = output.SelectedCloud.Convert();
    if (others) *others = output.RemainingCloud.Convert();
    return true;
}

// The cast is unchecked: Slot must be the class that belongs to nominal.Type, which OutlineAt sees
// to. Direction and size are taken from the nominal slot, only the centre is new.
template <class Slot>
std::unique_ptr<GFeature> SlotAt(const GFeature& nominal, const GPointDouble& position) {
    const auto& slot = static_cast<const Slot&>(nominal);
    auto moved = std::make_unique<Slot>();
    moved->Init(position, slot.Normal, slot.XDir, slot.Length, slot.Width);
    return moved;
}

// The nominal outline at another place; null for a feature that is none.
std::unique_ptr<GFeature> OutlineAt(const GFeature& nominal, const GPointDouble& position) {
    // The type decides which cast is valid. A new kind of outline needs its own case here; until
    // then it is treated by position only, like a cylinder.
    switch (nominal.Type) {
        case GFeatureType::Circle:
            return std::make_unique<FCircle>(position, nominal.Normal, static_cast<const FCircle&>(nominal).Radius);
        case GFeatureType::RoundSlot:
            return SlotAt<FRoundSlot>(nominal, position);
        case GFeatureType::SquareSlot:
            return SlotAt<FSquareSlot>(nominal, position);
        // The braces are needed: without them the jump to default would cross the initialisation
        // of polygon, which C++ forbids.
        case GFeatureType::RegularPolygon: {
            const auto& polygon = static_cast<const FRegularPolygon&>(nominal);
            return std::make_unique<FRegularPolygon>(position, polygon.Normal, polygon.XDir, polygon.SideCount,
                                                     polygon.Size);
        }
        default:
            return nullptr;
    }
}

}  // namespace

// Without oriented, normals that point straight away from the axis count as well as those that
// point to it. Either output may be null.
void Steps::SeparateCloudWithPointsHavingNormalPointingToFeautreMedialSurface(const InputParameter& params,
                                                                              PointCloud& cloud,
                                                                              const GFeature& feature, bool oriented,
                                                                              GCloud* pointing, GCloud* others) {
    Separate<Segmentation::SeparateCloudWithPointsHavingNormalPointingToFeatureMedialAxis>(
        {feature, cloud, oriented, WallAngle(params)}, pointing, others);
}

// Like the one above, but for an axis given by position and direction, so it needs no feature with
// an outline.
void Steps::SeparateCloudWithPointsHavingNormalPointingToPosition(const InputParameter& params, PointCloud& cloud,
                                                                  const GPointDouble& position,
                                                                  const GVector3& direction, bool oriented,
                                                                  PointCloud* pointing, PointCloud* others) {
    Separate<Segmentation::SeparateCloudWithPointsHavingNormalPointingToPosition>(
        {direction, position, cloud, oriented, WallAngle(params)}, CloudOf(pointing), CloudOf(others));
}

// The angle comes from the caller, in degrees, and not from the wall setting in the parameters.
void Steps::SeparateCloudWithPointsHavingSimilarNormal(double angleInDegrees, const PointCloud& cloud,
                                                       const GVector3& direction, bool oriented, PointCloud* similar,
                                                       PointCloud* others) {
    Separate<Segmentation::SeparateCloudWithPointsHavingSimilarNormal>(
        {direction, cloud, oriented, angleInDegrees * Degree}, CloudOf(similar), CloudOf(others));
}

// Works in two stages: first by scanning direction, where all points have one, then by normal
// among the points that passed. The direction serves the first stage and features without an
// outline; an outline brings its own normal.
void Steps::SeparateCloudWithTheoreticalNormal(const InputParameter& params, GCloud& cloud, const GFeature& nominal,
                                               const GPointDouble& position, const GVector3& direction, bool oriented,
                                               GCloud* pointing, GCloud* others) {
    // The cloud belongs to the caller; a handle that took ownership would delete it on return.
    PointCloud points(&cloud, Conversion::DontTakeOwnership());
    // The limit is a fixed right angle, not the wall angle: a scanner looks at a wall aslant, so
    // its direction only tells the near side from the far one. If a point lacks its direction, or
    // the separation fails, all points go on to the second stage.
    if (PointCloud seen; points.IsScanningDirectionDefinedOnAllPoints() &&
                         Separate<Segmentation::SeparateCloudWithPointsHavingScanDirPointingToPosition>(
                             {direction, position, points, oriented, 90.0 * Degree}, &seen.Convert(), others)) {
        // Stored already here, so that this result remains if the separation by normals fails.
        if (pointing) *pointing = seen.Convert();
        points = seen;
    }
    // The outline is built at the given position, so the nominal's own place has no influence: a
    // circle of radius 5 at x = 50 serves for a ring around the origin.
    if (const auto outline = OutlineAt(nominal, position)) {
        SeparateCloudWithPointsHavingNormalPointingToFeautreMedialSurface(params, points, *outline, oriented, pointing,
                                                                          others);
    } else {
        // Null means that the shape has no outline here, as with a cylinder; then the axis through
        // the position has to do.
        Separate<Segmentation::SeparateCloudWithPointsHavingNormalPointingToPosition>(
            {direction, position, points, oriented, WallAngle(params)}, pointing, others);
    }
}

}  // namespace kyl::Data::Feature::QZMM
