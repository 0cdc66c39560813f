/*
 * Splits the points of a cloud between the inside and the outside of an axis-aligned box in one
 * selection pass. Compute traces its input and has RunAlgorithm call Run, which refuses an empty
 * cloud or an invalid box before it fills the requested sides.
 */
#include "kyl/algo/segmentation/cloud/CloudSeparateWithBoundingBox.h"

#include "kyl/data/cloud/GCloud.h"
#include "kyl/data/primitive/GBBox.h"
#include "kyl/foundation/Algorithm.h"
#include "kyl/partition/selection/shape/SelPrcBox.h"

namespace kyl::Algo::Segmentation {

using ExitCode = CloudSeparateWithBoundingBox::ExitCode;

namespace {

Result<CloudSeparateWithBoundingBox::Output, ExitCode> Run(const CloudSeparateWithBoundingBox::Input& iParam) {
    using enum CloudSeparateWithBoundingBox::SeparationRequest;
    DebugTool::Dump().Cloud("CloudSeparateWithBoundingBox_Cloud", iParam.Cloud);
    // The cloud is checked before the box, so when both are empty the code is EmptyCloud.
    if (iParam.Cloud.IsEmpty()) return {{}, ExitCode::EmptyCloud};
    if (!iParam.BoundingBox.IsValid()) return {{}, ExitCode::EmptyBoundingBox};

    Partition::Selection::SelPrcBox box(iParam.BoundingBox.GetLowerPt(), iParam.BoundingBox.GetUpperPt());
    CloudSeparateWithBoundingBox::Output parts;
    // A null target stands for a side that isn't wanted: with InsideOnly, outside is null and
    // OutsideCloud stays empty. A target that is wanted points into parts, which may therefore be
    // moved only after the selection.
    GCloud* const inside = iParam.Request == OutsideOnly ? nullptr : &parts.InsideCloud.Convert();
    GCloud* const outside = iParam.Request == InsideOnly ? nullptr : &parts.OutsideCloud.Convert();
    const int result = iParam.Cloud.Convert().ApplySelectionProcedure(box, inside, outside, iParam.ProgressBar,
                                                                      GCloud::AutoCompactOption::Selected);
    if (result == GCloud::SelectedPoints::Failure) return {{}, ExitCode::SelectionFailed};
    return {std::move(parts), ExitCode::Success};
}

}  // namespace

Result<CloudSeparateWithBoundingBox::Output, ExitCode> CloudSeparateWithBoundingBox::Compute(const Input& iParam) {
    KYL_TRACE(iParam.Cloud, iParam.BoundingBox, iParam.Request, iParam.ProgressBar);
    return RunAlgorithm(ExitCode::SelectionFailed, Run, iParam);
}

}  // namespace kyl::Algo::Segmentation
