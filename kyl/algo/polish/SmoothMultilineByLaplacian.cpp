/*
 * Moves the points of a polyline towards the middle of their neighbours, pass after pass. Run
 * checks the input, works on a copy of the points and writes them back at the end. In each pass,
 * Steps finds the steps of all points first and Run moves them afterwards, so no point sees a
 * neighbour that has already moved.
 */
#include "kyl/algo/polish/SmoothMultilineByLaplacian.h"

#include <vector>

#include "kyl/data/line/Multiline.h"
#include "kyl/foundation/Algorithm.h"
#include "kyl/foundation/WasNegative_internal.h"

namespace kyl::Algo::Polish {

using Smoothing = SmoothMultilineByLaplacian;
using ExitCode = Smoothing::ExitCode;

namespace {

// The whole steps of a polyline's points, from pass to pass. A closed one comes without its repeated point.
class Steps {
public:
    // Find never writes the entries of open ends. They stay zero, which is what holds the ends in
    // place.
    Steps(std::size_t count, bool isClosed, Smoothing::Type type)
        : m_IsSecondOrder(type != Smoothing::Type::FirstOrder),
          m_Fixed(isClosed ? 0 : 1),
          m_Steps(count),
          m_Across(count) {}

    // The result is the member itself, so the next call overwrites it. There must be as many
    // points as the constructor was told.
    const std::vector<GVector3>& Find(const std::vector<GPointDouble>& points) {
        const std::size_t end = points.size() - m_Fixed;
        // On a closed line this is the edge from the last point to the first.
        GVector3 in = points[m_Fixed] - points[Before(m_Fixed)], directionIn = in.Normalized();
        for (std::size_t i = m_Fixed; i < end; ++i) {
            const GVector3 out = points[Behind(i)] - points[i];
            // For (1, 1) between (0, 0) and (2, 0), out - in is (0, -2) and the step (0, -0.5).
            m_Steps[i] = 0.25 * (out - in);  // half the way to the middle
            in = out;
            if (!m_IsSecondOrder) continue;
            const GVector3 directionOut = out.Normalized(), tangent = (directionIn + directionOut).Normalized();
            // The second loop needs this part from both neighbours, so it can't be merged into
            // this one. It keeps the part along the tangent and replaces this one: -0.5 between
            // two fixed ends becomes 0.25 * -0.5 = -0.125.
            m_Across[i] = m_Steps[i] - Dot(m_Steps[i], tangent) * tangent;
            directionIn = directionOut;
        }
        // Across the line, only what differs from the neighbours counts.
        for (std::size_t i = m_Fixed; m_IsSecondOrder && i < end; ++i)
            m_Steps[i] += 0.25 * (m_Across[i] - 0.5 * (m_Across[Before(i)] + m_Across[Behind(i)])) - m_Across[i];
        return m_Steps;
    }

private:
    // Only closed lines wrap around here and in Behind; on open ones the loops leave out both
    // ends.
    std::size_t Before(std::size_t i) const { return i > 0 ? i - 1 : m_Steps.size() - 1; }
    std::size_t Behind(std::size_t i) const { return i + 1 < m_Steps.size() ? i + 1 : 0; }

    const bool m_IsSecondOrder;
    const std::size_t m_Fixed;  // points at either end
    std::vector<GVector3> m_Steps, m_Across;
};

ExitCode Run(const Smoothing::Input& iParam, Data::Line::Multiline& line) {
    DebugTool::Dump().Multiline("SmoothMultilineByLaplacian_Multiline", line);
    if (line.IsEmpty()) return ExitCode::EmptyMultiline;
    // Written as a negation so that NaN is refused too, as with MaxDeviation below.
    if (!(iParam.Displacement >= 0.0 && iParam.Displacement <= 1.0)) return ExitCode::InvalidDisplacement;
    if (iParam.Intensity == 0 || WasNegative(iParam.Intensity)) return ExitCode::InvalidIntensity;
    if (!(iParam.MaxDeviation >= 0.0)) return ExitCode::InvalidMaxDeviation;
    if (line.GetPointCount() < 3) return ExitCode::Success;

    const bool isClosed = line.IsClosed();
    std::vector<GPointDouble> origins(line.cbegin(), line.cend());
    // Otherwise the first point would have its own double as a neighbour.
    if (isClosed) origins.pop_back();
    std::vector<GPointDouble> points = origins;
    Steps finder(points.size(), isClosed, iParam.Type);
    for (std::uint32_t pass = 0; pass < iParam.Intensity; ++pass) {
        const std::vector<GVector3>& steps = finder.Find(points);
        for (std::size_t i = 0; i < points.size(); ++i) {
            if (!GPointDouble(steps[i]).IsValid()) continue;  // beside a point that is nowhere
            points[i] += iParam.Displacement * steps[i];
            // Measured from the original place, so the limit holds for all passes together, not
            // for each step.
            const GVector3 way = points[i] - origins[i];
            if (iParam.MaxDeviation > 0.0 && way.Length() > iParam.MaxDeviation)
                points[i] = origins[i] + way * (iParam.MaxDeviation / way.Length());
        }
    }
    // The line is first written here, so an exception during the passes leaves it as it was. On a
    // closed line the last index wraps to 0 and repeats the first point.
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
