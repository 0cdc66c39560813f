// Polylines as text. Each line with two or three numbers is a vertex, whatever stands between and behind them; any
// other line ends the polyline. A comma is a decimal mark where something else parts three numbers or more.
#pragma once

#include <cstdint>
#include <vector>

#include "kyl/data/line/Multiline.h"
#include "kyl/Fwd.h"
#include "kyl/platform/File.h"
#include "kyl/platform/Result.h"

namespace kyl::IO::Line {

class ASC {
public:
    struct LoadInput {
        const IO::FilePath& FilePath;
        bool CloseLines = false;
    };
    enum class ExitCodeLoad : std::uint32_t {
        Success = 0,
        ImpossibleToOpenFile = 1,
        // More than one in ten lines: polylines of a single point, and single numbers between polylines.
        TooManyFaults = 2,
    };

    // Vertices that repeat the one before them are dropped, and so are polylines of a single point. Throws E_FileError
    // when the device fails.
    static Container::Result<std::vector<Multiline>, ExitCodeLoad> Load(const LoadInput& iParam);

    struct SaveInput {
        const Multiline& Line;
        const IO::FilePath& FilePath;
    };
    enum class ExitCodeSave : std::uint32_t { Success = 0, ImpossibleToOpenFile = 1, Failure = 2 };

    // With all digits, between a line "D" and a line "F". A failure leaves an older file as it was.
    static ExitCodeSave Save(const SaveInput& iParam);
};

}  // namespace kyl::IO::Line
