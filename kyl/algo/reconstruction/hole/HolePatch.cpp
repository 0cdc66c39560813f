// What both fillers do to the mesh: add the triangle of an ear, test it against the triangles near the hole, and in the
// end refine and curve the patch. A simulation goes through the same steps, but makes no triangles.
#include "kyl/algo/reconstruction/hole/HolePatch_internal.h"

#include <algorithm>
#include <cmath>
#include <deque>
#include <utility>

#include "kyl/algo/reconstruction/hole/HoleCorners_internal.h"
#include "kyl/algo/selection/IndexSets.h"
#include "kyl/algo/selection/SelectTrianglesWithBox.h"
#include "kyl/data/surface/attribute/CarriedData_internal.h"
#include "kyl/data/surface/edit/LocalEdits_internal.h"
#include "kyl/data/surface/GPolyhedron2.h"
#include "kyl/data/surface/repair/ClearSurface_internal.h"
#include "kyl/data/surface/repair/FoldedPairs_internal.h"
#include "kyl/math/AccuracyWithin.h"
#include "kyl/math/PlaceHash_internal.h"
#include "kyl/partition/triangle/TriangleSearchOctree.h"
#include "kyl/partition/triangle/TriangleTree_internal.h"
#include "kyl/platform/Progress.h"

namespace kyl::Algo::Reconstruction::Details {

using namespace Data::Primitive;
namespace GPolyhedron2 = Data::Surface::GPolyhedron2;
using Data::Surface::Details::LieOnEachOther;
using ExitCode = FillHole::ExitCode;

namespace {

// Long ears cross many cells of the mesh's octree. Where they are a good part of the mesh, it is cheaper to build it
// anew than to keep it in step.
constexpr std::size_t KeptInStepFrom = 16;  // triangles of the mesh for each edge of the hole
// Without an octree, to look at all triangles is cheaper than to build one, unless it serves many small holes.
constexpr std::size_t SearchedFrom = 200;

// Without the margin, the box of a level hole would have no thickness and select nothing. The count is that of the
// triangles to be compared with them.
std::vector<Triangle*> GetTrianglesAround(Mesh& mesh, const GBBox& box, std::size_t count) {
    using Selection::SelectTrianglesWithBox;
    const double margin =
        TriangleCreation2D::LiftOfNewVertex * box.GetDiagonalLength() + Math::Utility::s_AbsoluteAccuracy;
    const GBBox wider(box.GetLowerPt() - GVector3(margin, margin, margin),
                      box.GetUpperPt() + GVector3(margin, margin, margin));
    if (mesh.GetTriangleCount() < SearchedFrom * count && !mesh.HasSpaceTree(Mesh::SpaceTreeWaitMode::Wait)) {
        std::vector<Triangle*> around;
        std::ranges::copy_if(mesh.Convert().Triangles, std::back_inserter(around), [&](const Triangle* t) {
            if (!Partition::Octree3D::TriangleTree::IsUsable(t)) return false;
            GBBox own;
            for (const MeshVertex* const v : t->Vertex) own.Update(v->Position);
            return own.Intersects(wider, false);
        });
        return around;
    }
    mesh.CreateSpaceTree(Mesh::SpaceTreeWaitMode::Wait);
    const auto inBox = SelectTrianglesWithBox::Compute({mesh, wider, SelectTrianglesWithBox::Type::Inside});
    return Selection::IndicesToTriangles(mesh, inBox.Output.SelectedTriangles);
}

// By the extent of its octree, if it has one: that is there at once.
double AccuracyFor(Mesh& mesh) {
    using Math::Utility::AccuracyWithin;
    const TriangleSearchOctree* const octree = Data::Surface::MeshExt(mesh).GetSpaceTree(Mesh::SpaceTreeWaitMode::Wait);
    if (octree) return AccuracyWithin(octree->GetSize(), octree->GetCenter());
    GPointDouble low, high;
    mesh.Convert().GetBoundingBox(low, high);
    return AccuracyWithin(mesh.Convert().GetMaxDimension(), low);
}

using Math::Algebra::PlaceHash;
std::uint64_t HashPlacesOf(const Triangle& t) {
    return PlaceHash(t.Corner(0)) + PlaceHash(t.Corner(1)) + PlaceHash(t.Corner(2));
}
std::uint64_t HashEdgeOf(const Triangle& t, int k) {
    return PlaceHash(t.Corner(k)) + PlaceHash(t.Corner(NextCorner(k)));
}

// With what is beyond its sides on the border.
LooseTriangle EarOf(const KylContTriExtCell& cell) {
    const KylContTriExtCell &corner = *cell.Next, &last = *corner.Next;
    return {cell.BorderVertex,
            corner.BorderVertex,
            last.BorderVertex,
            {cell.BorderTriangle, corner.BorderTriangle, last.Next == &cell ? last.BorderTriangle : nullptr}};
}

// Whether two neighbours face away from each other, as those do that lie on one another.
bool HasSharpFold(const GPolyhedron& patch) {
    std::vector<GVector3> normals;
    for (const Triangle* const t : patch.Triangles) normals.push_back(t->GetNormal(0));
    return std::ranges::any_of(patch.Triangles, [&](const Triangle* t) {
        return std::ranges::any_of(t->Neighbor, [&](const Triangle* n) {
            return n && !(Dot(normals[t->TableIndex], normals[n->TableIndex]) > 0.0);
        });
    });
}

}  // namespace

std::optional<ExitCode> SettleWithoutTriangles(Mesh& mesh, const MeshHole& hole,
                                               const std::optional<double>& maxTriLength) {
    if (maxTriLength && !(*maxTriLength > 0.0)) return ExitCode::InvalidMaxTriLength;
    if (hole.Size() < 2) return ExitCode::InvalidHole;
    if (hole.Size() > 2) return {};
    const KylContTriExtList& border = *hole.GetContour();
    Triangle *const a = border.First->BorderTriangle, *const b = border.Last->BorderTriangle;
    const int edge = a ? a->FindVertexIndex(border.First->BorderVertex) : -1;
    if (edge < 0 || !b || a == b || a->SetNeighbor(edge, b, true, Triangle::MarkTransfer::None) != 0)
        return ExitCode::InvalidHole;
    mesh.Convert().ResetNumberOfPieces();
    return ExitCode::Success;
}

std::vector<BorderNormal> GetBorderNormals(const KylContTriExtList& border) {
    std::vector<BorderNormal> normals;
    for (const KylContTriExtCell* cell = border.First; normals.size() < border.Count; cell = cell->Next) {
        MeshVertex* const v = cell->BorderVertex;
        normals.push_back({v, v->GetCompressedNormal(), v->GetCompressedNormalType()});
    }
    return normals;
}

void SetBorderNormals(const std::vector<BorderNormal>& normals) {
    for (const auto& [v, normal, type] : normals)
        if (type >= 0) v->SetCompressedNormal(normal, unsigned(type));
}

std::vector<Triangle*> GetTrianglesInHoleBox(Mesh& mesh, const KylContTriExtList& border) {
    GBBox box;
    const KylContTriExtCell* cell = border.First;
    for (std::uint32_t i = 0; i < border.Count; ++i, cell = cell->Next) box.Update(cell->BorderVertex->Position);
    return GetTrianglesAround(mesh, box, border.Count);
}

HolePatch::HolePatch(Mesh& mesh, KylContTriExtList& border, TriangleSearch* search, const Options& options,
                     NearTriangles::Covering covering)
    : m_Mesh(mesh),
      m_Border(border),
      m_Search(search),
      m_Options(options),
      m_VerticesBefore(mesh.GetVertexCount()),
      m_TrianglesBefore(mesh.GetTriangleCount()) {
    if (options.IsSimulation) return;
    if (!search && mesh.GetTriangleCount() < KeptInStepFrom * border.Count)
        m_WithoutOctree.emplace(mesh.Convert()).SkipCheck();  // a patch that is given up ends anywhere
    if (options.Tension != 0.0) m_Normals = GetBorderNormals(border);
    if (options.StopIfIntersection) {
        const std::vector<Triangle*> around = GetTrianglesInHoleBox(mesh, border);
        m_Near.emplace(around, covering, AccuracyFor(mesh));
        const KylContTriExtCell* at = border.First;
        const std::size_t first = m_Near->Reserve(border.Count);
        for (std::size_t i = 0; i < border.Count; ++i, at = at->Next)
            m_BorderVertices[at->BorderVertex].Place = first + i;
        for (const Triangle* const t : around) NoteEdges(*t);
    }
    const KylContTriExtCell* cell = border.First;
    m_BorderVerticesDo = mesh.Convert().GetType() != GPolyhedron::NoValue;
    for (std::uint32_t i = 0; i < border.Count; ++i, cell = cell->Next) {
        m_BorderVerticesDo |= !cell->BorderVertex->ExtraData.IsEmpty();
        m_BorderTrianglesDo |= cell->BorderTriangle && Data::Surface::CarriesAnything(*cell->BorderTriangle);
    }
}

HolePatch::~HolePatch() {
    if (!m_SimulatedVertices.empty()) m_Border.Delete();
}

bool HolePatch::HasRoomFor(Triangle& t) const {
    std::ranges::replace_if(
        t.Neighbor, [&](const Triangle* n) { return n && n->TableIndex < m_TrianglesBefore; }, nullptr);
    return !m_Near || m_Near->Admits(t);
}

// As each ear is on the outline of a flat sheet. What else lies in its plane may be covered: where two parts touch,
// each may have a hole in that place.
bool HolePatch::IsFoldedOntoBorder(const Triangle& ear) const {
    if (!m_Near || m_Near->GetCovering() == NearTriangles::Covering::Allowed) return false;
    const GVector3 alongBorder = ear.GetNormal(0), normal = m_Options.IsHoleClockwise ? -alongBorder : alongBorder;
    return std::ranges::any_of(
        ear.Neighbor, [&](const Triangle* beyond) { return beyond && LieOnEachOther(normal, beyond->GetNormal(0)); });
}

void HolePatch::Keep(Triangle* t, const MeshVertex* corner) {
    if (!t) return;
    m_Triangles.push_back(t);
    if (!m_Near) return;
    const auto known = m_BorderVertices.find(corner);
    known != m_BorderVertices.end() ? m_Near->Add(t, known->second.Place) : m_Near->Add(t);
    NoteEdges(*t);
}

void HolePatch::NoteEdges(const Triangle& t) {
    for (const MeshVertex* const v : t.Vertex) {
        const auto known = m_BorderVertices.find(v);
        if (known == m_BorderVertices.end()) continue;
        for (const MeshVertex* const w : t.Vertex)
            if (w != v && m_BorderVertices.contains(w)) known->second.Linked.push_back(w);
    }
}

// Thousands of ears may meet in one vertex. So of the two ends, that with fewer edges is asked.
bool HolePatch::IsLinked(const KylContTriExtCell& cell) const {
    const KylContTriExtCell& last = *cell.Next->Next;
    const auto first = m_BorderVertices.find(cell.BorderVertex), second = m_BorderVertices.find(last.BorderVertex);
    if (last.Next == &cell || first == m_BorderVertices.end() || second == m_BorderVertices.end())
        return IsHoleVertexAlreadyLinked(cell);
    const auto &a = first->second.Linked, &b = second->second.Linked;
    return a.size() < b.size() ? std::ranges::find(a, last.BorderVertex) != a.end()
                               : std::ranges::find(b, cell.BorderVertex) != b.end();
}

TriangleCreation2D::InOut HolePatch::At(KylContTriExtCell& cell) {
    return {.Mesh = &m_Mesh, .Cell = &cell, .TriangleSearch = m_Search, .NewVertices = &m_SimulatedVertices};
}

bool HolePatch::AddSingleTriangle(KylContTriExtCell& cell, bool isLast) {
    LooseTriangle ear = EarOf(cell);
    if (IsFoldedOntoBorder(ear) || !HasRoomFor(ear)) return false;
    m_Options.IsLastTriangle = isLast;
    TriangleCreation2D::InOut inOut = At(cell);
    TriangleCreation2D::AddSingleTriangle(m_Options, inOut);
    Keep(cell.BorderTriangle, cell.Next->BorderVertex);
    return true;
}

bool HolePatch::AddDoubleTriangles(KylContTriExtCell& cell) {
    KylContTriExtCell& corner = *cell.Next;
    if (IsFoldedOntoBorder(EarOf(cell))) return false;
    MeshVertex made(TriangleCreation2D::GetNewCorner(cell, m_Options.IsHoleClockwise));
    LooseTriangle first(cell.BorderVertex, corner.BorderVertex, &made, {cell.BorderTriangle}),
        second(corner.BorderVertex, corner.Next->BorderVertex, &made, {corner.BorderTriangle});
    if (!HasRoomFor(first) || !HasRoomFor(second)) return false;
    const MeshVertex* const before = corner.BorderVertex;
    TriangleCreation2D::InOut inOut = At(cell);
    TriangleCreation2D::AddDoubleTriangles(m_Options, inOut);
    Keep(cell.BorderTriangle, before);
    Keep(corner.BorderTriangle, before);
    return true;
}

bool HolePatch::Faces(const GVector3& front) const {
    double fronts = 0.0, backs = 0.0;
    for (const Triangle* const t : m_Triangles) {
        const double seen = Dot(t->GetNormal(0), front);
        (seen < 0.0 ? backs : fronts) += std::abs(seen);
    }
    return backs < 0.001 * fronts;  // by projected area: slivers along a noisy border may lean backwards
}

PatchCheck::PatchCheck(Mesh& mesh, const std::vector<Triangle*>& replaced, NearTriangles::Covering covering)
    : m_Mesh(mesh), m_Accuracy(AccuracyFor(mesh)), m_Replaced(replaced.begin(), replaced.end()), m_Covering(covering) {
    if (covering != NearTriangles::Covering::RefusedBesideHole) return;
    for (const Triangle* const t : replaced)
        for (const int k : {0, 1, 2})
            if (t->Neighbor[k] && !m_Replaced.contains(t->Neighbor[k]))
                m_Beyond.emplace(HashEdgeOf(*t, k), t->Neighbor[k]);
}

const NearTriangles& PatchCheck::GetSurroundingsOf(const GPolyhedron& patch) {
    GBBox box;
    for (const MeshVertex* const v : patch.Vertices) box.Update(v->Position);
    if (m_Around && m_Box.Contains(box)) return *m_Around;
    m_Box = box;
    std::vector<Triangle*> around = GetTrianglesAround(m_Mesh, box, patch.Triangles.size());
    std::erase_if(around, [&](const Triangle* t) { return m_Replaced.contains(t); });
    m_Corners.clear();
    for (const Triangle* const t : around)
        for (MeshVertex* const v : t->Vertex) m_Corners.emplace(Math::Algebra::PlaceHash(v->Position), v);
    return m_Around.emplace(around, m_Covering, m_Accuracy);
}

MeshVertex* PatchCheck::VertexAt(MeshVertex* v) const {
    const auto found = m_Corners.find(Math::Algebra::PlaceHash(v->Position));
    const auto isThere = [v](const GPointDouble& p) {
        return p.x == v->Position.x && p.y == v->Position.y && p.z == v->Position.z;
    };
    return found != m_Corners.end() && isThere(found->second->Position) ? found->second : v;
}

// Onto the one beside it, in the patch or beyond its border.
bool PatchCheck::IsFolded(const Triangle& t) const {
    if (m_Covering != NearTriangles::Covering::RefusedBesideHole) return false;
    for (const int k : {0, 1, 2}) {
        const Triangle* beside = t.Neighbor[k];
        if (const auto beyond = m_Beyond.find(HashEdgeOf(t, k)); !beside && beyond != m_Beyond.end())
            beside = beyond->second;
        if (beside && LieOnEachOther(t.GetNormal(0), beside->GetNormal(0))) return true;
    }
    return false;
}

std::vector<std::uint32_t> PatchCheck::FindMisfits(const GPolyhedron& patch, std::size_t enough) {
    const NearTriangles& around = GetSurroundingsOf(patch);
    std::vector<MeshVertex*> vertices;
    for (MeshVertex* const v : patch.Vertices) vertices.push_back(VertexAt(v));
    std::deque<LooseTriangle> triangles;
    std::vector<Triangle*> known, others;
    std::vector<std::uint32_t> indices;  // of the others
    for (const Triangle* const t : patch.Triangles) {
        const auto corner = [&](int k) { return vertices[t->Vertex[k]->TableIndex]; };
        Triangle* const own = &triangles.emplace_back(corner(0), corner(1), corner(2));
        if (std::ranges::binary_search(m_Fitting, HashPlacesOf(*t))) {
            known.push_back(own);
        } else {
            others.push_back(own);
            indices.push_back(t->TableIndex);
        }
    }
    // Mostly it doesn't cut itself, which is soon known. Then only the others are left to be looked at, and most
    // triangles of the patch are far from them. But what is folded flat onto its neighbour cuts nothing, and covers it.
    // Where the others are few, testing them against the rest is quicker than a look at the whole patch.
    const bool mayHinderItself = others.size() < known.size() ||
                                 (m_Covering == NearTriangles::Covering::Refused && HasSharpFold(patch)) ||
                                 !Data::Surface::Details::IsSurelyClear(patch, nullptr);
    std::optional<NearTriangles> own;
    std::vector<std::size_t> places;
    if (mayHinderItself) {
        own.emplace(known, m_Covering, m_Accuracy);
        places = own->Reserve(others);
    }
    std::vector<std::uint32_t> misfits;
    for (std::size_t i = 0; i < others.size() && misfits.size() < enough; ++i) {
        const bool fits =
            around.Admits(*others[i]) && (!own || own->Admits(*others[i])) && !IsFolded(*patch.Triangles[indices[i]]);
        if (own) own->Add(others[i], places[i]);
        fits ? m_Fitting.push_back(HashPlacesOf(*others[i])) : misfits.push_back(indices[i]);
    }
    std::ranges::sort(m_Fitting);
    return misfits;
}

GPolyhedron2::PatchTest HolePatch::MakeCheck() {
    if (!m_Near) return nullptr;
    const auto check = std::make_shared<PatchCheck>(m_Mesh, m_Triangles, m_Near->GetCovering());
    return [check](const GPolyhedron& patch, std::size_t enough) { return check->FindMisfits(patch, enough); };
}

bool HolePatch::Refine(double share, Thermometer* progress) {
    Thermometer part(share, progress);
    return GPolyhedron2::StretchPatch(m_Mesh.Convert(), m_Triangles, false, m_Search, nullptr, &part, MakeCheck()) ==
           GPolyhedron2::StretchPatchResult::Done;
}

void HolePatch::Complete(double share, Thermometer* progress) {
    if (m_Options.IsSimulation) return;
    if (m_BorderTrianglesDo || (m_BorderVerticesDo && m_Mesh.GetVertexCount() != m_VerticesBefore))
        Data::Surface::ContinueIntoPatch(m_Mesh.Convert(), m_Triangles);
    if (m_Options.Tension != 0.0) Smooth(share, progress);
}

void HolePatch::Smooth(double share, Thermometer* progress) {
    SetBorderNormals(m_Normals);
    Thermometer part(share, progress);
    GPolyhedron2::ReplaceContinuous(m_Mesh.Convert(), m_Triangles, m_Options.Tension, m_Search, nullptr, &part,
                                    MakeCheck());
}

}  // namespace kyl::Algo::Reconstruction::Details
