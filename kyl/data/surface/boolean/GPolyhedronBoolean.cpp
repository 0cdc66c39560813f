// The union of two oriented solids, by cutting and sewing: the curves in which the surfaces meet become edges of a copy
// of each, the copies fall into pieces there, and the pieces outside the other solid are joined (BooleanPieces.cpp).
// Each stage checks its work. What fails is tried again with the full curves, and then in a way that always closes, but
// leaves more and smaller triangles along the cut (SolidUnion.cpp).
#include <algorithm>
#include <array>
#include <atomic>
#include <cmath>
#include <vector>

#include "kyl/algo/extraction/contour/ExtractMeshAllFreeContour.h"
#include "kyl/algo/fusion/MergeMeshes.h"
#include "kyl/algo/intersection/IntersectionBetweenMeshes_internal.h"
#include "kyl/data/line/GMultiLine.h"
#include "kyl/data/primitive/TriangleFanCursor.h"
#include "kyl/data/surface/boolean/BooleanPieces_internal.h"
#include "kyl/data/surface/boolean/SolidUnion_internal.h"
#include "kyl/data/surface/GPolyhedron.h"
#include "kyl/foundation/Algorithm.h"
#include "kyl/foundation/TBBHelper.h"
#include "kyl/math/geometry/Distance.h"
#include "kyl/math/Matrix3x3.h"
#include "kyl/partition/RemainingPoints.h"
#include "kyl/platform/Progress.h"

namespace kyl::Data::Surface {

using Details::CutSurface;
using Math::Distance::SquareDistPtInfLine;
using Math::Utility::s_AbsoluteAccuracy;
using Math::Utility::s_AbsoluteAccuracySquare;
using Copies = std::array<Mesh, 2>;

namespace {

template <class Body>
void ForBothAtOnce(const Body& body) {
    Multithread::TBBHelper::ParallelForEach(Multithread::Indices<int>(0, 2, 1), body);
}

Copies CopyForCutting(const GPolyhedron& a, const GPolyhedron& b) {
    Copies copies;
    ForBothAtOnce([&](int i) {
        auto copy = std::make_unique<GPolyhedron>(i == 0 ? a : b);
        copy->FlatTriangleRepair(0.0, false);
        copy->OptimStruct(GPolyhedron::Operation::Create, GPolyhedron::WaitMode::Wait);
        copies[i] = Mesh(std::move(copy));
    });
    return copies;
}

// Without the points where they go straight on, which would only make slivers; but for those at a vertex, and those
// where curves meet.
std::vector<Multiline> Simplified(const std::vector<Multiline>& lines, const Copies& meshes) {
    std::vector<GPointDouble> all;
    for (const Multiline& line : lines) all.insert(all.end(), line.begin(), line.end());
    const Partition::RemainingPoints points(std::move(all));
    const auto isNeeded = [&](const GPointDouble& p) {
        int count = 0;
        points.ForEachWithin(p, s_AbsoluteAccuracySquare, [&](std::uint32_t, double) { ++count; });
        return count > 1 || std::ranges::any_of(meshes, [&](const Mesh& mesh) {
                   return mesh.Convert().GetVertexNear(s_AbsoluteAccuracy, p) != nullptr;
               });
    };
    std::vector<Multiline> curves;
    for (const Multiline& line : lines) {
        std::vector<GPointDouble> kept{line.GetFirstPoint()};
        for (unsigned i = 1; i + 1 < line.GetPointCount(); ++i)
            if (SquareDistPtInfLine(line[i], kept.back(), line[i + 1]) > s_AbsoluteAccuracySquare || isNeeded(line[i]))
                kept.push_back(line[i]);
        kept.push_back(line.GetLastPoint());
        curves.emplace_back(kept);
    }
    return curves;
}

// None when the meshes don't meet, or on failure.
std::vector<Multiline> FindCurves(const Copies& meshes, Thermometer* progress) {
    using namespace Algo::Intersection;
    const auto [found, code] = Algo::Intersection::Details::IntersectionBetweenMeshes_internal::Compute(
        {meshes[0], meshes[1], /*IncludeTangentContacts=*/true, progress, /*IsBooleanOperation=*/true});
    return code == IntersectionBetweenMeshes::ExitCode::Success ? found.Multilines : std::vector<Multiline>();
}

struct Measures {
    double Area = 0.0, Volume = 0.0;
};

Measures MeasuresOf(const GPolyhedron& mesh, const GPointDouble& origin) {
    Measures sums;
    for (const Triangle* const t : mesh.Triangles) {
        const GVector3 normal = Cross(t->Corner(1) - t->Corner(0), t->Corner(2) - t->Corner(0));
        sums.Area += normal.Length() / 2.0;
        sums.Volume += Dot(normal, t->Corner(0) - origin) / 6.0;
    }
    return sums;
}

// Whether a surface has changed by more than the accuracy explains, all over it or along the curves. Among slivers,
// whose normals mislead it, a cut may take a short way across a crease.
bool HasMoved(const Measures& before, const Measures& after, const std::vector<Multiline>& curves) {
    double length = 0.0;
    for (const Multiline& curve : curves) length += curve.GetLength();
    return std::abs(after.Volume - before.Volume) > s_AbsoluteAccuracy * before.Area ||
           std::abs(after.Area - before.Area) > 4.0 * s_AbsoluteAccuracy * length;
}

// The pieces, which take the mesh's triangles; none on failure. This is what MeshContour does, but that first collapses
// the vertices very near the curves: it would take the corners off a part, and the surface away from under the curves.
std::vector<Mesh> Cut(Mesh& mesh, const std::vector<Multiline>& curves, Thermometer* progress) try {
    // Only triangles in one plane are made anew together. Flipping an edge with a bend of just a degree would move the
    // surface far enough to cross the other one where they meet at a sharp angle.
    constexpr double FlatCosine = 1.0;
    Thermometer half(0.5, progress);
    std::vector<Multiline> lines;  // of this thread's own
    for (const Multiline& curve : curves) lines.push_back(curve.Clone());
    Line::GMultiLine::MultiLineList contours;
    for (Multiline& line : lines) contours.Add(&line.Convert());
    for (Triangle* const t : mesh.GetTriangles()) t->Flags = Triangle::SelectedFlag;
    const GPointDouble origin = curves[0].GetFirstPoint();
    const Measures before = MeasuresOf(mesh.Convert(), origin);
    GPolyhedron::Tolerance3DMeshContour(nullptr, mesh.Convert(), &contours, 0.0, GPolyhedron::EdgeSplit::Always,
                                        GPolyhedron::VertexPass::Close, GPolyhedron::ContourZone::Number, /*cleanUp=*/1,
                                        /*interleave=*/1, FlatCosine, &half, nullptr);
    if (HasMoved(before, MeasuresOf(mesh.Convert(), origin), curves)) return {};

    auto whole = std::make_unique<GPolyhedron>();
    GPolyhedron::Swap(*whole, mesh.Convert());
    std::vector<Mesh> pieces;
    for (auto& zone : GPolyhedron::DivideZones(std::move(whole), false)) pieces.emplace_back(std::move(zone));
    return pieces;
} catch (...) {
    HandleException();
    return {};
}

// Null on failure.
std::unique_ptr<GPolyhedron> CutAndUnite(const GPolyhedron& a, const GPolyhedron& b, Copies& copies,
                                         const std::vector<Multiline>& curves, bool onlyOfA, Thermometer* progress) {
    ProgressStages stages(progress, {5, 3});
    std::array<CutSurface, 2> surfaces{{{a, {}}, {b, {}}}};
    Thermometer* const cutting = stages.Next();
    ForBothAtOnce([&](int i) { surfaces[i].Pieces = Cut(copies[i], curves, cutting); });
    if (surfaces[0].Pieces.empty() || surfaces[1].Pieces.empty()) return nullptr;
    return Details::UnitePieces(surfaces[0], surfaces[1], onlyOfA, stages.Next());
}

// A border without area.
bool IsSlit(const Multiline& border) {
    if (border.GetPointCount() <= 3) return true;
    const GPointDouble &first = border[0], &last = border[border.GetPointCount() - 2];
    return std::ranges::all_of(border, [&](const GPointDouble& p) {
        return !(SquareDistPtInfLine(p, first, last) > s_AbsoluteAccuracySquare);
    });
}

// Null on failure.
std::unique_ptr<GPolyhedron::MeshTable> SplitIntoComponents(std::unique_ptr<GPolyhedron> mesh) {
    using Algo::Extraction::ExtractMeshAllFreeContour;
    using Algo::Fusion::MergeMeshes;
    auto components = std::make_unique<GPolyhedron::MeshTable>();
    const Mesh handle(mesh.get(), Conversion::DontTakeOwnership());
    const auto [borders, ignored] = ExtractMeshAllFreeContour::Compute({handle});
    if (std::ranges::any_of(borders.Contours, IsSlit)) {
        auto [merged, code] = MergeMeshes::Compute({.MeshToMerge = {handle}});
        if (code != MergeMeshes::ExitCode::Success) return nullptr;
        for (Mesh& each : merged.Meshes) components->Add(new GPolyhedron(std::move(each.Convert())));
    } else {
        for (auto& each : GPolyhedron::DivideZones(std::move(mesh), false)) components->Add(each.release());
    }
    return components;
}

struct Attempt {
    std::unique_ptr<GPolyhedron::MeshTable> Components;  // null on failure
    bool SurfacesMeet = false;
};

bool IsStopped(Thermometer* progress) { return progress && progress->IsStopRequested(); }

Attempt Unite(const GPolyhedron& a, const GPolyhedron& b, bool onlyOfA, Thermometer* progress) {
    ProgressStages stages(progress, {2, 8});
    Copies copies = CopyForCutting(a, b);
    const std::vector<Multiline> curves = FindCurves(copies, stages.Next());
    if (curves.empty()) return {};

    auto united = CutAndUnite(a, b, copies, Simplified(curves, copies), onlyOfA, stages.Next());
    if (!united && !IsStopped(progress)) {
        // A long segment may find different ways through the two meshes. Those of the full curves cross no edge.
        copies = CopyForCutting(a, b);
        united = CutAndUnite(a, b, copies, curves, onlyOfA, nullptr);
    }
    return {united ? SplitIntoComponents(std::move(united)) : nullptr, /*SurfacesMeet=*/true};
}

double DiagonalOf(const GPolyhedron& mesh) {
    GPointDouble low, high;
    mesh.GetBoundingBox(low, high);
    return (high - low).Length();
}

// The components that are thicker than a distance.
std::unique_ptr<GPolyhedron::MeshTable> SplitIntoSolids(std::unique_ptr<GPolyhedron> mesh, double thinnest) {
    auto solids = std::make_unique<GPolyhedron::MeshTable>();
    for (auto& each : GPolyhedron::DivideZones(std::move(mesh), false)) {
        const Measures measures = MeasuresOf(*each, each->Vertices[0]->Position);
        if (std::abs(measures.Volume) > thinnest * measures.Area) solids->Add(each.release());
    }
    return solids->empty() ? nullptr : std::move(solids);
}

// Faces that should coincide, but bear the noise of floats, cross each other at angles of next to nothing, where no
// curve can be found. So A is taken to be a trace larger, and what is no thicker than that goes. Null on failure.
std::unique_ptr<GPolyhedron::MeshTable> UniteByTraces(const GPolyhedron& a, const GPolyhedron& b, bool onlyOfA,
                                                      Thermometer* progress) {
    const double size = std::max(DiagonalOf(a), DiagonalOf(b));
    // Floats are good to 6e-8 of their size. The first result that doesn't cross itself is the best one.
    std::unique_ptr<GPolyhedron::MeshTable> best;
    for (const double share : {1e-7, 4e-7, 3e-8}) {
        if (IsStopped(progress)) return nullptr;
        const double trace = share * size;
        auto united = Details::UniteSolids(a, b, onlyOfA, trace);
        if (!united) return best;
        auto components = onlyOfA ? SplitIntoComponents(std::move(united)) : SplitIntoSolids(std::move(united), trace);
        if (!components) continue;
        const bool isClean = std::ranges::none_of(
            *components, [](const GPolyhedron* each) { return each->HasSelfIntersection(nullptr, nullptr); });
        if (isClean || !best) best = std::move(components);
        if (isClean) break;
    }
    return best;
}

// Whether any two vertices share several edges, as where solids that only touch were left joined.
bool HasDoubledEdge(const GPolyhedron& mesh) {
    std::atomic<bool> isFound = false;
    Multithread::TBBHelper::ParallelForRange(Multithread::Indices(mesh.Vertices), [&](const auto& chunk) {
        std::vector<const MeshVertex*> around;
        for (const auto i : chunk) {
            const MeshVertex* const v = mesh.Vertices[i];
            if (!v || !v->TriUsing) continue;
            around.clear();
            Primitive::WalkFan(v->TriUsing, v,
                               [&](const Triangle& t, int k) { around.push_back(t.Vertex[Primitive::NextCorner(k)]); });
            std::ranges::sort(around);
            if (std::ranges::adjacent_find(around) != around.end()) isFound = true;
        }
    });
    return isFound;
}

}  // namespace

std::unique_ptr<GPolyhedron::MeshTable> GPolyhedron::BooleanOperation_Private(const GPolyhedron& a,
                                                                              const GPolyhedron& b,
                                                                              Thermometer* progress, int mode) {
    const bool onlyOfA = mode & BooleanOnlyFirst;
    Attempt first = Unite(a, b, onlyOfA, progress);
    const auto hasNewDoubledEdge = [&](const MeshTable& components) {
        return std::ranges::any_of(components, [](const auto* each) { return HasDoubledEdge(*each); }) &&
               !HasDoubledEdge(a) && !HasDoubledEdge(b);
    };
    const bool isDone = first.Components && (onlyOfA || !hasNewDoubledEdge(*first.Components));
    if (isDone || !first.SurfacesMeet || IsStopped(progress)) return std::move(first.Components);
    auto second = UniteByTraces(a, b, onlyOfA, progress);
    return second ? std::move(second) : std::move(first.Components);
}

}  // namespace kyl::Data::Surface
