// Services on the polylines of borders: places and directions on a line, greedy chaining by nearest ends, and the
// records of where a contour ends.
#include <algorithm>
#include <deque>
#include <ranges>

#include "kyl/algo/approximation/MultilineTangentMeanOnPoint.h"
#include "kyl/algo/deformation/borders/KylSetBorders_internal.h"
#include "kyl/algo/fusion/UJoinLine.h"
#include "kyl/data/surface/MeshCore.h"

namespace kyl::Algo::Deformation {

using Math::Utility::s_AbsoluteAccuracy;

namespace {

// Where the foot of p lies on the line from a to b: 0 at a, 1 at b. 0 when they coincide.
double FootParameter(const GPointDouble& p, const GPointDouble& a, const GPointDouble& b) {
    const double square = (b - a).SquareLength();
    return square > 0.0 ? Dot(p - a, b - a) / square : 0.0;
}

}  // namespace

// ---- Places and directions

double LineLocator::DistanceTo(const GPointDouble& p) const {
    const auto nearest = m_Tree.FindNearest(p);
    return nearest ? std::sqrt(nearest->SquareDistance) : std::numeric_limits<double>::infinity();
}

double LineLocator::ParameterOnPolyline(const GPointDouble& p) const {
    const auto nearest = m_Tree.FindNearest(p);
    if (!nearest) return 0.0;
    const std::uint32_t i = nearest->Segment;
    return i + std::clamp(FootParameter(p, m_Tree.GetPoints()[i], m_Tree.GetPoints()[i + 1]), 0.0, 1.0);
}

GPointDouble LineLocator::PointAt(double parameter) const {
    const std::vector<GPointDouble>& points = m_Tree.GetPoints();
    const auto i = std::size_t(parameter);
    return i + 1 >= points.size() ? points.back() : points[i] + (points[i + 1] - points[i]) * (parameter - double(i));
}

bool BorderEndPlane::HoldsContourEnd(const GPointDouble& p) const {
    return Exists() && std::abs(HeightOf(p) - Offset) <= s_AbsoluteAccuracy;
}

GVector3 TangentAt(const Multiline& line, double parameter) {
    const auto segment = std::uint32_t(parameter);
    const auto [tangent, code] =
        Approximation::MultilineTangentMeanOnPoint::Compute({line, segment, parameter - segment, true});
    return tangent;
}

const GPointDouble& EndPointOf(const Multiline& line, int side) {
    return side == BorderSide::Start ? line.GetFirstPoint() : line.GetLastPoint();
}

GVector3 DirectionAcross(const GVector3& tangent, const GVector3& toContour) {
    const GVector3 unit = toContour.Normalized();
    return Cross(unit, Cross(tangent, unit)).Normalized();
}

Multiline JunctionBetween(const Multiline& from, const Multiline& to, int pointCount) {
    return Fusion::UJoinLine(from, to, BorderSide::End, BorderSide::Start, /*planar=*/0, nullptr, /*shapeFactor=*/1.0)
        .GetJunctionLine(pointCount);
}

// ---- Chains

bool IsBadJunction(const Multiline& a, const Multiline& b, bool aStart, bool bStart) {
    const unsigned i = aStart ? 0 : a.GetPointCount() - 1, j = bStart ? 0 : b.GetPointCount() - 1;
    // All three in the direction of a. A smooth continuation has a sum near 2, and a cosine near 1; a hairpin 0 and -1,
    // and a line that begins before the other one ends -2 and 1.
    GVector3 gap = (b[j] - a[i]) * (aStart ? -1.0 : 1.0);
    if (gap.Normalize() <= s_AbsoluteAccuracy) gap = {};  // rounding has no direction
    const GVector3 alongA = TangentAt(a, i), alongB = TangentAt(b, j) * (aStart == bStart ? -1.0 : 1.0);
    const double sum = Dot(alongA, gap) + Dot(alongB, gap), cosine = Dot(alongA, alongB);
    const bool isHairpin = std::abs(sum) < 0.1 && cosine < -0.8, foldsBack = sum < -1.5 && cosine > 0.9;
    return isHairpin || foldsBack;
}

bool MatchChainEnds(const BorderLines& chain, const Multiline& candidate, bool checkJunction, ChainMatch& best) {
    if (candidate.IsClosed()) return false;
    bool isBetter = false;
    for (const bool atFront : {true, false}) {
        const Multiline& outer = atFront ? chain.front() : chain.back();
        const GPointDouble& end = atFront ? outer.GetFirstPoint() : outer.GetLastPoint();
        for (const bool first : {true, false}) {
            const double square = ((first ? candidate.GetFirstPoint() : candidate.GetLastPoint()) - end).SquareLength();
            if (square < best.SquareGap && !(checkJunction && IsBadJunction(outer, candidate, atFront, first))) {
                best = {square, atFront, first};
                isBetter = true;
            }
        }
    }
    return isBetter;
}

void ClipEnd(std::deque<GPointDouble>& points, const BorderEndPlane& plane) {
    while (points.size() >= 2 && plane.HeightOf(points.back()) < -s_AbsoluteAccuracy) {
        const GPointDouble before = points[points.size() - 2];
        const double height = plane.HeightOf(before);
        if (height > s_AbsoluteAccuracy)
            points.back() = before + (points.back() - before) * (height / (height - plane.HeightOf(points.back())));
        else
            points.pop_back();
    }
}

void TrimOvershoot(std::deque<GPointDouble>& loop) {
    BorderEndPlane start;
    start.Origin = loop[0];
    start.Normal = (loop[0] - loop[1]).Normalized();
    ClipEnd(loop, start);
}

void ExtendChain(BorderLines& chain, Multiline line, const ChainMatch& match) {
    if (match.MustTurn()) line.Reverse();
    chain.insert(match.AtFront ? chain.begin() : chain.end(), line);
}

void ChainBorderLines(BorderLines& lines, const GPointDouble* reference, bool startAtReference) {
    BorderLines open, closed, chain;
    for (const Multiline& line : lines) (line.IsClosed() ? closed : open).push_back(line);
    while (!open.empty()) {
        ChainMatch match;
        std::size_t best = 0;
        for (std::size_t i = 0; i < open.size() && !chain.empty(); ++i)
            if (MatchChainEnds(chain, open[i], false, match)) best = i;
        ExtendChain(chain, open[best], match);
        open.erase(open.begin() + std::ptrdiff_t(best));
    }

    if (reference && !chain.empty()) {
        const double toFirst = (chain.front().GetFirstPoint() - *reference).SquareLength();
        const double toLast = (chain.back().GetLastPoint() - *reference).SquareLength();
        if (startAtReference ? toFirst > toLast : toLast > toFirst) {
            std::ranges::reverse(chain);
            for (Multiline& line : chain) line.Reverse();
        }
    }
    chain.insert(startAtReference ? chain.end() : chain.begin(), closed.rbegin(), closed.rend());
    lines = std::move(chain);
}

namespace {

// A copy of a loop whose ends all but meet, or pass each other; empty when they don't.
Multiline CloseLoop(const Multiline& line, double reach) {
    if ((line.GetLastPoint() - line.GetFirstPoint()).Length() > reach) return {};
    const std::vector<GPointDouble>& points = line.Convert().GetPoints();
    std::deque<GPointDouble> loop(points.begin(), points.end());
    Multiline closed = line.Clone();
    if (IsBadJunction(line, line, false, true)) {
        TrimOvershoot(loop);
        if (loop.size() < 3) return {};
        closed = Multiline(std::vector(loop.begin(), loop.end()));
        if (!closed.IsClosed() && IsBadJunction(closed, closed, false, true)) return {};
    }
    closed.Close();
    return closed.IsClosed() ? closed : Multiline();
}

}  // namespace

void KylSetBordersInternal::ChainOpenBorders() {
    // As far as the caps of two ends reach together, and a twentieth more.
    const double reach = m_ReconstructionDist * 2.0 * Border::m_EndCutRatio * 1.05;
    const auto link = [](Border* a, Border* b) { a->m_Next = b, b->m_Prev = a; };

    std::deque<Border*> open;
    for (const auto& border : m_Borders) {
        border->m_Prev = border->m_Next = nullptr;  // others may have come in between
        if (!border->m_SmoothLine.IsClosed()) open.push_back(border.get());
    }
    while (!open.empty()) {
        Border *first = open.front(), *last = first;
        open.pop_front();
        for (;;) {
            const BorderLines ends{first->m_SmoothLine, last->m_SmoothLine};
            ChainMatch match{.SquareGap = reach * reach};
            Border* best = nullptr;
            for (Border* const candidate : open | std::views::reverse)
                if (MatchChainEnds(ends, candidate->m_SmoothLine, true, match)) best = candidate;
            if (!best) break;
            std::erase(open, best);
            if (match.MustTurn()) best->Turn();
            if (match.AtFront)
                link(best, std::exchange(first, best));
            else
                link(std::exchange(last, best), best);
        }
        // Around a single line, all iso-lines farther from it than half the gap are closed: three of the bands that are
        // usually tried.
        if (first == last) {
            const Multiline closed = CloseLoop(first->m_SmoothLine, 1.25 * m_ReconstructionDist);
            if (!closed.IsEmpty()) first->m_SmoothLine = closed;
            continue;
        }
        const Multiline &tail = last->m_SmoothLine, &head = first->m_SmoothLine;
        if ((tail.GetLastPoint() - head.GetFirstPoint()).Length() < reach && !IsBadJunction(tail, head, false, true))
            link(last, first);
    }
}

// ---- Ends

namespace {

// Walks the contour inwards from one side, over the cap, to the first vertex beyond it. False when the contour has
// left the cap before that line begins.
bool LeaveCap(const Border& border, const GPointDouble& centre, const BorderLines& contour, int side, BorderEnd& end) {
    // On the cap the line's end is its nearest point. That holds whatever the contour's own error is.
    const auto isOnCap = [&](const GPointDouble& p) {
        const double distance = border.m_Locator.DistanceTo(p);
        return (p - centre).SquareLength() < distance * distance * (1.0 + 1e-5);
    };
    const auto inwards = [side](std::size_t k, std::size_t count) {
        return side == BorderSide::Start ? k : count - 1 - k;
    };
    for (std::size_t k = 0; k < contour.size(); ++k) {
        const Multiline& line = contour[inwards(k, contour.size())];
        for (unsigned step = 0; step < line.GetPointCount(); ++step) {
            const auto i = unsigned(inwards(step, line.GetPointCount()));
            const bool onCap = isOnCap(line[i]);
            if (!onCap && step > 0) {
                end.Param = std::max(0.0, FootParameter(centre, end.Point, line[i]));
                end.Point += (line[i] - end.Point) * std::min(end.Param, 1.0);
                return true;
            }
            end.Point = line[i];
            end.Line = &line.Convert();
            end.LineVertex = int(i);
            if (!onCap) return false;
        }
    }
    return true;
}

}  // namespace

BorderEnd ComputeBorderEnd(const Border& border, const Multiline& line, const BorderLines& contour, int side) {
    const bool isStart = side == BorderSide::Start;
    const int last = int(line.GetPointCount()) - 1;
    BorderEnd end;
    end.Owner = &border;
    end.PolylineVertex = isStart ? 0 : last;
    double parameter = end.PolylineVertex;
    GPointDouble foot = EndPointOf(line, side);
    if (!LeaveCap(border, foot, contour, side, end)) {
        // The direction is taken at the foot: the next vertex may be as far as the line is long.
        const LineLocator locator(line);
        parameter = locator.ParameterOnPolyline(end.Point);
        foot = locator.PointAt(parameter);
        const int vertex = int(parameter);
        const bool isAtVertex = (foot - line[unsigned(vertex)]).Length() <= s_AbsoluteAccuracy;
        end.PolylineVertex = isAtVertex ? vertex : std::clamp(vertex + (isStart ? 1 : -1), 0, last);
    }
    end.Direction = DirectionAcross(TangentAt(line, parameter), end.Point - foot) * (isStart ? 1.0 : -1.0);
    return end;
}

void ComputeBorderEnds(Border& border) {
    if (border.m_ContourLines.empty() || border.m_SmoothLine.IsClosed()) return;
    for (const int side : {BorderSide::Start, BorderSide::End})
        border.m_EndPoints[side] = ComputeBorderEnd(border, border.m_SmoothLine, border.m_ContourLines, side);
}

}  // namespace kyl::Algo::Deformation
