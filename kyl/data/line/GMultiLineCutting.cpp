// Segments are cut where they pass a plane, and the pieces between the cuts are then strung together again by the side
// on which they lie. Crossings of a polyline with itself are found with a tree of boxes over its segments.
#include <algorithm>

#include "kyl/data/line/ChainMultilines.h"
#include "kyl/data/line/GMultiLine.h"
#include "kyl/data/line/GMultiLineToolbox.h"
#include "kyl/graphics/GCompSelClippingPlane.h"
#include "kyl/math/geometry/Intersection.h"
#include "kyl/partition/segment/PolylineTree.h"

namespace kyl::Data::Line {

using Graphics::GCompSelClippingPlane;
using Math::Utility::s_AbsoluteAccuracy;
using Math::Utility::s_AbsoluteAccuracySquare;
using Primitive::LineVertex;

namespace {

// What lies between two vertices or cuts that follow one another.
struct Part {
    GPointDouble From, To;
    bool StartsAtPlane;
};

std::vector<Part> CutSegments(const GMultiLine& line, const GCompSelClippingPlane& planes) {
    std::vector<Part> parts;
    std::vector<double> cuts;  // positions along a segment
    for (std::size_t i = 1; i < line.GetPointCount(); ++i) {
        const GPointDouble &a = line.GetPoint(i - 1), &b = line.GetPoint(i);
        const double squareLength = (b - a).SquareLength();
        cuts.clear();
        bool startsAtPlane = false;
        for (const GCompSelClippingPlane::FPlane& plane : planes) {
            GPointDouble cut;
            double t = 0.0;
            if (Math::Intersection::IntPlaneLine(cut, plane.Center, plane.Normal, a, b,
                                                 Math::Intersection::WriteCrossing::Never,
                                                 &t) != Math::Intersection::PlaneCrossing::Between)
                continue;
            if (squareLength * t * t < s_AbsoluteAccuracySquare)
                startsAtPlane = true;
            else
                cuts.push_back(t);
        }
        std::sort(cuts.begin(), cuts.end());
        GPointDouble from = a;
        for (const double t : cuts) {
            const GPointDouble cut = a + t * (b - a);
            parts.push_back({from, cut, startsAtPlane});
            from = cut;
            startsAtPlane = true;
        }
        parts.push_back({from, b, startsAtPlane});
    }
    return parts;
}

struct Cut {
    std::uint32_t Segment;
    double SquareDistance;  // from its start
    GPointDouble Point;
};

// Where segments cross, once for each of the two; in the order of the polyline.
std::vector<Cut> FindSelfIntersections(std::vector<GPointDouble> points) {
    using namespace Math::Intersection;
    using Partition::Segment::PolylineTree;
    constexpr unsigned Crossing = Line3DMeet | Line3DInsideA | Line3DInsideB;
    const std::size_t count = points.size();
    const PolylineTree tree(std::move(points));
    const std::vector<GPointDouble>& p = tree.GetPoints();
    if (p.size() != count) return {};  // it left out points that aren't valid

    std::vector<Cut> cuts;
    for (std::uint32_t i = 0; i < tree.GetSegmentCount(); ++i) {
        const auto isNear = [own = PolylineTree::Box::Around(p[i], p[i + 1])](const PolylineTree::Box& box) {
            return own.SquareDistanceTo(box) <= s_AbsoluteAccuracySquare;
        };
        tree.FindFirst(isNear, [&](std::uint32_t j) {
            GPointDouble crossing;
            if (j > i && isNear(PolylineTree::Box::Around(p[j], p[j + 1])) &&
                (IntLine3D(crossing, p[i], p[i + 1], p[j], p[j + 1], 0.0) & Crossing) == Crossing) {
                for (const std::uint32_t k : {i, j}) cuts.push_back({k, (crossing - p[k]).SquareLength(), crossing});
            }
            return false;  // all are wanted, not the first
        });
    }
    std::ranges::stable_sort(cuts, {}, [](const Cut& cut) { return std::pair(cut.Segment, cut.SquareDistance); });
    return cuts;
}

}  // namespace

int GMultiLine::SplitAccordingToPlane_Private(const GCompSelClippingPlane& planes, unsigned options,
                                              MultiLineTable& kept, MultiLineTable* other) const {
    if (GetPointCount() < 2) return -1;
    const bool byVisibility = options & 1;
    const auto isVisible = [&](const GPointDouble& p) { return planes.IsPointVisible(p, s_AbsoluteAccuracy); };

    GMultiLine* piece = nullptr;  // null: the present one isn't wanted
    bool isFirst = true, isPieceVisible = true, isCut = false;
    for (const Part& part : CutSegments(*this, planes)) {
        isCut |= part.StartsAtPlane;
        if (!part.From.IsEqual(part.To)) {
            const bool visible = !byVisibility || (isVisible(part.From) && isVisible(part.To));
            if (isFirst || (byVisibility ? visible != isPieceVisible : isCut)) {
                MultiLineTable* const table = visible ? &kept : other;
                if (table) table->Add(new GMultiLine);
                piece = table ? (*table)[table->size() - 1] : nullptr;
                if (piece) piece->InsertLast(part.From, 0.0);
            }
            isPieceVisible = visible;
            isFirst = isCut = false;
        }
        if (piece) piece->InsertLast(part.To, 0.0);
    }
    return 0;
}

void GMultiLine::DiscretiseMultiLineWithSelfIntersection(GMultiLine& line) {
    const std::vector<Cut> cuts = FindSelfIntersections(line.GetPoints());
    std::vector<std::pair<std::uint32_t, std::unique_ptr<LineVertex>>> added;  // each with the vertex that it precedes
    for (const Cut& cut : cuts) {
        const std::uint32_t next = cut.Segment + 1;
        LineVertex& before =
            added.empty() || added.back().first != next ? line.GetVertex(cut.Segment) : *added.back().second;
        const auto isAt = [&cut](const LineVertex& v) { return v.Position.IsEqual(cut.Point); };
        if (!isAt(before) && !isAt(line.GetVertex(next)))
            added.emplace_back(next, std::make_unique<LineVertex>(cut.Point)).second->SetAttribInternal(1);
        else
            (isAt(before) ? before : line.GetVertex(next)).SetAttribInternal(1);
    }
    if (added.empty()) return;

    // From the end, so that each vertex moves once.
    std::uint32_t from = line.GetPointCount();
    line.m_Vertices.InsertNulls(from, std::uint32_t(added.size()));
    std::uint32_t to = line.GetPointCount();
    for (auto vertex = added.rbegin(); vertex != added.rend(); ++vertex) {
        while (from > vertex->first) line.m_Vertices[--to] = line.m_Vertices[--from];
        line.m_Vertices[--to] = vertex->second.release();
    }
    line.InvalidateCache();
}

int GMultiLine::DeletePointFarAway_Private(MultiLineTable& lines, const GPointDouble& center, double distance) {
    using Algo::Fusion::ChainMultilines;
    if (distance == 0.0) return 0;
    std::vector<Multiline> runs;
    for (const GMultiLine* line : lines) {
        bool wasNear = false;
        for (const LineVertex* v : line->GetVertices()) {
            const bool isNear = (v->Position - center).SquareLength() < distance * distance;
            if (isNear && !wasNear) runs.emplace_back();
            if (isNear) runs.back().InsertBack(v->Position, 0.0);
            wasNear = isNear;
        }
    }
    std::erase_if(runs, [](const Multiline& run) { return run.GetPointCount() < 2; });
    if (runs.size() > 1) {
        auto [chained, code] = ChainMultilines::Compute({runs, s_AbsoluteAccuracy, s_AbsoluteAccuracy, true});
        if (code == ChainMultilines::ExitCode::Success) runs = std::move(chained.Multilines);
    }
    lines.DeleteAll();
    lines.Reserve(std::uint32_t(runs.size()));
    for (Multiline& run : runs) lines.Add(new GMultiLine(std::move(run.Convert())));
    return lines.empty() ? 1 : 0;
}

short GMultiLine::FilterDirection_Private(const GVector3& direction) {
    if (GetPointCount() < 2 || direction.equals({})) return 0;
    bool isMerged = false;
    GMultiLine filtered(GMultiLineToolbox::FilterDirection(GetPoints(), direction, isMerged));
    if (m_IsClosed) filtered.Close();
    Swap(filtered);
    return isMerged ? 1 : 0;
}

}  // namespace kyl::Data::Line
