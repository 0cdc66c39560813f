// The native file of a mesh. It keeps all as it is: positions that aren't numbers, too, which other mesh formats
// refuse. But images of textures stay outside, and a loaded texture looks for its own among the temporary files: call
// its SetFilePath with its SourcePath.
#pragma once

#include <cstdint>

#include "kyl/data/surface/Mesh.h"
#include "kyl/Fwd.h"
#include "kyl/platform/File.h"
#include "kyl/platform/Result.h"

namespace kyl::IO::Surface {

class MSD {
public:
    struct LoadInput {
        const IO::FilePath& FilePath;
        General::Thermometer* ProgressBar = nullptr;
    };
    enum class ExitCodeLoad : std::uint32_t { Success = 0, ImpossibleToOpenFile = 1, NoMesh = 2, Failure = 3 };

    static Container::Result<Data::Surface::Mesh, ExitCodeLoad> Load(const LoadInput& iParam);

    struct SaveInput {
        const Data::Surface::Mesh& Mesh;
        const IO::FilePath& FilePath;
    };
    enum class ExitCodeSave : std::uint32_t { Success = 0, Ended = 1, ImpossibleToOpenFile = 2, Failure = 3 };

    static ExitCodeSave Save(const SaveInput& iParam);  // a failure leaves an older file as it was
};

}  // namespace kyl::IO::Surface

namespace kyl::Data::Surface {

// Counts what a mesh holds, and writes it into a second file, which may be null. Both files are a block as
// GPolyhedron::BinSave writes it, not those of MSD. 0, or 1 when that fails. The first argument is not used.
short PolySaveLoadFileTest(bool, const wchar_t* input, const wchar_t* output, unsigned& vertexCount,
                           unsigned& triangleCount);

}  // namespace kyl::Data::Surface
