// A corner table: half-edge 3f + k leads to corner k of face f, and its opposite is found by its ends. Borders have no
// half-edges. Instead each vertex counts its open fans, which a new triangle begins, extends, joins or closes.
#include "kyl/algo/parametrization/SurfaceMesh.h"

#include <cassert>
#include <cmath>

namespace pmp {
namespace {

std::uint64_t KeyOf(Vertex from, Vertex to) { return std::uint64_t(from.idx()) << 32 | to.idx(); }

}  // namespace

float triangle_area(const Point& a, const Point& b, const Point& c) {
    const Point u{b[0] - a[0], b[1] - a[1], b[2] - a[2]}, v{c[0] - a[0], c[1] - a[1], c[2] - a[2]};
    return 0.5f * std::hypot(u[1] * v[2] - u[2] * v[1], u[2] * v[0] - u[0] * v[2], u[0] * v[1] - u[1] * v[0]);
}

Vertex SurfaceMesh::add_vertex(const Point& position) {
    m_Vertices.push_back({position});
    m_VertexProperties.add_element();
    return Vertex(vertices_size() - 1);
}

Halfedge SurfaceMesh::find_halfedge(Vertex from, Vertex to) const {
    const auto found = m_Halfedges.find(KeyOf(from, to));
    return found == m_Halfedges.end() ? Halfedge() : found->second;
}

// Walks the open fan that begins with the edge from the centre to "first".
bool SurfaceMesh::AreEndsOfOneFan(Vertex centre, Vertex first, Vertex last) const {
    Vertex reached = first;
    for (Halfedge h = find_halfedge(centre, reached); h.is_valid(); h = find_halfedge(centre, reached))
        reached = to_vertex(next_halfedge(h));
    return reached == last;
}

Face SurfaceMesh::add_triangle(Vertex a, Vertex b, Vertex c) {
    assert(a.idx() < vertices_size() && b.idx() < vertices_size() && c.idx() < vertices_size());
    if (a == b || b == c || c == a) return {};
    const Vertex corners[3] = {a, b, c};
    int contacts[3] = {};  // with other faces, across the two edges at each corner
    for (int k = 0; k < 3; ++k) {
        const Vertex v = corners[k], next = corners[(k + 1) % 3], previous = corners[(k + 2) % 3];
        const VertexRecord& record = m_Vertices[v.idx()];
        if (record.isSurrounded || find_halfedge(v, next).is_valid()) return {};
        if (find_halfedge(previous, v).is_valid()) return {};
        contacts[k] = find_halfedge(next, v).is_valid() + find_halfedge(v, previous).is_valid();
        if (contacts[k] == 2 && record.openFans > 1 && AreEndsOfOneFan(v, previous, next)) return {};
    }

    for (int k = 0; k < 3; ++k) {
        m_Halfedges.emplace(KeyOf(corners[(k + 2) % 3], corners[k]), Halfedge(std::uint32_t(m_Targets.size())));
        m_Targets.push_back(corners[k]);
        VertexRecord& record = m_Vertices[corners[k].idx()];
        record.openFans = record.openFans + 1 - std::uint32_t(contacts[k]);
        record.isSurrounded = record.openFans == 0;
    }
    m_FaceProperties.add_element();
    return Face(faces_size() - 1);
}

}  // namespace pmp
