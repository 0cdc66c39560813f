// Reads an STL file as it stands: every triangle gets three vertices of its own.
#pragma once

#include <cstdint>

#include "kyl/data/surface/Mesh.h"
#include "kyl/Fwd.h"
#include "kyl/platform/File.h"
#include "kyl/platform/Result.h"

namespace kyl::IO::Surface::Experimental {

class RawSTL {
public:
    struct LoadInput {
        const IO::FilePath& FilePath;
    };
    enum class ExitCodeLoad : std::uint32_t {
        Success = 0,
        ImpossibleToOpenFile = 1,
        NotStl = 2,
        WrongTriangleCount = 3,  // a binary file holds more or fewer triangles than it says
    };

    static Container::Result<Data::Surface::Mesh, ExitCodeLoad> Load(const LoadInput& iParam);
};

}  // namespace kyl::IO::Surface::Experimental
