#pragma once

#include "kyl/data/line/GMultiLine.h"
#include "kyl/data/line/Multiline.h"

namespace kyl::Algo::DesignLine {

// For the algorithms that take polylines by their handles. It only borrows.
inline Multiline HandleOf(const GMultiLine& line) {
    return Multiline(const_cast<GMultiLine*>(&line), Data::Conversion::DontTakeOwnership());
}

}  // namespace kyl::Algo::DesignLine
