#include "kyl/foundation/NotBuiltYet_internal.h"

namespace kyl {

// Reports the exception before it leaves: a catch-all further up may swallow it without a word.
void NotBuiltYet(const char* operation) {
    try {
        throw Exception::E_NotBuiltYet(operation);
    } catch (const Exception::E_NotBuiltYet&) {
        HandleException();
        throw;
    }
}

}  // namespace kyl
