// One task in the background of its owner: a cloud or a mesh that builds its search octree while the caller goes on.
#pragma once

#include <functional>
#include <memory>

#include "kyl/Fwd.h"
#include "kyl/platform/Thread.h"

namespace kyl::Multithread {

enum class BackgroundTaskState {
    None = 0,
    Queued = 1,
    Running = 2,
    Finished = 3,   // also by an exception, which goes to HandleException
    Cancelled = 4,  // what the task made may be incomplete; a new one may be submitted all the same
};

// The flag by which a task is asked to stop changes while the task runs: this reads it anew each time.
inline bool IsStopRequested(const short& stop) { return __atomic_load_n(&stop, __ATOMIC_RELAXED) != 0; }

// Any thread may wait, ask for the state and submit.
//
// The holder is also a mutex for its owner's use, which it never takes itself. The owner may wait while it holds it, so
// the task must not take it; post-process tasks may.
class AsyncTaskHolder : public KylMutex {
public:
    using Task = std::function<void(const short& stop, General::Thermometer* progress)>;

    AsyncTaskHolder();
    ~AsyncTaskHolder();  // cancels, then waits for the post-process tasks too
    AsyncTaskHolder(const AsyncTaskHolder&) = delete;
    AsyncTaskHolder& operator=(const AsyncTaskHolder&) = delete;

    // Runs the task on another thread and returns at once; but waits first for what still runs. A task that is
    // submitted by the running one, or by its post-process tasks, follows them on their thread.
    void SubmitAsyncTask(Task task);
    // Runs on the thread of the running task when that has ended; without one at once, on the caller's.
    void SubmitPostProcessTask(std::function<void()> task);

    BackgroundTaskState GetAsyncTaskState() const;
    bool AsyncTaskIsRunning() const;  // queued or running

    // These two return at once on the task's own thread, and don't wait for the post-process tasks.
    void WaitForAsyncTaskCompletion() const;
    void CancelAsyncTask();  // asks the task to stop, and waits until it has ended

    void ForgetCancelledTask();  // the state becomes None: for an owner that has the work done in another way

    void Swap(AsyncTaskHolder& other);  // waits for what runs in both; the mutexes stay where they are

private:
    struct Worker;
    std::shared_ptr<Worker> m_Worker;
};

}  // namespace kyl::Multithread
