// The native file of a list of polylines.
#pragma once

#include <cstdint>
#include <vector>

#include "kyl/data/line/Multiline.h"
#include "kyl/Fwd.h"
#include "kyl/platform/File.h"
#include "kyl/platform/Result.h"
#include "kyl/platform/Span.h"

namespace kyl::IO::Line {

class SetOfMLI {
public:
    struct LoadInput {
        const IO::FilePath& FilePath;
    };
    struct SaveInput {
        Collection::Span<const Data::Line::Multiline> Lines;
        const IO::FilePath& FilePath;
    };
    enum class ExitCodeLoad : std::uint32_t { Success = 0, ImpossibleToOpenFile = 1, Failure = 3 };
    enum class ExitCodeSave : std::uint32_t { Success = 0, ImpossibleToOpenFile = 2, Failure = 3 };

    static Container::Result<std::vector<Data::Line::Multiline>, ExitCodeLoad> Load(const LoadInput& iParam);
    static ExitCodeSave Save(const SaveInput& iParam);
};

}  // namespace kyl::IO::Line
