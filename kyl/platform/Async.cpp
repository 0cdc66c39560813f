// A thread for each task, and not a task of the loops' scheduler: callers wait from inside parallel loops, and a loop's
// thread that waits there might never come to run what it waits for.
#include "kyl/platform/Async.h"

#include <atomic>
#include <condition_variable>
#include <mutex>
#include <thread>
#include <utility>
#include <vector>

#include "kyl/platform/Exception.h"
#include "kyl/platform/Progress.h"

namespace kyl::Multithread {
namespace {

template <class F>
void RunAndReport(F&& f) noexcept {
    try {
        f();
    } catch (...) {
        HandleException();
    }
}

}  // namespace

// The thread holds the worker as well, so that a task may destroy its own holder.
struct AsyncTaskHolder::Worker {
    std::mutex mutex;
    std::condition_variable changed;
    std::thread thread;
    bool busy = false;  // the thread has work: the task, its post-process tasks, or a task that follows
    BackgroundTaskState state = BackgroundTaskState::None;
    short stop = 0;
    bool queued = false;  // "next" waits for the thread
    Task next;
    std::vector<std::function<void()>> afterwards;

    bool OnOwnThread() const { return thread.get_id() == std::this_thread::get_id(); }
    bool TaskIsRunning() const { return state == BackgroundTaskState::Queued || state == BackgroundTaskState::Running; }
    void SetStop(short value) { std::atomic_ref(stop).store(value, std::memory_order_relaxed); }

    // The thread, from first to last. It touches nothing of the worker after "busy" is off.
    void Work() {
        std::unique_lock lock(mutex);
        while (queued) {
            Task task = std::exchange(next, nullptr);
            queued = false;
            state = BackgroundTaskState::Running;
            lock.unlock();
            RunAndReport([&] {
                General::Thermometer progress;
                task(stop, &progress);
            });
            task = nullptr;  // what it holds is gone before anybody who waits goes on
            lock.lock();
            state = queued ? BackgroundTaskState::Queued
                    : stop ? BackgroundTaskState::Cancelled
                           : BackgroundTaskState::Finished;
            changed.notify_all();

            const auto postProcess = std::exchange(afterwards, {});
            lock.unlock();
            for (const auto& f : postProcess) RunAndReport(f);
            lock.lock();
        }
        busy = false;
        changed.notify_all();
    }

    void WaitUntilIdle(std::unique_lock<std::mutex>& lock) {
        changed.wait(lock, [this] { return !busy; });
        if (thread.joinable()) thread.join();
    }
};

AsyncTaskHolder::AsyncTaskHolder() : m_Worker(std::make_shared<Worker>()) {}

AsyncTaskHolder::~AsyncTaskHolder() {
    CancelAsyncTask();
    std::unique_lock lock(m_Worker->mutex);
    if (m_Worker->OnOwnThread())
        m_Worker->thread.detach();
    else
        m_Worker->WaitUntilIdle(lock);
}

void AsyncTaskHolder::SubmitAsyncTask(Task task) {
    Worker& worker = *m_Worker;
    std::unique_lock lock(worker.mutex);
    if (!worker.OnOwnThread()) {
        worker.WaitUntilIdle(lock);
        worker.thread = std::thread([worker = m_Worker] { worker->Work(); });  // which waits for the lock
        worker.busy = true;
    }
    worker.next = std::move(task);
    worker.queued = true;
    if (worker.TaskIsRunning()) return;  // it follows the running one, and is cancelled with it
    worker.state = BackgroundTaskState::Queued;
    worker.SetStop(0);
}

void AsyncTaskHolder::SubmitPostProcessTask(std::function<void()> task) {
    {
        std::lock_guard lock(m_Worker->mutex);
        if (m_Worker->TaskIsRunning()) {
            m_Worker->afterwards.push_back(std::move(task));
            return;
        }
    }
    task();
}

BackgroundTaskState AsyncTaskHolder::GetAsyncTaskState() const {
    std::lock_guard lock(m_Worker->mutex);
    return m_Worker->state;
}

bool AsyncTaskHolder::AsyncTaskIsRunning() const {
    std::lock_guard lock(m_Worker->mutex);
    return m_Worker->TaskIsRunning();
}

void AsyncTaskHolder::WaitForAsyncTaskCompletion() const {
    std::unique_lock lock(m_Worker->mutex);
    if (!m_Worker->OnOwnThread()) m_Worker->changed.wait(lock, [this] { return !m_Worker->TaskIsRunning(); });
}

void AsyncTaskHolder::CancelAsyncTask() {
    {
        std::lock_guard lock(m_Worker->mutex);
        if (m_Worker->TaskIsRunning()) m_Worker->SetStop(1);
    }
    WaitForAsyncTaskCompletion();
}

void AsyncTaskHolder::ForgetCancelledTask() {
    std::lock_guard lock(m_Worker->mutex);
    if (m_Worker->state == BackgroundTaskState::Cancelled) m_Worker->state = BackgroundTaskState::None;
}

void AsyncTaskHolder::Swap(AsyncTaskHolder& other) {
    for (AsyncTaskHolder* holder : {this, &other}) {
        std::unique_lock lock(holder->m_Worker->mutex);
        holder->m_Worker->WaitUntilIdle(lock);
    }
    m_Worker.swap(other.m_Worker);
}

}  // namespace kyl::Multithread
