// How the solver's progress reaches the caller's Thermometer, and the loops that report it.
//
// An operation opens a phase of so many steps on an IProgressBar. Each function that it calls gets a ProgressSink, and
// tells it by a message which step it is at. Any report throws Exception::E_Escape once a stop has been requested.
#pragma once

#include <algorithm>
#include <cstdint>
#include <functional>
#include <memory>
#include <mutex>
#include <optional>
#include <string>

#include "kyl/foundation/TBBHelper.h"
#include "kyl/platform/Progress.h"

namespace kyl::Algo::FieldRemesher {

class IProgressBar {
public:
    virtual ~IProgressBar() = default;
    virtual void StartPhase(const char* text, std::uint64_t count) = 0;
    virtual void SetProgress(float value) = 0;  // in steps of the phase; nothing before the first phase
    virtual std::unique_ptr<IProgressBar> CreateChild(float fraction) = 0;
};

class FieldRemesherProgress final : public IProgressBar {
public:
    explicit FieldRemesherProgress(Thermometer* gauge) : m_Gauge(gauge) {}  // borrowed; may be null
    explicit FieldRemesherProgress(std::unique_ptr<Thermometer> gauge)
        : m_Owned(std::move(gauge)), m_Gauge(m_Owned.get()) {}

    void StartPhase(const char* text, std::uint64_t count) override;
    void SetProgress(float value) override;
    std::unique_ptr<IProgressBar> CreateChild(float fraction) override;

private:
    std::unique_ptr<Thermometer> m_Owned;
    Thermometer* m_Gauge;
    std::optional<General::ThermProgress> m_Phase;
};

// A new message opens the next step, and a value of -d says that a further share d of it is done. May be empty, and is
// called from any thread.
using ProgressSink = std::function<void(const char* message, float value)>;

// The sink that moves a bar, by one step for each message.
class ProgressFunctor {
public:
    explicit ProgressFunctor(IProgressBar& bar) : m_Bar(&bar) {}
    ProgressFunctor(const ProgressFunctor& other)
        : m_Step(other.m_Step), m_Fraction(other.m_Fraction), m_Bar(other.m_Bar) {}

    void operator()(const char* message, float value);

private:
    std::mutex m_Mutex;
    std::string m_Message;
    std::int32_t m_Step = -1;
    float m_Fraction = 0.0f;
    IProgressBar* m_Bar;
};

ProgressSink SinkOf(IProgressBar* bar);  // a fresh ProgressFunctor; empty for null

// Progress is counted in blocks of so many items.
constexpr std::uint32_t ProgressBlock = 8192;

inline void ReportStart(const ProgressSink& progress, const char* message) {
    if (progress) progress(message, 0.0f);
}
// After the items from begin up to end of a parallel loop.
void ReportRange(const ProgressSink& progress, const char* message, std::uint32_t begin, std::uint32_t end,
                 std::size_t total);
// Before item i of a serial loop.
inline void ReportItem(const ProgressSink& progress, const char* message, std::size_t i, std::size_t total) {
    if (i % ProgressBlock == 0 && progress) progress(message, -float(ProgressBlock) / float(total));
}

// Calls body(begin, end) for chunks of the indices below count, in parallel. A chunk has one block at most.
template <class Body>
void ForEachChunk(std::size_t count, const ProgressSink& progress, const char* message, const Body& body) {
    Multithread::TBBHelper::ParallelForRange(Multithread::Indices(0, std::uint32_t(count)), [&](const auto& chunk) {
        for (std::uint32_t begin = *chunk.begin(), end = 0; begin < *chunk.end(); begin = end) {
            end = std::uint32_t(std::min<std::size_t>(std::size_t{begin} + ProgressBlock, *chunk.end()));
            body(begin, end);
            ReportRange(progress, message, begin, end, count);
        }
    });
}

// Calls body(i) for each index below count, in parallel.
template <class Body>
void ForEachIndex(std::size_t count, const ProgressSink& progress, const char* message, const Body& body) {
    ForEachChunk(count, progress, message, [&](std::uint32_t begin, std::uint32_t end) {
        for (std::uint32_t i = begin; i < end; ++i) body(i);
    });
}
template <class Body>
void ForEachIndex(std::size_t count, const Body& body) {
    ForEachIndex(count, {}, "", body);
}

}  // namespace kyl::Algo::FieldRemesher
