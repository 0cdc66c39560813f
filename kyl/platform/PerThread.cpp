// One key of the thread library holds the list of a thread's calls.
#include "kyl/platform/PerThread.h"

#include <pthread.h>

#include <optional>
#include <utility>

namespace kyl {
namespace {

void CallAll(void* first) {
    for (auto* next = static_cast<ThreadEndCall*>(first); next;) {
        const ThreadEndCall* const call = std::exchange(next, next->Next);
        call->Function(call->Argument);
    }
}

std::optional<pthread_key_t> MakeKey() {
    pthread_key_t key;
    return pthread_key_create(&key, CallAll) == 0 ? std::optional(key) : std::nullopt;
}

}  // namespace

bool ThreadEndCall::Register() noexcept {
    static const std::optional<pthread_key_t> key = MakeKey();
    if (!key) return false;
    Next = static_cast<ThreadEndCall*>(pthread_getspecific(*key));
    return pthread_setspecific(*key, this) == 0;
}

}  // namespace kyl
