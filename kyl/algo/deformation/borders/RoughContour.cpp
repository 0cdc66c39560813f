// The contour of a border is an iso-line of the distance to its line, traced on a copy of the triangles near it. Five
// distances are tried, from the reconstruction distance down to its half. A closed line takes the first that gives a
// closed contour, but rather a narrower one that frees its band, and whose joint needn't cross itself; where there are
// thin walls or other rims it goes on down to a sixteenth. If a hole breaks them all, it goes on as an open line
// without that stretch. Beside an open line the iso-lines may be broken by holes, and run on both sides: each covers an
// interval of the line, weighted interval scheduling picks those that make the longest contour, and the distance with
// the longest one wins. The triangles under the other iso-lines are removed, which parts the band from what lies
// beyond.
#include <algorithm>
#include <cassert>
#include <limits>
#include <numbers>
#include <optional>
#include <utility>

#include "kyl/algo/deformation/borders/KylSetBorders_internal.h"
#include "kyl/algo/deformation/FacingPoints_internal.h"
#include "kyl/algo/section/GradientLines_internal.h"
#include "kyl/algo/section/LineDistance_internal.h"
#include "kyl/algo/selection/IndexSets.h"
#include "kyl/algo/selection/SelectTrianglesWithMultiline.h"
#include "kyl/data/line/ProjectPointOnClosestMultiline.h"
#include "kyl/data/surface/FloodTriangles.h"
#include "kyl/data/surface/GetSubMesh.h"
#include "kyl/data/surface/GPolyhedron.h"
#include "kyl/data/surface/query/ProjectPointOnMesh.h"
#include "kyl/math/Scalars_internal.h"
#include "kyl/partition/selection/triangle/SelPrcTriPipe.h"

namespace kyl::Algo::Deformation {

using Math::Utility::s_AbsoluteAccuracy;
using Projection::ProjectPointOnMesh;

namespace {

constexpr double Narrowing = 0.8408964152537145;  // 2^(-1/4): four steps halve the band
constexpr double BandSlack = 1e-5;                // lets the last of them pass, however it is rounded

GPointDouble MiddleOf(const Multiline& line, unsigned segment) {
    return line[segment] + (line[segment + 1] - line[segment]) * 0.5;
}

void AddTrianglesUnder(const Multiline& line, const Mesh& mesh, std::vector<Triangle*>& triangles) {
    for (unsigned i = 0; i + 1 < line.GetPointCount(); ++i) {
        const auto [foot, code] = ProjectPointOnMesh::Compute({mesh, MiddleOf(line, i)});
        if (code == ProjectPointOnMesh::ExitCode::Success && foot.ProjectionTriangle)
            triangles.push_back(foot.ProjectionTriangle);
    }
}

// Whether a line runs along free edges only, and so parts nothing.
bool IsOnRim(const Multiline& line, const Mesh& mesh) {
    for (unsigned i = 0; i + 1 < line.GetPointCount(); ++i) {
        const Triangle* const t = ProjectPointOnMesh::Compute({mesh, MiddleOf(line, i)}).Output.ProjectionTriangle;
        const int a = t ? t->FindVertexIndexAt(line[i]) : -1, b = t ? t->FindVertexIndexAt(line[i + 1]) : -1;
        if (a < 0 || b < 0 || t->Neighbor[b == Data::Primitive::NextCorner(a) ? a : b]) return false;
    }
    return true;
}

class IsoLineTracer {
public:
    explicit IsoLineTracer(const Border& border)
        : m_Mesh(border.m_LocalMesh.Convert()),
          m_Distance({border.m_SmoothLine}),
          m_Leftmost(std::ranges::min(border.m_SmoothLine.Convert().GetPoints(), {}, &GPointDouble::x)) {}

    BorderLines LongestFirstAt(double distance) const {
        const MeshVertex seed(m_Leftmost - GVector3::XDir * distance);  // no other point of the line is nearer to it
        const auto traced = Section::TraceIsoLines(m_Mesh, m_Distance, seed, {.Accuracy = s_AbsoluteAccuracy});
        if (!traced) return {};
        std::vector<std::pair<double, GMultiLine*>> byLength;
        for (GMultiLine* const line : *traced) byLength.emplace_back(line->GetLength(), line);
        std::ranges::stable_sort(byLength, std::greater(), [](const auto& entry) { return entry.first; });
        BorderLines lines;
        for (const auto& [length, line] : byLength) lines.emplace_back(std::move(*line));
        return lines;
    }

private:
    const GPolyhedron& m_Mesh;
    Section::LineDistance m_Distance;
    GPointDouble m_Leftmost;
};

// The open iso-lines of one distance, by their place along an open line.
struct Trial {
    BorderLines Contour;
    BorderLines AtStart, AtEnd;  // on the caps
    BorderLines Rejected;
    bool SpansLine = false;  // in one piece
};

// The place of a contour's end along the line: whole at a vertex, which rounding may miss.
double PlaceOfEnd(const GPointDouble& end, const LineLocator& locator) {
    const double place = locator.ParameterOnPolyline(end), vertex = std::round(place);
    return (locator.PointAt(place) - locator.PointAt(vertex)).Length() <= s_AbsoluteAccuracy ? vertex : place;
}

Trial ClassifyContourLines(const BorderLines& isoLines, const LineLocator& locator) {
    Trial trial;
    std::vector<ContourInterval> intervals;
    for (Multiline line : isoLines) {
        if (line.IsClosed()) continue;
        double start = PlaceOfEnd(line.GetFirstPoint(), locator), end = PlaceOfEnd(line.GetLastPoint(), locator);
        if (start > end) {
            line.Reverse();
            std::swap(start, end);
        }
        if (start != end)
            intervals.push_back({line, start, end, line.GetLength()});
        else
            (start == 0.0                     ? trial.AtStart
             : end == locator.LastParameter() ? trial.AtEnd
                                              : trial.Rejected)
                .push_back(line);
    }
    std::ranges::stable_sort(intervals, {}, [](const ContourInterval& i) { return std::pair(i.start, -i.end); });

    const std::vector<std::size_t> chain = ComputeBestChain(intervals);
    for (std::size_t i = 0; i < intervals.size(); ++i)
        (std::ranges::binary_search(chain, i) ? trial.Contour : trial.Rejected).push_back(intervals[i].line);
    trial.SpansLine =
        chain.size() == 1 && intervals[chain[0]].start == 0.0 && intervals[chain[0]].end == locator.LastParameter();
    return trial;
}

// Whether the closed iso-lines beside a closed line all follow it the whole way round. Else the band reaches into a
// bore, or over a neck of the surface, and would hang on there when it is cut along the longest one.
bool FreesBand(const BorderLines& isoLines, double lineLength, double distance) {
    const double shortest = 0.9 * (lineLength - 2.0 * std::numbers::pi * distance);  // on the inner side of a circle
    return std::ranges::none_of(isoLines,
                                [&](const Multiline& line) { return line.IsClosed() && line.GetLength() < shortest; });
}

// Whether an iso-line comes near all of the line, but for its sharpest tips. Where the triangles are larger than the
// band, the iso-lines on both sides of the line may run into one, which turns back somewhere.
bool FollowsAll(const Multiline& line, const Multiline& isoLine, double distance) {
    constexpr double Near = 3.0;         // in distances: beside a corner of 40 degrees
    constexpr double MostMissed = 0.05;  // of the line's length: corners may be cut off
    const LineLocator locator(isoLine);
    double missed = 0.0;
    for (unsigned i = 0; i + 1 < line.GetPointCount(); ++i)
        if (locator.DistanceTo(MiddleOf(line, i)) > Near * distance) missed += (line[i + 1] - line[i]).Length();
    return missed <= MostMissed * line.GetLength();
}

// How the longest iso-line serves as the contour of a closed line.
struct Fitness {
    enum : int {
        None = 0,
        IsClosed = 1,
        FreesBand = 2,
        Best = 3,  // and the joint needn't cross itself
    };
};

int FitnessOf(const BorderLines& isoLines, const Multiline& line, double distance) {
    if (!isoLines[0].IsClosed() || !FollowsAll(line, isoLines[0], distance)) return Fitness::None;
    if (!FreesBand(isoLines, line.GetLength(), distance)) return Fitness::IsClosed;
    Multiline contour = isoLines[0].Clone(), end = WithoutLongSegments(line, distance);
    GMultiLine::Orient(contour.Convert(), end.Convert(), nullptr, nullptr, nullptr);
    const bool crosses = StripBetween(contour, end).Convert().HasSelfIntersection(nullptr, nullptr);
    return crosses ? Fitness::FreesBand : Fitness::Best;
}

// Whether a narrower iso-line runs on the other side of the line than the contour that it would replace.
bool ChangesSide(const Multiline& isoLine, const std::vector<LineLocator>& contour, double band) {
    double sum = 0.0;
    for (const GPointDouble& p : isoLine) {
        double nearest = std::numeric_limits<double>::max();
        for (const LineLocator& line : contour) nearest = std::min(nearest, line.DistanceTo(p));
        sum += nearest;
    }
    return sum > band * isoLine.GetPointCount();
}

// How far the points run before they come level with the end of a line, which goes on to "next".
double LengthBehind(const std::vector<GPointDouble>& points, const GPointDouble& end, const GPointDouble& next) {
    const auto height = [&](std::size_t i) { return Dot(points[i] - end, next - end); };
    double length = 0.0;
    for (std::size_t i = 0; i + 1 < points.size() && height(i) < 0.0; ++i) {
        const double share = height(i + 1) <= 0.0 ? 1.0 : height(i) / (height(i) - height(i + 1));
        length += share * (points[i + 1] - points[i]).Length();
    }
    return length;
}

// Without the caps, which would favour wide bands.
double LengthBeside(const BorderLines& contour, const Multiline& line) {
    double length = 0.0;
    for (const Multiline& piece : contour) length += piece.GetLength();
    std::vector<GPointDouble> backwards = contour.back().Convert().GetPoints();
    std::ranges::reverse(backwards);
    return length - LengthBehind(contour.front().Convert().GetPoints(), line[0], line[1]) -
           LengthBehind(backwards, line.GetLastPoint(), line[line.GetPointCount() - 2]);
}

// A closed line less the stretch that the longest iso-line beside it doesn't follow. Nothing when that is half of it.
std::optional<Multiline> WithoutGap(const Multiline& ring, const LineLocator& locator, const BorderLines& isoLines) {
    if (isoLines.empty() || isoLines[0].GetLength() < 0.5 * ring.GetLength()) return {};
    const Multiline& longest = isoLines[0];
    const auto parameterOf = [&](unsigned i) { return locator.ParameterOnPolyline(longest[i]); };
    const double lap = locator.LastParameter(), middle = parameterOf(longest.GetPointCount() / 2);
    double start = parameterOf(0), end = parameterOf(longest.GetPointCount() - 1);
    const auto wayTo = [lap](double from, double to) { return to < from ? to - from + lap : to - from; };
    if (wayTo(start, middle) > wayTo(start, end)) std::swap(start, end);  // it runs against the line

    std::vector<GPointDouble> points{locator.PointAt(start)};
    for (double i = std::floor(start) + 1.0; i < start + wayTo(start, end); ++i)
        points.push_back(locator.PointAt(i < lap ? i : i - lap));
    points.push_back(locator.PointAt(end));
    Multiline open(points);
    return open.IsClosed() || open.GetPointCount() < 2 ? std::nullopt : std::optional(open);
}

// Puts the lines on a cap before or behind the contour, in the order in which they continue it.
void AddCapLines(Border& border, BorderLines cap, int side) {
    BorderLines& contour = border.m_ContourLines;
    const bool isStart = side == BorderSide::Start;
    const GPointDouble end = EndPointOf(isStart ? contour.front() : contour.back(), side);
    const GPointDouble foot = border.m_Locator.PointAt(border.m_Locator.ParameterOnPolyline(end));
    const GPointDouble besideLineEnd = end + (EndPointOf(border.m_SmoothLine, side) - foot);
    ChainBorderLines(cap, &besideLineEnd, !isStart);
    contour.insert(isStart ? contour.begin() : contour.end(), cap.begin(), cap.end());
}

double GapLength(const Multiline& from, const Multiline& to, double reconstructionDistance) {
    const double straight = (to.GetFirstPoint() - from.GetLastPoint()).Length();
    return straight > reconstructionDistance ? straight : JunctionBetween(from, to, 20).GetLength();
}

// A short line stays where it helps to cross a small gap, or lies close to a long one at an end of the contour.
bool IsWorthKeeping(const BorderLines& lines, std::size_t i, double distance) {
    const auto isLong = [&](const Multiline& line) { return line.GetLength() >= distance / 3.0; };
    if (isLong(lines[i])) return true;
    if (lines.size() == 1) return false;
    const double length = lines[i].GetLength();
    if (i == 0) return isLong(lines[1]) && GapLength(lines[0], lines[1], distance) <= 2.0 * length;
    if (i + 1 == lines.size())
        return isLong(lines[i - 1]) && GapLength(lines[i - 1], lines[i], distance) <= 2.0 * length;
    return GapLength(lines[i - 1], lines[i + 1], distance) <= std::min(5.0 * length, distance);
}

}  // namespace

std::vector<std::size_t> ComputeBestChain(const std::vector<ContourInterval>& intervals) {
    assert(std::ranges::is_sorted(intervals, {}, &ContourInterval::start));
    const std::size_t count = intervals.size();
    const auto firstClearOf = [&](std::size_t i) {
        return std::size_t(std::ranges::upper_bound(intervals, intervals[i].end, {}, &ContourInterval::start) -
                           intervals.begin());
    };
    std::vector<double> bestLength(count + 1, 0.0);  // of the intervals from this one on
    const auto withIt = [&](std::size_t i) { return intervals[i].length + bestLength[firstClearOf(i)]; };
    for (std::size_t i = count; i-- > 0;) bestLength[i] = std::max(withIt(i), bestLength[i + 1]);

    std::vector<std::size_t> chain;
    for (std::size_t i = 0; i < count;) {
        const bool isTaken = withIt(i) >= bestLength[i + 1];
        if (isTaken) chain.push_back(i);
        i = isTaken ? firstClearOf(i) : i + 1;
    }
    return chain;
}

void Border::BuildLocalMesh(Mesh& mesh) {
    using Partition::Selection::SelPrcTriPipe;
    const double distance = m_Owner->m_ReconstructionDist, length = m_SmoothLine.GetLength();
    if (!std::isfinite(length) || length <= s_AbsoluteAccuracy) return;

    // Only what hangs together with the triangles close to the line: not another sheet that passes within the distance.
    const auto [close, selectionCode] =
        Selection::SelectTrianglesWithMultiline::Compute({mesh, m_Line, distance / 6.0});
    if (close.SelectedTriangles.empty()) return;
    const std::vector<Triangle*> seeds = Selection::IndicesToTriangles(mesh, close.SelectedTriangles);
    SelPrcTriPipe pipe(mesh.Convert(), m_SmoothLine.Convert(), distance, SelPrcTriPipe::Touching);
    const std::vector<Triangle*> near = Data::Surface::FloodTriangles(seeds, [&pipe](const Triangle& from, int edge) {
        pipe.m_Selected.clear();
        pipe.CompSelected(from.Neighbor[edge], nullptr, nullptr);
        return !pipe.m_Selected.empty();
    });
    const auto [part, code] =
        MeshToolbox::GetSubMesh::Compute({mesh, Selection::TrianglesToIndices(near), /*KeepTextures=*/false});
    // A line that has mesh beside less than a thousandth of its length, as one with a stray point, would get a joint of
    // any size.
    if (part.ExtractedMesh.ComputeSurface() >= length * distance / 1000.0) m_LocalMesh = part.ExtractedMesh;
}

double Border::NarrowestBand() const {
    return m_SmoothLine.IsClosed() ? m_Owner->m_ReconstructionDist / 16.0 : m_Owner->m_HalfReconstructionDist;
}

std::vector<Triangle*> Border::ComputeRoughCleaningContour(const Mesh& mesh) {
    if (m_LocalMesh.IsEmpty()) return {};
    const double widest = m_Band > 0.0 ? m_Band * Narrowing : m_Owner->m_ReconstructionDist;
    const double floor = std::max(BandSlack, NarrowestBand() - BandSlack);
    // What lies beyond the band on the other side of an open line has been parted from it already.
    std::vector<LineLocator> wider;
    if (!m_SmoothLine.IsClosed())
        for (const Multiline& line : m_ContourLines) wider.emplace_back(line);
    const double widerBand = std::exchange(m_Band, 0.0);
    m_ContourLines.clear();

    const IsoLineTracer tracer(*this);
    Trial best;
    double bestLength = -1.0;
    int bestFitness = Fitness::None;
    for (double distance = widest; distance > floor && !best.SpansLine; distance *= Narrowing) {
        BorderLines isoLines = tracer.LongestFirstAt(distance);
        std::erase_if(isoLines, [&](const Multiline& line) { return IsOnRim(line, mesh); });
        if (!wider.empty())
            std::erase_if(isoLines, [&](const Multiline& line) { return ChangesSide(line, wider, widerBand); });
        if (isoLines.empty()) continue;
        if (m_SmoothLine.IsClosed()) {
            const int fitness = FitnessOf(isoLines, m_SmoothLine, distance);
            const bool isUsual = distance > m_Owner->m_HalfReconstructionDist - BandSlack;
            if (fitness > bestFitness && (isUsual || fitness == Fitness::Best)) {
                bestFitness = fitness;
                m_ContourLines = {isoLines[0]};
                m_Band = distance;
            }
            if (!m_ContourLines.empty())
                m_CleaningLines.clear();
            else if (isUsual)
                m_CleaningLines = isoLines;
            if (fitness == Fitness::Best) return {};
            continue;
        }
        Trial trial = ClassifyContourLines(isoLines, m_Locator);
        if (trial.Contour.empty()) continue;
        const double beside = LengthBeside(trial.Contour, m_SmoothLine);
        if (trial.SpansLine || beside > bestLength) {
            best = std::move(trial);
            bestLength = beside;
            m_Band = distance;
        }
    }
    if (!m_ContourLines.empty()) return {};
    if (best.Contour.empty()) {
        if (!m_SmoothLine.IsClosed() || widest < m_Owner->m_ReconstructionDist) return {};
        if (m_Line.IsClosed()) {
            const std::optional<Multiline> open = WithoutGap(m_SmoothLine, m_Locator, m_CleaningLines);
            if (!open) return {};
            m_SmoothLine = *open;
        } else {  // a loop that was closed over a hole of the mesh
            ResetWorkingLine();
        }
        MeasureWorkingLine();
        return ComputeRoughCleaningContour(mesh);
    }

    m_ContourLines = best.Contour;
    AddCapLines(*this, best.AtStart, BorderSide::Start);
    AddCapLines(*this, best.AtEnd, BorderSide::End);
    std::vector<Triangle*> under = PruneShortPieces(*this, mesh);
    // Where the contour turns a corner along edges, another line may cut that corner, and parts nothing.
    const std::vector<LineLocator> contour(m_ContourLines.begin(), m_ContourLines.end());
    const auto isOnContour = [&](const GPointDouble& p) {
        return std::ranges::any_of(contour,
                                   [&](const LineLocator& line) { return line.DistanceTo(p) <= s_AbsoluteAccuracy; });
    };
    for (const Multiline& line : best.Rejected)
        if (!std::all_of(line.begin(), line.end(), isOnContour)) AddTrianglesUnder(line, mesh, under);
    return under;
}

std::vector<Triangle*> PruneShortPieces(Border& border, const Mesh& mesh) {
    BorderLines& lines = border.m_ContourLines;
    std::vector<Triangle*> under;
    for (std::size_t before = 0; before != lines.size();) {
        before = lines.size();
        for (std::size_t i = before; i-- > 0;) {
            if (IsWorthKeeping(lines, i, border.m_Owner->m_ReconstructionDist)) continue;
            AddTrianglesUnder(lines[i], mesh, under);
            lines.erase(lines.begin() + std::ptrdiff_t(i));
        }
    }
    return under;
}

std::vector<Triangle*> TrimContourLines(Border& border, const Mesh& mesh) {
    const double tolerance = std::max(border.m_Owner->m_ReconstructionDist / 1000.0, s_AbsoluteAccuracy);
    const auto isOnMesh = [&](const GPointDouble& p) {
        const auto [foot, code] = ProjectPointOnMesh::Compute({mesh, p});
        return code == ProjectPointOnMesh::ExitCode::Success && (foot.ProjectedPoint - p).Length() <= tolerance;
    };
    if (border.m_ContourLines.empty() || border.IsInlaid()) return {};  // and its cleaning lines stay

    BorderLines runs;
    for (const Multiline& line : border.m_ContourLines) {
        bool isInRun = false;
        for (unsigned i = 0; i + 1 < line.GetPointCount(); ++i) {
            const bool wasInRun = std::exchange(isInRun, isOnMesh(MiddleOf(line, i)));
            if (isInRun && !wasInRun) runs.push_back(Multiline{line[i]});
            if (isInRun) runs.back().InsertBack(line[i + 1], 0.0);
        }
    }
    if (border.m_SmoothLine.IsClosed() && !(runs.size() == 1 && runs[0].IsClosed())) {
        border.m_CleaningLines = std::exchange(border.m_ContourLines, {});
        return {};
    }
    border.m_ContourLines = std::move(runs);
    return PruneShortPieces(border, mesh);
}

bool Border::IsPointInCleaningZone(const GPointDouble& p, double& signedDistance) const {
    signedDistance = m_OuterChains.empty() ? NoLimit : m_Locator.DistanceTo(p) - m_Band;
    if (signedDistance >= 0.0) return false;

    const auto [nearest, code] = Projection::ProjectPointOnClosestMultiline::Compute({p, m_OuterChains});
    const int lastVertex = int(m_OuterChains[nearest.MultilineIndex].GetPointCount()) - 1;
    if (nearest.SegmentIndex != 0 && nearest.SegmentIndex != lastVertex) return true;

    // Beyond the end of a chain, the nearest plane decides.
    std::optional<double> height;
    const auto consider = [&](const BorderEndPlane& plane) {
        if (plane.Exists() && (!height || std::abs(plane.HeightOf(p)) < std::abs(*height))) height = plane.HeightOf(p);
    };
    std::ranges::for_each(m_GapPlanes, consider);
    std::ranges::for_each(m_EndPlanes, consider);
    if (height) signedDistance = -*height;
    return signedDistance < 0.0;
}

}  // namespace kyl::Algo::Deformation
