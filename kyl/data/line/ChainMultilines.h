// Links polylines into as few chains as possible: those whose ends meet are merged (see MergeMultilines), and then the
// gaps between the ends are bridged by straight segments, the shortest first. A closed polyline has both ends at its
// first vertex. If the merging fails, the result is a copy of the input.
#pragma once

#include <cstdint>
#include <optional>
#include <vector>

#include "kyl/data/line/Multiline.h"
#include "kyl/math/Tolerances.h"
#include "kyl/platform/Result.h"

namespace kyl::Algo::Fusion {

class ChainMultilines {
public:
    struct Input {
        const std::vector<Data::Line::Multiline>& Multilines;
        double MaxDistanceToMerge = Math::Utility::s_AbsoluteAccuracy;  // points so near become one; above 0
        std::optional<double> MaxSegmentLength = {};                    // longer gaps stay open; above 0
        bool ForceClose = false;  // at last, the gap between the ends of each chain is bridged too
    };
    struct Output {
        std::vector<Data::Line::Multiline> Multilines;  // new ones; those with bridges have positions only
    };
    enum class ExitCode : std::uint32_t {
        Success = 0,
        EmptyInput = 1,
        InvalidMaxDistanceToMerge = 2,
        InvalidMaxSegmentLength = 3,
        ChainingFailed = 4,  // reserved: links always make chains
        ExceptionOccurred = 5,
    };
    static Container::Result<Output, ExitCode> Compute(const Input& iParam);
};

}  // namespace kyl::Algo::Fusion
