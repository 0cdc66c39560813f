// Locks, thread counts and tasks in the background. The parallel loops stand in kyl/foundation/TBBHelper.h.
#pragma once

#include <cstdint>
#include <functional>
#include <mutex>

namespace kyl::Multithread {

// A recursive lock, for std::lock_guard.
//
// Code that runs parallel loops under a lock must isolate them (tbb::this_task_arena::isolate). A thread that waits
// for its loop may otherwise take up a foreign task that enters the same lock again and sees a half-done state.
class KylMutex {
public:
    explicit KylMutex(bool = true) {}
    void lock() { m_Mutex.lock(); }
    void unlock() { m_Mutex.unlock(); }
    bool try_lock() { return m_Mutex.try_lock(); }

private:
    std::recursive_mutex m_Mutex;
};

namespace TBBHelper {

std::uint32_t GetThreadCount();     // threads that loops may use now, at least 1; follows a tbb::global_control
std::uint32_t GetMaxThreadCount();  // no loop started here ever uses more: the size for a table with a slot per thread

// To be called before work is handed to oneTBB, which ends the program when it can't start a thread. Does nothing
// unless the process has a limit on its memory (ulimit -v or -d) at the first call. Then it allows only as many workers
// as leave most of the room to the data, and starts them at once. Throws std::bad_alloc when there is no room for one.
void ReserveWorkers();

// Queues a task that another thread runs later, and returns at once. The task must be copyable: hold what only moves
// in a std::shared_ptr. An exception in it goes to HandleException. The program doesn't end before the task:
// so this must not call std::exit, which would wait for ever.
void SubmitGlobalTask(const std::function<void()>& task);

void DrainGlobalTasks();  // returns when all tasks submitted so far have ended

}  // namespace TBBHelper
}  // namespace kyl::Multithread
