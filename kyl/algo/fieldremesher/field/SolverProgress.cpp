/*
 * Turns relative reports into positions on a gauge. Loops report shares through ReportRange,
 * ProgressFunctor adds them to the number of the current step, and the bar passes the sum to its
 * open phase.
 */
#include "kyl/algo/fieldremesher/field/SolverProgress_internal.h"

#include <algorithm>

namespace kyl::Algo::FieldRemesher {

void FieldRemesherProgress::StartPhase(const char* text, std::uint64_t count) {
    m_Phase.emplace(m_Gauge, double(count), General::KylString(text));
}

void FieldRemesherProgress::SetProgress(float value) {
    if (m_Phase) m_Phase->Progress(value, ProgressMode::Position);
}

std::unique_ptr<IProgressBar> FieldRemesherProgress::CreateChild(float fraction) {
    return std::make_unique<FieldRemesherProgress>(std::make_unique<Thermometer>(fraction, m_Gauge));
}

void ProgressFunctor::operator()(const char* message, float value) {
    // Loops report from several threads, and message, step and fraction must change together.
    const std::lock_guard lock(m_Mutex);
    if (m_Message != message) {
        m_Message = message;
        ++m_Step;
        m_Fraction = 0.0f;
    }
    // Shares arrive as negative numbers, so subtracting adds them; one report counts for one step
    // at most.
    m_Fraction -= std::max(value, -1.0f);
    m_Bar->SetProgress(float(m_Step) + m_Fraction);
}

ProgressSink SinkOf(IProgressBar* bar) { return bar ? ProgressSink(ProgressFunctor(*bar)) : ProgressSink(); }

void ReportRange(const ProgressSink& progress, const char* message, std::uint32_t begin, std::uint32_t end,
                 std::size_t total) {
    if (!progress) return;
    // Counts the block limits passed: from 8000 to 17000 it is 2. Over all chunks this adds up to
    // total / ProgressBlock, wherever they are cut. If one is passed, that divisor is at least 1.
    const std::uint32_t blocks = end / ProgressBlock - begin / ProgressBlock;
    if (blocks > 0) progress(message, -float(blocks) / float(total / ProgressBlock));
}

}  // namespace kyl::Algo::FieldRemesher
