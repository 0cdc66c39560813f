// Two ways to take a polyline apart. The pieces have positions only.
#pragma once

#include <cstdint>
#include <vector>

#include "kyl/data/line/Multiline.h"
#include "kyl/platform/Result.h"

namespace kyl::Algo::MultilineToolbox {

// Cuts at a point, on the first segment that passes within the absolute accuracy of it. A closed polyline is cut like
// an open one.
struct SplitMultiline {
    struct Input {
        const Data::Line::Multiline& Multiline;
        const GPointDouble& Point;
    };
    struct Output {                 // a cut at an end leaves a single point on that side
        Multiline FirstMultiline;   // up to the point
        Multiline SecondMultiline;  // from it on
    };
    enum class ExitCode : std::uint32_t {
        Success = 0,
        EmptyMultiline = 1,
        PointNotOnMultiline = 2,
        ExceptionCaught = 3,
    };
    static Container::Result<Output, ExitCode> Compute(const Input& iParam);
};

// Separates a closed polyline where it runs along a segment twice, as a contour does on a bridge to a hole. What lies
// between the two passes becomes a piece of its own, left open; for a mere spike that piece is empty. The pieces come
// by the diagonal of their boxes, the shortest first. None when no segment is doubled, the polyline is open, or a
// point of it isn't finite.
std::vector<Multiline> RemoveIdenticalSegments(const Multiline& line);

}  // namespace kyl::Algo::MultilineToolbox
