// Handles of polylines, borrowed or copied. The argument finds these functions: they need no using line.
#pragma once

#include <vector>

#include "kyl/data/line/GMultiLine.h"
#include "kyl/data/line/Multiline.h"

namespace kyl::Data::Line {

// For the algorithms that read polylines through their handles. It only borrows: the line must outlive it.
inline Multiline HandleOf(const GMultiLine& line) {
    return Multiline(const_cast<GMultiLine*>(&line), Conversion::DontTakeOwnership());
}

// Copies that share nothing with the originals.
inline std::vector<Multiline> Clones(const std::vector<Multiline>& lines) {
    std::vector<Multiline> clones;
    for (const Multiline& line : lines) clones.push_back(line.Clone());
    return clones;
}

}  // namespace kyl::Data::Line
