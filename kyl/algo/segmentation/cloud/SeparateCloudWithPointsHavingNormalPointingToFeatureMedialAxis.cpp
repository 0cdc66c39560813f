// The way into a feature needs no formula for each type: project the point onto the feature and onto a larger copy of
// it, and go from the outer foot to the inner one.
#include "kyl/algo/segmentation/cloud/SeparateCloudWithPointsHavingNormalPointingToFeatureMedialAxis.h"

#include <algorithm>
#include <memory>

#include "kyl/algo/segmentation/cloud/SeparateCloudByPointDirection_internal.h"
#include "kyl/data/cloud/CloudRange.h"
#include "kyl/data/feature/fitted/FCircle.h"
#include "kyl/data/feature/fitted/FCone.h"
#include "kyl/data/feature/fitted/FCylinder.h"
#include "kyl/data/feature/fitted/FRegularPolygon.h"
#include "kyl/data/feature/fitted/FRoundSlot.h"
#include "kyl/data/feature/fitted/FSphere.h"
#include "kyl/data/feature/fitted/FSquareSlot.h"
#include "kyl/foundation/Algorithm.h"

namespace kyl::Algo::Segmentation {

using namespace Data::Feature;
using Separation = SeparateCloudWithPointsHavingNormalPointingToFeatureMedialAxis;
using ExitCode = Separation::ExitCode;

namespace {

// Raises a size to a tiny minimum. Negative sizes pass the callers' checks against zero, and would
// otherwise give a negative enlarged size.
double AtLeastTiny(double size) { return std::max(size, Math::Utility::s_AbsoluteAccuracySquare); }

// Features with one size grow by a fifth, those with two by a quarter of their sum in both.
template <class F>
std::unique_ptr<GFeature> Scaled(const GFeature& feature, double F::*size) {
    // The cast isn't checked: F must be the class that belongs to the feature's Type, which the
    // switch in Enlarged sees to. Only the copy is changed, so the caller's feature stays as it
    // is.
    auto copy = std::make_unique<F>(static_cast<const F&>(feature));
    // Zero can't grow by a factor. Null ends as UnsupportedFeature in Run. A radius of 10 becomes
    // 12.
    if (*copy.*size == 0.0) return nullptr;
    *copy.*size = AtLeastTiny(1.2 * *copy.*size);
    return copy;
}

// Adds the same amount to both sizes instead of scaling each, so that their difference stays.
// Length 10 and width 2 give a growth of 3, so 13 and 5.
template <class Slot>
std::unique_ptr<GFeature> WidenedSlot(const GFeature& feature) {
    auto slot = std::make_unique<Slot>(static_cast<const Slot&>(feature));
    if (slot->Length == 0.0 || slot->Width == 0.0) return nullptr;
    // Taken before either size changes, else the width would grow by a share of the enlarged
    // length.
    const double growth = 0.25 * (slot->Length + slot->Width);
    slot->Length = AtLeastTiny(slot->Length + growth);
    slot->Width = AtLeastTiny(slot->Width + growth);
    return slot;
}

// Both radii grow by the same amount. A cone with base 4 and top 0 gets 5 and 1, so a tip turns
// into a small disc.
std::unique_ptr<GFeature> WidenedCone(const GFeature& feature) {
    auto cone = std::make_unique<FCone>(static_cast<const FCone&>(feature));
    // One radius of zero is a normal cone with a tip; only two of them leave nothing to enlarge.
    if (cone->BaseRadius == 0.0 && cone->TopRadius == 0.0) return nullptr;
    const double growth = 0.25 * (cone->BaseRadius + cone->TopRadius);
    cone->BaseRadius = AtLeastTiny(cone->BaseRadius + growth);
    // Unlike the base, the top may end at exactly zero.
    cone->TopRadius = std::max(cone->TopRadius + growth, 0.0);
    return cone;
}

// Null for features that aren't supported.
std::unique_ptr<GFeature> Enlarged(const GFeature& feature) {
    // Type alone decides which class the feature is cast to, so a new case must name the class
    // that goes with it.
    switch (feature.Type) {
        case GFeatureType::Circle:
            return Scaled(feature, &FCircle::Radius);
        case GFeatureType::RoundSlot:
            return WidenedSlot<FRoundSlot>(feature);
        case GFeatureType::SquareSlot:
            return WidenedSlot<FSquareSlot>(feature);
        case GFeatureType::Sphere:
            return Scaled(feature, &FSphere::Radius);
        case GFeatureType::Cylinder:
            return Scaled(feature, &FCylinder::Radius);
        case GFeatureType::Cone:
            return WidenedCone(feature);
        case GFeatureType::RegularPolygon:
            // Fewer than three sides enclose no area, whatever the size.
            if (static_cast<const FRegularPolygon&>(feature).SideCount < 3) return nullptr;
            return Scaled(feature, &FRegularPolygon::Size);
        default:
            return nullptr;
    }
}

// Only the foot that PointDistance writes is wanted; what it returns is dropped.
GPointDouble FootOn(const GFeature& feature, const GPointDouble& p) {
    GPointDouble foot;
    feature.PointDistance(p, true, &foot, nullptr);
    return foot;
}

// The order of the checks decides which code is returned when several inputs are wrong: an empty
// cloud comes before a negative angle, and that before the feature. The enlarged copy is made
// once, as the test below needs it for each point.
Result<Separation::Output, ExitCode> Run(const Separation::Input& iParam) {
    if (iParam.Cloud.IsEmpty()) return {{}, ExitCode::EmptyCloud};
    if (iParam.MaxAngle < 0.0) return {{}, ExitCode::NegativeAngle};
    const std::unique_ptr<const GFeature> enlarged = Enlarged(iParam.Feature);
    if (!enlarged) return {{}, ExitCode::UnsupportedFeature};

    // For a circle of radius 10 around the origin and a point at (15, 0), the feet are (10, 0) and
    // (12, 0), so the way in is (-1, 0). A point inside at (5, 0) has the same feet and the same
    // way, so the side on which it lies doesn't matter.
    const auto wayIn = [&](const GPointDouble& p) {
        return (FootOn(iParam.Feature, p) - FootOn(*enlarged, p)).Normalized();
    };
    const AngleTest agrees(iParam.MaxAngle, iParam.ConsiderOrientation);
    const auto passes = [&](const GPointDouble& p, const GVector3& direction) { return agrees(direction, wayIn(p)); };
    Separation::Output output;
    if (!SeparateCloudByPointDirection(passes, iParam.Cloud, output.SelectedCloud, output.RemainingCloud,
                                       iParam.ProgressBar, iParam.UseScanningDirection))
        return {{}, ExitCode::SeparationFailed};
    // Callers get compacted clouds here, unlike those from the separations by position and by
    // similar normal.
    output.SelectedCloud.Compact();
    output.RemainingCloud.Compact();

    // Goes over the input cloud again, so the arrows follow its order and include the remaining
    // points as well as the selected ones.
    if (iParam.OutputDirections) {
        for (const GPointDouble& p : iParam.Cloud) {
            Multiline& arrow = output.Directions.emplace_back();
            arrow.InsertBack(p, 0.0);
            arrow.InsertBack(p + wayIn(p), 0.0);
        }
    }
    return {std::move(output), ExitCode::Success};
}

}  // namespace

Result<Separation::Output, ExitCode> Separation::Compute(const Input& iParam) {
    return RunAlgorithm(ExitCode::SeparationFailed, Run, iParam);
}

}  // namespace kyl::Algo::Segmentation
