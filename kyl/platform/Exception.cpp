// Where an exception must not go on, it is handed to an observer and logged here. Each thread also remembers what it
// has caught, so that a caller who only gets a failure can ask for its cause.
#include "kyl/platform/Exception.h"

#include <cxxabi.h>

#include <cstdlib>
#include <memory>
#include <mutex>
#include <new>
#include <typeinfo>

#include "kyl/foundation/Exceptions.h"
#include "kyl/platform/FailureCause.h"
#include "kyl/platform/Log.h"
#include "kyl/platform/MemoryFailures_internal.h"

namespace kyl {
namespace {

struct Observer {
    std::mutex mutex;
    std::function<void(std::exception_ptr)> function;
};
Observer& TheObserver() {
    static auto& observer = *new Observer;  // never destroyed: destructors of static objects report exceptions too
    return observer;
}

// The type of the exception that is being handled, as it is written in the source.
std::string TypeInFlight() {
    const std::type_info* type = abi::__cxa_current_exception_type();
    if (!type) return "unknown exception";
    const std::unique_ptr<char, decltype(&std::free)> name(abi::__cxa_demangle(type->name(), nullptr, nullptr, nullptr),
                                                           &std::free);
    return name ? name.get() : type->name();
}

// What this thread has caught so far.
struct Caught {
    std::uint64_t count = 0;
    FailureCause last = FailureCause::None;
    std::uint64_t memoryFailures = 0;

    void Add(FailureCause cause) {
        ++count;
        last = cause;
        memoryFailures += cause == FailureCause::NotEnoughMemory;
    }
};
thread_local Caught t_Caught;

FailureCause CauseOf(const std::exception_ptr& exception) {
    try {
        std::rethrow_exception(exception);
    } catch (const Exception::E_TbbTasksCancelled&) {
        return FailureCause::Stopped;
    } catch (const Exception::E_Escape&) {
        return FailureCause::Stopped;
    } catch (const Exception::E_NotEnoughMemory&) {
        return FailureCause::NotEnoughMemory;
    } catch (const std::bad_alloc&) {
        return FailureCause::NotEnoughMemory;
    } catch (const Exception::EFileError::E_FileError&) {
        return FailureCause::File;
    } catch (const Exception::FileError&) {
        return FailureCause::File;
    } catch (...) {
        return FailureCause::Other;
    }
}

}  // namespace

std::uint64_t Details::CountMemoryFailures() noexcept { return t_Caught.memoryFailures; }
void Details::NoteMemoryFailure() noexcept { t_Caught.Add(FailureCause::NotEnoughMemory); }
void Details::ForgetMemoryFailuresSince(std::uint64_t count) noexcept { t_Caught.memoryFailures = count; }

FailureWatch::FailureWatch() : m_CountBefore(t_Caught.count) {}

FailureCause FailureWatch::GetCause() const {
    if (const std::exception_ptr exception = std::current_exception()) return CauseOf(exception);
    return t_Caught.count == m_CountBefore ? FailureCause::None : t_Caught.last;
}

void SetExceptionObserver(std::function<void(std::exception_ptr)> observer) {
    std::lock_guard lock(TheObserver().mutex);
    TheObserver().function = std::move(observer);
}

void HandleException() noexcept {
    const std::exception_ptr exception = std::current_exception();
    if (!exception) return;
    t_Caught.Add(CauseOf(exception));
    try {
        std::function<void(std::exception_ptr)> observer;
        {
            std::lock_guard lock(TheObserver().mutex);
            observer = TheObserver().function;
        }
        if (observer) observer(exception);

        try {
            std::rethrow_exception(exception);
        } catch (const Exception::E_TbbTasksCancelled&) {
            Log::Debug("a computation was cancelled");
        } catch (const Exception::E_Escape&) {
            Log::Debug("a computation was stopped by the user");
        } catch (const std::exception& e) {
            const std::string text = e.what();
            Log::Error("{}{}{}", TypeInFlight(), text.empty() ? "" : ": ", text);
        } catch (...) {
            Log::Error("{}", TypeInFlight());
        }
    } catch (...) {
        // No memory for the report. The caller goes on, which is what counts.
    }
}

}  // namespace kyl
