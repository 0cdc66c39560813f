// The native file of polylines, for a single one. SetOfMLI reads and writes the same files.
#pragma once

#include "kyl/io/line/SetOfMLI.h"

namespace kyl::IO::Line {

class MLI {
public:
    struct LoadInput {
        const IO::FilePath& FilePath;
    };
    struct SaveInput {
        const Multiline& Line;
        const IO::FilePath& FilePath;
    };
    using ExitCodeLoad = SetOfMLI::ExitCodeLoad;
    using ExitCodeSave = SetOfMLI::ExitCodeSave;

    // The first polyline of the file, without vertices that repeat the one before them; an empty one when it has none.
    static Container::Result<Multiline, ExitCodeLoad> Load(const LoadInput& iParam);
    static ExitCodeSave Save(const SaveInput& iParam);  // a failure leaves an older file as it was
};

}  // namespace kyl::IO::Line
