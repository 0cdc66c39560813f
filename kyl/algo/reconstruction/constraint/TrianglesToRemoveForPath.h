// The triangles of a growing surface (see GContTri.h) that stand in the way of a path of tetrahedron faces.
//
//     const auto inTheWay = TrianglesToRemoveForPath::FindTrianglesToRemove(faces);
//
// These are the triangles on the path's own side of its edges, and at each of its vertices those that belong to no fan
// between two of its edges. Where such a fan ends at a hole, only the former count. Faces that are on the surface
// already don't count. The surface is only read, and must not change between the calls on one object.
#pragma once

#include <cstddef>
#include <set>
#include <unordered_map>
#include <utility>
#include <vector>

namespace kyl::Data::Primitive {
class GContTri;
class GEdge;
class TetraVertex;
struct GTetFace;
}  // namespace kyl::Data::Primitive

namespace kyl::Algo::Reconstruction {

class TrianglesToRemoveForPath {
public:
    using GContTri = Data::Primitive::GContTri;
    using GEdge = Data::Primitive::GEdge;
    using GTetFace = Data::Primitive::GTetFace;
    using TetraVertex = Data::Primitive::TetraVertex;
    using Edge = std::pair<TetraVertex*, TetraVertex*>;  // from the first to the second

    static std::vector<GContTri*> FindTrianglesToRemove(const std::vector<GTetFace*>& faces);

    // The same face by face. Each triangle comes once, in the order in which the path met the vertices.
    void AddTriangle(GTetFace* face);
    std::vector<GContTri*> Get() const;

    // ---- Their steps
    void AddTriangleToEdges(GTetFace* face);  // only notes its vertices and edges
    void TreatEdge(const Edge& edge);         // finds the fans that begin behind it, which are kept
    void TreatVertex(TetraVertex* v);         // after its edges; throws std::out_of_range unless it is on the path
    // Appends the triangles around the start of an edge (backwards) or around its end, up to an edge of the path.
    // Clears "valid" when a hole comes first.
    void TurnAroundVtx(GEdge* edge, bool backwards, std::vector<GContTri*>& triangles, bool& valid) const;

private:
    struct Record {
        bool Valid = false;    // no fan ends at a hole
        bool Treated = false;  // an edge on the path's border here is one of the surface
        std::vector<GContTri*> Kept, ToRemove;
        std::vector<Edge> Edges;  // of the path, that start or end here
    };
    Record& RecordOf(TetraVertex* v);

    std::set<Edge> m_Edges;
    std::unordered_map<const TetraVertex*, Record> m_Records;
    std::vector<TetraVertex*> m_Vertices;  // in the order in which they came
};

}  // namespace kyl::Algo::Reconstruction
