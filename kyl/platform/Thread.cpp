// Tasks in the background run in an arena of their own, since parallel loops would otherwise wait for them. Where
// memory is limited, the worker threads are started beforehand, and only as many as there is room for: a worker that
// fails to start later would end the program.
#include "kyl/platform/Thread.h"

#include <oneapi/tbb/global_control.h>
#include <oneapi/tbb/task_arena.h>
#include <oneapi/tbb/task_group.h>
#include <sys/mman.h>
#include <sys/resource.h>
#include <unistd.h>

#include <algorithm>
#include <atomic>
#include <chrono>
#include <condition_variable>
#include <cstdlib>
#include <deque>
#include <mutex>
#include <new>
#include <thread>
#include <utility>

#include "kyl/platform/Exception.h"

namespace kyl::Multithread::TBBHelper {
namespace {

// Tasks in the background have an arena of their own, so that no loop waits for them. It is only told to take the next
// one: what a tbb::task_group makes of a task belongs to the thread that submits it, and doesn't outlive that thread.
class GlobalTasks {
public:
    void Submit(std::function<void()> task) {
        const std::lock_guard lock(m_Mutex);
        m_Arena.enqueue([this] { RunNext(); });  // it waits for the lock
        m_Tasks.push_back(std::move(task));
    }
    void Wait() {
        // In the arena: a stopped loop may wait here, and would stop the loops of the tasks, too.
        m_Arena.execute([this] {
            while (RunNext()) {
            }
        });
        std::unique_lock lock(m_Mutex);
        m_Ended.wait(lock, [this] { return m_Tasks.empty() && m_RunningCount == 0; });
    }

private:
    bool RunNext() {
        std::unique_lock lock(m_Mutex);
        if (m_Tasks.empty()) return false;
        std::function<void()> task = std::move(m_Tasks.front());
        m_Tasks.pop_front();
        ++m_RunningCount;
        lock.unlock();
        task();
        task = nullptr;  // with what it holds
        lock.lock();
        --m_RunningCount;
        m_Ended.notify_all();
        return true;
    }

    tbb::task_arena m_Arena;
    std::mutex m_Mutex;
    std::condition_variable m_Ended;
    std::deque<std::function<void()>> m_Tasks;  // that nobody has taken yet
    std::size_t m_RunningCount = 0;
};
GlobalTasks& TheGlobalTasks() {
    static auto& tasks = *new GlobalTasks;  // never destroyed: static objects may still submit some
    return tasks;
}

// Where loops have a single thread, oneTBB would start a worker for tasks in the background all the same, and that one
// then spins beside each loop. This thread ends with its last task.
class PassingThread {
public:
    void Submit(std::function<void()> task) {
        const std::lock_guard lock(m_Mutex);
        if (!m_IsRunning) std::thread([this] { Work(); }).detach();  // it waits for the lock
        m_IsRunning = true;
        m_Tasks.push_back(std::move(task));
    }
    void Wait() {
        std::unique_lock lock(m_Mutex);
        m_Ended.wait(lock, [this] { return !m_IsRunning; });
    }

private:
    void Work() {
        std::unique_lock lock(m_Mutex);
        while (!m_Tasks.empty()) {
            std::function<void()> task = std::move(m_Tasks.front());
            m_Tasks.pop_front();
            lock.unlock();
            task();
            task = nullptr;  // with what it holds
            lock.lock();
        }
        m_IsRunning = false;
        m_Ended.notify_all();
    }

    std::mutex m_Mutex;
    std::condition_variable m_Ended;
    std::deque<std::function<void()>> m_Tasks;
    bool m_IsRunning = false;
};
PassingThread& ThePassingThread() {
    static auto& thread = *new PassingThread;  // never destroyed, for the same reason
    return thread;
}

// When the program ends, tasks must not outlive what is destroyed then, such as oneTBB itself, which would abort. Once
// they have ended, whoever submits another one does it.
std::atomic<bool> isEnding = false;
void AwaitTasksWhenTheProgramEnds() {
    static const pid_t owner = getpid();  // a forked child doesn't have the threads
    [[maybe_unused]] static const int isRegistered = std::atexit([] {
        isEnding = true;
        if (getpid() == owner) DrainGlobalTasks();
    });
}

bool IsLimited(int resource) {
    rlimit limit;
    return getrlimit(resource, &limit) == 0 && limit.rlim_cur != RLIM_INFINITY;
}

bool HasRoomFor(std::size_t bytes) {
    void* const block =
        mmap(nullptr, bytes, PROT_READ | PROT_WRITE, MAP_PRIVATE | MAP_ANONYMOUS | MAP_NORESERVE, -1, 0);
    return block != MAP_FAILED && munmap(block, bytes) == 0;
}

// The caller is one of the threads. Each stays in its task until all have come, so that none can take two.
void StartThreads(std::size_t threads) {
    using Clock = std::chrono::steady_clock;
    const Clock::time_point latest = Clock::now() + std::chrono::seconds(1);  // workers may be busy elsewhere
    std::atomic<std::size_t> arrived = 0;
    const auto meet = [&] {
        for (++arrived; arrived < threads && Clock::now() < latest;) std::this_thread::yield();
    };
    tbb::task_arena(int(threads)).execute([&] {
        tbb::task_group_context context(tbb::task_group_context::isolated);
        tbb::task_group group(context);
        for (std::size_t i = 1; i < threads; ++i) group.run(meet);
        group.run_and_wait(meet);
    });
}

// oneTBB starts workers when there is work for them, and they start each other: where nobody can catch a failure. Once
// started they stay.
void StartWorkersWithinLimit() {
    if (!IsLimited(RLIMIT_AS) && !IsLimited(RLIMIT_DATA)) return;
    const std::size_t stack = tbb::global_control::active_value(tbb::global_control::thread_stack_size);
    constexpr std::size_t Scheduler = 8 << 20;  // the tables and pools of oneTBB itself
    constexpr std::size_t Heap = 64 << 20;      // of addresses, which the C library sets aside for each thread
    if (!HasRoomFor(stack + Scheduler)) throw std::bad_alloc();

    // Workers take at most a quarter of the room. One is always needed, for tasks in the background.
    const std::size_t most = GetThreadCount();
    std::size_t threads = std::min<std::size_t>(2, most);
    while (threads < most && HasRoomFor(4 * threads * (stack + Heap))) ++threads;
    if (threads < most) {
        [[maybe_unused]] static const auto* const forGood =
            new tbb::global_control(tbb::global_control::max_allowed_parallelism, threads);
    }
    StartThreads(threads);
}

}  // namespace

void ReserveWorkers() {
    [[maybe_unused]] static const bool isDone = (StartWorkersWithinLimit(), true);  // tried again after an exception
}

std::uint32_t GetThreadCount() {
    const std::size_t allowed = tbb::global_control::active_value(tbb::global_control::max_allowed_parallelism);
    return static_cast<std::uint32_t>(std::clamp<std::size_t>(allowed, 1, GetMaxThreadCount()));
}

std::uint32_t GetMaxThreadCount() {
    return static_cast<std::uint32_t>(std::max(1, tbb::this_task_arena::max_concurrency()));
}

void SubmitGlobalTask(const std::function<void()>& task) {
    const auto reporting = [task] {
        try {
            task();
        } catch (...) {
            HandleException();
        }
    };
    AwaitTasksWhenTheProgramEnds();
    if (isEnding) {
        reporting();
        return;
    }
    if (GetThreadCount() == 1) {
        ThePassingThread().Submit(reporting);
        return;
    }
    ReserveWorkers();
    TheGlobalTasks().Submit(reporting);
}

void DrainGlobalTasks() {
    ThePassingThread().Wait();
    TheGlobalTasks().Wait();
}

}  // namespace kyl::Multithread::TBBHelper
