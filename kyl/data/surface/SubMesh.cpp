#include "kyl/data/surface/SubMesh.h"

#include <algorithm>
#include <optional>

#include "kyl/data/primitive/GBBox.h"
#include "kyl/data/primitive/TriangleParts_internal.h"
#include "kyl/data/surface/GetSubMesh.h"
#include "kyl/data/surface/GPolyhedron.h"
#include "kyl/data/surface/repair/PartedTriangles_internal.h"
#include "kyl/foundation/TBBHelper.h"
#include "kyl/math/geometry/TriangleIntersection.h"

namespace kyl::Data::Surface {

using Multithread::TBBHelper::BreakableParallelForRange;
using Multithread::TBBHelper::MakeBlockedRange;

namespace {

bool IsCorner(const GPointDouble& p, const Triangle& t) {
    return std::any_of(t.Vertex, t.Vertex + 3, [&p](const auto* v) { return v->Position == p; });
}

// The ends of a cut are snapped to the corners of either triangle, within the accuracy.
bool IsAtCorner(const GPointDouble& p, const Triangle& t, double accuracy) {
    return std::any_of(t.Vertex, t.Vertex + 3, [&](const auto* v) { return p.IsEqual(v->Position, accuracy); });
}

// Whether two sheets run through each other in an edge of both: what is beside each triangle there tells.
bool PassInEdge(const Triangle& a, const Triangle& b, const GPointDouble (&ends)[2]) {
    constexpr double Touching = 1e-3;  // in radians, as for folds
    const GVector3 along = (ends[1] - ends[0]).Normalized();
    const auto wayTo = [&](const GPointDouble& p) { return Cross(along, p - ends[0]); };  // turned by a right angle
    const auto apexOf = [&](const Triangle& t) {
        return std::ranges::max({0, 1, 2}, {}, [&](int k) { return wayTo(t.Corner(k)).SquareLength(); });
    };
    const auto besideOf = [&](const Triangle& t) { return t.Neighbor[Primitive::NextCorner(apexOf(t))]; };
    const Triangle *const besideA = besideOf(a), *const besideB = besideOf(b);
    if (!besideA || !besideB) return false;
    const auto across = [&](const Triangle& t) { return wayTo(t.Corner(apexOf(t))).Normalized(); };
    const GVector3 start = across(b), chord = across(*besideB) - start;
    const auto side = [&](const Triangle& t) { return Dot(along, Cross(chord, across(t) - start)); };
    const auto [low, high] = std::minmax({side(a), side(*besideA)});
    return low < -Touching && high > Touching;
}

bool RepeatsOrCrosses(const Triangle& candidate, const Triangle& t, double accuracy) {
    if (IsCorner(t.Corner(0), candidate) && IsCorner(t.Corner(1), candidate) && IsCorner(t.Corner(2), candidate))
        return true;
    // Most of those that are near lie beside it, as the thousands do that meet it in one vertex.
    if (Details::AreParted(candidate, t, 10.0 * accuracy)) return false;
    GPointDouble ends[2];
    switch (Math::Intersection::IntTriTri(CornersOf(t), CornersOf(candidate), ends, accuracy)) {
        case 1:
            return !IsCorner(ends[0], t);
        case 2:  // an edge of t that lies within the candidate may have the next triangle on the other side
            return PassInEdge(candidate, t, ends) || !std::ranges::all_of(ends, [&](const GPointDouble& p) {
                       return IsCorner(p, t) && IsAtCorner(p, candidate, accuracy);
                   });
        default:
            return false;
    }
}

}  // namespace

SubMesh::SubMesh(GPolyhedron& mesh)
    : m_Triangles(mesh.Triangles.begin(), mesh.Triangles.end()),
      m_Vertices(mesh.Vertices.begin(), mesh.Vertices.end()) {}

SubMesh::SubMesh(const std::vector<Triangle*>& triangles) {
    for (Triangle* const t : triangles) AddTriangle(t, false);
}

void SubMesh::AddTriangle(Triangle* t, bool once) {
    if (once && std::find(m_Triangles.begin(), m_Triangles.end(), t) != m_Triangles.end()) return;
    m_Triangles.push_back(t);
    if (m_Listed.empty()) m_Listed.insert(m_Vertices.begin(), m_Vertices.end());  // of a whole mesh, only now needed
    for (MeshVertex* const v : t->Vertex)
        if (m_Listed.insert(v).second) m_Vertices.push_back(v);
}

GBBox SubMesh::ComputeBoundingBox() const {
    GBBox box;
    for (const MeshVertex* const v : m_Vertices) box.Update(v->Position);
    return box;
}

Mesh SubMesh::ToMesh() const {
    GPolyhedron* const owner = m_Triangles.empty() ? nullptr : m_Triangles.front()->Owner;
    std::vector<unsigned> indices;
    indices.reserve(m_Triangles.size());
    for (const Triangle* const t : m_Triangles) {
        if (!owner || t->Owner != owner) return {};
        indices.push_back(t->TableIndex);
    }
    if (!owner) return {};
    return Algo::MeshToolbox::GetSubMesh::Compute(
               {Mesh(owner, Conversion::DontTakeOwnership()), indices, /*KeepTextures=*/false})
        .Output.ExtractedMesh;
}

bool CheckTriangleInsertion(const std::vector<Triangle*>& triangles, const Triangle& candidate, double accuracy) {
    const auto findConflict = [&](const auto& chunk) {
        const bool isFound = std::any_of(chunk.begin(), chunk.end(),
                                         [&](const Triangle* t) { return RepeatsOrCrosses(candidate, *t, accuracy); });
        return isFound ? std::optional(true) : std::nullopt;
    };
    return !BreakableParallelForRange(MakeBlockedRange(triangles, 64), findConflict);
}

}  // namespace kyl::Data::Surface
