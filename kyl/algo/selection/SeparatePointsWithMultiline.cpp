#include "kyl/algo/selection/SeparatePointsWithMultiline.h"

#include "kyl/algo/segmentation/cloud/CloudSeparateWithBox.h"
#include "kyl/data/cloud/GCloud.h"
#include "kyl/data/cloud/split/GCloudSplitEData_internal.h"
#include "kyl/data/line/Multiline.h"
#include "kyl/foundation/Algorithm.h"
#include "kyl/partition/selection/shape/SelPrcMulti.h"

namespace kyl::Algo::Selection {

using Segmentation::CloudSeparateWithBox;
using Input = SeparatePointsWithMultiline::Input;
using Output = SeparatePointsWithMultiline::Output;
using ExitCode = SeparatePointsWithMultiline::ExitCode;

namespace {

Result<Output, ExitCode> SeparateByTube(const Input& iParam) {
    if (!(iParam.Tolerance > 0.0)) return {{}, ExitCode::InvalidTolerance};

    Partition::Selection::SelPrcMulti tube(iParam.Line.Convert(), iParam.Tolerance);
    Output parts;
    GCloud &in = parts.InCloud.Convert(), &out = parts.OutCloud.Convert();
    const GCloud& cloud = iParam.Cloud.Convert();
    const int result =
        cloud.ApplySelectionProcedure(tube, &in, &out, iParam.ProgressBar, GCloud::AutoCompactOption::None);
    if (result == GCloud::SelectedPoints::Failure) return {{}, ExitCode::UnexpectedError};
    Data::Cloud::FinishDrawnSelection(cloud, &in, &out);
    return {parts, ExitCode::Success};
}

Result<Output, ExitCode> SeparateByContour(const Input& iParam) {
    if (!iParam.SelectionDir || !iParam.SelectionDir->IsValid()) return {{}, ExitCode::InvalidSelectionDir};
    if (!iParam.Line.IsClosed()) return {{}, ExitCode::LineNotClosed};

    const auto [parts, exitCode] = CloudSeparateWithBox::Compute({
        .Request = CloudSeparateWithBox::SeparationRequest::BothInsideAndOutside,
        .InputCloud = iParam.Cloud,
        .InputProfile = iParam.Line,
        .ExtrusionDirection = *iParam.SelectionDir,
        .CameraPoint = iParam.CameraPoint,
        .ProgressBar = iParam.ProgressBar,
    });
    if (exitCode != CloudSeparateWithBox::ExitCode::Success) return {{}, ExitCode::UnexpectedError};
    return {{parts.InsideCloud, parts.OutsideCloud}, ExitCode::Success};
}

Result<Output, ExitCode> Run(const Input& iParam) {
    using enum SeparatePointsWithMultiline::SeparationMethod;
    if (iParam.Cloud.IsEmpty()) return {{}, ExitCode::EmptyCloud};
    if (iParam.Line.IsEmpty()) return {{}, ExitCode::EmptyLine};
    if (iParam.Method == SeparateAroundMultiline) return SeparateByTube(iParam);
    if (iParam.Method == SeparateWithPolygonalContour) return SeparateByContour(iParam);
    return {{}, ExitCode::UnexpectedError};
}

}  // namespace

Result<Output, ExitCode> SeparatePointsWithMultiline::Compute(const Input& iParam) {
    KYL_TRACE(iParam.Cloud, iParam.Line, iParam.Method, iParam.Tolerance, iParam.SelectionDir, iParam.CameraPoint);
    return RunAlgorithm(ExitCode::UnexpectedError, Run, iParam);
}

}  // namespace kyl::Algo::Selection
