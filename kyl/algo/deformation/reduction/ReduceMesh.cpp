// The front door of the parallel simplifier, which knows plain arrays only.
#include "kyl/algo/deformation/reduction/ReduceMesh.h"

#include <algorithm>
#include <array>

#include "kyl/algo/meshhealing/RedoWithoutHarm_internal.h"
#include "kyl/algo/meshhealing/ShallowCrossings_internal.h"
#include "kyl/algo/meshsimplification/Simplify.h"
#include "kyl/algo/reconstruction/CreateMesh.h"
#include "kyl/data/surface/attribute/CarriedData_internal.h"
#include "kyl/data/surface/attribute/VertexColors_internal.h"
#include "kyl/data/surface/GPolyhedron2.h"
#include "kyl/data/surface/MeshCore.h"
#include "kyl/foundation/Algorithm.h"
#include "kyl/foundation/Exceptions.h"
#include "kyl/foundation/TBBHelper.h"
#include "kyl/platform/LargePages.h"
#include "kyl/platform/Progress.h"

namespace kyl::Algo::Deformation {

namespace Simplifier = vg::meshsimplification;
using Container::Result;
using Data::Primitive::NextCorner;
using Data::Surface::VertexColors;
using Multithread::Indices;
using Multithread::TBBHelper::ParallelForEach;
using ExitCode = ReduceMesh::ExitCode;

namespace {

// Where vertices stay, the rest doesn't make up for it: it becomes no coarser than it would without them.
std::optional<std::uint64_t> RaisedBy(std::size_t staying, std::size_t all, std::optional<std::uint64_t> target) {
    if (!target || *target >= all) return target;
    return staying + std::uint64_t(double(*target) / double(all) * double(all - staying));
}

std::vector<VertexColors::Parts> ColorsOf(const MeshCore& mesh) {  // none when the vertices show nothing
    const VertexColors shown(mesh);
    if (shown.IsEmpty()) return {};
    std::vector<VertexColors::Parts> colors(mesh.Vertices.size());
    ParallelForEach(Indices(colors), [&](std::size_t v) { colors[v] = shown.Of(mesh.Vertices[v]->Colour); });
    return colors;
}

Simplifier::SimplifyResult Simplify(const ReduceMesh::Input& iParam, const std::vector<bool>& stays,
                                    Thermometer* progress) {
    const Mesh oriented =
        Data::Surface::GPolyhedron2::OrientedAlike(iParam.Mesh.Convert());  // files may have triangles turned over
    const MeshCore& mesh = oriented.Convert();
    auto points = MakeLarge<Simplifier::InputPoint>(mesh.Vertices.size());
    auto triangles = MakeLarge<Simplifier::InputTriangle>(mesh.Triangles.size());
    ParallelForEach(Indices(points), [&](std::size_t v) {
        const GPointDouble& p = mesh.Vertices[v]->Position;
        points[v] = {p.x, p.y, p.z};
    });
    ParallelForEach(Indices(triangles), [&](std::size_t t) {
        for (std::size_t k = 0; k < 3; ++k) triangles[t][k] = mesh.Triangles[t]->Vertex[k]->TableIndex;
    });

    // A triangle goes with an edge whose ends are both free.
    const auto hasToStay = [&stays](const auto& corners) {
        return !stays.empty() && std::ranges::count_if(corners, [&](std::size_t v) { return stays[v]; }) > 1;
    };
    const auto stayingVertices = std::size_t(std::ranges::count(stays, true));
    const auto stayingTriangles = std::size_t(std::ranges::count_if(triangles, hasToStay));

    // What is thinner may become a wedge, as nobody sees. A caller who gives an error has chosen what may go.
    constexpr double MostSuddenError = 0.02;
    const auto sudden = iParam.MaxError ? std::nullopt : std::optional(MostSuddenError);

    const std::vector<VertexColors::Parts> colors = ColorsOf(mesh);
    General::ThermProgress gauge(progress, 1.0);
    const auto report = [&gauge](double step) {
        try {
            gauge.Progress(step, ProgressMode::Increment);
            return true;
        } catch (const Exception::E_Escape&) {
            return false;
        }
    };
    return Simplifier::simplify(
        triangles.begin(), triangles.end(), points.begin(), points.end(),
        {RaisedBy(stayingVertices, points.size(), iParam.TargetVertexCount),
         RaisedBy(stayingTriangles, triangles.size(), iParam.TargetTriangleCount), iParam.MaxError},
        {.deterministic = iParam.Sequential,
         .rules = {.lockBorderVertices = iParam.LockBorderVertices},
         .heldEdges = Data::Surface::SeamsToKeep(mesh),
         .lockedVertices = stays,
         .colors = colors,
         .quadricSettings = {.maxSuddenError = sudden}},
        Simplifier::Progress(report));
}

// CreateMesh links triangles however they are oriented. Those that came in turned against each other stay apart.
void UnlinkTurnedTriangles(MeshCore& mesh) {
    ParallelForEach(Indices(mesh.Triangles), [&](std::size_t i) {
        Triangle& t = *mesh.Triangles[i];
        for (int k = 0; k < 3; ++k) {
            const Triangle* const across = t.Neighbor[k];
            if (across && across->Vertex[across->GetEdge(t.Vertex[k], t.Vertex[NextCorner(k)])] == t.Vertex[k])
                t.Neighbor[k] = nullptr;
        }
    });
}

Result<Mesh, ExitCode> MeshOf(const Simplifier::IndexedTriangles& reduced) {
    std::vector<GPointDouble> points;
    std::vector<unsigned> corners;
    points.reserve(reduced.points.size());
    corners.reserve(3 * reduced.triangles.size());
    for (const auto& [x, y, z] : reduced.points) points.emplace_back(x, y, z);
    for (const auto& triangle : reduced.triangles) corners.insert(corners.end(), triangle.begin(), triangle.end());

    using Reconstruction::CreateMesh;
    auto [mesh, code] = CreateMesh::Compute({points, corners});
    if (code != CreateMesh::ExitCode::Success) return {{}, ExitCode::Failed};
    UnlinkTurnedTriangles(mesh.Convert());
    return {mesh, ExitCode::Success};
}

Result<Mesh, ExitCode> Reduce(const ReduceMesh::Input& iParam, const std::vector<bool>& stays, Thermometer* progress) {
    const Simplifier::SimplifyResult result = Simplify(iParam, stays, progress);
    if (const auto* const reduced = std::get_if<Simplifier::IndexedTriangles>(&result)) return MeshOf(*reduced);
    const auto code = std::get<Simplifier::ReturnCode>(result);
    if (code == Simplifier::ReturnCode::Cancelled) throw Exception::E_Escape();
    return {{}, code == Simplifier::ReturnCode::NothingToDo ? ExitCode::NothingToReduce : ExitCode::Failed};
}

}  // namespace

Result<Mesh, ExitCode> ReduceMesh::Compute(const Input& iParam) {
    if (iParam.Mesh.IsEmpty()) return {{}, ExitCode::EmptyMesh};
    if (!iParam.TargetVertexCount && !iParam.TargetTriangleCount && !iParam.MaxError) return {{}, ExitCode::NoTarget};

    Result<Mesh, ExitCode> light;
    // Collapses look at their surroundings only.
    const auto reduce = [&](const std::vector<bool>& stays, Thermometer* progress) -> const GPolyhedron* {
        ProgressStages stages(progress, {9, 1});
        light = Reduce(iParam, stays, stages.Next());
        if (light.ExitCode != ExitCode::Success) return nullptr;
        MeshHealing::Details::PartThinWalls(light.Output, iParam.Mesh, stages.Next());
        return &light.Output.Convert();
    };
    using MeshHealing::Details::RedoResult;
    const RedoResult result =
        MeshHealing::Details::RedoWithoutHarm(iParam.Mesh.Convert(), {.ProgressBar = iParam.ProgressBar}, reduce);
    if (result == RedoResult::Harmful) return {{}, ExitCode::NothingToReduce};
    if (result == RedoResult::Harmless && Data::Surface::HasCarriedData(iParam.Mesh.Convert()))
        Data::Surface::CarryOver(iParam.Mesh.Convert(), light.Output.Convert());
    return light;
}

}  // namespace kyl::Algo::Deformation
