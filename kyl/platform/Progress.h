// Progress of long operations: a tree of gauges, and counters that advance them.
//
// A Thermometer is handed through nearly every algorithm as a pointer that may be null. It influences no result,
// except through a requested stop: ThermProgress::Progress then throws Exception::E_Escape.
// Gauges and counters may be advanced, read and stopped from any thread, and take no lock. One call for each element
// of a plain loop is cheap; several threads at work on one counter had better call it once for each chunk.
#pragma once

#include <atomic>
#include <functional>
#include <memory>

#include "kyl/Fwd.h"
#include "kyl/platform/Text.h"

namespace kyl::General {

using ThermoMode = int;  // a ThermoShare
struct ThermoShare {
    enum : ThermoMode {
        OfWhole = 0,  // of the parent's whole range
        OfRest = 1,   // of what the parent has left
    };
};

// What ThermProgress::Progress makes of its value. 3 is taken for Increment too, and 4 and 5 for Position.
struct ProgressMode {
    enum : int {
        Position = 1,   // in steps; one below the present position is ignored
        Increment = 2,  // it is added to the position
    };
};

class Thermometer {
public:
    // Gets the position, which never falls. Runs on the thread that advances the gauge, but never twice at a time.
    using Display = std::function<void(double fraction, const KylString& title)>;

    Thermometer() : Thermometer(KylString()) {}                   // a root without display
    explicit Thermometer(KylString title, Display display = {});  // a root
    // A child gauge: its own way from 0 to 1 is "share" of the parent's. A null parent: it reports nowhere.
    // The parent outlives its children.
    Thermometer(double share, ThermoMode mode, Thermometer* parent, bool = false);
    Thermometer(double share, Thermometer* parent) : Thermometer(share, ThermoShare::OfWhole, parent) {}
    ~Thermometer();  // completes the gauge's share of the parent, unless a stop is requested
    Thermometer(const Thermometer&) = delete;
    Thermometer& operator=(const Thermometer&) = delete;

    // Completes the present share and starts a new one on the same parent. No other thread may use the gauge meanwhile.
    void ReInitChild(double share, ThermoMode mode);
    void ProgressUntilMaxi();  // brings the gauge to its end

    KylString GetTitle() const;  // of the work that the whole tree shows
    double GetMaximum() const { return 1.0; }
    double GetPosition() const { return m_Position.load(std::memory_order_relaxed); }  // 0 to 1
    bool IsStopRequested() const { return m_Root->m_Stop.load(std::memory_order_relaxed); }
    void RequestStop() { m_Root->m_Stop.store(true, std::memory_order_relaxed); }  // for the whole tree

private:
    friend class ThermProgress;
    friend class ThermProgressAutonomous;
    void AdvanceTo(double position);  // never moves back
    void Advance(double step);        // clamped at 1
    void Report(double position);     // to the parent, or to the display
    void SetTitle(const KylString& title);

    class Screen;  // title and display of a root

    Thermometer* m_Root;
    Thermometer* m_Parent = nullptr;
    double m_Share = 1.0;  // of the parent's whole range
    std::unique_ptr<Screen> m_Screen;
    std::atomic<bool> m_Stop{false};  // that of the root counts
    std::atomic<double> m_Position{0.0};
    std::atomic<double> m_Reported{0.0};  // the position that the parent knows of
};

// Hears of a requested stop, and moves nothing: for work within a step that advances the gauge itself.
class StopGauge : public Thermometer {
public:
    explicit StopGauge(Thermometer* parent) : Thermometer(0.0, parent) {}
};

// Counts steps on what a gauge has left when the counter is made. Its destructor does not move the gauge.
class ThermProgress {
public:
    // A null gauge: every call does nothing. A title that isn't empty becomes the title of the tree.
    ThermProgress(Thermometer* gauge, double count, const KylString& title = {});

    // The mode is a ProgressMode. Throws Exception::E_Escape when a stop is requested.
    void Progress(double value, int mode) {
        if (m_Gauge) Count(value, mode == ProgressMode::Increment || mode == 3);
    }
    // Divides what is left of the gauge into count steps, from 0 again. No other thread may count meanwhile.
    void RecalculateRatio(double count);
    double GetStep() const { return 1.0; }

private:
    void Count(double value, bool isIncrement);
    void MoveGauge(double steps);

    Thermometer* m_Gauge;
    double m_Start = 0.0;  // of the gauge
    double m_Count = 0.0;
    std::atomic<double> m_Steps{0.0};
    std::atomic<double> m_NextMove{0.0};  // the gauge isn't moved before so many steps
};

// Advances a gauge by itself while it lives: a little when made, to its end when destroyed.
class ThermProgressAutonomous {
public:
    ThermProgressAutonomous(Thermometer* gauge, double);
    ~ThermProgressAutonomous();
    ThermProgressAutonomous(const ThermProgressAutonomous&) = delete;
    ThermProgressAutonomous& operator=(const ThermProgressAutonomous&) = delete;

private:
    Thermometer* m_Gauge;
};

}  // namespace kyl::General

namespace kyl {
using General::ProgressMode;
using General::StopGauge;
using General::ThermoShare;
}  // namespace kyl
