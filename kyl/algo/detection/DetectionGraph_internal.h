// The mesh as the line detector sees it: vertices with their curvatures and claims, edges with their flatness, and the
// cheapest paths along them. Vertices go by their table indices.
#pragma once

#include <cstdint>
#include <limits>
#include <optional>
#include <vector>

#include "kyl/data/line/Multiline.h"
#include "kyl/data/surface/MeshCore.h"
#include "kyl/platform/table/TableCluster.h"

namespace kyl::Algo::Detection {

inline constexpr std::uint32_t NoVertex = ~0u;

struct DijkstraData {
    struct Edge {
        std::uint32_t To;
        double Flatness;  // the cosine between the normals of its triangles, without sign; 2 on a border
    };

    GPointDouble Position;
    std::vector<Edge> Neighbours;
    float RawCurvature = 0.0f;  // the principal one of the larger magnitude
    float SmoothCurvature = 0.0f;

    bool Candidate = false;
    int PieceId = 0;  // the claims; 0 for none
    int ValidatedId = 0;

    // The labels of the last search.
    std::uint32_t Rank = NoVertex;  // in the order in which it reached the vertices
    std::uint32_t Predecessor = NoVertex;
    float Cost = std::numeric_limits<float>::max();

    bool IsConvex() const { return SmoothCurvature > 0.0f; }
    bool IsReached() const { return Rank != NoVertex; }
};

class DetectionGraph {
public:
    enum class Type { Crease = 0, Curvature = 1 };
    enum class SearchResult { Found = 0, NotFound = 1, Failed = 3 };
    using Curvatures = Collection::TableClusterOf<float>;
    using Indices = std::vector<std::uint32_t>;

    // Throws where the links around a vertex are broken.
    DetectionGraph(const MeshCore& mesh, const Curvatures& raw, const Curvatures& smooth);

    std::vector<DijkstraData> Vertices;
    double Tolerance = 0.0;  // a quarter of the mean edge
    double MeanEdge() const { return 4.0 * Tolerance; }
    Type DetectionType = Type::Curvature;

    // ---- Regions (DetectionGraph.cpp)
    Type GuessType(std::uint32_t vertex) const;
    float CurvatureOfType(const DijkstraData& vertex) const;  // raw on creases, else smoothed; without its sign
    void SetAllCandidates(bool value);
    // Makes candidates of the seed and of those around it that pass the tests and are none yet.
    Indices GrowCandidates(std::uint32_t seed, std::optional<float> leastCurvature, bool sameConvexity,
                           std::optional<double> maxDistance);

    // ---- Paths (DetectionGraphPaths.cpp)
    // Without a target it labels all that it can reach, and gives NotFound.
    SearchResult ComputeDijkstra(std::uint32_t start, std::uint32_t target, int pathType, Thermometer* progress,
                                 int options);
    // Goes on with a search that had no target: now paths may also start from these vertices. Costs only as much as
    // the part of the mesh that is cheaper to reach from there.
    SearchResult AddStarts(const Indices& starts, int pathType, Thermometer* progress, int options);
    void ForgetSearch();
    // These go by the last search.
    void BuildLineFromPath(std::uint32_t end, Multiline& line) const;  // in front of what the line has
    void ClaimPath(std::uint32_t end, int pieceId);

    Indices UnmarkPiece(int pieceId);  // gives the vertices that it had claimed

private:
    SearchResult Search(const Indices& starts, std::uint32_t target, int pathType, Thermometer* progress, int options);

    Indices m_Reached;  // by rank
};

// Puts the point of a vertex, with its index, before or after a polyline.
enum class LineEnd { First, Last };
void Extend(Multiline& line, LineEnd end, const GPointDouble& point, std::uint32_t index, double tolerance = 0.0);
std::uint32_t IndexAt(const Multiline& line, LineEnd end);

}  // namespace kyl::Algo::Detection
