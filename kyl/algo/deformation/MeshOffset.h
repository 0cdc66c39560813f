// A copy of a mesh whose vertices are moved along their normals.
//
// That suits smooth surfaces. Faces that meet in sharp edges come nearer than the offset: those of a cube get 0.4 to
// 0.8 of it, and the narrow sides of a plate hardly any; at acute edges the copy may cut the mesh. Where a hollow is
// narrower than twice the offset, the copy crosses itself. For an even shell around any solid, and to hollow one out,
// take PseudoConvexHullMesh with an Offset.
//
// Unless WithoutAutoIntersection is set, the input mesh gets working records as extra data, and keeps them: no other
// thread may use it meanwhile.
#pragma once

#include <cstdint>

#include "kyl/data/surface/Mesh.h"
#include "kyl/platform/Result.h"

namespace kyl::Algo::Deformation {

struct MeshOffset {
    struct Input {
        const Data::Surface::Mesh& MeshToBeOffset;
        double Offset = 0.0;
        bool AlongNormals = true;          // else against them
        bool MoveBorders = false;          // with one of the next two; without both, borders move anyway
        bool ScaleByVertexValues = false;  // a vertex without a value stays
        bool KeepVertexValues = false;
        // Takes out the inner vertices whose triangles would turn over, which may cut far deeper than the offset into
        // the roundings of a machined part. Not with MoveBorders or ScaleByVertexValues.
        bool WithoutAutoIntersection = false;
        General::Thermometer* ProgressBar = nullptr;
    };
    struct Output {
        Data::Surface::Mesh OffsetMesh;
    };
    enum class ExitCode : std::uint32_t {
        Success = 0,
        IncompatibleOptions = 1,
        EmptyMesh = 2,
        // An infinite offset, no values to scale by, or vertices that couldn't be taken out, or not without the offset
        // surface crossing the mesh or itself, turning inside out or ending flat, as where a limb is too thin or sheets
        // meet. What crosses itself in the mesh may go on doing so.
        Failure = 3,
        ExceptionCaught = 4,
    };
    static Container::Result<Output, ExitCode> Compute(const Input& iParam);
};

}  // namespace kyl::Algo::Deformation
