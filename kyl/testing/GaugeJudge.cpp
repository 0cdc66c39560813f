/*
 * Runs an operation with a gauge, notes the processor time at each move, and compares the gauge
 * with the share of work done. Run fills the moves and the total work, which MeanOff and
 * FollowingStopAt both need.
 */
#include "kyl/testing/GaugeJudge.h"

#include <gtest/gtest.h>
#include <time.h>

#include <algorithm>
#include <cmath>

#include "kyl/foundation/Exceptions.h"
#include "kyl/testing/Threads.h"

namespace kyl::Testing {
namespace {

double GetProcessorTime() {
    timespec time{};
    clock_gettime(CLOCK_PROCESS_CPUTIME_ID, &time);  // of all threads
    return double(time.tv_sec) + 1e-9 * double(time.tv_nsec);
}

constexpr int Tries = 5;  // on a machine that does other work, too

}  // namespace

void GaugeJudge::Run() {
    m_Moves.clear();
    const double start = GetProcessorTime();
    Thermometer gauge(General::KylString(), [&](double position, const General::KylString&) {
        m_Moves.push_back({GetProcessorTime() - start, position});
    });
    // On one thread, processor time grows in step with the operation's progress.
    RunOnThreads(1, [&] { m_Operation(&gauge); });
    m_Work = GetProcessorTime() - start;
    m_End = gauge.GetPosition();
}

double GaugeJudge::MeanOff() const {
    constexpr int Samples = 1000;
    double sum = 0.0, position = 0.0;
    auto next = m_Moves.begin();
    for (int i = 0; i < Samples; ++i) {
        const double share = (i + 0.5) / Samples;
        // Moves are in order of time, so one pass serves all samples. A gauge that jumps from 0 to
        // 1 at half the work is off by 0.25 on average.
        for (; next != m_Moves.end() && next->work <= share * m_Work; ++next) position = next->position;
        sum += std::abs(position - share);
    }
    return sum / Samples;
}

void GaugeJudge::ExpectEven(double mostOff) {
    // Starts at the limit so that at least one run takes place.
    double off = mostOff;
    for (int i = 0; i < Tries && off >= mostOff; ++i) {
        Run();
        EXPECT_TRUE(std::ranges::is_sorted(m_Moves, {}, &Move::position));
        EXPECT_EQ(m_End, 1.0);
        off = MeanOff();
    }
    EXPECT_LT(off, mostOff);
}

double GaugeJudge::FollowingStopAt(double place) {
    // Stays so if the gauge never reaches the place; then the whole operation counts as following.
    double stopped = GetProcessorTime();
    Thermometer gauge(General::KylString(), [&](double position, const General::KylString&) {
        if (position < place || gauge.IsStopRequested()) return;
        stopped = GetProcessorTime();
        gauge.RequestStop();
    });
    // Requested before the start, so the callback leaves the time above as it is.
    if (place == 0.0) gauge.RequestStop();
    try {
        RunOnThreads(1, [&] { m_Operation(&gauge); });
    } catch (const Exception::E_Escape&) {
    }
    return (GetProcessorTime() - stopped) / m_Work;
}

void GaugeJudge::ExpectHeedsStops(double mostThatFollows) {
    if (m_Work == 0.0) Run();
    for (const double place : {0.0, 0.2, 0.5, 0.8}) {
        double follows = FollowingStopAt(place);
        // Counts from 1, as the first try is done already.
        for (int i = 1; i < Tries && follows >= mostThatFollows; ++i) {
            Run();  // the machine may have become slower since
            follows = FollowingStopAt(place);
        }
        EXPECT_LT(follows, mostThatFollows) << "after a stop at " << place;
    }
}

}  // namespace kyl::Testing
