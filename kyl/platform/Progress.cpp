// Progress is counted far more often than anybody can see it move. So counters and gauges pass on what they gather
// only in moves of at least a thousandth of their own range, and at their end. The inner loops touch one atomic number;
// the upper gauges, which all threads share, are written rarely.
#include "kyl/platform/Progress.h"

#include <algorithm>
#include <mutex>

#include "kyl/foundation/Exceptions.h"
#include "kyl/platform/MemoryFailures_internal.h"

namespace kyl::General {
namespace {

constexpr double SmallestMove = 1e-3;   // of the range of a gauge or counter
constexpr double RoundingError = 1e-9;  // shares such as 7 times 1/7 add up to a little less than 1

double UpToEnd(double position) { return position > 1.0 - RoundingError ? 1.0 : position; }

// Raises the number to what "next" makes of it, and returns that; never lowers it.
template <class Next>
double Raise(std::atomic<double>& number, Next next) {
    double from = number.load(std::memory_order_relaxed);
    for (;;) {
        const double to = next(from);
        if (!(to > from)) return from;  // also when it isn't a number
        if (number.compare_exchange_weak(from, to)) return to;
    }
}

}  // namespace

// Threads that find the display at work leave their news to the one that runs it.
class Thermometer::Screen {
public:
    Screen(KylString title, Display display) : m_Title(std::move(title)), m_Display(std::move(display)) {}

    KylString GetTitle() const {
        const std::lock_guard lock(m_TitleMutex);
        return m_Title;
    }
    void SetTitle(const KylString& title) {
        const std::lock_guard lock(m_TitleMutex);
        m_Title = title;
    }

    void Show(const std::atomic<double>& position) noexcept {
        if (!m_Display) return;
        for (;;) {
            const double now = position.load();
            const double shown = m_Shown.load();
            if (now - shown < SmallestMove && (now < 1.0 || shown >= 1.0)) return;
            if (m_Busy.exchange(true)) return;
            const ReplaceableStep display;  // what fails there is none of the algorithm's
            try {
                const double latest = position.load();
                if (latest > m_Shown.load()) {
                    m_Shown = latest;
                    m_Display(latest, GetTitle());
                }
            } catch (...) {
                HandleException();
            }
            m_Busy = false;
        }
    }

private:
    mutable std::mutex m_TitleMutex;
    KylString m_Title;
    Display m_Display;
    std::atomic<double> m_Shown{0.0};
    std::atomic<bool> m_Busy{false};
};

Thermometer::Thermometer(KylString title, Display display)
    : m_Root(this), m_Screen(std::make_unique<Screen>(std::move(title), std::move(display))) {}

Thermometer::Thermometer(double share, ThermoMode mode, Thermometer* parent, bool)
    : m_Root(parent ? parent->m_Root : this),
      m_Parent(parent),
      m_Share(parent && mode == ThermoShare::OfRest ? share * (1.0 - parent->GetPosition()) : share) {}

// After a stop, the gauge stays where it was: the work isn't done.
Thermometer::~Thermometer() {
    if (m_Parent && !IsStopRequested()) ProgressUntilMaxi();
}

void Thermometer::ReInitChild(double share, ThermoMode mode) {
    ProgressUntilMaxi();
    m_Share = m_Parent && mode == ThermoShare::OfRest ? share * (1.0 - m_Parent->GetPosition()) : share;
    m_Reported = 0.0;
    m_Position = 0.0;
}

void Thermometer::ProgressUntilMaxi() { AdvanceTo(1.0); }

void Thermometer::AdvanceTo(double position) {
    Report(Raise(m_Position, [&](double) { return UpToEnd(position); }));
}

void Thermometer::Advance(double step) {
    Report(Raise(m_Position, [&](double from) { return UpToEnd(from + step); }));
}

void Thermometer::Report(double position) {
    if (!m_Parent) {
        if (m_Screen) m_Screen->Show(m_Position);
        return;
    }
    double reported = m_Reported.load(std::memory_order_relaxed);
    do {
        if (position <= reported || (position < 1.0 && position - reported < SmallestMove)) return;
    } while (!m_Reported.compare_exchange_weak(reported, position));
    m_Parent->Advance((position - reported) * m_Share);
}

KylString Thermometer::GetTitle() const { return m_Root->m_Screen ? m_Root->m_Screen->GetTitle() : KylString(); }

void Thermometer::SetTitle(const KylString& title) {
    if (m_Root->m_Screen) m_Root->m_Screen->SetTitle(title);
}

ThermProgress::ThermProgress(Thermometer* gauge, double count, const KylString& title) : m_Gauge(gauge) {
    if (!gauge) return;
    if (!title.IsEmpty()) gauge->SetTitle(title);
    RecalculateRatio(count);
}

void ThermProgress::RecalculateRatio(double count) {
    if (!m_Gauge) return;
    if (m_Steps > 0.0) MoveGauge(m_Steps);
    m_Start = m_Gauge->GetPosition();
    m_Count = count;
    m_Steps = 0.0;
    m_NextMove = 0.0;
}

void ThermProgress::Count(double value, bool isIncrement) {
    const double steps = Raise(m_Steps, [&](double from) { return isIncrement ? from + value : value; });
    if (steps >= m_NextMove.load(std::memory_order_relaxed)) MoveGauge(steps);
    if (m_Gauge->IsStopRequested()) throw Exception::E_Escape();
}

void ThermProgress::MoveGauge(double steps) {
    const double next = steps + m_Count * SmallestMove;
    m_NextMove.store(steps < m_Count ? std::min(next, m_Count) : next, std::memory_order_relaxed);
    m_Gauge->AdvanceTo(steps < m_Count ? m_Start + (1.0 - m_Start) * steps / m_Count : 1.0);
}

ThermProgressAutonomous::ThermProgressAutonomous(Thermometer* gauge, double) : m_Gauge(gauge) {
    if (gauge) gauge->AdvanceTo(gauge->GetPosition() + 0.05 * (1.0 - gauge->GetPosition()));
}

ThermProgressAutonomous::~ThermProgressAutonomous() {
    if (m_Gauge && !m_Gauge->IsStopRequested()) m_Gauge->ProgressUntilMaxi();
}

}  // namespace kyl::General
