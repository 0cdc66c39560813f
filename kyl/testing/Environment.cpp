// The main function of every test program.
#include <gtest/gtest.h>

#include "kyl/platform/Thread.h"
#include "kyl/testing/DebugTools.h"

// A request for more memory than there is gives null, as without the address and the thread checker. This one also
// remembers longer where the other thread was.
extern "C" const char* __asan_default_options() { return "allocator_may_return_null=1"; }
extern "C" const char* __tsan_default_options() { return "allocator_may_return_null=1 history_size=7"; }

int main(int argc, char** argv) {
    testing::InitGoogleTest(&argc, argv);
    kyl::Testing::DebugToolsOn::Prepare();
    const int result = RUN_ALL_TESTS();
    kyl::Multithread::TBBHelper::DrainGlobalTasks();  // what they still hold would count as a leak
    return result;
}
