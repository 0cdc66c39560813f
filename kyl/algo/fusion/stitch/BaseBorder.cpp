// Crossings that are found one by one, each with its tolerance, contradict each other where the border runs through a
// vertex or along an edge; and meshes cut from one grid do that all the time. Two things keep them consistent.
//
// Perturbation: each border vertex is represented by a point a little outside the base, strictly inside one triangle of
// the overlapping mesh. So whatever lies exactly on the border counts as covered, and meshes that merely abut are sewn.
// The real vertices don't move for that; the edges without length that result are collapsed after sewing.
//
// Walking: a border edge is followed from the triangle of its start to that of its end, along the section with an
// upright plane. Only the side of each vertex is asked, so every crossing begins in the triangle where the last ended.
#include "kyl/algo/fusion/stitch/BaseBorder_internal.h"

#include <algorithm>
#include <cassert>
#include <optional>
#include <unordered_map>
#include <utility>

#include "kyl/algo/fusion/stitch/Surroundings_internal.h"
#include "kyl/algo/selection/SelectTrianglesWithMultiline.h"
#include "kyl/data/line/Multiline.h"
#include "kyl/data/primitive/TriangleFanCursor.h"
#include "kyl/data/surface/edit/LocalEdits_internal.h"
#include "kyl/data/surface/MeshCore.h"
#include "kyl/data/surface/TriangleLinks_internal.h"
#include "kyl/foundation/Exceptions.h"
#include "kyl/foundation/TBBHelper.h"

namespace kyl::Algo::Fusion::Stitch {

using Data::Primitive::NextCorner;
using Data::Primitive::PreviousCorner;
using Data::Primitive::TriangleFanCursor;
using Data::Surface::EdgeBack;
using Crossings = std::vector<iS3_StitchCrossing>;

namespace {

constexpr double Perturbation = 1e-3;  // of the border's edges: above the rounding of floats, below what shows
constexpr double ThinShare = 5e-3;     // of the height of the border's triangles, where those are thin
constexpr double Slant = 0.2718;       // of the offset against the bisector; any slope that grids don't have
constexpr double LeastWeight = 1e-6;   // keeps the point within its triangle, off the edges
constexpr double ProbeDistance =
    0.01;  // of its triangle's height: how far outside an edge more of the base is looked for

GVector3 AlongOf(const BorderEdge& e) { return e.Face->Corner(NextCorner(e.Edge)) - e.Start->Position; }
GVector3 NormalOf(const Triangle* t) { return t ? t->GetNormal(1) : GVector3(); }
GVector3 OutwardsOf(const BorderEdge& e) { return Cross(AlongOf(e), NormalOf(e.Face)).Normalized(); }

BaseBorder GatherEdges(const MeshCore& base) {
    const auto keyOf = [](const Triangle* t, int edge) { return 3 * std::uint64_t(t->TableIndex) + edge; };
    BaseBorder border;
    std::unordered_map<std::uint64_t, std::uint32_t> positions;
    for (Triangle* const t : base.Triangles) {
        for (int edge = 0; edge < 3; ++edge) {
            if (t->Neighbor[edge]) continue;
            positions[keyOf(t, edge)] = std::uint32_t(border.size());
            BorderEdge& e = border.emplace_back();
            e.Face = t, e.Edge = edge, e.Start = t->Vertex[edge];
        }
    }
    for (BorderEdge& e : border) {
        TriangleFanCursor fan(e.Face, e.Face->Vertex[NextCorner(e.Edge)]);
        while (fan.IsInside()) fan.Forward();
        if (fan.GetState() == TriangleFanCursor::State::Border)
            e.Next = positions.at(keyOf(fan.GetTriangle(), fan.GetCorner()));
    }
    return border;
}

// The way from the arrival at the start to the departure.
Crossings TurnAtStart(const Surroundings::Passage& passage) {
    Crossings turn;
    for (const Surroundings::Passed& passed : passage.Edges) {
        iS3_StitchCrossing& c = turn.emplace_back();
        c.From = passed.From, c.FromEdge = passed.FromEdge;
        c.To = passed.To, c.ToEdge = passed.ToEdge;
        c.Leftwards = passed.Leftwards;
    }
    return turn;
}

// What is left of a turn where the border doesn't go on across the mesh: its way off the mesh, if it has one.
Crossings WayOff(Crossings turn) {
    const auto exit = std::ranges::find(turn, nullptr, &iS3_StitchCrossing::To);
    turn.erase(exit == turn.end() ? turn.begin() : exit + 1, turn.end());
    return turn;
}

// Also small beside the triangles there: a larger step would leave thin ones, and come to lie in others.
double StepAt(const BorderEdge& before, const BorderEdge& e) {
    const auto heightOf = [](const Triangle& t) { return 2.0 * t.GetArea() / t.LongestEdge(); };
    const double most = Perturbation * std::min(AlongOf(before).Length(), AlongOf(e).Length());
    const double thin = ThinShare * std::min(heightOf(*before.Face), heightOf(*e.Face));
    return std::max(Perturbation * most, std::min(most, thin));
}

void LocateStart(BorderEdge& e, const BorderEdge& before, const Mesh& overlapping, const Reach& reach) {
    constexpr double Touching = 0.1;  // of the way to the stand-in
    const GVector3 next = AlongOf(e), last = -AlongOf(before);
    const double size = e.Step = StepAt(before, e);
    const GVector3 normal = VertexProjectionDirection(*e.Start),
                   outwards = (OutwardsOf(before) + OutwardsOf(e)).Normalized();
    e.Arrival.Offset = e.Departure.Offset = size * (outwards + Slant * Cross(normal, outwards));

    // Where the meshes touch, the border may run along a sharp edge, or meet the rim of a mesh that stands square to
    // the base. So the way outside is looked for along the surface.
    if (const MeshPoint foot = NearestPoint(overlapping, e.Start->Position, {}, {Touching * size})) {
        Surroundings around(*foot.Face, foot.Point, Touching * size);
        // Where borders touch, several fans meet in one place, and the one under the base counts.
        if (!around.IsClosed()) {
            const GPointDouble inside = e.Start->Position - size * outwards;
            const MeshPoint under = NearestPoint(overlapping, inside, {}, {Touching * size});
            if (under && (NearestPointIn(*under.Face, foot.Point) - foot.Point).Length() <= Touching * size)
                around = Surroundings(*under.Face, foot.Point, Touching * size);
        }
        if (const auto passage = around.PassOnTheRight(last, next, size)) {
            if (passage->Arrival.Face) e.Arrival = passage->Arrival;
            if (passage->Departure.Face) e.Departure = passage->Departure;
            e.Crossings = TurnAtStart(*passage);
        }
        return;
    }
    const GPointDouble p = e.Start->Position + e.Arrival.Offset;
    const MeshPoint foot = NearestPoint(overlapping, p, normal, reach);
    // Of a mesh that stands square to the base, it passes over triangles by rounding alone, also those at the border.
    const MeshPoint any = NearestPoint(overlapping, p, {}, {reach.MaxDistance});
    if (!foot || LiesBeyondBorder(*foot.Face, p) || LiesBeyondBorder(*any.Face, p)) return;
    std::array<double, 3> weights = WeightsIn(*foot.Face, foot.Point);
    double sum = 0.0;
    for (double& weight : weights) sum += weight = std::max(weight, LeastWeight);
    for (double& weight : weights) weight /= sum;
    e.Arrival.Face = e.Departure.Face = foot.Face;
    e.Arrival.Weights = e.Departure.Weights = weights;
}

bool IsHiddenByBase(const BorderEdge& e, const Mesh& base, const Reach& reach) {
    const GVector3 along = AlongOf(e);
    const double height = 2.0 * e.Face->GetArea() / along.Length();
    const GPointDouble probe = e.Start->Position + 0.5 * along + ProbeDistance * height * OutwardsOf(e);
    const MeshPoint hit = NearestHit(base, probe, NormalOf(e.Face), reach);
    return hit && std::ranges::min(WeightsIn(*hit.Face, hit.Point)) >= 0.0;  // the search is lenient at edges
}

// The way of one border edge across the overlapping mesh. Vectors start at the edge's first vertex.
class EdgeWalk {
public:
    EdgeWalk(const BorderEdge& edge, const BorderEdge& next, double maxDistance)
        : m_Origin(edge.Start->Position),
          m_Along(AlongOf(edge)),
          m_First(edge.Departure.Face),
          m_Last(next.Arrival.Face),
          m_MaxDistance(maxDistance),
          m_Step(std::max(edge.Step, next.Step)),
          m_Turn(edge.Crossings),
          m_Start(PlaceOf(edge.Start, edge.Departure)),
          m_Chord(PlaceOf(next.Start, next.Arrival) - m_Start) {
        m_Up = (2.0 * NormalOf(edge.Face) + NormalOf(m_First) + NormalOf(m_Last)).Normalized();
        // Square to the chord, and so that both vertices of the edge lie to the left, also where it meets a sharp edge.
        const auto acrossChord = [&](const GVector3& v) {
            return (v - Dot(v, m_Chord) / m_Chord.SquareLength() * m_Chord).Normalized();
        };
        m_Left = -(acrossChord(edge.Departure.Offset) + acrossChord(next.Arrival.Offset));
        m_Ahead = m_Chord / m_Chord.SquareLength();
    }

    // When all the edge lies on the mesh.
    std::optional<Crossings> Through() const {
        Crossings way = m_Turn;
        return m_First && m_Last && Walk(m_First, Forwards, way) == End::Arrived ? std::optional(way) : std::nullopt;
    }

    // When it doesn't: the stretches from its start to a free edge, between free edges, and from one to its end.
    Crossings InStretches(const Mesh& overlapping) const {
        Crossings way = m_Turn, last;
        if (m_First && Walk(m_First, Forwards, way) != End::Left) way.clear();
        if (m_Last && Walk(m_Last, Backwards, last) != End::Left) last.clear();
        for (const iS3_StitchCrossing& entry : FindEntries(overlapping)) {
            if (!last.empty() && entry.Parameter >= last.back().Parameter) break;
            if (!way.empty() && entry.Parameter < way.back().Parameter) continue;
            Crossings stretch{entry};
            if (Walk(entry.To, Forwards, stretch) == End::Left) way.insert(way.end(), stretch.begin(), stretch.end());
        }
        way.insert(way.end(), last.rbegin(), last.rend());
        return way;
    }

    // The point of a crossing lies between the two edges, nearer to the one that is crossed nearer to an end.
    void Place(Crossings& way) const {
        double reached = 0.0;
        for (iS3_StitchCrossing& c : way) {
            c.Parameter = reached = std::clamp(c.Parameter, reached, 1.0);
            const auto [right, left] = EndsOf(c);
            const double baseLength = m_Along.Length(), overlapLength = (left - right).Length();
            // A vertex right on the border is only kept off it by the stand-ins.
            const double leftwards = (1.0 - c.Leftwards) * overlapLength <= 3.0 * m_Step ? 1.0 : c.Leftwards;
            const GVector3 onBase = c.Parameter * m_Along, onOverlap = right + leftwards * (left - right);
            const double baseSlack = c.Parameter * (1.0 - c.Parameter) * baseLength;
            const double slack = baseSlack + leftwards * (1.0 - leftwards) * overlapLength;
            c.Point = m_Origin + (onBase + (slack > 0.0 ? baseSlack / slack : 0.5) * (onOverlap - onBase));
            c.ShorterEdge = std::min(baseLength, overlapLength);
        }
    }

private:
    enum Sense { Forwards, Backwards };
    enum class End { Arrived, Left, Lost };  // in the triangle of the other end; over a free edge; anything else

    GVector3 PlaceOf(const MeshVertex* start, const Surroundings::Place& place) const {
        if (!place.Face) return start->Position - m_Origin + place.Offset;
        GVector3 sum;
        for (int k = 0; k < 3; ++k) sum += place.Weights[k] * (place.Face->Corner(k) - m_Origin);
        return sum;
    }
    double SideOf(const GVector3& p) const { return Dot(p - m_Start, m_Left); }
    bool IsLeft(const Triangle& t, int corner) const { return SideOf(t.Corner(corner) - m_Origin) > 0.0; }

    // The edge by which the walk leaves a triangle; -1 when the plane misses that.
    int ExitOf(const Triangle& t, Sense sense) const {
        for (int edge = 0; edge < 3; ++edge)
            if (IsLeft(t, edge) == (sense == Backwards) && IsLeft(t, NextCorner(edge)) == (sense == Forwards))
                return edge;
        return -1;
    }

    std::pair<GVector3, GVector3> EndsOf(const iS3_StitchCrossing& c) const {  // of the crossed edge: right, left
        if (c.From) return {c.From->Corner(c.FromEdge) - m_Origin, c.From->Corner(NextCorner(c.FromEdge)) - m_Origin};
        return {c.To->Corner(NextCorner(c.ToEdge)) - m_Origin, c.To->Corner(c.ToEdge) - m_Origin};
    }

    // Nothing when it lies out of reach, or the links are unfit to walk on.
    std::optional<iS3_StitchCrossing> CrossingAt(Triangle& t, int edge, Sense sense) const {
        Triangle* const beyond = t.Neighbor[edge];
        const int back = EdgeBack(t, edge);
        if (beyond && (back < 0 || beyond->Vertex[back] == t.Vertex[edge])) return {};
        iS3_StitchCrossing c;
        c.From = &t, c.FromEdge = edge, c.To = beyond, c.ToEdge = back;
        if (sense == Backwards) std::swap(c.From, c.To), std::swap(c.FromEdge, c.ToEdge);

        const auto [right, left] = EndsOf(c);
        c.Leftwards = SideOf(right) / (SideOf(right) - SideOf(left));
        const GVector3 fromStart = right + c.Leftwards * (left - right) - m_Start;
        c.Parameter = Dot(fromStart, m_Ahead);
        // Between two ends that lie on the mesh, the edge is a chord of it, and may sag by some of its length.
        const double reach = m_First && m_Last ? std::max(m_MaxDistance, 0.25 * m_Along.Length()) : m_MaxDistance;
        if (!((fromStart - std::clamp(c.Parameter, 0.0, 1.0) * m_Chord).Length() <= reach)) return {};
        return c;
    }

    End Walk(Triangle* const from, Sense sense, Crossings& way) const {
        const Triangle* const goal = sense == Forwards ? m_Last : m_First;
        for (Triangle* t = from; t != goal;) {
            const int edge = ExitOf(*t, sense);
            const auto crossing = edge < 0 ? std::nullopt : CrossingAt(*t, edge, sense);
            if (!crossing) return End::Lost;
            way.push_back(*crossing);
            t = t->Neighbor[edge];
            if (!t) return End::Left;
            if (t == from) return End::Lost;  // a section has no branches: this is the only way to go round
        }
        return End::Arrived;
    }

    // The free edges over which the border edge comes onto the mesh, from its start on.
    Crossings FindEntries(const Mesh& overlapping) const {
        using Near = Selection::SelectTrianglesWithMultiline;
        const Multiline line{m_Origin + m_Start, m_Origin + m_Start + m_Chord};
        const auto [near, code] = Near::Compute({overlapping, line, m_MaxDistance});
        if (code == Near::ExitCode::UnexpectedError) throw Exception::E_Exception("A selection of triangles failed.");
        Crossings entries;
        for (const unsigned index : near.SelectedTriangles) {
            Triangle& t = *CoreOf(overlapping).Triangles[index];
            const int edge = ExitOf(t, Backwards);
            if (edge < 0 || t.Neighbor[edge] || Dot(NormalOf(&t), m_Up) <= 0.0) continue;
            const auto entry = CrossingAt(t, edge, Backwards);
            if (entry && entry->Parameter >= 0.0 && entry->Parameter < 1.0) entries.push_back(*entry);
        }
        std::ranges::sort(entries, {},
                          [](const iS3_StitchCrossing& c) { return std::pair(c.Parameter, c.To->TableIndex); });
        return entries;
    }

    GPointDouble m_Origin;
    GVector3 m_Along;
    Triangle *m_First, *m_Last;  // under the two ends, or null
    double m_MaxDistance, m_Step;
    Crossings m_Turn;           // round the first end, before the walk
    GVector3 m_Start, m_Chord;  // between the points that stand in for the ends
    GVector3 m_Up, m_Left;
    GVector3 m_Ahead;  // its product with the chord is 1
};

// Splits a free edge at a new vertex. The triangle keeps the first part; the result has the second, and the edge after
// it, under the same numbers.
Triangle* SplitFreeEdge(MeshCore& mesh, Triangle& t, int edge, MeshVertex* middle) {
    const int after = NextCorner(edge), before = PreviousCorner(edge);
    Data::Surface::CompleteNewVertex(*middle, mesh, t, edge);
    Data::Surface::TriangleHeritage heritage(t);
    heritage.PlaceOnEdge(*middle, edge, Data::Surface::ShareAt(t.Corner(edge), t.Corner(after), middle->Position));
    auto* const rest = new Triangle();
    mesh.InsertInTable(rest);
    std::ranges::copy(t.Vertex, rest->Vertex);
    rest->Flags = t.Flags;
    rest->Vertex[edge] = middle;
    heritage.GiveTo(*rest);
    if (const int back = EdgeBack(t, after); back >= 0) {
        rest->Neighbor[after] = t.Neighbor[after];
        t.Neighbor[after]->Neighbor[back] = rest;
    }
    t.Vertex[after] = middle;
    heritage.GiveTo(t);
    t.Neighbor[after] = rest;
    rest->Neighbor[before] = &t;
    t.SetAttribEdge(after, 0);
    rest->SetAttribEdge(before, 0);
    for (MeshVertex* const v : rest->Vertex) v->TriUsing = rest;
    return rest;
}

}  // namespace

BaseBorder FollowBorder(const Mesh& base, const Mesh& overlapping, double maxDistance) {
    using Multithread::Indices;
    using Multithread::TBBHelper::ParallelForEach;
    const Reach reach{maxDistance, /*KeepTriangleOrientation=*/true};
    BaseBorder border = GatherEdges(CoreOf(base));
    ParallelForEach(Indices(border), [&](std::size_t i) {
        if (border[i].Next != BorderEdge::None) LocateStart(border[border[i].Next], border[i], overlapping, reach);
    });
    for (BorderEdge& e : border) {
        if (e.Next == BorderEdge::None) {
            e.Crossings.clear();
            continue;
        }
        const EdgeWalk walk(e, border[e.Next], maxDistance);
        const std::optional<Crossings> through = walk.Through();
        Crossings turn = std::exchange(e.Crossings, through ? *through : walk.InStretches(overlapping));
        if (!e.Crossings.empty() && IsHiddenByBase(e, base, reach)) e.Crossings = WayOff(std::move(turn));
        walk.Place(e.Crossings);
    }
    return border;
}

void SplitCrossedEdges(MeshCore& base, BaseBorder& border) {
    for (BorderEdge& e : border) {
        if (e.Crossings.empty()) continue;
        assert(e.Next != BorderEdge::None);
        assert(std::ranges::is_sorted(e.Crossings, {}, &iS3_StitchCrossing::Parameter));
        MeshVertex* const end = e.Face->Vertex[NextCorner(e.Edge)];
        Triangle* rest = e.Face;
        for (iS3_StitchCrossing& c : e.Crossings) {
            // So near to an end, only the stand-in makes a difference.
            const auto isAt = [&](const BorderEdge& of) {
                return (c.Point - of.Start->Position).Length() <= 3.0 * of.Step;
            };
            c.IsAtEnd = isAt(e) || isAt(border[e.Next]);
            if (c.IsAtEnd) {
                c.Vertex = isAt(e) ? e.Start : end;
                continue;
            }
            c.Vertex = new MeshVertex(c.Point);
            base.Vertices.RecordNewElm(c.Vertex);
            rest = SplitFreeEdge(base, *rest, e.Edge, c.Vertex);
        }
        if (border[e.Next].Face == e.Face) border[e.Next].Face = rest;
    }
}

}  // namespace kyl::Algo::Fusion::Stitch
