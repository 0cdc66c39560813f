#include "kyl/data/line/ToMultilines.h"

#include "kyl/data/line/GMultiLine.h"

namespace kyl::Data::Conversion {

std::vector<Multiline> ToMultilines(const Collection::TableSimpleOf<GMultiLine>& table) {
    std::vector<Multiline> handles;
    handles.reserve(table.size());
    for (GMultiLine* line : table) handles.emplace_back(line, DontTakeOwnership{});
    return handles;
}

}  // namespace kyl::Data::Conversion
