// A crossing segment has four pieces around it, two for each of its triangles. What lies to its left in one triangle is
// continued, with the same orientation, by what lies to its right in the other. So each segment is a vote for joining
// two pairs of pieces, and against joining the four other pairs. Groups are then merged greedily, the best attested
// join first.
#include "kyl/data/surface/repair/DistinctGroups_internal.h"

#include <algorithm>
#include <array>
#include <cassert>
#include <optional>
#include <set>

#include "kyl/data/surface/SmallMesh_internal.h"
#include "kyl/math/geometry/Distance.h"
#include "kyl/math/geometry/Intersection.h"
#include "kyl/platform/Progress.h"
#include "kyl/platform/table/TableCluster.h"

namespace kyl::Data::Surface::Details {

using General::ThermProgress;
using Primitive::NextCorner;
using Primitive::PreviousCorner;

namespace {

constexpr int NoPiece = -1;
constexpr std::size_t LeastEvidence = 2;  // a single triangle or segment may be an accident

// ---- The pieces around a segment

// How the line of a segment divides the corners of a triangle.
struct Division {
    int Lonely;                // the corner that is alone on its side
    std::optional<int> Other;  // the only one on the other side; none when both are there
};

std::optional<Division> Divide(const Triangle& t, GPointDouble start, GPointDouble end, double enlargement) {
    using namespace Math::Intersection;
    std::array corners{t.Corner(0), t.Corner(1), t.Corner(2)};
    for (GPointDouble* const p : {&start, &end, &corners[0], &corners[1], &corners[2]}) *p *= enlargement;
    // The square against a length, on purpose: the direction of a segment needs more than the accuracy of its ends.
    if ((end - start).SquareLength() < Math::Utility::s_AbsoluteAccuracy) return std::nullopt;
    std::optional<int> met;
    for (int i = 0; i < 3; ++i) {
        GPointDouble point;
        const unsigned where = IntLine3D(point, start, end, corners[i], corners[NextCorner(i)], 0.0);
        if (!where &&
            Math::Distance::SquareDistPtInfLine(corners[i], start, end) < Math::Utility::s_AbsoluteAccuracySquare)
            return Division{PreviousCorner(i), {}};
        const bool isAtCorner = where & (Line3DAtB1 | Line3DAtB2);
        if (!isAtCorner && !(where & Line3DInsideB)) continue;
        if (met) return isAtCorner ? Division{*met, NextCorner(*met)} : Division{NextCorner(*met) == i ? i : *met, {}};
        met = i;
    }
    return std::nullopt;
}

struct Side {
    int Piece = NoPiece;
    const Triangle* Contact = nullptr;  // of the piece, across the edge that the segment leaves whole
};

class PieceMap {
public:
    PieceMap(const GPolyhedron& mesh, const GPolyhedron::TriangleGroups& pieces)
        : m_Pieces(mesh.Triangles.size(), NoPiece) {
        for (std::size_t i = 0; i < pieces.size(); ++i)
            for (const Triangle* const t : pieces[i]) m_Pieces[t->TableIndex] = int(i);
    }

    bool TouchesCrossing(const Triangle& t) const {
        return std::ranges::any_of(t.Neighbor, [&](const Triangle* n) { return n && Of(*n) == NoPiece; });
    }
    // That of the lonely corner, then the other one.
    std::array<Side, 2> SidesOf(const Triangle& t, const Division& division) const {
        const Side lonely{Around(t, division.Lonely)};
        if (division.Other) return {lonely, Side{Around(t, *division.Other)}};
        const Triangle* const contact = t.Neighbor[NextCorner(division.Lonely)];
        return {lonely, contact ? Side{Of(*contact), contact} : Side()};
    }

private:
    int Of(const Triangle& t) const { return m_Pieces[t.TableIndex]; }
    // The only piece at a corner.
    int Around(const Triangle& t, int corner) const {
        std::vector<const Triangle*> fan;
        if (t.TriangleAroundVertex(t.Vertex[corner], fan) != Triangle::FanResult::Done) return NoPiece;
        int piece = NoPiece;
        for (const Triangle* const each : fan) {
            if (Of(*each) == NoPiece) continue;
            if (piece != NoPiece && piece != Of(*each)) return NoPiece;
            piece = Of(*each);
        }
        return piece;
    }

    std::vector<int> m_Pieces;
};

// ---- The evidence

// Between two groups, held by the earlier one.
struct iS3_GroupRelation {
    int Other = NoPiece;
    std::size_t SegmentCount = 0;                          // with both contacts known
    std::array<std::set<std::uint32_t>, 2> Contacts = {};  // on the holder's side, and on the other
    std::vector<GPointDouble> Points = {};                 // of joins only

    void Add(const iS3_GroupRelation& more) {
        SegmentCount += more.SegmentCount;
        for (const int i : {0, 1}) Contacts[i].insert(more.Contacts[i].begin(), more.Contacts[i].end());
        Points.insert(Points.end(), more.Points.begin(), more.Points.end());
    }
    bool Outweighs(const iS3_GroupRelation& against) const {
        return SegmentCount >= against.SegmentCount + LeastEvidence &&
               Contacts[0].size() >= against.Contacts[0].size() + LeastEvidence &&
               Contacts[1].size() >= against.Contacts[1].size() + LeastEvidence;
    }
    auto Strength() const { return std::pair(std::max(Contacts[0].size(), Contacts[1].size()), SegmentCount); }
};

// All relations of one kind.
class Relations {
public:
    explicit Relations(std::size_t groupCount) : m_Lists(groupCount) {}

    std::vector<iS3_GroupRelation>& HeldBy(int group) { return m_Lists[group]; }
    iS3_GroupRelation* Find(int holder, int other) {
        const auto found = std::ranges::find(m_Lists[holder], other, &iS3_GroupRelation::Other);
        return found == m_Lists[holder].end() ? nullptr : &*found;
    }
    iS3_GroupRelation& Between(int a, int b) {
        const auto [holder, other] = std::minmax(a, b);
        iS3_GroupRelation* const found = Find(holder, other);
        return found ? *found : m_Lists[holder].emplace_back(iS3_GroupRelation{other});
    }
    iS3_GroupRelation& Record(Side a, Side b) {
        if (b.Piece < a.Piece) std::swap(a, b);
        iS3_GroupRelation& relation = Between(a.Piece, b.Piece);
        if (a.Contact && b.Contact) {
            ++relation.SegmentCount;
            relation.Contacts[0].insert(a.Contact->TableIndex);
            relation.Contacts[1].insert(b.Contact->TableIndex);
        }
        return relation;
    }

    // The relations of b become those of the earlier group a. Gives the one between them, which ends.
    iS3_GroupRelation Merge(int a, int b) {
        assert(a < b);
        iS3_GroupRelation inner = Take(a, b).value_or(iS3_GroupRelation());
        for (const iS3_GroupRelation& relation : std::exchange(m_Lists[b], {}))
            Between(a, relation.Other).Add(relation);
        for (int holder = 0; holder < b; ++holder) {
            if (holder < a && Find(holder, b) && !Find(holder, a))
                Find(holder, b)->Other = a;  // it keeps its place, which decides ties
            else if (const auto relation = Take(holder, b))
                Between(holder, a).Add(*relation);
        }
        return inner;
    }

private:
    std::optional<iS3_GroupRelation> Take(int holder, int other) {
        iS3_GroupRelation* const found = Find(holder, other);
        if (!found) return std::nullopt;
        iS3_GroupRelation taken = std::move(*found);
        m_Lists[holder].erase(m_Lists[holder].begin() + (found - m_Lists[holder].data()));
        return taken;
    }

    std::vector<std::vector<iS3_GroupRelation>> m_Lists;
};

class Grouping {
public:
    std::vector<iS3_DistinctGroup> Groups;

    Grouping(const GPolyhedron& mesh, const GPolyhedron::TriangleGroups& pieces)
        : m_Pieces(mesh, pieces),
          m_Joins(pieces.size()),
          m_Oppositions(pieces.size()),
          m_Enlargement(EnlargementOf(mesh)) {
        const auto touches = [&](const Triangle* t) { return m_Pieces.TouchesCrossing(*t); };
        for (const std::vector<Triangle*>& piece : pieces)
            Groups.push_back({std::size_t(std::ranges::count_if(piece, touches)) >= LeastEvidence, piece, {}});
    }

    void Record(const iS3_IntersectionTriTri& crossing) {
        const auto first = Divide(*crossing.First, crossing.Start, crossing.End, m_Enlargement);
        const auto second = Divide(*crossing.Second, crossing.Start, crossing.End, m_Enlargement);
        if (!first || !second) return;
        const auto isLeft = [&](const Triangle& t, const Division& division) {
            return Dot(Cross(crossing.End - crossing.Start, t.Corner(division.Lonely) - crossing.Start),
                       t.GetNormal(0)) > 0.0;
        };
        // p[i] is continued by q[i].
        const std::array<Side, 2> p = m_Pieces.SidesOf(*crossing.First, *first);
        std::array<Side, 2> q = m_Pieces.SidesOf(*crossing.Second, *second);
        if (isLeft(*crossing.First, *first) == isLeft(*crossing.Second, *second)) std::swap(q[0], q[1]);

        const std::pair<Side, Side> opposed[] = {{p[0], p[1]}, {p[0], q[1]}, {q[0], p[1]}, {q[0], q[1]}};
        if (std::ranges::any_of(opposed, [](const auto& two) { return two.first.Piece == two.second.Piece; })) return;
        const auto areKnown = [](const Side& a, const Side& b) { return a.Piece != NoPiece && b.Piece != NoPiece; };
        for (const int i : {0, 1}) {
            const bool isOnePiece = p[i].Piece == q[i].Piece;
            if (!areKnown(p[i], q[i]) || (isOnePiece && !areKnown(p[1 - i], q[1 - i]))) continue;
            auto& points = isOnePiece ? Groups[p[i].Piece].Points : m_Joins.Record(p[i], q[i]).Points;
            points.insert(points.end(), {crossing.Start, crossing.End});
        }
        for (const auto& [a, b] : opposed)
            if (areKnown(a, b)) m_Oppositions.Record(a, b);
    }

    // False when no two groups may merge any more.
    bool MergeBest() {
        const iS3_GroupRelation none, *best = nullptr;
        int bestHolder = NoPiece;
        for (int holder = 0; holder < int(Groups.size()); ++holder) {
            for (const iS3_GroupRelation& join : m_Joins.HeldBy(holder)) {
                if (!Groups[holder].TakesPart || !Groups[join.Other].TakesPart) continue;
                if (best && join.Strength() < best->Strength()) continue;
                const iS3_GroupRelation* const against = m_Oppositions.Find(holder, join.Other);
                if (join.Outweighs(against ? *against : none)) best = &join, bestHolder = holder;
            }
        }
        if (best) Merge(bestHolder, best->Other);
        return best != nullptr;
    }

private:
    void Merge(int a, int b) {
        const iS3_GroupRelation used = m_Joins.Merge(a, b);
        m_Oppositions.Merge(a, b);
        const auto append = [](auto& to, const auto& more) { to.insert(to.end(), more.begin(), more.end()); };
        append(Groups[a].Points, used.Points);
        append(Groups[a].Points, std::exchange(Groups[b].Points, {}));
        append(Groups[a].Triangles, std::exchange(Groups[b].Triangles, {}));

        // The other joins of the group inherit the contacts, so that it grows on before another one begins.
        for (int holder = 0; holder <= a; ++holder) {
            for (iS3_GroupRelation& join : m_Joins.HeldBy(holder)) {
                if (holder != a && join.Other != a) continue;
                for (std::set<std::uint32_t>& contacts : join.Contacts)
                    for (const auto& inherited : used.Contacts) contacts.insert(inherited.begin(), inherited.end());
            }
        }
    }

    PieceMap m_Pieces;
    Relations m_Joins, m_Oppositions;
    const double m_Enlargement;
};

}  // namespace

std::vector<iS3_DistinctGroup> FindDistinctGroups(const GPolyhedron& mesh, const GPolyhedron::TriangleGroups& pieces,
                                                  const std::vector<iS3_IntersectionTriTri>& crossings,
                                                  Thermometer* recording, Thermometer* merging) {
    Grouping grouping(mesh, pieces);
    ThermProgress records(recording, double(crossings.size()));
    for (const iS3_IntersectionTriTri& crossing : crossings) {
        grouping.Record(crossing);
        records.Progress(1.0, ProgressMode::Increment);
    }
    ThermProgress merges(merging, double(pieces.size()) / 2.0);
    while (grouping.MergeBest()) merges.Progress(1.0, ProgressMode::Increment);
    return std::move(grouping.Groups);
}

}  // namespace kyl::Data::Surface::Details
