// Behind each edge on the border of the path, the surface goes on with a fan of triangles around either end. These fans
// will be joined to the path, and all other triangles at its vertices would make them non-manifold.
#include "kyl/algo/reconstruction/constraint/TrianglesToRemoveForPath.h"

#include <algorithm>
#include <stdexcept>
#include <unordered_set>

#include "kyl/data/primitive/tetra/GContHole.h"
#include "kyl/data/primitive/tetra/GTetFace.h"

namespace kyl::Algo::Reconstruction {

using namespace Data::Primitive;

namespace {

bool Holds(const std::vector<GContTri*>& triangles, const GContTri* t) {
    return std::ranges::find(triangles, t) != triangles.end();
}

void AddOnce(std::vector<GContTri*>& triangles, GContTri* t) {
    if (t && !Holds(triangles, t)) triangles.push_back(t);
}

bool IsOnSurface(const GTetFace& face) { return face.Tetrah->GetContTri(face.Face); }

}  // namespace

TrianglesToRemoveForPath::Record& TrianglesToRemoveForPath::RecordOf(TetraVertex* v) {
    const auto [record, isNew] = m_Records.try_emplace(v);
    if (isNew) m_Vertices.push_back(v);
    return record->second;
}

void TrianglesToRemoveForPath::AddTriangleToEdges(GTetFace* face) {
    if (IsOnSurface(*face)) return;
    for (int k = 0; k < 3; ++k) {
        const Edge edge(face->GetVertex(k), face->GetVertex(k + 1));
        if (!m_Edges.insert(edge).second) continue;
        RecordOf(edge.first).Edges.push_back(edge);
        RecordOf(edge.second).Edges.push_back(edge);
    }
}

void TrianglesToRemoveForPath::TurnAroundVtx(GEdge* edge, bool backwards, std::vector<GContTri*>& triangles,
                                             bool& valid) const {
    const auto after = [backwards](const GEdge* e) { return (backwards ? e->Prev() : e->Next())->Twin; };
    for (const GEdge* e = after(edge); e != edge; e = after(e)) {
        if (e && m_Edges.contains({e->Vertex, e->Next()->Vertex})) return;
        if (!e || e->IsHoleEdge()) {
            valid = false;
            return;
        }
        AddOnce(triangles, e->GetParentTriangle());
    }
}

void TrianglesToRemoveForPath::TreatEdge(const Edge& edge) {
    GEdge* const behind = GContHole::FindEdgeConnectingVertices(edge.second, edge.first);
    if (!behind) return;
    Record &start = RecordOf(edge.first), &end = RecordOf(edge.second);
    if (behind->Twin) AddOnce(start.ToRemove, behind->Twin->GetParentTriangle());
    if (m_Edges.contains({edge.second, edge.first})) return;  // within the path

    for (Record* const record : {&start, &end}) {
        if (!std::exchange(record->Treated, true)) record->Valid = true;
        if (behind->IsHoleEdge()) {
            record->Valid = false;
            continue;
        }
        AddOnce(record->Kept, behind->GetParentTriangle());
        TurnAroundVtx(behind, /*backwards=*/record == &end, record->Kept, record->Valid);
    }
}

void TrianglesToRemoveForPath::TreatVertex(TetraVertex* v) {
    const auto found = m_Records.find(v);
    if (found == m_Records.end()) throw std::out_of_range("map::at key does not exist");
    Record& record = found->second;
    int holeCount = 0;
    const GEdge* const first = TetraVertex::GetEdge(v, holeCount);
    if (!first || (record.Treated ? !record.Valid : holeCount != 0)) return;
    first->TurnAround([&](const GEdge& e) {
        if (!Holds(record.Kept, e.GetParentTriangle())) AddOnce(record.ToRemove, e.GetParentTriangle());
    });
}

void TrianglesToRemoveForPath::AddTriangle(GTetFace* face) {
    if (IsOnSurface(*face)) return;
    AddTriangleToEdges(face);
    TetraVertex* const corners[] = {face->GetVertex(0), face->GetVertex(1), face->GetVertex(2)};
    for (TetraVertex* const v : corners) {
        Record& record = RecordOf(v);
        record.Kept.clear();
        record.ToRemove.clear();
        record.Valid = true;
    }
    for (TetraVertex* const v : corners)
        for (const Edge& edge : RecordOf(v).Edges) TreatEdge(edge);
    for (TetraVertex* const v : corners) TreatVertex(v);
}

std::vector<GContTri*> TrianglesToRemoveForPath::Get() const {
    std::vector<GContTri*> triangles;
    std::unordered_set<const GContTri*> met;
    for (const TetraVertex* const v : m_Vertices)
        for (GContTri* const t : m_Records.at(v).ToRemove)
            if (met.insert(t).second) triangles.push_back(t);
    return triangles;
}

std::vector<GContTri*> TrianglesToRemoveForPath::FindTrianglesToRemove(const std::vector<GTetFace*>& faces) {
    TrianglesToRemoveForPath path;
    for (GTetFace* const face : faces) path.AddTriangleToEdges(face);
    for (TetraVertex* const v : path.m_Vertices)
        for (const Edge& edge : path.RecordOf(v).Edges)
            if (edge.first == v) path.TreatEdge(edge);
    for (TetraVertex* const v : path.m_Vertices) path.TreatVertex(v);
    return path.Get();
}

}  // namespace kyl::Algo::Reconstruction
