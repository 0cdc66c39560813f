#include "kyl/foundation/NotBuiltYet.h"

namespace kyl {

void NotBuiltYet(const char* operation) { throw Exception::E_NotBuiltYet(operation); }

}  // namespace kyl
