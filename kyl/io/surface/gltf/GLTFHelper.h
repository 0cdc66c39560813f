// The reader of glTF 2.0 behind GLB::Load and GLTF::Load. It gives one mesh for each mesh of the document, in their
// order. That holds all its primitives, once for each way that leads through the scenes to a node with it; as they are
// when none does. A root that several scenes list counts once.
//
// What is read: positions and triangles; the first set of texture coordinates with the image of the base colour; and
// the labels and deviations that GLB::Save writes. Points, lines, normals, vertex colours, skins and animations are
// passed over.
//
// How the parts of a mesh are joined:
// - As a rule by MergeMeshes, within a tolerance that suits the size: the order of the triangles isn't kept.
// - With deviations, only vertices of the same place and value are welded. The mesh then has the type FloatValue.
// - In a document that uses EXT_mesh_features nothing is welded. Triangles have the number of their feature as
//   IndexExtraData, and those of a primitive stand in the order of these numbers.
//
// Other files. Their names are relative to the document. An image that is missing, or not named as one, gives texture
// coordinates without a texture. Embedded images become temporary files, which last until the process ends. A buffer
// lies beside the document, or else is named .bin, .glbin or .glbuf.
#pragma once

#include <cstdint>
#include <vector>

#include "kyl/data/surface/Mesh.h"
#include "kyl/Fwd.h"
#include "kyl/platform/Result.h"

namespace kyl::IO::Details {

class GLTFHelper {
public:
    struct Format {
        enum : std::int32_t { Binary = 0, Text = 1 };  // any other number is Text too
    };
    struct LoadInput {
        const IO::FilePath& FilePath;
        std::int32_t FileFormat = Format::Binary;
        Thermometer* ProgressBar = nullptr;
    };
    enum class ExitCodeLoad : std::uint32_t {
        Success = 0,
        FileNotFound = 1,
        UnsupportedVersion = 2,  // any but "2.0"
        // Damaged, or beyond this reader: quantised positions, compressed or sparse data; nodes that shear or flatten,
        // or that share children until more than 64 ways lead to each on average.
        InvalidFile = 3,
        Failure = 4,  // an exception: also for a primitive without positions, and after a stop
    };
    // Without success there are no meshes.
    static Container::Result<std::vector<Mesh>, ExitCodeLoad> Load(const LoadInput& iParam);
};

}  // namespace kyl::IO::Details
