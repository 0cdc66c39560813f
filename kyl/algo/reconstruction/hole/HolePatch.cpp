// What both fillers do to the mesh: add the triangle of an ear, test it against the triangles near the hole, and in the
// end refine and curve the patch. A simulation goes through the same steps, but makes no triangles.
#include "kyl/algo/reconstruction/hole/HolePatch_internal.h"

#include <algorithm>
#include <unordered_set>

#include "kyl/algo/reconstruction/hole/HoleCorners_internal.h"
#include "kyl/algo/selection/IndexSets.h"
#include "kyl/algo/selection/SelectTrianglesWithBox.h"
#include "kyl/data/primitive/TriangleUtils.h"
#include "kyl/data/surface/GPolyhedron2.h"
#include "kyl/partition/triangle/TriangleSearchOctree.h"
#include "kyl/platform/Progress.h"

namespace kyl::Algo::Reconstruction::Details {

using namespace Data::Primitive;
namespace GPolyhedron2 = Data::Surface::GPolyhedron2;
using ExitCode = FillHole::ExitCode;

namespace {

constexpr double LiftOfNewVertex = 0.05;  // over its ear, in lengths of the side that it splits

// Without the margin, the box of a level hole would have no thickness and select nothing.
std::vector<Triangle*> GetTrianglesAround(Mesh& mesh, const GBBox& box) {
    using Selection::SelectTrianglesWithBox;
    mesh.CreateSpaceTree(Mesh::SpaceTreeWaitMode::Wait);
    const double margin = LiftOfNewVertex * box.GetDiagonalLength() + Math::Utility::s_AbsoluteAccuracy;
    const GBBox wider(box.GetLowerPt() - GVector3(margin, margin, margin),
                      box.GetUpperPt() + GVector3(margin, margin, margin));
    const auto inBox = SelectTrianglesWithBox::Compute({mesh, wider, SelectTrianglesWithBox::Type::Inside});
    return Selection::IndicesToTriangles(mesh, inBox.Output.SelectedTriangles);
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

std::vector<Triangle*> GetTrianglesInHoleBox(Mesh& mesh, const KylContTriExtList& border) {
    GBBox box;
    const KylContTriExtCell* cell = border.First;
    for (std::uint32_t i = 0; i < border.Count; ++i, cell = cell->Next) box.Update(cell->BorderVertex->Position);
    return GetTrianglesAround(mesh, box);
}

HolePatch::HolePatch(Mesh& mesh, KylContTriExtList& border, TriangleSearch* search, const Options& options)
    : m_Mesh(mesh), m_Border(border), m_Search(search), m_Options(options) {
    if (options.IsSimulation) return;
    if (options.Tension != 0.0) m_Normals = GetBorderNormals(border);
    if (options.StopIfIntersection) m_Near.emplace(GetTrianglesInHoleBox(mesh, border));
}

HolePatch::~HolePatch() {
    if (!m_SimulatedVertices.empty()) m_Border.Delete();
}

bool HolePatch::IsAdmitted(MeshVertex* a, MeshVertex* b, MeshVertex* c) const {
    return !m_Near || m_Near->Admits(LooseTriangle(a, b, c));
}

Triangle* HolePatch::AddTriangle(MeshVertex* a, MeshVertex* b, MeshVertex* c, Triangle* ab, Triangle* bc,
                                 Triangle* ca) {
    if (m_Options.IsSimulation) return nullptr;
    if (m_Options.IsHoleClockwise) {
        std::swap(b, c);
        std::swap(ab, ca);
    }
    auto made = std::make_unique<Triangle>(a, b, c);
    TriangleUtils::SetNeighbors(*made, ab, bc, ca);
    if (m_Options.SetInternalAttribute) made->Flags |= Triangle::InternalFlag;
    Triangle* const t = m_Mesh.AddTriangle(made.release());
    m_Triangles.push_back(t);
    if (m_Near) m_Near->Add(t);
    // The mesh has told its own octree.
    if (m_Search && m_Search != m_Mesh.GetSpaceTree(Mesh::SpaceTreeWaitMode::Wait)) m_Search->InsertTriangle(t);
    return t;
}

bool HolePatch::AddSingleTriangle(KylContTriExtCell& cell, bool isLast) {
    const KylContTriExtCell &corner = *cell.Next, &after = *corner.Next;
    if (!IsAdmitted(cell.BorderVertex, corner.BorderVertex, after.BorderVertex)) return false;
    cell.BorderTriangle = AddTriangle(cell.BorderVertex, corner.BorderVertex, after.BorderVertex, cell.BorderTriangle,
                                      corner.BorderTriangle, isLast ? after.BorderTriangle : nullptr);
    return true;
}

bool HolePatch::AddDoubleTriangles(KylContTriExtCell& cell) {
    KylContTriExtCell& corner = *cell.Next;
    MeshVertex *const a = cell.BorderVertex, *const b = corner.BorderVertex, *const c = corner.Next->BorderVertex;
    // Away from the edge that exists: a little to the front of the ear, and a fifth of the way to its corner.
    const GVector3 side = c->Position - a->Position, toCorner = b->Position - a->Position;
    const GVector3 front = (m_Options.IsHoleClockwise ? Cross(side, toCorner) : Cross(toCorner, side)).Normalized();
    const GVector3 lifted = 0.5 * side + LiftOfNewVertex * side.Length() * front;
    auto made = std::make_unique<MeshVertex>(a->Position + (0.8 * lifted + 0.2 * toCorner));
    MeshVertex* const v = made.get();
    if (!IsAdmitted(a, b, v) || !IsAdmitted(v, b, c)) return false;

    if (m_Options.IsSimulation) {
        m_SimulatedVertices.push_back(std::move(made));
    } else {
        m_Mesh.AddVertex(made.release());
    }
    cell.BorderTriangle = AddTriangle(a, b, v, cell.BorderTriangle, nullptr, nullptr);
    corner.BorderTriangle = AddTriangle(v, b, c, cell.BorderTriangle, corner.BorderTriangle, nullptr);
    corner.BorderVertex = v;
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

bool FitsIntoMesh(const GPolyhedron& patch, Mesh& mesh, const std::vector<Triangle*>& replaced) {
    GBBox box;
    for (const MeshVertex* const v : patch.Vertices) box.Update(v->Position);
    std::vector<Triangle*> around = GetTrianglesAround(mesh, box);
    const std::unordered_set<const Triangle*> isReplaced(replaced.begin(), replaced.end());
    std::erase_if(around, [&](const Triangle* t) { return isReplaced.contains(t); });
    NearTriangles near(around);
    return std::ranges::all_of(patch.Triangles, [&](Triangle* t) {
        const bool isAdmitted = near.Admits(*t);
        near.Add(t);
        return isAdmitted;
    });
}

bool HolePatch::Refine(double share, Thermometer* progress) {
    Thermometer part(share, progress);
    return GPolyhedron2::StretchPatch(m_Mesh.Convert(), m_Triangles, false, m_Search, nullptr, &part,
                                      [this](const GPolyhedron& patch) { return IsAdmitted(patch); }) ==
           GPolyhedron2::StretchPatchResult::Done;
}

void HolePatch::Smooth(double share, Thermometer* progress) {
    if (m_Options.Tension == 0.0 || m_Options.IsSimulation) return;
    for (const BorderNormal& saved : m_Normals)
        if (saved.Type >= 0) saved.Vertex->SetCompressedNormal(saved.Normal, unsigned(saved.Type));
    Thermometer part(share, progress);
    GPolyhedron2::ReplaceContinuous(m_Mesh.Convert(), m_Triangles, m_Options.Tension, m_Search, nullptr, &part,
                                    [this](const GPolyhedron& patch) { return IsAdmitted(patch); });
}

}  // namespace kyl::Algo::Reconstruction::Details
