// A line and the direction of projection span a plane, which cuts a convex contour at two places: on edges that it
// crosses, or at corners that it meets within the absolute accuracy. What lies between them is the projection of the
// line; that of a segment is cut to its own length.
#include "kyl/math/geometry/ContourProjection.h"

#include <cassert>
#include <optional>

#include "kyl/data/line/GMultiLine.h"
#include "kyl/data/line/Multiline.h"
#include "kyl/math/geometry/Distance.h"
#include "kyl/math/geometry/Intersection.h"

namespace kyl::Math::Projection {

using Utility::EPSIL_DBLE;
using Utility::s_AbsoluteAccuracy;
using Utility::s_AbsoluteAccuracySquare;

namespace {

using Contour = std::span<const GPointDouble>;

constexpr int AtCorner(std::size_t k) { return int(k) + 1; }
constexpr int OnEdge(std::size_t k) { return -int(k) - 1; }

std::size_t Next(Contour contour, std::size_t k) { return k + 1 == contour.size() ? 0 : k + 1; }

// Null for fewer than three corners, and for corners in line.
GVector3 UnitNormal(Contour contour) {
    GVector3 sum;
    double size = 0.0;
    for (std::size_t k = 2; k < contour.size(); ++k) {
        const GVector3 p = contour[k - 1] - contour[0], q = contour[k] - contour[0];
        sum += Cross(p, q);
        size = std::max({size, p.SquareLength(), q.SquareLength()});
    }
    return sum.Length() <= EPSIL_DBLE * size ? GVector3() : sum.Normalized();
}

// Coordinates of this size are rounded by less.
double Rounding(Contour contour, const GPointDouble& p) {
    double size = GVector3(p).MaxAbs();
    for (const GPointDouble& corner : contour) size = std::max(size, GVector3(corner).MaxAbs());
    return EPSIL_DBLE * size;
}

// Moves a point of the contour to a corner or an edge as close as the absolute accuracy. Gives its code.
int Snap(Contour contour, GPointDouble& p) {
    for (std::size_t k = 0; k < contour.size(); ++k) {
        if ((p - contour[k]).SquareLength() > s_AbsoluteAccuracySquare) continue;
        p = contour[k];
        return AtCorner(k);
    }
    for (std::size_t k = 0; k < contour.size(); ++k) {
        const GPointDouble &from = contour[k], &to = contour[Next(contour, k)];
        double t;
        if (Distance::SquareDistPtLine3D(p, from, to, &t) > s_AbsoluteAccuracySquare) continue;
        p = from + t * (to - from);
        return OnEdge(k);
    }
    return 0;
}

bool IsOutside(Contour contour, const GVector3& normal, const GPointDouble& p) {
    const double rounding = Rounding(contour, p);
    for (std::size_t k = 0; k < contour.size(); ++k) {
        const GVector3 inwards = Cross(normal, contour[Next(contour, k)] - contour[k]).Normalized();
        if (Dot(p - contour[k], inwards) < -rounding) return true;
    }
    return false;
}

struct End {
    GPointDouble Point;
    int Code = 0;
    double Parameter = 0.0;  // on the line from a to b
};

// Where a plane crosses the contour. Empty unless it does so at one or two places.
std::optional<std::array<End, 2>> CutContour(Contour contour, const GVector3& unitNormal, const GPointDouble& p) {
    const auto height = [&](std::size_t k) { return Dot(contour[k] - p, unitNormal); };
    const auto side = [](double h) { return h > s_AbsoluteAccuracy ? 1 : h < -s_AbsoluteAccuracy ? -1 : 0; };
    std::array<End, 2> ends;
    int count = 0;
    std::size_t previous = contour.size() - 1;
    double before = height(previous);
    for (std::size_t k = 0; k < contour.size(); ++k) {
        const double h = height(k);
        const bool atCorner = side(h) == 0;
        if (atCorner || side(h) * side(before) < 0) {
            if (count == 2) return {};
            End& end = ends[std::size_t(count++)];
            end.Code = atCorner ? AtCorner(k) : OnEdge(previous);
            end.Point =
                atCorner ? contour[k] : contour[previous] + before / (before - h) * (contour[k] - contour[previous]);
        }
        previous = k;
        before = h;
    }
    if (count == 0) return {};
    if (count == 1) ends[1] = ends[0];
    return ends;
}

// Moves an end on an edge outwards, to where the edge is closest to the line, if that is beyond the crossing.
void MoveToClosest(Contour contour, const GPointDouble& a, const GVector3& d, bool line, bool isStart, End& end) {
    const std::size_t k = std::size_t(-end.Code - 1);
    const GPointDouble &from = contour[k], &to = contour[Next(contour, k)];
    double s = Intersection::PseudoIntersectionLineLine(a, a + d, from, to)[0];
    if (isStart ? s >= end.Parameter : s <= end.Parameter) return;
    if (!line) s = std::clamp(s, 0.0, 1.0);
    const double t = Dot(a + s * d - from, to - from) / (to - from).SquareLength();
    end.Point = from + std::clamp(t, 0.0, 1.0) * (to - from);
    for (const std::size_t corner : {k, Next(contour, k)}) {
        if ((end.Point - contour[corner]).SquareLength() > s_AbsoluteAccuracySquare) continue;
        end.Point = contour[corner];
        end.Code = AtCorner(corner);
    }
}

int InnerCorner(Contour contour, const std::array<End, 2>& ends) {
    for (std::size_t k = contour.size(); k-- > 0;) {
        if (ends[0].Code == AtCorner(k) || ends[1].Code == AtCorner(k)) continue;
        if (Distance::SquareDistPtLine3D(contour[k], ends[0].Point, ends[1].Point) <= s_AbsoluteAccuracySquare)
            return int(k);
    }
    return 0;
}

// The plane of the contour, and how the direction of projection lies to it.
struct Projector {
    GPointDouble Origin;
    GVector3 Normal, Along;  // of length 1
    double Lean = Dot(Along, Normal);
    bool IsEdgeOn = std::abs(Lean) < EPSIL_DBLE;  // seen along the direction, the contour is a line

    GPointDouble operator()(const GPointDouble& p) const { return p + Dot(Origin - p, Normal) / Lean * Along; }
};

// Where the projection of the line starts, and its step from there to the projection of b.
struct Image {
    GPointDouble Start;
    GVector3 Step;
};

// Of a contour seen edge-on the line meets the plane at one place, and all that is behind or before it projects there.
std::optional<Image> ProjectLine(const Projector& project, const GPointDouble& a, const GPointDouble& b, bool line) {
    if (!project.IsEdgeOn) {
        const GPointDouble start = project(a);
        return Image{start, project(b) - start};
    }
    const GVector3 d = b - a;
    const double t = Dot(project.Origin - a, project.Normal) / Dot(d, project.Normal);
    if (!line && !(t >= 0.0 && t <= 1.0)) return {};
    return Image{a + t * d, project.Along};
}

// Where the plane through the line, across the unit normal, cuts the contour, in the order along the line.
std::optional<std::array<End, 2>> EndsOf(Contour contour, const Image& image, const GVector3& across,
                                         const GPointDouble& a) {
    auto ends = CutContour(contour, across, a);
    if (!ends) return {};
    for (End& end : *ends) end.Parameter = Dot(end.Point - image.Start, image.Step) / image.Step.SquareLength();
    if ((*ends)[1].Parameter < (*ends)[0].Parameter) std::swap((*ends)[0], (*ends)[1]);
    return ends;
}

// Cuts the projection of a segment to its own length; false when nothing is left of it. Without a direction, ends on
// the contour also go to where it is closest to the line.
bool AdjustEnds(Contour contour, const Image& image, const GPointDouble& a, const GVector3& d, bool line,
                bool hasDirection, std::array<End, 2>& ends) {
    assert(!(ends[1].Parameter < ends[0].Parameter));
    const double slack = Rounding(contour, image.Start) / image.Step.Length();
    if (!line && (ends[1].Parameter < -slack || ends[0].Parameter > 1.0 + slack)) return false;
    for (End& end : ends) {
        const bool isStart = &end == &ends[0];
        if (!line && (isStart ? end.Parameter < 0.0 : end.Parameter > 1.0)) {
            end = {isStart ? image.Start : image.Start + image.Step, 0, isStart ? 0.0 : 1.0};
            end.Code = Snap(contour, end.Point);
        } else if (!hasDirection && end.Code < 0) {
            MoveToClosest(contour, a, d, line, isStart, end);
        }
        if (!hasDirection && end.Code != 0) {
            double foot = Dot(end.Point - a, d) / d.SquareLength();
            if (!line) foot = std::clamp(foot, 0.0, 1.0);
            end.Parameter = isStart ? std::min(end.Parameter, foot) : std::max(end.Parameter, foot);
        }
    }
    return true;
}

// Whether the ends are so close that they count as one.
bool IsPoint(const std::array<End, 2>& ends, const GPointDouble& a, const GPointDouble& b) {
    const auto& [first, last] = ends;
    const bool acrossEdges = first.Code < 0 && last.Code < 0 && first.Code != last.Code;
    const bool wholeInside = first.Code == 0 && last.Code == 0 && Utility::EqualR(first.Point, a) &&
                             Utility::EqualR(last.Point, b);  // however short
    return !acrossEdges && !wholeInside && (last.Point - first.Point).SquareLength() < s_AbsoluteAccuracySquare;
}

}  // namespace

int ProjLineContour(Contour contour, const GVector3* direction, const GPointDouble& a, const GPointDouble& b, bool line,
                    GPointDouble* out, int* codes, double* parameters, int* inner) {
    if (codes) codes[0] = codes[1] = 0;
    if (parameters) parameters[0] = parameters[1] = std::numeric_limits<double>::max();
    if (inner) *inner = -1;
    const GVector3 normal = UnitNormal(contour);
    if (normal.equals({})) return 0;

    const GVector3 d = b - a;
    const Projector project{contour[0], normal, direction ? direction->Normalized() : normal};
    GVector3 across;  // to the plane of the line and the direction
    if (across.VectProdParal(project.Along, d)) {
        if (project.IsEdgeOn) return 0;
        GPointDouble point = project(a);
        if (IsOutside(contour, normal, point)) return 0;
        const int code = Snap(contour, point);
        if (out) out[0] = point;
        if (codes) codes[0] = code;
        if (inner) *inner = 0;
        return 1;
    }

    const auto image = ProjectLine(project, a, b, line);
    if (!image) return 0;
    auto ends = EndsOf(contour, *image, across.Normalized(), a);
    if (!ends) return 0;
    auto& [first, last] = *ends;
    if (project.IsEdgeOn) {
        first.Parameter = 0.0;
        last.Parameter = 1.0;
    } else if (!AdjustEnds(contour, *image, a, d, line, direction != nullptr, *ends)) {
        return 0;
    }

    const bool isPoint = IsPoint(*ends, a, b);
    if (isPoint && first.Code == 0) first = last;
    for (std::size_t i = 0; i < 2; ++i) {
        if (out) out[i] = (*ends)[i].Point;
        if (codes) codes[i] = (*ends)[i].Code;
        if (parameters) parameters[i] = (*ends)[i].Parameter;
    }
    if (inner) *inner = isPoint ? 0 : InnerCorner(contour, *ends);
    return isPoint ? 1 : 2;
}

std::vector<EdgePiece> ProjLineOnEdges(Contour contour, const GPointDouble& a, const GPointDouble& b, bool line) {
    const GVector3 d = b - a, normal = UnitNormal(contour);
    if (d.equals({}) || normal.equals({})) return {};
    std::vector<EdgePiece> pieces;
    for (std::size_t k = 0; k < contour.size(); ++k) {
        const std::size_t next = Next(contour, k);
        const GPointDouble& from = contour[k];
        GVector3 edge = contour[next] - from;
        const double length = edge.Normalize();
        if (edge.equals({})) return {};
        const double pace = Dot(d, edge);  // along the edge, from a to b
        if (std::abs(pace) < EPSIL_DBLE * d.Length()) continue;

        // The places of the line that are square to the edge's ends, in order.
        double low = Dot(from - a, edge) / pace, high = Dot(contour[next] - a, edge) / pace;
        if (low > high) std::swap(low, high);
        if (!line) {
            low = std::max(low, 0.0);
            high = std::min(high, 1.0);
        }
        if (low >= high) continue;

        // Of these, those outside the contour.
        const GVector3 outwards = Cross(edge, normal);
        const auto distanceAt = [&](double s) {
            const double distance = Dot(a + s * d - from, outwards);
            return std::abs(distance) <= s_AbsoluteAccuracy ? 0.0 : distance;
        };
        const double atLow = distanceAt(low), atHigh = distanceAt(high);
        if (atLow < 0.0 && atHigh <= 0.0) continue;
        if (atLow <= 0.0 && atHigh < 0.0) continue;
        const double crossing = atLow * atHigh < 0.0 ? low + atLow / (atLow - atHigh) * (high - low) : low;
        if (atLow < 0.0) low = crossing;
        if (atHigh < 0.0) high = crossing;

        EdgePiece piece{{}, {}, {low, high}};
        for (std::size_t i = 0; i < 2; ++i) {
            const double t = std::clamp(Dot(a + piece.Parameters[i] * d - from, edge), 0.0, length);
            const bool atStart = t <= s_AbsoluteAccuracy, atEnd = t >= length - s_AbsoluteAccuracy;
            piece.Ends[i] = atStart ? from : atEnd ? contour[next] : from + t * edge;
            piece.Codes[i] = atStart ? AtCorner(k) : atEnd ? AtCorner(next) : OnEdge(k);
        }
        if ((piece.Ends[1] - piece.Ends[0]).Length() > 2.0 * s_AbsoluteAccuracy) pieces.push_back(piece);
    }
    return pieces;
}

int ProjLineEdge(Contour contour, const GPointDouble& a, const GPointDouble& b, bool line, Data::Line::Multiline* out,
                 std::vector<int>* codes, std::vector<double>* parameters, double* distance) {
    const std::vector<EdgePiece> pieces = ProjLineOnEdges(contour, a, b, line);
    if (out) {
        out->Clear();
        for (const EdgePiece& piece : pieces) out->Convert().Insert(piece.Ends[0], piece.Ends[1], 0.0);
    }
    if (codes) codes->clear();
    if (pieces.empty()) return 0;

    std::vector<int> chain(pieces[0].Codes.begin(), pieces[0].Codes.end());
    auto [low, high] = pieces[0].Parameters;
    for (std::size_t i = 1; i < pieces.size(); ++i) {
        const auto [first, last] = pieces[i].Codes;
        if (first == chain.back() || last == chain.back())
            chain.push_back(first == chain.back() ? last : first);
        else if (first == chain.front() || last == chain.front())
            chain.insert(chain.begin(), first == chain.front() ? last : first);
        else
            continue;
        low = std::min(low, pieces[i].Parameters[0]);
        high = std::max(high, pieces[i].Parameters[1]);
    }
    if (codes) *codes = chain;
    if (parameters) parameters->insert(parameters->end(), {low, high});

    if (distance) {
        const GVector3 d = b - a;
        *distance = std::numeric_limits<double>::max();
        for (const EdgePiece& piece : pieces) {
            // All points of a line that are closest to one of the piece lie between the feet of its ends.
            const auto foot = [&](const GPointDouble& end) { return a + Dot(end - a, d) / d.SquareLength() * d; };
            const GPointDouble from = line ? foot(piece.Ends[0]) : a, to = line ? foot(piece.Ends[1]) : b;
            *distance = std::min(*distance, Distance::SquareDistLine3D(from, to, piece.Ends[0], piece.Ends[1]));
        }
    }
    return int(pieces.size());
}

}  // namespace kyl::Math::Projection
