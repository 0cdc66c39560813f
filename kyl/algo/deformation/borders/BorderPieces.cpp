// Where the band of an open border ends. At a free end the contour runs round the cap to the mesh's rim, and needs no
// help. Where two borders meet, their caps would overlap: both are cut by one plane, like a mitre, and the cut goes on
// along that plane's section of the mesh to the rim. Long gaps in a contour get two such planes.
#include <algorithm>
#include <optional>

#include "kyl/algo/deformation/borders/KylSetBorders_internal.h"
#include "kyl/algo/section/MeshPlaneSection.h"
#include "kyl/data/line/ProjectPointOnClosestMultiline.h"
#include "kyl/data/surface/MeshCore.h"

namespace kyl::Algo::Deformation {

using Math::Utility::s_AbsoluteAccuracy;

namespace {

constexpr int MostSearchSteps = 10;  // along a section, and of regula falsi on a segment

// The lines of the plane's section that come within reach of its origin. Elsewhere a bent border may meet it again.
BorderLines SectionNearOrigin(const Border& border, const BorderEndPlane& plane, double reach) {
    auto [section, code] = Section::MeshPlaneSection::Compute({border.m_LocalMesh, plane.Normal, plane.Origin, 1});
    std::erase_if(section.Multilines,
                  [&](const Multiline& line) { return LineLocator(line).DistanceTo(plane.Origin) > reach; });
    return std::move(section.Multilines);
}

// Gives the plane its origin and normal, and tells whether it is the border's own. Two neighbours that share a plane
// come to the same one, each by itself.
bool PlaceEndPlane(const Border& border, const Border* neighbour, int side, BorderEndPlane& plane) {
    const BorderEnd& end = border.m_EndPoints[side];
    const double band = border.m_Band;
    if (!neighbour) {
        plane.Origin = end.Point - end.Direction * (Border::m_EndCutRatio * band);
        plane.Normal = end.Direction;
        return true;
    }
    const BorderEnd& other = neighbour->m_EndPoints[1 - side];
    const double bothBands = band + neighbour->m_Band;
    const double gap = Dot(end.Point - other.Point, (end.Direction - other.Direction).Normalized());
    const bool areApart = gap > (Border::m_JoinRatio + Border::m_MarginRatio) * bothBands, overlap = gap < 0.0;

    double share = overlap ? 0.5 : band / bothBands;  // of the way to the other end
    if (areApart) share = std::min(Border::m_EndCutRatio * band, gap * share - Border::m_MarginRatio * band) / gap;
    plane.Origin = overlap
                       ? (EndPointOf(border.m_SmoothLine, side) + EndPointOf(neighbour->m_SmoothLine, 1 - side)) * 0.5
                       : end.Point + (other.Point - end.Point) * share;
    plane.Normal = (end.Direction * (1.0 - share) - other.Direction * share).Normalized();
    return areApart;
}

// Cuts a border's lines at one of its end planes.
class EndCut {
public:
    EndCut(Border& border, int side)
        : m_Border(border),
          m_Side(side),
          m_Plane(border.m_EndPlanes[side]),
          m_Reach(Reach(border, side)),
          m_Sections(SectionNearOrigin(border, m_Plane, m_Reach)) {}

    // Keeps what lies in front of the plane.
    void Cut(const Multiline& line) {
        bool isInRun = false, wasKept = StartsInFront(line[0]);
        const auto append = [&](const GPointDouble& p) {
            if (!std::exchange(isInRun, true)) m_Runs.emplace_back();
            m_Runs.back().InsertBack(p, 0.0);
        };
        for (unsigned i = 0; i < line.GetPointCount(); ++i) {
            const bool isKept = IsWithinReach(line[i]) ? IsInFront(line[i]) : wasKept;
            if (isKept != wasKept) {
                m_Plane.Offset = 0.0;
                if (const auto junction = CloseOnSection(CrossingBetween(line[i - 1], line[i]))) append(*junction);
            }
            if (isKept)
                append(line[i]);
            else
                isInRun = false;
            wasKept = isKept;
        }
    }

    // Chains the runs and the sections within the band. What lies before the first section, seen from the border's
    // other end, are its pieces; the rest goes to the plane.
    void Distribute(bool isFreeEnd) {
        std::erase_if(m_Runs, [](const Multiline& run) { return run.GetPointCount() < 2; });
        std::erase_if(m_Sections, [&](const Multiline& section) {
            const unsigned count = section.GetPointCount();
            const GPointDouble middle = count == 2 ? (section[0] + section[1]) * 0.5 : section[count / 2];
            return m_Border.m_Locator.DistanceTo(middle) > m_Border.m_Band;
        });
        BorderLines chain = m_Runs;
        chain.insert(chain.end(), m_Sections.begin(), m_Sections.end());
        ChainBorderLines(chain, nullptr, true);

        const auto isSection = [&](const Multiline& line) {
            return std::ranges::any_of(m_Sections,
                                       [&](const Multiline& section) { return section.IsShallowCopy(line); });
        };
        if (m_Side == BorderSide::Start) {
            const auto split = std::find_if(chain.rbegin(), chain.rend(), isSection).base();
            m_Plane.Lines.assign(chain.begin(), split);
            m_Border.m_Pieces.assign(split, chain.end());
        } else {
            const auto split = std::ranges::find_if(chain, isSection);
            m_Border.m_Pieces.assign(chain.begin(), split);
            m_Plane.Lines.assign(split, chain.end());
        }
        m_Plane.IsFreeEnd = isFreeEnd && !m_Sections.empty();
    }

private:
    // Two bands, or more in a sharp corner: there the contour meets the mitre a band / cos(its tilt) from the origin.
    static double Reach(const Border& border, int side) {
        const double cosine = Dot(border.m_EndPlanes[side].Normal, border.m_EndPoints[side].Direction);
        return border.m_Band * std::max(2.0, 1.4 / std::max(cosine, 0.1));
    }

    bool IsWithinReach(const GPointDouble& p) const { return (p - m_Plane.Origin).Length() <= m_Reach; }
    // Points that all but lie on the plane give way to the junction, beside which they would make a hook.
    bool IsInFront(const GPointDouble& p) const { return m_Plane.HeightOf(p) > 1e-3 * m_Border.m_Band; }

    bool StartsInFront(const GPointDouble& p) const {
        if (IsWithinReach(p)) return IsInFront(p);
        const LineLocator& locator = m_Border.m_Locator;
        const double ahead = locator.ParameterOnPolyline(p) - locator.ParameterOnPolyline(m_Plane.Origin);
        return m_Side == BorderSide::Start ? ahead >= 0.0 : ahead <= 0.0;
    }

    GPointDouble CrossingBetween(const GPointDouble& a, const GPointDouble& b) const {
        const double heightA = m_Plane.HeightOf(a), heightB = m_Plane.HeightOf(b);
        return heightA == heightB ? b : a + (b - a) * std::clamp(heightA / (heightA - heightB), 0.0, 1.0);
    }

    // The contour's segments are chords. The junction is the point of the section near their crossing that is exactly
    // a band from the line, so that two neighbours find nearly the same. The section is split there.
    std::optional<GPointDouble> CloseOnSection(const GPointDouble& crossing) {
        using Projection::ProjectPointOnClosestMultiline;
        const auto [nearest, code] = ProjectPointOnClosestMultiline::Compute({crossing, m_Sections});
        if (code != ProjectPointOnClosestMultiline::ExitCode::Success) return std::nullopt;
        const auto place = m_Sections.begin() + nearest.MultilineIndex;
        const std::vector<GPointDouble> points = place->Convert().GetPoints();

        auto segment = std::size_t(nearest.SegmentIndex);
        GPointDouble junction = nearest.ProjectedPoint;
        if (const auto bracket = FindBracket(points, segment)) {
            segment = *bracket;
            junction = PointAtBand(points[segment], points[segment + 1]);
        }

        const auto split = points.begin() + std::ptrdiff_t(segment) + 1;
        std::vector<GPointDouble> before(points.begin(), split), after(split, points.end());
        before.push_back(junction);
        after.insert(after.begin(), junction);
        BorderLines halves{Multiline(before), Multiline(after)};
        std::erase_if(halves, [](const Multiline& half) { return half.GetPointCount() < 2; });
        m_Sections.insert(m_Sections.erase(place), halves.begin(), halves.end());
        return junction;
    }

    double BeyondBand(const GPointDouble& p) const { return m_Border.m_Locator.DistanceTo(p) - m_Border.m_Band; }

    // A segment near the given one with an end on each side of the contour.
    std::optional<std::size_t> FindBracket(const std::vector<GPointDouble>& points, std::size_t segment) const {
        for (int step = 0; step < MostSearchSteps && segment + 1 < points.size(); ++step) {
            const double first = BeyondBand(points[segment]), second = BeyondBand(points[segment + 1]);
            if (first * second <= 0.0) return segment;
            const bool goesBack = std::abs(second) > std::abs(first);
            if (goesBack && segment == 0) break;
            segment = goesBack ? segment - 1 : segment + 1;
        }
        return std::nullopt;
    }

    // By regula falsi.
    GPointDouble PointAtBand(GPointDouble a, GPointDouble b) const {
        double atA = BeyondBand(a), atB = BeyondBand(b);
        GPointDouble p = a;
        for (int step = 0; step < MostSearchSteps && atA != atB; ++step) {
            p = a + (b - a) * (atA / (atA - atB));
            const double atP = BeyondBand(p);
            if (std::abs(atP) < s_AbsoluteAccuracy) break;
            if (atP * atA < 0.0)
                b = p, atB = atP;
            else
                a = p, atA = atP;
        }
        return p;
    }

    Border& m_Border;
    const int m_Side;
    BorderEndPlane& m_Plane;
    const double m_Reach;  // from the origin; farther off the plane says nothing
    BorderLines m_Sections, m_Runs;
};

void CutEnd(Border& border, int side) {
    const BorderEnd& end = border.m_EndPoints[side];
    if (end.LineVertex < 0) return;
    Border*& neighbour = side == BorderSide::Start ? border.m_Prev : border.m_Next;
    if (!neighbour) return;
    if (neighbour->m_EndPoints[1 - side].LineVertex < 0) {
        // It has no contour, so its own thread doesn't look at the link.
        Border*& back = side == BorderSide::Start ? neighbour->m_Next : neighbour->m_Prev;
        if (back == &border) back = nullptr;
        neighbour = nullptr;
    }

    BorderEndPlane& plane = border.m_EndPlanes[side];
    const bool isFreeEnd = PlaceEndPlane(border, neighbour, side, plane);
    if (!plane.Exists()) return;
    const GPointDouble& contourEnd = end.Line->GetPoint(side == BorderSide::Start ? 0 : end.Line->GetPointCount() - 1);
    plane.Offset = std::max(0.0, plane.HeightOf(contourEnd));

    EndCut cut(border, side);
    for (const Multiline& line : border.m_Pieces) cut.Cut(line);
    cut.Distribute(isFreeEnd);
}

// ---- Gaps

// The parameter so far along a line from another, forwards or backwards; nothing when the line ends before.
std::optional<double> WalkAlong(const Multiline& line, double from, double distance, bool forwards) {
    const double last = line.GetPointCount() - 1;
    while (forwards ? from < last : from > 0.0) {
        const double vertex = forwards ? std::floor(from) + 1.0 : std::ceil(from) - 1.0;
        const auto segment = unsigned(std::min(from, vertex));
        const double left = std::abs(vertex - from) * (line[segment + 1] - line[segment]).Length();
        if (distance <= left) return left > 0.0 ? from + (vertex - from) * distance / left : from;
        distance -= left;
        from = vertex;
    }
    return std::nullopt;
}

// The plane that stands in the gap beyond one side of a piece, at most so far from it.
std::optional<BorderEndPlane> MakeGapPlane(const Border& border, const Multiline& piece, int side, double standOff) {
    const bool isAfterPiece = side == BorderSide::End;
    const GPointDouble& tip = EndPointOf(piece, side);
    const BorderEnd end = ComputeBorderEnd(border, border.m_SmoothLine, {piece}, side);
    const double onCap = (end.Point - tip).Length();
    const auto parameter =
        WalkAlong(border.m_SmoothLine, border.m_Locator.ParameterOnPolyline(end.Point), onCap, isAfterPiece);
    if (!parameter) return std::nullopt;

    const GPointDouble foot = border.m_Locator.PointAt(*parameter);
    BorderEndPlane plane;
    plane.Normal =
        DirectionAcross(TangentAt(border.m_SmoothLine, *parameter), tip - foot) * (isAfterPiece ? -1.0 : 1.0);
    plane.Origin = foot + plane.Normal * std::min(0.0, onCap - standOff);
    plane.Offset = plane.HeightOf(tip);

    plane.Lines = SectionNearOrigin(border, plane, 2.0 * border.m_Band);
    std::erase_if(plane.Lines, [&](const Multiline& line) { return Dot(tip - line[0], tip - foot) <= 0.0; });
    plane.IsFreeEnd = !plane.Lines.empty();
    ChainBorderLines(plane.Lines, &plane.Origin, !isAfterPiece);
    return plane;
}

void MoveEnds(BorderLines& lines, const GPointDouble from, const GPointDouble& to) {
    for (Multiline& line : lines)
        for (const unsigned i : {0u, line.GetPointCount() - 1})
            if ((line[i] - from).Length() <= s_AbsoluteAccuracy) {
                line[i] = to;
                line.InvalidateCache();
            }
}

}  // namespace

// Each of the two has measured to its own line. The tiny step between their junctions would leave slivers and folds.
void ShareJunctionWithNext(Border& border) {
    Border* const next = border.m_Next;
    if (!next || next->m_Prev != &border || border.m_Pieces.empty() || next->m_Pieces.empty()) return;
    const GPointDouble own = border.m_Pieces.back().GetLastPoint(), other = next->m_Pieces.front().GetFirstPoint();
    if ((other - own).Length() > border.m_Band / 20.0) return;

    // The one nearer to the line gives way, so that its section only grows.
    const GPointDouble& lineEnd = border.m_SmoothLine.GetLastPoint();
    const bool ownMoves = (own - lineEnd).Length() < (other - lineEnd).Length();
    Border& moving = ownMoves ? border : *next;
    for (BorderLines* const lines :
         {&moving.m_Pieces, &moving.m_EndPlanes[ownMoves ? BorderSide::End : BorderSide::Start].Lines})
        MoveEnds(*lines, ownMoves ? own : other, ownMoves ? other : own);
}

void CutAtPieceGaps(Border& border) {
    for (std::size_t i = 0; i + 1 < border.m_Pieces.size(); ++i) {
        const Multiline &before = border.m_Pieces[i], &after = border.m_Pieces[i + 1];
        const double gap = JunctionBetween(before, after, 100).GetLength();
        if (gap <= border.m_Owner->m_ReconstructionDist) continue;

        const double standOff =
            std::min(Border::m_EndCutRatio * border.m_Band, 0.5 * gap - Border::m_MarginRatio * border.m_Band);
        const auto first = MakeGapPlane(border, before, BorderSide::End, standOff);
        const auto second = MakeGapPlane(border, after, BorderSide::Start, standOff);
        if (!first || !second) {
            border.m_GapPlanes.clear();
            border.m_Pieces.clear();
            border.m_CleaningLines = std::exchange(border.m_ContourLines, {});
            return;
        }
        border.m_GapPlanes.insert(border.m_GapPlanes.end(), {*first, *second});
    }
}

void ComputeBorderPieces(Border& border) {
    for (const Multiline& line : border.m_ContourLines) border.m_Pieces.push_back(line.Clone());
    if (border.m_Pieces.empty() || border.m_SmoothLine.IsClosed()) return;
    CutEnd(border, BorderSide::Start);
    CutEnd(border, BorderSide::End);
    CutAtPieceGaps(border);
}

}  // namespace kyl::Algo::Deformation
