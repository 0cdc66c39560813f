/*
 * Turns the box into six half-spaces and asks the polyhedron for the triangles in all of them,
 * then gives back their table indices. The mesh is checked before the box, so a flat box on a mesh
 * without an octree yields NoSpaceTree and not an empty success.
 */
#include "kyl/algo/selection/SelectTrianglesWithBox.h"

#include "kyl/algo/selection/IndexSets.h"
#include "kyl/data/primitive/GBBox.h"
#include "kyl/data/surface/GPolyhedron.h"
#include "kyl/data/surface/Mesh.h"
#include "kyl/foundation/Algorithm.h"

namespace kyl::Algo::Selection {

using ExitCode = SelectTrianglesWithBox::ExitCode;
using Type = SelectTrianglesWithBox::Type;

namespace {

Result<SelectTrianglesWithBox::Output, ExitCode> Run(const SelectTrianglesWithBox::Input& iParam) {
    DebugTool::Dump().Mesh("SelectTrianglesWithBox_Mesh", iParam.Mesh);
    if (iParam.Mesh.IsEmpty()) return {{}, ExitCode::EmptyMesh};
    // GetTriInBetweenPlanes would create a missing octree; this check comes first so that a
    // selection doesn't.
    if (!iParam.Mesh.HasSpaceTree(Data::Surface::Mesh::SpaceTreeWaitMode::Wait)) return {{}, ExitCode::NoSpaceTree};
    const auto [low, high] = iParam.Box.GetLowerAndUpperPoints();
    // One axis without extent is enough to end here, and so is a NaN in a corner.
    if (!(low.x < high.x && low.y < high.y && low.z < high.z)) return {{}, ExitCode::Success};

    using Between = GPolyhedron::BetweenPlanes;
    // The two enums are matched by name, as their numbers needn't agree. What is neither of the
    // first two counts as Inside.
    const int mode = iParam.Type == Type::StrictlyInside ? Between::Wholly
                     : iParam.Type == Type::Crossing     ? Between::Cut
                                                         : Between::Either;
    std::vector<Data::Primitive::Triangle*> triangles;
    // The normals point into the box: three from the low corner, three back from the high one.
    // With x from 0 to 2, a point at 3 is 3 in front of the first plane but 1 behind the fourth,
    // and so outside.
    const int result = iParam.Mesh.Convert().GetTriInBetweenPlanes(
        {low, low, low, high, high, high}, {{1, 0, 0}, {0, 1, 0}, {0, 0, 1}, {-1, 0, 0}, {0, -1, 0}, {0, 0, -1}},
        &triangles, mode);
    // Finding none isn't a failure: the list is then still empty, and the result a success.
    if (result == GPolyhedron::SearchResult::Failure) return {{}, ExitCode::SelectionError};
    return {{TrianglesToIndices(triangles)}, ExitCode::Success};
}

}  // namespace

Result<SelectTrianglesWithBox::Output, ExitCode> SelectTrianglesWithBox::Compute(const Input& iParam) {
    KYL_TRACE(iParam.Mesh, iParam.Box, iParam.Type);
    return RunAlgorithm(ExitCode::SelectionError, Run, iParam);
}

}  // namespace kyl::Algo::Selection
