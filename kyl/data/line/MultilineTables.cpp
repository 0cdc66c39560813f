#include "kyl/data/line/MultilineTables.h"

#include <utility>

#include "kyl/data/line/GMultiLine.h"

namespace kyl::Data::Line {

Collection::TableSimpleOf<GMultiLine> ToGMultiLineTable(const std::vector<Multiline>& lines) {
    Collection::TableSimpleOf<GMultiLine> table;
    table.Reserve(std::uint32_t(lines.size()));
    for (Multiline handle : lines) table.Add(&handle.Convert());
    return table;
}

std::vector<Multiline> ToMultilineVector(Collection::TableSimpleOf<GMultiLine>& table) {
    std::vector<Multiline> lines;
    lines.reserve(table.size());
    for (GMultiLine*& line : table) lines.emplace_back(std::exchange(line, nullptr));
    table.Clear();
    return lines;
}

std::unique_ptr<GMultiLine> MoveToUniqueGMultiLine(Multiline& line) {
    return std::make_unique<GMultiLine>(std::move(line.Convert()));
}

Collection::TableSimpleDOf<GMultiLine> MoveToGMultiLineTable(std::vector<Multiline>&& lines) {
    Collection::TableSimpleDOf<GMultiLine> table;
    table.Reserve(std::uint32_t(lines.size()));
    for (Multiline& line : lines) table.Add(MoveToUniqueGMultiLine(line).release());
    lines.clear();
    return table;
}

}  // namespace kyl::Data::Line
