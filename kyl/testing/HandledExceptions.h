// What the library caught and only reported: for tests of failures that leave no other trace.
//
//     const HandledExceptions handled;
//     table.Save(brokenStream);
//     EXPECT_EQ(handled.Count<Exception::PrematureEOF>(), 1);
#pragma once

#include <exception>
#include <mutex>
#include <type_traits>
#include <vector>

namespace kyl::Testing {

// Collects every exception that reaches HandleException while it lives, from all threads. One at a time.
class HandledExceptions {
public:
    HandledExceptions();
    ~HandledExceptions();
    HandledExceptions(const HandledExceptions&) = delete;
    HandledExceptions& operator=(const HandledExceptions&) = delete;

    template <class E = void>
    int Count() const {  // those that "catch (const E&)" catches; without a type: all
        std::lock_guard lock(m_Mutex);
        if constexpr (std::is_void_v<E>) {
            return static_cast<int>(m_Exceptions.size());
        } else {
            int count = 0;
            for (const std::exception_ptr& e : m_Exceptions) {
                try {
                    std::rethrow_exception(e);
                } catch (const E&) {
                    ++count;
                } catch (...) {
                }
            }
            return count;
        }
    }

private:
    mutable std::mutex m_Mutex;
    std::vector<std::exception_ptr> m_Exceptions;
};

}  // namespace kyl::Testing
