// Joins polylines whose ends meet into longer ones, and closes those that come back to their start. Where more than two
// ends meet, the polylines that stand first are joined first.
//
// Closed polylines are copied and stay apart. What is too small to be seen at the distance given, and meets nothing, is
// dropped, and so is a single segment that only runs back over the one before. The input doesn't change.
#pragma once

#include <cstdint>
#include <vector>

#include "kyl/data/line/Multiline.h"
#include "kyl/math/Tolerances.h"
#include "kyl/platform/Result.h"

namespace kyl::Algo::Fusion {

class MergeMultilines {
public:
    struct Input {
        const std::vector<Data::Line::Multiline>& Multilines;
        double MaxDistanceToMerge = Math::Utility::s_AbsoluteAccuracy;  // points so near become one; above 0
        bool FillUsedMultilinesIndex = false;
    };
    struct Output {
        std::vector<Data::Line::Multiline> Multilines;  // new ones; their vertices keep values and extra data
        // If asked for, and there is a result: for each input with points, the result nearest to its middle vertex.
        std::vector<std::uint32_t> UsedMultilinesIndex;
    };
    enum class ExitCode : std::uint32_t {
        Success = 0,
        EmptyInput = 1,
        InvalidMaxDistanceToMerge = 2,
        ExceptionOccurred = 3
    };
    static Container::Result<Output, ExitCode> Compute(const Input& iParam);
};

}  // namespace kyl::Algo::Fusion
