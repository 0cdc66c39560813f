// The native file of a list of features.
#pragma once

#include <cstdint>

#include "kyl/platform/Span.h"

namespace kyl::Data::Feature {
class GFeature;
}
namespace kyl::IO {
class FilePath;
}

namespace kyl::IO::Feature {

class FSD {
public:
    struct SaveInput {
        Collection::Span<const Data::Feature::GFeature* const> Features;  // null ones are left out
        const IO::FilePath& FilePath;
    };
    enum class ExitCodeSave : std::uint32_t { Success = 0, Ended = 1, ImpossibleToOpenFile = 2, Failure = 3 };

    static ExitCodeSave Save(const SaveInput& iParam);
};

}  // namespace kyl::IO::Feature
