// From records to the result: those that coincide are spread apart, those too far lose their values, and the rest get
// their signs. Then each becomes a vertex.
#include <algorithm>
#include <cmath>

#include "kyl/algo/inspection/LinePairing_internal.h"
#include "kyl/data/cloud/GCloud.h"
#include "kyl/data/line/MultilineArea.h"
#include "kyl/math/geometry/Distance.h"

namespace kyl::Algo::Inspection::LinePairing {

// ---- What pairing by index needs too

SideOfReference::SideOfReference(const GMultiLine& reference, const GMultiLine& measured) {
    GPointDouble onPlane;
    // Without a plane of the reference, one is fitted through the points of both lines. If that
    // fails too, the normal is zero, and SignOf gives the same sign to all records.
    if (reference.GetNormal(m_Normal, onPlane) == GMultiLine::Flatness::NoPlane) {
        GCloud both;
        for (const GMultiLine* const line : {&reference, &measured})
            for (const GPointDouble& p : line->GetPoints()) both.AddPointInMemory(p);
        if (both.BestPlane(onPlane, m_Normal, nullptr) != 0) m_Normal = {};  // all in line: there are no sides
        m_Normal.OrientAlongHighestAbsValue();
        return;
    }
    Multiline closed(reference.GetPoints());
    closed.Close();
    const auto area = Analysis::MultilineArea::Compute({closed, m_Normal}).Output;
    // The larger area tells which way round the reference runs. The other way round its tangents
    // are opposite, and m_Turning makes up for that, so a side keeps its sign.
    if (area.NegativeArea > area.PositiveArea) m_Turning = -1.0f;
}

// Only the sign of the product counts, so neither vector needs unit length. The way 0,-1,0, the
// tangent 1,0,0 and the normal 0,0,1 give 1, and so m_Turning. A product of zero gives m_Turning
// too.
float SideOfReference::SignOf(const GVector3& way, const GVector3& tangent) const {
    return Dot(Cross(way, tangent), m_Normal) >= 0.0 ? m_Turning : -m_Turning;
}

void AddToClouds(const Input& iParam, const GPointDouble& onReference, Mark mark, const GPointDouble& measured,
                 float value, Output& output) {
    const auto add = [](PointCloud& cloud, const GPointDouble& p, float number) {
        ColorValue word;
        word.SetValueFloat(number);
        cloud.Convert().AddPointInMemory(Math::Algebra::GPointDoubleCol{p, word.Word});
    };
    if (iParam.ComputeReferenceCloud) add(output.ReferenceCloud, onReference, float(int(mark)));
    if (iParam.ComputeMeasureCloud) add(output.MeasureCloud, measured, value);
}

namespace {

// ---- Cleaning

// The records between two measured vertices come in the order of the reference. Where that is rough, the planes through
// its vertices cross before they reach the measured segment, and cut it in another order.
void OrderAlongMeasured(Records& records, const GMultiLine& measured) {
    const auto isBefore = [&](const Record& a, const Record& b) {
        const GPointDouble& start = measured.GetPoint(a.Index);
        return a.Index == b.Index && (a.Point - start).Length() + s_AbsoluteAccuracy < (b.Point - start).Length();
    };
    for (auto next = records.begin(); next != records.end();) {
        // An insertion sort: the next record is fixed before this one moves, and splicing keeps
        // the iterators valid. On one segment, distances of 3, 1, 2 from its start become 1, 3, 2
        // and then 1, 2, 3.
        const auto record = next++;
        auto place = record;
        while (place != records.begin() && isBefore(*record, *std::prev(place))) --place;
        if (place != record) records.splice(place, records, record);
    }
}

// Two or three records in a row with one end in common: the outer ones move that end towards the records beyond.
void SpreadCoinciding(Records& records) {
    using End = GPointDouble Record::*;
    const auto share = [](const Record& a, const Record& b, End end) { return (a.*end).IsEqual(b.*end); };
    const auto moveTowards = [](Record& record, const Record& other, End end) {
        if (!(record.*end).IsEqual(other.*end, 4.0 * s_AbsoluteAccuracy))  // else it would run into that one
            record.*end += 2.0 * s_AbsoluteAccuracy * (other.*end - record.*end).Normalized();
    };
    for (auto first = records.begin(); first != records.end() && std::next(first) != records.end(); ++first) {
        auto last = std::next(first);
        const bool shareFoot = share(*first, *last, &Record::Projection);
        // Sharing just one end means a jump of the value in one place. Left there, the two could
        // become a single vertex in WithoutTinyGaps, and one value would be lost.
        if (shareFoot == share(*first, *last, &Record::Point)) continue;
        const End end = shareFoot ? End(&Record::Projection) : &Record::Point;
        if (std::next(last) != records.end() && share(*last, *std::next(last), end)) ++last;
        // Of three records the middle one stays. So does an outer one at the start or end of the
        // list, which has none beyond it. The values remain those from before the move.
        if (first != records.begin()) moveTowards(*first, *std::prev(first), end);
        if (std::next(last) != records.end()) moveTowards(*last, *std::next(last), end);
        first = last;
    }
}

// Param and Segment still describe the foot as it was projected, even where SpreadCoinciding has
// moved its position.
void IgnoreProjectionsOnEnds(Records& records, const Reference& reference) {
    for (Record& record : records)
        if (record.Param == 0.0 && (record.Segment == 0 || record.Segment == reference.SegmentCount()))
            record.Invalid = true;
}

// Takes the values from records that deviate by more than the limit, and adds one where the deviation passes it.
void CutAtMaxDistance(Records& records, const Reference& reference, double limit) {
    constexpr unsigned InsideBoth = 8 | 64;  // see SquareDistLine3D
    const auto isBeyond = [&](const Record& record) { return std::abs(record.Value) > limit; };
    // Needs at least one record, as std::next can't step into an empty list. Records inserted
    // before b aren't visited, because a goes on to b itself.
    for (auto a = records.begin(), b = std::next(a); b != records.end(); a = b++) {
        if ((a->Invalid && b->Invalid) || (!reference.Direction() && !isBeyond(*a) && !isBeyond(*b))) continue;
        unsigned where = 0;
        GPointDouble closest;
        // If even the shortest distance between the measured piece and the piece of the reference
        // is over the limit, there is no place to cut at.
        if (Math::Distance::SquareDistLine3D(a->Point, b->Point, a->Projection, b->Projection, &where, &closest) >
            limit * limit) {
            a->Invalid = b->Invalid = true;
            continue;
        }
        // Either one end is within the limit and the other beyond, or both are beyond but the
        // pieces come closest in their middle, as where the lines cross. In the second case each
        // end gets a cut of its own.
        const bool comesWithin = (where & InsideBoth) == InsideBoth || isBeyond(*a) != isBeyond(*b);
        const bool areApart = !a->Point.IsEqual(b->Point, 5.0 * s_AbsoluteAccuracy);  // and not just spread
        for (Record* const record : {&*a, &*b}) {
            if (!isBeyond(*record)) continue;
            record->Invalid = true;
            if (!comesWithin || !areApart) continue;
            GPointDouble inner = closest, outer = record->Point;
            // With a limit of 1 and a deviation that grows evenly from 0.5 to 3, the place sought
            // is at 0.5 / 2.5 = 0.2 of the way. The new record takes inner, the side within the
            // limit.
            Bisect(inner, outer, [&](const GPointDouble& p) {
                return std::abs(reference.Deviation(p, reference.Project(p).Projection)) < limit;
            });
            // The loop takes a first, and both cuts go in right before b, so they keep their order
            // along the line.
            records.insert(b, reference.Pair(inner, reference.Project(inner), a->Index, -1.0));
        }
    }
    // A single record forms no pair above and is tested only here.
    for (Record& record : records)
        if (isBeyond(record)) record.Invalid = true;
}

// ---- The polyline

struct ResultVertex {
    GPointDouble Position;
    double Abscissa;  // on the reference
    float Value;
    GVector3 Vector;

    bool HasValue() const { return Value != ColorValue::NoValue; }
};
using Vertices = std::vector<ResultVertex>;

// The value is in the unit of the input, the position still enlarged.
ResultVertex VertexOf(const Record& record, const Reference& reference, const Input& iParam, double enlargement) {
    ResultVertex vertex{iParam.ResultOnMeasure ? record.Point : record.Projection,
                        reference.AbscissaOf(record),
                        ColorValue::NoValue,
                        {}};
    if (record.Invalid) return vertex;
    vertex.Value = float((iParam.Signed ? record.Value : std::abs(record.Value)) / enlargement);
    // The vector leads from the measured point to its foot. Above zero the point lies ahead of the
    // foot, so the way back is against the direction. Taken from the sign, it is there for a
    // deviation of zero too.
    if (const auto& direction = reference.Direction(); direction && iParam.Signed)
        vertex.Vector = record.Value <= 0.0 ? *direction : -*direction;
    else
        vertex.Vector = (record.Projection - record.Point).Normalized();
    return vertex;
}

// Leaves out the vertices without value that would make a gap without length. Of vertices in one place, the one with
// the smallest deviation stays.
Vertices WithoutTinyGaps(const Vertices& all) {
    // SpreadCoinciding can bring two records 4 accuracies apart, 2 for each. Squared that is 16,
    // under 20, so they still count as near.
    const auto areNear = [](const ResultVertex& a, const ResultVertex& b) {
        return (a.Position - b.Position).SquareLength() <= 20.0 * s_AbsoluteAccuracySquare;
    };
    Vertices kept;
    for (const ResultVertex& vertex : all) {
        const std::size_t count = kept.size();
        // A vertex without value between two near ones with value is replaced by the second of
        // them. If it is the very first, it keeps its position and takes over the value.
        const bool closesGap =
            count > 0 && vertex.HasValue() && !kept.back().HasValue() &&
            (count == 1 ? areNear(kept[0], vertex) : kept[count - 2].HasValue() && areNear(kept[count - 2], vertex));
        if (closesGap && count == 1)
            kept[0].Value = vertex.Value, kept[0].Vector = vertex.Vector;
        else if (closesGap)
            kept.back() = vertex;
        else if (count == 0 || !kept.back().Position.IsEqual(vertex.Position))
            kept.push_back(vertex);
        else if (std::abs(vertex.Value) < std::abs(kept.back().Value))
            kept.back().Value = vertex.Value, kept.back().Vector = vertex.Vector;
    }

    // The same at the end: vertices without value go if they are near the last one with a value,
    // which moves to the position right behind it. The iterators run backwards, so std::prev gives
    // that neighbour.
    const auto last = std::find_if(kept.rbegin(), kept.rend(), std::mem_fn(&ResultVertex::HasValue));
    if (last != kept.rend() && std::all_of(kept.rbegin(), last, [&](const auto& v) { return areNear(v, *last); })) {
        if (last != kept.rbegin()) last->Position = std::prev(last)->Position;
        kept.erase(last.base(), kept.end());
    }
    return kept;
}

void OrderAlongReference(Vertices& vertices, const Reference& reference) {
    if (!reference.IsClosed() || vertices.size() < 3) {
        std::ranges::stable_sort(vertices, {}, &ResultVertex::Abscissa);
    } else if (vertices.front().Position.IsEqual(vertices.back().Position)) {  // once around, from the first
        const double start = vertices.front().Abscissa;
        // Abscissae below the start come after the others: from a start at 80, the values 90, 10,
        // 85 are put in the order 85, 90, 10.
        const auto place = [&](const ResultVertex& v) { return std::pair(v.Abscissa < start, v.Abscissa); };
        std::ranges::stable_sort(vertices.begin() + 1, vertices.end() - 1, {}, place);
    } else {
        std::ranges::stable_sort(vertices, {}, &ResultVertex::Abscissa);
        // Closes the line, which Draw recognises by its equal ends.
        vertices.push_back(vertices.front());
    }
}

void Draw(const Vertices& vertices, double shrinking, GMultiLine& line) {
    constexpr double RefuseNothing = -1.0;
    const bool isClosed = vertices.size() > 2 && vertices.front().Position.IsEqual(vertices.back().Position);
    for (const ResultVertex& vertex : vertices) {
        // This is the index of the vertex about to be inserted. It fits only because no point is
        // refused, even one in the place of the point before.
        const unsigned index = line.GetPointCount();
        const bool closes = isClosed && &vertex == &vertices.back();
        line.InsertLast((closes ? vertices[0] : vertex).Position * shrinking, RefuseNothing);
        line.GetVertex(index).Colour.SetValueFloat(vertex.Value);
        line.VectorAttach(index, vertex.Vector);
    }
}

}  // namespace

Output ResultOf(Records records, const Reference& reference, const GMultiLine& measured, const Input& iParam,
                double enlargement) {
    if (iParam.ResultOnMeasure) OrderAlongMeasured(records, measured);
    SpreadCoinciding(records);
    if (iParam.IgnoreProjectionsOnEnds && !reference.IsClosed()) IgnoreProjectionsOnEnds(records, reference);
    CutAtMaxDistance(records, reference, enlargement * MaxDistanceOf(iParam));
    // Comes after the cut, so that records inserted there get their sign too. With a direction,
    // Deviation has already given it.
    if (iParam.Signed && !reference.Direction()) {
        const SideOfReference side(reference.Line(), measured);
        for (Record& record : records)
            record.Value *= side.SignOf(record.Point - record.Projection, reference.TangentAt(record));
    }

    const double shrinking = 1.0 / enlargement;
    Output output;
    Vertices vertices;
    for (const Record& record : records) {
        vertices.push_back(VertexOf(record, reference, iParam, enlargement));
        AddToClouds(iParam, record.Projection * shrinking, record.Invalid ? Mark::WithoutValue : Mark::ByProjection,
                    record.Point * shrinking, vertices.back().Value, output);
    }
    // The positions are still enlarged, as these steps compare them with the absolute accuracy;
    // Draw shrinks them. The clouds were filled before, so they also hold the records that are
    // left out here.
    vertices = WithoutTinyGaps(vertices);
    if (!iParam.ResultOnMeasure) OrderAlongReference(vertices, reference);
    Draw(vertices, shrinking, output.Multiline.Convert());
    return output;
}

}  // namespace kyl::Algo::Inspection::LinePairing
