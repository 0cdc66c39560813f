/*
 * Installs an observer that stores exceptions under the mutex; the destructor puts an empty one in
 * its place, since the lambda holds this.
 */
#include "kyl/testing/HandledExceptions.h"

#include "kyl/foundation/Exceptions.h"

namespace kyl::Testing {

HandledExceptions::HandledExceptions() {
    SetExceptionObserver([this](const std::exception_ptr& exception) {
        std::lock_guard lock(m_Mutex);
        m_Exceptions.push_back(exception);
    });
}

HandledExceptions::~HandledExceptions() { SetExceptionObserver({}); }

}  // namespace kyl::Testing
