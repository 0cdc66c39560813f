// Each segment asks a hierarchy of boxes for the later segments near it, and those pairs are tested line against line.
// The test works relative to the first segment's start: a tolerance of 0 must still hold in map coordinates.
#include "kyl/algo/toolbox/multiline/AutoIntersections.h"

#include <algorithm>
#include <cassert>
#include <optional>

#include "kyl/algo/toolbox/multiline/Curvilinear.h"
#include "kyl/data/line/GMultiLine.h"
#include "kyl/foundation/TBBHelper.h"
#include "kyl/math/geometry/Intersection.h"
#include "kyl/partition/segment/PolylineTree.h"

namespace kyl::Algo::MultilineToolbox {

using Partition::Segment::PolylineTree;
using Policy = RepairAutoIntersectionPolicy;

namespace {

constexpr unsigned FewestVertices = 4;
constexpr double Rounding = 1e-12;         // of a segment's length: what is closer can't be told apart
constexpr double DefaultLoopShare = 0.25;  // of the length: a longer loop is taken to be part of the shape

// ---- Finding

struct Crossing {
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
    CrossingSearch(const Multiline& line, double tolerance)
        : m_Line(line), m_Epsilon(Rounding * ComputeMeanDistance(line)), m_Tolerance(std::max(m_Epsilon, tolerance)) {
        Details::ComputeCurvilinearCoordinatesAtVertices(line, m_Coordinates);
    }

    const std::vector<double>& GetCoordinates() const { return m_Coordinates; }

    Crossings FindAll() const {
        if (Details::GetNumberOfDistinctVertices(m_Line) < FewestVertices) return {};
        const PolylineTree tree(m_Line.Convert().GetPoints());
        const unsigned segmentCount = m_Line.GetPointCount() - 1;
        if (tree.GetSegmentCount() != segmentCount) return {};  // it left out points that aren't valid

        const auto search = [&](const auto& segments, Crossings found) {
            for (const unsigned i : segments) CollectLater(tree, i, found);
            return found;
        };
        const auto join = [](Crossings left, const Crossings& right) {
            left.insert(left.end(), right.begin(), right.end());
            return left;
        };
        return Multithread::TBBHelper::ParallelReduce(Multithread::Indices(0, segmentCount), Crossings(), search, join);
    }

private:
    // The crossings of segment i with those after it that aren't its neighbours.
    void CollectLater(const PolylineTree& tree, unsigned i, Crossings& found) const {
        const std::vector<GPointDouble>& points = tree.GetPoints();
        const auto boxOf = [&](unsigned k) { return PolylineTree::Box::Around(points[k], points[k + 1]); };
        const auto isNear = [own = boxOf(i), reach = 2.0 * m_Tolerance](const PolylineTree::Box& box) {
            return own.SquareDistanceTo(box) <= reach * reach;
        };
        const unsigned end = tree.GetSegmentCount() - (m_Line.IsClosed() && i == 0 ? 1 : 0);
        tree.FindFirst(isNear, [&](unsigned j) {
            if (j < i + 2 || j >= end || !isNear(boxOf(j))) return false;
            if (const std::optional<Crossing> crossing = Test(i, j)) found.push_back(*crossing);
            return false;  // all are wanted, not the first
        });
    }

    std::optional<Crossing> Test(unsigned i, unsigned j) const {
        const GPointDouble& origin = m_Line[i];
        const GVector3 a = m_Line[i + 1] - origin, startB = m_Line[j] - origin, b = m_Line[j + 1] - m_Line[j];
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
        return Crossing{first, second, origin + (onA + onB) / 2.0};
    }

    const Multiline& m_Line;
    double m_Epsilon, m_Tolerance;
    std::vector<double> m_Coordinates;
};

// ---- Repairing

struct Loop {
    Crossing Ends;
    double Length;
    bool IsComplement;  // all but what lies between the ends
};

std::optional<Loop> ChooseLoop(const CrossingSearch& search, double maxLength, Policy policy) {
    std::optional<Loop> chosen;
    const auto offer = [&](const Loop& loop) {
        if (!(loop.Length > 0.0 && loop.Length <= maxLength)) return;
        if (!chosen || (policy == Policy::SmallestLoopFirst && loop.Length < chosen->Length) ||
            (policy == Policy::LargestLoopFirst && loop.Length > chosen->Length)) {
            chosen = loop;
        }
    };
    for (const Crossing& crossing : search.FindAll()) {
        const double between = crossing.Second - crossing.First;
        offer({crossing, between, false});
        offer({crossing, search.GetCoordinates().back() - between, true});
    }
    return chosen;
}

Multiline WithoutLoop(const Multiline& line, const std::vector<double>& coordinates, const Loop& loop,
                      double tolerance) {
    const double s = loop.Ends.First, t = loop.Ends.Second;
    const auto isClearOf = [&](unsigned v, double place) { return std::abs(coordinates[v] - place) >= tolerance; };

    Multiline result;
    bool hasEntered = false, isBridged = false;
    const auto bridgeAt = [&](double place) {
        result.InsertBack(Details::GetCurvilinearPoint(line, place, coordinates), 0.0);
        isBridged = true;
    };
    for (unsigned v = 0; v < line.GetPointCount(); ++v) {
        const double c = coordinates[v];
        const bool goes = loop.IsComplement ? c <= s || c >= t : c >= s && c <= t;
        if (goes) {
            if (!hasEntered && v > 0 && isClearOf(v - 1, s)) bridgeAt(s);
            hasEntered = true;
        } else {
            if (hasEntered && !isBridged && isClearOf(v - 1, t) && isClearOf(v, t)) bridgeAt(t);
            isBridged = hasEntered;
            result.InsertBack(line[v], 0.0);
        }
    }
    return result;
}

// False when there is no loop to cut.
bool StartBeforeFirstLoop(Multiline& ring, double maxLength, double tolerance, Policy policy) {
    const CrossingSearch search(ring, tolerance);
    const std::optional<Loop> loop = ChooseLoop(search, maxLength, policy);
    if (!loop) return false;
    const std::vector<double>& coordinates = search.GetCoordinates();
    ring.Convert().ChangeStart(
        unsigned(std::ranges::upper_bound(coordinates, loop->Ends.First) - coordinates.begin() - 1));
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

    // A cut takes more points than it adds, so this ends.
    for (std::uint32_t cuts = 0;; ++cuts) {
        const CrossingSearch search(output, tolerance);
        const std::optional<Loop> loop = ChooseLoop(search, longest, policy);
        if (!loop) return cuts;
        Multiline shorter = WithoutLoop(output, search.GetCoordinates(), *loop, std::max(0.0, tolerance));
        if (isClosed) shorter.Close();
        if (shorter.GetPointCount() < 2) return cuts;  // the loop was all there is
        assert(shorter.GetPointCount() < output.GetPointCount());
        output = shorter;
    }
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
