// A trajectory as a table with commas. Its first line names the columns, in any order and among others: x, y, z for the
// position, qw, qx, qy, qz for the rotation as a quaternion, and time. There are no quotes, comments or empty lines.
#pragma once

#include <cstdint>

#include "kyl/Fwd.h"
#include "kyl/platform/File.h"
#include "kyl/platform/Result.h"
#include "kyl/scanner/trajectory/Trajectory.h"

namespace kyl::IO::Scanner {

class TrajectoryCSV {
public:
    struct LoadInput {
        const FilePath& filePath;
    };
    enum class ExitCodeLoad : std::uint32_t {
        Success = 0,
        ImpossibleToOpenFile = 1,
        // A column is missing or named twice, a line has another number of fields, one of the eight is no finite
        // number, or a quaternion is null.
        Failure = 2,
    };

    // The trajectory is initialized. Quaternions may have any length: files mostly round them.
    static Container::Result<kyl::Scanner::Trajectory, ExitCodeLoad> Load(const LoadInput& iParam);

    struct SaveInput {
        const kyl::Scanner::Trajectory& trajectory;
        const FilePath& filePath;
    };
    enum class ExitCodeSave : std::uint32_t { Success = 0, ImpossibleToOpenFile = 1, Failure = 2 };

    // With the shortest numbers that read back the same. A failure leaves an older file as it was.
    static ExitCodeSave Save(const SaveInput& iParam);
};

}  // namespace kyl::IO::Scanner
