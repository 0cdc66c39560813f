#include "kyl/algo/approximation/FitRectangleOnMultiline.h"

#include "kyl/data/cloud/GCloud.h"
#include "kyl/data/line/Multiline.h"
#include "kyl/foundation/Algorithm.h"

namespace kyl::Algo::Approximation {

using Self = FitRectangleOnMultiline;

namespace {

Result<Self::Output, Self::ExitCode> Run(const Self::Input& iParam) {
    if (iParam.Line) DebugTool::Dump().Multiline("FitRectangleOnMultiline_Multiline", *iParam.Line);
    if (!iParam.Line || iParam.Line->IsEmpty()) return {{}, Self::ExitCode::EmptyLine};

    GCloud vertices;
    vertices += *iParam.Line;
    GPointDouble centre;
    GVector3 normal, direction;
    double length = 0.0, width = 0.0, maxDeviation = 0.0, rmsDeviation = 0.0;
    if (vertices.BestRectangle(0, centre, normal, direction, length, width, maxDeviation, rmsDeviation, nullptr) != 0)
        return {{}, Self::ExitCode::FitFailed};
    return {{Data::Feature::FSquareSlot(centre, normal, direction, length, width)}, Self::ExitCode::Success};
}

}  // namespace

Result<Self::Output, Self::ExitCode> FitRectangleOnMultiline::Compute(const Input& iParam) {
    KYL_TRACE(iParam.Line);
    return RunAlgorithm(ExitCode::UnexpectedError, Run, iParam);
}

}  // namespace kyl::Algo::Approximation
