// What can write itself into a binary stream and read itself back.
#pragma once

#include "kyl/Fwd.h"

namespace kyl::Data {

class ISerializeBase {
public:
    enum class ExitCodeRead { Success = 0, PrematureEOF = 1, VersionError = 2, Failure = 3 };
    enum class ExitCodeWrite { Success = 0, StreamEnded = 1, Failure = 2 };

    virtual ~ISerializeBase() = default;
    virtual ExitCodeWrite BinaryWrite(IO::ReadWrite& stream, General::Thermometer* progress) const = 0;
    virtual ExitCodeRead BinaryRead(IO::ReadWrite& stream, General::Thermometer* progress) = 0;
};

}  // namespace kyl::Data
