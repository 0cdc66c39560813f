// Everything is judged by its image in a plane across the direction: a point by the side of the profile on which it
// lies there, a cell by a disc that covers its image. A camera has that plane one unit away.
#include "kyl/partition/selection/point/SelPrcPntBox.h"

#include <algorithm>
#include <cmath>
#include <limits>
#include <tuple>

#include "kyl/data/cloud/query/ApplySelectionProcedure.h"
#include "kyl/data/line/GMultiLine.h"
#include "kyl/data/line/Multiline.h"
#include "kyl/data/line/MultilineArea.h"
#include "kyl/partition/segment/CapsuleTree_internal.h"
#include "kyl/partition/segment/KylSeg2D.h"
#include "kyl/partition/segment/PolylinePoints.h"
#include "kyl/partition/segment/SegmentLinks_internal.h"
#include "kyl/partition/selection/EyeDirection_internal.h"
#include "kyl/partition/selection/PointTests_internal.h"
#include "kyl/partition/selection/segment/SelPrcSegPnt_2D.h"

namespace kyl::Partition::Selection {

using Segment::KylSeg2D;
using Side = SelPrcSegPnt_2D::Side;

namespace {

// Positive when the outline, once closed, runs anticlockwise around the direction.
double SignedArea(std::vector<GPointDouble> outline, const GVector3& direction) {
    // Fewer than three corners enclose nothing, and 0 makes MakeRing give up.
    if (outline.size() < 3) return 0.0;
    outline.push_back(outline.front());
    const auto area = Algo::Analysis::MultilineArea::Compute({Data::Line::Multiline(outline), direction}).Output;
    // An outline that crosses itself gets the sign of its larger part: with 3 one way round and 1
    // the other way the result has the size 2.
    return std::abs(area.PositiveArea) - std::abs(area.NegativeArea);
}

// Turns corners into a closed ring of linked segments that runs anticlockwise, so that Side::Left
// is the inside. The ring is empty when the corners enclose no area, and VoxSelected then leaves
// out all cells.
std::vector<std::unique_ptr<KylSeg2D>> MakeRing(std::vector<GPointDouble> corners) {
    const double area = SignedArea(corners, GVector3::ZDir);
    if (!(std::abs(area) > Math::Utility::s_AbsoluteAccuracySquare)) return {};
    corners.push_back(corners.front());
    corners = Segment::DistinctPoints(corners).Points;  // a segment without length has no sides
    // A closed triangle has four points, since the first one comes again at the end.
    if (corners.size() < 4) return {};
    if (area < 0.0) std::ranges::reverse(corners);

    std::vector<std::unique_ptr<KylSeg2D>> ring;
    for (std::size_t i = 1; i < corners.size(); ++i) {
        // The links between segments are plain pointers. They stay good when the ring is moved,
        // because the segments themselves stay where they are on the heap.
        ring.push_back(std::make_unique<KylSeg2D>(corners[i - 1], corners[i]));
    }
    for (std::size_t i = 0; i < ring.size(); ++i) {
        // The remainder leads from the last segment back to the first and so closes the ring.
        KylSeg2D &segment = *ring[i], &next = *ring[(i + 1) % ring.size()];
        segment.Next = &next;
        next.Prev = &segment;
        LinkToNext(segment, next);
        // Now, so that the tests only read.
        segment.MakeAngleList(1);
        // A segment gets list 1 in its own turn and list 0 in that of its predecessor, so after
        // the loop both are there for the whole ring.
        next.MakeAngleList(0);
    }
    return ring;
}

// Gives one point more than there are segments: points i and i + 1 are the ends of segment i. For
// a closed ring the last point equals the first.
Segment::CapsuleTree TreeOf(const std::vector<std::unique_ptr<KylSeg2D>>& ring) {
    std::vector<GPointDouble> points;
    for (const auto& segment : ring) points.push_back(segment->P0);
    if (!ring.empty()) points.push_back(ring.back()->P1);
    return Segment::CapsuleTree(std::move(points));
}

}  // namespace

SelPrcPntBox::SelPrcPntBox(const Data::Line::GMultiLine& profile, const GVector3& extrusionDir,
                           const GPointDouble* pointOnFirstPlane, const GPointDouble* pointOnSecondPlane,
                           const GPointDouble* cameraPoint, const Graphics::GCompSelClippingPlane* clip)
    : m_HasDepth(pointOnFirstPlane && pointOnSecondPlane), m_IsOrthographic(!cameraPoint), m_ClippingPlane(clip) {
    profile.GetBoundingBox(m_ProfileMin, m_ProfileMax);
    const std::vector<GPointDouble> points = profile.GetPoints();
    // Without a camera, the z axis is given the sign around which the profile runs anticlockwise.
    // With one, MakeRing alone sees to the sense of the outline.
    const bool isAlong = !cameraPoint && SignedArea(points, extrusionDir) > 0.0;
    m_Frame.InitLandmarkZ(cameraPoint ? -TowardsLine(points, *cameraPoint, -extrusionDir)
                          : isAlong   ? extrusionDir
                                      : -extrusionDir);
    // ImageOf reads the camera in coordinates of the frame, so it has to be set before the profile
    // is projected below.
    if (cameraPoint) m_Camera = m_Frame * *cameraPoint;
    // One plane alone sets no limits. The two may come in either order: heights of 5 and -2 give
    // the range from -2 to 5.
    if (m_HasDepth) {
        const double first = (m_Frame * *pointOnFirstPlane).z, second = (m_Frame * *pointOnSecondPlane).z;
        std::tie(m_DepthMin, m_DepthMax) = std::minmax(first, second);
    }

    std::vector<GPointDouble> images;
    // Corners at the height of the camera have no image and are skipped, and the ring joins their
    // neighbours directly.
    for (const GPointDouble& p : points)
        if (const auto image = ImageOf(m_Frame * p)) images.push_back(*image);
    m_Profile = MakeRing(std::move(images));
    m_ProfileTree = std::make_unique<const Segment::CapsuleTree>(TreeOf(m_Profile));
}

// Destroying the segments and the tree needs their full types, which the includes above provide.
SelPrcPntBox::~SelPrcPntBox() = default;

int SelPrcPntBox::ShouldSelLstBeSmaller(const GPointDouble& lower, const GPointDouble& upper) const {
    // The answer is 1 for a cloud more than five times as large as the profile, 0 for a profile
    // larger than the cloud, and -1 in between. With a cloud of 100, profiles of 10, 120 and 50
    // give 1, 0 and -1.
    const double cloudSize = (upper - lower).Length(), profileSize = (m_ProfileMax - m_ProfileMin).Length();
    return cloudSize / 5.0 > profileSize ? 1 : profileSize > cloudSize ? 0 : -1;
}

std::optional<GPointDouble> SelPrcPntBox::ImageOf(const GPointDouble& p) const {
    if (m_IsOrthographic) return GPointDouble(p.x, p.y, 0.0);
    // A point and its mirror image through the camera have the same quotients, so the image
    // doesn't tell front from back. IsInDepth has to do that where no depth range is given.
    const GVector3 ray = p - m_Camera;
    if (ray.z == 0.0) return {};
    return GPointDouble(ray.x / ray.z, ray.y / ray.z, 0.0);
}

// A camera sees a ball as an ellipse, whose end away from the axis lies farthest from the image of the centre.
double SelPrcPntBox::RadiusOfImage(const GPointDouble& centre, double radius) const {
    if (m_IsOrthographic) return radius;
    const GVector3 ray = centre - m_Camera;
    const double depth = std::abs(ray.z), aside = std::hypot(ray.x, ray.y);
    // A ball that reaches the plane of the camera has no bounded image. With infinity, VoxSelected
    // opens the cell.
    if (depth <= radius) return std::numeric_limits<double>::infinity();
    // On the axis, a ball of radius 3 at a depth of 5 gives tan(asin(0.6)) = 0.75. The plain
    // quotient 3 / 5 would be too small to cover the image.
    return std::tan(std::atan2(aside, depth) + std::asin(radius / ray.Length())) - aside / depth;
}

// A positive margin asks whether a ball of that radius touches the range, a negative one whether
// it lies wholly within. Without a range, a camera takes what has a z up to its own, and a
// parallel view takes everything.
bool SelPrcPntBox::IsInDepth(const GPointDouble& p, double margin) const {
    if (m_HasDepth) return p.z >= m_DepthMin - margin && p.z <= m_DepthMax + margin;
    return m_IsOrthographic || p.z <= m_Camera.z + margin;
}

SelProc_VoxSelectedOutput SelPrcPntBox::VoxSelected(VoxOcExplo3D* cell) const {
    using enum Graphics::GCompSelClippingPlane::EVisibilityState;
    const auto visibility = m_ClippingPlane ? m_ClippingPlane->IsCubeVisible(cell->centre, cell->size * 0.5,
                                                                             Math::Utility::s_AbsoluteAccuracy)
                                            : Visible;
    // All cells score the same, as nearness has no meaning for this selection.
    cell->score = 0.0;
    const GPointDouble centre = m_Frame * cell->centre;
    const double radius = cell->size * HalfDiagonal;
    if (visibility == Hidden || m_Profile.empty() || !IsInDepth(centre, radius)) return SelProc_VoxAllOut;

    const std::optional<GPointDouble> image = ImageOf(centre);
    if (!image) return SelProc_VoxExplore;
    double square = 0.0;
    const int side = SelPrcSegPnt_2D::WhereCont(m_Profile, *m_ProfileTree, *image, &square);
    // If the disc doesn't reach the contour, the whole cell is on the side of its centre.
    // Otherwise, or if the radius is infinite, the cell has to be opened.
    if (!(RadiusOfImage(centre, radius) <= std::sqrt(square))) return SelProc_VoxExplore;
    if (side == Side::Right) return SelProc_VoxAllOut;
    // In a cell taken whole, the points are not tested one by one. So it must be fully visible and
    // within the depth even at its far ends, not just inside the profile.
    const bool isInside = side == Side::Left && visibility == Visible && IsInDepth(centre, -radius);
    return isInside ? SelProc_VoxAllIn : SelProc_VoxExplore;
}

SelProc_CompSelectedOutput SelPrcPntBox::CompSelected(void* point, const GCloudSubset* subset, SelectedComp*) const {
    const GPointDouble world = WorldPoint(point, subset), p = m_Frame * world;
    // The clipping planes are asked in world coordinates, the depth in those of the frame.
    if (IsHidden(m_ClippingPlane, world) || !IsInDepth(p, 0.0)) return SelProc_CompOut;
    const std::optional<GPointDouble> image = ImageOf(p);
    if (!image) return SelProc_CompOut;
    const int side = SelPrcSegPnt_2D::WhereCont(m_Profile, *m_ProfileTree, *image, nullptr);
    // Points on the contour itself belong to the selection.
    return side == Side::OnContour || side == Side::Left ? SelProc_CompIn : SelProc_CompOut;
}

template int Select(Span<VoxOcExplo3D>, SelPrcPntBox&, SelectedList*, SelectedList*, SelectedComp*, Thermometer*);

}  // namespace kyl::Partition::Selection

namespace kyl::Data::Cloud {
// As for Select above, callers can link to this without the body of the template.
template int GCloud::ApplySelectionProcedure(Partition::Selection::SelPrcPntBox&, GCloud*, GCloud*, Thermometer*,
                                             AutoCompactOption) const;
}
