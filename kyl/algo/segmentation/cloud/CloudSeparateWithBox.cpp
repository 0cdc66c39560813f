/*
 * Splits the points of a cloud by the solid swept from a closed profile. Compute turns unusable
 * input away, then has RunAlgorithm call Run, which builds the selection from the profile and the
 * options, fills the requested clouds in one pass and completes them with FinishSelection.
 */
#include "kyl/algo/segmentation/cloud/CloudSeparateWithBox.h"

#include "kyl/data/cloud/GCloud.h"
#include "kyl/data/cloud/split/GCloudSplitEData_internal.h"
#include "kyl/data/line/Multiline.h"
#include "kyl/foundation/Algorithm.h"
#include "kyl/foundation/OrNull_internal.h"
#include "kyl/partition/selection/point/SelPrcPntBox.h"

namespace kyl::Algo::Segmentation {

using ExitCode = CloudSeparateWithBox::ExitCode;

namespace {

Result<CloudSeparateWithBox::Output, ExitCode> Run(const CloudSeparateWithBox::Input& iParam) {
    using enum CloudSeparateWithBox::SeparationRequest;
    // An option that isn't set arrives as a null pointer, which keeps it distinct from a point at
    // the origin.
    Partition::Selection::SelPrcPntBox box(iParam.InputProfile.Convert(), iParam.ExtrusionDirection,
                                           OrNull(iParam.PointOnFirstPlane), OrNull(iParam.PointOnSecondPlane),
                                           OrNull(iParam.CameraPoint), OrNull(iParam.ClippingPlanes));
    CloudSeparateWithBox::Output parts;
    GCloud* const inside = iParam.Request == OutsideOnly ? nullptr : &parts.InsideCloud.Convert();
    GCloud* const outside = iParam.Request == InsideOnly ? nullptr : &parts.OutsideCloud.Convert();
    const GCloud& cloud = iParam.InputCloud.Convert();
    const int result =
        cloud.ApplySelectionProcedure(box, inside, outside, iParam.ProgressBar, GCloud::AutoCompactOption::None);
    if (result == GCloud::SelectedPoints::Failure) return {{}, ExitCode::SelectionFailed};
    // Takes the source cloud beside the targets, either of which may be null. It must precede the
    // move below, as the targets point into parts.
    Data::Cloud::FinishSelection(cloud, inside, outside);
    return {std::move(parts), ExitCode::Success};
}

}  // namespace

Result<CloudSeparateWithBox::Output, ExitCode> CloudSeparateWithBox::Compute(const Input& iParam) {
    // The first check that fails decides the code. An empty profile therefore gives EmptyProfile
    // and is never asked whether it is closed.
    if (iParam.InputCloud.IsEmpty()) return {{}, ExitCode::EmptyCloud};
    if (iParam.InputProfile.IsEmpty()) return {{}, ExitCode::EmptyProfile};
    if (!iParam.InputProfile.IsClosed()) return {{}, ExitCode::OpenProfile};
    if (!iParam.ExtrusionDirection.IsValid()) return {{}, ExitCode::InvalidDirection};
    KYL_TRACE(iParam.Request, iParam.InputCloud, iParam.InputProfile, iParam.ExtrusionDirection,
              iParam.PointOnFirstPlane, iParam.PointOnSecondPlane, iParam.CameraPoint, iParam.ProgressBar,
              iParam.ClippingPlanes);
    return RunAlgorithm(ExitCode::UnexpectedError, Run, iParam);
}

}  // namespace kyl::Algo::Segmentation
