// Marching triangles. Each triangle is cut by itself, into a segment or none, whose ends are known by the edge or the
// vertex that they lie on. Lines then follow the links of the mesh from segment to segment: no distance decides what
// is joined.
//
// Only at vertices on the iso value can more than two segments meet. Those that part lower values from the others form
// the boundary of a region, so they alone always make rings on a closed mesh. They are followed first. The rest are
// edges on the value: rims between a plateau and higher ground, and last the bottoms of valleys and tops of ridges.
//
// Of a solid, these count only as rings. Where a face in the plane is a step between lower and higher ground, the
// boundary runs along the one side of it already, and what is left of its rim is an open line.
#include "kyl/algo/section/GradientLinesAtValue.h"

#include <algorithm>
#include <array>
#include <cassert>
#include <memory>
#include <optional>

#include "kyl/algo/section/ClosedPieces_internal.h"
#include "kyl/data/line/GMultiLine.h"
#include "kyl/data/primitive/TriangleFanCursor.h"

namespace kyl::Algo::Section {

using Data::Primitive::NextCorner;
using Data::Primitive::PreviousCorner;
using Math::Utility::s_AbsoluteAccuracy;

namespace {

constexpr unsigned MaxRefinements = 50;    // so many halvings use up the digits of a double
constexpr double SmallestBracket = 1e-10;  // a length far below any accuracy

// std::remainder, and as exact: mostly a height is within a turn or two, where that is a subtraction without rounding.
double WithinHalfOf(double period, double height) {
    if (std::abs(height) <= period / 2) return height;
    return std::abs(height) < 1.5 * period ? height - std::copysign(period, height) : std::remainder(height, period);
}

// An end of a segment: at the vertex A, on the edge from A to B, or with neither at a singular point of the field.
struct Crossing {
    GPointDouble Point;
    const MeshVertex* A = nullptr;
    const MeshVertex* B = nullptr;
    const Triangle* Across = nullptr;  // the edge

    bool IsAtVertex() const { return A && !B; }
    bool Meets(const Crossing& other) const {
        return A && ((A == other.A && B == other.B) || (A == other.B && B == other.A));
    }
};

struct Segment {
    enum class Kind : std::uint8_t { Boundary, Rim, Ridge, None };  // in the order in which they are followed

    const Triangle* In = nullptr;
    Crossing Ends[2];
    Kind Is = Kind::None;  // also once a line has taken it
};

class Tracer {
public:
    Tracer(const InterfaceForGradLines& field, const double* values, double isoValue, double accuracy, double period,
           const std::vector<const Triangle*>& triangles, const ClosedPieces& solids)
        : m_Field(field),
          m_Values(values),
          m_IsoValue(isoValue),
          m_Accuracy(accuracy),
          m_Period(period),
          m_Solids(solids) {
        m_Indices.reserve(triangles.size());
        for (const Triangle* t : triangles) m_Indices.push_back(t->TableIndex);
        assert(std::ranges::is_sorted(m_Indices));
        m_Segments.reserve(triangles.size());
        for (const Triangle* t : triangles) m_Segments.push_back(Cut(*t));
    }

    std::vector<std::unique_ptr<GMultiLine>> TraceAll() {
        std::vector<std::unique_ptr<GMultiLine>> lines;
        for (const Segment::Kind kind : {Segment::Kind::Boundary, Segment::Kind::Rim, Segment::Kind::Ridge})
            for (Segment& segment : m_Segments)
                if (segment.Is == kind)
                    if (auto line = Trace(segment)) lines.push_back(std::move(line));
        return lines;
    }
    const std::vector<Triangle*>& GetEndTriangles() const { return m_EndTriangles; }

private:
    // The value of a vertex less the iso value: exactly 0 on the line.
    double HeightOf(const MeshVertex& v) const {
        double height = m_Values[v.TableIndex] - m_IsoValue;
        if (m_Period != 0.0) height = m_Field.IsSingularAt(v.Position) ? 0.0 : WithinHalfOf(m_Period, height);
        return std::abs(height) < m_Tolerance ? 0.0 : height;
    }

    // Neighbours mostly stand near each other: so the search starts at the last place, in steps that double.
    std::optional<std::size_t> PlaceOf(const Triangle* t) const {
        if (!t) return std::nullopt;
        const std::uint32_t index = t->TableIndex;
        const std::size_t size = m_Indices.size();
        std::size_t low = 0, high = m_LastPlace, step = 1;
        if (m_Indices[high] < index) {
            low = high + 1;
            for (; low + step <= size && m_Indices[low + step - 1] < index; step *= 2) low += step;
            high = std::min(low + step - 1, size);
        } else {
            for (; step <= high && m_Indices[high - step] >= index; step *= 2) high -= step;
            low = step <= high ? high - step + 1 : 0;
        }
        const auto first = m_Indices.begin();
        const auto found = std::lower_bound(first + std::ptrdiff_t(low), first + std::ptrdiff_t(high), index);
        if (found == m_Indices.end() || *found != index) return std::nullopt;
        return m_LastPlace = std::size_t(found - first);
    }

    // The point on an edge of a triangle, if the one across has been cut there before. In a field of distances it takes
    // long to find.
    const Crossing* FindKnown(const Triangle& t, int edge) const {
        const Triangle* const across = t.Neighbor[edge];
        if (!across || across->TableIndex >= t.TableIndex) return nullptr;
        const auto place = PlaceOf(across);
        if (!place || m_Segments[*place].In != across) return nullptr;
        const Crossing here{{}, t.Vertex[edge], t.Vertex[NextCorner(edge)]};
        for (const Crossing& end : m_Segments[*place].Ends)
            if (end.Meets(here)) return &end;
        return nullptr;
    }

    // Of the two triangles at an edge on the iso value, one gets the segment: the lower one, or else the first.
    Segment::Kind KindOfEdge(const Triangle& t, int edge, double ownHeight) const {
        double otherHeight = 0.0;
        const Triangle* const other = t.Neighbor[edge];
        const int otherEdge = PlaceOf(other) ? other->GetEdge(t.Vertex[edge], t.Vertex[NextCorner(edge)]) : -1;
        if (otherEdge >= 0) otherHeight = HeightOf(*other->Vertex[PreviousCorner(otherEdge)]);

        if (otherHeight != 0.0 && (ownHeight < 0.0) == (otherHeight < 0.0))
            return t.TableIndex < other->TableIndex ? Segment::Kind::Ridge : Segment::Kind::None;
        if (ownHeight < 0.0) return Segment::Kind::Boundary;
        return otherHeight < 0.0 ? Segment::Kind::None : Segment::Kind::Rim;
    }

    Segment Cut(const Triangle& t) const {
        const std::array heights = {HeightOf(*t.Vertex[0]), HeightOf(*t.Vertex[1]), HeightOf(*t.Vertex[2])};
        Segment segment;
        segment.In = &t;
        if (std::ranges::count(heights, 0.0) == 3) return segment;

        int count = 0;
        Segment::Kind kind = Segment::Kind::Boundary;
        for (int k = 0; k < 3 && count < 2; ++k) {
            const MeshVertex &a = *t.Vertex[k], &b = *t.Vertex[NextCorner(k)];
            const double atA = heights[k], atB = heights[NextCorner(k)];
            // A step of half a period or more passes the value opposite to the iso value, or the singular point.
            const bool isJump = m_Period != 0.0 && std::abs(atA - atB) >= m_Period / 2 - m_Tolerance;
            GPointDouble p;
            if (atA == 0.0) {
                if (atB == 0.0) kind = KindOfEdge(t, k, heights[PreviousCorner(k)]);
                segment.Ends[count++] = {a.Position, &a};
            } else if (!(atA * atB < 0.0) || isJump) {
                continue;
            } else if (const Crossing* const known = FindKnown(t, k)) {
                segment.Ends[count++] = {known->Point, &a, &b, t.Neighbor[k]};
            } else if (Gradient2Vrtx(m_Field, m_IsoValue, a, m_IsoValue + atA, b, m_IsoValue + atB, MaxRefinements,
                                     m_Accuracy, m_Period, p)) {
                segment.Ends[count++] = {p, &a, &b, t.Neighbor[k]};
            }
        }
        if (count == 2) segment.Is = kind;
        if (count == 1 && m_Period != 0.0) EndAtSingularPoint(segment, heights);
        return segment;
    }

    void EndAtSingularPoint(Segment& segment, const std::array<double, 3>& heights) const {
        const Triangle& t = *segment.In;
        if (!m_Field.CrossingInTriangle(&t, segment.Ends[1].Point)) return;
        if (segment.Ends[1].Point.IsEqual(segment.Ends[0].Point, m_Accuracy)) return;
        segment.Is = Segment::Kind::Boundary;

        // The way there may be half of an edge, from a corner on the iso value towards one opposite to it.
        for (int k = 0; k < 3; ++k) {
            const double atA = std::abs(heights[k]), atB = std::abs(heights[NextCorner(k)]);
            if (std::min(atA, atB) == 0.0 && std::max(atA, atB) >= m_Period / 2 - m_Tolerance)
                segment.Is = KindOfEdge(t, k, heights[PreviousCorner(k)]);
        }
    }

    // The segment that goes on from the end of one in the given triangle; null when there is none.
    Segment* FindNext(const Triangle& from, const Crossing& end) {
        const auto segmentIn = [&](const Triangle* t) -> Segment* {
            const auto place = PlaceOf(t);
            if (!place || m_Segments[*place].Is == Segment::Kind::None) return nullptr;
            Segment& segment = m_Segments[*place];
            return end.Meets(segment.Ends[0]) || end.Meets(segment.Ends[1]) ? &segment : nullptr;
        };
        if (!end.IsAtVertex()) return segmentIn(end.Across);

        Segment* next = nullptr;
        Data::Primitive::WalkFan(&from, end.A, [&](const Triangle& t, int) {
            Segment* const segment = segmentIn(&t);
            if (segment && (!next || segment->Is <= next->Is)) next = segment;
            return next && next->Is == Segment::Kind::Boundary;
        });
        return next;
    }

    // Null for an open line that is no section of its solid.
    std::unique_ptr<GMultiLine> Trace(Segment& start) {
        const bool isBoundary = start.Is == Segment::Kind::Boundary;
        // The field is asked about the first segment that is long enough to have a direction.
        std::optional<bool> isWellOriented;
        const auto take = [&](Segment& segment, const GPointDouble& from, const GPointDouble& to) {
            segment.Is = Segment::Kind::None;
            if (!isWellOriented && !from.IsEqual(to, m_Accuracy))
                isWellOriented = m_Field.IsWellOriented(from, to, segment.In);
        };
        take(start, start.Ends[0].Point, start.Ends[1].Point);

        std::vector<GPointDouble> points;
        std::vector<Triangle*> endTriangles;
        bool isRing = false;
        for (const bool isForward : {true, false}) {
            const Segment* at = &start;
            const Crossing* end = &start.Ends[isForward ? 1 : 0];
            points.push_back(end->Point);
            while (!isRing) {
                Segment* const next = FindNext(*at->In, *end);
                if (!next) break;
                const Crossing* const farEnd = &next->Ends[end->Meets(next->Ends[0]) ? 1 : 0];
                take(*next, (isForward ? end : farEnd)->Point, (isForward ? farEnd : end)->Point);
                at = next, end = farEnd;
                points.push_back(end->Point);
                isRing = isForward && end->Meets(start.Ends[0]);
            }
            if (!isRing) endTriangles.push_back(const_cast<Triangle*>(at->In));
            if (isForward) std::ranges::reverse(points);  // so that the way back is appended
        }
        if (!isBoundary && !isRing && m_Period == 0.0 && m_Solids.Contain(*start.In)) return nullptr;
        m_EndTriangles.insert(m_EndTriangles.end(), endTriangles.begin(), endTriangles.end());
        if (isWellOriented.value_or(true)) std::ranges::reverse(points);

        auto line = std::make_unique<GMultiLine>();
        for (const GPointDouble& p : points) line->InsertLast(p, m_Accuracy);
        return line;
    }

    const InterfaceForGradLines& m_Field;
    const double* m_Values;
    double m_IsoValue, m_Accuracy, m_Period;
    const ClosedPieces& m_Solids;
    double m_Tolerance = SnappingTolerance(m_Accuracy, m_Period);
    std::vector<std::uint32_t> m_Indices;  // of the triangles, ascending
    mutable std::size_t m_LastPlace = 0;   // that was found
    std::vector<Segment> m_Segments;       // one for each
    std::vector<Triangle*> m_EndTriangles;
};

}  // namespace

double SnappingTolerance(double accuracy, double period) {
    if (period != 0.0) return Math::Utility::s_AbsoluteAccuracySquare;
    return accuracy == 0.0 ? s_AbsoluteAccuracy : std::min(accuracy, s_AbsoluteAccuracy);
}

int GradientLinesAtValue(const InterfaceForGradLines& field, const double* values, double isoValue, int minClosed,
                         int minOpen, ChainingMode mode, double offset, std::vector<const Triangle*>& triangles,
                         std::vector<GMultiLine*>& output, double accuracy, double period, const ClosedPieces& solids) {
    Tracer tracer(field, values, isoValue, accuracy, period, triangles, solids);
    triangles = std::vector<const Triangle*>();
    std::vector<std::unique_ptr<GMultiLine>> lines = tracer.TraceAll();
    std::erase_if(lines, [&](const auto& line) {
        return std::int64_t(line->GetPointCount()) < std::max(2, line->IsClosed() ? minClosed : minOpen);
    });

    if (mode >= ChainingMode::OpenedLine && mode <= ChainingMode::SeparateMultiline) {
        const short chainMode = mode == ChainingMode::OpenedLine ? GMultiLine::ChainMode::Plain
                                : mode == ChainingMode::Longest  ? GMultiLine::ChainMode::KeepLongest
                                                                 : GMultiLine::ChainMode::CutAtDetours;
        GMultiLine::ChainByClosestEnds(lines, chainMode, offset, field.GetDirection(), &tracer.GetEndTriangles());
    }
    output.reserve(output.size() + lines.size());
    for (auto& line : lines) output.push_back(line.release());
    return int(lines.size());
}

// False position (regula falsi), which is exact at once for a linear field; bisection for a periodic one.
bool Gradient2Vrtx(const InterfaceForGradLines& field, double isoValue, const MeshVertex& a, double valueA,
                   const MeshVertex& b, double valueB, unsigned maxRefinements, double accuracy, double period,
                   GPointDouble& crossing) {
    const bool isInOrder = !std::less<GPointDouble>()(b.Position, a.Position);
    const MeshVertex &from = isInOrder ? a : b, &to = isInOrder ? b : a;
    const GVector3 edge = to.Position - from.Position;
    const double tolerance = accuracy == 0.0 ? s_AbsoluteAccuracy : accuracy;

    struct Sample {
        double T, Height;  // along the whole edge; above the iso value
    };
    Sample low{0.0, (isInOrder ? valueA : valueB) - isoValue}, high{1.0, (isInOrder ? valueB : valueA) - isoValue};
    if (!(low.Height * high.Height <= 0.0)) return false;

    for (unsigned refinement = 0;; ++refinement) {
        if (period == 0.0 && std::abs(low.Height - high.Height) < Math::Utility::ZERO_DBLE) {
            crossing = from.Position + low.T * edge;
            return std::abs(low.Height) <= tolerance;
        }
        const double share = period == 0.0 ? low.Height / (low.Height - high.Height) : 0.5;
        const double t = low.T + share * (high.T - low.T);
        crossing = from.Position + t * edge;
        const GradEdgePoint onEdge{&to, &from, t};
        double height = field.Value(MeshVertex(crossing), &onEdge) - isoValue;
        if (period != 0.0) {
            height = WithinHalfOf(period, height);
            if (height < std::min(low.Height, high.Height) - tolerance ||
                height > std::max(low.Height, high.Height) + tolerance)
                return false;
        }
        if (refinement == maxRefinements || std::abs(height) <= tolerance ||
            std::max(t - low.T, high.T - t) * edge.Length() <= SmallestBracket)
            return true;
        ((height > 0.0) == (low.Height > high.Height) ? low : high) = {t, height};
    }
}

}  // namespace kyl::Algo::Section
