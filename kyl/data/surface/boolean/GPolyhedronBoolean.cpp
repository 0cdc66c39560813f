// The union of two oriented solids, by cutting and sewing: the curves in which the surfaces meet become edges of a copy
// of each, the copies fall into pieces there, and the pieces outside the other solid are joined (BooleanPieces.cpp).
#include <algorithm>
#include <array>

#include "kyl/algo/extraction/contour/ExtractMeshAllFreeContour.h"
#include "kyl/algo/fusion/MergeMeshes.h"
#include "kyl/algo/intersection/IntersectionBetweenMeshes_internal.h"
#include "kyl/data/cloud/PointCloud.h"
#include "kyl/data/surface/boolean/BooleanPieces_internal.h"
#include "kyl/data/surface/GPolyhedron.h"
#include "kyl/foundation/Algorithm.h"
#include "kyl/foundation/TBBHelper.h"
#include "kyl/math/geometry/Distance.h"
#include "kyl/platform/Progress.h"

namespace kyl::Data::Surface {

using Details::CutSurface;
using Math::Distance::SquareDistPtInfLine;
using Math::Utility::s_AbsoluteAccuracy;
using Math::Utility::s_AbsoluteAccuracySquare;
using Curve = std::vector<GPointDouble>;
using Copies = std::array<Mesh, 2>;

namespace {

template <class Body>
void ForBothAtOnce(const Body& body) {
    Multithread::TBBHelper::ParallelForEach(Multithread::Indices<int>(0, 2, 1), body);
}

Mesh CopyForCutting(const GPolyhedron& mesh) {
    auto copy = std::make_unique<GPolyhedron>(mesh);
    copy->FlatTriangleRepair(0.0, false);
    copy->OptimStruct(GPolyhedron::Operation::Create, GPolyhedron::WaitMode::Wait);
    return Mesh(std::move(copy));
}

// Without the points where it goes straight on, which would only make slivers; but for those at a vertex.
Curve Simplified(const Multiline& line, const Copies& meshes) {
    Curve kept{line.GetFirstPoint()};
    for (unsigned i = 1; i + 1 < line.GetPointCount(); ++i) {
        const auto hasVertexThere = [&](const Mesh& mesh) {
            return mesh.Convert().GetVertexNear(s_AbsoluteAccuracy, line[i]) != nullptr;
        };
        if (SquareDistPtInfLine(line[i], kept.back(), line[i + 1]) > s_AbsoluteAccuracySquare ||
            std::ranges::any_of(meshes, hasVertexThere))
            kept.push_back(line[i]);
    }
    kept.push_back(line.GetLastPoint());
    return kept;
}

// None when the meshes don't meet, or on failure.
std::vector<Curve> FindCurves(const Copies& meshes, Thermometer* progress) {
    using namespace Algo::Intersection;
    const auto [found, code] = Algo::Intersection::Details::IntersectionBetweenMeshes_internal::Compute(
        {meshes[0], meshes[1], /*IncludeTangentContacts=*/true, progress, /*IsBooleanOperation=*/true});
    std::vector<Curve> curves;
    if (code == IntersectionBetweenMeshes::ExitCode::Success)
        for (const Multiline& line : found.Multilines) curves.push_back(Simplified(line, meshes));
    return curves;
}

// None on failure.
std::vector<Mesh> Cut(Mesh& mesh, const std::vector<Curve>& curves, Thermometer* progress) try {
    constexpr double FlatCosine = 0.9999;  // only triangles within a degree of one plane are made anew together
    Thermometer half(0.5, progress);
    return GPolyhedron::MeshContour({}, {}, mesh, std::vector<Multiline>(curves.begin(), curves.end()), 0.0,
                                    GPolyhedron::EdgeSplit::Always, GPolyhedron::MeshContourDivide, &half,
                                    GPolyhedron::VertexPass::Close, FlatCosine);
} catch (...) {
    HandleException();
    return {};
}

// A border without area.
bool IsSlit(const Multiline& border) {
    if (border.GetPointCount() <= 3) return true;
    const GPointDouble &first = border[0], &last = border[border.GetPointCount() - 2];
    return std::ranges::all_of(
        border, [&](const GPointDouble& p) { return !(SquareDistPtInfLine(p, first, last) > s_AbsoluteAccuracySquare); });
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

}  // namespace

std::unique_ptr<GPolyhedron::MeshTable> GPolyhedron::BooleanOperation_Private(const GPolyhedron& a, const GPolyhedron& b,
                                                                              Thermometer* progress, int mode) {
    ProgressStages stages(progress, {2, 5, 3});
    std::array<CutSurface, 2> surfaces{{{a, {}}, {b, {}}}};
    Copies copies;
    ForBothAtOnce([&](int i) { copies[i] = CopyForCutting(surfaces[i].Whole); });

    const std::vector<Curve> curves = FindCurves(copies, stages.Next());
    if (curves.empty()) return nullptr;

    Thermometer* const cutting = stages.Next();
    ForBothAtOnce([&](int i) { surfaces[i].Pieces = Cut(copies[i], curves, cutting); });
    if (surfaces[0].Pieces.empty() || surfaces[1].Pieces.empty()) return nullptr;

    auto united = Details::UnitePieces(surfaces[0], surfaces[1], mode & BooleanOnlyFirst, stages.Next());
    return united ? SplitIntoComponents(std::move(united)) : nullptr;
}

}  // namespace kyl::Data::Surface
