// Each level gets a few sweeps and hands its values down to the next. The sweeps run on a thread of their own, while
// the caller's thread moves the progress bar and so learns of a stop.
//
// The hierarchy's lock guards the job too. The worker holds it for one sweep at a time; since it is a ticket lock, the
// caller gets its turn after that sweep. It is taken before the optimiser's mutex, and given up before any waiting.
#include "kyl/algo/fieldremesher/field/FieldOptimizer_internal.h"

#include <atomic>
#include <exception>
#include <stdexcept>
#include <thread>

#include "kyl/algo/fieldremesher/field/Smoothing_internal.h"
#include "kyl/algo/fieldremesher/field/SolverLog_internal.h"

namespace kyl::Algo::FieldRemesher {
namespace {

constexpr int SweepsPerLevel = 6;  // from coarse to fine, each level starts nearly settled
constexpr std::chrono::milliseconds PollPeriod(100);

class FieldOptimizer {
public:
    enum class Job { None, Orientations, Positions };

    FieldOptimizer(MultiResolutionHierarchy& hierarchy, int rotationalSymmetry, int positionalSymmetry, bool extrinsic)
        : m_Hierarchy(hierarchy),
          m_RotationalSymmetry(rotationalSymmetry),
          m_PositionalSymmetry(positionalSymmetry),
          m_Orientations(orientation_kernels(rotationalSymmetry, extrinsic)),
          m_Positions(position_kernels(positionalSymmetry, extrinsic)),
          m_Thread([this] { run(); }) {}

    // A job under way ends with its present sweep.
    ~FieldOptimizer() {
        {
            const std::lock_guard lock(m_Hierarchy.sharedCounter);
            m_Running = false;
        }
        WakeAll();
        m_Thread.join();
    }

    void start(Job job) {
        {
            const std::lock_guard lock(m_Hierarchy.sharedCounter);
            (job == Job::Orientations ? m_Hierarchy.frozenRotations : m_Hierarchy.frozenOffsets) = false;
            m_Level = m_Hierarchy.levels() - 1;
            m_Iterations = 0;
            m_Updates = 0;
            m_Job = job;
        }
        WakeAll();
    }

    // Until the job is over; it then throws what the job has thrown.
    void wait() {
        const std::lock_guard lock(m_Hierarchy.sharedCounter);
        while (m_Job != Job::None) SleepWithoutHierarchy();
        if (m_Failure) std::rethrow_exception(std::exchange(m_Failure, nullptr));
    }

    // The same, as one phase that takes a fraction of the bar, which may be null.
    void wait_with_progress(IProgressBar* bar, float fraction, const char* text) {
        if (bar) {
            const std::unique_ptr<IProgressBar> phase = bar->CreateChild(fraction);
            phase->StartPhase(text, std::uint64_t(SweepsPerLevel) * m_Hierarchy.totalSize);
            do {
                phase->SetProgress(float(m_Updates.load()));
            } while (!EndsWithin(PollPeriod));
        }
        wait();
    }

private:
    void run() {
        for (;;) {
            const std::lock_guard lock(m_Hierarchy.sharedCounter);
            while (m_Running && m_Job == Job::None) SleepWithoutHierarchy();
            if (!m_Running) return;
            try {
                if (Advance()) continue;
            } catch (...) {
                m_Failure = std::current_exception();
            }
            m_Job = Job::None;
            WakeAll();
        }
    }

    // One sweep, and what follows the last one of a level. Returns whether the job goes on.
    bool Advance() {
        const bool isOrientations = m_Job == Job::Orientations;
        const SweepCounter count = [this](std::uint32_t vertexCount) { m_Updates += vertexCount; };
        if (isOrientations)
            smooth_orientation_level(m_Hierarchy, m_Level, m_Orientations, count);
        else
            smooth_position_level(m_Hierarchy, m_Level, m_Positions, count);
        if (++m_Iterations < SweepsPerLevel) return true;

        if (m_Level > 0) {
            (isOrientations ? prolong_orientations : prolong_positions)(m_Hierarchy, --m_Level);
            m_Iterations = 0;
            return true;
        }
        if (isOrientations) {
            if (m_RotationalSymmetry == 4) freeze_rotation_variables(m_Hierarchy, 0, m_Orientations.index);
            m_Hierarchy.propagate_solution(m_RotationalSymmetry);  // the lattices of all levels are to agree
        } else if (m_PositionalSymmetry == 4) {
            freeze_translation_variables(m_Hierarchy, 0, m_Positions.index);
        }
        return false;
    }

    // The mutex is taken before the hierarchy is let go, so no wake-up falls between the caller's test and its sleep.
    void SleepWithoutHierarchy() {
        std::unique_lock lock(m_Mutex);
        m_Hierarchy.sharedCounter.Release();
        m_Condition.wait(lock);
        lock.unlock();
        m_Hierarchy.sharedCounter.Acquire();
    }

    void WakeAll() {
        const std::lock_guard lock(m_Mutex);
        m_Condition.notify_all();
    }

    bool EndsWithin(std::chrono::milliseconds time) {
        std::unique_lock lock(m_Mutex);
        return m_Condition.wait_for(lock, time, [this] { return m_Job == Job::None; });
    }

    MultiResolutionHierarchy& m_Hierarchy;
    const int m_RotationalSymmetry, m_PositionalSymmetry;
    const OrientationKernels m_Orientations;
    const PositionKernels m_Positions;

    bool m_Running = true;
    std::size_t m_Level = 0;
    int m_Iterations = 0;  // sweeps done on that level
    std::exception_ptr m_Failure;
    // These two are also read without the hierarchy's lock.
    std::atomic<Job> m_Job{Job::None};
    std::atomic<std::uint64_t> m_Updates{0};  // of vertices, in this job

    std::mutex m_Mutex;
    std::condition_variable m_Condition;  // a job begins or ends, or the optimiser does
    std::thread m_Thread;                 // last: it starts when all else stands
};

}  // namespace

void optimize_fields(MultiResolutionHierarchy& hierarchy, int rotationalSymmetry, int positionalSymmetry,
                     bool extrinsic, IProgressBar* progressBar) {
    if (rotationalSymmetry != 2 && rotationalSymmetry != 4 && rotationalSymmetry != 6)
        throw std::runtime_error("Invalid rotation symmetry type " + std::to_string(rotationalSymmetry) + "!");
    if (positionalSymmetry != 3 && positionalSymmetry != 4)
        throw std::runtime_error("Invalid position symmetry type " + std::to_string(positionalSymmetry) + "!");
    if (hierarchy.levels() == 0) return;

    const LoggedStep orientations("Optimizing orientation field .. ");
    FieldOptimizer optimizer(hierarchy, rotationalSymmetry, positionalSymmetry, extrinsic);
    optimizer.start(FieldOptimizer::Job::Orientations);
    optimizer.wait_with_progress(progressBar, 0.25f, "Optimization of orientations");
    orientations.Done();

    if (IsSolverLogOn()) {
        OrientationIndex* const match = orientation_kernels(rotationalSymmetry, extrinsic).index;
        solverLog("Orientation field has {} singularities.",
                  find_orientation_singularities(hierarchy, rotationalSymmetry, match).size());
    }

    const LoggedStep positions("Optimizing position field .. ");
    optimizer.start(FieldOptimizer::Job::Positions);
    optimizer.wait_with_progress(progressBar, 0.75f, "Optimization of positions");
    positions.Done();
}

}  // namespace kyl::Algo::FieldRemesher
