// Where solids touch, a lost triangle leaves no hole that could be seen by the number of triangles at an edge, or by
// links. But through each edge of closed solids, as many triangles run one way as the other. What is short of that
// outlines the places where some are missing.
#include "kyl/algo/meshhealing/LostTriangles_internal.h"

#include <algorithm>
#include <array>
#include <cmath>
#include <cstdint>
#include <limits>
#include <map>
#include <unordered_map>
#include <utility>
#include <vector>

#include "kyl/algo/meshhealing/Healing_internal.h"
#include "kyl/algo/reconstruction/CreateMesh.h"
#include "kyl/data/surface/attribute/CarriedData_internal.h"
#include "kyl/data/surface/boolean/FaceRegion_internal.h"
#include "kyl/data/surface/GPolyhedron.h"
#include "kyl/data/surface/Mesh.h"

namespace kyl::Algo::MeshHealing::Details {
namespace {

struct MissingEdge {
    std::uint32_t End;
    const Triangle* Beside;
};
using MissingEdges = std::map<std::uint32_t, std::vector<MissingEdge>>;  // by their starts

struct Corner {
    std::uint32_t Vertex;
    const Triangle* Beside;  // the edge that begins there
};
using Outline = std::vector<Corner>;

// As many edges end at a vertex as start there, so each way comes back to where it has been, and closes an outline.
std::vector<Outline> FindOutlines(MissingEdges missing) {
    std::vector<Outline> outlines;
    while (!missing.empty()) {
        Outline way;
        std::unordered_map<std::uint32_t, std::size_t> places;  // in the way
        std::uint32_t v = missing.begin()->first;
        do {
            const auto from = missing.find(v);
            places[v] = way.size();
            way.push_back({v, from->second.back().Beside});
            v = from->second.back().End;
            from->second.pop_back();
            if (from->second.empty()) missing.erase(from);
            const auto known = places.find(v);
            if (known == places.end()) continue;
            const auto first = way.begin() + std::ptrdiff_t(known->second);
            outlines.emplace_back(first, way.end());
            for (const Corner& corner : outlines.back()) places.erase(corner.Vertex);
            way.erase(first, way.end());
        } while (!way.empty());
    }
    return outlines;
}

// How many more triangles run through each edge one way than the other.
class Balance {
public:
    explicit Balance(const Mesh& mesh) : m_EdgeOf(mesh.GetTriangleCount()) {
        EdgeTable(mesh).ForEachEdge([&](std::uint32_t low, EdgeTable::Sides sides) {
            int rising = 0;
            for (const EdgeTable::Side& side : sides) {
                rising += side.Rises ? 1 : -1;
                m_EdgeOf[side.Owner][side.Edge] = {std::uint32_t(m_Edges.size()), side.Rises ? 1 : -1};
            }
            m_Edges.push_back({low, sides[0].High, sides[0].Owner, rising});
        });
    }
    bool IsEven() const {
        return std::ranges::all_of(m_Edges, [](const Edge& edge) { return edge.Rising == 0; });
    }
    // Turns those over that run through their edges as others do. Those that it has turned.
    std::vector<bool> TurnBack() {
        std::vector<bool> isTurned(m_EdgeOf.size());
        for (std::uint32_t t = 0; t < isTurned.size(); ++t) {
            int gain = 0;
            for (const auto& [edge, way] : m_EdgeOf[t])
                gain += std::abs(m_Edges[edge].Rising) - std::abs(m_Edges[edge].Rising - 2 * way);
            if (gain <= 0) continue;
            isTurned[t] = true;
            for (auto& [edge, way] : m_EdgeOf[t]) {
                m_Edges[edge].Rising -= 2 * way;
                way = -way;
            }
        }
        return isTurned;
    }
    // What would make all even. Nothing where an edge lacks several triangles.
    std::optional<MissingEdges> FindMissing(const Mesh& mesh) const {
        MissingEdges missing;
        for (const Edge& edge : m_Edges) {
            if (std::abs(edge.Rising) > 1) return {};
            if (edge.Rising == 0) continue;
            const auto [start, end] = edge.Rising > 0 ? std::pair(edge.High, edge.Low) : std::pair(edge.Low, edge.High);
            missing[start].push_back({end, &mesh.GetTriangle(edge.Owner)});
        }
        return missing;
    }

private:
    struct Edge {
        std::uint32_t Low, High, Owner;
        int Rising;
    };
    struct Use {
        std::uint32_t Edge;
        int Way;
    };
    std::vector<Edge> m_Edges;
    std::vector<std::array<Use, 3>> m_EdgeOf;  // by triangle
};

GVector3 NormalOf(const Outline& outline, const std::vector<GPointDouble>& points) {
    const GPointDouble& start = points[outline[0].Vertex];
    GVector3 normal;
    for (std::size_t i = 2; i < outline.size(); ++i)
        normal += Cross(points[outline[i - 1].Vertex] - start, points[outline[i].Vertex] - start);
    return normal.Normalized();
}

// Where neighbours are lost on both sides of a sharp edge, they have one outline. It is cut where that is shortest.
// Nothing where one is as long as the border of a sheet.
std::vector<Outline> CutIntoFlatOnes(std::vector<Outline> outlines, const std::vector<GPointDouble>& points,
                                     double tolerance) {
    constexpr std::size_t MostCorners = 20;
    std::vector<Outline> flat;
    while (!outlines.empty()) {
        const Outline outline = std::move(outlines.back());
        outlines.pop_back();
        const GVector3 normal = NormalOf(outline, points);
        const auto isInPlane = [&](const Corner& corner) {
            return std::abs(Dot(points[corner.Vertex] - points[outline[0].Vertex], normal)) <= tolerance;
        };
        if (outline.size() <= 3 || std::ranges::all_of(outline, isInPlane)) {
            flat.push_back(outline);
            continue;
        }
        if (outline.size() > MostCorners) return {};
        std::pair<std::size_t, std::size_t> best;
        double least = std::numeric_limits<double>::max();
        for (std::size_t i = 0; i < outline.size(); ++i)
            for (std::size_t j = i + 2; j < outline.size() - (i == 0); ++j)
                if (const double length = (points[outline[j].Vertex] - points[outline[i].Vertex]).SquareLength();
                    length < least) {
                    least = length;
                    best = {i, j};
                }
        const auto first = outline.begin() + std::ptrdiff_t(best.first),
                   second = outline.begin() + std::ptrdiff_t(best.second);
        outlines.emplace_back(first, second + 1);
        outlines.emplace_back(second, outline.end());
        outlines.back().insert(outlines.back().end(), outline.begin(), first + 1);
    }
    return flat;
}

}  // namespace

std::optional<Mesh> WithLostTriangles(const Mesh& mesh, double tolerance) {
    Balance balance(mesh);
    if (balance.IsEven()) return mesh;
    const std::vector<bool> isTurned = balance.TurnBack();
    std::optional<MissingEdges> missing = balance.FindMissing(mesh);
    if (!missing) return {};

    std::vector<GPointDouble> points;
    for (const MeshVertex* const v : mesh.GetVertices()) points.push_back(v->Position);
    std::vector<unsigned> corners;
    for (const Triangle* const t : mesh.GetTriangles())
        for (const int k : isTurned[t->TableIndex] ? std::array{0, 2, 1} : std::array{0, 1, 2})
            corners.push_back(t->Vertex[k]->TableIndex);
    std::vector<const Triangle*> origins(mesh.GetTriangles().begin(), mesh.GetTriangles().end());
    const std::vector<Outline> outlines = FindOutlines(std::move(*missing));
    const std::vector<Outline> flat = CutIntoFlatOnes(outlines, points, tolerance);
    if (flat.empty() && !outlines.empty()) return {};
    for (const Outline& outline : flat) {
        std::vector<Data::Surface::Details::RegionSide> sides;
        for (std::uint32_t i = 0; i < outline.size(); ++i)
            sides.push_back({outline[i].Vertex, outline[(i + 1) % outline.size()].Vertex, i});
        for (const auto& triangle :
             Data::Surface::Details::TriangulateRegion(sides, points, NormalOf(outline, points), tolerance).Triangles) {
            corners.insert(corners.end(), triangle.Corners.begin(), triangle.Corners.end());
            origins.push_back(outline[0].Beside);
        }
    }
    auto [closed, code] = Reconstruction::CreateMesh::Compute({points, corners});
    if (code != Reconstruction::CreateMesh::ExitCode::Success) return {};
    if (Data::Surface::HasCarriedData(mesh.Convert())) Data::Surface::CarryOver(origins, closed.Convert());
    return std::move(closed);
}

}  // namespace kyl::Algo::MeshHealing::Details
