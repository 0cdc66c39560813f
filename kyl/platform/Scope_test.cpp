/*
 * Records what runs at the end of a scope, and in which order, through a string, a plain variable
 * and the processor's floating-point state.
 */
#include "kyl/platform/Scope.h"

#include <fenv.h>
#include <gtest/gtest.h>

#include <stdexcept>
#include <string>

#include "kyl/testing/HandledExceptions.h"

namespace kyl {
namespace {

TEST(Scope, ActionsRunOnceAndLastToFirst) {
    const Testing::HandledExceptions handled;
    std::string trail;
    const auto write = [&](char c) { return [&trail, c] { trail += c; }; };
    {
        ScopeBase scope(write('a'));
        scope.Add([] { throw std::runtime_error("ignored"); });
        scope.Add(write('b'));
        ScopeBase moved(std::move(scope));
        EXPECT_EQ(trail, "");
        ScopeBase other(write('c'));
        // Runs 'c' at once and takes over the other three. They run when the block ends: 'b', the
        // one that throws, then 'a', which the exception doesn't hold up.
        other = std::move(moved);
        EXPECT_EQ(trail, "c");
        ScopeBase dropped(write('d'));
        dropped.Drop();
    }
    EXPECT_EQ(trail, "cba");
    EXPECT_EQ(handled.Count(), 1);
}

TEST(Scope, ValuesComeBack) {
    int setting = 1;
    const auto get = [&] { return setting; };
    const auto set = [&](int value) { setting = value; };
    {
        const ScopeRestoreValue<int> changed(get, set, 2);
        EXPECT_EQ(setting, 2);
        const ScopeRestoreValue<int> unchanged(get, set, 3, false);
        EXPECT_EQ(setting, 2);
        // The value found at the start comes back, whatever was set in between.
        setting = 4;
    }
    EXPECT_EQ(setting, 1);
    EXPECT_THROW(ScopeRestoreValue<int>({}, set, 2), std::bad_function_call);
}

TEST(Scope, FloatingPointExceptionsAreHeldBack) {
    if (feenableexcept(FE_DIVBYZERO) == -1) GTEST_SKIP() << "this processor has none";
    // Volatile, so that the division happens at run time.
    volatile double zero = 0.0;
    {
        const ScopeFPEDisabler off;
        // Gives infinity here; with the exception still enabled, it would raise SIGFPE.
        EXPECT_GT(1.0 / zero, 1.0);
    }
    EXPECT_EQ(fegetexcept(), FE_DIVBYZERO);
    // The setting belongs to the thread and would carry over into later tests.
    fedisableexcept(FE_ALL_EXCEPT);
}

}  // namespace
}  // namespace kyl
