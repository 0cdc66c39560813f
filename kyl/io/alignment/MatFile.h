// A placement as text, such as the registration of a scan: two lines of any kind, then three that each hold a row of
// the rotation and a component of the translation. Whatever follows these numbers is ignored.
#pragma once

#include <cstdint>

#include "kyl/Fwd.h"
#include "kyl/math/Matrix3x4.h"
#include "kyl/platform/File.h"
#include "kyl/platform/Result.h"

namespace kyl::IO::Alignment {

class MatFile {
public:
    struct Input {
        const FilePath& filePath;
    };
    enum class ExitCodeLoad : std::uint32_t {
        Success = 0,
        Failure = 1,
        TooFewNumbers = 2,  // in a row
        TooFewLines = 3,
        ImpossibleToOpenFile = 4,
        NoSuchFile = 5,
    };

    // The matrix as it stands there, be it a rotation or not; after a failure the identity.
    static Container::Result<Matrix3x4, ExitCodeLoad> Load(const Input& iParam);
};

}  // namespace kyl::IO::Alignment
