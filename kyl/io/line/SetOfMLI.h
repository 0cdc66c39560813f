// The native file of a list of polylines.
#pragma once

#include <cstdint>

#include "kyl/platform/Span.h"

namespace kyl::Data::Line {
class Multiline;
}
namespace kyl::IO {
class FilePath;
}

namespace kyl::IO::Line {

class SetOfMLI {
public:
    struct SaveInput {
        Collection::Span<const Data::Line::Multiline> Lines;
        const IO::FilePath& FilePath;
    };
    enum class ExitCodeSave : std::uint32_t { Success = 0, ImpossibleToOpenFile = 2, Failure = 3 };

    static ExitCodeSave Save(const SaveInput& iParam);
};

}  // namespace kyl::IO::Line
