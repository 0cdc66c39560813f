// From the carved tetrahedrization to a mesh.
//
// The front is always closed, but it may touch itself along an edge or at a vertex. Two quick passes fill the common
// kinds of such pinches. What they leave, or make, is filled vertex by vertex, the smallest tetrahedron first. That
// ends, since nothing is carved any more.
#include <algorithm>
#include <cassert>
#include <limits>
#include <stdexcept>
#include <utility>

#include "kyl/algo/extraction/pseudoconvexhull/CarvingWrapper.h"
#include "kyl/algo/extraction/pseudoconvexhull/PseudoConvexHullHelpers.h"
#include "kyl/algo/reconstruction/CreateMesh.h"
#include "kyl/data/surface/volume/GPolyVolum.h"
#include "kyl/foundation/Dump.h"

namespace kyl::Algo::Extraction::Details {

using namespace PseudoConvexHullHelpers;

namespace {

double LongestSquareEdge(const GTetrah& t) {
    double longest = 0.0;
    for (int i = 0; i < 4; ++i)
        for (int j = 0; j < i; ++j)
            longest = std::max(longest, (t.Vertex[i]->Position - t.Vertex[j]->Position).SquareLength());
    return longest;
}

// The external tetrahedron of a pinched star that changes the skin least. It leans on an internal one.
GTetrah* ChooseFilling(const std::vector<GTetrah*>& star, const std::vector<TetraVertex*>& boxCorners) {
    GTetrah* best = nullptr;
    std::pair<bool, double> leastCost;
    for (GTetrah* t : star) {
        if (IsTetraInternal(t) || CountInternalNeighbours(t) == 0) continue;
        const std::pair cost(HasVertexAmong(t, boxCorners), LongestSquareEdge(*t));
        if (!best || cost < leastCost) best = t, leastCost = cost;
    }
    return best;
}

}  // namespace

// ---- Pinches

void CarvingWrapper::PinchingRepair() {
    if (!m_RepairPinching) return;
    RepairPinchingAtEdges();
    RepairPinchingAtVertices();
    RepairRemainingPinches();
}

void CarvingWrapper::RepairPinchingAtEdges() {
    std::vector<std::pair<unsigned, unsigned>> edges;  // the higher vertex index first
    for (const auto& [key, face] : m_FrontFaces)
        for (int k = 0; k < 3; ++k) {
            const unsigned a = face.AsFace().GetVertex(k)->TableIndex, b = face.AsFace().GetVertex(k + 1)->TableIndex;
            if (a > b) edges.emplace_back(a, b);  // the front is closed, so each edge also runs the other way
        }
    std::ranges::sort(edges);
    edges.erase(std::unique(edges.begin(), edges.end()), edges.end());

    for (const auto& [a, b] : edges) {
        std::vector<GTetrah*> changed;
        DetectAndRepairNonManifoldEdge({m_PolyVolum->Vertices[a], m_PolyVolum->Vertices[b]}, m_InitialVertices,
                                       changed);
        for (GTetrah* t : changed) UpdateTetraHull(t);
    }
}

void CarvingWrapper::RepairPinchingAtVertices() {
    for (GTetrah* t : m_PolyVolum->Tetras) {
        std::vector<GTetrah*> changed;
        if (IsTetraInternal(t))
            DetectAndRepairInternalNonManifoldVertex(t, changed);
        else
            DetectAndRepairExternalNonManifoldVertex(t, changed);
        for (GTetrah* filled : changed) UpdateTetraHull(filled);
    }
}

void CarvingWrapper::RepairRemainingPinches() {
    std::vector<const TetraVertex*> waiting(m_PolyVolum->Vertices.begin(), m_PolyVolum->Vertices.end());
    std::vector<GTetrah*> star;
    while (!waiting.empty()) {
        const TetraVertex* const vertex = waiting.back();
        waiting.pop_back();
        star.clear();
        GTetrah::TetraAroundVrtx(vertex, star);
        while (!IsStarManifold(vertex, star)) {
            GTetrah* const t = ChooseFilling(star, m_InitialVertices);
            assert(t);  // a pinched star has both kinds of tetrahedra
            SetTetraInternal(t);
            UpdateTetraHull(t);
            for (const TetraVertex* other : t->Vertex)
                if (other != vertex) waiting.push_back(other);
        }
    }
}

// ---- Islands and hollows

void CarvingWrapper::RemoveIsolatedTetras() {
    for (GTetrah* t : m_PolyVolum->Tetras) {
        const bool wrapsLoneData = IsTetraInternal(t) && CountInternalNeighbours(t) == 0 && HoldsData(t);
        if (!wrapsLoneData && DetectAndRemoveIsolatedTetras(t)) UpdateTetraHull(t);
    }
    FillHollows();
}

// Later insertions and the repairs can cut carved space off from the outside. Its walls would be pieces of the skin
// that nobody sees.
void CarvingWrapper::FillHollows() {
    std::vector<bool> isReached(m_PolyVolum->Tetras.size());
    std::vector<const GTetrah*> waiting;
    const auto reach = [&](const GTetrah* t) {
        if (!t || IsTetraInternal(t) || isReached[t->TableIndex]) return;
        isReached[t->TableIndex] = true;
        waiting.push_back(t);
    };
    for (const GTetrah* t : m_PolyVolum->Tetras)
        if (std::ranges::count(t->Neighbor, nullptr) > 0) reach(t);
    while (!waiting.empty()) {
        const GTetrah* const t = waiting.back();
        waiting.pop_back();
        for (const GTetrah* neighbour : t->Neighbor) reach(neighbour);
    }
    for (GTetrah* t : m_PolyVolum->Tetras) {
        if (IsTetraInternal(t) || isReached[t->TableIndex]) continue;
        SetTetraInternal(t);
        UpdateTetraHull(t);
    }
}

// ---- The mesh

void CarvingWrapper::ExtractSurface() {
    constexpr unsigned None = std::numeric_limits<unsigned>::max();
    std::vector<unsigned> numbers(m_PolyVolum->Vertices.size(), None), corners;
    std::vector<GPointDouble> points;
    for (const FrontFace& face : GetFront())
        for (int k = 0; k < 3; ++k) {
            const TetraVertex* const v = face.Tetrah->GetVertex2(face.Face, k);
            unsigned& number = numbers[v->TableIndex];
            if (number == None) {
                number = unsigned(points.size());
                points.push_back(v->Position);
            }
            corners.push_back(number);
        }
    using Reconstruction::CreateMesh;
    const auto [mesh, exitCode] = CreateMesh::Compute({points, corners});
    if (exitCode == CreateMesh::ExitCode::UnexpectedError) throw std::runtime_error("The hull could not be meshed.");
    m_SurfaceWrapped = mesh;
    DebugTool::Dump().Mesh("HullAfterInsertion", m_SurfaceWrapped);
}

}  // namespace kyl::Algo::Extraction::Details
