// Pairing by index stands here. For pairing by projection see LinePairing_internal.h.
#include "kyl/algo/inspection/MultilineMultilineInspection.h"

#include <algorithm>

#include "kyl/algo/inspection/LinePairing_internal.h"
#include "kyl/foundation/Algorithm.h"

namespace kyl::Algo::Inspection {

using namespace LinePairing;
using ExitCode = MultilineMultilineInspection::ExitCode;

namespace {

// Pairs point i with point i, so both need the same count, at least 1; Run checks that before. The
// lines are copies, since one of them may be reversed.
Output PairByIndex(const Input& iParam) {
    GMultiLine reference = iParam.ReferenceMultiline->Convert(), measured = iParam.MeasureMultiline->Convert();
    const unsigned count = reference.GetPointCount();
    // The ends of a closed polyline are one point. A quarter of the way on, it tells which way it runs, also where the
    // two don't begin exactly abreast.
    const unsigned probe = reference.IsClosed() && measured.IsClosed() ? count / 4 : 0;
    const auto squareFromProbe = [&](unsigned i) {
        return (measured.GetPoint(i) - reference.GetPoint(probe)).SquareLength();
    };
    // With 9 points in closed lines the probe is 2, and its counterpart from the other end is 9 -
    // 1 - 2 = 6. Open lines compare last with first. The line that isn't the result is reversed,
    // so the result keeps its order of points.
    if (squareFromProbe(count - 1 - probe) < squareFromProbe(probe))
        (iParam.ResultOnMeasure ? reference : measured).Reverse();

    Output output;
    GMultiLine& result = output.Multiline.Convert();
    result = iParam.ResultOnMeasure ? measured : reference;
    std::optional<SideOfReference> side;
    // Made after the reversal, because the side depends on which way the reference runs. A single
    // point has no segment to tell a side, and its value stays unsigned.
    if (iParam.Signed && count > 1) side.emplace(reference, measured);
    for (unsigned i = 0; i < count; ++i) {
        const GPointDouble &a = reference.GetPoint(i), &b = measured.GetPoint(i);
        float value = float((b - a).Length());
        if (side) {
            // The last point starts no segment and takes the one before: of 5 points, point 4 uses
            // segment 3.
            const unsigned segment = std::min(i, count - 2);
            value *= side->SignOf(b - a, reference.GetPoint(segment + 1) - reference.GetPoint(segment));
        }
        // The limit itself is already too far: with a MaxDistance of 2, a value of 2 or -2 is
        // dropped.
        const bool isKept = std::abs(value) < MaxDistanceOf(iParam);
        if (!isKept) value = ColorValue::NoValue;
        result.GetVertex(i).Colour.SetValueFloat(value);
        result.VectorAttach(i, isKept ? (a - b).Normalized() : GVector3());
        AddToClouds(iParam, a, isKept ? Mark::ByIndex : Mark::WithoutValue, b, value, output);
    }
    return output;
}

Result<Output, ExitCode> Run(const Input& iParam) {
    for (const Multiline* const line : {iParam.ReferenceMultiline, iParam.MeasureMultiline})
        if (!line || line->IsEmpty()) return {{}, ExitCode::EmptyMultiline};
    // A negative tolerance is the switch to pairing by index; only then must the counts agree.
    const bool isByIndex = iParam.RatioTolerance < 0.0;
    if (isByIndex && iParam.ReferenceMultiline->GetPointCount() != iParam.MeasureMultiline->GetPointCount())
        return {{}, ExitCode::PointCountMismatch};

    std::optional<Output> output = isByIndex ? PairByIndex(iParam) : PairByProjection(iParam);
    if (!output) return {{}, ExitCode::NoResult};
    constexpr std::uint8_t WithValues = 1;
    output->Multiline.Convert().SetType(WithValues, nullptr, nullptr);
    return {std::move(*output), ExitCode::Success};
}

}  // namespace

Result<Output, ExitCode> MultilineMultilineInspection::Compute(const Input& iParam) {
    return RunAlgorithm(ExitCode::UnexpectedError, Run, iParam);
}

}  // namespace kyl::Algo::Inspection
