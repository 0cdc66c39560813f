// A triangular network on a mesh has a vertex for each patch of the input. Where the input is thinner than an edge, a
// patch may go around it, and the network then loses what lay there, or runs through itself. One look finds such
// places. The patches there fall apart into the input's own vertices, so that the input itself stands in for the
// network there, less the vertices that its shape doesn't need. Where that crosses the network beside it, it stays so.
#include "kyl/algo/fieldremesher/NetworkMesh_internal.h"

#include <array>
#include <cmath>
#include <deque>
#include <numeric>
#include <optional>
#include <utility>

#include "kyl/algo/deformation/reduction/ReduceSteps.h"
#include "kyl/algo/deformation/remesh/RemeshOperators.h"
#include "kyl/algo/reconstruction/CreateMesh.h"
#include "kyl/data/primitive/GBBox.h"
#include "kyl/data/primitive/TriangleFanCursor.h"
#include "kyl/data/surface/boolean/BoxTree_internal.h"
#include "kyl/data/surface/GPolyhedron.h"
#include "kyl/data/surface/Mesh.h"
#include "kyl/data/surface/MeshEdit.h"
#include "kyl/data/surface/MeshFromArrays.h"
#include "kyl/data/surface/repair/CrossingSearch_internal.h"
#include "kyl/data/surface/repair/HarmJudge_internal.h"
#include "kyl/data/surface/repair/SeparateFans_internal.h"
#include "kyl/foundation/Algorithm.h"
#include "kyl/foundation/Exceptions.h"
#include "kyl/foundation/ThrowIfStopped_internal.h"

namespace kyl::Algo::FieldRemesher {
namespace {

// The vertices that are the network's own are selected, and those of the input aren't.
bool IsOfNetwork(MeshVertex* v) { return v->GetAttribSelect(); }

// With the network's triangles as they are. Where fans of them only touch, each gets a vertex of its own.
Mesh LinkedMeshOf(const NetworkGraph& network) {
    const MatrixXu F = without_flaps(network.F, network.O.size());
    if (F.empty()) return {};
    std::vector<GPointDouble> points;
    for (const Vector3f& p : network.O) points.emplace_back(p.x, p.y, p.z);
    Mesh mesh(
        Reconstruction::MeshFromArrays(points, {F.col(0).data(), F.size()}, /*addIndexExtraData=*/false, nullptr));
    for (MeshVertex* const v : mesh.GetVertices()) v->SetAttribSelect(v->TableIndex < network.FirstOfInput);
    Reconstruction::BuildNeighborhood(mesh);
    mesh.Convert().UpdateTriUsing(GPolyhedron::DeleteUnused);
    Data::Surface::Details::SeparateFans(mesh.Convert(), Data::Surface::Details::FanOf::Links);
    return mesh;
}

// 0 between triangles in one plane, and 2 between those that lie on each other.
double BendBetween(const Triangle& a, const Triangle* b) {
    if (!b) return 0.0;
    const GVector3 normal = a.GetNormal(0), other = b->GetNormal(0);
    const double lengths = normal.Length() * other.Length();
    return lengths > 0.0 ? 1.0 - Dot(normal, other) / lengths : 1.0;
}

// Beside a singularity of the fields, vertices may have changed places, so that a triangle lies face down. A flip lays
// it flat or, where it has no edge to flip, a move of a corner into the middle of its neighbours. Neither is made where
// the triangles would cross more than before.
class Unfolding {
public:
    Unfolding(GPolyhedron& mesh, double scale) : m_Mesh(mesh), m_Longest(Longest * scale) {}

    void Run() {
        constexpr std::size_t MostTries = 10;  // for each triangle: nothing proves that flips come to an end
        const Data::Surface::MeshEdit edit(m_Mesh);
        for (Triangle* const t : m_Mesh.Triangles) QueueIfFolded(t);
        if (m_Queue.empty()) return;
        m_Crossings.emplace(m_Mesh);
        for (std::size_t left = MostTries * m_Queue.size(); left > 0 && !m_Queue.empty(); --left) {
            Triangle* const t = m_Queue.front();
            m_Queue.pop_front();
            if (IsFolded(*t) && !FlipBestEdge(*t)) MoveBestCorner(*t);
        }
    }

private:
    static constexpr double Folded = 1.5;   // a bend of 120 degrees
    static constexpr double WorthIt = 0.1;  // of the squares of the bends around
    static constexpr double Longest = 2.2;  // of the edges made, in lengths of the others: or they span gaps

    static int CountFolds(const Triangle& t) {
        return int(std::ranges::count_if(t.Neighbor, [&](const Triangle* n) { return BendBetween(t, n) > Folded; }));
    }
    static bool IsFolded(const Triangle& t) { return CountFolds(t) > 0; }
    void QueueIfFolded(Triangle* t) {
        if (t && IsFolded(*t)) m_Queue.push_back(t);
    }
    static double BendsOf(const Triangle& t, const Triangle* except) {
        double sum = 0.0;
        for (const Triangle* const n : t.Neighbor)
            if (n != except) sum += std::pow(BendBetween(t, n), 2);
        return sum;
    }

    bool MayFlip(const Triangle& t, const Triangle& n) const {
        const auto apexOf = [](const Triangle& of, const Triangle& other) {
            return *std::ranges::find_if(of.Vertex, [&](const MeshVertex* v) { return other.FindVertexIndex(v) < 0; });
        };
        if (std::ranges::count(t.Neighbor, &n) != 1 || std::ranges::none_of(t.Vertex, IsOfNetwork) ||
            std::ranges::none_of(n.Vertex, IsOfNetwork) ||
            std::ranges::all_of(t.Vertex, [&](const MeshVertex* v) { return n.FindVertexIndex(v) >= 0; }))
            return false;
        const MeshVertex *const from = apexOf(t, n), *const to = apexOf(n, t);
        if ((to->Position - from->Position).Length() > m_Longest) return false;
        bool isJoined = false;  // already
        WalkFan(&t, from, [&](const Triangle& each, int) { return isJoined |= each.FindVertexIndex(to) >= 0; });
        return !isJoined;
    }
    bool FlipBestEdge(Triangle& t) {
        Triangle* best = nullptr;
        double most = WorthIt;
        const auto bendsAround = [&](const Triangle& n) {
            return BendsOf(t, &n) + BendsOf(n, &t) + std::pow(BendBetween(t, &n), 2);
        };
        for (Triangle* const n : std::array{t.Neighbor[0], t.Neighbor[1], t.Neighbor[2]}) {
            if (!n || !MayFlip(t, *n)) continue;
            const double before = bendsAround(*n);
            if (!m_Mesh.FlipEdge(t, *n)) continue;
            const double gain = before - bendsAround(*n);
            const std::size_t crossed = gain > most ? CountCrossed({&t, n}) : 0;
            for (int i = 0; i < 3; ++i) m_Mesh.FlipEdge(t, *n);  // after one more, the two would have changed places
            if (gain > most && crossed <= CountCrossed({&t, n})) best = n, most = gain;
        }
        if (!best) return false;
        m_Mesh.FlipEdge(t, *best);
        for (Triangle* const changed : {&t, best}) {
            m_Crossings->UpdateTriangle(changed);
            QueueIfFolded(changed);
            for (Triangle* const n : changed->Neighbor) QueueIfFolded(n);
        }
        return true;
    }

    void MoveBestCorner(Triangle& t) {
        if (CountFolds(t) < 2) return;  // one may be a sharp edge
        MeshVertex* best = nullptr;
        GPointDouble place;
        double most = WorthIt;
        for (MeshVertex* const v : t.Vertex) {
            if (!IsOfNetwork(v)) continue;
            GVector3 sum;
            int count = 0;
            const auto add = [&](const Triangle& each, int corner) {
                sum += each.Vertex[Data::Primitive::NextCorner(corner)]->Position - v->Position;
                ++count;
            };
            if (WalkFan(&t, v, add) != Data::Primitive::TriangleFanCursor::State::Inside) continue;
            const auto bendsAround = [&] {
                double bends = 0.0;
                WalkFan(&t, v, [&](const Triangle& each, int) { bends += BendsOf(each, nullptr); });
                return bends;
            };
            const GPointDouble former = v->Position, middle = former + sum / count;
            std::vector<Triangle*> fan;
            WalkFan(&t, v, [&](Triangle& each, int) { fan.push_back(&each); });
            const double before = bendsAround();
            const std::size_t crossedBefore = CountCrossed(fan);
            v->Position = middle;
            const double gain = CountCrossed(fan) > crossedBefore ? 0.0 : before - bendsAround();
            v->Position = former;
            if (gain > most) best = v, place = middle, most = gain;
        }
        if (!best) return;
        best->Position = place;
        WalkFan(&t, best, [&](Triangle& each, int) {
            m_Crossings->UpdateTriangle(&each);
            QueueIfFolded(&each);
        });
    }

    // What these triangles cross or lie on.
    std::size_t CountCrossed(const std::vector<Triangle*>& triangles) const {
        return m_Crossings->FindCrossed(triangles).size();
    }

    GPolyhedron& m_Mesh;
    std::optional<Data::Surface::Details::CrossingSearch> m_Crossings;
    const double m_Longest;
    std::deque<Triangle*> m_Queue;
};

// Collapses much too short edges of the selected triangles, as there are beside the singularities of the fields, and
// flips others.
void EvenOut(Mesh& mesh, double scale, Thermometer* progress) {
    using namespace Deformation::RemeshInternal;
    constexpr double Shortest = 0.4;  // in edge lengths
    constexpr int MostSweeps = 3;     // what only becomes short by a collapse waits for the next one
    const auto throwIfHalfDone = [](auto code) {
        if (code == decltype(code)::UnexpectedError) throw Exception::ImpossibleOperation();
    };
    Deformation::Remesh::InOut inOut{mesh};
    StopGauge onlyForStop(progress);
    for (std::uint32_t sweep = 0, before = 0; sweep < MostSweeps && before != mesh.GetTriangleCount(); ++sweep) {
        before = mesh.GetTriangleCount();
        const auto code = RemeshCollapseEdge::Compute(
            {.SquaredEdgeLength = Shortest * Shortest * scale * scale, .UseSelection = true, .Thermo = &onlyForStop},
            inOut);
        ThrowIfStopped(progress);
        throwIfHalfDone(code);
    }
    mesh.Convert().SetAttribFreeEdge();
    const auto code = RemeshFlipEdge::Compute({.UseSelection = true, .Thermo = &onlyForStop}, inOut);
    ThrowIfStopped(progress);
    throwIfHalfDone(code);
}

// The vertices of the input near which the mesh of the network lacks something, crosses itself or lies on itself; and
// those of lost pieces, also where other surface is so near that nothing seems to be lacking.
std::vector<bool> FindHarmed(const GPolyhedron& input, const Flags& isLost, const GPolyhedron& mesh, double scale,
                             Thermometer* progress) {
    // In edge lengths.
    constexpr double MostRounded = 0.6;  // the corners of a block lose half an edge
    constexpr double Around = 1.5;       // within less than 1, thin rings break
    ProgressStages stages(progress, {2.0, 1.0});
    const Data::Surface::Details::HarmJudge judge(input, MostRounded * scale);
    std::vector<GPointDouble> places = judge.FindLostPlaces(mesh, stages.Next());
    for (const std::uint32_t t : judge.FindTwisted(mesh, stages.Next()))
        for (const MeshVertex* const v : mesh.Triangles[t]->Vertex) places.push_back(v->Position);

    std::vector<std::uint32_t> indices(places.size());
    std::iota(indices.begin(), indices.end(), 0u);
    const Data::Surface::Details::BoxTree near(indices, [&](std::uint32_t i) {
        return Data::Surface::Details::Widened({places[i], places[i]}, Around * scale);
    });
    std::vector<bool> harmed;
    for (const MeshVertex* const v : input.Vertices)
        harmed.push_back(isLost[v->TableIndex] || near.MeetsAny({v->Position, v->Position}));
    return harmed;
}

// Where the input stands in, its vertices go as far as the shape allows. Collapsing the shortest edges first would
// flatten thin rods, and so leave them as they are; this way they get long triangles. Only the network's triangles are
// selected afterwards.
void ThinOut(Mesh& mesh, double scale, Thermometer* progress) {
    constexpr double Deviation = 0.02;  // in edge lengths
    for (Triangle* const t : mesh.GetTriangles())
        t->Flags = std::uint8_t(std::ranges::none_of(t->Vertex, IsOfNetwork) ? t->Flags | Triangle::SelectedFlag
                                                                             : t->Flags & ~Triangle::SelectedFlag);
    const Deformation::ReduceDeviation::Input input{
        .Deviation = Deviation * scale, .UseSelection = true, .MaxEdgeLength = scale, .ProgressBar = progress};
    Deformation::ReduceOnce(mesh, input);
    for (Triangle* const t : mesh.GetTriangles()) t->Flags ^= Triangle::SelectedFlag;
}

}  // namespace

std::unique_ptr<GPolyhedron> MeshOfNetwork(const NetworkGraph& network, Thermometer* progress) {
    // Two triangles on the same corners, back to back, are no part of the surface; the reader would keep both.
    const MatrixXu F = without_flaps(network.F, network.O.size());
    if (F.empty()) return nullptr;

    constexpr int AreFloats = 0, AreWide = 1, AsTheyAre = 0;
    static_assert(sizeof(Vector3f) == 3 * sizeof(float));
    int withoutArea = 0;  // such triangles are left out, which is no reason to give up the others
    const auto pieces = GPolyhedron::ReadGlPoly(network.O.data(), AreFloats, int(network.O.size()), F.col(0).data(),
                                                AreWide, int(F.cols()), false, {}, withoutArea, progress, 0.0);
    if (!pieces || pieces->empty()) return nullptr;
    auto mesh = std::make_unique<GPolyhedron>();
    mesh->AddCompound(*pieces, AsTheyAre, nullptr);
    return mesh;
}

std::unique_ptr<GPolyhedron> SoundMeshOfNetwork(const NetworkGraph& network, const GPolyhedron& input, double scale,
                                                const Dissolve& dissolve, Thermometer* progress) {
    ProgressStages stages(progress, {2.0, 0.2, 0.8});
    const auto unfolded = [&](const NetworkGraph& from) {
        Mesh mesh = LinkedMeshOf(from);
        Unfolding(mesh.Convert(), scale).Run();
        ThrowIfStopped(progress);
        return mesh;
    };
    Mesh mesh = unfolded(network);
    mesh.SelectAllTriangles();
    const std::vector<bool> harmed = FindHarmed(input, network.IsLost, mesh.Convert(), scale, stages.Next());
    Thermometer* const thinning = stages.Next();
    if (std::ranges::count(harmed, true) > 0) {
        mesh = unfolded(dissolve(harmed));
        ThinOut(mesh, scale, thinning);
    }
    if (mesh.IsEmpty()) return nullptr;
    EvenOut(mesh, scale, stages.Next());
    mesh.SelectAllTriangles();
    mesh.SelectAllVertices();
    return std::make_unique<GPolyhedron>(std::move(mesh.Convert()));
}

}  // namespace kyl::Algo::FieldRemesher
