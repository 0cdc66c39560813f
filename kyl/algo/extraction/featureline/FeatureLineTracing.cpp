// Lines are followed from triangle to triangle across the crossed edges: first from their ends and junctions, and then
// what is left, which are rings and lines from border to border.
//
// The estimate of the curvatures breaks lines here and there. Two repairs follow: ends that lie around one vertex are
// joined, and an end is prolonged over a few vertices when another one lies straight ahead.
#include <algorithm>
#include <cassert>
#include <cmath>
#include <optional>
#include <unordered_map>

#include "kyl/algo/extraction/featureline/FeatureLines_internal.h"
#include "kyl/data/line/MultilineExt.h"
#include "kyl/data/surface/MeshCore.h"
#include "kyl/foundation/ThrowIfStopped_internal.h"

namespace kyl::Algo::Extraction::FeatureLines {

using Data::Line::MultilineExt;
using Data::Primitive::LineVertex;
using Data::Primitive::NextCorner;
using Data::Primitive::PreviousCorner;

namespace {

constexpr double SmallGap = 0.1;          // of the lines' lengths: it is closed whichever way they point
constexpr double JointCosine = 0.1;       // between the ends and a larger gap around a vertex: 84 degrees
constexpr double BridgeCosine = 0.2;      // between the ends and the gap that a bridge spans: 78 degrees
constexpr double StraightAhead = 0.95;    // the cosine between two steps of a bridge: 18 degrees
constexpr std::size_t LongestBridge = 5;  // in vertices

// A traced line with the triangles behind its ends: StartInfo belongs to the first point and
// EndInfo to the last. Whatever reverses the line must swap them too.
struct FeatureLinePiece {
    MultilineExt Line;
    // The triangles in which the line runs out; null at borders and junctions.
    const Triangle* StartInfo = nullptr;
    const Triangle* EndInfo = nullptr;

    // Turns the line so that it begins in the given triangle, which must be one of its two ends.
    // New points can then go in at the front.
    void StartAt(const Triangle* end) {
        if (end != EndInfo) return;
        Line.Reverse();
        std::swap(StartInfo, EndInfo);
    }
};

// An end of a line with the unit direction in which it leaves the line.
struct Tip {
    GPointDouble Point;
    GVector3 Outwards;
};

// Both tips read two points, which holds for pieces that passed Keep and have not been emptied by
// Link.
Tip FirstTip(const Multiline& line) { return {line[0], (line[0] - line[1]).Normalized()}; }
Tip LastTip(const Multiline& line) {
    return {line.GetLastPoint(), (line.GetLastPoint() - line[line.GetPointCount() - 2]).Normalized()};
}

// Each end must point along the gap towards the other. For a at x = 0 heading to +x and b at x = 3
// heading to -x, the products are 1, 1 and -1, which passes; if b headed to +x as well, the second
// would be -1.
bool FaceEachOther(const Tip& a, const Tip& b, double leastCosine) {
    const GVector3 gap = (b.Point - a.Point).Normalized();
    return Dot(a.Outwards, gap) > leastCosine && -Dot(b.Outwards, gap) > leastCosine &&
           Dot(a.Outwards, b.Outwards) < 0.0;
}

LineVertex Valued(const GPointDouble& point, double value) {
    LineVertex vertex(point);
    vertex.Colour.SetValueFloat(float(value));
    return vertex;
}

// For a vertex of the mesh this reads its own colour, not the curvature table.
double ValueOf(const Data::Primitive::VertexBase& vertex) { return double(vertex.Colour.GetValueFloat()); }

// Of the vertices, the first one that lies straightest ahead as seen along the normal, which may be null.
template <class Vertices>
const MeshVertex* FindStraightAhead(const Vertices& vertices, const GPointDouble& from, const GVector3& heading,
                                    const GVector3& normal) {
    // Taking out the part along the normal keeps a bend of the surface from counting as a turn. A
    // null normal takes out nothing.
    const auto flattened = [&](const GVector3& v) { return (v - Dot(v, normal) * normal).Normalized(); };
    const GVector3 ahead = flattened(heading);
    const MeshVertex* best = nullptr;
    // Starting from the limit instead of -1 makes the result null when no vertex is straight
    // enough.
    double bestCosine = StraightAhead;
    for (const MeshVertex* const v : vertices) {
        const double cosine = Dot(ahead, flattened(v->Position - from));
        if (cosine > bestCosine) best = v, bestCosine = cosine;
    }
    return best;
}

// Traces first and repairs afterwards, on shared state. Walking uses up the edges in Crossed,
// while CrossingCount keeps the number a triangle began with: 1 for an end, 2 for a passage, 3 for
// a junction. The repairs find open ends by that count, and Link sets it to 2 once an end is
// joined. The mesh and the curvatures are held by reference and must outlive the tracer.
class Tracer {
public:
    Tracer(const MeshCore& mesh, const Curvatures& curvatures, Kind kind, Crossings crossings,
           const Thermometer* onlyForStop)
        : m_Mesh(mesh),
          m_Curvatures(curvatures),
          m_Kind(kind),
          m_Crossings(std::move(crossings)),
          m_OnlyForStop(onlyForStop) {}

    // Has to come before the remaining chains: a trace begun midway records neither end triangles
    // nor junction centres. A line is not traced again from its far end, since the walk has used
    // up the crossing there.
    void TraceFromEndsAndJunctions() {
        for (const Triangle* const t : m_Mesh.Triangles) {
            const FeatureTriangleInfo& info = InfoOf(*t);
            if (info.CrossingCount != 1 && info.CrossingCount != 3) continue;
            for (int edge = 0; edge < 3; ++edge)
                if (info.IsCrossed(edge)) TraceFrom(*t, edge);
        }
    }

    // A passage with edges left over was reached from no end and no junction.
    void TraceRemainingChains() {
        for (const Triangle* const t : m_Mesh.Triangles)
            if (InfoOf(*t).CrossingCount == 2 && InfoOf(*t).Crossed) TraceThrough(*t);
    }

    // Lines are only closed on themselves once no other line is left to join.
    void JoinEndsAroundVertices() {
        // Collected once, before any change: joining removes ends but never makes new ones, so no
        // vertex is missed later.
        std::vector<std::uint32_t> vertices;
        for (const auto& [t, piece] : m_EndPiece)
            for (const MeshVertex* const v : t->Vertex) vertices.push_back(v->TableIndex);
        // The map is keyed by pointers and its order may differ between runs. Sorting makes the
        // order of the joins, and so the lines, repeatable.
        std::ranges::sort(vertices);
        vertices.erase(std::unique(vertices.begin(), vertices.end()), vertices.end());

        for (const bool mayClose : {false, true}) {
            // Each change uses up two ends, so the sweeps are bounded.
            for (bool changed = true; changed;) {
                changed = false;
                // The operator doesn't short-circuit, so every vertex gets its turn even after a
                // change.
                for (const std::uint32_t v : vertices) changed |= JoinAround(*m_Mesh.Vertices[v], mayClose);
            }
        }
    }

    void BridgeGaps() {
        // The count alone is not enough: the line of an end may have been dropped as too short,
        // and BridgeFrom needs a piece. Ends joined earlier in this loop have the count 2 by now
        // and are passed over.
        for (const Triangle* const t : m_Mesh.Triangles)
            if (InfoOf(*t).CrossingCount == 1 && EndPiece(*t)) BridgeFrom(*t);
    }

    std::vector<Multiline> GetLines() const {
        std::vector<Multiline> lines;
        for (const FeatureLinePiece& piece : m_Pieces)
            if (piece.Line.GetPointCount() > 1) lines.push_back(piece.Line);
        return lines;
    }

private:
    enum class Side { Back, Front };
    // Tells why a walk stopped. Reached is the triangle it stopped in, or null if it was blocked
    // or the link was broken; Previous is set for junctions alone.
    struct WalkEnd {
        enum { Blocked, BrokenLink, NoExit, Junction, LineEnd } Cause;
        const Triangle* Reached = nullptr;
        const Triangle* Previous = nullptr;
    };

    FeatureTriangleInfo& InfoOf(const Triangle& t) { return m_Crossings[t.TableIndex]; }
    // The pointer is good until Keep adds another piece. The repairs add none, so they may hold
    // two at once.
    FeatureLinePiece* EndPiece(const Triangle& t) {
        const auto found = m_EndPiece.find(&t);
        return found == m_EndPiece.end() ? nullptr : &m_Pieces[found->second];
    }

    // ---- Tracing

    LineVertex Crossing(const Triangle& t, int edge) const {
        const VertexCurvatureInfo& a = m_Curvatures[t.Vertex[edge]->TableIndex];
        const VertexCurvatureInfo& b = m_Curvatures[t.Vertex[NextCorner(edge)]->TableIndex];
        const double atA = std::abs(m_Kind == Kind::Ridge ? a.Cubic1 : a.Cubic2);
        const double atB = std::abs(m_Kind == Kind::Ridge ? b.Cubic1 : b.Cubic2);
        const double weights = atA + atB;
        const double value = weights > 0.0 ? (a.CubicNorm * atB + b.CubicNorm * atA) / weights : 0.0;
        return Valued(CrossingPoint(t, edge, m_Curvatures), value);
    }

    LineVertex Center(const Triangle& junction, const Triangle& valuedBy) const {
        // Summing offsets from a corner gives the mean of the three crossing points. It depends on
        // the junction alone, so all lines that meet there share the same point, while valuedBy
        // decides the value.
        GVector3 sum;
        double value = 0.0;
        for (int i = 0; i < 3; ++i) {
            sum += CrossingPoint(junction, i, m_Curvatures) - junction.Corner(0);
            value += m_Curvatures[valuedBy.Vertex[i]->TableIndex].CubicNorm;
        }
        return Valued(junction.Corner(0) + sum / 3.0, value / 3.0);
    }

    static void Add(MultilineExt& line, Side side, const LineVertex& vertex) {
        side == Side::Back ? line.InsertBack(vertex, 0.0) : line.InsertFront(vertex, 0.0);
    }

    // Each step consumes a crossing.
    WalkEnd Walk(const Triangle* t, int edge, MultilineExt& line, Side side) {
        for (;;) {
            Add(line, side, Crossing(*t, edge));
            InfoOf(*t).Consume(edge);
            const Triangle* const next = t->Neighbor[edge];
            // A border or a neighbour with nothing left ends the line on this edge, whose point
            // has already been added.
            if (!next || !InfoOf(*next).Crossed) return {WalkEnd::Blocked};
            // The same edge usually has another number in the neighbour, and it must be used up
            // there too, or the line would be walked back.
            const int entry = next->GetEdge(t->Vertex[edge], t->Vertex[NextCorner(edge)]);
            if (entry < 0) return {WalkEnd::BrokenLink};

            FeatureTriangleInfo& info = InfoOf(*next);
            info.Consume(entry);
            if (info.CrossingCount == 3) return {WalkEnd::Junction, next, t};
            if (info.CrossingCount == 1) return {WalkEnd::LineEnd, next};
            // Of the two edges other than the entry, one should still be crossed. If neither is,
            // the walk has come back to where a ring began.
            edge = info.IsCrossed(NextCorner(entry)) ? NextCorner(entry) : PreviousCorner(entry);
            if (!info.IsCrossed(edge)) return {WalkEnd::NoExit, next};
            t = next;
        }
    }

    // Stores the piece and files it under its end triangles. The index is taken before the piece
    // is added, so it is the one it will get.
    void Keep(FeatureLinePiece piece) {
        if (piece.Line.GetPointCount() < 2) return;
        for (const Triangle* const end : {piece.StartInfo, piece.EndInfo})
            if (end) m_EndPiece[end] = m_Pieces.size();
        m_Pieces.push_back(std::move(piece));
    }

    // Starts with the centre at a junction. At an end it notes the triangle instead, since the
    // line has no point inside it.
    void TraceFrom(const Triangle& start, int edge) {
        FeatureLinePiece piece;
        if (InfoOf(start).CrossingCount == 3)
            Add(piece.Line, Side::Back, Center(start, start));
        else
            piece.StartInfo = &start;
        const WalkEnd end = Walk(&start, edge, piece.Line, Side::Back);
        if (end.Cause == WalkEnd::Junction) Add(piece.Line, Side::Back, Center(*end.Reached, *end.Previous));
        if (end.Cause == WalkEnd::LineEnd) piece.EndInfo = end.Reached;
        // After a broken link the piece is dropped, though its crossings stay used up.
        if (end.Cause != WalkEnd::BrokenLink) Keep(std::move(piece));
    }

    // The first crossed edge is followed at the back and the second at the front, which gives one
    // line through the triangle. In a ring the first walk uses up both edges, so the second finds
    // nothing to do.
    void TraceThrough(const Triangle& start) {
        FeatureLinePiece piece;
        Side side = Side::Back;
        for (int edge = 0; edge < 3; ++edge) {
            if (!InfoOf(start).IsCrossed(edge)) continue;
            const WalkEnd end = Walk(&start, edge, piece.Line, side);
            if (end.Cause == WalkEnd::BrokenLink) return;
            // Repeats the first crossing, so that the ring's last point equals its first.
            if (end.Reached == &start) Add(piece.Line, side, Crossing(start, edge));  // a ring
            side = Side::Front;
        }
        Keep(std::move(piece));
    }

    // ---- Repairs

    // The triangles around a vertex in which a line runs out.
    std::vector<const Triangle*> EndsAround(const MeshVertex& v) {
        // Both repairs come through here for every vertex they try, so a stop takes effect soon,
        // by an exception.
        ThrowIfStopped(m_OnlyForStop);
        std::vector<const Triangle*> fan;
        if (!v.TriUsing || v.TriUsing->TriangleAroundVertex(&v, fan) != Triangle::FanResult::Done) return {};
        // The starting triangle is added if the fan lacks it; otherwise an end in it would be
        // overlooked.
        if (std::ranges::find(fan, v.TriUsing) == fan.end()) fan.push_back(v.TriUsing);
        std::erase_if(fan, [&](const Triangle* t) { return InfoOf(*t).CrossingCount != 1; });
        return fan;
    }

    // Links the ends in two triangles. The line of a starts there, and so does that of b unless it is the same one.
    void Link(const Triangle& a, const Triangle& b) {
        // The piece of a survives and takes in that of b. Points that fill the gap must already be
        // at its front.
        const std::size_t kept = m_EndPiece.at(&a);
        FeatureLinePiece &piece = m_Pieces[kept], &other = *EndPiece(b);
        assert(&piece == &other || (piece.StartInfo == &a && other.StartInfo == &b));
        if (&piece == &other) {
            piece.Line.Close();
            piece.StartInfo = piece.EndInfo = nullptr;
        } else {
            // Inserting b's points one by one at the front reverses them: G A1 A2 and B1 B2 become
            // B2 B1 G A1 A2.
            for (unsigned i = 0; i < other.Line.GetPointCount(); ++i)
                piece.Line.InsertFront(other.Line.GetVertex(i), 0.0);
            piece.StartInfo = other.EndInfo;
            // The far end of b's line now belongs to the kept piece, so the map must lead there
            // before the old piece is emptied.
            if (piece.StartInfo) m_EndPiece[piece.StartInfo] = kept;
            // Emptied, not erased: erasing would shift the indices that the map holds.
            other = {};
        }
        for (const Triangle* const t : {&a, &b}) {
            m_EndPiece.erase(t);
            InfoOf(*t).CrossingCount = 2;
        }
    }

    // Gives the way across for two end triangles that are neighbours, or nothing if they share no
    // edge.
    static std::optional<LineVertex> MiddleOfCommonEdge(const Triangle& a, const Triangle& b) {
        for (int edge = 2; edge >= 0; --edge) {
            if (a.Neighbor[edge] != &b) continue;
            const MeshVertex &p = *a.Vertex[edge], &q = *a.Vertex[NextCorner(edge)];
            return Valued((p.Position + q.Position) * 0.5, (ValueOf(p) + ValueOf(q)) / 2.0);
        }
        return std::nullopt;
    }

    bool JoinAround(const MeshVertex& v, bool mayClose) {
        const std::vector<const Triangle*> ends = EndsAround(v);
        // With more than two ends around a vertex it is open which belong together, so none are
        // joined.
        if (ends.size() != 2) return false;
        const Triangle &a = *ends[0], &b = *ends[1];
        FeatureLinePiece *const first = EndPiece(a), *const second = EndPiece(b);
        if (!first || !second || (first == second && !mayClose)) return false;
        if (first != second) first->StartAt(&a), second->StartAt(&b);

        // Neighbouring triangles are joined whatever the directions of their lines.
        if (const std::optional<LineVertex> middle = MiddleOfCommonEdge(a, b)) {
            first->Line.InsertFront(*middle, 0.0);
        } else {
            const Tip from = FirstTip(first->Line),
                      to = first == second ? LastTip(first->Line) : FirstTip(second->Line);
            const double gap = (to.Point - from.Point).Length();
            // A gap of 1 between lines of 30 and 12 is closed in any direction, as it is below 3
            // and 1.2. With a line of 8 the limit is 0.8, and the ends have to face each other.
            if (!FaceEachOther(from, to, JointCosine) &&
                !(gap < SmallGap * first->Line.GetLength() && gap < SmallGap * second->Line.GetLength()))
                return false;
            const double value = (ValueOf(first->Line.GetVertex(0)) + ValueOf(second->Line.GetVertex(0))) / 2.0;
            first->Line.InsertFront(Valued(v.Position, value), 0.0);
        }
        Link(a, b);
        return true;
    }

    // Walks straight on from an end, along edges. Gives the other end that it meets, or null.
    const Triangle* FindBridge(const Triangle& end, const Tip& tip, std::vector<const MeshVertex*>& bridge) {
        GPointDouble previous = tip.Point;
        // The first step goes to a corner of the end triangle itself, without flattening. Later
        // steps choose from the ring around the vertex just reached.
        const MeshVertex* v = FindStraightAhead(end.Vertex, tip.Point, tip.Outwards, GVector3());
        while (v && v->TriUsing && bridge.size() < LongestBridge) {
            bridge.push_back(v);
            std::vector<const Triangle*> others = EndsAround(*v);
            // The first vertex belongs to the end we come from, which would otherwise be found as
            // its own partner.
            std::erase(others, &end);
            if (!others.empty()) return others.back();

            std::vector<const MeshVertex*> ring;
            v->TriUsing->VerticesAroundVertex(v, ring);
            // The heading is the step just made, so a bridge may bend a little at each vertex and
            // follow a curved line.
            const GVector3 heading = v->Position - std::exchange(previous, v->Position);
            v = FindStraightAhead(ring, v->Position, heading, m_Curvatures[v->TableIndex].Normal);
        }
        return nullptr;
    }

    void BridgeFrom(const Triangle& end) {
        FeatureLinePiece& piece = *EndPiece(end);
        // Picks the tip by the triangle, because the lines have not been turned yet.
        const auto tipIn = [](const FeatureLinePiece& p, const Triangle* t) {
            return t == p.EndInfo ? LastTip(p.Line) : FirstTip(p.Line);
        };
        std::vector<const MeshVertex*> bridge;
        const Triangle* const otherEnd = FindBridge(end, tipIn(piece, &end), bridge);
        FeatureLinePiece* const other = otherEnd ? EndPiece(*otherEnd) : nullptr;
        // The search follows one end's heading only, so the other end's direction is checked here,
        // before either line is changed.
        if (!other || !FaceEachOther(tipIn(piece, &end), tipIn(*other, otherEnd), BridgeCosine)) return;

        piece.StartAt(&end);
        // If both ends belong to one line, a second turn would undo the first, and the bridge
        // would go in at the wrong end.
        if (other != &piece) other->StartAt(otherEnd);
        // The bridge was collected outwards from this end, so its last vertex comes to lie next to
        // the other line.
        for (const MeshVertex* const v : bridge) piece.Line.InsertFront(Valued(v->Position, ValueOf(*v)), 0.0);
        Link(end, *otherEnd);
    }

    const MeshCore& m_Mesh;
    const Curvatures& m_Curvatures;
    const Kind m_Kind;
    Crossings m_Crossings;
    const Thermometer* const m_OnlyForStop;
    std::vector<FeatureLinePiece> m_Pieces;                       // those joined to others are left empty
    std::unordered_map<const Triangle*, std::size_t> m_EndPiece;  // the piece that runs out in a triangle
};

}  // namespace

// The crossings are taken by value because tracing uses them up. They must come from the same
// mesh, curvatures and kind. Joining around vertices precedes bridging, so bridges are tried only
// from ends that are still open.
std::vector<Multiline> TraceFeatureLines(const MeshCore& mesh, const Curvatures& curvatures, Kind kind,
                                         Crossings crossings, const Thermometer* onlyForStop) {
    Tracer tracer(mesh, curvatures, kind, std::move(crossings), onlyForStop);
    tracer.TraceFromEndsAndJunctions();
    tracer.TraceRemainingChains();
    tracer.JoinEndsAroundVertices();
    tracer.BridgeGaps();
    return tracer.GetLines();
}

}  // namespace kyl::Algo::Extraction::FeatureLines
