// The detector keeps the lines; what it knows of the vertices stands in its DetectionGraph, by their indices. So it
// leaves nothing in the mesh that another algorithm could disturb.
#include "kyl/algo/detection/KylDetectLine.h"

#include <algorithm>
#include <cmath>

#include "kyl/algo/detection/DetectionGraph_internal.h"
#include "kyl/data/surface/GPolyhedron.h"
#include "kyl/data/surface/query/Curvature.h"
#include "kyl/data/surface/query/CurvatureRequests_internal.h"
#include "kyl/foundation/Algorithm.h"

namespace kyl::Algo::Detection {
namespace {

// Both sets come from one call and have the type MaxAbs: raw as measured, smooth weighted over the
// edges. False stands for both, and ends the constructor before there is a graph.
bool MeasureCurvatures(GPolyhedron& mesh, DetectionGraph::Curvatures& raw, DetectionGraph::Curvatures& smooth,
                       Thermometer* progress) {
    using namespace Data::Surface;
    return GetCurvatures(mesh,
                         {{CurvatureType::MaxAbs, &raw, CurvatureSmoothing::None},
                          {CurvatureType::MaxAbs, &smooth, CurvatureSmoothing::EdgeWeighted}},
                         progress);
}

}  // namespace

KylDetectLine::KylDetectLine(const Mesh& mesh, int* status, Thermometer* progress) {
    int unwanted = 0;
    // Each step writes its failure code here before it begins, so an early return or an exception
    // leaves the right one behind. Ready comes last, once the graph exists. Without a status, the
    // codes go to a local.
    int& state = status ? *status : unwanted;
    state = Status::EmptyMesh;
    if (mesh.IsEmpty()) return;
    try {
        state = Status::LinkingFailed;
        ProgressStages stages(progress, {80, 20});
        m_DetectionMesh = mesh;
        GPolyhedron& polyhedron = m_DetectionMesh.Convert();
        // Gives each vertex of a triangle one that uses it; where several do, the last in the list
        // stays.
        for (Triangle* const t : polyhedron.Triangles)
            for (MeshVertex* const v : t->Vertex) v->TriUsing = t;

        state = Status::CurvaturesFailed;
        DetectionGraph::Curvatures raw(mesh.GetVertexCount()), smooth(mesh.GetVertexCount());
        if (!MeasureCurvatures(polyhedron, raw, smooth, stages.Next())) return;

        state = Status::VertexDataFailed;
        stages.Next();
        m_Graph = std::make_unique<DetectionGraph>(polyhedron, raw, smooth);
        state = Status::Ready;
    } catch (...) {
        HandleException();
    }
}

KylDetectLine::~KylDetectLine() = default;

int KylDetectLine::StartNewDetection(int mode) {
    // An unknown mode changes nothing, and gives 0 as well.
    if (!m_Graph || mode < Reset::Search || mode > Reset::Everything) return 0;
    m_Graph->ForgetSearch();
    if (mode == Reset::Search) return 0;
    for (DijkstraData& v : m_Graph->Vertices) {
        v.Candidate = true;
        v.PieceId = 0;
        if (mode == Reset::Everything) v.ValidatedId = 0;
    }
    m_PieceCounter = 0;
    // The counter falls to the highest id that a piece still holds, so that the next id is free:
    // with pieces 2 and 5 left it becomes 5, and the next piece gets 6.
    for (const Piece& piece : m_Pieces) m_PieceCounter = std::max(m_PieceCounter, piece.Id);
    return 0;
}

int KylDetectLine::DeleteData(int level) {
    if (level < Reset::CurrentLine) return 0;
    // The vertices still hold the ids of these pieces, while new pieces count from 1 again. So
    // StartNewDetection has to follow before the next piece is built, as in ValidateCurrentLine.
    m_Nodes.clear();
    m_Pieces.clear();
    m_PieceCounter = 0;
    m_ClosingLine.Clear();
    if (level == Reset::Everything) m_ValidatedLines.clear();
    return 0;
}

void KylDetectLine::DeleteDijkstra() { m_Graph.reset(); }

// Tests the index before using it, then the address: vertex 7 of another mesh passes the range
// test in a mesh of 100 vertices, but isn't the vertex 7 that is kept here. A true result also
// tells the callers that m_Graph may be used.
bool KylDetectLine::Knows(const MeshVertex* vertex) const {
    return m_Graph && vertex && vertex->TableIndex < m_Graph->Vertices.size() &&
           &m_DetectionMesh.GetVertex(vertex->TableIndex) == vertex;
}

void KylDetectLine::ComputeTypeOfDetection(const MeshVertex& vertex) {
    using Type = DetectionGraph::Type;
    // The vertex matters for Automatic, and for values outside Setting, which are treated alike.
    m_Graph->DetectionType = DetectionSetting == Setting::Creases     ? Type::Crease
                             : DetectionSetting == Setting::Curvature ? Type::Curvature
                                                                      : m_Graph->GuessType(vertex.TableIndex);
}

int KylDetectLine::ComputeCandidateVertex(MeshVertex* seed, float* curvatureThreshold, bool* sameConvexity,
                                          double* maxDistance, bool reset, std::vector<MeshVertex*>* vertices) try {
    if (!m_Graph) return -1;
    if (!curvatureThreshold && !sameConvexity && !maxDistance) {
        m_Graph->SetAllCandidates(true);
        return int(m_Graph->Vertices.size());
    }
    // An unknown seed is refused before the candidates are reset, so they stay as they were.
    if (seed && !Knows(seed)) return -1;
    if (reset) m_Graph->SetAllCandidates(false);

    const auto least = curvatureThreshold ? std::optional(std::abs(*curvatureThreshold)) : std::nullopt;
    DetectionGraph::Indices chosen;
    if (seed) {
        chosen = m_Graph->GrowCandidates(seed->TableIndex, least, sameConvexity != nullptr,
                                         maxDistance ? std::optional(*maxDistance) : std::nullopt);
    } else {
        // The threshold's sign counts here, its size in "least": -0.3 with sameConvexity takes the
        // vertices that aren't convex and have at least 0.3. Without a threshold this is false
        // too.
        const bool wantsConvex = curvatureThreshold && *curvatureThreshold > 0.0f;
        for (std::uint32_t i = 0; i < m_Graph->Vertices.size(); ++i) {
            DijkstraData& v = m_Graph->Vertices[i];
            // The negated form also skips a NaN curvature, which a plain "less than" would let
            // through.
            if (least && !(*least <= std::abs(v.SmoothCurvature))) continue;
            if (sameConvexity && v.IsConvex() != wantsConvex) continue;
            v.Candidate = true;
            chosen.push_back(i);
        }
    }
    if (vertices)
        for (const std::uint32_t i : chosen) vertices->push_back(&m_DetectionMesh.GetVertex(i));
    return seed ? int(chosen.size()) : 0;
} catch (...) {
    HandleException();
    return -1;
}

void KylDetectLine::SetVertexCandidate(std::vector<MeshVertex*>& vertices, bool value, bool setAll) {
    if (m_Graph && setAll) m_Graph->SetAllCandidates(value);
    for (const MeshVertex* const v : vertices)
        if (Knows(v)) m_Graph->Vertices[v->TableIndex].Candidate = value;
}

void KylDetectLine::GetAllVertexCandidate(bool value, std::vector<MeshVertex*>& vertices) try {
    // The loop tests m_Graph, so a released detector appends nothing.
    for (std::uint32_t i = 0; m_Graph && i < m_Graph->Vertices.size(); ++i)
        if (m_Graph->Vertices[i].Candidate == value) vertices.push_back(&m_DetectionMesh.GetVertex(i));
} catch (...) {
    HandleException();
}

int KylDetectLine::GetInfoVertex(MeshVertex* vertex) {
    if (!Knows(vertex)) return VertexInfo::Unknown;
    const DijkstraData& v = m_Graph->Vertices[vertex->TableIndex];
    if (FindNode(vertex)) return VertexInfo::Node;
    if (v.PieceId != 0) return VertexInfo::OfPiece;
    if (v.ValidatedId != 0) return VertexInfo::OfValidatedLine;
    return v.Candidate ? VertexInfo::Candidate : VertexInfo::Excluded;
}

}  // namespace kyl::Algo::Detection
