#include "kyl/foundation/Algorithm.h"

#include <gtest/gtest.h>
#include <oneapi/tbb/task_group.h>

#include <atomic>
#include <new>
#include <thread>

#include "kyl/foundation/Configuration.h"
#include "kyl/foundation/DebugToolsManager.h"
#include "kyl/foundation/Exceptions.h"
#include "kyl/foundation/TBBHelper.h"
#include "kyl/foundation/Tracker.h"
#include "kyl/math/GPointDouble.h"
#include "kyl/platform/MemoryFailures_internal.h"
#include "kyl/platform/Progress.h"
#include "kyl/platform/Text.h"
#include "kyl/testing/DebugTools.h"
#include "kyl/testing/HandledExceptions.h"
#include "kyl/testing/Threads.h"

namespace kyl::Algo {
namespace {

struct Halve {
    enum class ExitCode : std::uint8_t { Success, TooSmall, UnexpectedError };
    struct Input {
        double Value = 0.0;
        General::KylString Name{};
        std::optional<GPointDouble> Centre{};
        General::Thermometer* ProgressBar = nullptr;
    };
    static Result<double, ExitCode> Compute(const Input& iParam);
};

Result<double, Halve::ExitCode> Run(const Halve::Input& iParam) {
    if (iParam.Value > 100) throw Exception::TopologyError();
    if (iParam.Value < 1) return {{}, Halve::ExitCode::TooSmall};
    return {iParam.Value / 2, Halve::ExitCode::Success};
}

Result<double, Halve::ExitCode> Halve::Compute(const Input& iParam) {
    KYL_TRACE(iParam.Value, iParam.Name, iParam.Centre, iParam.ProgressBar);
    return RunAlgorithm(ExitCode::UnexpectedError, Run, iParam);
}

int CountEvaluated(int& evaluated) {
    KYL_TRACE(++evaluated);
    return evaluated;
}

void WithoutArguments() { KYL_TRACE(); }

TEST(Algorithm, TracesItsCall) {
    const std::string halve = "kyl::Algo::{anonymous}::Halve::Compute ( ";
    int evaluated = 0;
    EXPECT_EQ(CountEvaluated(evaluated), 0);
    {
        const Testing::DebugToolsOn tools;
        Halve::Compute({.Value = 3, .Name = "100% {} %s"});
        Halve::Compute({.Value = 1.0 / 3, .Centre = GPointDouble(1, 2.5, 3)});
        WithoutArguments();
        EXPECT_EQ(CountEvaluated(evaluated), 1);
        const std::string nothing = ", iParam.ProgressBar=(pointer)nullptr )\n";
        EXPECT_EQ(tools.Trail(),
                  halve + "iParam.Value=3, iParam.Name=100% {} %s, iParam.Centre=(optional)nullopt" + nothing +  //
                      halve + "iParam.Value=0.333333, iParam.Name=, iParam.Centre=(optional)(Point)1, 2.5, 3" +
                      nothing + "kyl::Algo::{anonymous}::WithoutArguments (  )\n" +
                      "kyl::Algo::{anonymous}::CountEvaluated ( ++evaluated=1 )\n");

        DebugTool::DebugToolsManager::GetInstance().Config().Set(DebugTool::ConfigOptionsBase::Tracker_Level,
                                                                 DebugTool::ETrackerVerbosity::Workflow);
        EXPECT_EQ(CountEvaluated(evaluated), 1);
    }
    EXPECT_EQ(CountEvaluated(evaluated), 1);
}

TEST(Algorithm, TurnsExceptionsIntoItsExitCode) {
    const Testing::HandledExceptions handled;
    const struct {
        double value, output;
        Halve::ExitCode exitCode;
    } cases[] = {{8, 4, Halve::ExitCode::Success},
                 {0, 0, Halve::ExitCode::TooSmall},
                 {101, 0, Halve::ExitCode::UnexpectedError}};
    for (const auto& [value, output, exitCode] : cases) {
        const auto result = Halve::Compute({.Value = value});
        EXPECT_EQ(result.Output, output);
        EXPECT_EQ(result.ExitCode, exitCode);
    }
    EXPECT_EQ(handled.Count<Exception::TopologyError>(), 1);

    const auto codeAlone = [](int& edited) -> Halve::ExitCode { throw ++edited; };
    int edited = 0;
    EXPECT_EQ(RunAlgorithm(Halve::ExitCode::UnexpectedError, codeAlone, edited), Halve::ExitCode::UnexpectedError);
    EXPECT_EQ(edited, 1);
}

// Many callers take a step that failed for one that found nothing.
TEST(Algorithm, FailsWhenMemoryRanOutInAStep) {
    using enum Halve::ExitCode;
    const Testing::HandledExceptions handled;
    const auto fail = [](const auto& exception) {
        RunAlgorithm(UnexpectedError, [&]() -> Halve::ExitCode { throw exception; });
    };
    const auto run = [](const auto& step) {
        return RunAlgorithm(UnexpectedError, [&] {
            step();
            return Success;
        });
    };
    EXPECT_EQ(run([&] { fail(std::bad_alloc()); }), UnexpectedError);
    EXPECT_EQ(run([&] { fail(Exception::TopologyError()); }), Success);
    EXPECT_EQ(run([&] {
                  const ReplaceableStep replaceable;
                  fail(std::bad_alloc());
              }),
              Success);
    General::Thermometer gauge({}, [&](double, const auto&) { fail(std::bad_alloc()); });
    EXPECT_EQ(run([&] { gauge.ProgressUntilMaxi(); }), Success);

    // On another thread than the caller's: both calls wait for each other.
    const auto inLoop = [&] {
        std::atomic<int> arrived = 0;
        const auto step = [&, caller = std::this_thread::get_id()](int) {
            for (++arrived; arrived < 2;) std::this_thread::yield();
            if (std::this_thread::get_id() != caller) fail(Exception::E_NotEnoughMemory());
        };
        Multithread::TBBHelper::ParallelForEach(Multithread::Indices(0, 2, 1), step);
    };
    EXPECT_EQ(Testing::OnThreads(2, [&] { return run(inLoop); }), UnexpectedError);

    // While a thread waits for its loop, it takes up a task of other work.
    const auto besideOthers = [&] {
        tbb::task_group others;
        std::atomic<int> arrived = 0;
        std::atomic<bool> hasFailed = false;
        const auto step = [&, caller = std::this_thread::get_id()](int) {
            for (++arrived; arrived < 2;) std::this_thread::yield();
            if (std::this_thread::get_id() != caller) return hasFailed.wait(false);
            others.run([&] {
                fail(std::bad_alloc());
                hasFailed = true;
                hasFailed.notify_one();
            });
        };
        const auto code = run([&] { Multithread::TBBHelper::ParallelForEach(Multithread::Indices(0, 2, 1), step); });
        others.wait();
        return code;
    };
    EXPECT_EQ(Testing::OnThreads(2, besideOthers), Success);
}

TEST(Algorithm, GaugeStandsAtItsEndAfterSuccess) {
    const Testing::HandledExceptions handled;
    const struct {
        const char* name;
        double value;
        bool isStopped;
        double end;
    } cases[] = {
        {"success", 8, false, 1}, {"stopped late", 8, true, 0}, {"refused", 0, false, 0}, {"threw", 101, false, 0}};
    for (const auto& [name, value, isStopped, end] : cases) {
        SCOPED_TRACE(name);
        General::Thermometer gauge;
        if (isStopped) gauge.RequestStop();
        Halve::Compute({.Value = value, .ProgressBar = &gauge});
        EXPECT_EQ(gauge.GetPosition(), end);
    }

    General::Thermometer gauge, second;
    const struct {
        int Progress;  // no gauge
        General::Thermometer* Thermo;
    } input{1, &second};
    const auto work = [](General::Thermometer*, const auto&) { return true; };
    EXPECT_TRUE(RunAlgorithm(false, work, &gauge, input));
    EXPECT_EQ(gauge.GetPosition() + second.GetPosition(), 2.0);
}

TEST(Algorithm, StagesShareTheProgress) {
    General::Thermometer gauge;
    {
        ProgressStages stages(&gauge, {1, 0, 2, 1});
        for (const double before : {0.0, 0.25, 0.25, 0.75}) {
            General::Thermometer* stage = stages.Next();
            EXPECT_NEAR(gauge.GetPosition(), before, 1e-12);
            General::ThermProgress(stage, 2).Progress(1, 3);
        }
        EXPECT_NEAR(gauge.GetPosition(), 0.875, 1e-12);
    }
    EXPECT_NEAR(gauge.GetPosition(), 1.0, 1e-12);
    EXPECT_EQ(ProgressStages(nullptr, {1}).Next(), nullptr);
}

}  // namespace
}  // namespace kyl::Algo
