// Runs work on a given number of threads, however many cores the machine has.
//
//     const auto [one, eight] = OnOneAndEightThreads([&] { return Clouds::PointsOf(Thinned(cloud)); });
//     EXPECT_EQ(one, eight);
#pragma once

#include <functional>
#include <optional>
#include <utility>

namespace kyl::Testing {

void RunOnThreads(int count, const std::function<void()>& work);

// With what the work returns.
template <class Work>
auto OnThreads(int count, const Work& work) {
    std::optional<decltype(work())> result;
    RunOnThreads(count, [&] { result.emplace(work()); });
    return std::move(*result);
}

template <class Work>
auto OnOneAndEightThreads(const Work& work) {
    auto one = OnThreads(1, work);
    return std::pair(std::move(one), OnThreads(8, work));
}

}  // namespace kyl::Testing
