// In a frame whose z is the view direction, each side is built in one walk over the corners. At a corner the end of the
// offset so far is either cut back, if it is too near to the next segment, or led on by a join. A closed offset may
// still have loops, at its seam and where distant parts of the contour come near each other: its outline is free of
// them. One that doesn't keep its distance all the same is built anew, by cutting away from the offsets of all segments
// what is too near to any. The side point then chooses between the two sides.
#include "kyl/algo/deformation/MultilineContourOffset.h"

#include <algorithm>
#include <cassert>
#include <cmath>
#include <optional>
#include <vector>

#include "kyl/algo/deformation/OffsetBands_internal.h"
#include "kyl/algo/deformation/OffsetJoins_internal.h"
#include "kyl/algo/extraction/contour/ExtractMultilineContour.h"
#include "kyl/data/line/GMultiLine.h"
#include "kyl/data/line/MultilineArea.h"
#include "kyl/data/line/ProjectPointOnClosestMultiline.h"
#include "kyl/foundation/Algorithm.h"
#include "kyl/foundation/ThrowIfStopped_internal.h"
#include "kyl/math/AccuracyWithin.h"
#include "kyl/math/geometry/Distance.h"
#include "kyl/math/Matrix3x4.h"
#include "kyl/partition/segment/PolylineTree.h"
#include "kyl/platform/Progress.h"

namespace kyl::Algo::Deformation {
namespace {

using namespace Details;
using ExitCode = MultilineContourOffset::ExitCode;
using Side = MultilineContourOffset::Side;
using Math::Distance::DistPoints2D;
using namespace Math::Utility;
using Points = std::vector<GPointDouble>;

constexpr double RefuseNothing = -1.0;

enum class Hand { Right, Left };

std::optional<GVector3> FindViewDirection(const Multiline& contour, const GVector3& given) {
    using enum Multiline::ExitCodeNormal;
    GVector3 normal;
    GPointDouble onPlane;
    const auto flatness = contour.GetAverageNormal(normal, onPlane);
    if (given.MaxAbs() == 0.0) return flatness == NoNormal ? std::nullopt : std::optional(normal);
    if (!given.IsValid() || (flatness == Success && GVector3::IsPerpendicular(normal, given))) return {};
    return given;
}

// The points that are apart in the view. A closed contour doesn't repeat its first.
Points CornersOf(const Multiline& contour) {
    Points points = contour.Convert().GetPoints();
    if (contour.IsClosed()) {  // what coincides with the first point comes first
        points.pop_back();
        auto start = points.end();
        while (start != points.begin() && CoincideInView(start[-1], points.front())) --start;
        std::rotate(points.begin(), start, points.end());
    }
    Points corners;
    for (const GPointDouble& p : points)
        if (corners.empty() || !CoincideInView(p, corners.back())) corners.push_back(p);
    return corners;
}

// Of a closed contour. One without area turns back on itself, and its right side is the one that goes round the tips.
Hand FindInnerSide(const Multiline& contour) {
    const auto area = Analysis::MultilineArea::Compute({contour, GVector3::ZDir}).Output;
    return area.PositiveArea >= area.NegativeArea ? Hand::Left : Hand::Right;
}

// The inner side of a closed contour, if that is far too narrow for the distance.
std::optional<Hand> FindSideWithoutRoom(const Multiline& contour, double distance) {
    if (!contour.IsClosed()) return {};
    GPointDouble low, high;
    contour.Convert().GetBoundingBox(low, high);
    if (distance / 2.0 <= std::min(high.x - low.x, high.y - low.y)) return {};
    return FindInnerSide(contour);
}

// One side of a contour that has at least two corners, in the view frame.
class SideBuilder {
public:
    SideBuilder(const Multiline& contour, const Points& corners, Hand hand, double distance, double accuracy)
        : m_Contour(contour), m_Corners(corners), m_Hand(hand), m_Distance(distance), m_Accuracy(accuracy) {
        assert(corners.size() >= 2);
    }

    Multiline Build(Thermometer* gauge) { return m_Contour.IsClosed() ? BuildClosed(gauge) : BuildOpen(gauge); }

private:
    Multiline BuildOpen(Thermometer* gauge) {
        for (const GPointDouble& p : m_Contour) {
            if (!CoincideInView(p, m_Corners[0])) break;
            Append(m_Line, p + ShiftOf(0), p);
        }
        PassCorners(1, m_Corners.size() - 1, gauge);

        Multiline offset = ToMultiline();
        const GPointDouble& end = m_Contour.GetLastPoint();
        if (offset.IsEmpty() || DistPoints2D(end, offset.GetLastPoint()) - m_Distance > s_AbsoluteAccuracy)
            offset.InsertBack(end + ShiftOf(m_Corners.size() - 2), 0.0);
        return offset;
    }

    Multiline BuildClosed(Thermometer* gauge) {
        ProgressStages stages(gauge, {1, 2, 2, 2, 4});
        PassCorners(0, m_Corners.size(), stages.Next());
        if (m_Line.size() >= 2 && !EndsMeet() && !TrimSeam()) DropOvershoot();
        Multiline offset = ToMultiline();
        offset.Close();
        std::vector<Multiline> loops;
        if (offset.GetPointCount() > 2) loops = OutlinesOf({offset}, stages.Next());
        if (offset.GetPointCount() > 2 && loops.empty()) loops.push_back(offset);

        // Where the contour is too narrow, the offsets of opposite sides pass each other and enclose a loop that is
        // inside out. Nearly all of it is too near to the contour.
        const OffsetBands bands(m_Corners, 0.99 * m_Distance);
        Thermometer* const searching = stages.Next();
        const auto loop = std::ranges::find_if(
            loops, [&](const Multiline& line) { return ClearShare(line, bands, searching) > 0.5; });
        if (loop != loops.end() && KeepsDistance(*loop, stages.Next())) return *loop;

        // The walk was misled by parts of the contour that come back from afar. But the outline of all parts has failed
        // where it has lost half of the area.
        const Multiline fromAll = BuildFromAllParts(stages.Next());
        return loop == loops.end() || AreaOf(fromAll) > 0.5 * AreaOf(*loop) ? fromAll : *loop;
    }

    // What of all offsets and joins is far enough from the whole contour. The outline links it where it crosses, and
    // drops the ends beyond. On contours of thousands of tiny teeth there is too much of it for the outline.
    Multiline BuildFromAllParts(Thermometer* gauge) const {
        const std::size_t count = m_Corners.size();
        std::vector<OffsetLine> joins;
        for (std::size_t i = 0; i < count; ++i) joins.push_back(JoinAt(i, nullptr, InnerCorners::Open));
        std::vector<std::pair<GPointDouble, GPointDouble>> ways;
        double least = m_Distance;  // chords of arcs are a little nearer
        for (std::size_t i = 0; i < count; ++i) {
            const OffsetLine &join = joins[i], &next = joins[(i + 1) % count];
            for (std::size_t k = 1; k < join.size(); ++k) {
                const auto& [from, to] = ways.emplace_back(join[k - 1].Position, join[k].Position);
                least = std::min(least, DistPoints2D(from + (to - from) * 0.5, Corner(i)));
            }
            ways.emplace_back(join.empty() ? Corner(i) + ShiftOf(i) : join.back().Position,
                              next.empty() ? Corner(i + 1) + ShiftOf(i) : next.front().Position);
        }

        const OffsetBands bands(m_Corners, least);
        std::vector<Multiline> lines;
        ProgressStages stages(gauge, {1, 1});
        General::ThermProgress progress(stages.Next(), double(ways.size()));
        for (const auto& [from, to] : ways) {
            progress.Progress(1, ProgressMode::Increment);
            for (const auto& [first, last] : bands.FindClearParts(from, to)) {
                const GPointDouble start = from + (to - from) * first;
                if (lines.empty() || !(lines.back().GetLastPoint() == start)) lines.push_back(Multiline{start});
                lines.back().Convert().InsertLast(last == 1.0 ? to : from + (to - from) * last, RefuseNothing);
            }
        }
        const std::vector<Multiline> loops = OutlinesOf(lines, stages.Next());
        return loops.empty() ? Multiline() : loops[0];
    }

    static std::vector<Multiline> OutlinesOf(const std::vector<Multiline>& lines, Thermometer* gauge) {
        using Outline = Extraction::ExtractMultilineContour;
        auto outlines = Outline::Compute({.Multilines = lines,
                                          .Type = Outline::ContourType::Contour3D,
                                          .Direction = GVector3::ZDir,
                                          .ProgressBar = gauge});
        ThrowIfStopped(gauge);  // else it is no failure
        return std::move(outlines.Output.Contours);
    }

    bool KeepsDistance(const Multiline& loop, Thermometer* gauge) const {
        const double tolerance = 0.01 + 2.0 * m_Accuracy;
        ProgressStages stages(gauge, {1, 1});
        return ClearShare(loop, OffsetBands(m_Corners, m_Distance * (1.0 - tolerance)), stages.Next()) == 1.0 &&
               ClearShare(loop, OffsetBands(m_Corners, m_Distance * (1.0 + tolerance)), stages.Next()) == 0.0;
    }

    // Of the length.
    static double ClearShare(const Multiline& line, const OffsetBands& bands, Thermometer* gauge) {
        General::ThermProgress progress(gauge, line.GetPointCount());
        double clear = 0.0, whole = 0.0;
        for (unsigned i = 1; i < line.GetPointCount(); ++i) {
            progress.Progress(1, ProgressMode::Increment);
            const double length = DistPoints2D(line[i - 1], line[i]);
            whole += length;
            for (const auto& [first, last] : bands.FindClearParts(line[i - 1], line[i]))
                clear += (last - first) * length;
        }
        return clear / whole;
    }

    static double AreaOf(const Multiline& line) {
        const auto area = Analysis::MultilineArea::Compute({line, GVector3::ZDir}).Output;
        return std::abs(area.PositiveArea - area.NegativeArea);
    }

    const GPointDouble& Corner(std::size_t i) const { return m_Corners[i % m_Corners.size()]; }
    // From the segment that begins at a corner to its offset.
    GVector3 ShiftOf(std::size_t i) const {
        return LeftNormal(Corner(i), Corner(i + 1)) * (m_Hand == Hand::Left ? m_Distance : -m_Distance);
    }
    bool Trim(std::size_t from, std::size_t to) {
        return TrimOffsetTail(Corner(from), Corner(to), m_Distance, m_Line, m_Accuracy);
    }
    bool EndsMeet() const { return (m_Line.back().Position - m_Line[0].Position).Length() <= s_AbsoluteAccuracy; }

    OffsetLine JoinAt(std::size_t i, const GPointDouble* last, InnerCorners inner) const {
        const std::size_t previous = i + m_Corners.size() - 1;
        const OffsetCorner corner{Corner(previous), Corner(i), Corner(i + 1), ShiftOf(previous), ShiftOf(i)};
        OffsetLine join = BuildCornerJoin(corner, m_Distance, last, m_Accuracy, inner);
        for (OffsetPoint& point : join) point = {{point.Position.x, point.Position.y, corner.Point.z}, corner.Point};
        return join;
    }

    void PassCorners(std::size_t first, std::size_t end, Thermometer* gauge) {
        General::ThermProgress progress(gauge, double(m_Corners.size()));
        for (std::size_t i = first; i < end; ++i) {
            PassCorner(i);
            progress.Progress(1, ProgressMode::Increment);
        }
    }

    void PassCorner(std::size_t i) {
        if (Trim(i, i + 1)) return;
        const GPointDouble* const last = m_Line.empty() ? nullptr : &m_Line.back().Position;
        for (const OffsetPoint& point : JoinAt(i, last, InnerCorners::Joined))
            Append(m_Line, point.Position, point.Source);
    }

    // Cuts back the start by a segment before the seam, or else the end by the one after it.
    bool TrimSeam() {
        const std::size_t last = m_Corners.size() - 1;
        std::ranges::reverse(m_Line);
        const bool cutsStart = Trim(last, last - 1);
        std::ranges::reverse(m_Line);
        return cutsStart || Trim(0, 1);
    }

    // Where both ends lie on an arc around a corner at the seam, the end may have run past the start.
    void DropOvershoot() {
        constexpr std::size_t FewestPoints = 6;  // three at either end
        for (const bool atEnd : {true, false}) {
            while (m_Line.size() >= FewestPoints && !EndsMeet()) {
                const GPointDouble &first = m_Line.front().Position, &last = m_Line.back().Position;
                const GPointDouble& third = m_Line[atEnd ? m_Line.size() - 2 : 1].Position;
                const auto lieAround = [&](const GPointDouble& centre) {
                    return std::ranges::all_of(std::array{first, last, third}, [&](const GPointDouble& p) {
                        return std::abs(DistPoints2D(p, centre) - m_Distance) <= s_AbsoluteAccuracy;
                    });
                };
                if (Dot(atEnd ? last - third : third - first, first - last) > 0.0) break;
                if (!lieAround(m_Corners[0]) && !lieAround(atEnd ? m_Corners.back() : m_Corners[1])) break;
                m_Line.pop_back();
            }
        }
    }

    Multiline ToMultiline() const {
        Multiline line;
        for (const OffsetPoint& point : m_Line) {
            line.InsertBack(point.Position, 0.0);
            line.Convert().VectorAttach(line.GetPointCount() - 1, point.Source - point.Position);
        }
        return line;
    }

    const Multiline& m_Contour;
    const Points& m_Corners;
    const Hand m_Hand;
    const double m_Distance, m_Accuracy;
    OffsetLine m_Line;
};

// Which of the right and the left offset lies on the side of a point.
std::size_t FindSideOf(const GPointDouble& p, const Multiline& contour, const std::vector<Multiline>& sides) {
    if (contour.IsClosed()) {  // in a narrow tip, the outer offset may be the nearer one
        const Partition::Segment::PolylineTree segments(Points(contour.begin(), contour.end()));
        const bool isInside = segments.WindingNumber(p) != 0;
        return isInside == (FindInnerSide(contour) == Hand::Left) ? 1 : 0;
    }
    return std::size_t(
        Projection::ProjectPointOnClosestMultiline::Compute({p, sides, GVector3::ZDir}).Output.MultilineIndex);
}

Result<MultilineContourOffset::Output, ExitCode> Run(const MultilineContourOffset::Input& iParam) {
    DebugTool::Dump().Multiline("MultilineContourOffset_Contour", iParam.Contour);
    if (iParam.Contour.IsEmpty()) return {{}, ExitCode::EmptyContour};
    const std::optional<GVector3> view = FindViewDirection(iParam.Contour, iParam.ViewDirection);
    if (!view) return {{}, ExitCode::NoViewDirection};
    double distance = std::abs(iParam.DistOffset);
    if (distance < s_AbsoluteAccuracy) return {{iParam.Contour.Clone()}, ExitCode::Success};
    if (!std::isfinite(distance)) return {{}, ExitCode::NoOffset};
    for (const GPointDouble& p : iParam.Contour)
        if (!p.IsValid()) return {{}, ExitCode::NoOffset};

    // The origin lies on the contour: at map coordinates, rounding would blur the rims of the bands. And a small
    // contour is enlarged: for its details the absolute accuracy would be coarse.
    Matrix3x3 axes;
    axes.InitLandmarkZ(*view);
    const GVector3 origin(iParam.Contour.GetFirstPoint());
    Multiline contour = iParam.Contour.Clone();
    contour.Translate(-origin);
    const double size = contour.GetBoundingBox().GetMaxDimension() + distance;
    const double enlargement = EnlargementFor(AccuracyWithin(size, {}));
    contour.Transform(EnlargedBy(enlargement));
    distance *= enlargement;
    contour.Transform(Matrix3x4(axes, GVector3()));
    const Points corners = CornersOf(contour);
    if (corners.size() < 2) return {{}, ExitCode::SeenAsPoint};

    const std::optional<Hand> withoutRoom = FindSideWithoutRoom(contour, distance);
    const auto weightOf = [&](Hand hand) { return hand == withoutRoom ? 0.0 : 1.0; };
    ProgressStages stages(iParam.ProgressBar, {weightOf(Hand::Right), weightOf(Hand::Left)});
    std::vector<Multiline> sides;
    for (const Hand hand : {Hand::Right, Hand::Left}) {
        Thermometer* const gauge = stages.Next();
        if (hand == withoutRoom) continue;
        const Multiline side = SideBuilder(contour, corners, hand, distance, iParam.RelativeAccuracy).Build(gauge);
        if (side.GetPointCount() >= 2) sides.push_back(side);
    }
    if (sides.empty()) return {{}, ExitCode::NoOffset};

    Multiline offset = sides[0];
    if (sides.size() == 2) {
        const bool wantsSame = (iParam.GoodSide == Side::SameSide) == (iParam.DistOffset > 0.0);
        const GVector3 sidePoint = axes * (GVector3(iParam.SidePt) - origin) * enlargement;
        const std::size_t same = FindSideOf(GPointDouble(sidePoint), contour, sides);
        offset = sides[wantsSame ? same : 1 - same];
    }
    offset.Transform(EnlargedBy(1.0 / enlargement));
    for (const auto* v : offset.Convert().GetVertices())
        if (v->Vector) *v->Vector /= enlargement;
    offset.Transform(Matrix3x4(axes.Transpose(), origin));
    return {{offset}, ExitCode::Success};
}

}  // namespace

Result<MultilineContourOffset::Output, ExitCode> MultilineContourOffset::Compute(const Input& iParam) {
    KYL_TRACE(iParam.Contour, iParam.SidePt, iParam.DistOffset, iParam.GoodSide, iParam.RelativeAccuracy,
              iParam.ViewDirection, iParam.ProgressBar);
    return RunAlgorithm(ExitCode::ExceptionCaught, Run, iParam);
}

}  // namespace kyl::Algo::Deformation
