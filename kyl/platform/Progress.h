// Progress of long operations: a tree of gauges, and counters that advance them.
//
// A Thermometer is handed through nearly every algorithm as a pointer that may be null. It influences no result,
// except through a requested stop: ThermProgress::Progress then throws Exception::E_Escape.
// All members may be called from any thread.
#pragma once

#include <atomic>
#include <functional>
#include <memory>

#include "kyl/platform/Text.h"

namespace kyl::General {

using ThermoMode = int;  // 0: a share of the parent's whole range; 1: a share of what the parent has left

class Thermometer {
public:
    using Display = std::function<void(double fraction, const KylString& title)>;

    Thermometer();                                      // a root without display
    explicit Thermometer(KylString title, Display display = {});  // a root; display runs on the thread that advances
    // A child gauge: its own way from 0 to 1 is "share" of the parent's. A null parent: it reports nowhere.
    Thermometer(double share, ThermoMode mode, Thermometer* parent, bool = false);
    Thermometer(double share, Thermometer* parent) : Thermometer(share, 0, parent) {}
    ~Thermometer();  // completes the gauge's share of the parent
    Thermometer(const Thermometer&) = delete;
    Thermometer& operator=(const Thermometer&) = delete;

    void ReInitChild(double share, ThermoMode mode);  // completes the present share, starts a new one on the same parent
    void ProgressUntilMaxi();                         // brings the gauge to its end

    KylString GetTitle() const;
    double GetMaximum() const { return 1.0; }
    double GetPosition() const;  // 0 to 1
    bool IsStopRequested() const;
    void RequestStop();  // for the whole tree

private:
    friend class ThermProgress;
    void AdvanceTo(double position);  // never moves back
    void Advance(double step);        // clamped at 1

    struct Tree;  // what all gauges of a tree share: the stop flag, the title, the display
    std::shared_ptr<Tree> m_Tree;
    Thermometer* m_Parent = nullptr;
    double m_Share = 1.0;
    std::atomic<double> m_Position{0.0};
};

// Counts steps on what a gauge has left when the counter is made. Its destructor does not move the gauge.
class ThermProgress {
public:
    ThermProgress(Thermometer* gauge, double count, KylString title = {});  // a null gauge: every call does nothing

    // Modes 1, 4, 5: value is the position in steps, and one below the present position is ignored.
    // Modes 2, 3: value is added to the position. Throws Exception::E_Escape when a stop is requested.
    void Progress(double value, int mode);
    void RecalculateRatio(double count);  // divides what is left of the gauge into count steps, from 0 again
    double GetStep() const { return 1.0; }

private:
    Thermometer* m_Gauge;
    double m_Start = 0.0;  // of the gauge
    double m_Count = 0.0;
    std::atomic<double> m_Steps{0.0};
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
