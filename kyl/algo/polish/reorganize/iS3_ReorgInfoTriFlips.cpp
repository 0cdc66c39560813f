// A flip is tried by doing it, and taken back from copies when it, or the chain that follows it, turns out worse.
//
//        A                A
//      / t1 \           / | \         t1 has the corners P, Q, A from its edge e on, and P, B, A after the flip;
//     P ---- Q   ->    P  |  Q        t2 has Q, P, B from its edge j on, and Q, A, B after it.
//      \ t2 /           \ | /
//        B                B           The chain goes on at the edges P B and B Q.
#include <algorithm>
#include <array>
#include <cassert>
#include <cmath>
#include <optional>

#include "kyl/algo/polish/reorganize/BorderLinks_internal.h"
#include "kyl/algo/polish/reorganize/iS3_ReorgInfoTri.h"
#include "kyl/data/extradata/TriangleUVCoords.h"
#include "kyl/data/primitive/JoinedVertices_internal.h"
#include "kyl/data/surface/edit/LocalEdits_internal.h"
#include "kyl/data/surface/GPolyhedron2.h"
#include "kyl/data/surface/repair/FoldedPairs_internal.h"
#include "kyl/data/surface/TriangleLinks_internal.h"
#include "kyl/math/Angles.h"
#include "kyl/math/geometry/Intersection.h"
#include "kyl/math/Scalars_internal.h"
#include "kyl/math/Trigo.h"

namespace kyl::Algo::Polish {

using Data::Primitive::NextCorner;
using Data::Primitive::PreviousCorner;
using Data::Primitive::TriangleFanCursor;
using Data::Surface::EdgeBack;
using Record = iS3_ReorgInfoTri;

namespace {

constexpr double CornerWeight = 0.02;   // of the shape of triangles, against radians between them
constexpr double LeastFacing = 0.0002;  // of a new normal along a direction
// Flips that change nothing of the sum may follow one another around a tube for ever, and along a strip of long slivers
// for hundreds of triangles, to next to no gain. Useful chains are shorter.
constexpr int LongestChain = 24;
// No flip wins back more than the values around its edge. Beside a crease, where more than about a right angle can be
// lost at once, some flips later may.
constexpr double LossAtCreases = 1.5;  // in radians, as the values

// Between the normals of a triangle with a record and another one.
double AngleBetween(const Record& record, const Triangle& other) {
    const Record* const known = Record::Of(&other);
    return Math::Trigo::FastACos(Math::Trigo::Cosinus(record.Normal, known ? known->Normal : other.GetNormal(1)));
}

// How far the corners at both ends of an edge are from 60 degrees.
double CornerTerms(const Record& record, int edge) {
    const auto term = [&](int other) {
        return std::abs(float(Dot(record.EdgeDir[other], record.EdgeDir[edge]) + 0.5));
    };
    return double(term(PreviousCorner(edge))) + double(term(NextCorner(edge)));
}

// Calls f(triangle, edge) for the free edges before and behind a free edge.
template <class F>
void ForBothNextOnBorder(const Triangle& t, int edge, const F& f) {
    const BorderLinks* const borders = Record::Of(&t)->Borders;
    for (const int end : {edge, NextCorner(edge)}) {
        const MeshVertex* const v = t.Vertex[end];
        const bool isBefore = end == edge;
        if (const Triangle* const next = !borders   ? nullptr
                                         : isBefore ? borders->ArrivingAt(v)
                                                    : borders->LeavingFrom(v)) {
            const int corner = next->FindVertexIndex(v);
            f(*next, isBefore ? PreviousCorner(corner) : corner);
            continue;
        }
        Triangle* next = nullptr;
        signed char nextEdge = 0, nextVertex = 0;
        if (Data::Surface::GPolyhedron2::NextFacetOnContour(
                &t, short(edge), short(end), next, nextEdge, nextVertex, nullptr,
                Data::Surface::GPolyhedron2::BorderWalkMode::AcceptNoDamage) ==
            Data::Surface::GPolyhedron2::BorderWalkResult::Found)
            f(std::as_const(*next), int(nextEdge));
    }
}

bool OverlapsNeighborOf(const Triangle& t, unsigned skipped, const Triangle& other) {
    for (unsigned k = 0; k < 3; ++k) {
        const Triangle* const n = t.Neighbor[k];
        if (k == skipped || !n || std::find(other.Neighbor, other.Neighbor + 3, n) != other.Neighbor + 3) continue;
        for (unsigned corner = 0; corner < 3; ++corner) {
            const int shared = other.FindVertexIndex(n->Vertex[corner]);
            if (shared < 0) continue;
            if (IntersectionTriTriWithSameVertex(other, *n, unsigned(shared), corner)) return true;
            break;
        }
    }
    return false;
}

// Whether a triangle only touches a plane, with that corner: the others lie on one side of it, far beyond rounding.
bool LeavesPlane(const Triangle& t, int corner, const GVector3& normal) {
    constexpr double LeastSquareSine = 1e-8;
    const GVector3 p = t.Corner(NextCorner(corner)) - t.Corner(corner),
                   q = t.Corner(PreviousCorner(corner)) - t.Corner(corner);
    const double heightOfP = Dot(normal, p), heightOfQ = Dot(normal, q);
    return heightOfP * heightOfQ > 0.0 &&
           std::min(heightOfP * heightOfP, heightOfQ * heightOfQ) >
               LeastSquareSine * normal.SquareLength() * std::max(p.SquareLength(), q.SquareLength());
}

// From 0 to 1, as two edges come to run straight on. The farther down a chain, the less straight they need be.
double Straightness(const GVector3& a, const GVector3& b, int depth) {
    static constexpr double Steepness[] = {15, 15, 15, 15, 15, 14, 13, 12, 11, 11, 11};  // no reason known
    const double k = depth >= 0 && depth < int(std::size(Steepness)) ? Steepness[depth] : 10.0;
    return std::max((k + 1.0) * Dot(a, b) - k, 0.0);
}

// Of an edge between two triangles and the four edges around it, those that run straight on taken together.
double ValuesAround(const Record& first, int edge, const Record& second, int back, int depth) {
    const auto pair = [&](int i, int k) {
        return Record::CombineEdgeValues(first.EdgeValues[i], second.EdgeValues[k],
                                         Straightness(first.EdgeDir[i], second.EdgeDir[k], depth));
    };
    return first.EdgeValues[edge] + pair(NextCorner(edge), PreviousCorner(back)) +
           pair(PreviousCorner(edge), NextCorner(back));
}

// Whether a chain that stands at that gain may go on at an edge. Most trials end here, before they cost much. Behind an
// edge that stays, another thread may be at work.
bool MayGoOn(double gain, const Triangle& t, int edge, int depth) {
    const Record* const other = Record::Of(t.Neighbor[edge]);
    if (!other || !(Record::Of(&t)->EdgeValues[edge] > 0.0)) return false;
    const int back = gain > 0.0 && gain < LossAtCreases ? EdgeBack(t, edge) : -1;
    return back < 0 || gain <= ValuesAround(*Record::Of(&t), edge, *other, back, depth);
}

// A triangle and its record as they were.
struct Saved {
    explicit Saved(Triangle& t)
        : Tri(t),
          Vertex(std::to_array(t.Vertex)),
          Neighbor(std::to_array(t.Neighbor)),
          Flags(t.Flags),
          Info(*Record::Of(&t)),
          Coordinates(Data::Surface::TextureCoordinatesOf(t)) {
        if (Coordinates) FormerCoordinates = *Coordinates;
    }

    void Restore() const {
        std::copy(Vertex.begin(), Vertex.end(), Tri.Vertex);
        std::copy(Neighbor.begin(), Neighbor.end(), Tri.Neighbor);
        Tri.Flags = Flags;
        *Record::Of(&Tri) = Info;
        if (Coordinates) *Coordinates = *FormerCoordinates;
    }

    Triangle& Tri;
    std::array<MeshVertex*, 3> Vertex;
    std::array<Triangle*, 3> Neighbor;
    std::uint8_t Flags;
    Record Info;
    Data::ExtraData::TriangleUVCoords* const Coordinates;  // of its texture, or null
    std::optional<Data::ExtraData::TriangleUVCoords> FormerCoordinates;
};

// One flip, from its trial to being kept or undone.
class Flip {
public:
    Flip(Triangle& first, int edge, int back)
        : t1(first),
          t2(*first.Neighbor[edge]),
          e(edge),
          j(back),
          e1(NextCorner(e)),
          e2(PreviousCorner(e)),
          j1(NextCorner(j)),
          j2(PreviousCorner(j)),
          r1(*Record::Of(&t1)),
          r2(*Record::Of(&t2)),
          a(*t1.Vertex[e2]),
          b(*t2.Vertex[j2]) {}

    // True when the flip is done; else nothing is changed. The gain is that of the chain before it.
    bool Try(double gain, bool mayWorsen, int depth, double parallelTolerance, const GVector3* direction) {
        const GVector3 diagonal = (a.Position - b.Position).Normalized();
        GVector3 normal1, normal2;
        if (normal1.VectProdParal(r2.EdgeDir[j1], diagonal, parallelTolerance) ||
            normal2.VectProdParal(diagonal, r1.EdgeDir[e1], parallelTolerance) ||
            !FacesRightWay(normal1, normal2, direction) || !(MovesBy(diagonal) <= r1.MostMoved) ||
            !WouldBeSoundBefore(parallelTolerance) || Data::Surface::IsSeam(t1, e))
            return false;

        const double before = ValuesAround(r1, e, r2, j, depth);
        m_Old1.emplace(t1), m_Old2.emplace(t2);
        if (Rewire()) {
            Measure(diagonal, normal1, normal2);
            const double after = ValuesAround(r1, e1, r2, j1, depth);
            Gain = gain + after - before;
            if ((mayWorsen || !(after > before)) && MayPay(depth) &&
                IsConfigurationValid(t1, t2, unsigned(e1), unsigned(j1)) && IsNewEdge()) {
                r1.IsFlipped = r2.IsFlipped = true;
                r1.IsSettled = r2.IsSettled = false;
                return true;
            }
        }
        Undo();
        return false;
    }

    void Undo() {
        while (m_OuterCount > 0) {
            const Outer& outer = m_Outer[--m_OuterCount];
            outer.Tri->Neighbor[outer.Edge] = outer.Link;
            if (Record* const record = Record::Of(outer.Tri)) {
                record->EdgeValues[outer.Edge] = outer.Value;
                record->IsSettled = outer.IsSettled;
            }
        }
        m_Old1->Restore();
        m_Old2->Restore();
        TakeBorders(e1, j1);
        LinkVertices();
    }

    void Keep() const {
        for (const Triangle* const t : {&t1, &t2}) {
            for (int k = 0; k < 3; ++k) {
                if (!t->Neighbor[k]) {
                    ForBothNextOnBorder(*t, k, [this](const Triangle& next, int edge) {
                        if (&next != &t1 && &next != &t2 && Record::Of(&next) && !next.GetAttribEdge(edge))
                            Record::Of(&next)->EdgeValues[edge] = Record::EdgeValue(next, edge);
                    });
                } else if (Record* const other = Record::Of(t->Neighbor[k])) {
                    Record::Of(t)->SetEdgeState(k, 0);
                    if (const int back = EdgeBack(*t, k); back >= 0) other->SetEdgeState(back, 0);
                }
            }
        }
    }

    Triangle &t1, &t2;
    const int e, j, e1, e2, j1, j2;
    double Gain = 0.0;                                   // of the chain up to this flip
    bool GoesOnAtFirst = false, GoesOnAtSecond = false;  // the chain, at the edges P B and B Q

private:
    bool FacesRightWay(const GVector3& normal1, const GVector3& normal2, const GVector3* direction) const {
        const auto bothFace = [&](const GVector3& v, double least) {
            return Dot(normal1, v) > least && Dot(normal2, v) > least;
        };
        if (direction && !bothFace(*direction, LeastFacing)) return false;
        if (GVector3 scanned; b.ScanningDirectionGet(scanned) == 0) return bothFace(scanned, LeastFacing);
        return direction || (bothFace(r1.Normal, 0.0) && bothFace(r2.Normal, 0.0));
    }

    // Between the old edge and the new one, and with all flips before.
    double MovesBy(const GVector3& diagonal) const {
        if (r1.MostMoved == NoLimit) return 0.0;
        const GVector3 across = Cross(r1.EdgeDir[e], diagonal).Normalized();
        return std::max(r1.MovedBy, r2.MovedBy) + std::abs(Dot(across, a.Position - t1.Vertex[e]->Position));
    }

    // The same with the vertices where they came from. There the right way is that of the two together, and neither may
    // lie on a triangle beside it.
    bool WouldBeSoundBefore(double parallelTolerance) const {
        if (!r1.FormerPlaces) return true;
        const auto placeOf = [this](const MeshVertex* v) { return (*r1.FormerPlaces)[v->TableIndex]; };
        const GPointDouble p = placeOf(t1.Vertex[e]), q = placeOf(t2.Vertex[j]);
        const GVector3 across = placeOf(&a) - placeOf(&b), both = Cross(q - p, across);
        const auto isSound = [&](const GVector3& u, const GVector3& v, const Triangle* before, const Triangle* behind) {
            GVector3 normal;
            if (normal.VectProdParal(u.Normalized(), v.Normalized(), parallelTolerance) || !(Dot(normal, both) > 0.0))
                return false;
            return std::ranges::none_of(std::array{before, behind}, [&](const Triangle* n) {
                return n &&
                       Data::Surface::Details::LieOnEachOther(
                           normal, GVector3(placeOf(n->Vertex[0]), placeOf(n->Vertex[1]), placeOf(n->Vertex[2]), true));
            });
        };
        constexpr double Farther = 3.0;  // than vertices leave of the way: they may go back a part of theirs
        return isSound(placeOf(&b) - p, across, t1.Neighbor[e2], t2.Neighbor[j1]) &&
               isSound(across, placeOf(&a) - q, t1.Neighbor[e1], t2.Neighbor[j2]) &&
               !(std::abs(Dot(both.Normalized(), placeOf(&a) - p)) > Farther * r1.MostMoved);
    }

    // False when a triangle around the two doesn't link back. Borders are followed along the links when edges are
    // measured, so all links come first.
    bool Rewire() {
        Data::Surface::TurnEdge(t1, e, t2, j);
        LinkVertices();
        TakeBorders(e, j);
        return Relink(t1, e, t2) && Relink(t2, j, t1) && Relink(t1, e2, t1) && Relink(t2, j2, t2);
    }

    void Measure(const GVector3& diagonal, const GVector3& normal1, const GVector3& normal2) {
        r1.MovedBy = r2.MovedBy = MovesBy(diagonal);
        r1.Normal = normal1;
        r2.Normal = normal2;
        r1.EdgeDir[e] = m_Old2->Info.EdgeDir[j1];
        r2.EdgeDir[j] = m_Old1->Info.EdgeDir[e1];
        r1.EdgeDir[e1] = diagonal;
        r2.EdgeDir[j1] = -diagonal;
        for (const int k : {e1, e2, e}) r1.EdgeValues[k] = Record::EdgeValue(t1, k);
        for (const int k : {j, j2}) r2.EdgeValues[k] = Record::EdgeValue(t2, k);
        r2.EdgeValues[j1] = r1.EdgeValues[e1];
    }

    // By itself, or by the flips behind it.
    bool MayPay(int depth) {
        TellAround();
        GoesOnAtFirst = MayGoOn(Gain, t1, e, depth + 1);
        GoesOnAtSecond = MayGoOn(Gain, t2, j2, depth + 1);
        return !(Gain > 0.0) || GoesOnAtFirst || GoesOnAtSecond;
    }

    // The edges that have come over from the other triangle.
    void TakeBorders(int ofFirst, int ofSecond) const {
        if (!r1.Borders) return;
        r1.Borders->Take(t1, ofFirst);
        r1.Borders->Take(t2, ofSecond);
    }

    // P and A are in t1, Q and B in t2, before the flip and after it.
    void LinkVertices() const {
        t1.Vertex[e]->TriUsing = a.TriUsing = &t1;
        t2.Vertex[j]->TriUsing = b.TriUsing = &t2;
    }

    // Links the triangle behind an edge of t, which belonged to "former", to t. False when it didn't link back.
    bool Relink(Triangle& t, int edge, Triangle& former) {
        Triangle* const n = t.Neighbor[edge];
        if (!n) return true;
        const int back = n->GetEdge(t.Vertex[edge], t.Vertex[NextCorner(edge)]);
        if (back < 0 || n->Neighbor[back] != &former) return false;
        n->Neighbor[back] = &t;
        assert(m_OuterCount < int(std::size(m_Outer)));
        const Record* const record = Record::Of(n);
        m_Outer[m_OuterCount++] = {
            n, &former, back, edge, record ? record->EdgeValues[back] : 0.0, record && record->IsSettled};
        return true;
    }

    // The triangles around get the new values of their edges, and are looked at again.
    void TellAround() const {
        for (int i = 0; i < m_OuterCount; ++i) {
            const Outer& outer = m_Outer[i];
            Record* const record = Record::Of(outer.Tri);
            if (!record) continue;
            record->EdgeValues[outer.Edge] = Record::Of(outer.Tri->Neighbor[outer.Edge])->EdgeValues[outer.InnerEdge];
            record->IsSettled = false;
        }
    }

    bool IsNewEdge() const { return FindCommonEdge(t1, &a, t2, &b, &t1, &t2) == Data::Primitive::Joined::No; }

    // What a triangle around the two had at its edge towards them.
    struct Outer {
        Triangle *Tri, *Link;
        int Edge, InnerEdge;  // its own, and that of the two
        double Value;
        bool IsSettled;
    };

    Record &r1, &r2;
    MeshVertex &a, &b;
    std::optional<const Saved> m_Old1, m_Old2;  // half of all trials end before they need them
    Outer m_Outer[4];
    int m_OuterCount = 0;
};

// Null when no candidate has a value above 0. Along a chain of flips the ring grows, but only the edge of the last flip
// and the new one behind it are candidates.
iS3_ReorgEdge* WorstOf(iS3_ReorgEdge* ring, int depth) {
    iS3_ReorgEdge *worst = nullptr, *node = ring;
    double highest = 0.0;
    do {
        const double value = node->IsDone ? 0.0 : Record::Of(node->Tri)->EdgeValues[node->Edge];
        if (value > highest) highest = value, worst = node;
        node = depth == 0 ? node->Next : node == ring ? ring->Prev : ring;
    } while (node != ring);
    return worst;
}

constexpr double Harmful = 1.0;  // as a gain, like any above 0: the flips are undone

// Goes on with the chain behind a flip at a node, and gives what that comes to. Above 0, the ring is as it was.
double FollowChain(const Flip& flip, iS3_ReorgEdge& node, int budget, int depth, double parallelTolerance,
                   const GVector3* direction) {
    iS3_ReorgEdge &before = *node.Prev, &behind = *node.Next;
    const bool isMoved = behind.Tri == &flip.t1;  // its edge is t2's now
    if (isMoved) behind.Tri = &flip.t2, behind.Edge = std::uint8_t(flip.j);
    node.IsDone = !flip.GoesOnAtFirst;
    const bool wasBehindDone = std::exchange(behind.IsDone, true), wasBeforeDone = std::exchange(before.IsDone, true);

    iS3_ReorgEdge added(&flip.t2, flip.j2, &node, &behind);
    added.IsDone = !flip.GoesOnAtSecond;
    FlipChain* const chain = Record::Of(&flip.t1)->Chain;
    const std::size_t length = chain ? chain->Changed.size() : 0;
    double result = Record::FlipBestEdge(&added, flip.Gain, flip.Gain >= 0.0 ? budget - 1 : 0, depth + 1,
                                         parallelTolerance, direction);
    // Nearly all flips are undone soon. So the search is only asked where a chain ends that will stay.
    const bool isEnd = result <= 0.0 && chain && chain->Changed.size() == length;
    if (isEnd && !chain->Accept(chain->Changed)) result = Harmful;
    if (!(result <= 0.0)) {
        if (isMoved) behind.Tri = &flip.t1, behind.Edge = std::uint8_t(flip.e1);
        before.IsDone = wasBeforeDone;
        behind.IsDone = wasBehindDone;
    }
    return result;
}

}  // namespace

double Record::EdgeValue(const Triangle& t, int edge) {
    const Record& record = *Of(&t);
    const Triangle* const n = t.Neighbor[edge];
    if (!n) {
        double angles = 0.0;
        ForBothNextOnBorder(t, edge, [&](const Triangle& next, int) { angles += AngleBetween(record, next); });
        return 0.5 * angles + CornerWeight * CornerTerms(record, edge);
    }
    if (t.GetAttribEdge(edge)) return 0.0;
    const double angle = AngleBetween(record, *n);
    const int back = Of(n) ? n->FindVertexIndex(t.Vertex[NextCorner(edge)]) : -1;
    return back < 0 ? angle : angle + CornerWeight * (CornerTerms(*Of(n), back) + CornerTerms(record, edge));
}

double Record::CombineEdgeValues(double a, double b, double penalty) {
    const auto [low, high] = std::minmax(a, b);
    return (a + b) / (1.0 + penalty * (low >= Math::Utility::ZERO_DBLE ? low / high : 0.0));
}

double Record::FlipBestEdge(iS3_ReorgEdge* ring, double gain, int budget, int depth, double parallelTolerance,
                            const GVector3* direction) {
    if (depth >= LongestChain) return gain;
    while (iS3_ReorgEdge* const node = WorstOf(ring, depth)) {
        Triangle& t = *node->Tri;
        const int edge = node->Edge, back = EdgeBack(t, edge);
        if (back < 0) return gain;
        const bool isOrientedAlike = t.Neighbor[edge]->Vertex[back] != t.Vertex[edge];
        if (Of(t.Neighbor[edge]) && isOrientedAlike) {
            Flip flip(t, edge, back);
            if (flip.Try(gain, budget > 0, depth, parallelTolerance, direction)) {
                FlipChain* const chain = Of(&t)->Chain;
                if (chain) chain->Changed.insert(chain->Changed.end(), {&flip.t1, &flip.t2});
                const double result = FollowChain(flip, *node, budget, depth, parallelTolerance, direction);
                if (result <= 0.0) {
                    flip.Keep();
                    return result;
                }
                flip.Undo();
                if (chain) chain->Changed.resize(chain->Changed.size() - 2);
            }
        }
        node->IsDone = true;
        if (depth == 0) ring = node->Next;
    }
    return gain;
}

double Record::FlipBestEdge(Triangle& t, int budget, double parallelTolerance, const GVector3* direction) {
    iS3_ReorgEdge first(&t, 0), second(&t, 1, &first, &first), third(&t, 2, &second, &first);
    const double gain = FlipBestEdge(&first, 0.0, budget, 0, parallelTolerance, direction);
    if (FlipChain* const chain = Of(&t)->Chain) chain->Changed.clear();
    return gain;
}

bool IsConfigurationValid(const Triangle& a, const Triangle& b, unsigned edgeA, unsigned edgeB) {
    return !OverlapsNeighborOf(a, edgeA, b) && !OverlapsNeighborOf(b, edgeB, a);
}

bool IntersectionTriTriWithSameVertex(const Triangle& a, const Triangle& b, unsigned cornerA, unsigned cornerB) {
    const int i = int(cornerA), k = int(cornerB);
    const GVector3 normalA = a.GetNormal(0), normalB = b.GetNormal(0);
    const bool haveArea = std::min(normalA.SquareLength(), normalB.SquareLength()) > Math::Utility::ZERO_DBLE;
    if (haveArea && (LeavesPlane(b, k, normalA) || LeavesPlane(a, i, normalB))) return false;

    const auto& shared = a.Corner(i);
    // Where the line from the shared corner through p meets the opposite edge of t: along the line, and along the edge.
    const auto meet = [&shared](const Math::Algebra::GPointDouble& p, const Triangle& t, int corner) {
        return Math::Intersection::PseudoIntersectionLineLine(shared, p, t.Corner(NextCorner(corner)),
                                                              t.Corner(PreviousCorner(corner)));
    };

    GVector3 common;  // to both planes
    if (common.VectProdParal(a.GetNormal(1), b.GetNormal(1))) {
        const auto enters = [&meet](const Triangle& t, int corner, const Triangle& other, int otherCorner) {
            for (const int end : {NextCorner(corner), PreviousCorner(corner)}) {
                const auto [along, across] = meet(t.Corner(end), other, otherCorner);
                if (across > 0.0 && across < 1.0 && along > 0.0) return true;
            }
            return false;
        };
        return enters(a, i, b, k) || enters(b, k, a, i);
    }
    // As long as an edge: between nearly parallel planes it would else be lost in the rounding of the coordinates.
    const auto through = shared + common * ((a.Corner(NextCorner(i)) - shared).MaxAbs() / common.MaxAbs());
    const auto [alongA, acrossA] = meet(through, a, i);
    if (acrossA < 0.0 || acrossA > 1.0) return false;
    const auto [alongB, acrossB] = meet(through, b, k);
    return acrossB >= 0.0 && acrossB <= 1.0 && alongA * alongB > 0.0;
}

}  // namespace kyl::Algo::Polish
