// The solver's small tools: texts, progress, random numbers and sorting.
#include "kyl/algo/fieldremesher/field/ParallelSort_internal.h"
#include "kyl/algo/fieldremesher/field/Pcg32_internal.h"
#include "kyl/algo/fieldremesher/field/SolverLog_internal.h"
#include "kyl/algo/fieldremesher/field/SolverProgress_internal.h"
#include "kyl/testing/FloatMeshes.h"

namespace kyl::Algo::FieldRemesher {
namespace {

using namespace Testing;
using namespace Testing::FloatMeshes;

// The times lie on and just past the limits between units: 12 hours stay hours, while 13 hours
// become 13 / 12, about 1.1 days. In the sizes, 2^61 bytes are 2^11 PiB, as there is no larger
// unit to go to.
TEST(SolverLog, Formats) {
    for (const auto& [time, text] : {std::pair(1000.0, "1000.0ms"),
                                     {1000.5, "1.0s"},
                                     {90'000.0, "1.5m"},
                                     {43'200'000.0, "12.0h"},
                                     {46'800'000.0, "1.1d"},
                                     {-5.0, "-5.0ms"},
                                     {NAN, "inf"}})
        EXPECT_EQ(format_duration(time), text);
    for (const auto& [size, text] :
         {std::pair(0ull, "0 B"), {1024, "1024 B"}, {1536, "1.5 KiB"}, {1ull << 61, "2048.0 PiB"}})
        EXPECT_EQ(format_memory(size), text);
    EXPECT_EQ(format_duration(1500, true), "1.5000s");
}

// The first "a" opens step 0 and the second adds to it, which makes 0.5. "b" opens step 1, and its
// share of 3 is cut to one whole step, hence 2.
TEST(SolverProgress, EachMessageIsAStep) {
    Thermometer gauge;
    FieldRemesherProgress bar(&gauge);
    bar.StartPhase("Work", 4);
    const ProgressSink sink = SinkOf(&bar);
    for (const auto& [message, value, steps] : {std::tuple("a", -0.25f, 0.25), {"a", -0.25f, 0.5}, {"b", -3.0f, 2.0}}) {
        sink(message, value);
        EXPECT_DOUBLE_EQ(gauge.GetPosition(), steps / 4);
    }
    // Eight full blocks report an eighth each, however the loop is divided, so "c" fills the third
    // step. Eighths add up exactly in a float.
    ForEachIndex(8 * ProgressBlock, sink, "c", [](std::uint32_t) {});
    EXPECT_DOUBLE_EQ(gauge.GetPosition(), 3.0 / 4);
}

TEST(Pcg32, JumpsToWhereDrawingLeads) {
    pcg32 drawn, jumped;
    EXPECT_EQ(drawn.next_uint32(), 0x152CA78Du);
    // With the draw above, these make 1234 in all, as many as the jump skips.
    for (int i = 1; i < 1234; ++i) drawn.next_uint32();
    jumped.advance(1234);
    EXPECT_EQ(jumped.next_uint32(), drawn.next_uint32());
}

// Nine keys for 5000 records make many ties. The sort compares keys only, but the check compares
// whole pairs, so it also fails if the ascending second numbers of a tie got mixed up.
TEST(ParallelSort, KeepsTheOrderOfEqualRecords) {
    pcg32 random;
    std::vector<std::pair<std::uint32_t, int>> records;
    for (int i = 0; i < 5000; ++i) records.emplace_back(random.next_bounded(9), i);
    sort_records(
        records, [](const auto& a, const auto& b) { return a.first < b.first; }, true);
    EXPECT_TRUE(std::ranges::is_sorted(records));
}

}  // namespace
}  // namespace kyl::Algo::FieldRemesher
