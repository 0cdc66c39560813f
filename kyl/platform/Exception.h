// The root of the library's exceptions, and the place where caught ones are reported.
// The rest of the family stands in kyl/foundation/Exceptions.h.
#pragma once

#include <cstdint>
#include <exception>
#include <functional>
#include <string>

#include "kyl/platform/Memory.h"

namespace kyl {

// Called inside a catch block only: logs the exception in flight and returns; never throws.
// The exception stays in flight, so that the caller may go on with "throw;".
void HandleException() noexcept;

// Sees every exception that reaches HandleException; for tests. An empty function removes it.
void SetExceptionObserver(std::function<void(std::exception_ptr)> observer);

namespace Exception {

class ExceptionBase : public std::exception, public AllocatedObject {
public:
    ExceptionBase() = default;
    const char* what() const noexcept override { return m_Text.c_str(); }

    std::int64_t Code = 0;

protected:
    explicit ExceptionBase(std::string text) : m_Text(std::move(text)) {}

private:
    std::string m_Text;
};

class CriticalException : public ExceptionBase {};
class E_NotEnoughMemory : public CriticalException {
public:
    const char* what() const noexcept override { return "not enough memory"; }  // a text that takes none
};

}  // namespace Exception
}  // namespace kyl
