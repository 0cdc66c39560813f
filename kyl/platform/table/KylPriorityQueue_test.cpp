/*
 * Checks the heap against a plain search through its records while costs change at random, and
 * then pins down how equal records behave.
 */
#include "kyl/platform/table/KylPriorityQueue.h"

#include <gtest/gtest.h>

#include <algorithm>

#include "kyl/testing/Random.h"

namespace kyl::Collection {
namespace {

struct Record {
    double Cost = 0.0, TieBreak = 0.0;
    std::uint32_t Index = 0;
    bool InQueue = false;
};
using Queue = KylPriorityQueue<Record>;

TEST(KylPriorityQueue, GivesOutTheCheapestWhileCostsChange) {
    Testing::Random random(1);
    std::vector<Record> records(200);
    Queue queue;
    for (int step = 0; step < 5000; ++step) {
        Record& record = records[random() % records.size()];
        // Only 60 different pairs of keys for 200 records, so ties are frequent.
        record.Cost = double(random() % 20);
        record.TieBreak = double(random() % 3);
        if (record.InQueue)
            queue.Update(&record);
        else
            record.InQueue = queue.Insert(&record);
        // The record of this step was just inserted or updated, so Pop never meets an empty queue.
        if (step % 3 != 0) continue;
        Record* const first = queue.Pop();
        first->InQueue = false;
        EXPECT_EQ(first->Index, Queue::NoIndex);
        for (const Record& other : records)
            ASSERT_FALSE(other.InQueue &&
                         std::pair(other.Cost, other.TieBreak) < std::pair(first->Cost, first->TieBreak));
    }
    EXPECT_EQ(queue.size(), std::ranges::count_if(records, [](const auto& r) { return r.InQueue; }));
}

TEST(KylPriorityQueue, EqualRecordsDoNotPassEachOther) {
    std::vector<Record> records(4);
    Queue queue;
    for (Record& record : records) queue.Insert(&record);
    EXPECT_EQ(records[3].Index, 4u);
    // Record 0 sinks from position 1. Records 1 and 2 are equal there, and the right child is
    // taken only if it is strictly cheaper.
    records[0].Cost = 1.0;
    queue.Update(&records[0]);
    EXPECT_EQ(queue.Pop(), &records[1]);  // the left child
}

}  // namespace
}  // namespace kyl::Collection
