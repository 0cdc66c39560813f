/*
 * Selects triangles by comparing their normals with a cone around the direction. Run refuses an
 * empty mesh, a null direction and a negative angle, in this order, before it builds the cone, and
 * Compute calls it through RunAlgorithm.
 */
#include "kyl/algo/selection/SelectTrianglesAlongDirection.h"

#include "kyl/algo/selection/NormalCone_internal.h"
#include "kyl/data/surface/Mesh.h"
#include "kyl/foundation/Algorithm.h"

namespace kyl::Algo::Selection {

using ExitCode = SelectTrianglesAlongDirection::ExitCode;

namespace {

Result<SelectTrianglesAlongDirection::Output, ExitCode> Run(const SelectTrianglesAlongDirection::Input& iParam) {
    const GVector3& d = iParam.Direction;
    if (iParam.Mesh.IsEmpty()) return {{}, ExitCode::EmptyMesh};
    // A null vector has no unit vector, which the cone needs as its axis.
    if (d.x == 0.0 && d.y == 0.0 && d.z == 0.0) return {{}, ExitCode::NullDirection};
    if (iParam.MaxAngle < 0.0) return {{}, ExitCode::NegativeAngle};

    const Details::NormalCone cone(d.Normalized(), iParam.MaxAngle);
    std::vector<unsigned> selected;
    for (const Triangle* const t : iParam.Mesh.GetTriangles()) {
        const GVector3 normal = t->GetNormal(1);
        // One condition for both senses, so no triangle enters twice, even when a wide cone holds
        // both normals.
        if (cone.Holds(normal) || (iParam.BothDirections && cone.Holds(-normal))) selected.push_back(t->TableIndex);
    }
    return {{std::move(selected)}, ExitCode::Success};
}

}  // namespace

Result<SelectTrianglesAlongDirection::Output, ExitCode> SelectTrianglesAlongDirection::Compute(const Input& iParam) {
    return RunAlgorithm(ExitCode::UnexpectedError, Run, iParam);
}

}  // namespace kyl::Algo::Selection
