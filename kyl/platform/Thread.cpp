#include "kyl/platform/Thread.h"

#include <oneapi/tbb/global_control.h>
#include <oneapi/tbb/task_arena.h>
#include <oneapi/tbb/task_group.h>

#include <algorithm>

#include "kyl/platform/Exception.h"

namespace kyl::Multithread::TBBHelper {
namespace {

// Tasks in the background have an arena of their own, so that no loop waits for them.
struct GlobalTasks {
    tbb::task_arena arena;
    tbb::task_group group;
};
GlobalTasks& TheGlobalTasks() {
    static auto& tasks = *new GlobalTasks;  // never destroyed: a task may still run when the program ends
    return tasks;
}

}  // namespace

std::uint32_t GetThreadCount() {
    const std::size_t allowed = tbb::global_control::active_value(tbb::global_control::max_allowed_parallelism);
    return static_cast<std::uint32_t>(std::clamp<std::size_t>(allowed, 1, GetMaxThreadCount()));
}

std::uint32_t GetMaxThreadCount() {
    return static_cast<std::uint32_t>(std::max(1, tbb::this_task_arena::max_concurrency()));
}

void SubmitGlobalTask(const std::function<void()>& task) {
    auto& [arena, group] = TheGlobalTasks();
    arena.enqueue(group.defer([task] {
        try {
            task();
        } catch (...) {
            HandleException();
        }
    }));
}

void DrainGlobalTasks() {
    auto& [arena, group] = TheGlobalTasks();
    arena.execute([&group = group] { group.wait(); });
}

}  // namespace kyl::Multithread::TBBHelper
