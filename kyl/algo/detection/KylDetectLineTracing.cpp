// The vertices around the seed that bend as it does form a region, which follows the ridge and its branches. Within it
// the cheapest paths keep to the crests. So the path to the farthest vertex is a line along the ridge. When paths may
// also start from anywhere on that line, the vertices of its flanks are near, and the farthest one is now the tip of
// the greatest branch; and so on until nothing but flanks is left. (Skeletons of neurons are found like this.)
#include <algorithm>
#include <cassert>
#include <climits>
#include <cmath>
#include <compare>
#include <map>
#include <optional>
#include <queue>
#include <ranges>
#include <set>
#include <span>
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

template <class Curvature>
float MeanAround(const DetectionGraph& graph, std::uint32_t vertex, const Curvature& curvatureOf) {
    const auto& edges = graph.Vertices[vertex].Neighbours;
    double sum = 0.0;
    for (const auto& edge : edges) sum += curvatureOf(graph.Vertices[edge.To]);
    return edges.empty() ? 0.0f : float(sum / double(edges.size()));
}

// In half widths of the ridge, from its skeleton. Flanks reach to 2, where the skeleton runs along one side. Beyond an
// end of it, the ridge goes on already where it reaches farther than to both sides.
constexpr double BeyondFlanks = 3.0, LeastBranch = 4.0, LeastContinuation = 1.5;

// Which vertices follow one another on some lines.
class SkeletonLinks {
public:
    explicit SkeletonLinks(const std::vector<Indices>& paths) {
        for (const Indices& path : paths) {
            for (std::size_t k = 1; k < path.size(); ++k) {
                m_Links[path[k]].push_back(path[k - 1]);
                m_Links[path[k - 1]].push_back(path[k]);
            }
        }
    }

    // Whether so many steps lead from one to the other.
    bool AreWithin(std::uint32_t steps, std::uint32_t from, std::uint32_t to) const {
        std::set<std::uint32_t> met{from};
        Indices front{from};
        for (; steps > 0 && !met.contains(to); --steps) {
            Indices next;
            for (const std::uint32_t at : front)
                for (const std::uint32_t beside : m_Links.at(at))
                    if (met.insert(beside).second) next.push_back(beside);
            front = std::move(next);
        }
        return met.contains(to);
    }

private:
    std::unordered_map<std::uint32_t, Indices> m_Links;
};

// The lines found so far, within the region of the candidates. All lengths here are in edges.
class Skeleton {
public:
    Skeleton(DetectionGraph& graph, const Indices& region, int pathType, Thermometer* progress, int options)
        : m_Graph(graph), m_Region(region), m_PathType(pathType), m_Progress(progress), m_Options(options) {
        MeasureDepths();
    }

    // Begins anew. False when a search fails; so below.
    bool Start(std::uint32_t seed) {
        m_Ways.assign(m_Graph.Vertices.size(), NoVertex);
        m_Feet.assign(m_Graph.Vertices.size(), NoVertex);
        m_Nexts.assign(m_Graph.Vertices.size(), NoVertex);
        if (m_Graph.ComputeDijkstra(seed, NoVertex, m_PathType, m_Progress, m_Options) == SearchResult::Failed)
            return false;
        MeasureWays({seed});
        m_Tips = {};
        for (std::uint32_t k = 0; k < m_Region.size(); ++k) Enter(k);
        return true;
    }

    // Whether the vertex lies farther from the skeleton than so many half widths of the ridge there.
    bool IsBeyond(double halfWidths, std::uint32_t vertex) const {
        return m_Ways[vertex] > halfWidths * m_HalfWidths[m_Feet[vertex]];
    }

    // The farthest vertex that can be reached and is accepted; NoVertex when there is none. Those refused aren't asked
    // about again.
    template <class Test>
    std::uint32_t TakeTip(const Test& isAccepted) {
        while (!m_Tips.empty()) {
            const auto [reach, place] = m_Tips.top();
            m_Tips.pop();
            const std::uint32_t i = m_Region[~place];
            if (reach != ReachOf(i))
                Enter(~place);  // the skeleton has come nearer
            else if (isAccepted(i))
                return i;
        }
        return NoVertex;
    }

    // Adds the cheapest path to the tip, and gives it.
    std::optional<Indices> Grow(std::uint32_t tip) {
        Indices path;
        for (std::uint32_t i = tip; i != NoVertex; i = m_Graph.Vertices[i].Predecessor) path.push_back(i);
        std::ranges::reverse(path);
        assert(m_Ways[path.front()] == 0);  // it branches off the skeleton
        if (m_Graph.AddStarts(path, m_PathType, m_Progress, m_Options) == SearchResult::Failed) return std::nullopt;
        MeasureWays(path);
        return path;
    }

    // No later path uses the flanks, but for those of the vertices given.
    void ShutFlanks(std::span<const std::uint32_t> open) {
        const std::set<std::uint32_t> openFeet(open.begin(), open.end());
        for (const std::uint32_t i : m_Region)
            if (m_Ways[i] != NoVertex && !IsBeyond(BeyondFlanks, i) && !openFeet.contains(m_Feet[i]))
                m_Graph.Vertices[i].Candidate = false;
    }
    std::uint32_t HalfWidthAt(std::uint32_t vertex) const { return m_HalfWidths[vertex]; }
    std::uint32_t FootOf(std::uint32_t vertex) const { return m_Feet[vertex]; }  // on the skeleton

    // The ways by which lines that end in the region go on to others: of a ring, for one, the searches leave out a part
    // that can be reached soon from both its ends. Each begins and ends on the skeleton.
    std::vector<Indices> FindBridges(const std::vector<Indices>& paths, std::set<std::uint32_t> freeEnds) const {
        struct Bridge {
            std::uint32_t Length, From, To;  // in the flanks of the two lines, side by side
            auto operator<=>(const Bridge&) const = default;
        };
        std::map<std::pair<std::uint32_t, std::uint32_t>, Bridge> shortest;  // by its ends
        for (const std::uint32_t i : m_Region) {
            if (!freeEnds.contains(m_Feet[i])) continue;
            for (const auto& edge : m_Graph.Vertices[i].Neighbours) {
                if (m_Feet[edge.To] == NoVertex || m_Feet[edge.To] == m_Feet[i]) continue;
                const Bridge bridge{m_Ways[i] + m_Ways[edge.To] + 1, i, edge.To};
                Bridge& best = shortest.try_emplace({m_Feet[i], m_Feet[edge.To]}, bridge).first->second;
                best = std::min(best, bridge);
            }
        }
        std::vector<Bridge> candidates;
        for (const auto& [ends, bridge] : shortest) candidates.push_back(bridge);
        std::ranges::sort(candidates);

        const SkeletonLinks links(paths);
        std::vector<Indices> bridges;
        for (const Bridge& bridge : candidates) {
            const std::uint32_t from = m_Feet[bridge.From], to = m_Feet[bridge.To];
            // What is nearly as near along the lines is a neighbour on the same one.
            if (!freeEnds.contains(from) || links.AreWithin(2 * bridge.Length, from, to)) continue;
            Indices way = WayToFoot(bridge.From);
            std::ranges::reverse(way);
            const Indices rest = WayToFoot(bridge.To);
            way.insert(way.end(), rest.begin(), rest.end());
            bridges.push_back(std::move(way));
            freeEnds.erase(from);
            freeEnds.erase(to);
        }
        return bridges;
    }

private:
    Indices WayToFoot(std::uint32_t vertex) const {
        Indices way{vertex};
        while (m_Ways[way.back()] > 0) way.push_back(m_Nexts[way.back()]);
        return way;
    }

    // The region goes round the end of a ridge in an arc, on which the farthest vertex lies anywhere. So depth counts
    // too, and leads to the middle; but less where the region is no ridge, and deepest beside the seed.
    std::uint32_t ReachOf(std::uint32_t vertex) const {
        return m_Ways[vertex] + std::min(2 * m_Depths[vertex], m_Ways[vertex] / 2);
    }

    void Enter(std::uint32_t place) {
        const std::uint32_t i = m_Region[place];
        if (m_Ways[i] != NoVertex && m_Ways[i] != 0) m_Tips.emplace(ReachOf(i), ~place);
    }

    void MeasureDepths() {
        m_Depths.assign(m_Graph.Vertices.size(), 0);
        Indices inwards;
        for (const std::uint32_t i : m_Region) {
            const auto leavesRegion = [&](const auto& edge) { return !m_Graph.Vertices[edge.To].Candidate; };
            if (!std::ranges::any_of(m_Graph.Vertices[i].Neighbours, leavesRegion)) continue;
            m_Depths[i] = 1;
            inwards.push_back(i);
        }
        for (std::size_t next = 0; next < inwards.size(); ++next) {
            for (const auto& edge : m_Graph.Vertices[inwards[next]].Neighbours) {
                if (!m_Graph.Vertices[edge.To].Candidate || m_Depths[edge.To] != 0) continue;
                m_Depths[edge.To] = m_Depths[inwards[next]] + 1;
                inwards.push_back(edge.To);
            }
        }
        if (inwards.empty()) {  // a whole closed surface that bends alike: no ridge, so nothing branches off a line
            m_HalfWidths.assign(m_Graph.Vertices.size(), std::uint32_t(m_Region.size()));
            return;
        }
        // The half width of a ridge is the depth of its middle, where the way inwards ends.
        m_HalfWidths = m_Depths;
        for (const std::uint32_t i : std::views::reverse(inwards))
            for (const auto& edge : m_Graph.Vertices[i].Neighbours)
                if (m_Depths[edge.To] > m_Depths[i]) m_HalfWidths[i] = std::max(m_HalfWidths[i], m_HalfWidths[edge.To]);
    }

    // Costs only as much as the part of the region that is nearer to the new vertices.
    void MeasureWays(Indices added) {
        for (const std::uint32_t i : added) m_Ways[i] = 0, m_Feet[i] = i;
        for (std::size_t next = 0; next < added.size(); ++next) {
            const std::uint32_t at = added[next];
            for (const auto& edge : m_Graph.Vertices[at].Neighbours) {
                if (!m_Graph.Vertices[edge.To].IsReached() || m_Ways[edge.To] <= m_Ways[at] + 1) continue;
                m_Ways[edge.To] = m_Ways[at] + 1;
                m_Feet[edge.To] = m_Feet[at];
                m_Nexts[edge.To] = at;
                added.push_back(edge.To);
            }
        }
    }

    DetectionGraph& m_Graph;
    const Indices& m_Region;
    int m_PathType;
    Thermometer* m_Progress;
    int m_Options;
    Indices m_Depths;  // from the border of the region
    Indices m_HalfWidths;
    Indices m_Ways, m_Feet;  // to the nearest vertex of the skeleton, and which that is
    Indices m_Nexts;         // the next vertex on that way
    // The reach of each vertex, once or more, and its place in the region; of equal ones the first comes first.
    std::priority_queue<std::pair<std::uint32_t, std::uint32_t>> m_Tips;
};

// The second end is the farthest vertex that can be reached from the seed without following the first path. It is the
// seed itself if the ridge ends there.
std::optional<Indices> FindTwoEnds(Skeleton& skeleton, std::uint32_t seed) {
    const std::uint32_t first = skeleton.TakeTip([](std::uint32_t) { return true; });
    if (first == NoVertex) return Indices{seed, seed};
    const std::optional<Indices> path = skeleton.Grow(first);
    if (!path) return std::nullopt;
    skeleton.ShutFlanks(std::span(*path).first(std::min<std::size_t>(path->size(), skeleton.HalfWidthAt(seed) + 1)));
    if (!skeleton.Start(seed)) return std::nullopt;
    const std::uint32_t second =
        skeleton.TakeTip([&](std::uint32_t i) { return skeleton.IsBeyond(LeastContinuation, i); });
    return Indices{first, second == NoVertex ? seed : second};
}

// Each from one end or joint to the next. Neither function has results when a search fails.
std::optional<std::vector<Multiline>> TraceBranches(const DetectionGraph& graph, Skeleton& skeleton,
                                                    std::uint32_t seed) {
    std::vector<Indices> paths;
    std::set<std::uint32_t> joints;
    int pathsFromSeed = 0;
    const auto isBranch = [&](std::uint32_t i) {
        if (paths.empty()) return true;
        const bool isContinuation = pathsFromSeed == 1 && skeleton.FootOf(i) == seed;
        return skeleton.IsBeyond(isContinuation ? LeastContinuation : LeastBranch, i);
    };
    for (std::uint32_t tip; (tip = skeleton.TakeTip(isBranch)) != NoVertex;) {
        std::optional<Indices> path = skeleton.Grow(tip);
        if (!path) return std::nullopt;
        joints.insert(path->front());
        pathsFromSeed += path->front() == seed;
        paths.push_back(std::move(*path));
    }
    std::set<std::uint32_t> freeEnds;
    for (const Indices& path : paths)
        if (!joints.contains(path.back())) freeEnds.insert(path.back());
    if (pathsFromSeed == 1) freeEnds.insert(seed);
    for (Indices& bridge : skeleton.FindBridges(paths, std::move(freeEnds))) {
        joints.insert({bridge.front(), bridge.back()});
        paths.push_back(std::move(bridge));
    }
    std::vector<Multiline> branches;
    for (const Indices& path : paths) {
        for (std::size_t k = 0; k < path.size(); ++k) {
            const GPointDouble& point = graph.Vertices[path[k]].Position;
            const bool isInner = k > 0 && k + 1 < path.size();
            if (k == 0) branches.emplace_back();
            Extend(branches.back(), LineEnd::Last, point, path[k]);
            if (!isInner || !joints.contains(path[k])) continue;
            branches.emplace_back();
            Extend(branches.back(), LineEnd::Last, point, path[k]);
        }
    }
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
        if (lines[i].IsEmpty() || lines[i].GetPointCount() >= ShortBranch) continue;
        if (othersAt(i, LineEnd::First).empty() || othersAt(i, LineEnd::Last).empty()) lines[i].Clear();
    }
    for (std::size_t i = 0; i < lines.size(); ++i) {
        if (lines[i].IsEmpty()) continue;
        const std::vector<std::size_t> before = othersAt(i, LineEnd::First), after = othersAt(i, LineEnd::Last);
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
        const Indices region =
            graph.GrowCandidates(seed->TableIndex, mean * (isOneLine ? 0.3f : 0.2f), true, std::nullopt);
        Skeleton skeleton(graph, region, pathType, progress, options);
        if (!skeleton.Start(seed->TableIndex)) return SeedResult::SweepFailed;

        if (isOneLine) {
            const std::optional<Indices> ends = FindTwoEnds(skeleton, seed->TableIndex);
            if (!ends) return SeedResult::ExtremitySweepFailed;
            if (const int result = RebuildThroughSeed(seed, *ends, progress, options, snapDistance); result < 0)
                return result;
        } else {
            const std::optional<std::vector<Multiline>> branches = TraceBranches(graph, skeleton, seed->TableIndex);
            if (!branches) return SeedResult::ExtremitySweepFailed;
            for (const Multiline& branch : *branches) m_Pieces.push_back({branch, pathType, 0, nullptr, nullptr});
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
