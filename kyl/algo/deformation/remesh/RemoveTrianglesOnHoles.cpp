// All triangles are judged against the mesh as it comes, in parallel, and deleted together afterwards.
#include "kyl/algo/deformation/remesh/RemoveTrianglesOnHoles.h"

#include <algorithm>
#include <cmath>
#include <vector>

#include "kyl/algo/deformation/remesh/SliverCoverage_internal.h"
#include "kyl/algo/toolbox/mesh/DeleteMarkedTriangles.h"
#include "kyl/data/cloud/CloudRange.h"
#include "kyl/data/cloud/PointCloud.h"
#include "kyl/data/cloud/storage/GCloudSubset.h"
#include "kyl/data/surface/Mesh.h"
#include "kyl/data/surface/query/ProjectPointOnMesh.h"
#include "kyl/foundation/Algorithm.h"
#include "kyl/foundation/TBBHelper.h"
#include "kyl/partition/selection/SelectInto_internal.h"
#include "kyl/partition/selection/shape/SelPrcCyl.h"
#include "kyl/platform/table/TableCluster.h"

namespace kyl::Algo::Deformation {
namespace {

using Input = RemoveTrianglesOnHoles::Input;
using ExitCode = RemoveTrianglesOnHoles::ExitCode;

// No cosine lies below this, so as a limit it rules out no scanning direction.
constexpr double AnyDirection = -1.0;  // as a smallest cosine

// Lends a search octree to a mesh that has none.
class TemporarySpaceTree {
public:
    // The answer is kept before a tree is made, for afterwards it would be true either way. The
    // destructor needs it to leave alone a tree that the mesh already had.
    explicit TemporarySpaceTree(Mesh& mesh) : m_Mesh(mesh), m_HadOne(mesh.HasSpaceTree(Mesh::SpaceTreeWaitMode::Wait)) {
        if (!m_HadOne) mesh.CreateSpaceTree(Mesh::SpaceTreeWaitMode::Wait);
    }
    ~TemporarySpaceTree() {
        if (!m_HadOne) m_Mesh.DeleteSpaceTree(Mesh::SpaceTreeWaitMode::Wait);
    }
    TemporarySpaceTree(const TemporarySpaceTree&) = delete;
    TemporarySpaceTree& operator=(const TemporarySpaceTree&) = delete;

private:
    Mesh& m_Mesh;
    bool m_HadOne;
};

// The order decides which code wins when several things are wrong. The comparisons are negated so
// that NaN, which fails them all, is refused too; a distance or an angle of 0 passes.
ExitCode Check(const Input& iParam, const Mesh& mesh) {
    if (mesh.IsEmpty()) return ExitCode::EmptyMesh;
    if (iParam.Cloud.GetPointCount() == 0) return ExitCode::EmptyCloud;
    if (!(iParam.MinHoleSize > 0.0)) return ExitCode::InvalidMinHoleSize;
    if (!(iParam.MaxDistToCloud >= 0.0)) return ExitCode::InvalidMaxDistToCloud;
    if (iParam.MaxAngle && !(iParam.MaxAngle->Value >= 0.0)) return ExitCode::InvalidMaxAngle;
    if (!iParam.Cloud.HasSpaceTree()) return ExitCode::NoSpaceTree;
    if (iParam.MaxAngle && !iParam.Cloud.IsScanningDirectionDefinedOnAllPoints()) return ExitCode::NoScanningDirection;
    return ExitCode::Success;
}

// Whether t is the first triangle that is met from p along t's normal, and within the distance.
bool Sees(const GPointDouble& p, const Mesh& mesh, const Triangle& t, const GVector3& normal, double distance) {
    using Projection::ProjectPointOnMesh;
    GPointDouble foot;
    // A point beside the prism over and under t has no foot on it. This and the distance are
    // settled before the whole mesh is searched.
    if (t.ProjPtTri(p, &normal, foot, nullptr) == Triangle::Location::Nowhere) return false;
    const GVector3 toFoot = foot - p;
    if (toFoot.SquareLength() > distance * distance) return false;
    // The ray starts at p, so triangles behind it don't count, but one between p and t hides t. If
    // p is its own foot, toFoot is zero and can't serve as a direction.
    const auto [hit, code] =
        ProjectPointOnMesh::Compute({.Mesh = mesh,
                                     .PointToProject = p,
                                     .ProjDirection = toFoot.IsValid() ? std::optional(toFoot) : std::nullopt,
                                     .ConsiderThePointToProjectAsTheOriginOfProjDir = true});
    return code == ProjectPointOnMesh::ExitCode::Success && hit.ProjectionTriangle == &t;
}

// The points that are asked are those in a cylinder around the prism over and under the triangle.
bool IsTriangleNearCloud(const Mesh& mesh, const Triangle& t, const PointCloud& cloud, double distance) {
    using namespace Partition::Selection;
    using Data::Primitive::NextCorner;
    const GVector3 normal = t.GetNormal(1);
    const auto edgeFrom = [&](int corner) { return t.Corner(NextCorner(corner)) - t.Corner(corner); };
    // Neither angle at the longest edge is obtuse, so the third corner doesn't reach past its
    // ends. Along a shorter edge it could, and the cylinder would miss part of the prism.
    const int longest =
        std::max({0, 1, 2}, [&](int a, int b) { return edgeFrom(a).SquareLength() < edgeFrom(b).SquareLength(); });
    const GPointDouble &start = t.Corner(longest), &end = t.Corner(NextCorner(longest));
    const double length = (end - start).Length(), height = length > 0.0 ? 2.0 * t.GetArea() / length : 0.0;
    const GVector3 rounding = (end - start) * 1e-6;

    const auto sees = [&](const GPointDouble& p) { return Sees(p, mesh, t, normal, distance); };
    // A point of the prism is at most height from the edge within the plane and at most distance
    // out of it, which gives the radius. With sides 3, 4, 5 and distance 1, height is 2 * 6 / 5 =
    // 2.4 and the radius 2.6. The margins of 1e-6 keep points on the border; Sees decides exactly.
    SelPrcCyl around(start - rounding, end + rounding, 0.0, (1.0 + 1e-6) * std::hypot(height, distance), false);
    SelectedList points;
    // With RootIn the cylinder holds the whole cloud, so its points are gone through directly
    // instead of the list.
    if (Select(Partition::Octree3D::ConstructVoxOcExplo3D(cloud), around, {.Selected = &points}) ==
        SelectResult::RootIn) {
        for (const GPointDouble& p : cloud)
            if (sees(p)) return true;
        return false;
    }
    return std::any_of(points.begin(), points.end(), [&](const SelectedComp& point) {
        // The component holds its place in the subset's coordinates, which the matrix turns into
        // those of the cloud.
        return sees(point.m_Subset->GetMatrix() * GPointDouble(*static_cast<const GPointSimple*>(point.m_Comp)));
    });
}

std::vector<unsigned> FindTrianglesOnHoles(const Input& iParam, Mesh& mesh) {
    const double cosine = iParam.MaxAngle ? std::cos(iParam.MaxAngle->Value) : AnyDirection;
    const bool mayRescue = iParam.MaxDistToCloud > 0.0;
    std::optional<TemporarySpaceTree> tree;
    // Only Sees searches the mesh, so without a distance no tree is needed. It is there before the
    // threads start and outlives them, and it is gone before triangles are deleted.
    if (mayRescue) tree.emplace(mesh);

    // Not vector<bool>, which packs flags into shared bytes: threads that write neighbouring ones
    // would race.
    std::vector<char> goes(mesh.GetTriangleCount());
    const auto judge = [&](const auto& triangles) {
        // Made once for each range, so that threads don't share it.
        SliverCoverage coverage(iParam.Cloud, iParam.MinHoleSize, cosine);
        for (const std::size_t i : triangles) {
            const Triangle& t = mesh.GetTriangle(std::uint32_t(i));
            // The search for points above and below comes last, so it runs only for triangles that
            // would otherwise go.
            goes[i] = (!iParam.UseSelection || t.IsSelected()) && coverage.IsOverHole(t) &&
                      !(mayRescue && IsTriangleNearCloud(mesh, t, iParam.Cloud, iParam.MaxDistToCloud));
        }
    };
    Multithread::TBBHelper::ParallelForRange(Multithread::Indices(goes), judge, iParam.Thermo);

    std::vector<unsigned> indices;
    for (unsigned i = 0; i < goes.size(); ++i)
        if (goes[i]) indices.push_back(i);
    return indices;
}

ExitCode Run(const Input& iParam, Mesh& mesh) {
    DebugTool::Dump().Mesh("RemoveTrianglesOnHoles_Mesh", mesh);
    DebugTool::Dump().Cloud("RemoveTrianglesOnHoles_Cloud", iParam.Cloud);
    if (const ExitCode fault = Check(iParam, mesh); fault != ExitCode::Success) return fault;

    if (iParam.MaxAngle) mesh.UpdateNormals();
    // Judging ends before anything is deleted, so a run that is stopped there leaves all triangles
    // in place.
    MeshToolbox::DeleteMarkedTriangles(FindTrianglesOnHoles(iParam, mesh), mesh);
    DebugTool::Dump().Mesh("afterRemoval", mesh);
    return ExitCode::Success;
}

}  // namespace

ExitCode RemoveTrianglesOnHoles::Compute(const Input& iParam, InOut& ioParam) {
    KYL_TRACE(ioParam.Mesh, iParam.Cloud.Convert(), iParam.MinHoleSize, iParam.UseSelection, iParam.MaxDistToCloud,
              iParam.MaxAngle, iParam.Thermo);
    return RunAlgorithm(ExitCode::UnexpectedError, Run, iParam, ioParam.Mesh);
}

}  // namespace kyl::Algo::Deformation
