// Judges the gauge of any long operation: what a progress bar shows, and how soon a Cancel button is answered.
//
//     GaugeJudge judge([&](Thermometer* gauge) { MeshOffset::Compute({mesh, 0.1, .ProgressBar = gauge}); });
//     judge.ExpectEven();
//     judge.ExpectHeedsStops();
//
// Work is measured in processor time on one thread, and only against that of the same operation, so a slow machine
// changes nothing. A busy one may spoil a run, so each has some tries. Give it work for some 50 ms or more.
#pragma once

#include <functional>
#include <utility>
#include <vector>

#include "kyl/platform/Progress.h"

namespace kyl::Testing {

class GaugeJudge {
public:
    using Operation = std::function<void(Thermometer*)>;  // E_Escape may come out of it

    explicit GaugeJudge(Operation operation) : m_Operation(std::move(operation)) {}

    // The gauge never falls, ends at 1, and on average is off the share of the work that is done by less than that.
    void ExpectEven(double mostOff = 0.25);  // 0.5 for a gauge that stands at either end
    // After a stop at the start, and at some places on the way, little of the work still follows.
    void ExpectHeedsStops(double mostThatFollows = 0.4);

private:
    struct Move {
        double work;      // done so far
        double position;  // that the gauge shows from then on
    };

    void Run();
    double MeanOff() const;
    double FollowingStopAt(double place);  // the share of the work

    Operation m_Operation;
    std::vector<Move> m_Moves;
    double m_Work = 0.0;  // in all
    double m_End = 0.0;   // where the gauge was left
};

}  // namespace kyl::Testing
