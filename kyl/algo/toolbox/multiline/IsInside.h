// Whether a point lies inside a closed polyline, when both are seen along a direction. The polyline needn't be flat.
//
// The part of the polyline that is nearest to the point decides; so for one that is seen to cross itself, the answer is
// the side of that part. Spikes and bridges without width bound nothing. A call walks the whole polyline.
#pragma once

#include <cstdint>

#include "kyl/Fwd.h"

namespace kyl::Algo::MultilineToolbox {

// How the polyline turns when the direction points at the viewer. The wrong one swaps inside and outside.
enum class Orientation : std::uint32_t { Clockwise = 0, CounterClockwise = 1, Auto = 2 };

enum class ExitCodeIsInside : std::uint32_t {
    NotClosed = 0,
    Inside = 1,
    OnMultiline = 2,  // within the absolute accuracy
    Outside = 3,      // also for a null direction
};

ExitCodeIsInside IsInside(const Multiline& line, const GPointDouble& point, const GVector3& direction,
                          Orientation orientation);

}  // namespace kyl::Algo::MultilineToolbox
