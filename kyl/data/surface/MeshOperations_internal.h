// Operations of GPolyhedron as the library itself calls them: what isn't usual stands by name. For their meaning see
// GPolyhedron.h.
#pragma once

#include "kyl/data/primitive/GBBox.h"
#include "kyl/data/primitive/Triangle.h"
#include "kyl/data/surface/GPolyhedron.h"

namespace kyl::Data::Surface {

// The box of the mesh itself also holds the vertices of deleted parts, which may lie far off.
inline Primitive::GBBox BoxOfTriangles(const MeshCore& mesh) {
    Primitive::GBBox box;
    for (const Triangle* const t : mesh.Triangles)
        for (const MeshVertex* const v : t->Vertex)
            if (v) box.Update(v->Position);
    return box;
}

struct SamplingPlan {
    int Options = 0;            // of GPolyhedron::SampleOption
    unsigned MaximumCount = 0;  // 0: any
    General::Thermometer* Progress = nullptr;
};
inline void AddSamples(const GPolyhedron& mesh, double step, Cloud::GCloud& cloud, const SamplingPlan& plan = {}) {
    mesh.Sample(step, cloud, plan.Options, plan.MaximumCount, plan.Progress);
}

// Both give a GPolyhedron::ManifoldResult.
enum class ManifoldMethod { Usual, Old };
inline short CheckManifold(GPolyhedron& mesh, ManifoldMethod method = ManifoldMethod::Usual) {
    return mesh.ManifoldCheck(/*checkOnly=*/true, nullptr, nullptr, method == ManifoldMethod::Old);
}
inline short RepairManifold(GPolyhedron& mesh, ManifoldMethod method = ManifoldMethod::Usual, int* repairs = nullptr) {
    return mesh.ManifoldCheck(/*checkOnly=*/false, repairs, nullptr, method == ManifoldMethod::Old);
}

struct NearbyInsertion {  // see GPolyhedron::AddPointVoro3D
    double MinimumSquare = 0.0, MaximumSquare = 1e30, BorderDistance = 0.0;
    Primitive::TriangleSearch* Search = nullptr;
    short Border = GPolyhedron::BorderMode::SplitEdges;
    int Reorganise = 0;
    double AngleLimit = 0.0;
    Triangle** Located = nullptr;
};
// Puts a copy of a vertex into a curved mesh near it, as its surroundings are seen along their mean normal. Gives a
// GPolyhedron::Voro3D.
inline int InsertNearby(GPolyhedron& mesh, MeshVertex& v, const NearbyInsertion& how) {
    return mesh.AddPointVoro3D(GPolyhedron::UsualDepth, v, how.MinimumSquare, how.MaximumSquare, how.BorderDistance,
                               how.Search, how.Border, how.Reorganise, nullptr, GPolyhedron::FrameMode::Surroundings,
                               how.AngleLimit, how.Located);
}

struct CloudInsertion {  // see GPolyhedron::Tolerance3DMesh
    double Spacing = 0.0, MinimumDistance = 0.0, MaximumDistance = 1e15, BorderDistance = 0.0;
    short Border = GPolyhedron::BorderMode::OnlyGrow;
    short Reorganise = 0;
    unsigned short Passes = 1;
    General::Thermometer* Progress = nullptr;
};
// Inserts the points of a cloud that lie between the two distances from the mesh. Gives a
// GPolyhedron::ToleranceMeshResult.
inline int InsertCloud(GPolyhedron& mesh, const Cloud::GCloud& cloud, const CloudInsertion& how) {
    constexpr short AllPoints = 0, Ignored = 0;
    return GPolyhedron::Tolerance3DMesh(cloud, how.Spacing, how.MaximumDistance, how.BorderDistance, how.Reorganise,
                                        how.Border, AllPoints, Ignored, how.Passes, mesh, how.Progress, nullptr,
                                        how.MinimumDistance, /*checkScanDirection=*/false);
}

// Orients whole meshes alike where they come near each other; a tolerance of 0 stands for the usual one. Gives a
// GPolyhedron::OrientResult: see Orient_Private.
inline int OrientTogether(std::vector<GPolyhedron*> meshes, double tolerance,
                          General::Thermometer* progress = nullptr) {
    return GPolyhedron::Orient_Private(meshes, /*results=*/nullptr, progress, tolerance);
}

// The checks are those of GPolyhedron::CheckIntegrity beyond the usual ones.
inline bool IsIntact(const GPolyhedron& mesh, std::uint16_t checks = 0) {
    return mesh.CheckIntegrity(nullptr, checks, nullptr) == GPolyhedron::IntegrityResult::Sound;
}

struct VisibilityTest {  // see GPolyhedron::GetVisiblePart_Private
    enum class View { AlongDirection = 0, FromPoint = 1 };
    enum class Result { Done = 0, UnfitInput = 1, Failure = 2 };
    View Kind = View::FromPoint;
    int CornersToShow = 0;  // 0: the centroid counts
    const std::vector<Graphics::GCompSelClippingPlane*>* Planes = nullptr;
    General::Thermometer* Progress = nullptr;
};
// Those of the triangles that nothing in the mesh hides from a point, or along a direction.
inline VisibilityTest::Result FindVisible(const GPolyhedron& mesh, const std::vector<Triangle*>& triangles,
                                          const GVector3& from, std::vector<Triangle*>& visible,
                                          const VisibilityTest& how) {
    const double view[] = {from.x, from.y, from.z};
    return VisibilityTest::Result(GPolyhedron::GetVisiblePart_Private(
        &mesh, /*vertices=*/nullptr, &triangles, /*occluders=*/nullptr, view, int(how.Kind), how.Progress,
        /*visibleVertices=*/nullptr, &visible, how.CornersToShow, how.Planes));
}

// See GPolyhedron::SeparateSharpEdges. Refined triangles keep their extra data.
inline std::unique_ptr<GPolyhedron> CutAtSharpEdges(const GPolyhedron& mesh, double angle, double maximumLength,
                                                    Thermometer* progress = nullptr) {
    return mesh.SeparateSharpEdges(angle, maximumLength, progress, nullptr, 1);
}

// Removes a vertex, where the triangles of the best mean shape fill the hole. See GPolyhedron::RemoveVertex_Private.
inline int RemoveVertexForShape(MeshVertex& v, unsigned options) {
    constexpr double UsualCosine = -2.0;
    return GPolyhedron::RemoveVertex_Private(v, nullptr, *v.TriUsing, options,
                                             GPolyhedron::VertexRemovalCriterion::MeanShape, nullptr, UsualCosine);
}

}  // namespace kyl::Data::Surface
