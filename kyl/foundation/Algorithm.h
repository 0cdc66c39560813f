// What every algorithm does around its work: trace the call, dump the input, share the progress, and turn an exception
// into an exit code. Each takes a line.
//
//     Result<Density::Output, Density::ExitCode> Run(const Density::Input& iParam) {
//         DebugTool::Dump().Cloud("Density_Cloud", iParam.Cloud);
//         if (iParam.Cloud.IsEmpty()) return {{}, Density::ExitCode::EmptyCloud};
//
//         ProgressStages progress(iParam.ProgressBar, {1, 4});
//         const Counts counts = CountNeighbours(iParam.Cloud, iParam.Radius, progress.Next());
//         return {{PerUnitArea(counts, progress.Next())}, Density::ExitCode::Success};
//     }
//
//     Result<Density::Output, Density::ExitCode> Density::Compute(const Input& iParam) {
//         KYL_TRACE(iParam.Cloud, iParam.Radius, iParam.ProgressBar);
//         return RunAlgorithm(ExitCode::UnexpectedError, Run, iParam);
//     }
//
// The trail of the run then has a line such as
//
//     kyl::Algo::Analysis::Density::Compute ( iParam.Cloud=(PointNumber)2000, iParam.Radius=0.5, ... )
//
// While nothing traces, KYL_TRACE costs some nanoseconds and doesn't evaluate its arguments.
#pragma once

#include <cstdint>
#include <functional>
#include <initializer_list>
#include <memory>
#include <type_traits>
#include <utility>
#include <vector>

#include "kyl/foundation/ArgumentContent.h"
#include "kyl/foundation/Dump.h"
#include "kyl/platform/Exception.h"
#include "kyl/platform/Result.h"

// The first statement of a function. The arguments are traced as they stand there, name and value.
#define KYL_TRACE(...)                                                                   \
    static int kylCallCount = 0;                                                         \
    const ::kyl::DebugTool::TracedCall kylTracedCall(__PRETTY_FUNCTION__, kylCallCount); \
    if (kylTracedCall.IsTraced()) kylTracedCall.SetArguments(#__VA_ARGS__ __VA_OPT__(, ) __VA_ARGS__)

namespace kyl {

using Container::Result;

namespace Details {
std::uint64_t CountMemoryFailures() noexcept;  // see kyl/platform/MemoryFailures_internal.h

// The gauge that an argument is, or that an input has; null without one.
template <class Argument>
General::Thermometer* GaugeIn(const Argument& argument) {
    using Gauge = General::Thermometer*;
    if constexpr (std::is_same_v<Argument, Gauge>) return argument;
    if constexpr (requires(Gauge gauge) { gauge = argument.ProgressBar; }) return argument.ProgressBar;
    if constexpr (requires(Gauge gauge) { gauge = argument.Progress; }) return argument.Progress;
    if constexpr (requires(Gauge gauge) { gauge = argument.Thermo; }) return argument.Thermo;
    if constexpr (requires(Gauge gauge) { gauge = argument.TheThermometer; }) return argument.TheThermometer;
    return nullptr;
}
void CompleteUnlessStopped(General::Thermometer* gauge);  // which may be null

// A code alone, or that of a result. Where there is no Success, codes tell answers, not failures.
template <class Answer>
bool HasSucceeded(const Answer& answer) {
    if constexpr (requires { answer.ExitCode; }) return HasSucceeded(answer.ExitCode);
    if constexpr (requires { Answer::Success; }) return answer == Answer::Success;
    return true;
}
}  // namespace Details

// What work(args...) returns; after an exception, which is reported, the exit code given and an empty output.
// Work returns a Result, or the exit code alone. Its result doesn't count either when memory ran out in one of its
// steps, even if that step ended with a code and the work went on. After success the gauge among the arguments, or in
// the input, stands at its end. Where it isn't to move, the work captures the input instead.
template <class ExitCode, class Work, class... Args>
std::invoke_result_t<Work, Args...> RunAlgorithm(ExitCode afterException, Work&& work, Args&&... args) {
    try {
        const std::uint64_t failures = Details::CountMemoryFailures();
        std::invoke_result_t<Work, Args...> result = std::invoke(std::forward<Work>(work), std::forward<Args>(args)...);
        if (Details::CountMemoryFailures() != failures) throw Exception::E_NotEnoughMemory();
        if (Details::HasSucceeded(result)) (Details::CompleteUnlessStopped(Details::GaugeIn(args)), ...);
        return result;
    } catch (...) {
        HandleException();
    }
    if constexpr (std::is_convertible_v<ExitCode, std::invoke_result_t<Work, Args...>>)
        return afterException;
    else
        return {{}, afterException};
}

// Shares a gauge among stages that follow one another, by their weights. A stage that is left out weighs 0.
class ProgressStages {
public:
    ProgressStages(General::Thermometer* gauge, std::initializer_list<double> weights);
    ~ProgressStages();  // completes the last stage begun
    ProgressStages(const ProgressStages&) = delete;
    ProgressStages& operator=(const ProgressStages&) = delete;

    General::Thermometer* Next();  // completes the stage under way and begins the next; null without a gauge

private:
    General::Thermometer* m_Gauge;
    std::vector<double> m_Weights;  // of the stages to come, the next one last
    std::unique_ptr<General::Thermometer> m_Stage;
};

namespace DebugTool {

// A call under way, as KYL_TRACE makes it.
class TracedCall {
public:
    TracedCall(const char* signature, int& callCount);
    ~TracedCall();
    TracedCall(const TracedCall&) = delete;
    TracedCall& operator=(const TracedCall&) = delete;

    bool IsTraced() const { return m_Frame != nullptr; }
    template <class... Args>
    void SetArguments(const char* names, const Args&... args) const {
        Write(names, {Details::Parameter::Of(args)...});
    }

private:
    struct Frame;
    void Write(const char* names, std::initializer_list<Details::Parameter> parameters) const noexcept;

    std::unique_ptr<Frame> m_Frame;  // null while nothing traces
};

}  // namespace DebugTool
}  // namespace kyl
