// A window of nine vertices slides around the seed. Its middle and the vertices two steps away make a circle, and its
// ends confirm it.
#include "kyl/algo/extraction/shape/ExtractCircleFromMultiline.h"

#include "kyl/algo/extraction/shape/Fits_internal.h"
#include "kyl/data/line/Multiline.h"
#include "kyl/data/line/ProjectPointOnMultiline.h"
#include "kyl/foundation/Algorithm.h"

namespace kyl::Algo::Extraction {
namespace {

using ExitCode = ExtractCircleFromMultiline::ExitCode;
using Projection::ProjectPointOnMultiline;

// Needs middle >= 4 and middle + 4 within the line: the indices are unsigned and aren't checked
// here. The first three points define the circle and the last two only test it, so their order in
// the array matters.
void OfferWindow(const Multiline& line, unsigned middle, BestFivePointCircle& best) {
    const std::array points = {line[middle], line[middle - 2], line[middle + 2], line[middle - 4], line[middle + 4]};
    std::optional<Circle> circle = Circle::Through(points[0], points[1], points[2]);
    if (!circle) return;
    // A radius of 30 allows 0.003. For small circles the absolute accuracy takes over, as a
    // ten-thousandth of the radius would ask for more than coordinates can give.
    const double tolerance = std::max(Math::Utility::s_AbsoluteAccuracy, circle->Radius / 10000.0);
    if (circle->OffRadius(points[3]) <= tolerance && circle->OffRadius(points[4]) <= tolerance)
        best.Offer(points, *circle);
}

Result<ExtractCircleFromMultiline::Output, ExitCode> Run(const ExtractCircleFromMultiline::Input& iParam) {
    const Multiline& line = iParam.Multiline;
    DebugTool::Dump().Multiline("ExtractCircleFromMultiline_BaseMesh", line);
    if (line.IsEmpty()) return {{}, ExitCode::NotEnoughPoints};
    if (!iParam.SeedPoint.IsValid()) return {{}, ExitCode::InvalidSeedPoint};
    const auto [foot, code] = ProjectPointOnMultiline::Compute({iParam.SeedPoint, line});
    // Signed, so that a shift below vertex 0 gives a negative middle, which the range check in the
    // loop skips, and not a huge index.
    const std::int64_t nearest = foot.SegmentIndex, count = line.GetPointCount();
    if (code != ProjectPointOnMultiline::ExitCode::Success || nearest < 0 || nearest > count)
        return {{}, ExitCode::ProjectionFailed};

    BestFivePointCircle best;
    // Tells a line too short around the seed from one that has windows but no circle in them.
    bool hasWindow = false;
    for (const int shift : {0, 1, -1, 2, -2, 3, -3}) {
        const std::int64_t middle = nearest + shift;
        // Of 40 vertices, 4 to 35 can be a middle.
        if (middle < 4 || middle + 4 >= count) continue;
        hasWindow = true;
        OfferWindow(line, unsigned(middle), best);
    }
    if (!hasWindow) return {{}, ExitCode::NotEnoughPoints};
    // The best circle stays uninitialized if no window was offered, and that decides the code.
    return {{best.Get()}, best.Get().IsInitialized() ? ExitCode::Success : ExitCode::CircleNotFound};
}

}  // namespace

Result<ExtractCircleFromMultiline::Output, ExitCode> ExtractCircleFromMultiline::Compute(const Input& iParam) {
    KYL_TRACE(iParam.Multiline, iParam.SeedPoint);
    return RunAlgorithm(ExitCode::ExceptionRaised, Run, iParam);
}

}  // namespace kyl::Algo::Extraction
