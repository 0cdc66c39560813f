// glTF 2.0 as text, with its buffers and images within it or in files of their own. GLTFHelper.h tells what is read.
#pragma once

#include <cstdint>
#include <vector>

#include "kyl/data/surface/Mesh.h"
#include "kyl/Fwd.h"
#include "kyl/platform/File.h"
#include "kyl/platform/Result.h"

namespace kyl::IO::Surface {

class GLTF {
public:
    struct LoadInput {
        const IO::FilePath& FilePath;
        Thermometer* ProgressBar = nullptr;
    };
    enum class ExitCodeLoad : std::uint32_t {  // see GLTFHelper
        Success = 0,
        FileNotFound = 1,
        UnsupportedVersion = 2,
        InvalidFile = 3,
        Failure = 4,
    };
    static Container::Result<std::vector<Mesh>, ExitCodeLoad> Load(const LoadInput& iParam);
};

}  // namespace kyl::IO::Surface
