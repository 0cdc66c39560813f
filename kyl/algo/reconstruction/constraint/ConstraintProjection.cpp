// A closed line is projected with its gaps bridged, so it may run beside the mesh. Such stretches are trimmed off
// again, and a contour that is to be cut is closed along the mesh's outline instead. Each point of a line that is to be
// fitted is then projected back onto that line: there its vertex will go.
#include <algorithm>
#include <cassert>
#include <map>
#include <utility>

#include "kyl/algo/extraction/contour/ExtractMeshAllFreeContour.h"
#include "kyl/algo/extraction/contour/ExtractMeshContourFromView.h"
#include "kyl/algo/projection/ProjectMultilineOnMesh.h"
#include "kyl/algo/projection/SurfaceWalk_internal.h"
#include "kyl/algo/reconstruction/constraint/ConstrainMesh_internal.h"
#include "kyl/algo/reconstruction/constraint/DirectionMeshContour.h"
#include "kyl/algo/toolbox/multiline/SplitMultiline.h"
#include "kyl/data/line/ChainMultilines.h"
#include "kyl/data/line/GMultiLine.h"
#include "kyl/data/line/ProjectPointOnMultiline.h"
#include "kyl/data/surface/MeshCore.h"
#include "kyl/data/surface/OptimStruct_internal.h"
#include "kyl/data/surface/query/ProjectPointOnMesh.h"
#include "kyl/foundation/Dump.h"
#include "kyl/foundation/ThrowIfStopped_internal.h"
#include "kyl/math/Matrix3x3.h"
#include "kyl/partition/segment/PolylineTree.h"
#include "kyl/platform/Progress.h"

namespace kyl::Algo::Reconstruction::Constraining {

using DebugTool::Dump;
using Math::Utility::s_AbsoluteAccuracy;
using Math::Utility::s_AbsoluteAccuracySquare;
using Partition::Segment::PolylineTree;
using Projection::ProjectPointOnMesh;
using Projection::ProjectPointOnMultiline;
using Direction = std::optional<GVector3>;               // none: to the closest point
using Targets = std::vector<std::vector<GPointDouble>>;  // of the points of each piece

namespace {

bool LiesOn(const Mesh& mesh, const GPointDouble& p) {
    const auto [foot, code] = ProjectPointOnMesh::Compute({mesh, p});
    return code == ProjectPointOnMesh::ExitCode::Success && foot.ProjectedPoint.IsEqual(p);
}

std::vector<PolylineTree> TreesOf(const Lines& lines) {
    std::vector<PolylineTree> trees;
    for (const Multiline& line : lines) trees.emplace_back(std::vector<GPointDouble>(line.begin(), line.end()));
    return trees;
}

std::vector<PolylineTree> BordersOf(const Mesh& mesh) {
    return TreesOf(Extraction::ExtractMeshAllFreeContour::Compute({mesh}).Output.Contours);
}

bool IsOnAny(const std::vector<PolylineTree>& lines, const GPointDouble& p) {
    return std::ranges::any_of(
        lines, [&](const PolylineTree& line) { return line.FindFirstNearer(p, s_AbsoluteAccuracySquare).has_value(); });
}

// Whether the segment is seen on the mesh. Without a direction it must lie on it, and not along one of its borders.
bool IsSegmentKept(const Mesh& mesh, const std::vector<PolylineTree>& borders, const Direction& direction,
                   const GPointDouble& a, const GPointDouble& b) {
    const GPointDouble middle = a + 0.5 * (b - a);
    const auto [foot, code] =
        ProjectPointOnMesh::Compute({.Mesh = mesh, .PointToProject = middle, .ProjDirection = direction});
    if (code != ProjectPointOnMesh::ExitCode::Success || !foot.ProjectionTriangle) return false;
    if (direction) return true;
    if (!((foot.ProjectedPoint - middle).SquareLength() < s_AbsoluteAccuracySquare)) return false;
    const bool isAlongBorder = std::ranges::any_of(borders, [&](const PolylineTree& border) {
        return border.FindFirstNearer(a, s_AbsoluteAccuracySquare) &&
               border.FindFirstNearer(b, s_AbsoluteAccuracySquare);
    });
    return !isAlongBorder || !foot.ProjectionTriangle->IsOnFreeBorder();
}

// The runs of segments that are kept.
Lines SplitProjectedMultilines(const Mesh& mesh, const std::vector<PolylineTree>& borders, const Direction& direction,
                               const Lines& lines) {
    if (lines.empty()) return {};
    Dump().Mesh("ConstrainMesh_SplitProjectedMultilines_InputMesh", mesh);
    if (Dump().IsActivated() && !borders.empty()) {
        Lines contours;
        for (const PolylineTree& border : borders) contours.emplace_back(border.GetPoints());
        Dump().ListOfMultilines("ConstrainMesh_SplitProjectedMultilines_InputContours", contours);
    }
    Dump().ListOfMultilines("ConstrainMesh_SplitProjectedMultilines_InputProjectedLines", lines);

    Lines runs;
    for (const Multiline& line : lines) {
        bool isRunning = false;
        for (unsigned i = 1; i < line.GetPointCount(); ++i) {
            const bool isKept = IsSegmentKept(mesh, borders, direction, line[i - 1], line[i]);
            if (isKept && !isRunning) runs.push_back(Multiline{line[i - 1]});
            if (isKept) runs.back().InsertBack(line[i], 0.0);
            isRunning = isKept;
        }
    }
    if (runs.empty()) return {};
    Dump().ListOfMultilines("ConstrainMesh_SplitProjectedMultilines_BeforeMerge", runs);

    // A closed line may begin in the middle of a run.
    if (runs.size() > 1 && runs.back().GetLastPoint().IsEqual(runs[0].GetFirstPoint())) {
        runs.back().Convert() += runs[0].Convert();
        runs[0] = runs.back();
        runs.pop_back();
    }
    Dump().ListOfMultilines("ConstrainMesh_SplitProjectedMultilines_AfterMerge", runs);
    return runs;
}

// Also the single points at which the lines are seen to touch the border from outside. The projection has left those in
// the air: they are set down.
Lines PartsOnMesh(const Mesh& mesh, const Direction& direction, Lines& lines) {
    Lines parts = SplitProjectedMultilines(mesh, {}, direction, lines);
    for (Multiline& line : lines) {
        const unsigned count = line.GetPointCount();
        const auto isKept = [&](unsigned i) {
            return i > 0 && i < count && IsSegmentKept(mesh, {}, direction, line[i - 1], line[i]);
        };
        for (unsigned i = 0; i < count; ++i) {
            if (isKept(i) || isKept(i + 1)) continue;
            const auto [foot, code] = ProjectPointOnMesh::Compute({mesh, line[i], direction});
            if (code != ProjectPointOnMesh::ExitCode::Success) continue;
            line[i] = foot.ProjectedPoint;
            parts.push_back(Multiline{line[i]});
        }
        line.InvalidateCache();
    }
    return parts;
}

// Where the mesh has several layers, a projected line steps from one to the next through the air. An edge there would
// drag the surface along, so that a cut takes the way over the surface instead.
Multiline OverSurface(const Mesh& mesh, const Multiline& line) {
    using Projection::Details::SurfacePoint;
    std::vector<GPointDouble> points;
    for (unsigned i = 0; i < line.GetPointCount(); ++i) {
        if (i > 0 && !LiesOn(mesh, line[i - 1] + 0.5 * (line[i] - line[i - 1]))) {
            const auto placeOf = [&](const GPointDouble& p) {
                return SurfacePoint{p, ProjectPointOnMesh::Compute({mesh, p}).Output.ProjectionTriangle};
            };
            for (const SurfacePoint& p :
                 Projection::Details::WalkOnSurface(mesh, placeOf(line[i - 1]), placeOf(line[i])))
                points.push_back(p.Point);
        }
        points.push_back(line[i]);
    }
    return points.size() > line.GetPointCount() ? Multiline(points) : line;
}

// A segment beside the mesh may graze a corner of it. That becomes a point of the line, and so is lifted like the
// others; left below, it would pinch the gap that is to be filled.
Multiline WithGrazedCorners(const Mesh& mesh, const std::vector<PolylineTree>& borders, const GVector3& direction,
                            const Multiline& line) {
    const GVector3 axis = direction.Normalized();
    const auto flat = [&](const GPointDouble& p) { return p - axis * Dot(GVector3(p), axis); };
    std::vector<GPointDouble> seen, points;
    for (const GPointDouble& p : line) seen.push_back(flat(p));
    const PolylineTree tree(seen);
    if (tree.GetPoints().size() != seen.size()) return line;  // some point isn't valid

    std::vector<std::map<double, GPointDouble>> grazed(seen.size());  // for each segment, by the distance along it
    for (const PolylineTree& border : borders) {
        for (const GPointDouble& corner : border.GetPoints()) {
            const auto near = tree.FindNearest(flat(corner), s_AbsoluteAccuracySquare);
            if (!near) continue;
            const unsigned i = near->Segment;
            const double along = (flat(corner) - seen[i]).Length(), rest = (flat(corner) - seen[i + 1]).Length();
            if (std::min(along, rest) > s_AbsoluteAccuracy && !IsSegmentKept(mesh, {}, direction, line[i], corner))
                grazed[i].emplace(along, corner);
        }
    }
    for (unsigned i = 0; i < line.GetPointCount(); ++i) {
        points.push_back(line[i]);
        for (const auto& [along, corner] : grazed[i]) points.push_back(corner);
    }
    return points.size() > line.GetPointCount() ? Multiline(points) : line;
}

Lines SplitContoursAtPoints(Lines contours, const std::vector<GPointDouble>& points) {
    using MultilineToolbox::SplitMultiline;
    for (const GPointDouble& p : points) {
        for (auto at = contours.begin(); at != contours.end(); ++at) {
            const auto [halves, code] = SplitMultiline::Compute({*at, p});
            if (code != SplitMultiline::ExitCode::Success) continue;
            at = contours.erase(at);
            for (const Multiline& half : {halves.SecondMultiline, halves.FirstMultiline})
                if (half.GetPointCount() > 1) at = contours.insert(at, half);
            break;
        }
    }
    return contours;
}

// Gives each point the stretch of a long line that is seen on it along the direction: there its foot can be.
class FootSearch {
public:
    FootSearch(const Multiline& line, const GVector3& direction) : m_Line(line) {
        m_Frame.InitLandmarkZ(direction);
        std::vector<GPointDouble> points;
        points.reserve(line.GetPointCount());
        for (const GPointDouble& p : line) points.push_back(Look(p));
        m_Tree = PolylineTree(std::move(points));
    }

    Multiline StretchNear(const GPointDouble& p) const {                            // empty when there is none
        if (m_Tree.GetSegmentCount() + 1 != m_Line.GetPointCount()) return m_Line;  // it left out invalid points
        const GPointDouble at = Look(p);
        const double reach = 2.0 * s_AbsoluteAccuracy;  // somewhat more than a foot may be off
        std::vector<GPointDouble> stretch;
        std::uint32_t next = 0;  // the point after the last one taken
        m_Tree.FindFirst([&](const PolylineTree::Box& box) { return box.SquareDistanceTo(at) <= reach * reach; },
                         [&](std::uint32_t i) {
                             if (m_Tree.SquareDistance(at, i) > reach * reach) return false;
                             for (next = stretch.empty() ? i : next; next <= i + 1; ++next)
                                 stretch.push_back(m_Line[next]);
                             return false;  // all are wanted, not the first
                         });
        return Multiline(stretch);
    }

private:
    GPointDouble Look(const GPointDouble& p) const {
        const GVector3 seen = m_Frame * (p - m_Line.GetFirstPoint());
        return {seen.x, seen.y, 0.0};
    }

    const Multiline& m_Line;
    Matrix3x3 m_Frame;
    PolylineTree m_Tree;
};

// A point that isn't seen on the line is its own target.
Targets ReprojectAlongDirection(const Multiline& line, const GVector3& direction, const Lines& pieces) {
    Targets targets;
    const FootSearch search(line, direction);
    for (const Multiline& piece : pieces) {
        for (GPointDouble& p : targets.emplace_back(piece.begin(), piece.end())) {
            const auto [foot, code] = ProjectPointOnMultiline::Compute(
                {.Point = p, .Multiline = search.StretchNear(p), .Direction = direction, .OnlyIntersection = true});
            if (code == ProjectPointOnMultiline::ExitCode::Success) p = foot.ProjectedPoint;
        }
    }
    return targets;
}

// Beside the mesh, the closest points lie on its border, and not below the line. So where the line leaves the mesh or
// comes back, it gets a point that is still over it: else the whole segment would be drawn aside, and down to the
// border.
Multiline WithExits(const Mesh& mesh, const std::vector<PolylineTree>& borders, const Multiline& line) {
    constexpr int Halvings = 7;  // to within a hundredth of the segment
    const auto isBeside = [&](const GPointDouble& p) {
        return IsOnAny(borders, ProjectPointOnMesh::Compute({mesh, p}).Output.ProjectedPoint);
    };
    std::vector<GPointDouble> points{line[0]};
    bool isOut = isBeside(line[0]);
    for (unsigned i = 1; i < line.GetPointCount(); ++i) {
        const GPointDouble middle = line[i - 1] + 0.5 * (line[i] - line[i - 1]);  // a segment may run right across
        for (auto [a, b] : {std::pair(line[i - 1], middle), std::pair(middle, line[i])}) {
            const bool comesBack = std::exchange(isOut, isBeside(b));
            if (isOut == comesBack) continue;
            for (int k = 0; k < Halvings; ++k) {
                const GPointDouble between = a + 0.5 * (b - a);
                (isBeside(between) == comesBack ? a : b) = between;
            }
            points.push_back(comesBack ? b : a);
        }
        points.push_back(line[i]);
    }
    return Multiline(points);
}

// For lines projected to the closest points: the feet of a line's own points go back to these, and what lies between
// two feet to the same share of the segment between them. The closest points of the line would cut off its bends, and
// fold the mesh. A foot on a border stays: what of the line lies beside the mesh would draw that border out.
Targets ReprojectBetweenFeet(const Mesh& mesh, const std::vector<PolylineTree>& borders, const Multiline& line,
                             const Lines& pieces) {
    std::vector<GPointDouble> feet, ends;
    for (const GPointDouble& p : line) {
        const GPointDouble foot = ProjectPointOnMesh::Compute({mesh, p}).Output.ProjectedPoint;
        if (!p.IsValid() || (!feet.empty() && foot.IsEqual(feet.back()))) continue;
        feet.push_back(foot);
        ends.push_back(IsOnAny(borders, foot) ? foot : p);
    }

    const PolylineTree tree(feet);
    Targets targets;
    for (const Multiline& piece : pieces) {
        // Its first point may also lie on segments along a border. Where the line runs back over itself, the first of
        // those that are the same but for rounding counts.
        const GPointDouble start = piece[0] + 0.5 * (piece[1] - piece[0]);
        const double bound = 1.001 * tree.FindNearest(start)->SquareDistance + s_AbsoluteAccuracySquare;
        std::size_t i = tree.FindFirstNearer(start, bound)->Segment;
        for (GPointDouble& p : targets.emplace_back(piece.begin(), piece.end())) {
            const GVector3 way = feet[i + 1] - feet[i];
            const double share = std::clamp(Dot(p - feet[i], way) / way.SquareLength(), 0.0, 1.0);
            const bool isAtNext = p.IsEqual(feet[i + 1]);
            p = ends[i] + share * (ends[i + 1] - ends[i]);
            if (isAtNext) i = (i + 1) % (feet.size() - 1);  // a piece may pass the start of a closed line
        }
    }
    return targets;
}

Lines Project(const Mesh& mesh, const Multiline& line, const Direction& direction) {
    using Projection::ProjectMultilineOnMesh;
    auto [output, code] = ProjectMultilineOnMesh::Compute(
        {.Mesh = mesh,
         .MultilineToProject = line,
         .Direction = direction,
         .SelectionMode = direction ? std::optional(ProjectMultilineOnMesh::SelectionMode::Hard) : std::nullopt,
         .UseAlongDirection = true,
         .FillHoles = line.IsClosed()});
    return code == ProjectMultilineOnMesh::ExitCode::Success ? std::move(output.ProjectedMultilines) : Lines();
}

}  // namespace

ConstraintProjector::ConstraintProjector(Mesh& mesh, const ConstraintsGroup& group, const ConstrainMesh::Input& input)
    : m_Mesh(mesh), m_Type(group.Type), m_Mode(group.Mode), m_Input(input) {
    StopGauge onlyForStop(input.ProgressBar);
    Data::Surface::Details::OptimStructWithProgress(CoreOf(mesh), &onlyForStop);
}

bool ConstraintProjector::ProjectMultiline(const Multiline& given, ConstraintLine& result) {
    Dump().Multiline("ConstrainMesh_ProjectMutiline_Input", given);
    const bool isBreakline = m_Type == ContourType::Breakline, fits = m_Mode == ConstraintMode::Fit;
    Direction direction;
    if (!isBreakline || m_Input.ProjectBreaklinesAlongDirection) direction = ContourDirection(m_Mode, m_Input, given);
    if (!m_Borders && !direction) m_Borders = BordersOf(m_Mesh);
    const Multiline line = direction ? given : WithExits(m_Mesh, *m_Borders, given);
    if (direction) DumpDirection("ConstrainMesh_ProjectMultilineDirection", line.GetFirstPoint(), *direction);

    Lines pieces = Project(m_Mesh, line, direction);
    ThrowIfStopped(m_Input.ProgressBar);
    if (pieces.empty()) return false;
    Dump().ListOfMultilines("ConstrainMesh_ProjectedMultilines", pieces);

    if (isBreakline || !fits) {
        if (!m_Borders) m_Borders.emplace();  // they only count without a direction
        Lines parts = SplitProjectedMultilines(m_Mesh, *m_Borders, direction, pieces);
        ThrowIfStopped(m_Input.ProgressBar);
        if (parts.empty()) return false;
        Dump().ListOfMultilines("ConstrainMesh_PartitionedProjectedMultilines", parts);
        assert(fits || direction);  // breaklines, which may be without one, are always fitted
        const bool isBroken = parts.size() > 1 || !parts[0].IsClosed();
        if (!fits && isBroken && !CloseAlongSilhouette(parts, pieces, *direction)) return false;
        pieces = std::move(parts);
    }

    if (m_Type == ContourType::Boundary && fits) {
        if (!m_Borders) m_Borders = BordersOf(m_Mesh);
        for (Multiline& piece : pieces)
            if (piece.GetPointCount() > 1) piece = WithGrazedCorners(m_Mesh, *m_Borders, *direction, piece);
    }

    result.TargetPoints.clear();
    if (fits)
        result.TargetPoints = direction ? ReprojectAlongDirection(line, *direction, pieces)
                                        : ReprojectBetweenFeet(m_Mesh, *m_Borders, line, pieces);
    for (std::size_t i = 0; Dump().IsActivated() && i < result.TargetPoints.size(); ++i) {
        Dump().Multiline("ConstrainMesh_ProjectedMultiline", pieces[i]);
        Dump().Multiline("ConstrainMesh_ReprojectedMultiline", Multiline(result.TargetPoints[i]));
    }
    Dump().ListOfMultilines("ConstrainMesh_ProjectMutiline_Output", pieces);
    result.Cuts = fits && !isBreakline ? PartsOnMesh(m_Mesh, direction, pieces) : pieces;
    if (!fits)
        for (Multiline& cut : result.Cuts) cut = OverSurface(m_Mesh, cut);
    result.ProjectedPieces = std::move(pieces);
    return true;
}

// Joins the parts by those stretches of the mesh's outline that lie inside the projected contour, and that no part
// follows itself. Without an outline they stay as they are. False when the inside can't be told.
bool ConstraintProjector::CloseAlongSilhouette(Lines& parts, const Lines& projected, const GVector3& direction) const {
    using Extraction::ExtractMeshContourFromView;
    using Fusion::ChainMultilines;
    const auto [view, viewCode] =
        ExtractMeshContourFromView::Compute({.Mesh = m_Mesh,
                                             .ViewDirection = direction,
                                             .Type = ExtractMeshContourFromView::ContourFromViewType::Contour3D});
    if (viewCode != ExtractMeshContourFromView::ExitCode::Success || view.Contours.empty()) return true;

    // At the ends of the parts, and where one only touches the outline: that might be in the middle of a segment.
    const Partition::Segment::PolylineTree tree({view.Contours[0].begin(), view.Contours[0].end()});
    std::vector<GPointDouble> contacts;
    for (const Multiline& part : parts)
        for (const GPointDouble& p : part)
            if (tree.FindFirstNearer(p, s_AbsoluteAccuracySquare)) contacts.push_back(p);
    Lines outline = SplitContoursAtPoints(view.Contours, contacts);
    const std::vector<PolylineTree> followed = TreesOf(parts);
    std::erase_if(outline, [&](const Multiline& stretch) {
        return IsOnAny(followed, stretch[0] + 0.5 * (stretch[1] - stretch[0]));
    });
    Dump().ListOfMultilines("ConstrainMesh_ContourFromViewMultilines", outline);

    Mesh inside;
    if (!MeshInside(projected, direction, inside)) return false;
    Dump().Mesh("ConstrainMesh_DirectionMeshContour", inside);
    Lines links = SplitProjectedMultilines(inside, {}, direction, outline);
    Dump().ListOfMultilines("ConstrainMesh_PartitionedProjectedContours", links);

    links.insert(links.end(), parts.begin(), parts.end());
    auto [chained, code] = ChainMultilines::Compute({.Multilines = links, .ForceClose = true});
    if (code != ChainMultilines::ExitCode::Success) return true;
    parts = std::move(chained.Multilines);
    Dump().ListOfMultilines("ConstrainMesh_MergedPartitionedContoursAndMulti", parts);
    return true;
}

bool MeshInside(const Lines& contours, const GVector3& direction, Mesh& inside) {
    DirectionMeshContour::InOut inOut{&inside};
    const auto code = DirectionMeshContour::Compute({.Contours = contours, .Direction = direction}, inOut);
    inside.CreateSpaceTree(Mesh::SpaceTreeWaitMode::Wait);
    return code == DirectionMeshContour::ExitCode::Success;
}

}  // namespace kyl::Algo::Reconstruction::Constraining
