// Dijkstra's algorithm over the edges. A step's cost depends on the step before it, so the path is the cheapest only
// among those that reach each vertex in its cheapest way.
//
// The weights are set by experience. They rise by classes, so steeply that a path rather takes many steps of a better
// class than one of a worse. They are for lengths in mean edges, and curvatures by mean edge: so paths are the same in
// any unit.
#include <algorithm>
#include <cassert>
#include <cmath>
#include <queue>

#include "kyl/algo/detection/DetectionGraph_internal.h"
#include "kyl/algo/detection/KylDetectLine.h"
#include "kyl/data/line/GMultiLine.h"
#include "kyl/platform/Exception.h"
#include "kyl/platform/Progress.h"

namespace kyl::Algo::Detection {

using PathOption = KylDetectLine::PathOption;
using PathType = KylDetectLine::PathType;
using Type = DetectionGraph::Type;

namespace {

constexpr float Undefined = Data::Primitive::ColorValue::NoValue;
// This equals the initial cost of a vertex. A step that costs as much labels the vertex but
// doesn't queue it, so no path goes on from there.
constexpr float Impassable = std::numeric_limits<float>::max();
constexpr float CheapEnough = 1000.0f;  // along curvature, the first path to the target below this cost is taken
constexpr double BandWidth = 8.0;       // in tolerances: two edges

// The price of one step, from the vertex it leads to, the flatness of its edge and the turn it
// makes. Search adds these up, so none may be negative. The ends of the path fix the convexity and
// the threshold once for all steps.
class StepCost {
public:
    StepCost(Type type, double meanEdge, const DijkstraData& start, const DijkstraData* target, int pathType,
             int options)
        : m_Type(type), m_MeanEdge(meanEdge > 0.0 ? meanEdge : 1.0), m_PathType(pathType), m_Options(options) {
        const bool isTargetSharper = target && std::abs(target->RawCurvature) > std::abs(start.RawCurvature);
        m_IsConvex = (isTargetSharper ? *target : start).IsConvex();
        // The threshold is a curvature by mean edge, like those it is compared with. With smoothed
        // curvatures of 0.5 and 0.8 at the ends and a mean edge of 2, it is 0.4 * 0.5 * 2 = 0.4.
        // Without a target, the start counts alone.
        m_Threshold =
            std::abs(0.4 * std::min(start.SmoothCurvature, (target ? *target : start).SmoothCurvature)) * meanEdge;
    }

    // "before" is null at the start.
    double operator()(const DijkstraData* before, const DijkstraData& from, const DijkstraData& to,
                      double flatness) const {
        GVector3 direction = to.Position - from.Position;
        const double length = direction.Normalize() / m_MeanEdge;
        if (m_PathType == PathType::Shortest) return length;

        std::optional<double> turn;  // 0 straight on, 1 square, 2 back
        // The second vector points backwards, so going straight on gives 1 - 1 = 0, and a bend of
        // 45 degrees 1 - 0.71 = 0.29. Along curvature only the strict option uses the turn.
        if (before && (IsStrict() || m_Type == Type::Crease))
            turn = 1.0 + Dot(direction, (before->Position - from.Position).Normalized());
        return m_Type == Type::Crease ? AlongCrease(from, to, length, flatness, turn)
                                      : AlongCurvature(to, length, flatness, turn);
    }

private:
    bool IsStrict() const { return m_Options & PathOption::SharpAndStraight; }
    bool BendsTheOtherWay(const DijkstraData& v) const {
        return m_PathType == PathType::SameConvexity && v.IsConvex() != m_IsConvex;
    }

    // With the strict option the weight jumps as the edge gets flatter: 0.85 gives 1.85, 0.95
    // gives 24.75 and 1 gives 101, or 101,000 if flat edges are shunned.
    double FlatnessWeight(double flatness) const {
        if (!IsStrict()) return 10.0;
        if (!(flatness > 0.9)) return flatness + 1.0;
        const double slope = flatness > 0.995 ? 100.0 : flatness > 0.98 ? 50.0 : 25.0;
        return (slope * flatness + 1.0) * (m_Options & PathOption::ShunFlatEdges ? 1000.0 : 1.0);
    }

    // Straight on gives 4, a bend of 45 degrees about 49 and a square one 80 * 2 + 10 = 170. The
    // strict option multiplies all but the last 10 by 1000, once the turn is above 0.01.
    double TurnWeight(double turn) const {
        if (!(turn > 0.01)) return 4.0 * (turn + 1.0);
        const double slope = turn > 0.8 ? 80.0 : turn > 0.2 ? 30.0 : 15.0;
        return slope * (turn + 1.0) * (IsStrict() ? 1000.0 : 1.0) + 10.0;
    }

    double AlongCrease(const DijkstraData& from, const DijkstraData& to, double length, double flatness,
                       std::optional<double> turn) const {
        if (to.SmoothCurvature == Undefined) return m_Threshold * 10000.0 * length;
        // The first step has no turn, and takes a middling weight in its place.
        const double weight = FlatnessWeight(flatness) * (turn ? TurnWeight(*turn) : 10.0);
        const double convexity = BendsTheOtherWay(to) ? 1000.0 : 1.0;
        // A nearly straight step, within some 25 degrees, between raw curvatures that differ by
        // less than half a percent follows the same crease. The test for zero guards the division.
        const bool goesOnAlike = turn && *turn < 0.1 && from.RawCurvature != 0.0f &&
                                 std::abs((from.RawCurvature - to.RawCurvature) / from.RawCurvature) < 0.005f;
        // The weight counts once for the step and once by length, so many short edges cost more
        // than one long one. With a weight of 40 and a length of 1 the step costs 80, or 48 if it
        // goes on alike, or 40,040 if it bends the other way.
        return weight + (goesOnAlike ? weight / 5.0 : weight) * convexity * length;
    }

    double CostPerLength(const DijkstraData& v) const {
        if (v.SmoothCurvature == Undefined) return m_Threshold * 10000.0;
        const double curvature = std::abs(v.SmoothCurvature) * m_MeanEdge;
        // This comes before the convexity, so a weak curvature of the wrong sign costs 20 and not
        // 50 over the threshold. For a threshold of 0.4, a curvature of 0.8 costs 1.25 per mean
        // edge, one below the threshold 50, and a strong one of the wrong sign 125.
        if (curvature < m_Threshold) return 20.0 / m_Threshold;
        return BendsTheOtherWay(v) ? 50.0 / m_Threshold : 1.0 / curvature;
    }

    double AlongCurvature(const DijkstraData& to, double length, double flatness, std::optional<double> turn) const {
        if (!IsStrict()) return CostPerLength(to) * length;
        // This part is added for each step, whatever its length, and outweighs the curvature in
        // most cases. From the second step on it is at least 500 * 11 = 5500, so CheapEnough can
        // then only be met by a first step straight to the target.
        double edge = flatness > 0.98  ? 10000.0 * flatness + 1.0
                      : flatness > 0.9 ? 1000.0 * flatness + 1.0
                                       : 500.0 * (flatness + 1.0);
        if (turn) {
            edge *= *turn > 0.8    ? 10000.0 * (*turn + 1.0) + 10.0
                    : *turn > 0.2  ? 5000.0 * (*turn + 1.0) + 10.0
                    : *turn > 0.03 ? 800.0 * *turn + 11.0
                                   : 100.0 * *turn + 11.0;
        }
        return CostPerLength(to) * length + edge;
    }

    Type m_Type;
    double m_MeanEdge;
    int m_PathType, m_Options;
    bool m_IsConvex;
    double m_Threshold;  // below this curvature, a vertex lies beside the line
};

}  // namespace

void Extend(Multiline& line, LineEnd end, const GPointDouble& point, std::uint32_t index, double tolerance) {
    end == LineEnd::First ? line.InsertFront(point, tolerance) : line.InsertBack(point, tolerance);
    // The index goes to the vertex that stands at that end after the insertion, and IndexAt reads
    // it back from there.
    line.Convert().GetVertex(end == LineEnd::First ? 0 : line.GetPointCount() - 1).TableIndex = index;
}

std::uint32_t IndexAt(const Multiline& line, LineEnd end) {
    return line.Convert().GetVertex(end == LineEnd::First ? 0 : line.GetPointCount() - 1).TableIndex;
}

// Only the vertices that were reached are reset, so this costs as much as the last search and not
// as the mesh. Candidates and claims stay.
void DetectionGraph::ForgetSearch() {
    for (const std::uint32_t i : m_Reached) {
        Vertices[i].Rank = Vertices[i].Predecessor = NoVertex;
        Vertices[i].Cost = Impassable;
    }
    m_Reached.clear();
}

DetectionGraph::SearchResult DetectionGraph::ComputeDijkstra(std::uint32_t start, std::uint32_t target, int pathType,
                                                             Thermometer* progress, int options) {
    ForgetSearch();
    return Search({start}, target, pathType, progress, options);
}

DetectionGraph::SearchResult DetectionGraph::AddStarts(const Indices& starts, int pathType, Thermometer* progress,
                                                       int options) {
    // The old labels stay and the new starts get cost 0, so the search spreads only where it makes
    // a vertex cheaper.
    return Search(starts, NoVertex, pathType, progress, options);
}

DetectionGraph::SearchResult DetectionGraph::Search(const Indices& starts, std::uint32_t target, int pathType,
                                                    Thermometer* progress, int options) try {
    General::ThermProgress steps(progress, double(Vertices.size()));
    // When a search goes on, its first start still sets the threshold and the convexity. Otherwise
    // new costs couldn't be compared with those already in the labels. Without earlier labels,
    // there must be at least one start.
    const DijkstraData& first = Vertices[m_Reached.empty() ? starts.front() : m_Reached.front()];
    const StepCost stepCost(DetectionType, MeanEdge(), first, target == NoVertex ? nullptr : &Vertices[target],
                            pathType, options);

    // Costs with ranks: among equals, the vertex reached first wins. An entry is stale once its vertex got cheaper.
    using Entry = std::pair<float, std::uint32_t>;
    std::priority_queue<Entry, std::vector<Entry>, std::greater<>> open;
    const auto relax = [&](std::uint32_t i, std::uint32_t predecessor, float cost) {
        DijkstraData& v = Vertices[i];
        // Only a strictly lower cost replaces a label, so no two entries of a vertex in the queue
        // have the same cost.
        if (v.IsReached() && !(cost < v.Cost)) return;
        if (!v.IsReached()) {
            m_Reached.push_back(i);
            // The rank is the place in m_Reached, and stays when the vertex gets cheaper later.
            v.Rank = std::uint32_t(m_Reached.size() - 1);
        }
        v.Cost = cost;
        v.Predecessor = predecessor;
        if (cost < Impassable) open.emplace(cost, v.Rank);
    };
    const auto takeNext = [&] {
        while (!open.empty()) {
            const auto [cost, rank] = open.top();
            open.pop();
            // If a vertex was queued at 9 and then at 6, the entry of 6 comes out first, and that
            // of 9 no longer matches its cost and is dropped.
            if (cost == Vertices[m_Reached[rank]].Cost) return m_Reached[rank];
        }
        return NoVertex;
    };

    for (const std::uint32_t start : starts) relax(start, NoVertex, 0.0f);
    for (std::uint32_t i = takeNext(); i != NoVertex; i = takeNext()) {
        steps.Progress(1.0, General::ProgressMode::Increment);
        // Once the target is taken from the queue nothing cheaper can follow, so its label is
        // final.
        if (i == target) return SearchResult::Found;
        const DijkstraData& from = Vertices[i];
        const DijkstraData* const before = from.Predecessor == NoVertex ? nullptr : &Vertices[from.Predecessor];
        for (const auto& [j, flatness] : from.Neighbours) {
            const DijkstraData& to = Vertices[j];
            // A path may end on a claimed vertex but not run through one. The target must still be
            // a candidate, while the starts are not tested at all.
            if (!to.Candidate || (j != target && (to.PieceId != 0 || to.ValidatedId != 0))) continue;
            // The sum is rounded to float before it is stored and queued, because takeNext
            // compares the two for equality.
            const auto cost = float(from.Cost + stepCost(before, from, to, flatness));
            relax(j, i, cost);
            // The target must have its label before this return, since BuildLineFromPath follows
            // the predecessors from there.
            if (j == target && DetectionType == Type::Curvature && cost < CheapEnough) return SearchResult::Found;
        }
    }
    // This is also the normal end of a search without a target, when the queue has run empty.
    return SearchResult::NotFound;
} catch (...) {
    HandleException();
    // The labels set so far remain listed in m_Reached, so the next ForgetSearch clears them.
    return SearchResult::Failed;
}

// No step has a negative cost, so the predecessors form a tree, and each chain of them ends at the start.
void DetectionGraph::BuildLineFromPath(std::uint32_t end, Multiline& line) const {
    assert(Vertices[end].IsReached());
    // The walk goes backwards and inserts in front, so the line runs from the start to the end
    // vertex.
    for (std::uint32_t i = end; i != NoVertex; i = Vertices[i].Predecessor)
        Extend(line, LineEnd::First, Vertices[i].Position, i);
}

// The band takes in the flanks of the ridge, so that the next piece doesn't run back beside this one. It narrows
// towards the ends, where other pieces must get away.
void DetectionGraph::ClaimPath(std::uint32_t end, int pieceId) {
    const GPointDouble first = Vertices[m_Reached.front()].Position, last = Vertices[end].Position;
    Indices band;
    for (std::uint32_t i = end; i != NoVertex; i = Vertices[i].Predecessor) {
        DijkstraData& v = Vertices[i];
        // A vertex that belongs to another piece, such as a target on it, keeps its claim.
        if (v.PieceId == 0) v.PieceId = pieceId;
        // With a mean edge of 1 the band reaches 2 to each side at most. At 3 from one end it has
        // narrowed to 1.5, and at the ends themselves to nothing.
        const double radius =
            std::min({BandWidth * Tolerance, (v.Position - first).Length() / 2.0, (v.Position - last).Length() / 2.0});
        // Beside a curvature of 0.8, a vertex needs more than 0.4 with the same sign. A claim also
        // marks it as visited, so the flood below comes to an end.
        const auto belongs = [&](const DijkstraData& w) {
            return w.Candidate && w.PieceId == 0 && (w.Position - v.Position).Length() < radius &&
                   std::abs(w.SmoothCurvature) > 0.5f * std::abs(v.SmoothCurvature) &&
                   w.SmoothCurvature * v.SmoothCurvature > 0.0f;
        };
        band.assign(1, i);
        for (std::size_t next = 0; next < band.size(); ++next) {
            for (const auto& edge : Vertices[band[next]].Neighbours) {
                if (!belongs(Vertices[edge.To])) continue;
                Vertices[edge.To].PieceId = pieceId;
                band.push_back(edge.To);
            }
        }
    }
}

}  // namespace kyl::Algo::Detection
