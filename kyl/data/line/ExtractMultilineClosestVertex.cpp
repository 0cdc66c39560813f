#include "kyl/data/line/ExtractMultilineClosestVertex.h"

#include "kyl/data/line/Multiline.h"
#include "kyl/foundation/Algorithm.h"

namespace kyl::Algo::Extraction {

using Output = ExtractMultilineClosestVertex::Output;
using ExitCode = ExtractMultilineClosestVertex::ExitCode;

namespace {

Result<Output, ExitCode> Run(const ExtractMultilineClosestVertex::Input& iParam) {
    DebugTool::Dump().Multiline("ExtractMultilineClosestVertex_Multiline", iParam.Multiline);
    if (iParam.Multiline.IsEmpty()) return {{}, ExitCode::EmptyMultiline};
    if (!iParam.BasePoint.IsValid()) return {{}, ExitCode::InvalidBasePoint};
    const bool hasAxis = iParam.PlaneVector.nequals({});
    const std::optional<double> aperture = hasAxis ? iParam.Aperture : std::nullopt;
    if (aperture == 0.0) return {{}, ExitCode::NullAperture};

    const GVector3 axis = iParam.PlaneVector.Normalized();
    Output best;
    double place = 0.0;  // of the best one, along the axis
    std::uint32_t index = 0;
    for (const GPointDouble& p : iParam.Multiline) {
        const GVector3 way = p - iParam.BasePoint;
        const double distance = hasAxis ? Cross(axis, way).SquareLength() : way.SquareLength();
        const double along = Dot(axis, way);
        const bool isBetter = !aperture ? distance < best.SquaredDistance
                                        : distance <= *aperture * *aperture &&
                                              (best.VertexIndex == Output().VertexIndex || along < place);
        if (isBetter) best = {index, distance}, place = along;
        ++index;
    }
    if (best.VertexIndex == Output().VertexIndex) return {{}, ExitCode::NoVertex};
    return {best, ExitCode::Success};
}

}  // namespace

Result<Output, ExitCode> ExtractMultilineClosestVertex::Compute(const Input& iParam) {
    KYL_TRACE(iParam.Multiline, iParam.BasePoint, iParam.PlaneVector, iParam.Aperture);
    return RunAlgorithm(ExitCode::UnexpectedError, Run, iParam);
}

}  // namespace kyl::Algo::Extraction
