#include "kyl/algo/polish/SmoothMultilineByLaplacian.h"

#include <vector>

#include "kyl/data/line/Multiline.h"
#include "kyl/foundation/Algorithm.h"

namespace kyl::Algo::Polish {

using Smoothing = SmoothMultilineByLaplacian;
using ExitCode = Smoothing::ExitCode;

namespace {

// The whole step of each point. A closed polyline comes without its repeated point.
std::vector<GVector3> Steps(const std::vector<GPointDouble>& points, bool isClosed, Smoothing::Type type) {
    const std::size_t count = points.size(), fixed = isClosed ? 0 : 1;
    const auto before = [count](std::size_t i) { return (i + count - 1) % count; };
    const auto behind = [count](std::size_t i) { return (i + 1) % count; };
    std::vector<GVector3> steps(count), across(count);
    for (std::size_t i = fixed; i < count - fixed; ++i) {
        const GVector3 in = points[i] - points[before(i)], out = points[behind(i)] - points[i];
        steps[i] = 0.25 * (out - in);  // half the way to the middle
        if (type == Smoothing::Type::FirstOrder) continue;
        const GVector3 tangent = (in.Normalized() + out.Normalized()).Normalized();
        across[i] = steps[i] - Dot(steps[i], tangent) * tangent;
    }
    // Across the line, only what differs from the neighbours counts.
    for (std::size_t i = fixed; i < count - fixed; ++i)
        steps[i] += 0.25 * (across[i] - 0.5 * (across[before(i)] + across[behind(i)])) - across[i];
    return steps;
}

ExitCode Run(const Smoothing::Input& iParam, Data::Line::Multiline& line) {
    DebugTool::Dump().Multiline("SmoothMultilineByLaplacian_Multiline", line);
    if (line.IsEmpty()) return ExitCode::EmptyMultiline;
    if (!(iParam.Displacement >= 0.0 && iParam.Displacement <= 1.0)) return ExitCode::InvalidDisplacement;
    if (iParam.Intensity == 0) return ExitCode::InvalidIntensity;
    if (!(iParam.MaxDeviation >= 0.0)) return ExitCode::InvalidMaxDeviation;
    if (line.GetPointCount() < 3) return ExitCode::Success;

    const bool isClosed = line.IsClosed();
    std::vector<GPointDouble> origins(line.cbegin(), line.cend());
    if (isClosed) origins.pop_back();
    std::vector<GPointDouble> points = origins;
    for (std::uint32_t pass = 0; pass < iParam.Intensity; ++pass) {
        const std::vector<GVector3> steps = Steps(points, isClosed, iParam.Type);
        for (std::size_t i = 0; i < points.size(); ++i) {
            if (!GPointDouble(steps[i]).IsValid()) continue;  // beside a point that is nowhere
            points[i] += iParam.Displacement * steps[i];
            const GVector3 way = points[i] - origins[i];
            if (iParam.MaxDeviation > 0.0 && way.Length() > iParam.MaxDeviation)
                points[i] = origins[i] + way * (iParam.MaxDeviation / way.Length());
        }
    }
    for (unsigned i = 0; i < line.GetPointCount(); ++i) line[i] = points[i % points.size()];
    line.InvalidateCache();
    return ExitCode::Success;
}

}  // namespace

ExitCode Smoothing::Compute(const Input& iParam, InOut& ioParam) {
    KYL_TRACE(iParam.Displacement, iParam.Intensity, iParam.Type, iParam.MaxDeviation);
    return RunAlgorithm(ExitCode::ExceptionCaught, Run, iParam, ioParam.Multiline);
}

}  // namespace kyl::Algo::Polish
