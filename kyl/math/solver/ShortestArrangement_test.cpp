/*
 * Tests the pairing by exchange through both overloads: small sets go to the centred one for
 * GPointDouble, the others to the one for GPointSimple. The tables hold addresses of points in
 * local vectors, and only these addresses are reordered. So the vectors must keep their storage
 * while a table is in use.
 */
#include "kyl/math/solver/ShortestArrangement.h"

#include <gtest/gtest.h>

#include <algorithm>

#include "kyl/math/GPointSimple.h"
#include "kyl/testing/Random.h"

namespace kyl::General::Util1 {
namespace {

using Collection::TableSimpleOf;
using Order = std::vector<std::uint64_t>;

template <class Point>
TableSimpleOf<Point> Table(std::vector<Point>& points) {
    TableSimpleOf<Point> table;
    for (Point& p : points) table.Add(&p);
    return table;
}

TEST(ShortestArrangement, SmallSets) {
    struct Case {
        const char* Name;
        std::vector<GPointDouble> A, B;
        unsigned Options;
        Order Expected;
    };
    // The case moved away depends on the centring: without it both pairings sum to 180, as 91 + 89
    // or 90 + 90, and nothing would be exchanged.
    for (auto& [name, a, b, options, expected] : {
             Case{"crossed", {{0, 0, 0}, {1, 0, 0}}, {{1, 0, 0}, {0, 0, 0}}, 0, {1, 0}},
             Case{"crossed, no distance of 0", {{0, 0, 0}, {1, 0, 0}}, {{1, 0, 0}, {0, 0, 0}}, 4, {0, 1}},
             Case{"moved away", {{0, 0, 0}, {1, 0, 0}}, {{91, 0, 0}, {90, 0, 0}}, 0, {1, 0}},
             Case{"height doesn't count", {{0, 0, 0}, {1, 0, 9}}, {{0, 0, 9}, {1, 0, 0}}, 0, {0, 1}},
             Case{"height counts", {{0, 0, 0}, {1, 0, 9}}, {{0, 0, 9}, {1, 0, 0}}, 2, {1, 0}},
             Case{"one, and one too many", {{0, 0, 0}}, {{5, 5, 5}, {0, 0, 0}}, 0, {0}},
         }) {
        SCOPED_TRACE(name);
        auto from = a, to = b;
        auto tableB = Table(to);
        // The leftover 77 shows that the result replaces what order held.
        Order order = {77};
        ShortestArrangement(Table(from), tableB, order, options);
        EXPECT_EQ(order, expected);
        ASSERT_EQ(tableB.size(), a.size());
        for (std::size_t i = 0; i < order.size(); ++i) EXPECT_EQ(tableB[i], &to[order[i]]);
    }
}

// A shuffled copy, slightly disturbed, finds its partners again.
TEST(ShortestArrangement, FindsPartnersAgain) {
    Testing::Random generator(1);
    std::vector<GPointSimple> a, b;
    for (int i = 0; i < 100; ++i) a.emplace_back(float(i % 10), float(i / 10), 0.0f);
    Order place(100);
    for (std::size_t i = 0; i < 100; ++i) place[i] = i;
    std::shuffle(place.begin(), place.end(), generator);
    // The shift is at most 0.02 in x and 0.06 in y, while neighbours in a are 1 apart.
    for (const std::uint64_t i : place) b.push_back(a[i] + GVector3(0.01 * double(i % 3), -0.01 * double(i % 7), 0.0));
    auto tableB = Table(b);
    Order order;
    ShortestArrangement(Table(a), tableB, order, 0);
    double sum = 0.0;
    for (std::size_t i = 0; i < 100; ++i) {
        EXPECT_EQ(tableB[i], &b[order[i]]);
        sum += (*tableB[i] - a[i]).Length();
        for (std::size_t j = 0; j < i; ++j) {  // no exchange is left that pays
            const double now = (*tableB[i] - a[i]).Length() + (*tableB[j] - a[j]).Length();
            // The factor leaves room for exchanges that gain too little for the search to make
            // them.
            EXPECT_GE((*tableB[i] - a[j]).Length() + (*tableB[j] - a[i]).Length(), now * 0.9999);
        }
    }
    // The true partners would sum to less than 6.4, but exchanging pairs may end in a longer
    // arrangement.
    EXPECT_LT(sum, 40.0);
}

TEST(ShortestArrangement, PartnersInOnePlaceArePartedOnRequest) {
    std::vector<GPointSimple> a = {{0, 0, 0}, {5, 0, 0}}, b = {{0, 0, 0}, {6, 0, 0}};
    // Keeping the order costs 0 + 1, exchanging costs 6 + 5; option 4 accepts the longer sum to be
    // rid of the 0.
    for (const auto& [options, expected] : {std::pair(0u, Order{0, 1}), std::pair(4u, Order{1, 0})}) {
        auto table = Table(b);
        Order order;
        ShortestArrangement(Table(a), table, order, options);
        EXPECT_EQ(order, expected);
    }
}

}  // namespace
}  // namespace kyl::General::Util1
