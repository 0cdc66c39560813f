// Each triangle of the base and its shadow on the target bound a prism, whose volume follows from the heights of the
// target over the three corners. That takes the target for flat in between, so the base is refined first: by the
// shadows of the target's vertices, and of points spread over both meshes.
#include "kyl/algo/analysis/CubatureIntegration_internal.h"

#include <cmath>
#include <functional>
#include <optional>

#include "kyl/algo/extraction/contour/ExtractMeshAllFreeContour.h"
#include "kyl/algo/extraction/contour/ExtractMeshContourFromView.h"
#include "kyl/algo/toolbox/mesh/SampleMesh.h"
#include "kyl/data/cloud/CloudRange.h"
#include "kyl/data/cloud/fit/BestShapes_internal.h"
#include "kyl/data/cloud/GCloud.h"
#include "kyl/data/line/ProjectPointOnClosestMultiline.h"
#include "kyl/data/primitive/GBBox.h"
#include "kyl/data/surface/GPolyhedron.h"
#include "kyl/data/surface/Mesh.h"
#include "kyl/data/surface/query/ProjectPointOnMesh.h"
#include "kyl/foundation/Algorithm.h"
#include "kyl/foundation/TBBHelper.h"

namespace kyl::Algo::Analysis::Details {

using Math::Utility::s_AbsoluteAccuracy;
using Projection::ProjectPointOnMesh;
using Points = std::vector<std::optional<GPointDouble>>;
namespace TBBHelper = Multithread::TBBHelper;

namespace {

constexpr double SampleStep = 0.02;            // of the root of a mesh's area: some thousand points
constexpr std::uint64_t MostSamples = 10'000;  // a row of them on each sliver could be a hundred times as many
constexpr double ApertureShare = 1e-3;         // of the mean area of the base's triangles
constexpr double FlatCosine = 0.9999f;  // only triangles this level with each other are made anew: the shape stays

// The first crossing of the line through the point.
std::optional<GPointDouble> CrossingOf(const Mesh& mesh, const GPointDouble& p, const GVector3& direction) {
    const auto [hit, code] =
        ProjectPointOnMesh::Compute({.Mesh = mesh, .PointToProject = p, .ProjDirection = direction});
    return code == ProjectPointOnMesh::ExitCode::Success ? std::optional(hit.ProjectedPoint) : std::nullopt;
}

// The silhouettes and borders of a mesh, for the lines that only just miss it: where two footprints are the same, half
// the vertices of a border do. They are kept in short runs with boxes, as a mesh may be missed a million times.
class Outline {
public:
    Outline(const Mesh& mesh, const GVector3& up, double aperture) : m_Up(up), m_Aperture(aperture) {
        using View = Extraction::ExtractMeshContourFromView;
        std::vector<Multiline> lines =
            View::Compute({.Mesh = mesh, .ViewDirection = -up, .Type = View::ContourFromViewType::SilhouetteLines})
                .Output.Contours;
        for (const Multiline& border : Extraction::ExtractMeshAllFreeContour::Compute({mesh}).Output.Contours)
            lines.push_back(border);

        double pointCount = 0.0;
        for (const Multiline& line : lines) pointCount += line.GetPointCount();
        const auto runLength = unsigned(std::sqrt(pointCount)) + 1;
        for (const Multiline& line : lines)
            for (unsigned first = 0; first + 1 < line.GetPointCount(); first += runLength)
                AddRun(line, first, std::min(first + runLength, line.GetPointCount() - 1));
    }

    // A point within the aperture of the line through p, above or below.
    std::optional<GPointDouble> PointBeside(const GPointDouble& p) const {
        const GPointDouble flat = Flattened(p);
        std::vector<Multiline> near;
        for (const Run& run : m_Runs)
            if (flat.BoundingBox_Position(run.Box.GetLowerPt(), run.Box.GetUpperPt()) >= 0) near.push_back(run.Line);
        if (near.empty()) return {};
        using Project = Projection::ProjectPointOnClosestMultiline;
        const auto [found, code] =
            Project::Compute({.Point = p, .Multilines = near, .Direction = m_Up, .Aperture = m_Aperture});
        return code == Project::ExitCode::Success ? std::optional(found.ProjectedPoint) : std::nullopt;
    }

private:
    struct Run {
        Multiline Line;
        GBBox Box;  // of its shadow, and the aperture around that
    };

    GPointDouble Flattened(const GPointDouble& p) const { return p - Dot(GVector3(p), m_Up) * m_Up; }

    void AddRun(const Multiline& line, unsigned first, unsigned last) {
        const GVector3 margin(m_Aperture, m_Aperture, m_Aperture);
        std::vector<GPointDouble> points;
        GBBox box;
        for (unsigned i = first; i <= last; ++i) {
            points.push_back(line.GetPoint(i));
            box.Update(Flattened(points.back()) - margin);
            box.Update(Flattened(points.back()) + margin);
        }
        m_Runs.push_back({Multiline(points), box});
    }

    GVector3 m_Up;
    double m_Aperture;
    std::vector<Run> m_Runs;
};

// By table index: where each vertex of one mesh meets the other one, up or down.
Points ShadowsOfVertices(const Mesh& from, const Mesh& onto, const GVector3& up, double aperture,
                         Thermometer* progress) {
    const Outline outline(onto, up, aperture);
    Points shadows(from.GetVertexCount());
    const auto project = [&](const MeshVertex* v) {
        const std::optional<GPointDouble> crossing = CrossingOf(onto, v->Position, up);
        shadows[v->TableIndex] = crossing ? crossing : outline.PointBeside(v->Position);
    };
    TBBHelper::ParallelForEach(TBBHelper::MakeBlockedRange(from.Convert().Vertices), project, progress);
    return shadows;
}

// Vertices without a shadow that lie on the base are their own. False when others are left.
bool AddVerticesOnBase(const Mesh& target, const Mesh& base, Points& shadows) {
    for (const MeshVertex* const v : target.GetVertices()) {
        if (shadows[v->TableIndex]) continue;
        const auto [foot, code] = ProjectPointOnMesh::Compute({.Mesh = base, .PointToProject = v->Position});
        if (code != ProjectPointOnMesh::ExitCode::Success ||
            (foot.ProjectedPoint - v->Position).Length() > s_AbsoluteAccuracy)
            return false;
        shadows[v->TableIndex] = foot.ProjectedPoint;
    }
    return true;
}

// Whether the target is a flat quadrangle whose box, drawn out up and down, holds the base.
bool IsReferencePlane(const Mesh& target, const Mesh& base, const GVector3& up) {
    if (target.GetTriangleCount() != 2) return false;
    const GBBox baseBox = base.ComputeBoundingBox(), targetBox = target.ComputeBoundingBox();
    GVector3 sweep = up * baseBox.GetDiagonalLength();
    sweep.OrientAlongHighestAbsValue();  // the diagonal of a level plane doesn't tell
    if (Dot(targetBox.GetDiagonal(), sweep) < 0.0) sweep = -sweep;
    for (const GPointDouble& corner : {baseBox.GetLowerPt(), baseBox.GetUpperPt()})
        if (corner.BoundingBox_Position(targetBox.GetLowerPt() - sweep, targetBox.GetUpperPt() + sweep) <= 0)
            return false;

    PointCloud corners;
    for (const MeshVertex* const v : target.GetVertices()) corners.AddPoint(v->Position);
    GPointDouble centre;
    GVector3 normal;
    bool isFlat = false;
    return BestPlaneOf(corners.Convert(), centre, normal, isFlat) == 0 && isFlat;
}

PointCloud SamplesOf(const Mesh& mesh) {
    const double step = SampleStep * std::sqrt(mesh.ComputeSurface());
    using MeshToolbox::SampleMesh;
    return SampleMesh::Compute({.SourceMesh = mesh,
                                .SamplingStep = step,
                                .SamplingMode = SampleMesh::Mode::Flat,
                                .MaxPointCount = MostSamples})
        .Output;
}

void Refine(Mesh& base, const Mesh& target, const Points& shadows, const GVector3& up, Thermometer* progress) {
    PointCloud points;
    for (const std::optional<GPointDouble>& shadow : shadows)
        if (shadow) points.AddPoint(*shadow);
    const PointCloud onTarget = SamplesOf(target), onBase = SamplesOf(base);
    for (const GPointDouble& sample : onTarget)
        if (const auto shadow = CrossingOf(base, sample, -up)) points.AddPoint(*shadow);
    for (const GPointDouble& sample : onBase)
        if (CrossingOf(target, sample, up)) points.AddPoint(sample);
    if (points.IsEmpty()) return;
    GPolyhedron::MeshContour(points, GVector3::NullVector, base, {}, /*tolerance=*/0.0, GPolyhedron::EdgeSplit::Never,
                             GPolyhedron::MeshContourTrim, progress, GPolyhedron::VertexPass::Close, FlatCosine);
}

struct Place {
    GPointDouble OnBase, OnTarget;
};

// How far the way from a place with a shadow to a point without one runs over the target.
Place EndOfShadow(Place last, GPointDouble beyond, const Mesh& target, const GVector3& up) {
    constexpr int Halvings = 12;  // to a four-thousandth of the way
    for (int i = 0; i < Halvings; ++i) {
        const GPointDouble middle = last.OnBase + 0.5 * (beyond - last.OnBase);
        if (const auto crossing = CrossingOf(target, middle, up))
            last = {middle, *crossing};
        else
            beyond = middle;
    }
    return last;
}

// The part of a triangle over or under the target, whose border is taken for straight there.
std::vector<Place> ShadowedPart(const Triangle& t, const Points& shadows, const Mesh& target, const GVector3& up) {
    std::vector<Place> part;
    for (int k = 0; k < 3; ++k) {
        const MeshVertex *const v = t.Vertex[k], *const next = t.Vertex[(k + 1) % 3];
        const std::optional<GPointDouble>&here = shadows[v->TableIndex], &there = shadows[next->TableIndex];
        if (here) part.push_back({v->Position, *here});
        if (here && !there) part.push_back(EndOfShadow(part.back(), next->Position, target, up));
        if (!here && there) part.push_back(EndOfShadow({next->Position, *there}, v->Position, target, up));
    }
    return part;
}

// Triangles that face down count negatively.
SidedVolume SumPrisms(const Mesh& base, const Mesh& target, const Points& shadows, const GVector3& up) {
    const auto addPrisms = [&](const auto& chunk, SidedVolume sum) {
        for (const Triangle* const t : chunk) {
            const std::vector<Place> part = ShadowedPart(*t, shadows, target, up);
            for (std::size_t i = 2; i < part.size(); ++i) {
                const Place &a = part[0], &b = part[i - 1], &c = part[i];
                const auto heightOf = [&](const Place& place) { return Dot(place.OnTarget - place.OnBase, up); };
                sum = sum + VolumeOfPrism(0.5 * Dot(Cross(b.OnBase - a.OnBase, c.OnBase - a.OnBase), up),
                                          {heightOf(a), heightOf(b), heightOf(c)});
            }
        }
        return sum;
    };
    const SidedVolume sum = TBBHelper::ParallelDeterministicReduce(
        TBBHelper::MakeBlockedRange(base.Convert().Triangles, 2048), SidedVolume(), addPrisms, std::plus<>());
    return {std::abs(sum.Above), std::abs(sum.Below)};
}

}  // namespace

Cubature IntegratePrisms(Mesh& base, Mesh& target, const GVector3& up, Thermometer* gauge) {
    base.CreateSpaceTree(Mesh::SpaceTreeWaitMode::Wait);
    target.CreateSpaceTree(Mesh::SpaceTreeWaitMode::Wait);
    const double aperture =
        std::max(ApertureShare * base.ComputeSurface() / base.GetTriangleCount(), s_AbsoluteAccuracy);
    ProgressStages progress(gauge, {1, 6, 2});

    Points onBase = ShadowsOfVertices(target, base, up, aperture, progress.Next());
    // A quadrangle is a reference plane, and is meant to reach beyond the base.
    const bool coversTarget = AddVerticesOnBase(target, base, onBase) || target.GetVertexCount() == 4;
    Thermometer* const refining = progress.Next();
    if (!IsReferencePlane(target, base, up)) Refine(base, target, onBase, up, refining);

    const Points onTarget = ShadowsOfVertices(base, target, up, aperture, progress.Next());
    const bool coversBase = std::ranges::all_of(onTarget, [](const auto& shadow) { return shadow.has_value(); });
    return {SumPrisms(base, target, onTarget, up), !coversTarget || !coversBase};
}

}  // namespace kyl::Algo::Analysis::Details
