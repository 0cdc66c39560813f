// The selected triangles of a mesh, and the others, as meshes of their own.
#pragma once

#include <cstdint>

#include "kyl/data/surface/Mesh.h"
#include "kyl/platform/Result.h"

namespace kyl::Algo::Segmentation {

class ExplodeMeshBySelection {
public:
    struct Parts {
        enum : std::uint32_t { Selected = 0, Unselected = 1, Both = 2 };  // any other value: neither
    };
    struct Input {
        const Data::Surface::Mesh& Mesh;  // only read
        std::uint32_t PartsToExtract = Parts::Both;
    };
    struct Output {  // with textures and extra data; empty unless asked for
        Data::Surface::Mesh SelectedMesh;
        Data::Surface::Mesh UnselectedMesh;
    };
    enum class ExitCode : std::uint32_t {
        Success = 0,
        NothingToExtract = 1,  // one part is asked for, and has no triangle. Of both, one may be empty.
        Failure = 2,           // also when a part can't be copied
        EmptyMesh = 3,
    };

    static Container::Result<Output, ExitCode> Compute(const Input& iParam);
};

}  // namespace kyl::Algo::Segmentation
