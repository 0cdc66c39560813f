#include "kyl/testing/Threads.h"

#include <oneapi/tbb/global_control.h>
#include <oneapi/tbb/task_arena.h>

namespace kyl::Testing {

// The limit alone gives no more threads than there are cores, and the arena alone no more than the limit.
void RunOnThreads(int count, const std::function<void()>& work) {
    const tbb::global_control limit(tbb::global_control::max_allowed_parallelism, std::size_t(count));
    tbb::task_arena(count).execute(work);
}

}  // namespace kyl::Testing
