// Between the polylines of the sections along a curve and the handles of the algorithms that they call.
#pragma once

#include "kyl/data/line/GMultiLine.h"
#include "kyl/data/line/Multiline.h"

namespace kyl::Algo::Section {

inline const Multiline ViewOf(const GMultiLine& line) {
    return Multiline(const_cast<GMultiLine*>(&line), Data::Conversion::DontTakeOwnership());
}

}  // namespace kyl::Algo::Section
