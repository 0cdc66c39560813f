#include "kyl/algo/meshrepair/RepairNonManifoldMesh.h"

#include <algorithm>
#include <set>
#include <utility>

#include "kyl/algo/meshrepair/NonManifoldBoundaries.h"
#include "kyl/algo/reconstruction/FillContours.h"
#include "kyl/data/surface/GPolyhedron.h"
#include "kyl/data/surface/GPolyhedron2.h"
#include "kyl/data/surface/Mesh.h"
#include "kyl/data/surface/TriangleLinks_internal.h"
#include "kyl/foundation/Algorithm.h"
#include "kyl/foundation/ThrowIfStopped_internal.h"

namespace kyl::Algo::MeshRepair {

using ExitCode = RepairNonManifoldMesh::ExitCode;
using Reconstruction::FillContours;

namespace {

using Triangles = std::vector<const Triangle*>;

// Whether there are any. All triangles around a vertex that isn't manifold are among them.
bool FindFaults(const GPolyhedron& mesh, bool onlyTopological, Triangles& faulty, Thermometer* progress) {
    const bool isAny =
        onlyTopological ? mesh.HasTopologicalError(faulty, progress) != GPolyhedron::ExitCodeTopologicalError::NoError
                        : mesh.IsManifold(faulty, progress) != GPolyhedron::ExitCodeManifold::Manifold;
    ThrowIfStopped(progress);
    return isAny;
}

bool HasCrossings(const GPolyhedron& mesh, Thermometer* progress) {
    std::vector<Triangle*> crossing;
    const bool isAny = GPolyhedron::ListSelfIntersectingTriangles(mesh, crossing, progress);
    ThrowIfStopped(progress);
    return isAny;
}

bool HasSoundLinks(const GPolyhedron& mesh, const Triangle& t) {
    bool isLoose = true;
    for (int k = 0; k < 3; ++k) {
        if (!mesh.Vertices.IsPresent(t.Vertex[k])) return false;
        if (t.Neighbor[k] && (!mesh.Triangles.IsPresent(t.Neighbor[k]) || Data::Surface::EdgeBack(t, k) < 0 ||
                              Data::Surface::RunsLikeNeighbor(t, k)))
            return false;
        isLoose &= !t.Neighbor[k];
    }
    return !isLoose;  // most loose triangles are crumbs
}

// Chooses the faulty triangles that really have to go. Where several fans of sound ones meet in a vertex, the best
// stays: a closed one, or else the largest.
class Sparing {
public:
    Sparing(const GPolyhedron& mesh, const Triangles& faulty)
        : m_Mesh(mesh), m_IsGone(mesh.Triangles.size()), m_Around(mesh.Vertices.size()) {
        for (const Triangle* const t : faulty) {
            m_IsGone[t->TableIndex] = !HasSoundLinks(mesh, *t);
            WaitFor(*t);
        }
        for (const Triangle* const t : mesh.Triangles)
            for (const MeshVertex* const v : t->Vertex)
                if (mesh.Vertices.IsPresent(v) && m_Waiting.contains(v->TableIndex))
                    m_Around[v->TableIndex].push_back(t);
        while (!m_Waiting.empty()) KeepOneFan(*mesh.Vertices[m_Waiting.extract(m_Waiting.begin()).value()]);
        for (const Triangle* const t : mesh.Triangles)
            if (m_IsGone[t->TableIndex]) m_Gone.push_back(t);
    }
    const Triangles& GetGone() const { return m_Gone; }

private:
    struct Fan {
        Triangles triangles;
        std::vector<std::pair<const MeshVertex*, const Triangle*>> ends;  // of an open one
        double area = 0.0;
    };

    void WaitFor(const Triangle& t) {
        for (const MeshVertex* const v : t.Vertex)
            if (m_Mesh.Vertices.IsPresent(v)) m_Waiting.insert(v->TableIndex);
    }
    void TakeOut(const Triangle& t) {
        m_IsGone[t.TableIndex] = true;
        WaitFor(t);
    }

    Fan WalkFan(const Triangle& start, const MeshVertex& v) const {
        Fan fan{{&start}, {}};
        for (std::size_t i = 0; i < fan.triangles.size(); ++i) {
            const Triangle& t = *fan.triangles[i];
            fan.area += t.GetArea();
            const int next = t.FindVertexIndex(&v), previous = Data::Primitive::PreviousCorner(next);
            for (const int k : {next, previous}) {
                const Triangle* const n = t.Neighbor[k];
                if (!n || m_IsGone[n->TableIndex])
                    fan.ends.emplace_back(t.Vertex[k == next ? Data::Primitive::NextCorner(next) : previous], &t);
                else if (std::ranges::find(fan.triangles, n) == fan.triangles.end())
                    fan.triangles.push_back(n);
            }
        }
        return fan;
    }

    void KeepOneFan(const MeshVertex& v) {
        std::vector<Fan> fans;
        for (const Triangle* const t : m_Around[v.TableIndex]) {
            const auto has = [t](const Fan& fan) { return std::ranges::find(fan.triangles, t) != fan.triangles.end(); };
            if (!m_IsGone[t->TableIndex] && std::ranges::none_of(fans, has)) fans.push_back(WalkFan(*t, v));
        }
        if (fans.empty()) return;
        const auto best =
            std::ranges::max_element(fans, {}, [](const Fan& fan) { return std::pair(fan.ends.empty(), fan.area); });
        for (auto fan = fans.begin(); fan != fans.end(); ++fan)
            if (fan != best)
                for (const Triangle* const t : fan->triangles) TakeOut(*t);
        // A fan may come back to the edge where it ends.
        for (const auto& [w, end] : best->ends)
            if (std::ranges::any_of(best->triangles,
                                    [&](const Triangle* t) { return t != end && RunAlike(*t, *end, v, *w); }))
                return TakeOut(*end);
    }
    static bool RunAlike(const Triangle& s, const Triangle& t, const MeshVertex& v, const MeshVertex& w) {
        const int ofS = s.GetEdge(&v, &w), ofT = t.GetEdge(&v, &w);
        return ofS >= 0 && ofT >= 0 && s.Vertex[ofS] == t.Vertex[ofT];
    }

    const GPolyhedron& m_Mesh;
    std::vector<bool> m_IsGone;
    std::vector<Triangles> m_Around;    // of the vertices at faulty triangles
    std::set<std::uint32_t> m_Waiting;  // vertices
    Triangles m_Gone;
};

// A link that doesn't lead back would outlive the triangle that it leads to.
void CutOneSidedLinks(Triangle& t) {
    for (int k = 0; k < 3; ++k)
        if (Data::Surface::EdgeBack(t, k) < 0) t.Neighbor[k] = nullptr;
}

Result<RepairNonManifoldMesh::Output, ExitCode> Run(const RepairNonManifoldMesh::Input& iParam,
                                                    RepairNonManifoldMesh::InOut& ioParam) {
    DebugTool::Dump().Mesh("RepairNonManifoldMesh_Mesh", *ioParam.Mesh);
    GPolyhedron& mesh = ioParam.Mesh->Convert();
    ProgressStages stages(iParam.TheThermometer, {1, 1});
    Thermometer* const progress = stages.Next();
    // A triangle that is only turned over needn't go.
    const bool isAnyTurned = Data::Surface::HasLinkRunningOneWay(mesh);
    if (isAnyTurned) Data::Surface::GPolyhedron2::CheckInvertPolyTri(mesh);
    const bool isOnlyTopological = iParam.RepairOnlyTopologicalError || !HasCrossings(mesh, progress);
    Triangles faulty;
    if (!FindFaults(mesh, isOnlyTopological, faulty, progress))
        return {{}, isAnyTurned ? ExitCode::Success : ExitCode::NothingToRepair};
    // Around triangles that cross each other, a wide hole is the better one to fill.
    if (isOnlyTopological) faulty = Sparing(mesh, faulty).GetGone();

    const std::vector<Data::Line::Multiline> boundaries = Details::ExtractNonManifoldBoundaries(faulty, mesh);
    const std::uint32_t before = mesh.Vertices.size();
    for (const Triangle* const t : faulty) CutOneSidedLinks(*mesh.Triangles[t->TableIndex]);
    for (const Triangle* const t : faulty) mesh.RemoveTriAndDel(mesh.Triangles[t->TableIndex]);
    mesh.UpdateTriUsing(GPolyhedron::DeleteUnused | GPolyhedron::CountTriangles);
    const std::uint32_t removed = before - mesh.Vertices.size();
    if (boundaries.empty()) return {{{}, removed}, ExitCode::NotAllFilled};

    Thermometer* const filling = stages.Next();
    FillContours::InOut inOut{ioParam.Mesh};
    FillContours::Input input{boundaries};
    input.ReturnUnfilledContours = true;
    input.StopIfIntersection = true;
    input.Tension = 0.5;
    input.ForceFilling = true;
    input.ProgressBar = filling;
    const auto filled = FillContours::Compute(input, inOut);
    ThrowIfStopped(filling);
    if (filled.ExitCode == FillContours::ExitCode::UnexpectedError) return {{}, ExitCode::UnexpectedError};
    const std::uint32_t added = mesh.Vertices.size() - (before - removed);
    return {{filled.Output.UnfilledContours, removed + added},
            filled.Output.UnfilledContours.empty() ? ExitCode::Success : ExitCode::NotAllFilled};
}

}  // namespace

Result<RepairNonManifoldMesh::Output, ExitCode> RepairNonManifoldMesh::Compute(const Input& iParam, InOut& ioParam) {
    KYL_TRACE(ioParam.Mesh, iParam.RepairOnlyTopologicalError, iParam.TheThermometer);
    return RunAlgorithm(ExitCode::UnexpectedError, Run, iParam, ioParam);
}

}  // namespace kyl::Algo::MeshRepair
