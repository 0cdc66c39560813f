// The native file of a mesh.
#pragma once

#include <cstdint>

namespace kyl::Data::Surface {
class Mesh;
}
namespace kyl::IO {
class FilePath;
}

namespace kyl::IO::Surface {

class MSD {
public:
    struct SaveInput {
        const Data::Surface::Mesh& Mesh;
        const IO::FilePath& FilePath;
    };
    enum class ExitCodeSave : std::uint32_t { Success = 0, Ended = 1, ImpossibleToOpenFile = 2, Failure = 3 };

    static ExitCodeSave Save(const SaveInput& iParam);
};

}  // namespace kyl::IO::Surface
