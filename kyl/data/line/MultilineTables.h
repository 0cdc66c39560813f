// Between lists of polyline handles and tables of pointers to polylines. Both keep the order.
#pragma once

#include <memory>
#include <vector>

#include "kyl/data/line/Multiline.h"
#include "kyl/platform/table/TableSimple.h"

namespace kyl::Data::Line {

// The table borrows the polylines from the handles.
Collection::TableSimpleOf<GMultiLine> ToGMultiLineTable(const std::vector<Multiline>& lines);

// The handles take the polylines over, and the table is empty then.
std::vector<Multiline> ToMultilineVector(Collection::TableSimpleOf<GMultiLine>& table);

// The vertices move into a new polyline, and the handle is left with an empty one, as are all that share it.
std::unique_ptr<GMultiLine> MoveToUniqueGMultiLine(Multiline& line);
// The same for each handle of a list, which is empty then. The table owns the polylines.
Collection::TableSimpleDOf<GMultiLine> MoveToGMultiLineTable(std::vector<Multiline>&& lines);

}  // namespace kyl::Data::Line
