// Over the tangent plane of a vertex, the heights of its neighbours are fitted by least squares with a quadratic
// polynomial through the vertex. Its two fundamental forms give the shape operator (the Weingarten map), whose
// eigenvalues and eigenvectors are the principal curvatures and directions. The linear terms take up the error of the
// normal.
#include "kyl/algo/analysis/MeshCurvature.h"

#include <array>
#include <cmath>
#include <vector>

#include "kyl/algo/approximation/PolynomialFit.h"
#include "kyl/algo/toolbox/mesh/VerticesSelector.h"
#include "kyl/data/surface/Mesh.h"
#include "kyl/foundation/Algorithm.h"
#include "kyl/foundation/TBBHelper.h"
#include "kyl/math/Scalars_internal.h"

namespace kyl::Algo::Analysis {

using Approximation::UVPlane;
using MeshToolbox::VerticesSelector;
using ExitCode = MeshCurvature::ExitCode;
using VertexCurvature = MeshCurvature::VertexCurvature;

namespace {

constexpr double RightAngle = 2e-3;  // its cosine, but for the rounding of the normals that vertices store

using Quadric = std::array<double, 5>;  // the factors of v, u, v², uv and u²

VertexCurvature CurvatureAtOrigin(const Quadric& c, const UVPlane& plane) {
    const double E = 1.0 + c[0] * c[0], F = c[0] * c[1], G = 1.0 + c[1] * c[1];
    const double slant = std::sqrt(1.0 + c[0] * c[0] + c[1] * c[1]);
    const double L = 2.0 * c[2] / slant, M = c[3] / slant, N = 2.0 * c[4] / slant;
    const double determinant = E * G - F * F;
    if (determinant == 0.0) return {};

    // The plane is all but tangent, so the operator is taken for the symmetric matrix with the rows (a, b) and (b, d).
    const double a = (G * L - F * M) / determinant, b = (G * M - F * N) / determinant;
    const double d = (E * N - F * M) / determinant;
    const double spread = std::sqrt((d - a) * (d - a) + 4.0 * b * b);
    VertexCurvature result{.MaxCurvature = (a + d + spread) * 0.5, .MinCurvature = (a + d - spread) * 0.5};

    // Either row gives the eigenvector, but one of them vanishes when it lies along an axis.
    const GVector3 u = plane.ToUVRotation.Row(0), v = plane.ToUVRotation.Row(1), normal = plane.ToUVRotation.Row(2);
    const GVector3 along = a > d ? (result.MaxCurvature - d) * v + b * u : b * v + (result.MaxCurvature - a) * u;
    if (along.Length() > Math::Utility::s_AbsoluteAccuracySquare) {
        result.MaxDirection = along.Normalized();
        result.MinDirection = Cross(normal, result.MaxDirection).Normalized();
    }
    return result;
}

struct Around {  // vertices, by TableIndex
    std::vector<GVector3> Normals;
    std::vector<std::uint32_t> TriangleCounts;
};

VertexCurvature CurvatureAt(const MeshVertex& v, const VerticesSelector& selector, const Around& vertices,
                            const MeshCurvature::Input& iParam) {
    const auto& normals = vertices.Normals;
    const GVector3 normal = normals[v.TableIndex];
    const auto facesAlike = [&](const MeshVertex& other) {
        return Dot(normals[other.TableIndex], normal) > RightAngle;
    };
    // From the rim of a fine disc, rings would reach across its middle to all n corners: in all, n² steps for what
    // isn't near. So the middle counts, and isn't passed.
    VerticesSelector::Vertices crowded;
    const auto isBeside = [&](const MeshVertex& other) {
        constexpr std::uint32_t Crowd = 500;  // triangles; vertices of scans have some six
        if (!facesAlike(other)) return false;
        if (vertices.TriangleCounts[other.TableIndex] <= Crowd || &other == &v) return true;
        if (std::ranges::find(crowded, &other) == crowded.end()) crowded.push_back(&other);
        return false;
    };
    const double radius = iParam.SelectionRadius;
    VerticesSelector::Vertices neighbors = radius != 0.0 ? selector.GetWithDistance(v, radius * radius, facesAlike)
                                                         : selector.GetWithKRing(v, iParam.RingSize, isBeside);
    if (!neighbors.empty()) neighbors.pop_front();  // the vertex itself
    neighbors.insert(neighbors.begin(), crowded.begin(), crowded.end());
    if (neighbors.size() < Quadric().size()) return {};

    using Fit = Approximation::PolynomialFit<VerticesSelector::Vertices>;
    const UVPlane plane(v.Position, normal, neighbors.back()->Position - v.Position);
    const auto [fitted, code] = Fit::Compute<2, 0>({plane, neighbors});
    return code == Fit::ExitCode::Success ? CurvatureAtOrigin(fitted.Surface->GetCoeffs(), plane) : VertexCurvature();
}

Result<MeshCurvature::Output, ExitCode> Run(const MeshCurvature::Input& iParam) {
    if (iParam.SelectionRadius < 0.0) return {{}, ExitCode::NegativeSelectionRadius};
    if (iParam.SelectionRadius == 0.0) {
        if (iParam.RingSize == 0) return {{}, ExitCode::NoNeighborhood};
        if (iParam.RingSize < MeshCurvature::SmallestRingSize) return {{}, ExitCode::RingSizeTooSmall};
    }
    const Mesh& mesh = iParam.Mesh;
    const double radius = iParam.SelectionRadius;
    const VerticesSelector selector(mesh, radius > 0.0 ? radius : NoLimit);
    if (!selector.IsValid()) return {{}, ExitCode::InvalidMesh};

    Around vertices;  // the normals are uncompressed once, not for each neighbour
    vertices.Normals.reserve(mesh.GetVertexCount());
    for (const MeshVertex* const v : mesh.GetVertices()) vertices.Normals.push_back(v->GetCompressedNormal());
    vertices.TriangleCounts.resize(mesh.GetVertexCount());
    for (const Triangle* const t : mesh.GetTriangles())
        for (const MeshVertex* const v : t->Vertex) ++vertices.TriangleCounts[v->TableIndex];
    std::deque<VertexCurvature> curvatures(mesh.GetVertexCount());
    Multithread::TBBHelper::ParallelForEach(
        Multithread::Indices<std::uint32_t>(0, mesh.GetVertexCount()),
        [&](std::uint32_t i) { curvatures[i] = CurvatureAt(mesh.GetVertex(i), selector, vertices, iParam); },
        iParam.ProgressBar);
    return {{std::move(curvatures)}, ExitCode::Success};
}

}  // namespace

Result<MeshCurvature::Output, ExitCode> MeshCurvature::Compute(const Input& iParam) {
    KYL_TRACE(iParam.Mesh, iParam.RingSize, iParam.SelectionRadius, iParam.ProgressBar);
    return RunAlgorithm(ExitCode::UnexpectedError, Run, iParam);
}

}  // namespace kyl::Algo::Analysis
