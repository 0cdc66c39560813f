// The one border of a mesh that runs along a given triangle, as a closed polyline.
//
// The walk crosses triangles of either orientation, and mends the broken links that it meets: so it may change the
// mesh. Afterwards the triangles along the border share a new SearchNumber.
#pragma once

#include <cstdint>
#include <vector>

#include "kyl/data/line/Multiline.h"
#include "kyl/Fwd.h"
#include "kyl/platform/Result.h"

namespace kyl::Algo::Extraction {

struct ExtractMeshSingleFreeContour {
    enum class TriangleOnBorder : std::uint32_t {
        None = 0,
        OneVertex = 1,  // those that lie between the border's own triangles around its vertices; some come repeatedly
        OneEdge = 2,    // that of each edge, and the seed once more
    };
    struct Input {
        Data::Primitive::Triangle* SeedTriangle = nullptr;  // the contour starts with its first free edge
        bool ExtractVerticesOnBorder = false;
        TriangleOnBorder ExtractTriangleOnBorder = TriangleOnBorder::None;
    };
    struct Output {  // in walking order; the elements are the mesh's
        Data::Line::Multiline Contour;
        std::vector<Data::Primitive::Triangle*> TrianglesOnBorder;
        std::vector<Data::Primitive::MeshVertex*> VerticesOnBorder;  // the first one comes again at the end
    };
    enum class ExitCode : std::uint32_t {
        Success = 0,
        NullSeed = 1,
        NoFreeEdge = 2,    // at the seed
        BrokenBorder = 3,  // it doesn't lead back to the seed
        UnexpectedError = 4,
    };
    static Container::Result<Output, ExitCode> Compute(const Input& iParam);
};

}  // namespace kyl::Algo::Extraction
