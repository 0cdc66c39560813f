// What stands in for operations that are declared but not built yet; see kyl/pending/.
#pragma once

#include "kyl/foundation/Exceptions.h"

namespace kyl {
namespace Exception {

class E_NotBuiltYet : public ImpossibleOperation {
public:
    explicit E_NotBuiltYet(std::string operation) : m_Operation(std::move(operation)) {}
    const char* what() const noexcept override { return m_Operation.c_str(); }

private:
    std::string m_Operation;
};

}  // namespace Exception

// Throws E_NotBuiltYet. A test that gets here fails, even if the exception is swallowed on its way.
[[noreturn]] void NotBuiltYet(const char* operation);

}  // namespace kyl
