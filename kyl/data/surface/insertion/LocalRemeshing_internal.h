// The small edits that all insertions of points into a mesh are made of.
#pragma once

#include <vector>

#include "kyl/data/surface/GPolyhedron.h"

namespace kyl::Data::Surface {

// A mesh and one more search structure that follows its edits. Null is allowed, and so is the mesh's own octree.
class TrackedMesh {
public:
    TrackedMesh(GPolyhedron& mesh, Primitive::TriangleSearch* search);

    GPolyhedron& mesh;

    Primitive::TriangleSearch* GetSearch() const { return m_Search; }  // null when the tables see to it
    void Add(Primitive::Triangle* t);
    void Remove(Primitive::Triangle* t);  // gives it back to the caller
    void Delete(Primitive::Triangle* t) {
        Remove(t);
        delete t;
    }

private:
    Primitive::TriangleSearch* m_Search;
};

// Replaces a triangle by those that join v to its edges: each is (edge's start, edge's end, v), takes over what lies
// behind its edge, and is linked with the next one. Without the edge "skipped", the list starts behind that edge.
// Internal triangles are replaced by internal ones.
std::vector<Primitive::Triangle*> FanFromCorners(TrackedMesh& tracked, Primitive::Triangle* t, Primitive::MeshVertex& v,
                                                 int skipped = -1);

// Joins v, which lies on an edge of t and is in the mesh's table, to all around it: t is split as by FanFromCorners,
// and the region behind the edge is meshed anew, as AnaVoro finds it with these arguments. Gives the parts of t; none,
// and the mesh is as it was, when the region can't be found.
std::vector<Primitive::Triangle*> InsertOnEdge(TrackedMesh& tracked, Primitive::Triangle* t, int edge,
                                               Primitive::MeshVertex& v, const Math::Algebra::Matrix3x3* frame,
                                               int depth, double tolerance, int attrib);

// A patch that was reworked apart from its mesh may join two vertices of its border that are joined outside it, too.
// Splits such edges in their middle; the list follows.
void PartDoubleEdges(TrackedMesh& tracked, std::vector<Primitive::Triangle*>& patch);

// The triangles within so many steps across edges, each once, the nearest first. Stamps them with a search number.
std::vector<Primitive::Triangle*> CollectTriangleNeighbourhood(Primitive::Triangle* t, int steps);

// Links edges of two triangles that run in opposite directions. A mark of either counts for both. Null is allowed.
void Link(Primitive::Triangle* t, int edge, Primitive::Triangle* other, int otherEdge);

// Lets "heir" take the place of a triangle that is about to go: what lies behind an edge, and the edge's mark.
void Inherit(Primitive::Triangle& heir, int edge, const Primitive::Triangle& t, int oldEdge);

}  // namespace kyl::Data::Surface
