// glTF 2.0 as one binary file, with the images of its textures inside. GLTFHelper.h tells what is read.
//
//     GLB::Save({meshes, "site.glb"});
//     const auto [again, exitCode] = GLB::Load({"site.glb"});
//
// Coordinates are written as they are, while viewers take y for up: turn a model whose z points up before you save it.
#pragma once

#include <cstdint>
#include <vector>

#include "kyl/data/surface/Mesh.h"
#include "kyl/Fwd.h"
#include "kyl/io/surface/gltf/GLTFHelper.h"
#include "kyl/platform/File.h"
#include "kyl/platform/Result.h"

namespace kyl::IO::Surface {

class GLB {
public:
    struct LoadInput {
        const IO::FilePath& FilePath;
        Thermometer* ProgressBar = nullptr;
    };
    using ExitCodeLoad = IO::Details::GLTFHelper::ExitCodeLoad;
    static Container::Result<std::vector<Mesh>, ExitCodeLoad> Load(const LoadInput& iParam);  // (GLTFHelper.cpp)

    // Each mesh becomes a node. Positions have single precision; a mesh that reaches beyond 100,000 is stored relative
    // to its centroid, which becomes the node's translation. Normals, colours, and the texture coordinates of what has
    // no texture aren't written. Nor are the photographs of a mesh that has only texture maps: save the pieces that
    // ExplodeMeshByTexture makes of it.
    struct SaveInput {
        const std::vector<Mesh>& Meshes;  // only read
        const IO::FilePath& FilePath;
        // One primitive for each texture of a mesh with static textures. Else the first of these covers all of it.
        bool ExplodeByTexture = true;
        // The MeshClassificationExtraData of each primitive whose triangles all have one.
        bool ExportClassification = true;
        // The values of the vertices, as EXT_structural_metadata. Once a mesh has values, the others get invalid ones.
        bool ExportDeviation = true;
        Thermometer* ProgressBar = nullptr;
    };
    enum class ExitCodeSave : std::uint32_t {
        Success = 0,
        ImageNotFound = 1,  // at neither path of its texture; or it can't be read
        Failure = 2,        // also for coordinates that no float holds, for a file beyond 4 GB, and after a stop
    };
    static ExitCodeSave Save(const SaveInput& iParam);  // a failure leaves an older file as it was
};

}  // namespace kyl::IO::Surface
