// glTF 2.0 as text, with its buffers and images within it or in files of their own. GLTFHelper.h tells what is read.
#pragma once

#include <vector>

#include "kyl/data/surface/Mesh.h"
#include "kyl/Fwd.h"
#include "kyl/io/surface/gltf/GLTFHelper.h"
#include "kyl/platform/File.h"
#include "kyl/platform/Result.h"

namespace kyl::IO::Surface {

class GLTF {
public:
    struct LoadInput {
        const IO::FilePath& FilePath;
        Thermometer* ProgressBar = nullptr;
    };
    using ExitCodeLoad = IO::Details::GLTFHelper::ExitCodeLoad;
    static Container::Result<std::vector<Mesh>, ExitCodeLoad> Load(const LoadInput& iParam);
};

}  // namespace kyl::IO::Surface
