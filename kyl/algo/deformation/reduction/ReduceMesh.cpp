// The front door of the parallel simplifier, which knows plain arrays only.
#include "kyl/algo/deformation/reduction/ReduceMesh.h"

#include <algorithm>
#include <array>
#include <optional>
#include <utility>
#include <vector>

#include "kyl/algo/deformation/reduction/CollapseTree_internal.h"
#include "kyl/algo/deformation/reduction/GPolyEdgeCollapse.h"
#include "kyl/algo/meshhealing/RedoWithoutHarm_internal.h"
#include "kyl/algo/meshhealing/ShallowCrossings_internal.h"
#include "kyl/algo/meshsimplification/Graph_internal.h"
#include "kyl/algo/meshsimplification/Stages_internal.h"
#include "kyl/algo/reconstruction/CreateMesh.h"
#include "kyl/data/surface/attribute/CarriedData_internal.h"
#include "kyl/data/surface/attribute/VertexColors_internal.h"
#include "kyl/data/surface/GPolyhedron.h"
#include "kyl/data/surface/GPolyhedron2.h"
#include "kyl/data/surface/MeshCore.h"
#include "kyl/data/surface/repair/ClearSurface_internal.h"
#include "kyl/data/surface/repair/HarmJudge_internal.h"
#include "kyl/foundation/Algorithm.h"
#include "kyl/foundation/Exceptions.h"
#include "kyl/foundation/TBBHelper.h"
#include "kyl/foundation/ThrowIfStopped_internal.h"
#include "kyl/platform/LargePages.h"
#include "kyl/platform/Progress.h"

namespace kyl::Algo::Deformation {

namespace Simplifier = vg::meshsimplification;
using Container::Result;
using Data::Primitive::NextCorner;
using Data::Surface::CalmColors;
using Data::Surface::VertexColors;
using Data::Surface::Details::HarmJudge;
using Multithread::Indices;
using Multithread::TBBHelper::ParallelForEach;
using ExitCode = ReduceMesh::ExitCode;

namespace {

Simplifier::SimplifyResult Simplify(const ReduceMesh::Input& iParam, const MeshCore& mesh, const CalmColors& colors,
                                    std::vector<Simplifier::Stage>& stages, Thermometer* progress) {
    auto points = MakeLarge<Simplifier::InputPoint>(mesh.Vertices.size());
    auto triangles = MakeLarge<Simplifier::InputTriangle>(mesh.Triangles.size());
    ParallelForEach(Indices(points), [&](std::size_t v) {
        const GPointDouble& p = mesh.Vertices[v]->Position;
        points[v] = {p.x, p.y, p.z};
    });
    ParallelForEach(Indices(triangles), [&](std::size_t t) {
        for (std::size_t k = 0; k < 3; ++k) triangles[t][k] = mesh.Triangles[t]->Vertex[k]->TableIndex;
    });

    // What is thinner may become a wedge, as nobody sees. A caller who gives an error has chosen what may go.
    constexpr double MostSuddenError = 0.02;
    const auto sudden = iParam.MaxError ? std::nullopt : std::optional(MostSuddenError);

    General::ThermProgress gauge(progress, 1.0);
    const auto report = [&gauge](double step) {
        try {
            gauge.Progress(step, ProgressMode::Increment);
            return true;
        } catch (const Exception::E_Escape&) {
            return false;
        }
    };
    return Simplifier::simplifyInStages(triangles, points,
                                        {iParam.TargetVertexCount, iParam.TargetTriangleCount, iParam.MaxError},
                                        {.deterministic = iParam.Sequential,
                                         .rules = {.lockBorderVertices = iParam.LockBorderVertices},
                                         .heldEdges = Data::Surface::SeamsToKeep(mesh),
                                         .colors = colors.Colors,
                                         .quadricSettings = {.maxSuddenError = sudden}},
                                        stages, Simplifier::Progress(report));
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

// ---- What the mesh carries

// The triangles of the mesh that are left, in their order. Each new one lies near where it was.
std::vector<Triangle*> TrianglesLeft(const MeshCore& mesh, const std::vector<std::uint32_t>& vertexMap) {
    return Simplifier::gatherInOrder<Triangle*>(mesh.Triangles.size(), [&](std::uint32_t i, auto& left) {
        const auto corner = [&](int k) { return vertexMap[mesh.Triangles[i]->Vertex[k]->TableIndex]; };
        if (!Simplifier::isDegenerate({corner(0), corner(1), corner(2)})) left.push_back(mesh.Triangles[i]);
    });
}

// Single specks would now fill large triangles, and make blotches. So where colours scatter, a vertex gets the mean of
// those that it stands for and that are like what lies under it. Values are measures, and stay.
void SpreadColors(const MeshCore& mesh, const VertexColors& colors, const CalmColors& calm,
                  const std::vector<std::uint32_t>& vertexMap, MeshCore& light) {
    if (colors.IsEmpty() || colors.GetType() == MeshCore::FloatValue) return;
    struct Sum {
        VertexColors::Parts Colors = {};
        float Count = 0.0f;
    };
    std::vector<Sum> sums(light.Vertices.size());
    for (std::size_t i = 0; i < vertexMap.size(); ++i) {
        auto& [sum, count] = sums[vertexMap[i]];
        const VertexColors::Parts below = colors.Of(light.Vertices[vertexMap[i]]->Colour);
        if (calm.Scatter[i] == 0.0f || !GPolyEdgeCollapse::IsAlike(below, calm.Colors[i], calm.Scatter[i])) continue;
        const VertexColors::Parts own = colors.Of(mesh.Vertices[i]->Colour);
        for (std::size_t k = 0; k < own.size(); ++k) sum[k] += own[k];
        ++count;
    }
    for (std::size_t i = 0; i < sums.size(); ++i) {
        auto& [mean, count] = sums[i];
        if (count == 0.0f) continue;
        for (float& part : mean) part /= count;
        light.Vertices[i]->Colour.SetRGB(colors.From(mean).GetColorRef());
    }
}

// ---- Triangles that cross

// Pairs of triangles that cross or lie on each other, and didn't in the former mesh.
class HarmFinder {
public:
    explicit HarmFinder(const GPolyhedron& former) : m_Former(former) {}

    std::vector<HarmJudge::Pair> FindIn(const GPolyhedron& light, Thermometer* progress) {
        ProgressStages stages(progress, {1, 4});
        if (!MeshHealing::Details::MayHaveFolds(light) && Data::Surface::Details::IsSurelyClear(light, stages.Next()))
            return {};
        if (!m_Judge) m_Judge.emplace(m_Former, /*reach=*/0.0);  // most meshes need none
        return m_Judge->FindTwistedPairs(light, stages.Next());
    }

private:
    const GPolyhedron& m_Former;
    std::optional<HarmJudge> m_Judge;
};

// Of two triangles the larger one is the likelier to have gone astray. False if both are as in the mesh.
bool TakeApart(const HarmJudge::Pair& pair, const MeshCore& light, CollapseTree& tree, int stages) {
    std::array triangles{light.Triangles[pair.first], light.Triangles[pair.second]};
    if (triangles[0]->GetNormal(0).SquareLength() < triangles[1]->GetNormal(0).SquareLength())
        std::swap(triangles[0], triangles[1]);
    return std::ranges::any_of(triangles, [&](const Triangle* t) {
        return tree.TakeApart({t->Vertex[0]->TableIndex, t->Vertex[1]->TableIndex, t->Vertex[2]->TableIndex}, stages);
    });
}

// Collapses look at their surroundings only, and so a surface may come to run through another one that lies close.
// Where moving vertices a little doesn't help, collapses are taken back there, by one stage after another.
Result<Mesh, ExitCode> Reduce(const ReduceMesh::Input& iParam) {
    const Mesh oriented =
        Data::Surface::GPolyhedron2::OrientedAlike(iParam.Mesh.Convert());  // files may have triangles turned over
    const MeshCore& former = oriented.Convert();
    Thermometer whole(1.0, iParam.ProgressBar), step(0.75, &whole);
    const VertexColors colors(former);
    const CalmColors calm = colors.IsEmpty() ? CalmColors() : WithoutGrain(former, colors);
    std::vector<Simplifier::Stage> stages;
    const Simplifier::SimplifyResult result = Simplify(iParam, former, calm, stages, &step);
    if (const auto* const code = std::get_if<Simplifier::ReturnCode>(&result)) {
        if (*code == Simplifier::ReturnCode::Cancelled) throw Exception::E_Escape();
        return {{}, *code == Simplifier::ReturnCode::NothingToDo ? ExitCode::NothingToReduce : ExitCode::Failed};
    }
    Result<Mesh, ExitCode> light = MeshOf(std::get<Simplifier::IndexedTriangles>(result));
    HarmFinder finder(iParam.Mesh.Convert());
    std::optional<CollapseTree> tree;
    constexpr std::size_t MostAround = 300, Few = 20;
    std::size_t leftToPart = 1000;  // pairs: each takes up to some milliseconds on one core
    std::size_t partedCount = 0;    // of them, in the last round
    for (int round = 0; light.ExitCode == ExitCode::Success;) {
        step.ReInitChild(0.6, ThermoShare::OfRest);
        const std::vector<HarmJudge::Pair> harmful = finder.FindIn(light.Output.Convert(), &step);
        ThrowIfStopped(&step);
        if (harmful.empty()) break;
        if (partedCount > 0) {
            if (harmful.size() > std::max(Few, partedCount / 2)) leftToPart = 0;  // it hardly helps here
            partedCount = 0;
        } else if (harmful.size() <= leftToPart) {
            partedCount = harmful.size();
            leftToPart -= partedCount;
            step.ReInitChild(0.5, ThermoShare::OfRest);
            MeshHealing::Details::PartThinWalls(light.Output, iParam.Mesh, &step, {.MostAround = MostAround});
            if (tree) tree->MoveTo(light.Output.Convert());
            continue;
        }
        constexpr int Patient = 4;  // rounds; what is still wrong then is taken apart faster and faster
        const int back = round < Patient ? 1 : 1 << std::min(round - Patient + 1, 6);
        ++round;
        if (!tree) {
            tree.emplace(former, std::exchange(stages, {}));
            tree->MoveTo(light.Output.Convert());
        }
        bool isAnyTakenApart = false;
        for (const HarmJudge::Pair& pair : harmful)
            isAnyTakenApart |= TakeApart(pair, light.Output.Convert(), *tree, back);
        if (!isAnyTakenApart) return {{}, ExitCode::NothingToReduce};
        tree->Settle();
        light = MeshOf(tree->Collect());
    }
    if (light.ExitCode == ExitCode::Success && Data::Surface::HasCarriedData(iParam.Mesh.Convert())) {
        const std::vector<std::uint32_t> vertexMap = tree ? tree->GetVertexMap() : wholeMapOf(stages);
        GPolyhedron& target = light.Output.Convert();
        Data::Surface::CarryOver(iParam.Mesh.Convert(), target, TrianglesLeft(iParam.Mesh.Convert(), vertexMap));
        const bool isRepaired = std::ranges::max(vertexMap) + 1 != target.Vertices.size();
        if (!isRepaired) SpreadColors(former, colors, calm, vertexMap, target);
    }
    return light;
}

}  // namespace

Result<Mesh, ExitCode> ReduceMesh::Compute(const Input& iParam) {
    if (iParam.Mesh.IsEmpty()) return {{}, ExitCode::EmptyMesh};
    if (!iParam.TargetVertexCount && !iParam.TargetTriangleCount && !iParam.MaxError) return {{}, ExitCode::NoTarget};

    return Reduce(iParam);
}

}  // namespace kyl::Algo::Deformation
