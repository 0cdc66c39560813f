#include "kyl/foundation/Algorithm.h"

#include <cassert>
#include <numeric>
#include <sstream>

#include "kyl/foundation/Configuration.h"
#include "kyl/foundation/DebugToolsManager.h"
#include "kyl/foundation/Tracker.h"
#include "kyl/platform/MemoryFailures_internal.h"
#include "kyl/platform/Progress.h"

namespace kyl {

void Details::CompleteUnlessStopped(Thermometer* gauge) {
    if (gauge && !gauge->IsStopRequested()) gauge->ProgressUntilMaxi();
}

ProgressStages::ProgressStages(Thermometer* gauge, std::initializer_list<double> weights)
    : m_Gauge(gauge), m_Weights(std::rbegin(weights), std::rend(weights)) {}
ProgressStages::~ProgressStages() = default;

Thermometer* ProgressStages::Next() {
    assert(!m_Weights.empty());
    const double left = std::accumulate(m_Weights.begin(), m_Weights.end(), 0.0);
    const double weight = m_Weights.back();
    m_Weights.pop_back();
    if (!m_Gauge) return nullptr;
    m_Stage.reset();
    m_Stage = std::make_unique<Thermometer>(left > 0 ? weight / left : 0.0, 1, m_Gauge);
    return m_Stage.get();
}

namespace DebugTool {

struct TracedCall::Frame {
    DebugToolsStackFrame names;
    std::unique_ptr<DebugToolsStack> stack;  // only when calls are filtered
    bool isTracked;
};

// A trace that fails is reported, and the algorithm goes on.
TracedCall::TracedCall(const char* signature, int& callCount) {
    try {
        const ConfigurationEmpty& config = DebugToolsManager::GetInstance().Config();
        const bool isTracked = config.IsTrackerActivated() && config.TrackerLevel() >= ETrackerVerbosity::Algo;
        const bool isFiltered = DebugToolsMemoryManager::GetInstance().Stack().IsFiltering();
        if (!isTracked && !isFiltered) return;
        auto frame = std::make_unique<Frame>(DebugToolsStackFrame::Create(signature, callCount), nullptr, isTracked);
        if (isFiltered) frame->stack = std::make_unique<DebugToolsStack>(frame->names);
        m_Frame = std::move(frame);
    } catch (...) {
        const ReplaceableStep trace;
        HandleException();
    }
}

TracedCall::~TracedCall() = default;

void TracedCall::Write(const char* names, std::initializer_list<Details::Parameter> parameters) const noexcept {
    try {
        const bool isForStack = m_Frame->stack && m_Frame->stack->CouldBeActivatedByParameters();
        if (!m_Frame->isTracked && !isForStack) return;

        std::ostringstream line;
        line << m_Frame->names.Name;
        if (m_Frame->isTracked || DebugToolsMemoryManager::GetInstance().Stack().HasFilterOnParameters()) {
            line << " ( ";
            Details::WriteParameterValues(line, names, parameters);
            line << " )";
        }
        if (isForStack) m_Frame->stack->SetParameters(line.str());
        if (m_Frame->isTracked)
            DebugToolsManager::GetInstance().Tracker().Track(ETrackerVerbosity::Algo, "%s", line.str().c_str());
    } catch (...) {
        const ReplaceableStep trace;
        HandleException();
    }
}

}  // namespace DebugTool
}  // namespace kyl
