// Marching triangles. Each triangle is cut by itself, into a segment or none, whose ends are known by the edge or the
// vertex that they lie on. Lines follow the links of the mesh from segment to segment: no distance decides what is
// joined. A triangle is cut when a line comes to it, so that nothing is kept of it, and its places are found once.
//
// Only at vertices on the iso value can more than two segments meet. Those that part lower values from the others form
// the boundary of a region, so they alone always make rings on a closed mesh. They are followed first. The rest are
// edges on the value: rims between a plateau and higher ground, and last the bottoms of valleys and tops of ridges.
//
// Of a solid, a plateau between lower and higher ground has no rim: the boundary runs around it already, and what rises
// from there only stands on it.
#include "kyl/algo/section/GradientLinesAtValue.h"

#include <algorithm>
#include <array>
#include <cassert>
#include <memory>
#include <optional>

#include "kyl/algo/section/ClosedPieces_internal.h"
#include "kyl/algo/section/GradientLines_internal.h"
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
    const MeshVertex* A = nullptr;
    const MeshVertex* B = nullptr;
    const Triangle* Across = nullptr;  // the edge
    double HeightOfA = 0.0, HeightOfB = 0.0;

    bool IsAtVertex() const { return A && !B; }
    bool Meets(const Crossing& other) const {
        return A && ((A == other.A && B == other.B) || (A == other.B && B == other.A));
    }
};

struct Segment {
    enum class Kind : std::uint8_t { Boundary, Rim, Ridge, None };  // in the order in which they are followed

    const Triangle* In = nullptr;
    Crossing Ends[2];
    Kind Is = Kind::None;
};

// Tells which triangles were given, and which of them a line has taken. Where they are many, it has a mark for each
// triangle from the first one to the last, and else only for them.
class Marks {
public:
    enum Mark : std::uint8_t { Absent, Free, Taken, Step };  // the last: of a plateau that has lower ground beside it

    explicit Marks(std::vector<std::uint32_t> triangles) : m_Indices(std::move(triangles)) {
        assert(std::ranges::is_sorted(m_Indices));
        if (m_Indices.empty()) return;

        const std::size_t range = m_Indices.back() - m_Indices.front() + std::size_t(1);
        m_IsForAll = range / 8 < m_Indices.size();
        m_Marks.resize(m_IsForAll ? range : m_Indices.size(), m_IsForAll ? Absent : Free);
        if (m_IsForAll)
            for (const std::uint32_t i : m_Indices) m_Marks[i - m_Indices.front()] = Free;
    }

    std::size_t GetCount() const { return m_Indices.size(); }  // of the given triangles
    Mark* Find(const Triangle* t) {                            // null, or Absent, when it wasn't given
        const std::size_t place = t ? PlaceOf(t->TableIndex) : Nowhere;
        return place < m_Marks.size() ? &m_Marks[place] : nullptr;
    }
    Mark Get(const Triangle* t) {
        const Mark* const mark = Find(t);
        return mark ? *mark : Absent;
    }
    // The next given triangle that is free, from a place in the list on, which it moves past that.
    std::optional<std::uint32_t> FindFree(std::size_t& place) const {
        while (place < m_Indices.size()) {
            const std::size_t i = place++;
            if (m_Marks[m_IsForAll ? m_Indices[i] - m_Indices.front() : i] == Free) return m_Indices[i];
        }
        return std::nullopt;
    }

private:
    static constexpr std::size_t Nowhere = ~std::size_t(0);

    // Neighbours mostly stand near each other: so the search starts at the last place, in steps that double.
    std::size_t PlaceOf(std::uint32_t index) {
        if (m_IsForAll) return std::size_t(index) - m_Indices.front();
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
        if (found == m_Indices.end() || *found != index) return Nowhere;
        return m_LastPlace = std::size_t(found - first);
    }

    std::vector<std::uint32_t> m_Indices;  // of the given triangles, ascending
    std::vector<Mark> m_Marks;
    bool m_IsForAll = false;
    std::size_t m_LastPlace = 0;  // that was found
};

class Tracer {
public:
    Tracer(const InterfaceForGradLines& field, const double* values, double isoValue, double accuracy, double period,
           std::vector<std::uint32_t> triangles, const ClosedPieces& solids)
        : m_Field(field),
          m_Values(values),
          m_IsoValue(isoValue),
          m_Accuracy(accuracy),
          m_Period(period),
          m_Solids(solids),
          m_Marks(std::move(triangles)) {
        m_Points.reserve(m_Marks.GetCount() + 2);
    }

    std::vector<std::unique_ptr<GMultiLine>> TraceAll() {
        std::vector<std::unique_ptr<GMultiLine>> lines;
        std::vector<const Triangle*> rims, ridges;
        std::size_t place = 0;
        while (const std::optional<std::uint32_t> i = m_Marks.FindFree(place)) {
            const Segment segment = Cut(*m_Solids.GetMesh().Triangles[*i]);
            if (segment.Is == Segment::Kind::Boundary) lines.push_back(Trace(segment));
            if (segment.Is == Segment::Kind::Rim) rims.push_back(segment.In);
            if (segment.Is == Segment::Kind::Ridge) ridges.push_back(segment.In);
        }
        for (const std::vector<const Triangle*>* triangles : {&rims, &ridges})
            for (const Triangle* t : *triangles)
                if (m_Marks.Get(t) == Marks::Free) lines.push_back(Trace(Cut(*t)));
        return lines;
    }
    const std::vector<Triangle*>& GetEndTriangles() const { return m_EndTriangles; }

private:
    // One step of a line: the triangle that it enters, and where it leaves that.
    struct Step {
        const Triangle* In = nullptr;
        Crossing End;
    };

    // The value of a vertex less the iso value: exactly 0 on the line.
    double HeightOf(const MeshVertex& v) const {
        double height = m_Values[v.TableIndex] - m_IsoValue;
        if (m_Period != 0.0) height = m_Field.IsSingularAt(v.Position) ? 0.0 : WithinHalfTurn(v, height);
        return std::abs(height) < m_Tolerance ? 0.0 : height;
    }

    double WithinHalfTurn(const MeshVertex& v, double height) const {
        height = WithinHalfOf(m_Period, height);
        const double quarter = m_Period / 4, fromPlane = quarter - std::abs(std::abs(height) - quarter);
        return fromPlane < LargestRounding * m_Period && m_Plane ? WithoutRounding(v, height) : height;
    }

    // Far from the origin, coordinates are rounded by more than the tolerance. What lies on the plane for all that
    // they tell is there: on the line, or opposite to it.
    [[gnu::noinline]] double WithoutRounding(const MeshVertex& v, double height) const {
        const GPointDouble& p = v.Position;
        const double distance = Dot(p - m_Plane->first, m_Plane->second);
        if (std::abs(distance) > 1e-14 * std::max({std::abs(p.x), std::abs(p.y), std::abs(p.z)})) return height;
        return std::abs(height) < m_Period / 4 ? 0.0 : std::copysign(m_Period / 2, height);
    }

    bool IsAtSingularVertex(const Crossing& end) const {
        return end.IsAtVertex() && m_Field.IsSingularAt(end.A->Position);
    }

    // Whether a height is that of a place in the plane of the line: on it, or beyond the singular points.
    bool IsLevel(double height) const {
        return height == 0.0 || (m_Period != 0.0 && std::abs(height) > m_Period / 2 - m_Tolerance);
    }

    // Of the two triangles at an edge on the iso value, one gets the segment: the lower one, or else the first.
    Segment::Kind KindOfEdge(const Triangle& t, int edge, double ownHeight) {
        const Triangle* const other = t.Neighbor[edge];
        const double otherHeight = HeightBeyond(t, edge);
        if (otherHeight != 0.0 && (ownHeight < 0.0) == (otherHeight < 0.0))
            return t.TableIndex < other->TableIndex ? Segment::Kind::Ridge : Segment::Kind::None;
        if (ownHeight < 0.0) return Segment::Kind::Boundary;
        return otherHeight < 0.0 || IsStepOfSolid(other) ? Segment::Kind::None : Segment::Kind::Rim;
    }

    // Of the triangle across an edge on the iso value, that of its third corner: 0 also where there is none.
    double HeightBeyond(const Triangle& t, int edge) {
        const Triangle* const other = t.Neighbor[edge];
        if (m_Marks.Get(other) == Marks::Absent) return 0.0;
        const int otherEdge = other->GetEdge(t.Vertex[edge], t.Vertex[NextCorner(edge)]);
        const double height = otherEdge >= 0 ? HeightOf(*other->Vertex[PreviousCorner(otherEdge)]) : 0.0;
        return IsLevel(height) ? 0.0 : height;
    }

    // Marks the whole plateau, so that each is walked over once.
    bool IsStepOfSolid(const Triangle* level) {
        const Marks::Mark* const mark = m_Marks.Find(level);
        if (!mark || *mark == Marks::Absent) return false;
        if (*mark != Marks::Free) return *mark == Marks::Step;

        bool hasLowerGround = false;
        std::vector<const Triangle*> plateau;
        const auto add = [&](const Triangle* t) {
            if (m_Marks.Get(t) != Marks::Free) return;
            *m_Marks.Find(t) = Marks::Taken;
            plateau.push_back(t);
        };
        add(level);
        for (std::size_t i = 0; i < plateau.size(); ++i) {
            for (int edge = 0; edge < 3; ++edge) {
                const double height = HeightBeyond(*plateau[i], edge);
                if (height == 0.0) add(plateau[i]->Neighbor[edge]);
                hasLowerGround |= height < 0.0;
            }
        }
        if (!hasLowerGround || !m_Solids.Contain(*level)) return false;
        for (const Triangle* const t : plateau) *m_Marks.Find(t) = Marks::Step;
        return true;
    }

    // Whether an edge passes the value opposite to the iso value, or the singular point, in a field with a period.
    bool IsJump(const Crossing& edge) const {
        const double step = std::abs(edge.HeightOfA - edge.HeightOfB);
        if (step >= m_Period / 2 - m_Tolerance) return true;
        if (!m_Plane || step < 0.45 * m_Period) return false;  // from there, it passes far from the singular point
        GPointDouble p;
        FindPointOfPlane(edge, p);
        return m_Field.IsSingularAt(p);
    }

    // To the same bit in whichever order the ends are given.
    void FindPointOfPlane(const Crossing& end, GPointDouble& p) const {
        const auto heightOf = [&](const MeshVertex& v, double height) {
            return m_Period == 0.0 ? height : Dot(v.Position - m_Plane->first, m_Plane->second);
        };
        const double atA = heightOf(*end.A, end.HeightOfA), atB = heightOf(*end.B, end.HeightOfB);
        const GPointDouble &a = end.A->Position, &b = end.B->Position;
        const auto goBetween = [&](const GPointDouble& from, double low, const GPointDouble& to, double high) {
            const double share = low == high ? 0.5 : std::clamp(low / (low - high), 0.0, 1.0);
            p.x = from.x + share * (to.x - from.x);
            p.y = from.y + share * (to.y - from.y);
            p.z = from.z + share * (to.z - from.z);
        };
        std::less<GPointDouble>()(b, a) ? goBetween(b, atB, a, atA) : goBetween(a, atA, b, atB);
    }

    // False when a field with a period doesn't have the value on the edge, though it changes sides.
    bool FindPoint(const Crossing& end, GPointDouble& p) const {
        if (m_Plane) return FindPointOfPlane(end, p), true;
        return Gradient2Vrtx(m_Field, m_IsoValue, *end.A, m_IsoValue + end.HeightOfA, *end.B,
                             m_IsoValue + end.HeightOfB, MaxRefinements, m_Accuracy, m_Period, p);
    }
    // Into its place: lines have hundreds of thousands of points, and a copy of each would take as long as the rest.
    void FindPointOf(const Step& at, GPointDouble& p) const {
        if (at.End.IsAtVertex())
            p = at.End.A->Position;
        else if (at.End.A)
            FindPoint(at.End, p);
        else
            m_Field.CrossingInTriangle(at.In, p);
    }
    GPointDouble PointOf(const Step& at) const {
        GPointDouble p;
        FindPointOf(at, p);
        return p;
    }

    Segment Cut(const Triangle& t) {
        const std::array heights = {HeightOf(*t.Vertex[0]), HeightOf(*t.Vertex[1]), HeightOf(*t.Vertex[2])};
        Segment segment;
        segment.In = &t;
        if (IsLevel(heights[0]) && IsLevel(heights[1]) && IsLevel(heights[2])) return segment;

        int count = 0;
        Segment::Kind kind = Segment::Kind::Boundary;
        for (int k = 0; k < 3 && count < 2; ++k) {
            const MeshVertex &a = *t.Vertex[k], &b = *t.Vertex[NextCorner(k)];
            const double atA = heights[k], atB = heights[NextCorner(k)];
            if (atA == 0.0) {
                if (atB == 0.0) {
                    if (m_Field.IsSingularAt(a.Position) && m_Field.IsSingularAt(b.Position)) return segment;
                    kind = KindOfEdge(t, k, heights[PreviousCorner(k)]);
                }
                segment.Ends[count++] = {.A = &a};
                continue;
            }
            if (!(atA * atB < 0.0)) continue;
            const Crossing crossing{&a, &b, t.Neighbor[k], atA, atB};
            GPointDouble p;
            if (m_Period != 0.0 && (IsJump(crossing) || !FindPoint(crossing, p))) continue;
            segment.Ends[count++] = crossing;
        }
        if (count == 2) segment.Is = kind;
        if (count == 1 && m_Period != 0.0) EndAtSingularPoint(segment, heights);
        return segment;
    }

    void EndAtSingularPoint(Segment& segment, const std::array<double, 3>& heights) {
        const Triangle& t = *segment.In;
        GPointDouble singular;
        if (IsAtSingularVertex(segment.Ends[0]) || !m_Field.CrossingInTriangle(&t, singular)) return;
        if (singular.IsEqual(PointOf({&t, segment.Ends[0]}), m_Accuracy)) return;
        segment.Is = Segment::Kind::Boundary;

        // The way there may be a part of an edge, from a corner on the iso value towards one nearly opposite to it.
        for (int k = 0; k < 3; ++k) {
            const double atA = std::abs(heights[k]), atB = std::abs(heights[NextCorner(k)]);
            if (std::min(atA, atB) != 0.0 || std::max(atA, atB) < m_Period / 4) continue;
            const GVector3 edge = t.Corner(NextCorner(k)) - t.Corner(k);
            if (Cross(edge, singular - t.Corner(k)).Length() <= m_Accuracy * edge.Length())
                segment.Is = KindOfEdge(t, k, heights[PreviousCorner(k)]);
        }
    }

    // Moves on to the next triangle of a line, which takes it, and to the end where the line leaves that. When there is
    // none, it is false and the triangle stays.
    bool Advance(Step& at) {
        if (IsAtSingularVertex(at.End)) return false;
        if (at.End.IsAtVertex() || (m_Period != 0.0 && !m_Plane)) return AdvanceBySegments(at);
        const Triangle* const next = at.End.Across;
        Marks::Mark* const mark = m_Marks.Find(next);
        if (!mark || *mark != Marks::Free || !PassThrough(*next, at.End)) return false;
        *mark = Marks::Taken;
        at.In = next;
        return true;
    }

    // From the edge across which a line enters a triangle to where it leaves: as Cut says, but most lines do nothing
    // else, and only one corner is new.
    bool PassThrough(const Triangle& t, Crossing& end) {
        int k = 0;
        while (k < 3 && (t.Vertex[k] == end.A || t.Vertex[k] == end.B)) ++k;
        if (k == 3) return false;
        const MeshVertex *const next = t.Vertex[NextCorner(k)], *const previous = t.Vertex[PreviousCorner(k)];
        if (!(next == end.A && previous == end.B) && !(next == end.B && previous == end.A)) return false;

        const double height = HeightOf(*t.Vertex[k]);
        if (height == 0.0) {
            end = {.A = t.Vertex[k]};
            return true;
        }
        const bool staysAtA = height * end.HeightOfA < 0.0;
        if (!staysAtA && !(height * end.HeightOfB < 0.0)) return false;
        const MeshVertex* const kept = staysAtA ? end.A : end.B;
        if (m_Period != 0.0 && IsJump({kept, t.Vertex[k], nullptr, staysAtA ? end.HeightOfA : end.HeightOfB, height}))
            return PassBySegment(t, end);
        (staysAtA ? end.B : end.A) = t.Vertex[k];
        (staysAtA ? end.HeightOfB : end.HeightOfA) = height;
        end.Across = t.Neighbor[kept == next ? k : PreviousCorner(k)];
        return true;
    }

    bool PassBySegment(const Triangle& t, Crossing& end) {
        const Segment segment = Cut(t);
        const int entry = end.Meets(segment.Ends[0]) ? 0 : 1;
        if (segment.Is == Segment::Kind::None || !end.Meets(segment.Ends[entry])) return false;
        end = segment.Ends[1 - entry];
        return true;
    }

    bool AdvanceBySegments(Step& at) {
        Segment next;
        const auto consider = [&](const Triangle& t) {
            if (m_Marks.Get(&t) != Marks::Free) return false;
            const Segment found = Cut(t);
            if (found.Is == Segment::Kind::None || found.Is > next.Is) return false;
            if (at.End.Meets(found.Ends[0]) || at.End.Meets(found.Ends[1])) next = found;
            return next.Is == Segment::Kind::Boundary;
        };
        if (at.End.IsAtVertex())
            Data::Primitive::WalkFan(at.In, at.End.A, [&](const Triangle& t, int) { return consider(t); });
        else if (at.End.Across)
            consider(*at.End.Across);
        if (next.Is == Segment::Kind::None) return false;
        *m_Marks.Find(next.In) = Marks::Taken;
        at = {next.In, next.Ends[at.End.Meets(next.Ends[0]) ? 1 : 0]};
        return true;
    }

    std::unique_ptr<GMultiLine> Trace(const Segment& start) {
        // The field is asked about the first segment that is long enough to have a direction.
        std::optional<bool> isWellOriented;
        const auto orient = [&](const Triangle& t, const GPointDouble& from, const GPointDouble& to) {
            if (!from.IsEqual(to, m_Accuracy)) isWellOriented = m_Field.IsWellOriented(from, to, &t);
        };
        *m_Marks.Find(start.In) = Marks::Taken;
        const GPointDouble ends[2] = {PointOf({start.In, start.Ends[0]}), PointOf({start.In, start.Ends[1]})};
        orient(*start.In, ends[0], ends[1]);

        // Onwards from the first end; then, if that doesn't lead back there, from the other way round.
        std::vector<GPointDouble>& points = m_Points;
        points.assign(1, ends[0]);
        std::vector<GPointDouble> before;
        bool isRing = false;
        for (const int end : {1, 0}) {
            std::vector<GPointDouble>& way = end == 1 ? points : before;
            Step at{start.In, start.Ends[end]};
            way.push_back(ends[end]);
            while (!isRing && Advance(at)) {
                FindPointOf(at, way.emplace_back());
                const GPointDouble *const to = &way.back(), *const from = to - 1;
                if (!isWellOriented) orient(*at.In, end == 1 ? *from : *to, end == 1 ? *to : *from);
                isRing = end == 1 && at.End.Meets(start.Ends[0]);
            }
            if (isRing) break;
            m_EndTriangles.push_back(const_cast<Triangle*>(at.In));
        }
        if (!before.empty()) points.insert(points.begin(), before.rbegin(), std::prev(before.rend()));
        if (!isWellOriented.value_or(true)) std::ranges::reverse(points);
        return std::make_unique<GMultiLine>(points, m_Accuracy);
    }

    const InterfaceForGradLines& m_Field;
    const double* m_Values;
    double m_IsoValue, m_Accuracy, m_Period;
    const ClosedPieces& m_Solids;
    double m_Tolerance = SnappingTolerance(m_Accuracy, m_Period);
    std::optional<std::pair<GPointDouble, GVector3>> m_Plane = m_Field.PlaneOf(m_IsoValue);
    Marks m_Marks;
    std::vector<GPointDouble> m_Points;  // of the line that is being traced
    std::vector<Triangle*> m_EndTriangles;
};

}  // namespace

double SnappingTolerance(double accuracy, double period) {
    if (period != 0.0) return Math::Utility::s_AbsoluteAccuracySquare;
    return accuracy == 0.0 ? s_AbsoluteAccuracy : std::min(accuracy, s_AbsoluteAccuracy);
}

std::vector<std::unique_ptr<GMultiLine>> TraceIsoValue(const InterfaceForGradLines& field, const double* values,
                                                       double isoValue, std::vector<std::uint32_t> triangles,
                                                       const IsoLines& wanted, const ClosedPieces& solids) {
    Tracer tracer(field, values, isoValue, wanted.Accuracy, wanted.Period, std::move(triangles), solids);
    std::vector<std::unique_ptr<GMultiLine>> lines = tracer.TraceAll();
    std::erase_if(lines, [&](const auto& line) {
        return std::int64_t(line->GetPointCount()) < std::max(2, line->IsClosed() ? wanted.MinClosed : wanted.MinOpen);
    });

    if (wanted.Mode >= ChainingMode::OpenedLine && wanted.Mode <= ChainingMode::SeparateMultiline) {
        const short chainMode = wanted.Mode == ChainingMode::OpenedLine ? GMultiLine::ChainMode::Plain
                                : wanted.Mode == ChainingMode::Longest  ? GMultiLine::ChainMode::KeepLongest
                                                                        : GMultiLine::ChainMode::CutAtDetours;
        GMultiLine::ChainByClosestEnds(lines, chainMode, wanted.Offset, field.GetDirection(),
                                       &tracer.GetEndTriangles());
    }
    return lines;
}

int GradientLinesAtValue(const InterfaceForGradLines& field, const double* values, double isoValue, int minClosed,
                         int minOpen, ChainingMode mode, double offset, std::vector<const Triangle*>& triangles,
                         std::vector<GMultiLine*>& output, double accuracy, double period, const ClosedPieces& solids) {
    std::vector<std::uint32_t> indices(triangles.size());
    std::ranges::transform(triangles, indices.begin(), &Triangle::TableIndex);
    triangles = {};
    auto lines = TraceIsoValue(field, values, isoValue, std::move(indices),
                               {.MinClosed = minClosed,
                                .MinOpen = minOpen,
                                .Mode = mode,
                                .Offset = offset,
                                .Accuracy = accuracy,
                                .Period = period},
                               solids);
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
