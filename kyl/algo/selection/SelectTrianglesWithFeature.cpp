// A solid, such as a cylinder, is a selection procedure that walks through the mesh's octree. Triangles that are
// strictly inside are found by two walks: the first marks those that cross the boundary.
#include "kyl/algo/selection/SelectTrianglesWithFeature.h"

#include <numeric>

#include "kyl/algo/selection/SelectTrianglesWithCylinder.h"
#include "kyl/algo/selection/SelectTrianglesWithPlanes.h"
#include "kyl/algo/selection/SelectTrianglesWithSphere.h"
#include "kyl/data/feature/fitted/FCylinder.h"
#include "kyl/data/feature/fitted/FPlane.h"
#include "kyl/data/feature/fitted/FSphere.h"
#include "kyl/data/surface/GPolyhedron.h"
#include "kyl/data/surface/Mesh.h"
#include "kyl/foundation/Algorithm.h"
#include "kyl/partition/selection/SelectInto_internal.h"
#include "kyl/partition/selection/triangle/SelectProcTri.h"
#include "kyl/platform/table/TableCluster.h"

namespace kyl::Algo::Selection {

using namespace Partition::Selection;
using Details::SolidSelection;

namespace {

bool HasOctree(const Mesh& mesh) { return mesh.HasSpaceTree(Mesh::SpaceTreeWaitMode::Wait); }

// A procedure lists no triangle twice. So after a walk for those that cross, one for all gives those strictly inside.
template <class Procedure>
std::vector<unsigned> Walk(const Mesh& mesh, Procedure& procedure, SolidSelection::Type type,
                           General::Thermometer* gauge) {
    // An empty list here looks the same as one where nothing was hit; SelectInSolid therefore asks
    // for the octree beforehand.
    if (!HasOctree(mesh)) return {};
    const VoxOcExplo3D root = Partition::Octree3D::ConstructVoxOcExplo3D(mesh);
    ProgressStages progress(gauge, {1, 1});
    SelectedList listed;
    // StrictlyInside starts with the crossing triangles as well, though they aren't wanted in its
    // result.
    procedure.SetSelectionType(type == SolidSelection::Type::Inside ? SelectProcTri::WithInside
                                                                    : SelectProcTri::CrossingOnly);
    int result = Select(root, procedure, {.Selected = &listed, .Progress = progress.Next()});
    if (type == SolidSelection::Type::StrictlyInside) {
        // Only the list is emptied; the procedure still knows what it has listed. If 10 triangles
        // cross and 30 lie inside, the second walk lists just the 30. Without the clearing, the 10
        // would stay in the result.
        listed.Clear();
        procedure.Reset(SelectProcTri::WithInside);
        result = Select(root, procedure, {.Selected = &listed, .Progress = progress.Next()});
    }

    std::vector<unsigned> indices;
    // RootIn stands for the whole mesh, whether or not the list names each triangle. A full list
    // means the same, as none is in it twice. A mesh of 12 triangles then gives 0 to 11 in table
    // order, not in that of the octree.
    if (result == SelectResult::RootIn || listed.size() == mesh.GetTriangleCount()) {
        indices.resize(mesh.GetTriangleCount());
        std::iota(indices.begin(), indices.end(), 0u);
        return indices;
    }
    indices.reserve(listed.size());
    // The list holds components of a general type. The cast relies on the procedures used here,
    // which list triangles and nothing else.
    for (const SelectedComp& comp : listed)
        indices.push_back(static_cast<const Data::Primitive::Triangle*>(comp.m_Comp)->TableIndex);
    return indices;
}

using SolidResult = Result<SolidSelection::Output, SolidSelection::ExitCode>;

// The common path of the three solids. The procedure is made only once the octree is known to be
// there, and inside RunAlgorithm, so that trouble in making it also ends as a SelectionError. It
// lives in this call and is lent to the walk by pointer.
template <class Input, class MakeProcedure>
SolidResult SelectInSolid(const Input& iParam, const MakeProcedure& makeProcedure) {
    using ExitCode = SolidSelection::ExitCode;
    return RunAlgorithm(ExitCode::SelectionError, [&]() -> SolidResult {
        if (!HasOctree(iParam.Mesh)) return {{}, ExitCode::NoSpaceTree};
        auto procedure = makeProcedure(iParam.Mesh.Convert());
        using WithFeature = Details::SelectTrianglesWithFeature<decltype(procedure)>;
        typename WithFeature::InOut inOut{&procedure};
        // The inner step has an enum of its own, whose 1 means UnexpectedError while 1 here means
        // NoSpaceTree, so the code is translated and not cast.
        auto [output, code] = WithFeature::Compute({iParam.Mesh, iParam.Type, iParam.ProgressBar}, inOut);
        return {std::move(output),
                code == WithFeature::ExitCode::Success ? ExitCode::Success : ExitCode::SelectionError};
    });
}

}  // namespace

// Runs the walks on the caller's procedure and changes it: it remembers what it has listed, so
// each selection needs a new one.
template <class P>
auto Details::SelectTrianglesWithFeature<P>::Compute(const Input& iParam, InOut& ioParam) -> Result<Output, ExitCode> {
    return RunAlgorithm(ExitCode::UnexpectedError, [&]() -> Result<Output, ExitCode> {
        return {{Walk(iParam.Mesh, *ioParam.Procedure, iParam.Type, iParam.ProgressBar)}, ExitCode::Success};
    });
}
// The template's body is in this source file alone, so other sources can link only to the kinds
// instantiated here. A new kind of procedure that they use needs a line too.
template struct Details::SelectTrianglesWithFeature<SelPrcTriPlane>;
template struct Details::SelectTrianglesWithFeature<SelPrcTriCyl>;
template struct Details::SelectTrianglesWithFeature<SelPrcTriSph>;

SolidResult SelectTrianglesWithPlanes::Compute(const Input& iParam) {
    return SelectInSolid(iParam, [&](const Data::Surface::GPolyhedron& mesh) {
        std::vector<const Math::Algebra::GPointDouble*> points;
        std::vector<const Math::Algebra::GVector3*> normals;
        for (const Data::Feature::FPlane& plane : iParam.Planes) {
            // These point into the caller's planes, which outlast the call. The loop variable must
            // stay a reference, or they would point to a copy that is gone after each turn.
            points.push_back(&plane.Center);
            normals.push_back(&plane.Normal);
        }
        return SelPrcTriPlane(mesh, points, normals, SelectProcTri::CrossingOnly);
    });
}

SolidResult SelectTrianglesWithCylinder::Compute(const Input& iParam) {
    return SelectInSolid(iParam, [&](const Data::Surface::GPolyhedron& mesh) {
        const Data::Feature::FCylinder& c = iParam.Cylinder;
        // The type given here is just a beginning, as with the other two solids: Walk sets the one
        // it needs before it starts.
        return SelPrcTriCyl(mesh, c.Center, c.Normal, c.Radius, c.Length, SelectProcTri::CrossingOnly);
    });
}

SolidResult SelectTrianglesWithSphere::Compute(const Input& iParam) {
    return SelectInSolid(iParam, [&](const Data::Surface::GPolyhedron& mesh) {
        return SelPrcTriSph(mesh, iParam.Sphere.Radius, iParam.Sphere.Center, SelectProcTri::CrossingOnly);
    });
}

}  // namespace kyl::Algo::Selection

// The entry for those who hold the mesh itself.
namespace kyl::Data::Surface {

// Gives Found, None or Failure. The list may be null when only the answer matters; it is cleared
// and filled on Found alone, and otherwise keeps what it held.
int GPolyhedron::GetTriInBetweenPlanes(const std::vector<GPointDouble>& points, const std::vector<GVector3>& normals,
                                       std::vector<Triangle*>* triangles, int mode, char*) const {
    using Algo::Selection::SelectTrianglesWithPlanes;
    using Type = SelectTrianglesWithPlanes::Type;
    // The selection below builds no octree and would fail without one, so it is made sure of here,
    // even though the method is const.
    OptimStruct(Operation::Create, WaitMode::Wait);
    std::vector<Feature::FPlane> planes;
    // Points and normals go in pairs and what is left over is ignored: three points and two
    // normals make two planes.
    for (std::size_t i = 0; i < std::min(points.size(), normals.size()); ++i)
        planes.emplace_back(points[i], normals[i]);

    // The wrapper must not own the polyhedron, or it would destroy it on leaving this method.
    Mesh mesh(const_cast<GPolyhedron*>(this), Conversion::DontTakeOwnership());  // which is only read
    // A mode that is neither Wholly nor Cut is taken as Either.
    const Type type = mode == BetweenPlanes::Wholly ? Type::StrictlyInside
                      : mode == BetweenPlanes::Cut  ? Type::Crossing
                                                    : Type::Inside;
    const auto [selection, code] = SelectTrianglesWithPlanes::Compute({.Mesh = mesh, .Planes = planes, .Type = type});
    if (code != SelectTrianglesWithPlanes::ExitCode::Success) return SearchResult::Failure;
    if (selection.SelectedTriangles.empty()) return SearchResult::None;
    if (triangles) {
        triangles->clear();
        for (const unsigned i : selection.SelectedTriangles) triangles->push_back(Triangles[i]);
    }
    return SearchResult::Found;
}

}  // namespace kyl::Data::Surface
