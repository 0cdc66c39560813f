// The front door of the parallel simplifier, which knows plain arrays only.
#include "kyl/algo/deformation/reduction/ReduceMesh.h"

#include <algorithm>
#include <array>
#include <memory>
#include <optional>
#include <span>
#include <utility>
#include <vector>

#include "kyl/algo/deformation/reduction/CollapseTree_internal.h"
#include "kyl/algo/meshsimplification/Graph_internal.h"
#include "kyl/algo/meshsimplification/Stages_internal.h"
#include "kyl/algo/reconstruction/CreateMesh.h"
#include "kyl/data/surface/attribute/CarriedData_internal.h"
#include "kyl/data/surface/attribute/VertexColors_internal.h"
#include "kyl/data/surface/DoubledMesh_internal.h"
#include "kyl/data/surface/GPolyhedron.h"
#include "kyl/data/surface/GPolyhedron2.h"
#include "kyl/data/surface/MeshCore.h"
#include "kyl/data/surface/repair/ClearSurface_internal.h"
#include "kyl/data/surface/repair/FoldedPairs_internal.h"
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

// What vertices keep to, beside the shape.
struct Lines {
    std::vector<std::array<std::uint32_t, 2>> Seams = {};      // of a texture
    std::span<const VertexColors::Parts> ColorsToFollow = {};  // of the vertices: where these end or bend
};

Simplifier::SimplifyResult Simplify(const ReduceMesh::Input& iParam, const MeshCore& mesh, const Lines& lines,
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
                                         .heldEdges = lines.Seams,
                                         .colors = lines.ColorsToFollow},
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

// Whether two colours, with this VertexColors::SquareDifference, differ by no more than one sees from farther off,
// where they scatter.
bool IsAlike(float squareDifference, float scatter) {
    constexpr float LeastSeen = 0.1f, SurelySeen = 0.5f;  // of black to white, from farther off
    const float most = std::min(LeastSeen + scatter, SurelySeen);
    return squareDifference <= most * most * VertexColors::SquareOfWhite;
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
        if (calm.Scatter[i] == 0.0f || !IsAlike(VertexColors::SquareDifference(below, calm.Colors[i]), calm.Scatter[i]))
            continue;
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
        if (Data::Surface::Details::FindFoldedPairs(light).empty() &&
            Data::Surface::Details::IsSurelyClear(light, stages.Next()))
            return {};
        if (!m_Judge) m_Judge.emplace(m_Former, /*reach=*/0.0);  // most meshes need none
        std::vector<HarmJudge::Pair> pairs = m_Judge->FindTwistedPairs(light, m_Judged, stages.Next());
        // What passed for a former crossing in the meantime is new where that has come back.
        StopGauge onlyForStop(progress);
        if (pairs.empty() && !m_Judged.Corners.empty()) pairs = m_Judge->FindTwistedPairs(light, &onlyForStop);
        m_Judged = Data::Surface::Details::MeshShape(light);
        for (const auto& [first, second] : pairs) m_Judged.Corners[first] = m_Judged.Corners[second] = {};
        return pairs;
    }

private:
    const GPolyhedron& m_Former;
    std::optional<HarmJudge> m_Judge;
    Data::Surface::Details::MeshShape m_Judged;  // the last mesh, without what was harmful in it
};

// Of two triangles the larger one is the likelier to have gone astray. Where it goes back by several stages at once,
// both do: else the other one would cross what comes instead. False if both are as in the mesh.
bool TakeApart(const HarmJudge::Pair& pair, const MeshCore& light, CollapseTree& tree, int stages) {
    std::array triangles{light.Triangles[pair.first], light.Triangles[pair.second]};
    if (triangles[0]->GetNormal(0).SquareLength() < triangles[1]->GetNormal(0).SquareLength())
        std::swap(triangles[0], triangles[1]);
    bool isAnyTakenApart = false;
    for (const Triangle* const t : triangles)
        if (!isAnyTakenApart || stages > 1)
            isAnyTakenApart |=
                tree.TakeApart({t->Vertex[0]->TableIndex, t->Vertex[1]->TableIndex, t->Vertex[2]->TableIndex}, stages);
    return isAnyTakenApart;
}

// Collapses look at their surroundings only, and so a surface may come to run through another one that lies close.
// There they are taken back, by one stage after another.
class Reduction {
public:
    explicit Reduction(const ReduceMesh::Input& iParam)
        : m_Input(iParam),
          m_Mesh(iParam.Mesh.Convert()),
          m_Oriented(Data::Surface::GPolyhedron2::OrientedAlike(m_Mesh)),
          m_Whole(1.0, iParam.ProgressBar),
          m_Step(0.75, &m_Whole),
          m_Colors(m_Former),
          m_Calm(m_Colors.IsEmpty() ? CalmColors() : WithoutGrain(m_Former, m_Colors)),
          m_Finder(m_Mesh) {}

    Result<Mesh, ExitCode> Run() {
        if (const auto copies = Data::Surface::Details::SplitCopies(m_Oriented)) return ReduceFirst(*copies);
        m_Light = SimplifyAlong({SeamsOf(*m_Seams), m_Calm.Colors});
        for (int round = 0; m_Light.ExitCode == ExitCode::Success; ++round) {
            m_Step.ReInitChild(0.6, ThermoShare::OfRest);
            const std::vector<HarmJudge::Pair> harmful = m_Finder.FindIn(LightMesh(), &m_Step);
            ThrowIfStopped(&m_Step);
            if (harmful.empty()) break;
            constexpr int Patient = 4;  // rounds; what is still wrong then is taken apart faster and faster
            const int back = round < Patient ? 1 : 1 << std::min(round - Patient + 1, 6);
            if (!TakeBack(harmful, back)) return {{}, ExitCode::NothingToReduce};
        }
        if (m_Light.ExitCode == ExitCode::Success && Data::Surface::HasCarriedData(m_Mesh)) CarryData();
        return m_Light;
    }

private:
    GPolyhedron& LightMesh() { return m_Light.Output.Convert(); }

    // Of a model that is stored twice in the same place, for both: each by itself would come to cross the other.
    Result<Mesh, ExitCode> ReduceFirst(const Data::Surface::Details::MeshCopies& copies) {
        const auto halfOf = [](std::optional<std::uint64_t> count) {
            return count ? std::optional(*count / 2) : count;
        };
        const ReduceMesh::Input input{.Mesh = copies.First,
                                      .TargetVertexCount = halfOf(m_Input.TargetVertexCount),
                                      .TargetTriangleCount = halfOf(m_Input.TargetTriangleCount),
                                      .MaxError = m_Input.MaxError,
                                      .LockBorderVertices = m_Input.LockBorderVertices,
                                      .Sequential = m_Input.Sequential,
                                      .ProgressBar = &m_Step};
        const auto [light, code] = Reduction(input).Run();
        return {code == ExitCode::Success ? JoinCopies(light, copies) : Mesh(), code};
    }

    Result<Mesh, ExitCode> SimplifyAlong(const Lines& lines) {
        const Simplifier::SimplifyResult result = Simplify(m_Input, m_Former, lines, m_Stages, &m_Step);
        if (const auto* const reduced = std::get_if<Simplifier::IndexedTriangles>(&result)) return MeshOf(*reduced);
        const auto code = std::get<Simplifier::ReturnCode>(result);
        if (code == Simplifier::ReturnCode::Cancelled) throw Exception::E_Escape();
        return {{}, code == Simplifier::ReturnCode::NothingToDo ? ExitCode::NothingToReduce : ExitCode::Failed};
    }

    bool TakeBack(const std::vector<HarmJudge::Pair>& harmful, int stages) {  // false if nothing is left to take back
        if (!m_Tree) m_Tree.emplace(m_Former, std::exchange(m_Stages, {}));
        bool isAnyTakenApart = false;
        for (const HarmJudge::Pair& pair : harmful) isAnyTakenApart |= TakeApart(pair, LightMesh(), *m_Tree, stages);
        if (!isAnyTakenApart) return false;
        m_Tree->Settle();
        m_Light = MeshOf(m_Tree->Collect());
        return true;
    }

    void CarryData() {
        const std::vector<std::uint32_t> vertexMap = m_Tree ? m_Tree->GetVertexMap() : wholeMapOf(m_Stages);
        Data::Surface::CarryOver(m_Mesh, LightMesh(), TrianglesLeft(m_Mesh, vertexMap), m_Seams.get());
        SpreadColors(m_Former, m_Colors, m_Calm, vertexMap, LightMesh());
    }

    const ReduceMesh::Input& m_Input;
    const GPolyhedron& m_Mesh;
    const Mesh m_Oriented;  // files may have triangles turned over
    const MeshCore& m_Former = m_Oriented.Convert();
    Thermometer m_Whole, m_Step;
    const VertexColors m_Colors;
    const CalmColors m_Calm;
    const std::shared_ptr<const Data::Surface::SeamTable> m_Seams = Data::Surface::FindSeams(m_Former);
    HarmFinder m_Finder;
    std::vector<Simplifier::Stage> m_Stages;
    std::optional<CollapseTree> m_Tree;
    Result<Mesh, ExitCode> m_Light;
};

}  // namespace

Result<Mesh, ExitCode> ReduceMesh::Compute(const Input& iParam) {
    if (iParam.Mesh.IsEmpty()) return {{}, ExitCode::EmptyMesh};
    if (!iParam.TargetVertexCount && !iParam.TargetTriangleCount && !iParam.MaxError) return {{}, ExitCode::NoTarget};
    if (iParam.MaxError && !(*iParam.MaxError >= 0.0)) return {{}, ExitCode::Failed};

    const Result<Mesh, ExitCode> reduced = Reduction(iParam).Run();
    const std::optional<std::uint64_t>&triangles = iParam.TargetTriangleCount, &vertices = iParam.TargetVertexCount;
    const bool isMet = (triangles && *triangles >= iParam.Mesh.GetTriangleCount()) ||
                       (vertices && *vertices >= iParam.Mesh.GetVertexCount()) || !(triangles || vertices);
    // A simple body, of which no edge may go, is as coarse as it gets.
    if (reduced.ExitCode == ExitCode::NothingToReduce && !isMet) return {iParam.Mesh.Clone(), ExitCode::Success};
    return reduced;
}

}  // namespace kyl::Algo::Deformation
