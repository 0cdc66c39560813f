// Turns unordered points that sample curves, such as a section of a scan, into polylines: a chain grows at its ends by
// the nearest free point, and when that is too far the next chain begins.
//
//     const auto [output, code] = CloudExtractChainMultiline::Compute({.Cloud = section, .MaxChainingDistance = 0.5});
//
// Points that have no other within the chaining distance are dropped without notice, except that the last one may come
// out as a polyline of one point. So are points that aren't finite; and reorganising may drop a point that it has cut
// off.
//
// A million points take some seconds, and with Reorder 100,000. Where points fill an area, Anywhere and Reorder cut and
// join their chains again and again, and 20,000 points take some seconds, unless the chaining distance is 0.
#pragma once

#include <cstdint>
#include <vector>

#include "kyl/data/line/Multiline.h"
#include "kyl/Fwd.h"
#include "kyl/platform/Result.h"

namespace kyl::Algo::Extraction {

struct CloudExtractChainMultiline {
    enum class Closing : std::uint32_t {
        NoClosing = 0,
        FullClosing = 1,
        LimitedClosing = 2,  // polylines of more than 10 points whose ends are nearer than the chaining distance
    };
    struct Insertion {
        enum : std::int32_t {
            AtEnds = 0,    // of the current chain only
            Anywhere = 1,  // in the chain that holds the nearest point; chains may be split and joined for it
            Reorder = 2,   // also shortens the way through each chain, cuts it at gaps, and joins near ends
        };
    };
    struct Input {
        const PointCloud& Cloud;
        // Between consecutive points, 0 for any. Where points don't lie in a row, a few steps may come out longer.
        double MaxChainingDistance = 0.0;
        // A vertex so near to the one before is skipped. 0: the absolute accuracy; below 0: none is.
        double PointAccuracy = 0.0;
        bool IsCalculIn3D = true;  // else distances are taken in x and y alone
        Closing ClosingStrategy = Closing::NoClosing;
        std::int32_t InsertionStrategy = Insertion::AtEnds;
        Thermometer* ProgressBar = nullptr;
    };
    struct Output {
        std::vector<Multiline> Multilines;  // none on failure
    };
    enum class ExitCode : std::uint32_t {
        Success = 0,
        NotEnoughPoints = 1,  // fewer than two
        NoChain = 3,
        UnexpectedError = 5,  // or a requested stop
    };
    static Container::Result<Output, ExitCode> Compute(const Input& iParam);
};

}  // namespace kyl::Algo::Extraction
