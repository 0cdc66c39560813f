/*
 * Checks the holder of a background task by its states and by what the tasks write. Promises and
 * atomic flags hold a task at a known point where the outcome would otherwise depend on how fast
 * its thread starts. Where a task spins until it is told to stop, a lost request shows as a hang
 * and not as a failed expectation.
 */
#include "kyl/platform/Async.h"

#include <gtest/gtest.h>

#include <atomic>
#include <future>
#include <memory>
#include <stdexcept>
#include <string>
#include <thread>
#include <vector>

#include "kyl/platform/Progress.h"
#include "kyl/testing/HandledExceptions.h"

namespace kyl::Multithread {
namespace {

using State = BackgroundTaskState;

// Ends only when the stop flag is set, so whoever submits it must cancel it or destroy the holder.
void UntilStopped(const short& stop, General::Thermometer*) {
    while (!IsStopRequested(stop)) std::this_thread::yield();
}

TEST(Async, ATaskGoesThroughItsStates) {
    AsyncTaskHolder holder;
    EXPECT_EQ(holder.GetAsyncTaskState(), State::None);
    holder.WaitForAsyncTaskCompletion();
    // Without a task the flag isn't set and there is nothing to wait for, so the state stays None.
    holder.CancelAsyncTask();
    EXPECT_EQ(holder.GetAsyncTaskState(), State::None);

    std::promise<void> gate;
    std::atomic<bool> done = false;
    // The future is shared because std::function needs a callable that can be copied. Until the
    // gate opens the task can't end, so it is certain to count as running below.
    holder.SubmitAsyncTask([&, open = gate.get_future().share()](const short& stop, General::Thermometer* progress) {
        open.wait();
        progress->ProgressUntilMaxi();
        done = !IsStopRequested(stop);
    });
    EXPECT_TRUE(holder.AsyncTaskIsRunning());
    gate.set_value();
    holder.WaitForAsyncTaskCompletion();
    EXPECT_TRUE(done);
    EXPECT_EQ(holder.GetAsyncTaskState(), State::Finished);

    holder.SubmitAsyncTask(UntilStopped);
    holder.CancelAsyncTask();
    // Holds even if the thread hadn't begun: the request stays in the flag, which is read when the
    // task ends.
    EXPECT_EQ(holder.GetAsyncTaskState(), State::Cancelled);

    // The submission clears the flag of the cancelled task. "done" is still true from the first
    // one, so this task must have run to make it false.
    holder.SubmitAsyncTask([&](const short& stop, General::Thermometer*) { done = IsStopRequested(stop); });
    holder.WaitForAsyncTaskCompletion();
    EXPECT_FALSE(done);
    EXPECT_EQ(holder.GetAsyncTaskState(), State::Finished);
}

TEST(Async, ACancelIsNeverLost) {  // least of all when the task has not yet begun
    for (int i = 0; i < 100; ++i) {
        AsyncTaskHolder holder;
        holder.SubmitAsyncTask(UntilStopped);
        // In the even rounds the destructor has to cancel.
        if (i % 2) holder.CancelAsyncTask();
    }
}

TEST(Async, PostProcessTasksFollowTheTaskAndMayLockTheHolder) {
    AsyncTaskHolder holder;
    std::string order;  // written by one thread after the other
    // No task is running, so this runs on the calling thread before the call returns.
    holder.SubmitPostProcessTask([&] { order += "now "; });
    EXPECT_EQ(order, "now ");

    std::promise<void> gate;
    std::promise<State> seen;
    holder.SubmitAsyncTask([&](const short&, General::Thermometer*) {
        gate.get_future().wait();
        order += "task ";
    });
    // The gate is still shut, so both post-process tasks are queued and not run at once.
    holder.SubmitPostProcessTask([&] {
        // Has to wait while the main thread holds the holder. That one gets on because the state
        // is Finished before post-process tasks start; if its wait included them, each would block
        // the other.
        std::lock_guard lock(holder);
        order += "first ";
        holder.WaitForAsyncTaskCompletion();  // must not wait for itself
        seen.set_value(holder.GetAsyncTaskState());
    });
    holder.SubmitPostProcessTask([&] { order += "second"; });
    {
        std::lock_guard lock(holder);
        gate.set_value();
        holder.WaitForAsyncTaskCompletion();
    }
    EXPECT_EQ(seen.get_future().get(), State::Finished);
    // Swap waits until the thread has no work left, post-process tasks included, which
    // WaitForAsyncTaskCompletion doesn't.
    AsyncTaskHolder().Swap(holder);  // waits for the second
    EXPECT_EQ(order, "now task first second");
}

TEST(Async, ATaskMaySubmitTheNextOne) {
    AsyncTaskHolder holder;
    std::atomic<int> runs = 0;
    // Refers to itself, so the variable must outlive the last run; the wait below sees to that.
    AsyncTaskHolder::Task task = [&](const short&, General::Thermometer*) {
        // Runs 1 to 4 each submit another. The state then goes from Running to Queued under one
        // lock, so a waiter sees no end before the fifth run.
        if (++runs < 5) holder.SubmitAsyncTask(task);
    };
    holder.SubmitAsyncTask(task);
    holder.WaitForAsyncTaskCompletion();
    EXPECT_EQ(runs, 5);
}

TEST(Async, AnExceptionIsReportedAndEndsTheTask) {
    const Testing::HandledExceptions handled;
    AsyncTaskHolder holder;
    holder.SubmitAsyncTask([](const short&, General::Thermometer*) { throw std::runtime_error("no octree"); });
    holder.WaitForAsyncTaskCompletion();
    // Finished and not Cancelled: the exception is caught around the task, and nobody set the stop
    // flag.
    EXPECT_EQ(holder.GetAsyncTaskState(), State::Finished);
    EXPECT_EQ(handled.Count<std::runtime_error>(), 1);
}

TEST(Async, ATaskMayDestroyItsHolder) {
    std::atomic<bool> ready = false, destroyed = false;
    auto holder = std::make_unique<AsyncTaskHolder>();
    // Waits for "ready" so that the holder isn't destroyed while SubmitAsyncTask is still at work
    // in it.
    holder->SubmitAsyncTask([&](const short&, General::Thermometer*) {
        while (!ready) std::this_thread::yield();
        // On the task's own thread the destructor detaches instead of joining itself. The thread
        // shares ownership of the worker, which therefore outlives the holder.
        holder.reset();
        destroyed = true;
    });
    ready = true;
    while (!destroyed) std::this_thread::yield();
    EXPECT_FALSE(holder);
}

TEST(Async, ManyThreadsMaySubmitAndWait) {
    AsyncTaskHolder holder;
    // "together" counts the tasks inside their body at one moment: more than 1 would mean that two
    // overlap.
    std::atomic<int> runs = 0, together = 0;
    {
        // The threads join at the closing brace, so all submissions are over before "runs" is
        // read: 4 threads with 20 tasks each make 80.
        std::vector<std::jthread> threads;
        for (int t = 0; t < 4; ++t) {
            threads.emplace_back([&] {
                for (int i = 0; i < 20; ++i) {
                    holder.SubmitAsyncTask([&](const short&, General::Thermometer*) {
                        EXPECT_EQ(++together, 1);
                        ++runs;
                        --together;
                    });
                    holder.WaitForAsyncTaskCompletion();
                }
            });
        }
    }
    EXPECT_EQ(runs, 80);
}

}  // namespace
}  // namespace kyl::Multithread
