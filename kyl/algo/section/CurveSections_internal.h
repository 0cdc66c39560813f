// Between the tables of the sections along a curve and the handles of the algorithms that they call.
#pragma once

#include <vector>

#include "kyl/data/line/GMultiLine.h"
#include "kyl/data/line/Multiline.h"

namespace kyl::Algo::Section {

inline const Multiline ViewOf(const GMultiLine& line) {
    return Multiline(const_cast<GMultiLine*>(&line), Data::Conversion::DontTakeOwnership());
}

// The handles are left with empty polylines.
inline GMultiLine::MultiLineTable MoveToTable(std::vector<Multiline>& lines) {
    GMultiLine::MultiLineTable table;
    table.Reserve(std::uint32_t(lines.size()));
    for (Multiline& line : lines) table.Add(new GMultiLine(std::move(line.Convert())));
    return table;
}

}  // namespace kyl::Algo::Section
