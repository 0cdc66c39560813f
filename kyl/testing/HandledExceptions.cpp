#include "kyl/testing/HandledExceptions.h"

#include <gtest/gtest.h>

#include "kyl/foundation/NotBuiltYet_internal.h"

namespace kyl::Testing {
namespace {

void FailIfPending(const std::exception_ptr& exception) {
    try {
        std::rethrow_exception(exception);
    } catch (const Exception::E_NotBuiltYet& e) {
        ADD_FAILURE() << "reached an operation that isn't built yet: " << e.what();
    } catch (...) {
    }
}

}  // namespace

void WatchForPendingOperations() { SetExceptionObserver(FailIfPending); }

HandledExceptions::HandledExceptions() {
    SetExceptionObserver([this](const std::exception_ptr& exception) {
        FailIfPending(exception);
        std::lock_guard lock(m_Mutex);
        m_Exceptions.push_back(exception);
    });
}

HandledExceptions::~HandledExceptions() { WatchForPendingOperations(); }

}  // namespace kyl::Testing
