// Cuts a mesh along the faces of a box, into the part inside and the part outside, which meet exactly on the box.
//
// Triangles near the box are split where they cross the plane of a face, also beside that face. Their parts keep
// texture and extra data. A new vertex has the mean of what the ends of its edge carry. What lies on a face is inside.
#pragma once

#include <cstdint>

#include "kyl/data/surface/Mesh.h"
#include "kyl/platform/Result.h"

namespace kyl::Algo::Segmentation {

class MeshSeparateWithBoundingBox {
public:
    enum class SeparationRequest : std::uint32_t { InsideOnly = 0, OutsideOnly = 1, BothInsideAndOutside = 2 };
    struct Input {
        const Data::Surface::Mesh& Mesh;            // only read
        const Data::Primitive::GBBox& BoundingBox;  // may reach far beyond the mesh, to cut by some faces only
        SeparationRequest Request = SeparationRequest::BothInsideAndOutside;
        General::Thermometer* ProgressBar = nullptr;  // isn't moved
    };
    struct Output {  // empty unless asked for; and either may have no triangle
        Data::Surface::Mesh InsideMesh;
        Data::Surface::Mesh OutsideMesh;
    };
    enum class ExitCode : std::uint32_t { Success = 0, EmptyMesh = 1, EmptyBoundingBox = 2, UnexpectedError = 3 };

    static Container::Result<Output, ExitCode> Compute(const Input& iParam);
};

}  // namespace kyl::Algo::Segmentation
