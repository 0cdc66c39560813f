/*
 * Drives the queue with random inserts, cost changes and pops, and compares each popped record
 * with the first pair of a std::set that mirrors the waiting ones. The index as tie-break keeps
 * the pairs distinct, so equal costs still have one right order.
 */
#include "kyl/platform/table/BandedPriorityQueue.h"

#include <gtest/gtest.h>

#include <cmath>
#include <set>

#include "kyl/testing/Random.h"

namespace kyl::Collection {
namespace {

TEST(BandedPriorityQueue, AgreesWithASortedSetWhileCostsChange) {
    struct Record {
        double Cost = 0.0, TieBreak = 0.0;
        std::uint32_t Index = 0;
        std::uint16_t Band = 0;
    };
    std::vector<Record> records(500);
    BandedPriorityQueue<Record> queue;
    std::set<std::pair<double, double>> waiting;
    const auto pop = [&] {
        const Record* const cheapest = queue.Pop();
        EXPECT_EQ(std::pair(cheapest->Cost, cheapest->TieBreak), *waiting.begin());
        waiting.erase(waiting.begin());
    };

    Testing::Random random(1);
    // Values at the edges of the bands: as floats, 1e-300 falls to 0, while 1e300 and infinity are
    // capped and share a band.
    const double extremes[] = {0.0, -0.0, 1e-300, 1e300, INFINITY};
    for (int step = 0; step < 20000; ++step) {
        const std::size_t i = random() % records.size();
        // Must precede the new cost, since the set finds the record by its old one.
        const bool waits = step > 0 && waiting.erase({records[i].Cost, double(i)});
        // The costs creep upwards, as those of collapses do, and are often equal.
        records[i].Cost = random() % 50 == 0 ? extremes[random() % 5] : 1.0 + step / 2000 + random() % 400 / 100.0;
        records[i].TieBreak = double(i);
        waits ? queue.Update(&records[i]) : queue.Insert(&records[i]);
        waiting.emplace(records[i].Cost, double(i));
        if (step > 1000 && step % 3 == 0) pop();
        ASSERT_EQ(queue.size(), waiting.size());
    }
    while (!waiting.empty()) pop();
    EXPECT_TRUE(queue.empty());
}

}  // namespace
}  // namespace kyl::Collection
