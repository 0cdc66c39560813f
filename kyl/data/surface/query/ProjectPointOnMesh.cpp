// The mesh's octree finds the nearest triangle, or the first one along a direction; without an octree, all triangles
// are looked at. On request the foot is then moved from the flat triangle to the curved patch that its corners' normals
// span.
#include "kyl/data/surface/query/ProjectPointOnMesh.h"

#include <algorithm>
#include <cmath>
#include <limits>

#include "kyl/data/primitive/TriangleFanCursor.h"
#include "kyl/data/primitive/TriangleFeet_internal.h"
#include "kyl/data/primitive/TriangleUtils.h"
#include "kyl/data/SplitEData.h"
#include "kyl/data/surface/GPolyhedron.h"
#include "kyl/data/surface/Mesh.h"
#include "kyl/data/surface/query/ProjectPointOnMeshDetails.h"
#include "kyl/data/surface/query/TriangleSearchBasic.h"
#include "kyl/foundation/Algorithm.h"
#include "kyl/foundation/OrNull_internal.h"
#include "kyl/graphics/GCompSelClippingPlane.h"
#include "kyl/math/geometry/Projection.h"
#include "kyl/math/Matrix3x3.h"
#include "kyl/math/Scalars_internal.h"
#include "kyl/partition/selection/SelectInto_internal.h"
#include "kyl/partition/selection/triangle/SelPrcTriPnt2.h"
#include "kyl/partition/triangle/TriangleSearchOctree.h"

namespace kyl::Algo::Projection {

using namespace Data::Primitive;
using Details::MeshProjection;
using Graphics::GCompSelClippingPlane;
using Math::Projection::ProjPtPlane;
using Math::Utility::s_AbsoluteAccuracy;
using ExitCode = ProjectPointOnMesh::ExitCode;
using Output = ProjectPointOnMesh::Output;

namespace {

// ---- The nearest point

constexpr int FirstCorner = Triangle::Location::FirstCorner;

// An edge or a vertex belongs to several triangles: the one that looks most towards the point carries it.
Output ProjectOnFlatTriangle(Triangle& found, int where, const GPointDouble& p) {
    Output best{Details::FootAt(found, where, p), &found};
    if (where < 0) return best;
    const GVector3 towards = (p - best.ProjectedPoint).Normalized();
    const auto scoreOf = [&](const Triangle& t) { return Dot(t.GetNormal(1), towards); };
    double bestScore = scoreOf(found);
    const auto compare = [&](Triangle& t, int) {
        const double score = scoreOf(t);
        if (score > bestScore || (score == bestScore && t.TableIndex < best.ProjectionTriangle->TableIndex)) {
            bestScore = score;
            best.ProjectionTriangle = &t;
        }
    };
    if (where >= FirstCorner) {
        WalkFan(&found, found.Vertex[where - FirstCorner], compare);
    } else if (found.Neighbor[where]) {
        compare(*found.Neighbor[where], where);
    }
    return best;
}

// Empty when the triangle has no patch.
std::optional<Output> ProjectOnPatch(Triangle& found, const GPointDouble& p) {
    constexpr double creaseCosine = 0.9;  // averaged normals that lean farther come from beyond a sharp edge
    constexpr int within = 0, beyond = 1;
    GPointDouble foot, other;
    double weights[3];
    const int place = found.ProjPtTriSurf(p, creaseCosine, foot, nullptr, weights, true);
    if (place > beyond) return {};
    const int edge = place == beyond ? Details::GetExitEdgeFromBarycentric(weights[0], weights[1], weights[2]) : -1;
    Triangle* const next = edge >= 0 ? found.Neighbor[edge] : nullptr;
    if (next && next->ProjPtTriSurf(p, creaseCosine, other, nullptr, weights, true) == within &&
        (other - p).SquareLength() < (foot - p).SquareLength()) {
        return Output{other, next};
    }
    return Output{foot, &found};
}

// ---- Along a direction

struct Ray {
    const GPolyhedron& Mesh;
    GPointDouble Origin;
    GVector3 Direction;  // of length 1
    bool IsOrigin, IsUnsigned;
    const GPointDouble* Previous;
    const GVector3* ScanDirection;
    double MinimumCosine;
    const GCompSelClippingPlane* Clipping;

    bool IsHidden(const Triangle& t) const {
        return Mesh.GetSplitEDataPartNumber() != 0 &&
               Mesh.GetSplitEDataColorFromTriangleIndex(t.TableIndex) == Data::SplitEData::HiddenColor;
    }
    double DepthOf(const GPointDouble& p) const {  // the smallest wins
        const double depth = Dot(p - Origin, Direction);
        return IsOrigin && IsUnsigned ? std::abs(depth) : depth;
    }
};

Output FirstHitInOctree(const Ray& ray, TriangleSearchOctree& octree) {
    using namespace Partition::Selection;
    const unsigned options =
        (ray.IsOrigin ? SelPrcTriPnt2::FromOrigin : 0u) | (ray.IsUnsigned ? SelPrcTriPnt2::Unsigned : 0u);
    SelPrcTriPnt2 first(ray.Origin, ray.Direction, options, ray.ScanDirection, ray.MinimumCosine);
    first.SetCurrentScore(ray.Previous);
    first.m_ClippingPlane = ray.Clipping;
    if (ray.Mesh.GetSplitEDataPartNumber() != 0) first.m_Filter = [&](Triangle* t) { return ray.IsHidden(*t); };
    SelectedComp best;
    const VoxOcExplo3D root{octree.GetSize(), 0.0, octree.GetCenter(), octree.GetFirstVoxel()};
    Select(root, first, {.Best = &best});
    Output hit{{}, static_cast<Triangle*>(best.m_Comp)};
    const Triangle* const t = hit.ProjectionTriangle;
    if (!t || ProjPtPlane(hit.ProjectedPoint, t->Corner(0), t->GetNormal(0), ray.Origin, ray.Direction) == 0)
        return hit;

    // The line lies in the triangle's plane. A score without a sign doesn't tell on which side the hit is.
    const auto distanceOf = [&](const GPointDouble& p) {
        signed char where = 0;
        GVector3 normal;
        return t->SquareDistPtTri(p, where, normal, NoLimit);
    };
    const GPointDouble ahead = ray.Origin + best.m_Score * ray.Direction;
    const GPointDouble behind = ray.Origin + -best.m_Score * ray.Direction;
    hit.ProjectedPoint = ray.IsOrigin && ray.IsUnsigned && distanceOf(behind) < distanceOf(ahead) ? behind : ahead;
    return hit;
}

bool MissesBoundingBox(const Ray& ray) {
    constexpr unsigned fewTriangles = 5500;  // then the test isn't worth its while
    GPointDouble low, high;
    if (ray.Mesh.GetBoundingBox(low, high) != 0) return true;
    if (ray.Mesh.Triangles.size() <= fewTriangles) return false;
    double enter = std::numeric_limits<double>::lowest(), leave = std::numeric_limits<double>::max();
    const GVector3 toLow = low - ray.Origin, toHigh = high - ray.Origin;
    for (int axis = 0; axis < 3; ++axis) {
        const double from = toLow[axis] - s_AbsoluteAccuracy, to = toHigh[axis] + s_AbsoluteAccuracy;
        const double step = ray.Direction[axis];
        if (step == 0.0 && (from > 0.0 || to < 0.0)) return true;
        if (step == 0.0) continue;
        enter = std::max(enter, std::min(from / step, to / step));
        leave = std::min(leave, std::max(from / step, to / step));
    }
    return enter > leave;
}

// Whether all corners lie on one side of the plane through the point.
bool LiesBeside(const Triangle& t, const GPointDouble& p, const GVector3& across) {
    const auto [least, most] =
        std::minmax({Dot(t.Corner(0) - p, across), Dot(t.Corner(1) - p, across), Dot(t.Corner(2) - p, across)});
    return least > s_AbsoluteAccuracy || most < -s_AbsoluteAccuracy;
}

Output FirstHitOfAll(const Ray& ray) {
    if (MissesBoundingBox(ray)) return {};
    Math::Algebra::Matrix3x3 forwards, backwards;
    forwards.InitLandmarkZ(ray.Direction);
    backwards.InitLandmarkZ(-ray.Direction);
    const GVector3 anyAxis = std::abs(ray.Direction.x) < 0.5 ? GVector3::XDir : GVector3::YDir;
    const GVector3 u = Cross(ray.Direction, anyAxis).Normalized(), v = Cross(ray.Direction, u);
    const GVector3 scanDirection = ray.ScanDirection ? ray.ScanDirection->Normalized() : GVector3();

    Output best;
    double bestDepth = ray.Previous ? ray.DepthOf(*ray.Previous) : std::numeric_limits<double>::max();
    for (Triangle* const t : ray.Mesh.Triangles) {
        if (!t || LiesBeside(*t, ray.Origin, u) || LiesBeside(*t, ray.Origin, v)) continue;
        const GVector3 normal = std::as_const(*t).GetNormal(0);
        if (!t->ContainsPoint(ray.Origin, Dot(ray.Direction, normal) > 0.0 ? forwards : backwards)) continue;
        GPointDouble hit;
        if (ProjPtPlane(hit, t->Corner(0), normal, ray.Origin, ray.Direction) != 0) continue;
        if (ray.ScanDirection && Dot(normal.Normalized(), scanDirection) < ray.MinimumCosine) continue;
        if ((ray.Clipping && !ray.Clipping->IsPointVisible(hit, s_AbsoluteAccuracy)) || ray.IsHidden(*t)) continue;
        const double depth = ray.DepthOf(hit);
        if (!(depth < bestDepth) || (ray.IsOrigin && depth < 0.0)) continue;
        best = {hit, t};
        bestDepth = depth;
    }
    return best;
}

MeshProjection ResultOf(const Output& output) {
    return {output, output.ProjectionTriangle ? ExitCode::Success : ExitCode::NoProjection};
}

}  // namespace

GPointDouble Details::FootAt(const Triangle& t, int where, const GPointDouble& p) {
    if (where >= FirstCorner) return t.Corner(where - FirstCorner);
    if (where >= 0) return FootOnEdge(t, where, p);
    GPointDouble foot;
    return ProjPtPlane(foot, t.Corner(0), t.GetNormal(0), p) == 0 ? foot : t.Corner(0);
}

int Details::GetExitEdgeFromBarycentric(double b0, double b1, double b2) {
    if (b0 < 0.0 && b1 > 0.0 && b2 > 0.0) return 1;
    if (b1 < 0.0 && b2 > 0.0 && b0 > 0.0) return 2;
    if (b2 < 0.0 && b0 > 0.0 && b1 > 0.0) return 0;
    return -1;
}

MeshProjection Details::ProjectPointOnMesh(const Mesh& mesh, const GPointDouble& p, bool patchWithExactNormals,
                                           bool patchWithOtherNormals, const std::optional<GPointDouble>& previous,
                                           const std::optional<GVector3>& scanDirection, double minimumCosine) {
    return RunAlgorithm(ExitCode::ExceptionCaught, [&] {
        TriangleSearchBasic all(mesh.Convert());
        TriangleSearch* search = mesh.Convert().OptimStruct(GPolyhedron::Operation::Get, GPolyhedron::WaitMode::Wait);
        if (!search) search = &all;
        // The previous point may be the nearest one itself: rounding must not put it out of reach.
        const double reach = previous ? (*previous - p).Length() * (1.0 + 1e-9) + 1e-15 : NoLimit;
        int where = 0;
        double squareDistance = 0.0;
        Triangle* const t =
            search->GetTriangle(p, 0.0, where, squareDistance, reach, OrNull(scanDirection), minimumCosine);
        if (!t) return ResultOf({});
        const bool isOnPatch = TriangleUtils::HasExactNormals(*t) ? patchWithExactNormals : patchWithOtherNormals;
        const std::optional<Output> smooth = isOnPatch ? ProjectOnPatch(*t, p) : std::nullopt;
        return ResultOf(smooth ? *smooth : ProjectOnFlatTriangle(*t, where, p));
    });
}

MeshProjection Details::ProjectPointOnMeshAlongDirection(const Mesh& mesh, const GPointDouble& p,
                                                         const GVector3& direction, bool isOrigin, bool isUnsigned,
                                                         const std::optional<GPointDouble>& previous,
                                                         const std::optional<GVector3>& scanDirection,
                                                         double minimumCosine, GCompSelClippingPlane* clipping) {
    return RunAlgorithm(ExitCode::ExceptionCaught, [&] {
        const Ray ray{mesh.Convert(),
                      p,
                      direction.Normalized(),
                      isOrigin,
                      isUnsigned,
                      OrNull(previous),
                      OrNull(scanDirection),
                      minimumCosine,
                      clipping};
        TriangleSearchOctree* const octree =
            ray.Mesh.OptimStruct(GPolyhedron::Operation::Get, GPolyhedron::WaitMode::NoWait);
        return ResultOf(octree ? FirstHitInOctree(ray, *octree) : FirstHitOfAll(ray));
    });
}

MeshProjection ProjectPointOnMesh::Compute(const Input& iParam) {
    if (iParam.Mesh.IsEmpty() || iParam.Mesh.GetVertexCount() < 3) return {{}, ExitCode::InvalidMesh};
    if (!iParam.PointToProject.IsValid()) return {{}, ExitCode::InvalidPoint};
    if (iParam.ProjDirection && !iParam.ProjDirection->IsValid()) return {{}, ExitCode::InvalidProjDirection};
    if (iParam.PointScanDir && !iParam.PointScanDir->IsValid()) return {{}, ExitCode::InvalidPointScanDir};
    if (iParam.PreviousPoint && !iParam.PreviousPoint->IsValid()) return {{}, ExitCode::InvalidPreviousPoint};

    const double cosine = iParam.PointScanDir ? std::cos(iParam.MaxAngleWithScanningDirection.Value) : 0.0;
    if (!iParam.ProjDirection) {
        return Details::ProjectPointOnMesh(iParam.Mesh, iParam.PointToProject, iParam.ConsiderTriangleAsSurfacePatch,
                                           iParam.ConsiderBothExactAndCalculatedNormals, iParam.PreviousPoint,
                                           iParam.PointScanDir, cosine);
    }
    const auto* const planes = iParam.ClippingPlanes;
    return Details::ProjectPointOnMeshAlongDirection(
        iParam.Mesh, iParam.PointToProject, *iParam.ProjDirection, iParam.ConsiderThePointToProjectAsTheOriginOfProjDir,
        iParam.ConsiderProjDirAsUnsignedDirection, iParam.PreviousPoint, iParam.PointScanDir, cosine,
        planes && planes->size() == 1 ? planes->front() : nullptr);
}

}  // namespace kyl::Algo::Projection
