// The main function of every test program.
#include <gtest/gtest.h>

#include "kyl/testing/DebugTools.h"

// A request for more memory than there is gives null, as without the address and the thread checker. This one also
// remembers longer where the other thread was.
extern "C" const char* __asan_default_options() { return "allocator_may_return_null=1"; }
extern "C" const char* __tsan_default_options() { return "allocator_may_return_null=1 history_size=7"; }

int main(int argc, char** argv) {
    testing::InitGoogleTest(&argc, argv);
    kyl::Testing::DebugToolsOn::Prepare();
    return RUN_ALL_TESTS();
}
