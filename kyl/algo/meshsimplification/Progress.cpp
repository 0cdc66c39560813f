/*
 * Reports steps of work to a callback as shares of a whole, with nested parts passing theirs up
 * through their parents. The destructor reports what is left, and a callback's false cancels.
 */
#include <algorithm>
#include <exception>
#include <mutex>

#include "kyl/algo/meshsimplification/Simplify.h"

namespace vg::meshsimplification {

struct Progress::SharedData {
    std::function<bool(double)> callback;
    double weight = 1.0;  // of its whole way, for the callback
    double done = 0.0;
    bool cancelled = false;
    // With more exceptions in flight than this, the destructor is unwinding and reports nothing.
    int exceptionsBefore = std::uncaught_exceptions();
    std::mutex mutex;

    bool advance(double step) {
        const std::lock_guard lock(mutex);
        if (cancelled || !callback) return !cancelled;
        step = std::min(step, 1.0 - done);
        done += step;
        // The lock is still held, so the callback must not call into the same object.
        cancelled = !callback(step * weight);
        return !cancelled;
    }
    double remainder() {
        const std::lock_guard lock(mutex);
        return 1.0 - done;
    }
};

Progress::Progress(std::function<bool(double)> callback, double weight) : m_Data(std::make_shared<SharedData>()) {
    m_Data->callback = std::move(callback);
    m_Data->weight = weight;
}

Progress::~Progress() noexcept(false) {
    if (!m_Data || std::uncaught_exceptions() > m_Data->exceptionsBefore) return;
    constexpr double Rounding = 1e-12;
    if (const double rest = m_Data->remainder(); rest > Rounding) Advance(rest);
}

bool Progress::Advance(double step) { return m_Data->advance(step); }

Progress Progress::subProgress(double fraction) {
    // A step of 0.4 in a fraction of 0.25 advances the parent by 0.1.
    return Progress([parent = m_Data](double step) { return parent->advance(step); }, fraction);
}

bool Progress::isCancelled() const {
    const std::lock_guard lock(m_Data->mutex);
    // A parent's cancellation shows here only after this object's next step.
    return m_Data->cancelled;
}

}  // namespace vg::meshsimplification
