// An octree with at most one vertex in each cell. It finds a vertex near a place, not always the nearest: good enough
// as the start of a walk through tetrahedra. Its cube doubles towards points that lie outside.
#include "kyl/data/surface/volume/TetraVertexOctree.h"
#include "kyl/math/Scalars_internal.h"

#include <cmath>

namespace kyl::Data::Surface {

using Math::Utility::s_AbsoluteAccuracy;

bool TetraVertexOctree::Cube::Contains(const GPointDouble& p) const { return (p - Centre).MaxAbs() <= Side / 2; }
int TetraVertexOctree::Cube::OctantOf(const GPointDouble& p) const {
    return (p.x >= Centre.x) << 2 | (p.y >= Centre.y) << 1 | int(p.z >= Centre.z);
}
TetraVertexOctree::Cube TetraVertexOctree::Cube::Octant(int k) const {
    const double quarter = Side / 4;
    return {{Centre.x + (k & 4 ? quarter : -quarter), Centre.y + (k & 2 ? quarter : -quarter),
             Centre.z + (k & 1 ? quarter : -quarter)},
            Side / 2};
}

void TetraVertexOctree::GrowTowards(const GPointDouble& p) {
    while (!m_Root.Contains(p)) {
        const int k = m_Root.OctantOf(p);  // where the new cube lies, seen from the old one
        Node* const node = m_Nodes.New();
        node->Children[7 - k] = m_RootNode;
        m_RootNode = node;
        m_Root = {m_Root.Octant(k).Centre + (m_Root.Octant(k).Centre - m_Root.Centre), 2 * m_Root.Side};
    }
}

void TetraVertexOctree::Insert(TetraVertex* v) {
    const GPointDouble& p = v->Position;
    if (!m_RootNode) {
        if (m_Root.Side == 0.0) m_Root.Centre = p;
        while (!m_Root.Contains(p)) m_Root.Side *= 2.0;
        m_RootNode = v;
        return;
    }
    if (m_Root.Side == 0.0) {
        const double distance = (p - m_Root.Centre).Length();
        if (distance < s_AbsoluteAccuracy) return;
        m_Root.Side = 10 * distance;
    }
    GrowTowards(p);

    Cube cube = m_Root;
    Child* place = &m_RootNode;
    for (Node* node; (node = place->GetNode());) {
        const int k = cube.OctantOf(p);
        place = &node->Children[k];
        cube = cube.Octant(k);
    }
    TetraVertex* const old = place->GetVertex();
    if (old && (old->Position - p).MaxAbs() < s_AbsoluteAccuracy) return;
    // Splits until the two part. They do, unless they lie so far out that doubles can't tell cells apart any more.
    for (int depth = 0; place->GetVertex() && depth < 100; ++depth) {
        const int k = cube.OctantOf(p), kOld = cube.OctantOf(old->Position);
        Node* const node = m_Nodes.New();
        node->Children[kOld] = old;
        *place = node;
        place = &node->Children[k];
        cube = cube.Octant(k);
    }
    if (!*place) *place = v;
}

void TetraVertexOctree::Remove(const TetraVertex* v) {
    Cube cube = m_Root;
    Child* place = &m_RootNode;
    while (Node* const node = place->GetNode()) {
        const int k = cube.OctantOf(v->Position);
        place = &node->Children[k];
        cube = cube.Octant(k);
    }
    if (place->GetVertex() == v) *place = {};
}

Primitive::TetraVertex* TetraVertexOctree::FindNear(const GPointDouble& p) const {
    if (!m_RootNode || !m_Root.Contains(p)) return nullptr;
    Cube cube = m_Root;
    Child at = m_RootNode;
    while (Node* const node = at.GetNode()) {
        const int k = cube.OctantOf(p);
        if (!node->Children[k]) break;
        at = node->Children[k];
        cube = cube.Octant(k);
    }
    // No vertex in the cell of the point: down to the nearest child each time.
    while (Node* const node = at.GetNode()) {
        int best = 0;
        double least = NoLimit;
        for (int k = 0; k < 8; ++k) {
            const Child child = node->Children[k];
            if (!child) continue;
            const TetraVertex* const v = child.GetVertex();
            const double distance = ((v ? v->Position : cube.Octant(k).Centre) - p).SquareLength();
            if (distance < least) {
                least = distance;
                best = k;
            }
        }
        at = node->Children[best];
        cube = cube.Octant(best);
    }
    return at.GetVertex();
}

}  // namespace kyl::Data::Surface
