// The edges of a mesh with the triangles that share each, by their vertices and whatever the links say. An edge of more
// than two triangles is non-manifold.
#pragma once

#include <cstdint>
#include <unordered_map>
#include <vector>

#include "kyl/data/line/Multiline.h"
#include "kyl/Fwd.h"
#include "kyl/platform/Result.h"

namespace kyl::Algo::MeshHealing::Details {

// The smaller table index in the high half, the larger one in the low half.
std::uint64_t EdgeSignature(const MeshVertex* a, const MeshVertex* b);

struct EdgeInfo {
    std::vector<const Triangle*> Triangles;   // in the order of the mesh; one with a repeated vertex may come twice
    const MeshVertex* FirstVertex = nullptr;  // the one with the smaller table index
    const MeshVertex* SecondVertex = nullptr;
};

struct ExtractEdgeInfo {
    struct Input {
        const kyl::Mesh* Mesh = nullptr;     // required
        Thermometer* ProgressBar = nullptr;  // isn't moved
    };
    struct Output {
        std::unordered_map<std::uint64_t, EdgeInfo> Edges;  // by signature; good until the mesh changes
    };
    enum class ExitCode : std::uint32_t { EmptyMesh = 0, Success = 1, Error = 2 };
    static Container::Result<Output, ExitCode> Compute(const Input& iParam);
};

// The non-manifold edges as polylines of two points, from the first vertex to the second.
struct ConstructLinesFromEdgeInfo {
    struct Input {
        const kyl::Mesh* Mesh = nullptr;                    // required; that of the edges
        const ExtractEdgeInfo::Output* EdgeInfo = nullptr;  // required
    };
    struct Output {
        std::vector<Multiline> Lines;  // in the order of the map; may be none
    };
    enum class ExitCode : std::uint32_t { EmptyMesh = 0, EmptyEdgeInfo = 1, Success = 2, Error = 3 };
    static Container::Result<Output, ExitCode> Compute(const Input& iParam);
};

}  // namespace kyl::Algo::MeshHealing::Details
