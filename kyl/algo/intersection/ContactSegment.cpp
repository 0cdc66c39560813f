// A segment through the inside of both triangles is a crossing. One that runs along an edge tells nothing by itself:
// the surface may pass through the other one there, or turn back. So the far corners of the triangles on both sides of
// the edge are asked on which side of the other surface they lie. A surface that lies flat on the other one counts as
// being below it.
#include <algorithm>
#include <cmath>
#include <optional>

#include "kyl/algo/intersection/ContactSegment_internal.h"
#include "kyl/data/extradata/MeshMeshIntersectionTriangleExtraData.h"
#include "kyl/data/primitive/Triangle.h"
#include "kyl/math/geometry/Intersection.h"
#include "kyl/math/geometry/Projection.h"

namespace kyl::Algo::Intersection::Details {

using Data::Primitive::NextCorner;
using Data::Primitive::PreviousCorner;

namespace {

// Cosines between normals: of planes that are the same but for rounding, and of those a quarter of a degree apart.
constexpr double SameDirection = 0.99999999999, NearlySameDirection = double(0.99999f);
constexpr double FinestSquareTolerance = double(1e-36f);  // where retries give up

// The foot of p on the line through a and b, and the result its place there: 0 at a, 1 at b. Ends within the accuracy
// are one point, which is the foot.
double ProjectOnLine(GPointDouble& foot, const GPointDouble& p, const GPointDouble& a, const GPointDouble& b,
                     double squareAccuracy) {
    const GVector3 d = b - a;
    const double square = d.SquareLength();
    const double t = Dot(p - a, d) / square;
    foot = square < squareAccuracy ? a : a + t * d;
    return square < squareAccuracy ? 1e100 : t;
}

// ---- Places on a triangle

constexpr int Elsewhere = 0;
constexpr int AtCorner(int i) { return i + 1; }
constexpr int OnEdge(int j) { return -(j + 1); }
constexpr bool IsAtCorner(int place) { return place > 0; }
constexpr bool BelongsToEdge(int place, int j) {
    return place == OnEdge(j) || place == AtCorner(j) || place == AtCorner(NextCorner(j));
}

// Nothing when the triangle is too thin to tell: the point is on all edges, or on two but far from their corner.
std::optional<int> PlaceOf(const GPointDouble& p, const Triangle& t, double squareTolerance, double squareAccuracy) {
    int place = Elsewhere;
    for (int j = 0; j < 3; ++j) {
        GPointDouble foot;
        ProjectOnLine(foot, p, t.Corner(j), t.Corner(NextCorner(j)), squareAccuracy);
        if (!((p - foot).SquareLength() <= squareTolerance && foot == p)) continue;
        if (IsAtCorner(place)) return std::nullopt;
        if (place == Elsewhere) {
            place = OnEdge(j);
            continue;
        }
        const int corner = place == OnEdge(PreviousCorner(j)) ? j : NextCorner(j);
        if ((p - t.Corner(corner)).SquareLength() > squareTolerance) return std::nullopt;
        place = AtCorner(corner);
    }
    return place;
}

// ---- Sides

double HeightOver(Triangle& t, const GPointDouble& p) { return Dot(p - t.Corner(0), KeptNormal(t)); }

// A corner that isn't abreast of the segment says little about what happens there. This is the greater height over the
// plane of "base" that an edge from the corner has abreast of the segment's ends; the corner's own without such an
// edge.
double HeightAbreast(Triangle& base, const ContactSegment& segment, const Triangle& t, int corner) {
    using namespace Math::Intersection;
    for (const int end : {NextCorner(corner), PreviousCorner(corner)}) {
        const auto cut = [&](const GPointDouble& at, GPointDouble& out) {
            return IntPlaneLine(out, at, segment[1] - segment[0], t.Corner(corner), t.Corner(end),
                                WriteCrossing::OnlyBetween) == PlaneCrossing::Between;
        };
        GPointDouble p, q;
        if (!cut(segment[0], p) || !cut(segment[1], q)) continue;
        const double first = HeightOver(base, p), second = HeightOver(base, q);
        return std::abs(second) > std::abs(first) ? second : first;
    }
    return HeightOver(base, t.Corner(corner));
}

struct Reference {
    int Corner;
    double Along;  // the segment: 0 at its start, 1 at its end
};
// The corner of t that lies on the same side of the segment as "outwards" points to: one abreast of it, or the
// farthest.
std::optional<Reference> FindReference(const Triangle& t, const ContactSegment& segment, const Triangle& u,
                                       const GVector3& outwards, double squareAccuracy) {
    const bool areNeighbors = std::ranges::count(t.Neighbor, &u) != 0;
    std::optional<Reference> best;
    double farthest = 0.0;
    for (int i = 0; i < 3; ++i) {
        if (areNeighbors && u.FindVertexIndex(t.Vertex[i]) >= 0) continue;
        GPointDouble foot;
        const double along = ProjectOnLine(foot, t.Corner(i), segment[0], segment[1], squareAccuracy);
        const double reach = Dot(t.Corner(i) - foot, outwards);
        if (!(reach > 0.0) || reach < farthest || foot == t.Corner(i)) continue;
        best = {i, along};
        farthest = reach;
        if (along >= 0.0 && along <= 1.0) break;
    }
    return best;
}

// ---- The cases

// One of the two triangles, as the segment lies on it.
struct Wing {
    Triangle& Own;
    int Edge = -1;  // that the segment runs along, if any
    int Side = 0;   // of the corner opposite that edge, against the other wing

    bool IsAlongEdge() const { return Edge >= 0; }
    Triangle* Neighbour() const { return Own.Neighbor[Edge]; }
    // The neighbour's corner off the edge. A neighbour that doesn't link back has none, and is given up.
    std::optional<int> FarCornerOrUnlink() const {
        for (int j = 0; j < 3; ++j)
            if (Neighbour()->Neighbor[j] == &Own) return PreviousCorner(j);
        Own.Neighbor[Edge] = nullptr;
        return std::nullopt;
    }
};

class Classifier {
public:
    Classifier(Triangle& a, Triangle& b, const ContactSegment& segment, bool isLenient, double accuracy)
        : m_A{a}, m_B{b}, m_Segment(segment), m_IsLenient(isLenient), m_Accuracy(accuracy) {}

    Contact Classify() {
        if (!Locate(m_A, Contact::UnsureOnFirst) || !Locate(m_B, Contact::UnsureOnSecond)) return Contact::None;
        if (m_A.IsAlongEdge()) m_A.Side = SideOf(m_B.Own, m_A.Own, PreviousCorner(m_A.Edge));
        if (m_B.IsAlongEdge()) m_B.Side = SideOf(m_A.Own, m_B.Own, PreviousCorner(m_B.Edge));

        if (!m_A.IsAlongEdge() && !m_B.IsAlongEdge()) return Kept(Contact::Crossing);
        if (!m_B.IsAlongEdge()) return EdgeOnFace(m_A, m_B);
        if (!m_A.IsAlongEdge()) return EdgeOnFace(m_B, m_A);
        if (!m_A.Neighbour() && !m_B.Neighbour()) return BorderOnBorder();
        if (!m_B.Neighbour()) return EdgeOnBorder(m_A, m_B);
        if (!m_A.Neighbour()) return EdgeOnBorder(m_B, m_A);
        return EdgeOnEdge();
    }

private:
    bool Locate(Wing& wing, Contact afterRetry) {
        std::array<int, 2> places;
        int edgeCode = 0;
        const Located located = LocateSegmentOnTriangle(wing.Own, m_Segment, places, edgeCode, m_Accuracy * m_Accuracy);
        if (located == Located::AfterRetry) m_Unsure = afterRetry;
        wing.Edge = edgeCode - 1;
        return located != Located::InOneCorner;
    }

    Contact Kept(Contact contact) const { return m_Unsure.value_or(contact); }
    Contact KeptIf(bool condition, Contact contact) const { return condition ? Kept(contact) : Contact::None; }
    int SideOf(Triangle& base, Triangle& t, int corner) const {
        return ComputeVertexSide(base, m_Segment, t, corner, m_Accuracy);
    }
    double Cosine() const { return Dot(KeptNormal(m_A.Own), KeptNormal(m_B.Own)); }

    // Along two edges up to four pairs of triangles meet. Those count in which each lies on the same side of the other.
    bool DoWingsAgree() const {
        const int product = m_A.Side * m_B.Side;
        return product > 0 || (product == 0 && Cosine() > 0.0);
    }
    // Whether the surface of a wing, continued by its neighbour, rules out that this pair stands for a crossing.
    bool TurnsAway(const Wing& wing, int farCorner, const Wing& other) const {
        const bool startsBelow = m_A.Side <= 0;
        const bool endsAbove = SideOf(other.Own, *wing.Neighbour(), farCorner) > 0;
        const bool isConcave = SideOf(wing.Own, *wing.Neighbour(), farCorner) > 0;
        return (startsBelow && endsAbove) || (isConcave && (startsBelow || endsAbove));
    }
    bool LiesFlatOnNeighborOf(const Wing& wing, const Wing& other) const {
        const double cosine = Dot(KeptNormal(wing.Own), KeptNormal(*other.Neighbour()));
        return cosine > SameDirection ||
               (cosine > NearlySameDirection && SideOf(*other.Neighbour(), wing.Own, PreviousCorner(wing.Edge)) == 0);
    }

    Contact EdgeOnFace(const Wing& wing, const Wing& face) const {
        if (!wing.Neighbour())
            return KeptIf(m_IsLenient || (wing.Side >= 0 && Cosine() >= -SameDirection), Contact::AlongBorder);
        if (m_IsLenient) return wing.Side != 0 ? Contact::Crossing : Contact::None;
        const std::optional<int> far = wing.FarCornerOrUnlink();
        if (!far) return Kept(Contact::AlongBorder);
        const int beyond = SideOf(face.Own, *wing.Neighbour(), *far);
        if (wing.Side * beyond != 0) return KeptIf(wing.Side != beyond, Contact::Crossing);
        return KeptIf(wing.Side > 0 || beyond > 0 || SideOf(wing.Own, *wing.Neighbour(), *far) < 0, Contact::Crossing);
    }

    Contact BorderOnBorder() const {
        return m_IsLenient ? Contact::AlongTwoBorders : KeptIf(DoWingsAgree(), Contact::AlongTwoBorders);
    }

    Contact EdgeOnBorder(const Wing& wing, const Wing& border) const {
        if (m_IsLenient) return wing.Side != 0 || border.Side != 0 ? Contact::AlongBorder : Contact::None;
        const std::optional<int> far = wing.FarCornerOrUnlink();
        if (!far) return Kept(Contact::AlongTwoBorders);
        return KeptIf(DoWingsAgree() && !TurnsAway(wing, *far, border), Contact::AlongBorder);
    }

    Contact EdgeOnEdge() const {
        if (LiesFlatOnNeighborOf(m_B, m_A) && LiesFlatOnNeighborOf(m_A, m_B)) return Contact::None;
        if (m_IsLenient) return Kept(Contact::Crossing);
        if (!DoWingsAgree()) return Contact::None;
        const std::optional<int> farA = m_A.FarCornerOrUnlink();
        if (!farA) return EdgeOnBorder(m_B, m_A);
        if (TurnsAway(m_A, *farA, m_B)) return Contact::None;
        const std::optional<int> farB = m_B.FarCornerOrUnlink();
        if (!farB) return Kept(Contact::AlongBorder);
        return KeptIf(!TurnsAway(m_B, *farB, m_A), Contact::Crossing);
    }

    Wing m_A, m_B;
    const ContactSegment& m_Segment;
    bool m_IsLenient;
    double m_Accuracy;
    std::optional<Contact> m_Unsure;
};

}  // namespace

const GVector3& KeptNormal(Triangle& t) {
    using Record = MeshMeshIntersectionTriangleExtraData;
    auto* record = static_cast<Record*>(t.ExtraData.GetExtraData(General::GetFactoryTypeId<Record>()));
    if (!record) {
        record = new Record;
        record->Normal = t.GetNormal(1);
        t.ExtraData.AddExtraData(*record);
    }
    return record->Normal;
}

Located LocateSegmentOnTriangle(const Triangle& t, const ContactSegment& segment, std::array<int, 2>& places,
                                int& edgeCode, double squareTolerance) {
    places = {Elsewhere, Elsewhere};
    edgeCode = 0;
    if (squareTolerance == 0.0) squareTolerance = Math::Utility::s_AbsoluteAccuracySquare;
    const double squareAccuracy = squareTolerance;
    for (bool isRetry = false; squareTolerance >= FinestSquareTolerance; squareTolerance /= 100.0, isRetry = true) {
        const auto a = PlaceOf(segment[0], t, squareTolerance, squareAccuracy),
                   b = PlaceOf(segment[1], t, squareTolerance, squareAccuracy);
        if (!a || !b) continue;
        places = {*a, *b};
        if (IsAtCorner(*a) && *a == *b) return Located::InOneCorner;
        for (int j = 0; j < 3; ++j)
            if (BelongsToEdge(*a, j) && BelongsToEdge(*b, j)) edgeCode = j + 1;
        const bool isUnsure = isRetry && !IsAtCorner(*a) && !IsAtCorner(*b) && (*a != Elsewhere || *b != Elsewhere);
        return isUnsure ? Located::AfterRetry : Located::AtOnce;
    }
    return Located::AtOnce;
}

int ComputeVertexSide(Triangle& t, const ContactSegment& segment, Triangle& u, int corner, double accuracy) {
    const auto isFlat = [&](double height) { return std::abs(height) <= accuracy; };
    double height = HeightOver(t, u.Corner(corner));
    if (isFlat(height)) return 0;

    GPointDouble foot;
    const double along = ProjectOnLine(foot, u.Corner(corner), segment[0], segment[1], accuracy * accuracy);
    if (along < 0.0 || along > 1.0) height = HeightAbreast(t, segment, u, corner);
    if (isFlat(height)) return 0;

    // A small t may cling to u, however far u's corner gets from its plane.
    if (const std::optional<Reference> own =
            FindReference(t, segment, u, u.Corner(corner) - foot, accuracy * accuracy)) {
        const bool isAbreast = own->Along > 0.0 && own->Along <= 1.0;
        if (isFlat(isAbreast ? HeightOver(u, t.Corner(own->Corner)) : HeightAbreast(u, segment, t, own->Corner)))
            return 0;
    }
    return height > 0.0 ? 1 : -1;
}

Contact ClassifyContactSegment(Triangle& a, Triangle& b, const ContactSegment& segment, bool isLenient,
                               double accuracy) {
    return Classifier(a, b, segment, isLenient, accuracy).Classify();
}

}  // namespace kyl::Algo::Intersection::Details
