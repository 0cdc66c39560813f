// The main function of every test program.
#include <gtest/gtest.h>

#include "kyl/testing/HandledExceptions.h"

// A request for more memory than there is gives null, as without the address checker.
extern "C" const char* __asan_default_options() { return "allocator_may_return_null=1"; }

int main(int argc, char** argv) {
    testing::InitGoogleTest(&argc, argv);
    kyl::Testing::WatchForPendingOperations();
    return RUN_ALL_TESTS();
}
