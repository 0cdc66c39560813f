// Both polylines are first brought to start near each other and to run the same way. Then each measured vertex is
// projected on the reference.
#include "kyl/algo/inspection/LinePairing_internal.h"

#include <algorithm>
#include <cmath>

#include "kyl/data/line/Curvilinear.h"
#include "kyl/data/line/ProjectPointOnMultiline.h"
#include "kyl/math/AccuracyWithin.h"
#include "kyl/math/geometry/Distance.h"
#include "kyl/math/geometry/Intersection.h"

namespace kyl::Algo::Inspection::LinePairing {

// ---- The reference

Reference::Reference(const Multiline& line, const std::optional<GVector3>& direction)
    : m_Line(line.Clone()), m_Direction(direction) {
    constexpr unsigned MostPointsWithoutSearch = 725;  // up to here, looking at all segments is quicker than a tree
    MultilineToolbox::Details::ComputeCurvilinearCoordinatesAtVertices(m_Line, m_Abscissae);
    // The tree finds the segment nearest in space, which is no answer to a projection along a
    // direction. So it stays empty when there is one, and Project tells by its segment count which
    // way to go.
    if (!direction && m_Line.GetPointCount() > MostPointsWithoutSearch)
        m_Search = Partition::Segment::CapsuleTree(m_Line.Convert().GetPoints());
}

// On a closed line the shorter way round counts. With 10 segments, from 9 to 1 is -8, which
// becomes 2; from 1 to 9 is 8, more than half, and becomes -2. Exactly half counts as forwards.
int Reference::Steps(unsigned from, unsigned to) const {
    const int steps = int(to) - int(from), count = int(SegmentCount());
    if (!IsClosed()) return steps;
    const int forwards = (steps + count) % count;
    return 2 * forwards <= count ? forwards : forwards - count;
}

GVector3 Reference::Along(unsigned k) const {
    // A foot on the last vertex of an open line has a segment number one too high, and gets the
    // last direction.
    k = std::min(k, SegmentCount() - 1);
    return (m_Line[k + 1] - m_Line[k]).Normalized();
}

// At a vertex it is the sum of the two unit directions that meet there, so its length isn't 1.
// SignOf needs only where it points.
GVector3 Reference::TangentAt(const Foot& foot) const {
    const double near = 5.0 * s_AbsoluteAccuracy;  // records are moved off a vertex by less
    const unsigned k = foot.Segment, count = SegmentCount();
    if (foot.Projection.IsEqual(m_Line[k], near) && (k > 0 || IsClosed()))
        return Along((k + count - 1) % count) + Along(k);
    if (k < count && foot.Projection.IsEqual(m_Line[k + 1], near)) return Along(k) + Along(Next(k));
    return Along(k);
}

double Reference::AbscissaOf(const Foot& foot) const {
    // A record may have been moved a little, from the start of its segment back onto the one before.
    const unsigned count = SegmentCount();
    const auto squareFrom = [&](unsigned k) {
        return Math::Distance::SquareDistPtLine3D(foot.Projection, m_Line[k], m_Line[k + 1]);
    };
    unsigned k = std::min(foot.Segment, count - 1);
    // On a closed line the segment before the first is the last one. So a foot moved back over the
    // start gets an abscissa near the full length, and not one below zero.
    if (const unsigned before = (k + count - 1) % count; (k > 0 || IsClosed()) && squareFrom(before) < squareFrom(k))
        k = before;
    return m_Abscissae[k] + Dot(foot.Projection - m_Line[k], Along(k));
}

// Within the accuracy of a vertex it is that vertex.
Foot Reference::FootOn(unsigned segment, const GPointDouble& p) const {
    if (segment >= SegmentCount()) return Vertex(segment);
    const double length = (m_Line[segment + 1] - m_Line[segment]).Length();
    const double way = Dot(p - m_Line[segment], Along(segment));
    // Also catches points before the segment, as the next test does for those behind it. On a
    // segment shorter than twice the accuracy both may hold, and the start wins.
    if (way <= s_AbsoluteAccuracy) return Vertex(segment);
    if (way >= length - s_AbsoluteAccuracy) return Vertex(Next(segment));
    return {m_Line[segment] + way * Along(segment), segment, way / length};
}

// A point without a foot ends the whole pairing, as PairByProjection catches the exception and
// returns nothing.
Foot Reference::Project(const GPointDouble& p) const {
    if (m_Search.GetSegmentCount() > 0) {
        const auto nearest = m_Search.FindNearest(p);
        if (!nearest) throw NoProjection();
        return FootOn(nearest->Segment, p);
    }
    using Projection::ProjectPointOnMultiline;
    const auto [found, code] = ProjectPointOnMultiline::Compute({p, m_Line, m_Direction});
    if (code != ProjectPointOnMultiline::ExitCode::Success) throw NoProjection();
    return FootOn(unsigned(found.SegmentIndex), found.ProjectedPoint);
}

// With a direction the deviation has a sign, positive where the point lies ahead of its foot.
// Without one it is a plain distance, and ResultOf adds the sign if it is asked for.
double Reference::Deviation(const GPointDouble& point, const GPointDouble& projection) const {
    return m_Direction ? Dot(point - projection, *m_Direction) : (point - projection).Length();
}

Record Reference::Pair(const GPointDouble& point, const Foot& foot, unsigned index, double measuredParam) const {
    return {foot, index, point, measuredParam, false, Deviation(point, foot.Projection)};
}

// The second value is the place on the line from a to b, which must differ: from 0,0,0 to 4,0,0, a
// meeting at 1,0,0 gives 4 / 16 = 0.25. It may lie outside 0 to 1, so the caller has to test it.
std::optional<std::pair<GPointDouble, double>> MeetAlong(const GPointDouble& p, const GVector3& direction,
                                                         const GPointDouble& a, const GPointDouble& b) {
    GPointDouble met;
    if (Math::Intersection::IntLine3D(met, p, p - direction, a, b, s_AbsoluteAccuracy) == 0) return std::nullopt;
    return std::pair(met, Dot(met - a, b - a) / (b - a).SquareLength());
}

// ---- The measured vertices

namespace {

// In small parts, the absolute accuracy would be coarse. So these are compared enlarged.
double EnlargementOf(const Input& iParam) {
    using namespace Math::Utility;
    Data::Primitive::GBBox box = iParam.ReferenceMultiline->GetBoundingBox();
    box += iParam.MeasureMultiline->GetBoundingBox();
    return EnlargementFor(AccuracyWithin(box.GetMaxDimension(), box.GetCenter()));
}

// Positions only, and none twice in a row. Empty when one isn't finite.
Multiline PlainCopyOf(const Multiline& line, double enlargement) {
    std::vector<GPointDouble> points = line.Convert().GetPoints();
    for (GPointDouble& p : points) p = p * enlargement;
    // One sum tests three coordinates: an infinite one or a NaN spoils it, and infinities of
    // opposite sign add up to NaN.
    const auto isFinite = [](const GPointDouble& p) { return std::isfinite(p.x + p.y + p.z); };
    return std::ranges::all_of(points, isFinite) ? Multiline(points) : Multiline();
}

void StartJustBefore(Multiline& closed, const GPointDouble& p) {
    // With the start one vertex earlier, a foot a little before the nearest vertex still gets a
    // low segment number, and not the last one.
    const unsigned nearest = MultilineToolbox::GetNearestVertexIdOnMultiLine(closed, p);
    if (nearest > 0) closed.Convert().ChangeStart(nearest - 1);
}

bool EndsAreSwapped(const Multiline& measured, const Reference& reference) {
    const Foot first = reference.Project(measured[0]);
    const Foot last = reference.Project(measured[measured.GetPointCount() - (measured.IsClosed() ? 2 : 1)]);
    return std::pair(last.Segment, last.Param) < std::pair(first.Segment, first.Param);
}

// Each step between records has one vote, however far it goes: on an open line the segments 0, 5,
// 4, 3 give +1 -1 -1, so backwards. Steps within a segment don't vote, and a tie turns nothing.
bool MostlyRunsBackwards(const Records& records, const Reference& reference) {
    std::ptrdiff_t votes = 0;
    const Record* previous = nullptr;
    for (const Record& record : records) {
        const int steps = previous ? reference.Steps(previous->Segment, record.Segment) : 0;
        votes += (steps > 0) - (steps < 0);
        previous = &record;
    }
    return votes < 0;
}

Records ProjectVertices(const Multiline& measured, const Reference& reference) {
    Records records;
    const unsigned count = measured.GetPointCount();
    for (unsigned i = 0; i < count; ++i) {
        const Foot foot = reference.Project(measured[i]);
        std::pair place(measured[i], 0.0);
        if (reference.Direction() && count > 1) {  // the vertex may lie beside the line through its foot
            // The last vertex has no segment behind it and takes the one before. If the lines
            // don't meet, the vertex itself stays, with parameter 0.
            const unsigned k = std::min(i, count - 2);
            place = MeetAlong(foot.Projection, *reference.Direction(), measured[k], measured[k + 1]).value_or(place);
        }
        const auto& [point, param] = place;
        // A foot is moved onto a vertex by up to the accuracy, which is much of a short segment.
        const bool isOnSegment = (param >= -s_AbsoluteAccuracy && param <= 1.0 + s_AbsoluteAccuracy) ||
                                 point.IsEqual(measured[i], 2.0 * s_AbsoluteAccuracy);
        // A vertex whose point falls off its segment gets no record, so there may be fewer records
        // than vertices, or none.
        if (isOnSegment) records.push_back(reference.Pair(point, foot, i, param));
    }
    return records;
}

}  // namespace

std::optional<Output> PairByProjection(const Input& iParam) try {
    const double enlargement = EnlargementOf(iParam);
    Multiline referenceLine = PlainCopyOf(*iParam.ReferenceMultiline, enlargement),
              measured = PlainCopyOf(*iParam.MeasureMultiline, enlargement);
    if (referenceLine.GetPointCount() < 2 || measured.IsEmpty()) return std::nullopt;
    if (referenceLine.IsClosed())
        StartJustBefore(referenceLine, measured[0]);
    else if (measured.IsClosed())
        StartJustBefore(measured, referenceLine[0]);

    std::optional<GVector3> direction;
    if (iParam.ProjectionDirection.IsValid()) direction = iParam.ProjectionDirection.Normalized();
    // It works on a clone, with abscissae and perhaps a tree made from that. Reversing
    // referenceLine doesn't reach it, so turnOne has to build a new one.
    std::optional<Reference> reference(std::in_place, referenceLine, direction);
    // Turns the line that the result doesn't follow, so the result keeps the direction of its own
    // line.
    const auto turnOne = [&] {
        if (!iParam.ResultOnMeasure) return measured.Reverse();
        referenceLine.Reverse();
        reference.emplace(referenceLine, direction);
    };
    if (EndsAreSwapped(measured, *reference)) turnOne();
    Records records = ProjectVertices(measured, *reference);
    if (MostlyRunsBackwards(records, *reference)) {
        turnOne();
        records = ProjectVertices(measured, *reference);
    }
    if (records.empty()) return std::nullopt;

    AddReferenceVertices(records, *reference, measured.Convert(), iParam.RatioTolerance);
    return ResultOf(std::move(records), *reference, measured.Convert(), iParam, enlargement);
} catch (const NoProjection&) {
    return std::nullopt;
}

}  // namespace kyl::Algo::Inspection::LinePairing
