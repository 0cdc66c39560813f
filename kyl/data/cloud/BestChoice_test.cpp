#include "kyl/data/cloud/BestChoice.h"

#include <gtest/gtest.h>

#include <limits>
#include <vector>

#include "kyl/platform/table/TableCluster.h"
#include "kyl/platform/table/TableSimple.h"

namespace kyl::Algo::Toolbox {
namespace {

TEST(BestChoice, Ranks) {
    const double nan = std::numeric_limits<double>::quiet_NaN();
    const std::vector<BestChoice> source = {{2.0, 1}, {nan, 2}, {5.0, 3}, {2.0, 4}, {-1.0, 5}, {2.0, 0}};
    struct {
        short Descending, TieBreak;
        std::vector<std::uint64_t> Expected;
    } const cases[] = {
        {1, 1, {3, 4, 1, 0, 5, 2}},
        {0, 1, {5, 0, 1, 4, 3, 2}},
        {-1, 2, {3, 1, 4, 0, 5, 2}},
    };
    for (const auto& [descending, tieBreak, expected] : cases) {
        std::vector<BestChoice> choices = source, unsorted = source;
        Collection::TableClusterOf<BestChoice> table;
        Collection::TableSimpleOf<BestChoice> pointers;
        for (BestChoice& choice : unsorted) {
            table.New(choice);
            pointers.Add(&choice);
        }
        BestChoice::Sort(choices.data(), int(choices.size()), descending, tieBreak);
        BestChoice::Sort(table, descending, tieBreak);
        BestChoice::Sort(pointers, descending, tieBreak);
        for (std::size_t i = 0; i < expected.size(); ++i) {
            EXPECT_EQ(choices[i].Index, expected[i]);
            EXPECT_EQ(table[i].Index, expected[i]);
            EXPECT_EQ(pointers[i]->Index, expected[i]);
        }
    }
}

}  // namespace
}  // namespace kyl::Algo::Toolbox
