// Walks the outer face of the arrangement of the segments, by the right-hand rule, without building the arrangement:
// only the crossings that the walk meets are ever computed.
//
// From a seed, which has the outside on its right, a chain grows: each segment is cut at its first contact, and of what
// meets there the sharpest turn to the right comes next. Dead ends are deleted, and the chain backs out of them. When
// the chain meets itself, the loop is a contour: it is deleted with all that it encloses, and the walk goes on from
// where the loop began. When no chain is left, the next seed is looked for.
//
// Contacts are tolerant, and "within the accuracy" isn't transitive: where a drawing has details of just that size, as
// the silhouettes of scans do, a closed line can come apart, or the walk can slip behind it. Either only ever loses
// area. So after a walk that met such details the drawing is traced again, magnified, and the larger result is kept.
#include <algorithm>
#include <array>
#include <cassert>
#include <cmath>
#include <limits>
#include <optional>

#include "kyl/algo/extraction/contour/ExtractMultilineContour_internal.h"
#include "kyl/foundation/Exceptions.h"
#include "kyl/partition/segment/SegmentLinks_internal.h"
#include "kyl/partition/selection/segment/SelPrcSegCnt_2D.h"
#include "kyl/partition/selection/SelectInto_internal.h"
#include "kyl/platform/Progress.h"
#include "kyl/platform/table/TableCluster.h"

namespace kyl::Algo::Extraction::Details {

using Engine = ExtractMultilineContour_internal;
using Math::Utility::s_AbsoluteAccuracy;
using namespace Partition::Selection;

namespace {

// Powers of two, which round nothing. The second parts what single precision has blurred.
constexpr double Magnifications[] = {1.0, 1024.0};

struct OwnedSegments : SegmentTable {
    ~OwnedSegments() { DeleteAll(); }
};

bool IsLinked(const KylSeg2D& segment, int end, const KylSeg2D* other) {
    return std::ranges::count(segment.Ends[end].Links, other) > 0;
}

// Whether an end of b is about the accuracy away from a: neither on it but for rounding, nor clear of it.
bool IsNearMiss(const KylSeg2D& a, const KylSeg2D& b) {
    return std::ranges::any_of(std::array{b.P0, b.P1}, [&](const GPointDouble& p) {
        const double position = a.PositionOf(p);
        const double fromEnd = std::min(std::abs(position), std::abs(position - a.Length));
        const bool isBeside = position > 0.0 && position < a.Length && fromEnd > 3 * s_AbsoluteAccuracy;
        const double distance = std::hypot(a.DistanceOf(p), isBeside ? 0.0 : fromEnd);
        return distance > 0.01 * s_AbsoluteAccuracy && distance < 3 * s_AbsoluteAccuracy;
    });
}

struct Tracing {
    std::vector<Multiline> Contours;
    double Area = 0.0;
    bool IsClear = true;  // there was no near miss
};

class Tracer {
public:
    Tracer(const std::vector<Multiline>& lines, Thermometer* progress) : m_Progress(progress) {
        Thermometer gridProgress(0.4, ThermoShare::OfRest, progress);
        m_Grid.Init(lines, m_Segments, &gridProgress);
    }

    // Nothing when the walk doesn't come to an end.
    std::optional<Tracing> Run() {
        // A face has hardly more edges than there are segments, and an edge takes a few steps. Only contacts that
        // contradict each other within the accuracy could keep the walk going for longer.
        std::uint64_t stepsLeft = 10'000 + 100 * std::uint64_t(m_Segments.size());
        General::ThermProgress progress(m_Progress, 1.5 * m_Segments.size());
        while (KylSeg2D* current = Engine::GetContourSeed(m_Grid, m_Segments)) {
            for (; current; current = Step(*current)) {
                if (stepsLeft-- == 0) return std::nullopt;
                progress.Progress(1.0, ProgressMode::Increment);
            }
        }
        if (!m_Segments.empty()) return std::nullopt;
        return std::move(m_Result);
    }

private:
    // Walks along a segment that isn't in the chain yet. Returns the next one; null when the chain is used up.
    KylSeg2D* Step(KylSeg2D& current) {
        assert(!m_Chain.IsPresent(&current));
        const std::vector<KylSeg2D*> contacts = NearestContacts(current, m_Grid);
        if (contacts.empty()) {
            DeleteSegment(&current, m_Segments, m_Grid);
            return StepBack();
        }

        for (const KylSeg2D* other : contacts)
            if (IsNearMiss(current, *other) || IsNearMiss(*other, current)) m_Result.IsClear = false;

        bool isChanged = false;
        current.Reverse();  // so that a cut leaves it the part before the contact
        for (KylSeg2D* other : contacts) {
            if (!m_Chain.IsPresent(other)) {
                isChanged |= Engine::Interact(current, *other, m_Segments, m_Grid) > Engine::Interaction::Linked;
            } else if (!LinkToChain(current, *other)) {  // that changes the chain: walk it again from there
                ShortenChain(other->TableIndex);
                Engine::Interact(current, *other, m_Segments, m_Grid);
                return StepBack();
            }
        }
        current.Reverse();
        if (isChanged) return &current;

        m_Segments.RemoveElm(&current, 0);
        m_Chain.RecordNewElm(&current);
        if (const std::optional<std::uint32_t> first = StartOfLoop(current)) {
            CloseLoop(*first);
            return StepBack();
        }
        if (KylSeg2D* const next = SharpestRightTurn(current)) return next;
        DeleteSegment(m_Chain.RemoveLast(), m_Segments, m_Grid);
        return StepBack();
    }

    // The last segment of the chain is walked again, since what lay ahead of it has changed.
    KylSeg2D* StepBack() {
        if (m_Chain.empty()) return nullptr;
        KylSeg2D* const last = m_Chain.RemoveLast();
        m_Segments.RecordNewElm(last);
        return last;
    }

    void ShortenChain(std::uint32_t count) {
        while (m_Chain.size() > count) StepBack();
    }

    // Settles a contact at an end of a segment of the chain. False for any other, which can't leave that one as it is.
    bool LinkToChain(KylSeg2D& reversed, KylSeg2D& inChain) {
        GPointDouble points[2];
        const unsigned contact = reversed.Intersect(inChain, points);
        if (!(contact & (KylSeg2D::Meet | KylSeg2D::Overlap))) return true;
        if (contact & KylSeg2D::Overlap || !(contact & (KylSeg2D::AtOtherP0 | KylSeg2D::AtOtherP1))) return false;
        if (!(contact & (KylSeg2D::AtP0 | KylSeg2D::AtP1))) CutSegment(reversed, points[0], m_Segments, m_Grid);
        reversed.LinkAdd(contact & KylSeg2D::AtP1 ? 1 : 0, &inChain, contact & KylSeg2D::AtOtherP0 ? 0 : 1, 1);
        return true;
    }

    // The place in the chain of the segment that starts where the last one ends.
    std::optional<std::uint32_t> StartOfLoop(const KylSeg2D& last) const {
        std::optional<std::uint32_t> first;
        for (const KylSeg2D* link : last.Ends[1].Links) {
            if (!m_Chain.IsPresent(link)) continue;
            const std::uint32_t place = link->TableIndex + (IsLinked(*link, 0, &last) ? 0 : 1);
            if (place < last.TableIndex) first = std::max(first.value_or(0), place);
        }
        return first;
    }

    KylSeg2D* SharpestRightTurn(KylSeg2D& last) const {
        for (int i = 0; KylSeg2D* const next = last.GetNextSeg(1, i); ++i) {
            if (m_Chain.IsPresent(next)) continue;
            if (!IsLinked(*next, 0, &last)) next->Reverse();
            return next;
        }
        return nullptr;
    }

    void CloseLoop(std::uint32_t first) {
        assert(first + 1 < m_Chain.size());
        const GPointDouble& origin = m_Chain[first]->P1;
        double twiceTheArea = 0.0;
        for (std::uint32_t i = first + 2; i < m_Chain.size(); ++i)
            twiceTheArea += Cross(m_Chain[i]->P0 - origin, m_Chain[i]->P1 - origin).z;
        if (twiceTheArea > 0.0) {
            m_Result.Area += twiceTheArea / 2;
            TakeContour(first);
        } else {  // a sliver, or a loop with the outside within: it is opened
            ShortenChain(first + 1);
            DeleteSegment(m_Chain.RemoveLast(), m_Segments, m_Grid);
        }
    }

    void TakeContour(std::uint32_t first) {
        Multiline& contour = m_Result.Contours.emplace_back();
        OwnedSegments ring;
        VoxBaseSegment2D ringGrid;
        const bool isLast = m_Segments.empty();  // nothing is left that it could enclose
        if (isLast && first == 0) m_Grid.Clear();
        for (KylSeg2D* next = m_Chain[first]; m_Chain.size() > first;) {
            KylSeg2D* const segment = m_Chain.RemoveLast();
            ring.RecordNewElm(segment);
            m_Grid.Remove(segment);
            if (!isLast) ringGrid.Insert(segment);
            LinkToNext(*segment, *next);
            segment->Next = next;
            next->Prev = segment;
            contour.InsertFront(segment->P1, 0.0);
            contour.InsertFront(segment->P0, 0.0);
            next = segment;
        }
        contour.Close();
        if (isLast) return;
        for (KylSeg2D* segment : SegmentsWithin(ringGrid, ring.size()))
            if (m_Segments.IsPresent(segment)) DeleteSegment(segment, m_Segments, m_Grid);
    }

    std::vector<KylSeg2D*> SegmentsWithin(VoxBaseSegment2D& ringGrid, std::uint32_t ringSize) const {
        SelPrcSegCnt_2D within(&ringGrid, nullptr, ringSize, 0);
        SelectedList found;
        if (Select(m_Grid.GetRootCell(), within, {.Selected = &found}) == SelectResult::RootIn)
            return {m_Segments.begin(), m_Segments.end()};
        std::vector<KylSeg2D*> segments;
        for (const SelectedComp& comp : found) segments.push_back(static_cast<KylSeg2D*>(comp.m_Comp));
        return segments;
    }

    Thermometer* m_Progress;
    OwnedSegments m_Segments;  // all that aren't in the chain
    OwnedSegments m_Chain;     // in the order and the direction of the walk
    VoxBaseSegment2D m_Grid;   // over both
    Tracing m_Result;
};

Multiline Scaled(const Multiline& line, double factor) {
    Multiline scaled;
    for (const GPointDouble& p : line) scaled.InsertBack(p * factor, 0.0);
    return scaled;
}

// The factor at which rounded coordinates lie close together beside the accuracy: 1, except for huge drawings. There
// contacts would contradict each other, and the walk would cut segments without end.
double FactorForRounding(const std::vector<Multiline>& lines) {
    constexpr double MostRounding = 1.0 / 64.0;  // of the accuracy
    double farthest = 0.0;
    for (const Multiline& line : lines)
        for (const GPointDouble& p : line)
            if (p.IsValid()) farthest = std::max({farthest, std::abs(p.x), std::abs(p.y)});
    const double rounding = farthest * std::numeric_limits<double>::epsilon();
    return std::min(1.0, std::exp2(std::floor(std::log2(MostRounding * s_AbsoluteAccuracy / rounding))));
}

std::optional<Tracing> TraceMagnified(const std::vector<Multiline>& lines, double factor, Thermometer* progress) {
    if (factor == 1.0) return Tracer(lines, progress).Run();
    std::vector<Multiline> magnified;
    for (const Multiline& line : lines) magnified.push_back(Scaled(line, factor));
    std::optional<Tracing> tracing = Tracer(magnified, progress).Run();
    if (!tracing) return std::nullopt;
    tracing->Area /= factor * factor;
    for (Multiline& contour : tracing->Contours) contour = Scaled(contour, 1.0 / factor);
    return tracing;
}

// By more than a strip along the contours as wide as the accuracy.
bool EnclosesMore(const Tracing& a, const Tracing& b) {
    double length = 0.0;
    for (const Multiline& contour : a.Contours) length += contour.GetLength();
    return a.Area > b.Area + length * s_AbsoluteAccuracy;
}

}  // namespace

std::vector<Multiline> Engine::TraceContours(const std::vector<Multiline>& lines, Thermometer* progress) {
    const double basis = FactorForRounding(lines);
    std::optional<Tracing> best;
    for (const double magnification : Magnifications) {
        if (basis < 1.0 && magnification > 1.0) break;  // it would only magnify the rounding
        const double factor = basis * magnification;
        Thermometer share(0.7, ThermoShare::OfRest, progress);
        std::optional<Tracing> tracing = TraceMagnified(lines, factor, &share);
        if (!tracing) continue;
        const bool isClear = tracing->IsClear;
        if (!best || EnclosesMore(*tracing, *best)) best = std::move(tracing);
        if (isClear) break;
    }
    if (!best) throw Exception::Geometric();
    if (progress) progress->ProgressUntilMaxi();
    return std::move(best->Contours);
}

}  // namespace kyl::Algo::Extraction::Details
