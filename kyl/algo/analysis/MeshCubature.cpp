// The volumes are integrated over the triangles of one mesh, the base, against the other, the target: see
// CubatureIntegration.cpp. Here the direction and the roles are chosen. The base is the finer mesh, unless only the
// other one overhangs: the prisms of a base may count negatively, but the target must have one height for each place.
#include "kyl/algo/analysis/MeshCubature.h"

#include <cmath>
#include <optional>
#include <span>
#include <vector>

#include "kyl/algo/analysis/CubatureIntegration_internal.h"
#include "kyl/algo/extraction/contour/ExtractMeshAllFreeContour.h"
#include "kyl/data/surface/GPolyhedron2.h"
#include "kyl/data/surface/Mesh.h"
#include "kyl/foundation/Algorithm.h"
#include "kyl/math/GSolidAngle.h"
#include "kyl/partition/KDTree.h"

namespace kyl::Algo::Analysis {

using Math::Algebra::GSolidAngle;
using Partition::Octree3D::KDTree;
using Partition::Octree3D::KNNResultSet;
using ExitCode = MeshCubature::ExitCode;
using Triangles = std::span<const Triangle* const>;

namespace {

// ---- The direction

constexpr double WidestCosine = -0.9999f;  // between two normals that can still be seen from one side

Triangles TrianglesOf(const Mesh& mesh) { return {mesh.GetTriangles().begin(), mesh.GetTriangleCount()}; }

GVector3 SumOfNormals(Triangles triangles) {
    GVector3 sum;
    for (const Triangle* const t : triangles) sum += t->GetNormal(0);
    return sum;
}

// Up to the first that doesn't fit.
bool InsertNormals(GSolidAngle& cone, Triangles triangles, double sign) {
    return std::ranges::all_of(
        triangles, [&](const Triangle* t) { return cone.Insert(sign * t->GetNormal(0)) != GSolidAngle::Fit::No; });
}

// The middle of the cone of all normals; else of those of the smaller mesh; else their mean.
GVector3 FindDirection(const Mesh& smaller, const Mesh& larger) {
    const Triangles first = TrianglesOf(smaller).first(1), others = TrianglesOf(smaller).subspan(1);
    GSolidAngle cone(WidestCosine);
    if (!InsertNormals(cone, others, 1.0)) {
        const GVector3 ofSmaller = SumOfNormals(others), ofLarger = SumOfNormals(TrianglesOf(larger));
        return (Dot(ofSmaller, ofLarger) < 0.0 ? -ofSmaller : ofSmaller) + ofLarger;
    }
    const GVector3 ofSmaller = others.empty() ? SumOfNormals(first) : cone.GetNormal();
    const double sign = InsertNormals(cone, first, 1.0) ? 1.0 : -1.0;
    return InsertNormals(cone, TrianglesOf(larger), sign) ? cone.GetNormal() : ofSmaller;
}

// ---- The roles

bool Faces(const Triangle* t, const GVector3& direction) { return Dot(t->GetNormal(0), direction) >= 0.0; }

// Reverses the direction unless the first triangle faces it; true if it did.
bool TurnToFirstTriangle(GVector3& direction, const Mesh& mesh) {
    if (Faces(&mesh.GetTriangle(0), direction)) return false;
    direction = -direction;
    return true;
}

bool Overhangs(const Mesh& mesh, const GVector3& direction) {
    return !std::ranges::all_of(TrianglesOf(mesh), [&](const Triangle* t) { return Faces(t, direction); });
}

struct Roles {
    GVector3 Up;  // the base faces it
    bool IsLargerBase = true;
    bool DoBothOverhang = false;
    bool AreOpposed = false;  // the first triangles of the two meshes
};

Roles ChooseRoles(const Mesh& smaller, const Mesh& larger, const GVector3& direction) {
    Roles roles{direction};
    TurnToFirstTriangle(roles.Up, smaller);
    const bool smallerOverhangs = Overhangs(smaller, roles.Up);
    roles.AreOpposed = TurnToFirstTriangle(roles.Up, larger);
    const bool largerOverhangs = Overhangs(larger, roles.Up);
    roles.DoBothOverhang = smallerOverhangs && largerOverhangs;
    roles.IsLargerBase = largerOverhangs || !smallerOverhangs;

    const Mesh& base = roles.IsLargerBase ? larger : smaller;
    TurnToFirstTriangle(roles.Up, base);
    if ((smallerOverhangs || largerOverhangs) && !base.IsClosed() &&
        Dot(SumOfNormals(TrianglesOf(base)), roles.Up) < 0.0)
        roles.Up = -roles.Up;
    return roles;
}

// ---- The borders

struct Borders {
    std::vector<GPointDouble> Points;
    double Length = 0.0;
};

std::optional<Borders> BordersOf(const Mesh& mesh) {
    using Extract = Extraction::ExtractMeshAllFreeContour;
    const auto [output, code] = Extract::Compute({mesh});
    if (code != Extract::ExitCode::Success) return {};
    Borders borders;
    for (const Multiline& line : output.Contours) {
        borders.Points.insert(borders.Points.end(), line.begin(), line.end());
        borders.Length += line.GetLength();
    }
    return borders;
}

// Whether they look like one border, as those of two surveys on one grid do, but don't lie together.
bool AreApart(const Borders& a, const Borders& b) {
    constexpr double SameShare = 1e-6;  // of their length
    const double tolerance = SameShare * b.Length;
    if (a.Points.size() != b.Points.size() || std::abs(a.Length - b.Length) > tolerance) return false;
    const KDTree tree(b.Points);
    KNNResultSet nearest(1);
    return std::ranges::any_of(a.Points, [&](const GPointDouble& p) {
        tree.KnnSearch(p, nearest, /*toWorld=*/false);
        return (b.Points[nearest.GetResults().front().Index] - p).Length() > tolerance;
    });
}

// ---- The measure

struct Measure {
    MeshCubature::Output Volumes;
    ExitCode Code = ExitCode::Success;
    bool IsCut = false;  // one footprint reaches beyond the other
};

Measure MeasureAlong(const GVector3& direction, bool isAutomatic, const Mesh& a, const Mesh& b, Thermometer* progress) {
    const bool isALarger = a.GetTriangleCount() >= b.GetTriangleCount();
    const Roles roles = ChooseRoles(isALarger ? b : a, isALarger ? a : b, direction);
    const bool isABase = isALarger == roles.IsLargerBase;
    const Mesh &base = isABase ? a : b, &target = isABase ? b : a;

    const std::optional<Borders> ofTarget = BordersOf(target), ofBase = BordersOf(base);
    if (!ofTarget || !ofBase || ofTarget->Length == 0.0) return {{}, ExitCode::NoFreeBorder};
    if (!direction.IsValid()) return {{}, ExitCode::UnexpectedError};

    auto [volume, isCut] = Details::IntegratePrisms(base, target, roles.Up, progress);
    if (!std::isfinite(volume.Above + volume.Below)) return {{}, ExitCode::UnexpectedError};
    const bool isReversed = isAutomatic ? !isABase && !roles.AreOpposed : isABase != (Dot(roles.Up, direction) > 0.0);
    if (isReversed) std::swap(volume.Above, volume.Below);
    const ExitCode code = isCut || AreApart(*ofBase, *ofTarget) ? ExitCode::PartialResult
                          : roles.DoBothOverhang                ? ExitCode::InconsistentOrientation
                                                                : ExitCode::Success;
    return {{volume.Above, volume.Below}, code, isCut};
}

GVector3 NearestAxis(const GVector3& direction) {
    const double x = std::abs(direction.x), y = std::abs(direction.y), z = std::abs(direction.z);
    const GVector3 axis = z >= std::max(x, y) ? GVector3::ZDir : x >= y ? GVector3::XDir : GVector3::YDir;
    return Dot(axis, direction) < 0.0 ? -axis : axis;
}

Result<MeshCubature::Output, ExitCode> Run(const MeshCubature::Input& iParam) {
    using Data::Surface::GPolyhedron2::OrientedAlike;  // files may have triangles turned over
    const Mesh a = OrientedAlike(iParam.MeshA.Convert()), b = OrientedAlike(iParam.MeshB.Convert());
    if (a.IsEmpty() || b.IsEmpty()) return {{}, ExitCode::EmptyMesh};

    const bool isAutomatic = iParam.Direction.equals(GVector3::NullVector);
    if (!isAutomatic) {
        const Measure measure = MeasureAlong(iParam.Direction.Normalized(), isAutomatic, a, b, iParam.ProgressBar);
        return {measure.Volumes, measure.Code};
    }
    ProgressStages progress(iParam.ProgressBar, {1, 1});
    const bool isALarger = a.GetTriangleCount() >= b.GetTriangleCount();
    const GVector3 direction = FindDirection(isALarger ? b : a, isALarger ? a : b).Normalized();
    Measure measure = MeasureAlong(direction, isAutomatic, a, b, progress.Next());
    Thermometer* const progressAlongAxis = progress.Next();  // begun in any case, so that the bar goes to its end
    if (measure.IsCut) {
        // Slopes tilt the middle of the normals. Then surveys of one area are cut at its edges, but not along its axis.
        const Measure alongAxis = MeasureAlong(NearestAxis(direction), isAutomatic, a, b, progressAlongAxis);
        if (!alongAxis.IsCut && alongAxis.Code != ExitCode::NoFreeBorder) measure = alongAxis;
    }
    return {measure.Volumes, measure.Code};
}

}  // namespace

Result<MeshCubature::Output, ExitCode> MeshCubature::Compute(const Input& iParam) {
    return RunAlgorithm(ExitCode::UnexpectedError, Run, iParam);
}

}  // namespace kyl::Algo::Analysis
