// A fold is opened by a new vertex in the middle of the edge between both triangles, around which the mesh is made
// anew. Laplacian smoothing then pulls the fold apart. The new vertices are in the end taken out again. Where all that
// leaves a mesh worse than it was, it stays as it was.
//
// A patch is stretched in a mesh of its own, with copies of its vertices. Afterwards its border is sewn to the
// triangles around it, which are found by the places of the border's edges; there, their vertices count.
#include <algorithm>
#include <array>
#include <cassert>
#include <unordered_map>
#include <utility>
#include <variant>

#include "kyl/algo/polish/smoothing/OldMeshSmoothing_internal.h"
#include "kyl/algo/segmentation/mesh/MeshExplode.h"
#include "kyl/data/primitive/TriangleFanCursor.h"
#include "kyl/data/surface/attribute/CarriedData_internal.h"
#include "kyl/data/surface/attribute/CornerNormals_internal.h"
#include "kyl/data/surface/EdgeCounts_internal.h"
#include "kyl/data/surface/edit/EdgeRemeshing_internal.h"
#include "kyl/data/surface/edit/LocalEdits_internal.h"
#include "kyl/data/surface/GPolyhedron.h"
#include "kyl/data/surface/GPolyhedron2.h"
#include "kyl/data/surface/Mesh.h"
#include "kyl/data/surface/MeshInvariants_internal.h"
#include "kyl/data/surface/MeshOperations_internal.h"
#include "kyl/data/surface/repair/CrossingPairs_internal.h"
#include "kyl/data/surface/repair/HarmJudge_internal.h"
#include "kyl/data/surface/ScratchOf.h"
#include "kyl/math/Matrix3x3.h"
#include "kyl/partition/PointCells_internal.h"
#include "kyl/platform/Progress.h"

namespace kyl::Data::Surface::GPolyhedron2 {

using General::ThermProgress;
using Math::Utility::s_AbsoluteAccuracySquare;
using Primitive::NextCorner;
using Primitive::PreviousCorner;
using Primitive::WalkFan;

namespace {

constexpr int MostPasses = 10;                  // of splitting and smoothing; folds that are left then stay
constexpr double WidestFold = double(-0.996f);  // the cosine between normals that are still averaged: 175 degrees
constexpr double PatchFold = double(-0.34f);    // the cosine between normals from which a patch is folded: 110 degrees

Matrix3x3 FrameAt(const Triangle& t, int edge, int mode) {
    Matrix3x3 frame;
    t.NormaleOnEdge(edge, mode, &frame, nullptr, WidestFold);
    return frame;
}

// ---- Folds ----

// A set of triangles that stays right while others come and go: those with a record are in it.
using TriangleMarks = ScratchOf<Triangle, std::monostate>;

// Puts a vertex into the middle of an edge, and meshes anew on both sides. False when there is no room for it.
bool SplitFold(TrackedMesh& tracked, Triangle& t, int edge) {
    Triangle& n = *t.Neighbor[edge];
    const int back = n.GetEdge(t.Vertex[edge], t.Vertex[NextCorner(edge)]);
    if (back < 0) return false;
    const GPointDouble middle = (t.Corner(edge) + t.Corner(NextCorner(edge))) * 0.5;
    for (const GPointDouble* const taken :
         {&t.Corner(edge), &t.Corner(PreviousCorner(edge)), &n.Corner(PreviousCorner(back))})
        if ((*taken - middle).SquareLength() <= s_AbsoluteAccuracySquare) return false;

    const Matrix3x3 frame = FrameAt(t, edge, 2);
    auto* const v = new MeshVertex(middle);
    tracked.mesh.Vertices.RecordNewElm(v);
    const std::vector<Triangle*> halves =
        InsertOnEdge(tracked, &n, back, *v, &frame, GPolyhedron::UsualDepth - 1, 0.0, 0);
    if (halves.empty()) {
        tracked.mesh.DeleteVertex(v);
        return false;
    }
    for (Triangle* const half : halves) {
        const Matrix3x3 own = FrameAt(*half, 0, 1);
        RemeshBehind(half, 0, &own, {.Depth = GPolyhedron::UsualDepth, .Search = tracked.GetSearch()});
    }
    return true;
}

// Splits each fold between triangles that were there before. Tells whether there was any.
bool SplitFolds(GPolyhedron& mesh, double foldCosine) {
    TrackedMesh tracked(mesh, nullptr);
    TriangleMarks old(mesh);
    for (Triangle* const t : mesh.Triangles)
        if (t) old.Emplace(*t);
    bool isFolded = false;
    for (std::size_t i = 0; i < mesh.Triangles.size(); ++i) {
        Triangle* const t = mesh.Triangles[i];
        if (!old.Find(t)) continue;
        for (int k = 0; k < 3; ++k) {
            Triangle* const n = t->Neighbor[k];
            if (!old.Find(n) || !(Dot(t->GetNormal(1), n->GetNormal(1)) < foldCosine)) continue;
            isFolded = true;
            if (SplitFold(tracked, *t, k)) break;
        }
    }
    return isFolded;
}

// Meshes anew around those of the triangles that are still there when their turn comes.
void RemeshAround(GPolyhedron& mesh, const std::vector<Triangle*>& triangles) {
    TriangleMarks waiting(mesh);
    for (Triangle* const t : triangles) waiting.Emplace(*t);
    for (std::size_t i = 0; i < mesh.Triangles.size();) {
        Triangle* const t = mesh.Triangles[i];
        bool isGone = false;
        if (waiting.Find(t)) {
            waiting.Detach(*t);
            for (int k = 0; k < 3 && !isGone; ++k) {
                if (!t->Neighbor[k]) continue;
                const Matrix3x3 frame = FrameAt(*t, k, 3);
                isGone = RemeshBehind(t, k, &frame, {.Depth = 3, .LeastCosine = 0.3});
            }
        }
        if (!isGone) ++i;  // else another triangle has taken its place
    }
}

// By table index: whether a vertex has several fans of triangles.
std::vector<bool> FindPinched(const GPolyhedron& mesh) {
    std::vector<int> outsideFan(mesh.Vertices.size());
    for (const Triangle* const t : mesh.Triangles)
        for (const MeshVertex* const v : t->Vertex) ++outsideFan[v->TableIndex];
    for (const MeshVertex* const v : mesh.Vertices)
        WalkFan(v->TriUsing, v, [&](const Triangle&, int) { --outsideFan[v->TableIndex]; });
    assert(std::ranges::min(outsideFan) >= 0);  // no fan meets a triangle twice
    return {outsideFan.begin(), outsideFan.end()};
}

// Never onto a pinched vertex: the removal sees only one of its fans, and could repeat an edge of another.
bool RemoveVertex(MeshVertex& v, unsigned option, const std::vector<bool>& isPinched) {
    const auto removeOnto = [&](MeshVertex* target, Triangle& t) {
        return GPolyhedron::RemoveVertex_Private(v, target, t, option, GPolyhedron::VertexRemovalCriterion::SweptVolume,
                                                 nullptr, -2.0) == GPolyhedron::VertexRemovalResult::Removed;
    };
    std::vector<std::pair<MeshVertex*, Triangle*>> ring;
    WalkFan(v.TriUsing, &v, [&](Triangle& t, int corner) { ring.emplace_back(t.Vertex[NextCorner(corner)], &t); });
    if (std::erase_if(ring, [&](const auto& next) { return isPinched[next.first->TableIndex]; }) == 0)
        return removeOnto(nullptr, *v.TriUsing);
    return std::ranges::any_of(ring, [&](const auto& next) { return removeOnto(next.first, *next.second); });
}

// Takes out the vertices from an index on, as far as that goes.
void RemoveVerticesFrom(GPolyhedron& mesh, std::uint32_t first) {
    mesh.UpdateTriUsing(GPolyhedron::DeleteUnused);
    using Option = GPolyhedron::VertexRemovalOption;
    for (const unsigned option : {Option::AvoidFlatTriangles, Option::ReverseNormalsIfNeeded}) {
        const std::vector<bool> isPinched = FindPinched(mesh);
        int count = 0;
        for (std::uint32_t i = mesh.Vertices.size(); i-- > first;) {
            MeshVertex* const v = mesh.Vertices.GetElm(i);
            if (v && v->TriUsing) count += RemoveVertex(*v, option, isPinched);
        }
        mesh.UpdateTriUsing(GPolyhedron::DeleteUnused);
        if (count == 0) return;
    }
}

int CountFolds(const GPolyhedron& mesh, double foldCosine) {
    int count = 0;
    for (const Triangle* const t : mesh.Triangles)
        for (const Triangle* const n : t->Neighbor) count += n && Dot(t->GetNormal(1), n->GetNormal(1)) < foldCosine;
    return count / 2;
}

// Unselects the selected vertices that lie some rings away from those from an index on, and gives them.
std::vector<MeshVertex*> UnselectFarFrom(GPolyhedron& mesh, std::uint32_t first) {
    constexpr int Rings = 3;  // a fold pulled apart needs room around it, or it ends as a bump
    std::vector<char> isNear(mesh.Vertices.size());
    for (std::size_t i = first; i < isNear.size(); ++i) isNear[i] = true;
    for (int ring = 0; ring < Rings; ++ring) {
        const std::vector<char> former = isNear;
        for (const Triangle* const t : mesh.Triangles)
            if (std::ranges::any_of(t->Vertex, [&](const MeshVertex* v) { return former[v->TableIndex]; }))
                for (const MeshVertex* const v : t->Vertex) isNear[v->TableIndex] = true;
    }
    std::vector<MeshVertex*> far;
    for (MeshVertex* const v : mesh.Vertices) {
        if (isNear[v->TableIndex] || !v->GetAttribSelect()) continue;
        v->SetAttribSelect(0);
        far.push_back(v);
    }
    return far;
}

enum class Region { AroundFolds, Everywhere };

int OpenFolds(GPolyhedron& mesh, bool keepNewVertices, double foldCosine, Region region, Thermometer* progress) {
    const ScopeBase carried = KeepCarriedData(mesh);
    mesh.UpdateTriUsing(GPolyhedron::DeleteUnused);  // later, new vertices would take the places of those that go
    const std::uint32_t vertexCount = mesh.Vertices.size();
    ThermProgress steps(progress, MostPasses);
    for (int pass = 0; pass < MostPasses && SplitFolds(mesh, foldCosine); ++pass) {
        if (CheckManifold(mesh, Surface::ManifoldMethod::Old) == GPolyhedron::ManifoldResult::NotManifold) {
            RepairManifold(mesh, Surface::ManifoldMethod::Old);
            const Mesh whole(&mesh, Conversion::DontTakeOwnership());
            auto pieces = Algo::Segmentation::MeshExplode::Compute({whole});
            if (!pieces.Output.Meshes.empty()) GPolyhedron::Swap(mesh, pieces.Output.Meshes.front().Convert());
        }
        std::vector<MeshVertex*> far;
        if (region == Region::AroundFolds) far = UnselectFarFrom(mesh, vertexCount);
        std::vector<Triangle*> madeBySmoothing;
        {
            const WatchList made(mesh);
            if (Algo::Polish::SmoothOldWay(mesh, 100) != 0) return 1;
            madeBySmoothing = made.Triangles;
        }
        for (MeshVertex* const v : far) v->SetAttribSelect(1);
        RemeshAround(mesh, madeBySmoothing);
        steps.Progress(1, ProgressMode::Increment);
    }
    if (!keepNewVertices) RemoveVerticesFrom(mesh, vertexCount);
    return 0;
}

}  // namespace

int StretchPoly(GPolyhedron& mesh, bool keepNewVertices, double foldCosine, Thermometer* progress) {
    const int folds = CountFolds(mesh, foldCosine);
    if (folds == 0) return 0;
    constexpr double Reach = 4.0;  // mean edges
    StopGauge onlyForStop(progress);
    const auto countCrossings = [&](GPolyhedron& of) {
        return Data::Surface::Details::FindCrossingPairs(of, &onlyForStop).size();
    };
    const Details::HarmJudge judge(mesh, Reach * mesh.AverageEdgeLength(true));
    mesh.OptimStruct(GPolyhedron::Operation::Delete, GPolyhedron::WaitMode::Wait);  // splits don't keep it in step
    GPolyhedron former = mesh;
    if (OpenFolds(mesh, keepNewVertices, foldCosine, Region::AroundFolds, progress) != 0) return 1;
    // Where a mesh touches itself, its repair may tear off a piece, or make an edge twice.
    const EdgeCounts before(former), after(mesh);
    const bool isTorn = after.Free != before.Free || after.Doubled > before.Doubled || judge.FindLostArea(mesh) > 0.0;
    // A band through noise may cross itself millions of times. Only where new crossings come up, all are counted.
    if (isTorn || CountFolds(mesh, foldCosine) > folds ||
        (!judge.FindTwisted(mesh, &onlyForStop).empty() && countCrossings(mesh) > countCrossings(former))) {
        GPolyhedron::Swap(mesh, former);
        return 2;
    }
    return 0;
}

// ---- Patches ----

namespace {

// An edge of the border between a patch and the triangles around it.
struct Seam {
    GPointDouble middle;
    Triangle* outer;
};

// Takes the patch out of the mesh; what is left has free edges around it.
std::vector<Seam> TakeOut(TrackedMesh& tracked, const std::vector<Triangle*>& patch, GPolyhedron& own) {
    for (Triangle* const t : patch) {
        tracked.Remove(t);
        own.InsertInTable(t);
    }
    std::vector<Seam> seams;
    for (Triangle* const t : patch) {
        for (int k = 0; k < 3; ++k) {
            Triangle* const outer = t->Neighbor[k];
            if (!outer || outer->Owner != &tracked.mesh) continue;
            const int back = outer->GetEdge(t->Vertex[k], t->Vertex[NextCorner(k)]);
            t->Neighbor[k] = nullptr;
            std::replace(outer->Neighbor, outer->Neighbor + 3, t, static_cast<Triangle*>(nullptr));
            if (back >= 0) seams.push_back({(t->Corner(k) + t->Corner(NextCorner(k))) * 0.5, outer});
        }
    }
    return seams;
}

std::vector<Triangle*> CollectVertexFan(Triangle& t, const MeshVertex* v) {
    std::vector<Triangle*> fan;
    WalkFan(&t, v, [&fan](Triangle& each, int) { fan.push_back(&each); });
    return fan;
}

void ReplaceVertex(const std::vector<Triangle*>& fan, MeshVertex* v, MeshVertex* by) {
    for (Triangle* const t : fan) {
        std::replace(t->Vertex, t->Vertex + 3, v, by);
        if (v->TriUsing == t) v->TriUsing = nullptr;
    }
    if (!by->TriUsing) by->TriUsing = fan.front();
}

// Gives the patch vertices of its own: one for each fan of triangles. Returns those of the mesh that have lost their
// TriUsing.
std::vector<MeshVertex*> CopyVertices(const GPolyhedron& mesh, GPolyhedron& own) {
    std::vector<MeshVertex*> former;
    for (Triangle* const t : own.Triangles) {
        for (MeshVertex* const v : std::to_array(t->Vertex)) {
            if (!mesh.Vertices.IsPresent(v)) continue;
            auto* const copy = new MeshVertex;
            copy->CopyFrom(*v, MeshVertex::CopyPart::Attributes | MeshVertex::CopyPart::ExtraData);
            own.Vertices.RecordNewElm(copy);
            ReplaceVertex(CollectVertexFan(*t, v), v, copy);
            former.push_back(v);
        }
    }
    std::erase_if(former, [](const MeshVertex* v) { return v->TriUsing != nullptr; });
    return former;
}

// Gives them the first triangle that uses them. It mostly lies around the patch: there may be thousands of these.
void LinkToOuterTriangles(GPolyhedron& mesh, const std::vector<MeshVertex*>& vertices, const std::vector<Seam>& seams) {
    std::unordered_map<MeshVertex*, Triangle*> first;
    for (const Seam& seam : seams) {
        for (int k = 0; k < 3; ++k) {
            MeshVertex* const v = seam.outer->Vertex[k];
            if (v->TriUsing || (seam.outer->Neighbor[k] && seam.outer->Neighbor[PreviousCorner(k)])) continue;
            Triangle*& known = first.emplace(v, seam.outer).first->second;
            for (Triangle* const t : CollectVertexFan(*seam.outer, v))
                if (t->TableIndex < known->TableIndex) known = t;
        }
    }
    for (const auto& [v, t] : first) v->TriUsing = t;
    if (std::ranges::any_of(vertices, [](const MeshVertex* v) { return !v->TriUsing; })) mesh.UpdateTriUsing();
}

class SeamSearch {
public:
    explicit SeamSearch(const std::vector<Seam>& seams)
        : m_Seams(seams), m_Middles(seams.size(), Math::Utility::s_AbsoluteAccuracy) {
        for (std::uint32_t i = 0; i < seams.size(); ++i) m_Middles.Add(i, seams[i].middle);
    }
    // The outer triangle at whose edge a free edge of the patch lies; null when there is none.
    Triangle* OuterAt(const GPointDouble& middle) const {
        std::pair nearest(s_AbsoluteAccuracySquare, ~0u);
        m_Middles.ForEachNear(middle, [&](std::uint32_t i) {
            nearest = std::min(nearest, std::pair((m_Seams[i].middle - middle).SquareLength(), i));
        });
        return nearest.second < m_Seams.size() ? m_Seams[nearest.second].outer : nullptr;
    }

private:
    const std::vector<Seam>& m_Seams;
    Partition::PointCells m_Middles;
};

// Links a free edge of the patch to an outer triangle's, and lets it have that one's vertices.
bool Sew(Triangle& t, int edge, Triangle& outer, int outerEdge) {
    if (outer.Neighbor[outerEdge]) return false;
    const std::pair<int, int> ends[] = {{edge, NextCorner(outerEdge)}, {NextCorner(edge), outerEdge}};
    for (const auto& [corner, outerCorner] : ends) {
        MeshVertex *const v = t.Vertex[corner], *const kept = outer.Vertex[outerCorner];
        if (v == kept) continue;
        const std::vector<Triangle*> fan = CollectVertexFan(t, v);
        // Only vertices of the patch give way, and none may come twice into a triangle.
        if (outer.Owner->Vertices.IsPresent(v) || std::any_of(fan.begin(), fan.end(), [kept](const Triangle* each) {
                return each->FindVertexIndex(kept) >= 0;
            }))
            return false;
        ReplaceVertex(fan, v, kept);
    }
    Link(&t, edge, &outer, outerEdge);
    return true;
}

// Sews one triangle wherever it can be. When it lies on an outer triangle, gives how often it is to be split.
int SewTriangle(Triangle& t, const SeamSearch& seams) {
    const auto isAt = [](const GPointDouble& a, const GPointDouble& b) {
        return (a - b).SquareLength() <= s_AbsoluteAccuracySquare;
    };
    int splits = 0;
    for (const int edge : {2, 0, 1}) {
        if (t.Neighbor[edge]) continue;
        const GPointDouble &from = t.Corner(edge), &to = t.Corner(NextCorner(edge));
        Triangle* const outer = seams.OuterAt((from + to) * 0.5);
        const int back = outer ? outer->FindVertexIndexAt(to) : -1;
        if (back < 0 || !isAt(outer->Corner(NextCorner(back)), from)) continue;
        if (splits == 0 && isAt(t.Corner(PreviousCorner(edge)), outer->Corner(PreviousCorner(back))))
            splits = 1 + int(std::ranges::count(t.Neighbor, nullptr));
        Sew(t, edge, *outer, back);
    }
    return splits;
}

void SplitAtCenter(TrackedMesh& tracked, Triangle* t, int times, std::vector<Triangle*>& parts) {
    for (; times > 0; --times) {
        auto* const centre = new MeshVertex((t->Corner(0) + t->Corner(1) + t->Corner(2)) / 3.0);
        tracked.mesh.Vertices.RecordNewElm(centre);
        const std::vector<Triangle*> three = FanFromCorners(tracked, t, *centre);
        parts.insert(parts.end(), three.begin(), three.end() - 1);
        t = three.back();
    }
    parts.push_back(t);
}

// Puts the patch back, and gives its triangles.
std::vector<Triangle*> PutBack(TrackedMesh& tracked, GPolyhedron& own, const std::vector<Seam>& seams) {
    std::vector<Triangle*> patch(own.Triangles.begin(), own.Triangles.end());
    std::erase(patch, nullptr);
    std::vector<MeshVertex*> vertices(own.Vertices.begin(), own.Vertices.end());
    std::erase(vertices, nullptr);
    own.OptimStruct(GPolyhedron::Operation::Delete, GPolyhedron::WaitMode::Wait);
    own.Triangles.Clear();
    own.Vertices.Clear();

    std::vector<int> splits;
    const SeamSearch search(seams);
    for (Triangle* const t : patch) splits.push_back(SewTriangle(*t, search));
    for (MeshVertex* const v : vertices) v->TriUsing = nullptr;
    for (Triangle* const t : patch)
        for (MeshVertex* const v : t->Vertex)
            if (!v->TriUsing) v->TriUsing = t;
    for (MeshVertex* const v : vertices) {
        if (v->TriUsing)
            tracked.mesh.Vertices.RecordNewElm(v);
        else
            delete v;  // an outer vertex has taken its place
    }
    for (Triangle* const t : patch) {
        t->TableIndex = Primitive::NoTableIndex;
        tracked.Add(t);
    }

    std::vector<Triangle*> parts;
    for (std::size_t i = 0; i < patch.size(); ++i) SplitAtCenter(tracked, patch[i], splits[i], parts);
    PartDoubleEdges(tracked, parts);
    assert(AreIn(tracked.mesh, parts));
    return parts;
}

}  // namespace

int StretchPatch(GPolyhedron& mesh, std::vector<Triangle*>& patch, bool keepNewVertices, TriangleSearch* search, char*,
                 Thermometer* progress, const PatchTest& findMisfits) try {
    TrackedMesh tracked(mesh, search);
    Surface::Details::UpdateCornerNormals(patch);
    GPolyhedron own;
    const std::vector<Seam> seams = TakeOut(tracked, patch, own);
    LinkToOuterTriangles(mesh, CopyVertices(mesh, own), seams);
    assert(IsSoundOrTellsWhy(own) && IsSoundOrTellsWhy(mesh));

    int result = StretchPatchResult::Done;
    try {
        Thermometer part(0.9, progress);
        if (CountFolds(own, PatchFold) > 0) {
            GPolyhedron before = findMisfits ? own : GPolyhedron();
            OpenFolds(own, keepNewVertices, PatchFold, Region::Everywhere, &part);
            if (findMisfits && !findMisfits(own, 1).empty()) GPolyhedron::Swap(own, before);
        }
    } catch (...) {  // the mesh gets its patch back all the same
        HandleException();
        result = StretchPatchResult::Failed;
    }
    patch = PutBack(tracked, own, seams);
    return result;
} catch (...) {
    HandleException();
    return StretchPatchResult::Failed;
}

}  // namespace kyl::Data::Surface::GPolyhedron2
