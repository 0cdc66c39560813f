// Greedy elimination in the manner of Visvalingam and Whyatt, by distance instead of area. The vertices are a doubly
// linked list, and wait in a priority queue; a removal changes the costs of its two neighbours only. Of equal costs the
// one that has waited longest goes first, which thins a straight stretch evenly.
#include "kyl/algo/deformation/reduction/ReduceMultiline.h"

#include <algorithm>
#include <array>
#include <limits>
#include <optional>

#include "kyl/data/feature/FeatureQueries_internal.h"
#include "kyl/data/feature/fitted/FLine.h"
#include "kyl/data/line/GMultiLine.h"
#include "kyl/data/line/Multiline.h"
#include "kyl/foundation/Algorithm.h"
#include "kyl/math/geometry/Distance.h"
#include "kyl/math/geometry/Intersection.h"
#include "kyl/platform/LargePages.h"
#include "kyl/platform/Progress.h"
#include "kyl/platform/table/BandedPriorityQueue.h"

namespace kyl::Algo::Deformation {

using General::ThermProgress;
using Math::Utility::s_AbsoluteAccuracySquare;
using Input = ReduceMultiline::Input;
using ExitCode = ReduceMultiline::ExitCode;
using Points = std::vector<GPointDouble>;  // of a closed polyline without the repeated one

namespace {

constexpr double RefuseNothing = -1.0;
constexpr float ValueOfVertices = -1.0f;

// ---- Removing vertices

class Elimination {
public:
    Elimination(const Points& points, bool isClosed)
        : m_Points(points), m_Entries(MakeLarge<Entry>(points.size())), m_IsClosed(isClosed) {
        const auto count = std::uint32_t(points.size());
        for (std::uint32_t i = 0; i < count; ++i) {
            m_Entries[i].Previous = (i == 0 ? count : i) - 1;
            m_Entries[i].Next = (i + 1) % count;
            if (IsEnd(i)) continue;
            Measure(i);
            m_Queue.Insert(&m_Entries[i]);
        }
    }

    // The indices of the vertices that remain, at least "fewest" of them.
    std::vector<std::uint32_t> Run(std::size_t fewest, double deviation, Thermometer* gauge) {
        const double limit = std::min(deviation * deviation, std::numeric_limits<double>::max());
        ThermProgress progress(gauge, double(m_Points.size() - fewest));
        for (std::size_t count = m_Points.size(); count > fewest; --count) {
            Entry& cheapest = *m_Queue.Pop();
            if (const Entry* const later = m_Queue.Upcoming(FetchAhead)) {  // equal costs lie all over the memory
                __builtin_prefetch(later);
                __builtin_prefetch(&m_Points[std::size_t(later - m_Entries.data())]);
            }
            if (cheapest.Cost > limit) break;
            Remove(cheapest);
            progress.Progress(1, General::ProgressMode::Increment);
        }
        std::vector<std::uint32_t> kept;
        for (std::uint32_t i = 0; i < m_Entries.size(); ++i)
            if (!m_Entries[i].IsRemoved) kept.push_back(i);
        return kept;
    }

private:
    struct Entry {
        double Cost = 0.0;      // the squared distance from the segment between the neighbours
        double TieBreak = 0.0;  // when that was measured
        std::uint32_t Previous = 0, Next = 0;
        std::uint32_t Index = 0;  // these two are the queue's
        std::uint16_t Band = 0;
        bool IsRemoved = false;
    };

    static constexpr std::size_t FetchAhead = 16;  // turns

    bool IsEnd(std::uint32_t i) const { return !m_IsClosed && (i == 0 || i + 1 == m_Points.size()); }

    void Measure(std::uint32_t i) {
        Entry& entry = m_Entries[i];
        const double cost =
            Math::Distance::SquareDistPtLine3D(m_Points[i], m_Points[entry.Previous], m_Points[entry.Next]);
        entry.Cost = std::isnan(cost) ? std::numeric_limits<double>::infinity() : cost;
        entry.TieBreak = ++m_Clock;
    }

    void Remove(Entry& entry) {
        entry.IsRemoved = true;
        m_Entries[entry.Previous].Next = entry.Next;
        m_Entries[entry.Next].Previous = entry.Previous;
        for (const std::uint32_t neighbour : {entry.Previous, entry.Next}) {
            if (IsEnd(neighbour)) continue;
            Measure(neighbour);
            m_Queue.Update(&m_Entries[neighbour]);
        }
    }

    const Points& m_Points;
    std::vector<Entry> m_Entries;  // one for each point; the ends of an open polyline aren't in the queue
    Collection::BandedPriorityQueue<Entry> m_Queue;
    bool m_IsClosed;
    double m_Clock = 0.0;
};

// ---- Moving those that remain

struct Segment {
    GPointDouble Start, End;
};

// The best segment for the points from one index round to another, in their direction. Their chord if there is none.
Segment FitSegment(const Points& points, std::size_t first, std::size_t last) {
    const Segment chord{points[first], points[last]};
    Points span{chord.Start};
    for (std::size_t i = first; i != last;) {
        i = (i + 1) % points.size();
        if ((points[i] - span.back()).SquareLength() > s_AbsoluteAccuracySquare) span.push_back(points[i]);
    }
    if (span.size() <= 2) return chord;

    Collection::TableSimpleOf<GPointDouble> table;
    for (GPointDouble& p : span) table.Add(&p);
    Data::Feature::FLine line;
    if (line.Init(table, Data::Feature::Free, Data::Feature::Free, Data::Feature::Free) != 0) return chord;
    const bool runsAlong = Dot(line.Normal, chord.End - chord.Start) > 0.0;
    return runsAlong ? Segment{line.GetStart(), line.GetEnd()} : Segment{line.GetEnd(), line.GetStart()};
}

// Where their lines come closest; for parallel segments that touch, midway between the nearest two ends.
std::optional<GPointDouble> FindCorner(const Segment& a, const Segment& b) {
    GPointDouble corner;
    if (Math::Intersection::IntLine3D(corner, a.Start, a.End, b.Start, b.End, 0.0)) return corner;
    if (!(Math::Distance::SquareDistLine3D(a.Start, a.End, b.Start, b.End) < s_AbsoluteAccuracySquare))
        return std::nullopt;

    const Segment pairs[] = {a, {a.Start, b.Start}, {a.Start, b.End}, {a.End, b.Start}, {a.End, b.End}, b};
    const Segment& nearest =
        *std::ranges::min_element(pairs, {}, [](const Segment& s) { return (s.End - s.Start).Length(); });
    return nearest.Start + (nearest.End - nearest.Start) / 2.0;
}

void MoveToCorner(GPointDouble& vertex, const Segment& a, const Segment& b, double reach) {
    const std::optional<GPointDouble> corner = FindCorner(a, b);
    if (corner && (*corner - vertex).Length() < reach) vertex = *corner;
}

void OptimizePositions(const Points& points, const std::vector<std::uint32_t>& kept, bool isClosed, double deviation,
                       Points& vertices, Thermometer* gauge) {
    std::vector<Segment> segments(isClosed ? kept.size() : kept.size() - 1);
    ThermProgress progress(gauge, double(segments.size()));
    for (std::size_t k = 0; k < segments.size(); ++k) {
        segments[k] = FitSegment(points, kept[k], kept[(k + 1) % kept.size()]);
        progress.Progress(1, General::ProgressMode::Increment);
    }

    if (isClosed) {
        // Lines that are nearly parallel meet anywhere: a move past the middle of a segment would fold the polyline.
        const double shorter = std::min((vertices[1] - vertices[0]).Length(), (vertices.back() - vertices[0]).Length());
        MoveToCorner(vertices[0], segments.front(), segments.back(), shorter / 2.0);
    } else {
        vertices.front() = segments.front().Start;
        vertices.back() = segments.back().End;
    }
    for (std::size_t k = 1; k < segments.size(); ++k)
        MoveToCorner(vertices[k], segments[k - 1], segments[k], deviation);
}

// ---- The whole

GMultiLine MakeLine(const Points& vertices, bool isClosed) {
    GMultiLine line;
    const auto append = [&](const GPointDouble& p) {
        Data::Primitive::LineVertex vertex(p);
        vertex.Colour.SetValueFloat(ValueOfVertices);
        line.InsertLast(vertex, RefuseNothing);
    };
    std::ranges::for_each(vertices, append);
    if (isClosed) append(vertices.front());
    return line;
}

ExitCode Run(const Input& iParam, Multiline& line) {
    DebugTool::Dump().Multiline("ReduceMultiline_Multiline", line);
    const bool isClosed = line.IsClosed();
    const unsigned repeated = isClosed ? 1 : 0;
    if (line.GetPointCount() < 3 + repeated) return ExitCode::NotEnoughPoints;
    if (!(iParam.Deviation > 0.0)) return ExitCode::InvalidDeviation;
    if (iParam.NbPoint > line.GetPointCount()) return ExitCode::InvalidNbPoint;

    Points points = line.Convert().GetPoints();
    if (isClosed) points.pop_back();
    ProgressStages progress(iParam.Thermo, {2.0, iParam.OptimizePointPosition ? 1.0 : 0.0});
    const unsigned fewest = std::max(iParam.NbPoint, isClosed ? 4u : 2u) - repeated;
    const std::vector<std::uint32_t> kept =
        Elimination(points, isClosed).Run(fewest, iParam.Deviation, progress.Next());

    Points vertices;
    for (const std::uint32_t i : kept) vertices.push_back(points[i]);
    if (iParam.OptimizePointPosition)
        OptimizePositions(points, kept, isClosed, iParam.Deviation, vertices, progress.Next());
    line.Convert() = MakeLine(vertices, isClosed);
    return ExitCode::Success;
}

}  // namespace

ExitCode ReduceMultiline::Compute(const Input& iParam, InOut& ioParam) {
    KYL_TRACE(ioParam.Multiline, iParam.Deviation, iParam.NbPoint, iParam.OptimizePointPosition, iParam.Thermo);
    return RunAlgorithm(ExitCode::UnexpectedError, Run, iParam, ioParam.Multiline);
}

}  // namespace kyl::Algo::Deformation
