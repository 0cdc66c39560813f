#include "kyl/platform/Exception.h"

#include <cstdio>
#include <mutex>

namespace kyl {
namespace {

struct Observer {
    std::mutex mutex;
    std::function<void(std::exception_ptr)> function;
};
Observer& TheObserver() {
    static Observer observer;
    return observer;
}

}  // namespace

void SetExceptionObserver(std::function<void(std::exception_ptr)> observer) {
    std::lock_guard lock(TheObserver().mutex);
    TheObserver().function = std::move(observer);
}

void HandleException() noexcept {
    try {
        std::function<void(std::exception_ptr)> observer;
        {
            std::lock_guard lock(TheObserver().mutex);
            observer = TheObserver().function;
        }
        if (observer) observer(std::current_exception());
        throw;
    } catch (const std::exception& e) {
        std::fprintf(stderr, "exception: %s\n", e.what());
    } catch (...) {
        std::fprintf(stderr, "exception of an unknown type\n");
    }
}

}  // namespace kyl
