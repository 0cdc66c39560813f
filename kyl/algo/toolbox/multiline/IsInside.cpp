// The inside of an anticlockwise polyline is on its left. A point that is nearest to a corner may be left of one of its
// segments and right of the other; but it always lies in the wider of the two angles there, so the turn decides.
// Where the polyline passes twice, as along a spike or a bridge to a hole, the point is left of one pass and right of
// the other: there the winding number decides.
#include "kyl/algo/toolbox/multiline/IsInside.h"

#include "kyl/data/line/Multiline.h"
#include "kyl/data/line/MultilineArea.h"
#include "kyl/data/line/ProjectPointOnMultiline.h"
#include "kyl/math/geometry/Distance.h"
#include "kyl/math/Matrix3x3.h"
#include "kyl/partition/segment/PolylineTree.h"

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
    return area.PositiveArea > area.NegativeArea ? Left : area.PositiveArea < area.NegativeArea ? Right : Neither;
}

// The points as they are seen, from above and with z = 0, when the origin is at the centre.
std::vector<GPointDouble> ImageOf(const Multiline& ring, const GPointDouble& centre, const GVector3& view) {
    Matrix3x3 frame;
    frame.InitLandmarkZ(view);
    std::vector<GPointDouble> image;
    image.reserve(ring.GetPointCount());
    for (const GPointDouble& p : ring) {
        const GVector3 seen = frame * (p - centre);
        image.emplace_back(seen.x, seen.y, 0.0);
    }
    return image;
}

// How often the ring is seen to arrive at a place.
int CountPasses(const Multiline& ring, const GPointDouble& place, const GVector3& view) {
    const std::vector<GPointDouble> image = ImageOf(ring, place, view);
    const GPointDouble origin;
    int passes = 0;
    for (std::size_t i = 1; i < image.size(); ++i)
        passes += GVector3(image[i - 1]).SquareLength() > s_AbsoluteAccuracySquare &&
                  Math::Distance::SquareDistPtLine3D(origin, image[i - 1], image[i]) <= s_AbsoluteAccuracySquare;
    return passes;
}

Side SideByWinding(const GPointDouble& p, const Multiline& ring, const GVector3& view) {
    const Side inner = InnerSide(ring, view, Orientation::Auto);
    return Partition::Segment::PolylineTree(ImageOf(ring, p, view)).WindingNumber({}) != 0 ? inner : Side(-inner);
}

Side SideOfNearest(const GPointDouble& p, const Multiline& ring, const ProjectPointOnMultiline::Output& nearest,
                   const GVector3& view) {
    const GPointDouble& foot = nearest.ProjectedPoint;
    const auto i = unsigned(nearest.SegmentIndex);
    if (CountPasses(ring, foot, view) > 1) return SideByWinding(p, ring, view);
    const Side side = foot.IsEqual(ring[i])       ? SideOfCorner(p, ring, i, view)
                      : foot.IsEqual(ring[i + 1]) ? SideOfCorner(p, ring, i + 1, view)
                                                  : SideOf(p, ring[i], ring[i + 1], view);
    return side != Neither ? side : SideByWinding(p, ring, view);  // the tip of a spike turns neither way
}

}  // namespace

ExitCodeIsInside IsInside(const Multiline& line, const GPointDouble& point, const GVector3& direction,
                          Orientation orientation) {
    if (!line.IsClosed()) return ExitCodeIsInside::NotClosed;
    const GVector3 view = direction.Normalized();
    const auto [nearest, exitCode] = ProjectPointOnMultiline::Compute({point, line, view});
    if (exitCode != ProjectPointOnMultiline::ExitCode::Success) return ExitCodeIsInside::Outside;
    if (nearest.SquaredDistance < s_AbsoluteAccuracySquare) return ExitCodeIsInside::OnMultiline;

    const Side side = SideOfNearest(point, line, nearest, view);
    const bool isInside = side != Neither && side == InnerSide(line, view, orientation);
    return isInside ? ExitCodeIsInside::Inside : ExitCodeIsInside::Outside;
}

}  // namespace kyl::Algo::MultilineToolbox
