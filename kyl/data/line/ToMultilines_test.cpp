#include "kyl/data/line/ToMultilines.h"

#include <gtest/gtest.h>

#include "kyl/data/line/GMultiLine.h"

namespace kyl::Data::Conversion {
namespace {

TEST(ToMultilines, HandlesEditThePolylinesAndLeaveThemToTheTable) {
    GMultiLine::MultiLineTable table;
    EXPECT_TRUE(ToMultilines(table).empty());

    table.Add(new GMultiLine{GPointDouble(0, 0, 0)});
    table.Add(new GMultiLine{GPointDouble(1, 0, 0)});
    ToMultilines(table).at(1).InsertBack({2, 0, 0}, 0.0);
    EXPECT_EQ(table[0]->GetPointCount(), 1u);
    EXPECT_EQ(table[1]->GetLength(), 1.0);
}

}  // namespace
}  // namespace kyl::Data::Conversion
