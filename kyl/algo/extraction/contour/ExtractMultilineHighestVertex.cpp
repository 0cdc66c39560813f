/*
 * Finds the vertex of a polyline that lies highest along a direction: Run checks the input, then
 * hands HighestPoint a function that gives the point at an index.
 */
#include "kyl/algo/extraction/contour/ExtractMultilineHighestVertex.h"

#include "kyl/algo/extraction/contour/HighestPoint_internal.h"
#include "kyl/data/line/Multiline.h"
#include "kyl/foundation/Algorithm.h"

namespace kyl::Algo::Extraction {

using Output = ExtractMultilineHighestVertex::Output;
using ExitCode = ExtractMultilineHighestVertex::ExitCode;

namespace {

Result<Output, ExitCode> Run(const ExtractMultilineHighestVertex::Input& iParam) {
    DebugTool::Dump().Multiline("ExtractMultilineHighestVertex_Multiline", iParam.Multiline);
    // The empty polyline is tested first, so its code wins over that of an invalid direction.
    if (iParam.Multiline.IsEmpty()) return {{}, ExitCode::EmptyMultiline};
    if (!iParam.Direction.IsValid()) return {{}, ExitCode::InvalidDirection};

    const auto pointAt = [&](std::uint32_t i) { return iParam.Multiline[i]; };
    const auto highest = Details::HighestPoint(iParam.Multiline.GetPointCount(), pointAt, iParam.Direction);
    if (!highest) return {{}, ExitCode::VertexNotFound};
    return {{*highest}, ExitCode::Success};
}

}  // namespace

// An exception gets the same code as a search without a result, so callers can't tell the two
// apart.
Result<Output, ExitCode> ExtractMultilineHighestVertex::Compute(const Input& iParam) {
    KYL_TRACE(iParam.Multiline, iParam.Direction);
    return RunAlgorithm(ExitCode::VertexNotFound, Run, iParam);
}

}  // namespace kyl::Algo::Extraction
