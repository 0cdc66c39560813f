// The inside of an anticlockwise polyline is on its left. A point that is nearest to a corner may be left of one of its
// segments and right of the other; but it always lies in the wider of the two angles there, so the turn decides.
#include "kyl/algo/toolbox/multiline/IsInside.h"

#include "kyl/algo/analysis/MultilineArea.h"
#include "kyl/algo/projection/ProjectPointOnMultiline.h"
#include "kyl/data/line/Multiline.h"

namespace kyl::Algo::MultilineToolbox {

using Math::Utility::s_AbsoluteAccuracySquare;
using Projection::ProjectPointOnMultiline;

namespace {

enum Side : int { Right = -1, Neither = 0, Left = 1 };

// Of the way from a to b.
Side SideOf(const GPointDouble& p, const GPointDouble& a, const GPointDouble& b, const GVector3& view) {
    double turn = 0.0;
    if (GVector3::ProdScalPerp(turn, Cross(b - a, p - a), view)) return Neither;
    return turn > 0.0 ? Left : turn < 0.0 ? Right : Neither;
}

// The next vertex, either way round, that doesn't hide behind the corner. The corner itself when all do.
const GPointDouble& NextSeenApart(const Multiline& ring, unsigned corner, bool forwards, const GVector3& view) {
    const unsigned count = ring.GetPointCount() - 1;
    for (unsigned k = 1; k < count; ++k) {
        const GPointDouble& p = ring[(corner + (forwards ? k : count - k)) % count];
        if (Cross(p - ring[corner], view).SquareLength() > s_AbsoluteAccuracySquare) return p;
    }
    return ring[corner];
}

Side SideOfCorner(const GPointDouble& p, const Multiline& ring, unsigned corner, const GVector3& view) {
    const GPointDouble& before = NextSeenApart(ring, corner, false, view);
    const GPointDouble& after = NextSeenApart(ring, corner, true, view);
    const Side side = SideOf(p, before, ring[corner], view);
    if (side != Neither && side == SideOf(p, ring[corner], after, view)) return side;
    return Side(-SideOf(after, before, ring[corner], view));
}

Side InnerSide(const Multiline& ring, const GVector3& view, Orientation orientation) {
    if (orientation != Orientation::Auto) return orientation == Orientation::Clockwise ? Right : Left;
    const auto [area, exitCode] = Analysis::MultilineArea::Compute({ring, view, false});
    if (exitCode != Analysis::MultilineArea::ExitCode::Success) return Neither;
    return area.PositiveArea > area.NegativeArea ? Left : Right;
}

}  // namespace

ExitCodeIsInside IsInside(const Multiline& line, const GPointDouble& point, const GVector3& direction,
                          Orientation orientation) {
    if (!line.IsClosed()) return ExitCodeIsInside::NotClosed;
    const GVector3 view = direction.Normalized();
    const auto [nearest, exitCode] = ProjectPointOnMultiline::Compute({point, line, view});
    if (exitCode != ProjectPointOnMultiline::ExitCode::Success) return ExitCodeIsInside::Outside;
    if (nearest.SquaredDistance < s_AbsoluteAccuracySquare) return ExitCodeIsInside::OnMultiline;

    const auto i = unsigned(nearest.SegmentIndex);
    const Side side = nearest.ProjectedPoint.IsEqual(line[i])       ? SideOfCorner(point, line, i, view)
                      : nearest.ProjectedPoint.IsEqual(line[i + 1]) ? SideOfCorner(point, line, i + 1, view)
                                                                    : SideOf(point, line[i], line[i + 1], view);
    const bool isInside = side != Neither && side == InnerSide(line, view, orientation);
    return isInside ? ExitCodeIsInside::Inside : ExitCodeIsInside::Outside;
}

}  // namespace kyl::Algo::MultilineToolbox
