// Each segment asks a hierarchy of boxes for the later segments near it, and those pairs are tested line against line.
// The test works relative to the first segment's start: a tolerance of 0 must still hold in map coordinates.
//
// A repair searches once. Loops that don't touch each other are cut in one go. After that, only the few segments that
// the cuts have made are tested against the others.
#include "kyl/algo/toolbox/multiline/AutoIntersections.h"

#include <algorithm>
#include <cassert>
#include <functional>
#include <limits>
#include <optional>
#include <set>

#include "kyl/data/line/Curvilinear.h"
#include "kyl/data/line/GMultiLine.h"
#include "kyl/foundation/TBBHelper.h"
#include "kyl/math/geometry/Intersection.h"
#include "kyl/partition/segment/PolylineTree.h"

namespace kyl::Algo::MultilineToolbox {

using Partition::Segment::PolylineTree;
using Policy = RepairAutoIntersectionPolicy;

namespace {

constexpr unsigned FewestVertices = 4;     // shorter polylines can't cross themselves
constexpr double Rounding = 1e-12;         // of a segment's length: what is closer can't be told apart
constexpr double DefaultLoopShare = 0.25;  // of the length: a longer loop is taken to be part of the shape

// ---- Finding

struct Crossing {
    unsigned FirstSegment, SecondSegment;
    double First, Second;  // curvilinear coordinates, the lower one first
    GPointDouble Point;
};
using Crossings = std::vector<Crossing>;

// Where the foot of p lies on the segment from the origin, from 0 to 1. The slack keeps a crossing through a vertex
// from being rounded off both segments there.
std::optional<double> ParameterOn(const GVector3& segment, const GVector3& p) {
    const double parameter = Dot(p, segment) / segment.SquareLength();
    if (!(parameter >= -Rounding && parameter <= 1.0 + Rounding)) return std::nullopt;
    return std::clamp(parameter, 0.0, 1.0);
}

class CrossingSearch {
public:
    // A closed polyline repeats its first point.
    CrossingSearch(std::vector<GPointDouble> points, bool isClosed, double tolerance)
        : m_Points(std::move(points)), m_IsClosed(isClosed), m_GivenTolerance(tolerance) {
        Measure();
    }
    CrossingSearch(const Multiline& line, double tolerance)
        : CrossingSearch(line.Convert().GetPoints(), line.IsClosed(), tolerance) {}

    const std::vector<GPointDouble>& GetPoints() const { return m_Points; }
    const std::vector<double>& GetCoordinates() const { return m_Coordinates; }
    double GetLength() const { return m_Coordinates.empty() ? 0.0 : m_Coordinates.back(); }

    Crossings FindAll() const {
        if (!HasEnoughVertices()) return {};
        const PolylineTree tree(m_Points);
        if (tree.GetSegmentCount() != SegmentCount()) return {};  // it left out points that aren't valid

        const auto search = [&](const auto& segments, Crossings found) {
            for (const unsigned i : segments) CollectNear(tree, i, found, [i](unsigned j) { return j > i; });
            return found;
        };
        const auto join = [](Crossings left, const Crossings& right) {
            left.insert(left.end(), right.begin(), right.end());
            return left;
        };
        return Multithread::TBBHelper::ParallelReduce(Multithread::Indices(0, SegmentCount()), Crossings(), search,
                                                      join);
    }

    // Takes other points, and gives the crossings of the polyline as it is then. For each old point, "heirs" tells
    // which new one is the same, or None. Only segments that weren't there are searched.
    static constexpr unsigned None = ~0u;
    Crossings Replace(std::vector<GPointDouble> points, bool isClosed, const std::vector<unsigned>& heirs,
                      const Crossings& known) {
        const std::vector<double> before = std::move(m_Coordinates);
        m_Points = std::move(points);
        m_IsClosed = isClosed;
        Measure();
        if (!HasEnoughVertices()) return {};

        const auto heirOf = [&](unsigned i) {
            return heirs[i] != None && heirs[i + 1] == heirs[i] + 1 ? heirs[i] : None;
        };
        std::vector<bool> isKnown(SegmentCount());
        for (unsigned i = 0; i + 1 < heirs.size(); ++i)
            if (const unsigned heir = heirOf(i); heir != None) isKnown[heir] = true;
        Crossings crossings;
        for (const Crossing& c : known) {
            const unsigned i = heirOf(c.FirstSegment), j = heirOf(c.SecondSegment);
            if (i == None || j == None || AreNeighbors(i, j)) continue;
            crossings.push_back({i, j, c.First - before[c.FirstSegment] + m_Coordinates[i],
                                 c.Second - before[c.SecondSegment] + m_Coordinates[j], c.Point});
        }
        const std::size_t knownCount = crossings.size();
        const PolylineTree tree(m_Points);
        for (unsigned i = 0; i < SegmentCount(); ++i) {
            if (isKnown[i]) continue;
            CollectNear(tree, i, crossings, [&](unsigned j) { return j > i || isKnown[j]; });
        }
        if (crossings.size() > knownCount)
            std::ranges::sort(crossings, {},
                              [](const Crossing& c) { return std::pair(c.FirstSegment, c.SecondSegment); });
        return crossings;
    }

private:
    void Measure() {
        m_Coordinates.assign(m_Points.size(), 0.0);
        for (std::size_t i = 1; i < m_Points.size(); ++i)
            m_Coordinates[i] = m_Coordinates[i - 1] + (m_Points[i] - m_Points[i - 1]).Length();
        m_Epsilon = SegmentCount() > 0 ? Rounding * GetLength() / SegmentCount() : 0.0;
        m_Tolerance = std::max(m_Epsilon, m_GivenTolerance);
    }
    unsigned SegmentCount() const { return m_Points.empty() ? 0 : unsigned(m_Points.size()) - 1; }
    bool HasEnoughVertices() const { return m_Points.size() >= FewestVertices + (m_IsClosed ? 1 : 0); }
    // Of two segments, the first one first; a segment is its own neighbour.
    bool AreNeighbors(unsigned i, unsigned j) const {
        return j < i + 2 || (m_IsClosed && i == 0 && j + 1 == SegmentCount());
    }
    PolylineTree::Box BoxOf(unsigned i) const { return PolylineTree::Box::Around(m_Points[i], m_Points[i + 1]); }
    bool IsNear(const PolylineTree::Box& a, const PolylineTree::Box& b) const {
        const double reach = 2.0 * m_Tolerance;
        return a.SquareDistanceTo(b) <= reach * reach;
    }

    // The crossings of segment i with those that are wanted and aren't its neighbours.
    template <class IsWanted>
    void CollectNear(const PolylineTree& tree, unsigned i, Crossings& found, const IsWanted& isWanted) const {
        const auto isNear = [&, own = BoxOf(i)](const PolylineTree::Box& box) { return IsNear(own, box); };
        tree.FindFirst(isNear, [&](unsigned j) {
            const auto [first, second] = std::minmax(i, j);
            if (!isWanted(j) || AreNeighbors(first, second) || !isNear(BoxOf(j))) return false;
            if (const std::optional<Crossing> crossing = Test(first, second)) found.push_back(*crossing);
            return false;  // all are wanted, not the first
        });
    }

    std::optional<Crossing> Test(unsigned i, unsigned j) const {
        const GPointDouble& origin = m_Points[i];
        const GVector3 a = m_Points[i + 1] - origin, startB = m_Points[j] - origin, b = m_Points[j + 1] - m_Points[j];
        GPointDouble middle;
        if (!Math::Intersection::IntLine3D(middle, {}, GPointDouble(a), GPointDouble(startB), GPointDouble(startB + b),
                                           m_Epsilon)) {
            return std::nullopt;
        }
        const std::optional<double> u = ParameterOn(a, GVector3(middle)), v = ParameterOn(b, GVector3(middle) - startB);
        if (!u || !v) return std::nullopt;

        const GVector3 onA = *u * a, onB = startB + *v * b;
        const double first = m_Coordinates[i] + *u * a.Length(), second = m_Coordinates[j] + *v * b.Length();
        if (second - first < m_Epsilon || (onB - onA).Length() > m_Tolerance) return std::nullopt;
        return Crossing{i, j, first, second, origin + (onA + onB) / 2.0};
    }

    std::vector<GPointDouble> m_Points;
    bool m_IsClosed;
    double m_GivenTolerance, m_Epsilon = 0.0, m_Tolerance = 0.0;
    std::vector<double> m_Coordinates;
};

// ---- Repairing

struct Loop {
    Crossing Ends;
    double Length;
    bool IsComplement;  // all but what lies between the ends
};

// Both loops of each crossing that aren't too long, in the order in which the policy takes them. Also how much must be
// cut from the polyline before another one can be short enough.
struct Offers {
    std::vector<Loop> Loops;
    double Excess = std::numeric_limits<double>::infinity();
};

Offers OfferLoops(const Crossings& crossings, double lineLength, double maxLength, Policy policy) {
    Offers offers;
    const auto offer = [&](const Loop& loop) {
        if (loop.Length > maxLength)
            offers.Excess = std::min(offers.Excess, loop.Length - maxLength);
        else if (loop.Length > 0.0)
            offers.Loops.push_back(loop);
    };
    for (const Crossing& crossing : crossings) {
        const double between = crossing.Second - crossing.First;
        offer({crossing, between, false});
        offer({crossing, lineLength - between, true});
    }
    if (policy == Policy::SmallestLoopFirst) std::ranges::stable_sort(offers.Loops, std::less(), &Loop::Length);
    if (policy == Policy::LargestLoopFirst) std::ranges::stable_sort(offers.Loops, std::greater(), &Loop::Length);
    return offers;
}

// The loops that would be cut next, one after the other, as far as no cut changes anything for those after it. They
// come in the order of the polyline.
std::vector<Loop> ChooseLoops(const Offers& offers, double tolerance, Policy policy) {
    if (offers.Loops.empty()) return {};
    // The rest of the polyline shrinks with each cut.
    if (std::ranges::any_of(offers.Loops, &Loop::IsComplement)) return {offers.Loops.front()};

    const auto isBefore = [](const Loop& a, const Loop& b) { return a.Ends.Second < b.Ends.First; };
    std::set<Loop, decltype(isBefore)> chosen;
    double cut = 0.0, shortestAround = std::numeric_limits<double>::infinity();
    bool isComplete = false;
    for (const Loop& loop : offers.Loops) {
        const Crossing& ends = loop.Ends;
        const auto [first, last] = chosen.equal_range(loop);  // those that it overlaps
        if (first != last) {
            const double start = first->Ends.First - tolerance;
            const double end = std::prev(last)->Ends.Second + tolerance;
            if (ends.First >= start || ends.Second <= end) continue;  // it will be gone
            shortestAround = loop.Length - cut;                       // at least
            break;
        }
        const bool touchesNext = last != chosen.end() && last->Ends.FirstSegment < ends.SecondSegment + 2,
                   touchesPrevious =
                       first != chosen.begin() && ends.FirstSegment < std::prev(first)->Ends.SecondSegment + 2;
        isComplete |= touchesNext || touchesPrevious || !(cut < offers.Excess);
        if (isComplete) continue;
        chosen.insert(loop);
        cut += loop.Length;
    }
    // A loop around others may have become the smallest one.
    if (policy == Policy::SmallestLoopFirst) {
        const double longest = std::max(shortestAround, offers.Loops.front().Length);
        std::erase_if(chosen, [&](const Loop& loop) { return loop.Length > longest; });
    }
    return {chosen.begin(), chosen.end()};
}

// A polyline and its crossings, which are kept from cut to cut.
class Tangle {
public:
    Tangle(const Multiline& line, double tolerance)
        : m_Search(line, tolerance),
          m_Crossings(m_Search.FindAll()),
          m_IsRing(line.IsClosed()),
          m_Clearance(std::max(0.0, tolerance)) {}

    std::vector<Loop> Choose(double maxLength, Policy policy) const {
        const double length = m_Search.GetLength();
        return ChooseLoops(OfferLoops(m_Crossings, length, maxLength, policy), m_Clearance + Rounding * length, policy);
    }
    Multiline GetLine() const { return Multiline(m_Search.GetPoints()); }

    // False when the loops are all there is.
    bool Cut(const std::vector<Loop>& loops) {
        const std::vector<GPointDouble>& old = m_Search.GetPoints();
        const std::vector<double>& coordinates = m_Search.GetCoordinates();
        const auto isClearOf = [&](std::size_t v, double place) {
            return std::abs(coordinates[v] - place) >= m_Clearance;
        };

        std::vector<GPointDouble> points;
        std::vector<unsigned> heirs(old.size(), CrossingSearch::None);
        const auto append = [&](const GPointDouble& p) {
            const bool isNew = points.empty() || !p.IsEqual(points.back());
            if (isNew) points.push_back(p);
            return isNew;
        };
        auto loop = loops.begin();
        bool hasEntered = false, isBridged = false;  // of this loop
        for (std::size_t v = 0; v < old.size(); ++v) {
            const double c = coordinates[v], s = loop->Ends.First, t = loop->Ends.Second;
            const bool goes = loop->IsComplement ? c <= s || c >= t : c >= s && c <= t;
            if (goes) {
                if (!hasEntered && v > 0 && isClearOf(v - 1, s)) {
                    append(PointAt(s));
                    isBridged = true;
                }
                hasEntered = true;
            } else {
                if (hasEntered && !isBridged && isClearOf(v - 1, t) && isClearOf(v, t)) append(PointAt(t));
                isBridged = hasEntered;
                if (append(old[v])) heirs[v] = unsigned(points.size()) - 1;
                if (hasEntered && loop + 1 != loops.end()) {
                    ++loop;
                    hasEntered = isBridged = false;
                }
            }
        }
        if (points.size() < 2) return false;
        const bool isClosed = Close(points, heirs);
        assert(points.size() < old.size());
        m_Crossings = m_Search.Replace(std::move(points), isClosed, heirs, m_Crossings);
        return true;
    }

private:
    GPointDouble PointAt(double place) const {
        const std::vector<GPointDouble>& points = m_Search.GetPoints();
        const std::vector<double>& coordinates = m_Search.GetCoordinates();
        const auto after = std::upper_bound(coordinates.begin() + 1, coordinates.end() - 1, place);
        const auto i = std::size_t(after - coordinates.begin()) - 1;
        const double along = place - coordinates[i], rest = coordinates[i + 1] - place;
        if (along < Math::Utility::s_AbsoluteAccuracy) return points[i];
        if (rest < Math::Utility::s_AbsoluteAccuracy) return points[i + 1];
        return points[i] + along / (along + rest) * (points[i + 1] - points[i]);
    }

    // As a Multiline does: ends that match become one, and a ring gets its first point again.
    bool Close(std::vector<GPointDouble>& points, std::vector<unsigned>& heirs) const {
        if (points.size() < 3) return false;
        GPointDouble &first = points.front(), &last = points.back();
        if (first.IsEqual(last)) {
            const GPointDouble middle = (first + last) * 0.5;
            for (unsigned& heir : heirs)
                if ((heir == 0 && (middle - first).SquareLength() > 0.0) ||
                    (heir + 1 == points.size() && (middle - last).SquareLength() > 0.0))
                    heir = CrossingSearch::None;
            first = last = middle;
            return true;
        }
        if (m_IsRing) points.push_back(GPointDouble(first));
        return m_IsRing;
    }

    CrossingSearch m_Search;
    Crossings m_Crossings;
    bool m_IsRing;
    double m_Clearance;
};

// False when there is no loop to cut.
bool StartBeforeFirstLoop(Multiline& ring, double maxLength, double tolerance, Policy policy) {
    const CrossingSearch search(ring, tolerance);
    const std::vector<Loop> loops = OfferLoops(search.FindAll(), search.GetLength(), maxLength, policy).Loops;
    if (loops.empty()) return false;
    const std::vector<double>& coordinates = search.GetCoordinates();
    ring.Convert().ChangeStart(
        unsigned(std::ranges::upper_bound(coordinates, loops[0].Ends.First) - coordinates.begin() - 1));
    return true;
}

}  // namespace

bool ComputeAutoIntersections(const Multiline& line, std::vector<double>& coordinates, double tolerance) {
    if (Details::GetNumberOfDistinctVertices(line) < FewestVertices) return false;
    for (const Crossing& crossing : CrossingSearch(line, tolerance).FindAll())
        coordinates.insert(coordinates.end(), {crossing.First, crossing.Second});
    return !coordinates.empty();
}

bool ComputeAutoIntersectionsRelative(const Multiline& line, std::vector<double>& coordinates, double tolerance) {
    return ComputeAutoIntersections(line, coordinates, tolerance * ComputeMeanDistance(line));
}

bool ComputeAutoIntersections(const Multiline& line, std::vector<GPointDouble>& points, double tolerance) {
    const Crossings crossings = CrossingSearch(line, tolerance).FindAll();
    if (crossings.empty()) return false;
    points.clear();
    for (const Crossing& crossing : crossings) points.push_back(crossing.Point);
    return true;
}

bool IsAutoIntersecting(const Multiline& line, double tolerance) {
    return !CrossingSearch(line, tolerance).FindAll().empty();
}

std::uint32_t RepairAutoIntersections(const Multiline& input, Multiline& output, double maxLoopLength, double tolerance,
                                      Policy policy) {
    const bool isClosed = input.IsClosed();
    const double longest = maxLoopLength > 0.0 ? maxLoopLength : DefaultLoopShare * input.GetLength();
    output = input.Clone();
    if (isClosed && policy != Policy::InOrder && !StartBeforeFirstLoop(output, maxLoopLength, tolerance, policy))
        return 0;

    Tangle tangle(output, tolerance);
    std::uint32_t cuts = 0;
    for (;;) {  // a cut takes more points than it adds, so this ends
        const std::vector<Loop> loops = tangle.Choose(longest, policy);
        if (loops.empty() || !tangle.Cut(loops)) break;
        cuts += std::uint32_t(loops.size());
    }
    if (cuts > 0) output = tangle.GetLine();
    return cuts;
}

std::uint32_t RepairAutoIntersectionsRelative(const Multiline& input, Multiline& output, double tolerance) {
    return RepairAutoIntersections(input, output, DefaultLoopShare * input.GetLength(),
                                   tolerance * ComputeMeanDistance(input), Policy::LargestLoopFirst);
}

std::uint32_t SuppressSmallLines(const Multiline& input, Multiline& output, double minLength) {
    const unsigned count = Details::GetNumberOfDistinctVertices(input);
    if (count < 2) {
        output = input.Clone();
        return 0;
    }

    Multiline result{input[0]};
    std::uint32_t dropped = 0;
    double sum = 0.0;
    for (unsigned v = 1, kept = 0; v < count; ++v) {
        sum += (input[v] - input[kept]).SquareLength();
        if (sum <= minLength * minLength) {
            ++dropped;
        } else {
            result.InsertBack(input[v], 0.0);
            kept = v;
            sum = 0.0;
        }
    }
    if (input.IsClosed()) result.Close();
    output = result;
    return dropped;
}

}  // namespace kyl::Algo::MultilineToolbox
