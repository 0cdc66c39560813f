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

[[noreturn]] void NotBuiltYet(const char* operation);  // throws E_NotBuiltYet

}  // namespace kyl
