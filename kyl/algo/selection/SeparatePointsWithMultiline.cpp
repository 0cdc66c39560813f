/*
 * Splits a cloud into two new ones by a polyline. Run checks what both methods need;
 * SeparateByTube and SeparateByContour then check their own input and build a shape, with which
 * Separate does the common work. An input that fails a check gives two empty clouds and the code
 * of the first failed check.
 */
#include "kyl/algo/selection/SeparatePointsWithMultiline.h"

#include "kyl/data/cloud/GCloud.h"
#include "kyl/data/cloud/split/GCloudSplitEData_internal.h"
#include "kyl/data/line/Multiline.h"
#include "kyl/foundation/Algorithm.h"
#include "kyl/foundation/OrNull_internal.h"
#include "kyl/partition/selection/point/SelPrcPntBox.h"
#include "kyl/partition/selection/shape/SelPrcMulti.h"

namespace kyl::Algo::Selection {

using Input = SeparatePointsWithMultiline::Input;
using Output = SeparatePointsWithMultiline::Output;
using ExitCode = SeparatePointsWithMultiline::ExitCode;

namespace {

// The shape is taken by value, so callers can pass a temporary and the selection still gets a
// named object to work with.
template <class Procedure>
Result<Output, ExitCode> Separate(const Input& iParam, Procedure shape) {
    Output parts;
    GCloud &in = parts.InCloud.Convert(), &out = parts.OutCloud.Convert();
    const GCloud& cloud = iParam.Cloud.Convert();
    const int result =
        cloud.ApplySelectionProcedure(shape, &in, &out, iParam.ProgressBar, GCloud::AutoCompactOption::None);
    if (result == GCloud::SelectedPoints::Failure) return {{}, ExitCode::UnexpectedError};
    // Only a contour rejects hidden points; a tube keeps them. This has to come before
    // FinishSelection, which needs the final division of the points.
    if (iParam.Method == SeparatePointsWithMultiline::SeparationMethod::SeparateWithPolygonalContour)
        Data::Cloud::RejectHidden(cloud, in, out);
    Data::Cloud::FinishSelection(cloud, &in, &out);
    return {parts, ExitCode::Success};
}

Result<Output, ExitCode> SeparateByTube(const Input& iParam) {
    // Refuses NaN along with 0 and negative values.
    if (!(iParam.Tolerance > 0.0)) return {{}, ExitCode::InvalidTolerance};

    return Separate(iParam, Partition::Selection::SelPrcMulti(iParam.Line.Convert(), iParam.Tolerance));
}

Result<Output, ExitCode> SeparateByContour(const Input& iParam) {
    // Tested before the line, so an open line without a direction reports the direction.
    if (!iParam.SelectionDir || !iParam.SelectionDir->IsValid()) return {{}, ExitCode::InvalidSelectionDir};
    if (!iParam.Line.IsClosed()) return {{}, ExitCode::LineNotClosed};

    return Separate(iParam, Partition::Selection::SelPrcPntBox(iParam.Line.Convert(), *iParam.SelectionDir, nullptr,
                                                               nullptr, OrNull(iParam.CameraPoint), nullptr));
}

Result<Output, ExitCode> Run(const Input& iParam) {
    using enum SeparatePointsWithMultiline::SeparationMethod;
    // The order decides the code: if cloud and line are both empty, the answer is EmptyCloud.
    if (iParam.Cloud.IsEmpty()) return {{}, ExitCode::EmptyCloud};
    if (iParam.Line.IsEmpty()) return {{}, ExitCode::EmptyLine};
    if (iParam.Method == SeparateAroundMultiline) return SeparateByTube(iParam);
    if (iParam.Method == SeparateWithPolygonalContour) return SeparateByContour(iParam);
    // Reached by a number cast to the enumeration, such as 2.
    return {{}, ExitCode::UnexpectedError};
}

}  // namespace

Result<Output, ExitCode> SeparatePointsWithMultiline::Compute(const Input& iParam) {
    KYL_TRACE(iParam.Cloud, iParam.Line, iParam.Method, iParam.Tolerance, iParam.SelectionDir, iParam.CameraPoint);
    return RunAlgorithm(ExitCode::UnexpectedError, Run, iParam);
}

}  // namespace kyl::Algo::Selection
