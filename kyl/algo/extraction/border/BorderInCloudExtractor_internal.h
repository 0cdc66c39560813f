// What the sources of BorderInCloudExtractor share.
#pragma once

#include <algorithm>
#include <cmath>
#include <numbers>
#include <string_view>
#include <vector>

#include "kyl/algo/extraction/border/BorderInCloudExtractor.h"
#include "kyl/data/line/Multiline.h"
#include "kyl/foundation/DebugToolsManager.h"
#include "kyl/foundation/TBBHelper.h"
#include "kyl/math/Scalars_internal.h"
#include "kyl/math/Tolerances.h"

namespace kyl::Algo::Extraction::Details {

using Extractor = BorderInCloudExtractor;
using Index = Extractor::Index;
using Neighborhood = Extractor::CylindricNeighborhood;
using Math::Utility::s_AbsoluteAccuracy;
using Math::Utility::s_AbsoluteAccuracySquare;
using Multithread::Indices;
namespace TBBHelper = Multithread::TBBHelper;

constexpr double FullTurn = 2.0 * std::numbers::pi;

template <class... Args>
void LogError(std::string_view format, const Args&... args) {
    DebugTool::DebugToolsManager::GetInstance().Log().LogFormatted(Log::Verbosity::Error, format, args...);
}

// What IsOnBorder is to do beside the usual.
struct BorderTest {
    bool Permute = false, Filter = false;
    // Left null by default, which means the neighbours found on the way are not handed back to the
    // caller.
    Neighborhood* Around = nullptr;  // receives the neighbours
    bool CheckVoxel = false;
    double VoidAngle = Extractor::VoidAngle;
    bool CountAll = false;
    double Radius = Extractor::DefaultRadius;
    Extractor::Controller TimeOut = nullptr;
};
// The two overloads differ in more than the first argument: this one by index passes a null just
// before CountAll, a parameter the overload by place does not have. Several neighbouring arguments
// are plain bools, so a change in the order of IsOnBorder's parameters can still compile and must
// be followed here by hand.
inline bool TestBorder(const Extractor& extractor, Index point, const BorderTest& test) {
    return extractor.IsOnBorder(point, test.Permute, test.Filter, test.Around, test.CheckVoxel,
                                Extractor::LeastNeighbors, test.VoidAngle, nullptr, test.CountAll, test.Radius,
                                test.TimeOut);
}
inline bool TestBorder(const Extractor& extractor, const GPointDouble& place, const BorderTest& test) {
    return extractor.IsOnBorder(place, test.Permute, test.Filter, test.Around, test.CheckVoxel,
                                Extractor::LeastNeighbors, test.VoidAngle, test.CountAll, test.Radius, test.TimeOut);
}

// How FollowBorder is to go; see there.
struct BorderWalk {
    // Null leaves it to the extractor to search for a seed.
    const GPointDouble* Seed = nullptr;
    bool CorrectBorders = false;
    const Extractor::DrawCallback* Draw = nullptr;
    double TimeOutInMinutes = 0.0;
    Thermometer* Progress = nullptr;
    // Null: the extractor's own.
    std::vector<Extractor::Border>* Borders = nullptr;
    Extractor::IndexSet* Corrected = nullptr;
    Extractor::IndexSet* Failed = nullptr;
    double MaximumLength = -1.0;  // of one border; 0 or less: any
    bool Repair = true;
};
inline Extractor::Border WalkBorder(Extractor& extractor, const BorderWalk& how) {
    return extractor.FollowBorder(how.Seed, how.CorrectBorders, how.Draw, how.TimeOutInMinutes, how.Progress,
                                  how.Borders, how.Corrected, how.Failed, nullptr, how.MaximumLength, how.Repair);
}

// Without a controller nothing is ever late.
inline bool IsLate(Extractor::Controller timeOut) { return timeOut && timeOut->HasTimedOut(); }

// For loops whose steps are too short to read the clock at each.
class Watch {
public:
    Watch(Extractor::Controller timeOut, int stepsBetween) : m_TimeOut(timeOut), m_StepsBetween(stepsBetween) {}
    // With stepsBetween = 3, calls one to three return false unread, and the fourth resets the
    // count and reads the clock. A late answer is not remembered: the next three calls say false
    // again, so a loop must leave at the first true. The count is a plain int, so each thread
    // needs its own Watch.
    bool IsLate() {
        if (++m_Steps <= m_StepsBetween) return false;
        m_Steps = 0;
        return Details::IsLate(m_TimeOut);
    }

private:
    Extractor::Controller m_TimeOut;
    int m_StepsBetween, m_Steps = 0;
};

// What a test that takes some microseconds says of 0 to count - 1, on all cores.
template <class Test>
auto TestEach(std::size_t count, const Test& test, Thermometer* progress = nullptr) {
    using Answer = decltype(test(count));
    // A vector of bool packs its elements into shared words, and threads writing neighbouring
    // answers would race; as char each answer has its own memory. The caller thus gets a vector of
    // char for a bool test. Other answer types must be default constructible.
    std::vector<std::conditional_t<std::is_same_v<Answer, bool>, char, Answer>> answers(count);
    TBBHelper::ParallelForEach(
        Indices(0, count, 16), [&](std::size_t i) { answers[i] = test(i); }, progress);
    return answers;
}

inline void RemoveLast(Multiline& line, Extractor::Path& path) {
    line.RemoveBack();
    // Guarded because pop_back on an empty vector is undefined.
    if (!path.empty()) path.pop_back();
}

// The failed points, then the corrected ones, each in order.
inline std::vector<Index> ListFlagged(const Extractor::IndexSet& failed, const Extractor::IndexSet& corrected) {
    std::vector<Index> list;
    for (const auto* const set : {&failed, &corrected}) {
        // The iterator returned marks where this set begins, even after a reallocation, so the
        // sort leaves the earlier set alone: failed {7, 2} and corrected {9, 1} give 2, 7, 1, 9.
        // An index in both sets is listed twice.
        const auto first = list.insert(list.end(), set->begin(), set->end());
        std::sort(first, list.end());
    }
    return list;
}

}  // namespace kyl::Algo::Extraction::Details
