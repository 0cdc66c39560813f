// All modes take the polyline segment by segment, and get its chords from a hierarchy over the candidates. Without a
// selection, the chords are merged into lines. The hard selection strings together the nearest ones. The best selection
// merges first, and then keeps the lines that hold a nearest chord.
#include "kyl/algo/projection/ProjectionModes.h"

#include <algorithm>
#include <cassert>
#include <optional>
#include <stdexcept>
#include <utility>

#include "kyl/algo/projection/InfoMultiLine.h"
#include "kyl/data/extradata/ProjectionLocationExtraData.h"
#include "kyl/data/line/GMultiLine.h"
#include "kyl/data/line/MergeMultilines.h"
#include "kyl/math/geometry/Distance.h"
#include "kyl/partition/RemainingPoints.h"
#include "kyl/platform/Progress.h"

namespace kyl::Algo::Projection::Details {

using Data::ExtraData::ProjectionLocationExtraData;
using Data::Primitive::LineVertex;
using Math::Utility::s_AbsoluteAccuracy;
using ExitCode = ProjectMultilineOnMeshAlongDirection::ExitCode;
using Lines = std::vector<Multiline>;

namespace {

constexpr double AlongDirection = 1.0 - 1e-5;  // the cosine of a step from one layer to the next

// ---- What the modes share

// Calls work(k, the strip of segment k, its chords).
template <class Work>
void ForEachSegment(const std::vector<Triangle*>& candidates, const Multiline& line, const GVector3& direction,
                    bool isSigned, Thermometer* gauge, const Work& work) {
    // The view depends on the candidates and the direction alone, so one serves all segments.
    const TrianglesInView view(candidates, direction);
    General::ThermProgress progress(gauge, line.GetPointCount() - 1.0);
    // Written as k + 1, the condition also holds off an empty polyline, where an unsigned count
    // less one would wrap round. k stays the index in the polyline even when segments are skipped,
    // so work can look up vertices by it.
    for (unsigned k = 0; k + 1 < line.GetPointCount(); ++k) {
        if (!line[k].IsEqual(line[k + 1], OnTolerance()))
            work(k, SweptSegment(line[k], line[k + 1], direction), view.ChordsOf(line[k], line[k + 1], isSigned));
        progress.Progress(1.0, ProgressMode::Increment);
    }
}

void AddPieces(const std::vector<Chord>& chords, bool storeLocation, PieceList& pieces) {
    for (const Chord& chord : chords) pieces.push_back(std::make_unique<GMultiLine>(chord.ToPiece(storeLocation)));
}

void Append(const Lines& lines, Lines& all) { all.insert(all.end(), lines.begin(), lines.end()); }

Lines Merged(const Lines& lines) {
    // Only an exception inside the merge is treated as an error here; the other codes pass with
    // whatever lines came out.
    auto [merged, code] = Fusion::MergeMultilines::Compute({lines});
    if (code == Fusion::MergeMultilines::ExitCode::ExceptionOccurred)
        throw std::runtime_error("The projected pieces could not be merged");
    // The explicit move is needed, since a member of a structured binding would otherwise be
    // copied on return.
    return std::move(merged.Multilines);
}

// Takes the kept pieces over into the result. The duplicates stay in "pieces" and are freed with
// it.
Lines MergedWithoutDuplicates(PieceList& pieces) {
    PieceList kept;
    CleanDuplicatesMultiLine(pieces, kept);
    return Merged(Lines(std::make_move_iterator(kept.begin()), std::make_move_iterator(kept.end())));
}

void MarkAsUnprojected(LineVertex& vertex) {
    ProjectionLocationExtraData::AddDefaultProjectionLocation(vertex.ExtraData);
}

// ---- Hard selection

// Is told in turn what lies under each stretch of the polyline.
class HardSelectionBuilder {
public:
    Lines Projected, Gaps;
    std::vector<GPointDouble> GapPoints;

    // Filling wins over keeping: a hole that is filled is part of the projected line, so it isn't
    // reported as a gap as well.
    HardSelectionBuilder(const GVector3& direction, bool fillHoles, bool keepUnprojected, bool storeLocation)
        : m_Direction(direction),
          m_FillHoles(fillHoles),
          m_KeepUnprojected(keepUnprojected && !fillHoles),
          m_StoreLocation(storeLocation) {}

    void AddOwned(const InfoMultiLine::Interval& interval) {
        const Chord& owner = *interval.Owner;
        const GPointDouble start = owner.At(interval.From);
        const bool goesOn = !m_Line.IsEmpty() && start.IsEqual(LastPoint(), SnapDistance());
        // The line breaks only at a real gap that isn't filled. A jump without a free stretch
        // before it, or one along the direction, is a step between layers and stays in the line:
        // from (0,0,5) to (0,0,2) with the direction (0,0,-1) goes on, while a sideways jump over
        // a gap starts a new line.
        const bool breaks = !m_Line.IsEmpty() && !goesOn && m_IsInGap && !m_FillHoles &&
                            !GVector3::IsCollinear(start - LastPoint(), m_Direction, AlongDirection);
        // This comes before the projected line is handed over, because StartGap takes the last
        // point of that line as the start of the gap. A gap without a vertex of the polyline in it
        // thus still gets both its ends.
        if (m_KeepUnprojected && (breaks || !m_Gap.IsEmpty())) {
            StartGap();
            owner.Append(start, m_StoreLocation, m_Gap);
            HandOver(m_Gap, Gaps);
        }
        if (breaks) HandOver(m_Line, Projected);
        if (!goesOn) owner.Append(start, m_StoreLocation, m_Line);
        owner.Append(owner.At(interval.To), m_StoreLocation, m_Line);
        m_IsInGap = false;
    }

    // From here on nothing is projected. "vertex" is that of the polyline, if there is one here.
    void AddFree(const LineVertex* vertex) {
        // A vertex misses the mesh only if the stretch before it was free too; otherwise it is the
        // end of a chord and has been projected. The exchange stands first, so that the flag is
        // set even when there is no vertex.
        const bool missesMesh = std::exchange(m_IsInGap, true) && vertex;
        if (missesMesh && m_FillHoles) {
            // Only a vertex that was really inserted is marked. Otherwise the mark would fall on
            // the point that was last before, which may have a true location.
            if (m_Line.InsertLast(*vertex, 0.0) && m_StoreLocation) MarkAsUnprojected(*m_Line.GetVertices().back());
        } else if (missesMesh && m_KeepUnprojected) {
            StartGap();
            GapPoints.push_back(vertex->Position);
            m_Gap.InsertLast(*vertex, 0.0);
        }
    }

    void Finish(const GMultiLine& source) {
        const std::size_t pointsBefore = GapPoints.size();
        // The last vertex starts no segment, so it hasn't been offered yet. This needs a source
        // that isn't empty.
        AddFree(source.GetVertices().back());
        if (source.IsClosed() && m_FillHoles && !m_Line.IsClosed()) m_Line.Close();
        // A grown list of points means that the closing vertex was missed. The gap under way then
        // ends there and may go on in the first gap, so they are joined before the gap is handed
        // over.
        if (source.IsClosed() && GapPoints.size() > pointsBefore) JoinGapsAtClosure(source.GetPoint(0));
        HandOver(m_Line, Projected);
        HandOver(m_Gap, Gaps);
    }

private:
    const GPointDouble& LastPoint() const { return m_Line.GetVertices().back()->Position; }

    void StartGap() {
        if (m_Gap.IsEmpty() && !m_Line.IsEmpty()) m_Gap.InsertLast(*m_Line.GetVertices().back(), 0.0);
    }

    // A gap that runs over the closing point is one line, and that point is listed once.
    void JoinGapsAtClosure(const GPointDouble& closure) {
        // The first gap begins at the closing point only if the polyline started off the mesh.
        // Otherwise there is nothing to join.
        if (Gaps.empty() || !Gaps.front().GetFirstPoint().IsEqual(closure, s_AbsoluteAccuracy)) return;
        GapPoints.pop_back();
        for (const LineVertex* vertex : Gaps.front().Convert().GetVertices()) m_Gap.InsertLast(*vertex, 0.0);
        Gaps.front() = Multiline(std::move(m_Gap));
    }

    static void HandOver(GMultiLine& line, Lines& lines) {
        // A line of a single point is dropped. Clearing afterwards makes the line usable again,
        // whether it was moved from or not.
        if (line.GetPointCount() > 1) lines.emplace_back(std::move(line));
        line.Clear();
    }

    GVector3 m_Direction;
    bool m_FillHoles, m_KeepUnprojected, m_StoreLocation;
    GMultiLine m_Line, m_Gap;  // under way
    // True at first, so that a first vertex with nothing under it counts as missed.
    bool m_IsInGap = true;
};

// ---- Best selection

// The lines that hold the nearest chord of some interval.
Lines SelectOwnedMergedMultilines(const SweptSegment& strip, const std::vector<Chord>& chords, Lines lines) {
    // A single line has no rival to be chosen against.
    if (lines.size() < 2) return lines;
    std::vector<InfoMultiLine::Interval> owned = InfoMultiLine(strip, chords).GetIntervals();
    std::erase_if(owned, [](const InfoMultiLine::Interval& interval) { return !interval.Owner; });
    // Middles are compared rather than ends, since at an end two chords can meet, and a line that
    // only touches the nearest one would pass for it.
    const auto middleOf = [](const InfoMultiLine::Interval& interval) { return (interval.From + interval.To) / 2.0; };
    assert(std::ranges::is_sorted(owned, {}, middleOf));

    const auto holdsOwner = [&](const GPointDouble& p, const GPointDouble& q) {
        // A merged line may run against the segment, hence the minimum and maximum below. For a
        // stretch from 2 to 5 and owned intervals 0 to 2, 2 to 6 and 6 to 8, the middles are 1, 4
        // and 7, and only the one at 4 is tested.
        const double from = strip.PositionOf(p), to = strip.PositionOf(q);
        auto at = std::ranges::lower_bound(owned, std::min(from, to), {}, middleOf);
        for (; at != owned.end() && middleOf(*at) <= std::max(from, to); ++at) {
            // The position along the strip is the same for all layers, so the distance in space
            // tells whether this line or one at another depth is the nearest.
            const double square = Math::Distance::SquareDistPtLine3D(at->Owner->At(middleOf(*at)), p, q);
            if (square <= Math::Utility::s_AbsoluteAccuracySquare) return true;
        }
        return false;
    };
    std::erase_if(lines, [&](const Multiline& line) {
        for (unsigned i = 1; i < line.GetPointCount(); ++i)
            if (holdsOwner(line[i - 1], line[i])) return false;
        return true;
    });
    return lines;
}

// One line from a to b through all the lines, which are turned that way. Nothing when they overlap.
std::optional<Multiline> FillHolesAlongSegment(Lines& lines, const SweptSegment& strip, const GPointDouble& a,
                                               const GPointDouble& b, bool storeLocation) {
    if (lines.empty()) {
        GMultiLine itself{a, b};
        if (storeLocation)
            for (LineVertex* const vertex : itself.GetVertices()) MarkAsUnprojected(*vertex);
        return Multiline(std::move(itself));
    }
    const auto startOf = [&](const Multiline& line) { return strip.PositionOf(line.GetFirstPoint()); };
    const auto endOf = [&](const Multiline& line) { return strip.PositionOf(line.GetLastPoint()); };
    // Turning comes before sorting, because it changes which end is the start.
    for (Multiline& line : lines)
        if (endOf(line) < startOf(line)) line.Reverse();
    std::ranges::stable_sort(lines, {}, startOf);

    GMultiLine filled;
    if (startOf(lines.front()) > s_AbsoluteAccuracy) filled.InsertLast(a, 0.0);
    double reached = 0.0;
    for (const Multiline& line : lines) {
        // With lines over 0 to 4 and 3 to 6, the second starts before 4 and there is no single way
        // through. Lines over 1 to 4 and 6 to 8 in a width of 10 pass: they are joined by a
        // straight step from 4 to 6, with a put before and b after them.
        if (startOf(line) < reached - s_AbsoluteAccuracy) return {};
        for (const LineVertex* vertex : line.Convert().GetVertices()) filled.InsertLast(*vertex, 0.0);
        reached = endOf(line);
    }
    if (reached < strip.GetWidth() - s_AbsoluteAccuracy) filled.InsertLast(b, 0.0);
    return Multiline(std::move(filled));
}

}  // namespace

void CleanDuplicatesMultiLine(PieceList& pieces, PieceList& kept) {
    // The view doesn't own its piece, so the piece must still be in its slot while it is compared.
    const auto viewOf = [&](std::size_t i) {
        return Multiline(pieces[i].get(), Data::Conversion::DontTakeOwnership());
    };
    std::vector<GPointDouble> centers;  // they don't depend on where a piece starts, or which way it runs
    for (const auto& piece : pieces) {
        GPointDouble low, high;
        piece->GetBoundingBox(low, high);
        centers.push_back((low + high) * 0.5);
    }
    Partition::RemainingPoints tree(centers);
    std::vector<bool> isDuplicate(pieces.size());
    for (std::uint32_t i = 0; i < pieces.size(); ++i) {
        if (isDuplicate[i]) continue;
        // Less for a short piece, which would otherwise equal the one that goes on from it.
        const double tolerance = std::min(SnapDistance(), pieces[i]->GetLength() / 4.0);
        // Points that differ by at most the tolerance shift the centre of the bounding box by no
        // more than that on each axis, which makes three squares in space. Looking only at later
        // pieces keeps the earliest of equal ones, and avoids slots that are already empty.
        tree.ForEachWithin(centers[i], 3.0 * tolerance * tolerance, [&](std::uint32_t other, double) {
            if (other > i && Multiline::IsEqual(viewOf(i), viewOf(other), tolerance)) isDuplicate[other] = true;
        });
        // Moved only after the search, which still reads this piece.
        kept.push_back(std::move(pieces[i]));
    }
    std::erase(pieces, nullptr);
}

ExitCode ProjectionMultilineOnTrianglesNoSelection(const std::vector<Triangle*>& candidates, const Multiline& line,
                                                   const GVector3& direction, bool isSigned, bool storeLocation,
                                                   Lines& projected, Thermometer* progress) {
    PieceList pieces;
    ForEachSegment(candidates, line, direction, isSigned, progress,
                   [&](unsigned, const SweptSegment&, const std::vector<Chord>& chords) {
                       AddPieces(chords, storeLocation, pieces);
                   });
    // Cleaning and merging wait until all segments are done, so that lines can run on across the
    // vertices of the polyline.
    Append(MergedWithoutDuplicates(pieces), projected);
    return projected.empty() ? ExitCode::NothingProjected : ExitCode::Success;
}

ExitCode ProjectionMultilineOnTrianglesHardSelection(const std::vector<Triangle*>& candidates, const Multiline& line,
                                                     const GVector3& direction, bool isSigned, bool fillHoles,
                                                     bool keepUnprojected, bool storeLocation, Lines& projected,
                                                     Lines& unprojectedLines,
                                                     std::vector<GPointDouble>& unprojectedPoints,
                                                     Thermometer* progress) {
    // Finish reads the last vertex, so an empty polyline has to leave here.
    if (line.IsEmpty()) return ExitCode::NothingProjected;
    HardSelectionBuilder builder(direction, fillHoles, keepUnprojected, storeLocation);
    const auto addSegment = [&](unsigned k, const SweptSegment& strip, const std::vector<Chord>& chords) {
        // Only the first interval of a segment begins at a vertex of the polyline. The later ones
        // begin somewhere within the segment and pass null.
        const LineVertex* start = &line.Convert().GetVertex(k);
        for (const InfoMultiLine::Interval& interval : InfoMultiLine(strip, chords).GetIntervals()) {
            interval.Owner ? builder.AddOwned(interval) : builder.AddFree(start);
            start = nullptr;
        }
    };
    ForEachSegment(candidates, line, direction, isSigned, progress, addSegment);
    builder.Finish(line.Convert());

    Append(builder.Projected, projected);
    Append(builder.Gaps, unprojectedLines);
    unprojectedPoints.insert(unprojectedPoints.end(), builder.GapPoints.begin(), builder.GapPoints.end());
    return projected.empty() ? ExitCode::NothingProjected : ExitCode::Success;
}

ExitCode ProjectionMultilineOnTrianglesBestSelection(const std::vector<Triangle*>& candidates, const Multiline& line,
                                                     const GVector3& direction, bool isSigned, bool fillHoles,
                                                     bool storeLocation, Lines& projected, Thermometer* progress) {
    Lines best, filled;
    // Once a segment can't be filled, filling stops for the whole polyline, as a result filled
    // only in part would be of no use as one line.
    bool isFilling = fillHoles;
    const auto addSegment = [&](unsigned k, const SweptSegment& strip, const std::vector<Chord>& chords) {
        PieceList pieces;
        AddPieces(chords, storeLocation, pieces);
        // Merging is done per segment here, since the nearest chords are known only within the
        // strip of that segment.
        Lines kept = SelectOwnedMergedMultilines(strip, chords, MergedWithoutDuplicates(pieces));
        if (isFilling) {
            const std::optional<Multiline> whole =
                FillHolesAlongSegment(kept, strip, line[k], line[k + 1], storeLocation);
            isFilling = whole.has_value();
            if (whole) filled.push_back(*whole);
        }
        // The unfilled lines are collected even while filling works, because a later segment may
        // fail and they are then the result.
        Append(kept, best);
    };
    ForEachSegment(candidates, line, direction, isSigned, progress, addSegment);

    Append(Merged(isFilling ? filled : best), projected);
    if (projected.empty()) return ExitCode::NothingProjected;
    // The flag differs from the request only if filling was given up. The caller then still gets
    // the unfilled lines, along with a code that says so.
    return isFilling == fillHoles ? ExitCode::Success : ExitCode::HoleFillingFailed;
}

}  // namespace kyl::Algo::Projection::Details
