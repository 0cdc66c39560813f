// Incremental insertion with Lawson's flips. On the sphere, a direction lies in the circle around a face when it lies
// above the face's plane, so one exact predicate, the orientation of four points, answers all questions. No flip is
// made that would turn a face over, and each adds to the volume within: so there are no folds, and flipping ends.
#include "kyl/algo/reconstruction/spherical/SphereTriangulation_internal.h"

#include <algorithm>

#include "kyl/data/feature/DiscretizeToMesh.h"
#include "kyl/data/feature/fitted/FSphere.h"
#include "kyl/data/surface/MeshCore.h"
#include "kyl/foundation/Exceptions.h"
#include "kyl/math/geometry/Predicates.h"

namespace kyl::Algo::Reconstruction::Details {

using Data::Primitive::NextCorner;
using Data::Primitive::PreviousCorner;
using Math::Utility::Predicates::Orient;

namespace {

// 1 when the three turn anticlockwise from outside, 0 on a great circle.
int Turn(const GPointDouble& a, const GPointDouble& b, const GPointDouble& c) {
    return -Orient(a, b, c, GPointDouble());
}

}  // namespace

SphereTriangulation::SphereTriangulation() {
    using Feature::DiscretizeToMesh;
    Data::Feature::FSphere sphere(GPointDouble(), 1.0);
    sphere.OutwardNormal = true;
    const Mesh mesh =
        DiscretizeToMesh::Compute(DiscretizeToMesh::InputDiscretizeByNumberOfPoints{&sphere, AuxiliaryCount}).Output;
    if (mesh.IsEmpty() || !mesh.IsClosed()) throw Exception::E_Exception("The first sphere could not be made.");
    for (const MeshVertex* const v : CoreOf(mesh).Vertices) Vertices.push_back({v->Position, {}, true});
    for (const Triangle* const t : CoreOf(mesh).Triangles) {
        Face& face = Faces.emplace_back();
        for (int k = 0; k < 3; ++k) {
            face.Corner[k] = t->Vertex[k]->TableIndex;
            face.Neighbor[k] = t->Neighbor[k]->TableIndex;
        }
    }
}

// A visibility walk. The edge that is tried first changes irregularly, so that ties can't lead it in circles.
std::uint32_t SphereTriangulation::Locate(const GPointDouble& direction) {
    const auto wayOut = [&](const Face& face, int k) {
        for (int tried = 0; tried < 3; ++tried, k = NextCorner(k))
            if (Turn(At(face.Corner[k]), At(face.Corner[NextCorner(k)]), direction) < 0) return face.Neighbor[k];
        return None;
    };
    for (std::uint32_t step = 0; step < Faces.size(); ++step) {
        const std::uint32_t next = wayOut(Faces[m_Last], int((step + m_Last) % 3));
        if (next == None) return m_Last;
        m_Last = next;
    }
    for (m_Last = 0; m_Last < Faces.size(); ++m_Last)
        if (wayOut(Faces[m_Last], 0) == None) return m_Last;
    throw Exception::PointNotInTriangle();
}

SphereTriangulation::Edge SphereTriangulation::Twin(Edge e) const {
    const std::uint32_t other = Faces[e.Face].Neighbor[e.Index], end = Start({e.Face, NextCorner(e.Index)});
    return {other, Start({other, 0}) == end ? 0 : Start({other, 1}) == end ? 1 : 2};
}

// The neighbours across the first so many edges stay as they are, and are linked back.
void SphereTriangulation::Set(std::uint32_t face, const Face& value, int outerEdges) {
    Faces[face] = value;
    for (int k = 0; k < outerEdges; ++k) {
        const Edge twin = Twin({face, k});
        Faces[twin.Face].Neighbor[twin.Index] = face;
        m_Suspect.push_back({face, k});
    }
}

// The edge from a to b, with c on its left and d on its right, gives way to that from c to d: its face becomes (c, a,
// d) and the other (d, b, c). False when one of them would be turned over, or flat unless at that vertex.
bool SphereTriangulation::Flip(Edge e, std::uint32_t mayBeFlat) {
    const Edge twin = Twin(e);
    const Face left = Faces[e.Face], right = Faces[twin.Face];
    const int leftNext = NextCorner(e.Index), leftLast = PreviousCorner(e.Index);
    const int rightNext = NextCorner(twin.Index), rightLast = PreviousCorner(twin.Index);
    const std::uint32_t a = Start(e), b = Start(twin), c = left.Corner[leftLast], d = right.Corner[rightLast];
    if (Turn(At(c), At(a), At(d)) < (a == mayBeFlat ? 0 : 1) || Turn(At(d), At(b), At(c)) < 1) return false;
    Set(e.Face, {{c, a, d}, {left.Neighbor[leftLast], right.Neighbor[rightNext], twin.Face}}, 2);
    Set(twin.Face, {{d, b, c}, {right.Neighbor[rightLast], left.Neighbor[leftNext], e.Face}}, 2);
    return true;
}

void SphereTriangulation::MakeDelaunay() {
    while (!m_Suspect.empty()) {
        const Edge e = m_Suspect.back();
        m_Suspect.pop_back();
        const auto [a, b, c] = Faces[e.Face].Corner;
        if (a == None) continue;
        const Edge twin = Twin(e);
        if (Orient(At(a), At(b), At(c), At(Start({twin.Face, PreviousCorner(twin.Index)}))) > 0) Flip(e, None);
    }
}

void SphereTriangulation::Insert(const Vertex& vertex, std::uint32_t face) {
    const auto v = std::uint32_t(Vertices.size()), count = std::uint32_t(Faces.size());
    Vertices.push_back(vertex);
    const Face old = Faces[face];
    const std::array parts{face, count, count + 1};
    Faces.resize(count + 2);
    for (int k = 0; k < 3; ++k) {
        const int next = NextCorner(k);
        Set(parts[k], {{old.Corner[k], old.Corner[next], v}, {old.Neighbor[k], parts[next], parts[PreviousCorner(k)]}},
            1);
    }
    for (int k = 0; k < 3; ++k)  // on an edge, one part is flat
        if (Turn(At(old.Corner[k]), At(old.Corner[NextCorner(k)]), At(v)) == 0) Flip({parts[k], 0}, None);
    MakeDelaunay();
}

// Anticlockwise around the start of the first.
std::vector<SphereTriangulation::Edge> SphereTriangulation::EdgesLeaving(Edge first) const {
    std::vector<Edge> edges;
    for (Edge e = first; edges.empty() || e.Face != first.Face; e = Twin({e.Face, PreviousCorner(e.Index)}))
        edges.push_back(e);
    return edges;
}

// Flips edges away from the vertex until three are left; the faces between them then become one.
void SphereTriangulation::Dissolve(Edge leaving) {
    const std::uint32_t v = Start(leaving);
    std::vector<Edge> edges = EdgesLeaving(leaving);
    while (edges.size() > 3) {
        const auto flipped = std::ranges::find_if(edges, [&](Edge e) { return Flip(e, v); });
        if (flipped == edges.end()) return;
        edges = EdgesLeaving({flipped->Face, 1});
    }
    Face whole;
    for (int k = 0; k < 3; ++k) {
        Face& part = Faces[edges[k].Face];
        whole.Corner[k] = part.Corner[NextCorner(edges[k].Index)];
        whole.Neighbor[k] = part.Neighbor[NextCorner(edges[k].Index)];
        part.Corner.fill(None);
    }
    Set(edges[0].Face, whole, 3);
    MakeDelaunay();
}

void SphereTriangulation::DissolveLoneAuxiliaries() {
    const auto endsAtAuxiliary = [&](Edge e) { return Vertices[Start({e.Face, NextCorner(e.Index)})].IsAuxiliary; };
    for (std::uint32_t v = 0; v < Vertices.size(); ++v) {
        if (!Vertices[v].IsAuxiliary) continue;
        const auto face =
            std::ranges::find_if(Faces, [v](const Face& f) { return std::ranges::count(f.Corner, v) != 0; });
        const Edge leaving{std::uint32_t(face - Faces.begin()),
                           int(std::ranges::find(face->Corner, v) - face->Corner.begin())};
        if (std::ranges::none_of(EdgesLeaving(leaving), endsAtAuxiliary)) Dissolve(leaving);
    }
}

}  // namespace kyl::Algo::Reconstruction::Details
