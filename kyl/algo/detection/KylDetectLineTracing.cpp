// The vertices around the seed that bend as it does form a region, which follows the ridge and its branches. The
// cheapest paths from the seed to all of them gather on the crests, as brooks do in a river. So the traffic of a
// vertex, the number of paths through it, marks the skeleton of the region, and traces follow it outwards from the
// seed.
//
// For a single line, the traces only tell its two ends. For all branches, more sweeps from the extremities of the
// skeleton even out the traffic, which would else fade towards them.
#include <algorithm>
#include <climits>
#include <cmath>
#include <unordered_map>

#include "kyl/algo/detection/DetectionGraph_internal.h"
#include "kyl/algo/detection/KylDetectLine.h"
#include "kyl/data/line/GMultiLine.h"
#include "kyl/data/primitive/MeshVertex.h"
#include "kyl/platform/Exception.h"

namespace kyl::Algo::Detection {

using Indices = DetectionGraph::Indices;
using SearchResult = DetectionGraph::SearchResult;
using SeedMode = KylDetectLine::SeedMode;

namespace {

constexpr unsigned ShortBranch = 5;  // in points: noise
constexpr std::uint32_t TrafficLimitOnCreases = 4, LeastTrafficLimitOfBranches = 20;

std::uint32_t Share(std::uint32_t traffic, double share) { return std::uint32_t(traffic * share); }

template <class Curvature>
float MeanAround(const DetectionGraph& graph, std::uint32_t vertex, const Curvature& curvatureOf) {
    const auto& edges = graph.Vertices[vertex].Neighbours;
    double sum = 0.0;
    for (const auto& edge : edges) sum += curvatureOf(graph.Vertices[edge.To]);
    return edges.empty() ? 0.0f : float(sum / double(edges.size()));
}

// The busy vertices from which the traffic goes on to a single neighbour.
Indices FindExtremities(const DetectionGraph& graph, std::uint32_t limit) {
    Indices extremities;
    for (std::uint32_t i = 0; i < graph.Vertices.size(); ++i) {
        const DijkstraData& v = graph.Vertices[i];
        const auto goesOn = [&](const DijkstraData::Edge& edge) {
            const DijkstraData& w = graph.Vertices[edge.To];
            return w.Candidate && w.Traffic > std::max(limit, Share(v.Traffic, 0.85));
        };
        if (v.Candidate && v.Traffic > limit && std::ranges::count_if(v.Neighbours, goesOn) == 1)
            extremities.push_back(i);
    }
    return extremities;
}

// Gives the new limit of the traffic; none when a sweep fails.
std::optional<std::uint32_t> SweepFromExtremities(DetectionGraph& graph, std::uint32_t limit, int pathType,
                                                  Thermometer* progress, int options) {
    for (const std::uint32_t extremity : FindExtremities(graph, limit)) {
        const float mean = MeanAround(graph, extremity, [](const auto& v) { return std::abs(v.SmoothCurvature); });
        graph.GrowCandidates(extremity, 0.1f * mean, true, std::nullopt);
        if (graph.ComputeDijkstra(extremity, NoVertex, pathType, progress, options) == SearchResult::Failed)
            return std::nullopt;
        graph.Vertices[extremity].Traffic += graph.AddTraffic();
    }
    std::uint64_t sum = 0, busy = 0;
    for (const DijkstraData& v : graph.Vertices) sum += v.Traffic, busy += v.Traffic != 0;
    return std::max(Share(std::uint32_t(busy ? sum / busy : 0), 0.1), LeastTrafficLimitOfBranches);
}

struct Trace {
    Multiline Line;
    int Branches = 0;  // that go on from its end; none where it ran dead
};

// Follows the highest traffic, and claims each vertex that it enters.
Trace Follow(DetectionGraph& graph, std::uint32_t start, std::uint32_t limit, int id, bool stopAtForks) {
    Trace trace;
    Extend(trace.Line, LineEnd::Last, graph.Vertices[start].Position, start);
    for (std::uint32_t at = start; trace.Branches == 0;) {
        const std::uint32_t needed = std::min(limit, Share(graph.Vertices[at].Traffic, 0.9));
        std::uint32_t best = NoVertex;
        int ways = 0;
        for (const auto& edge : graph.Vertices[at].Neighbours) {
            const DijkstraData& w = graph.Vertices[edge.To];
            if (!w.Candidate || w.PieceId != 0 || w.Traffic <= needed) continue;
            ++ways;
            if (best == NoVertex || w.Traffic > graph.Vertices[best].Traffic) best = edge.To;
        }
        if (best == NoVertex) break;
        at = best;
        graph.Vertices[at].PieceId = id;
        Extend(trace.Line, LineEnd::Last, graph.Vertices[at].Position, at);
        if (stopAtForks && ways > 2) trace.Branches = ways - 1;
    }
    return trace;
}

// The first trace claims the path to its end, with a band, so that the second one leaves in the other direction.
Indices FindTwoEnds(DetectionGraph& graph, std::uint32_t seed, std::uint32_t limit) {
    Indices ends;
    for (const int id : {1, 2}) {
        ends.push_back(IndexAt(Follow(graph, seed, limit, id, false).Line, LineEnd::Last));
        graph.ClaimPath(ends.back(), id);
    }
    return ends;
}

// Where a trace had just two ways, it took one of them for the crest and the other for its slope. But that may be an
// arm: then it leads away from all other lines.
void TraceMissedArms(DetectionGraph& graph, std::uint32_t limit, std::vector<Multiline>& branches) {
    for (std::size_t next = 0; next < branches.size(); ++next) {
        const Multiline traced = branches[next];
        for (const auto* const point : traced.Convert().GetVertices()) {
            const int id = int(branches.size() + 1);
            const Multiline line = Follow(graph, point->TableIndex, limit, id, false).Line;
            const auto isFree = [&](const auto* v) {
                return std::ranges::all_of(graph.Vertices[v->TableIndex].Neighbours, [&](const auto& edge) {
                    const int other = graph.Vertices[edge.To].PieceId;
                    return other == 0 || other == id;
                });
            };
            if (std::ranges::count_if(line.Convert().GetVertices(), isFree) > ShortBranch) branches.push_back(line);
        }
    }
}

std::vector<Multiline> TraceBranches(DetectionGraph& graph, std::uint32_t seed, std::uint32_t limit, bool followForks) {
    const auto isBusy = [&](const DijkstraData::Edge& edge) { return graph.Vertices[edge.To].Traffic > limit; };
    Indices starts(followForks ? std::ranges::count_if(graph.Vertices[seed].Neighbours, isBusy) : 2, seed);
    std::vector<Multiline> branches;
    for (std::size_t next = 0; next < starts.size(); ++next) {  // each fork has claimed a vertex, so this ends
        const Trace trace = Follow(graph, starts[next], limit, int(branches.size() + 1), followForks);
        starts.insert(starts.end(), trace.Branches, IndexAt(trace.Line, LineEnd::Last));
        if (trace.Branches > 0 || trace.Line.GetPointCount() > ShortBranch) branches.push_back(trace.Line);
    }
    if (followForks) TraceMissedArms(graph, limit, branches);
    return branches;
}

// Moves the points of the other line to the end at which the two meet.
void Absorb(Multiline& line, LineEnd end, Multiline& other) {
    constexpr double RefuseNothing = -1.0;
    if (other.IsEmpty()) return;  // it met both ends
    if (IndexAt(other, LineEnd::First) != IndexAt(line, end)) other.Reverse();
    for (const auto* const v : other.Convert().GetVertices())
        Extend(line, end, v->Position, v->TableIndex, RefuseNothing);
    other.Clear();
}

// Empties short spurs, and joins lines where just two meet.
void JoinBranches(std::vector<Multiline> lines) {
    std::unordered_map<std::uint32_t, std::vector<std::size_t>> linesAt;  // those that end at a vertex, or once did
    const auto enter = [&](std::size_t i, LineEnd end) {
        std::vector<std::size_t>& there = linesAt[IndexAt(lines[i], end)];
        if (std::ranges::find(there, i) == there.end()) there.push_back(i);
    };
    const auto othersAt = [&](std::size_t i, LineEnd end) {
        const std::uint32_t vertex = IndexAt(lines[i], end);
        std::vector<std::size_t> others = linesAt[vertex];
        std::erase_if(others, [&](std::size_t k) {
            return k == i || lines[k].IsEmpty() ||
                   (IndexAt(lines[k], LineEnd::First) != vertex && IndexAt(lines[k], LineEnd::Last) != vertex);
        });
        return others;
    };
    for (std::size_t i = 0; i < lines.size(); ++i)
        if (!lines[i].IsEmpty()) enter(i, LineEnd::First), enter(i, LineEnd::Last);

    for (std::size_t i = 0; i < lines.size(); ++i) {
        if (lines[i].IsEmpty()) continue;
        const std::vector<std::size_t> before = othersAt(i, LineEnd::First), after = othersAt(i, LineEnd::Last);
        if (lines[i].GetPointCount() < ShortBranch && (before.empty() || after.empty())) {
            lines[i].Clear();
            continue;
        }
        if (before.size() == 1) Absorb(lines[i], LineEnd::First, lines[before[0]]);
        if (after.size() == 1) Absorb(lines[i], LineEnd::Last, lines[after[0]]);
        enter(i, LineEnd::First), enter(i, LineEnd::Last);
    }
}

}  // namespace

int KylDetectLine::RebuildThroughSeed(MeshVertex* seed, const Indices& ends, Thermometer* progress, int options,
                                      double snapDistance) {
    DeleteData(Reset::CurrentLine);
    StartNewDetection(Reset::CurrentLine);
    InsertNode(0, seed);
    for (const auto& [end, position] : {std::pair(ends.front(), 0), std::pair(ends.back(), INT_MAX)}) {
        Multiline piece;
        const int result = AddNewNode(&m_DetectionMesh.GetVertex(end), position, PathType::SameConvexity, piece,
                                      progress, options, snapDistance);
        // On one side, the line may well end at the seed.
        if (result == AddResult::Added || result == AddResult::IsNode || result == AddResult::NoPath) continue;
        DeleteData(Reset::CurrentLine);
        StartNewDetection(Reset::CurrentLine);
        return SeedResult::NoLine;
    }
    return int(m_Pieces.size());
}

// Numbers the pieces that the joining has left, and lets them claim their vertices by these numbers.
void KylDetectLine::KeepBranches(int pathType) {
    std::erase_if(m_Pieces, [](const Piece& piece) { return piece.Line.IsEmpty(); });
    m_PieceCounter = 0;
    for (Piece& piece : m_Pieces) {
        piece.Type = pathType;
        piece.Id = ++m_PieceCounter;
        piece.From = &m_DetectionMesh.GetVertex(IndexAt(piece.Line, LineEnd::First));
        piece.To = &m_DetectionMesh.GetVertex(IndexAt(piece.Line, LineEnd::Last));
        for (const auto* const v : piece.Line.Convert().GetVertices())
            m_Graph->Vertices.at(v->TableIndex).PieceId = piece.Id;
    }
}

int KylDetectLine::CreateLineFromOneNode(MeshVertex* seed, int mode, int pathType, std::vector<Multiline>& lines,
                                         Thermometer* progress, int options, double snapDistance) {
    if (!Knows(seed)) return SeedResult::NoCandidates;
    DetectionGraph& graph = *m_Graph;
    DijkstraData& origin = graph.Vertices[seed->TableIndex];
    const bool isOneLine = mode == SeedMode::OneLine;
    int step = -101;  // the result, should an exception come now
    try {
        ComputeTypeOfDetection(*seed);
        const float mean = MeanAround(graph, seed->TableIndex, [&](const auto& v) { return graph.CurvatureOfType(v); });
        if (!(mean > 0.0f)) return SeedResult::NoCurvature;
        step = -102;
        if (!FindNode(seed)) InsertNode(m_Nodes.size(), seed);

        step = -100;
        graph.SetAllCandidates(false);
        graph.GrowCandidates(seed->TableIndex, mean * (isOneLine ? 0.3f : 0.2f), true, std::nullopt);
        if (graph.ComputeDijkstra(seed->TableIndex, NoVertex, pathType, progress, options) == SearchResult::Failed)
            return SeedResult::SweepFailed;

        step = -107;
        graph.AddTraffic();
        origin.Traffic = std::ranges::max_element(graph.Vertices, {}, &DijkstraData::Traffic)->Traffic;
        std::optional<std::uint32_t> limit = graph.DetectionType == DetectionGraph::Type::Crease
                                                 ? TrafficLimitOnCreases
                                                 : Share(origin.Traffic, isOneLine ? 0.3 : 0.4);
        step = -108;
        if (mode == SeedMode::AllBranches) limit = SweepFromExtremities(graph, *limit, pathType, progress, options);
        if (!limit) return SeedResult::ExtremitySweepFailed;

        step = -100;
        origin.Candidate = false;
        origin.PieceId = 1;
        if (isOneLine) {
            const Indices ends = FindTwoEnds(graph, seed->TableIndex, *limit);
            if (const int result = RebuildThroughSeed(seed, ends, progress, options, snapDistance); result < 0)
                return result;
        } else {
            for (const Multiline& branch :
                 TraceBranches(graph, seed->TableIndex, *limit, mode == SeedMode::AllBranches))
                m_Pieces.push_back({branch, pathType, 0, nullptr, nullptr});
            step = -110;
            JoinBranches(GetPieceLines());
            step = -111;
            KeepBranches(pathType);
        }
        lines = GetPieceLines();
        return int(lines.size());
    } catch (...) {
        HandleException();
        DeleteData(Reset::CurrentLine);
        return step;
    }
}

}  // namespace kyl::Algo::Detection
