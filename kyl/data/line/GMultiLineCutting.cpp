#include <algorithm>

#include "kyl/algo/fusion/ChainMultilines.h"
#include "kyl/data/line/GMultiLine.h"
#include "kyl/data/line/GMultiLineToolbox.h"
#include "kyl/graphics/GCompSelClippingPlane.h"
#include "kyl/math/geometry/Intersection.h"

namespace kyl::Data::Line {

using Graphics::GCompSelClippingPlane;
using Math::Utility::s_AbsoluteAccuracy;
using Math::Utility::s_AbsoluteAccuracySquare;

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
    using namespace Math::Intersection;
    constexpr unsigned Crossing = Line3DMeet | Line3DInsideA | Line3DInsideB;
    const GVector3 margin(s_AbsoluteAccuracy, s_AbsoluteAccuracy, s_AbsoluteAccuracy);
    const auto boxOf = [&line](unsigned i) {
        GBBox box;
        box.Init(line.GetPoint(i - 1), line.GetPoint(i));
        return box;
    };

    // New vertices end both segments: what follows is compared with the shorter ones.
    for (unsigned i = 1; i + 1 < line.GetPointCount(); ++i) {
        GBBox box = boxOf(i);
        box = GBBox(box.GetLowerPt() - margin, box.GetUpperPt() + margin);
        for (unsigned j = i + 1; j < line.GetPointCount(); ++j) {
            if (!box.Intersects(boxOf(j), false)) continue;
            GPointDouble crossing;
            const unsigned flags = IntLine3D(crossing, line.GetPoint(i - 1), line.GetPoint(i), line.GetPoint(j - 1),
                                             line.GetPoint(j), 0.0);
            if ((flags & Crossing) != Crossing) continue;
            for (const unsigned k : {j, i}) {
                line.InsertAt(crossing, k, 0.0, nullptr);
                line.GetVertex(k).SetAttribInternal(1);
            }
        }
    }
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
