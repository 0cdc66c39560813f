// Inside is told by the winding number. For a simple contour that is the side of its nearest segment, but it also
// holds for a lasso whose ends cross, as those drawn by hand often do.
#include "kyl/partition/selection/triangle/SelPrcTriCnt2.h"

#include <utility>

#include "kyl/data/primitive/Triangle.h"
#include "kyl/partition/selection/SelectWalk.h"

namespace kyl::Partition::Selection {

SelPrcTriCnt2::SelPrcTriCnt2(const GMultiLine& contour, const GVector3& direction, std::uint32_t options,
                             const GPointDouble* eye, const Graphics::GCompSelClippingPlane* clip)
    : ContourView(direction, options, eye, clip) {
    std::vector<GPointDouble> ring = ImageOf(contour);
    // The first point comes again at the end, so that the tree also holds the segment that closes
    // the contour; an empty ring has no front to repeat.
    if (!ring.empty()) ring.push_back(ring.front());
    m_Segments = Segment::PolylineTree(std::move(ring));
}

SelPrcTriCnt2::Place SelPrcTriCnt2::PlaceOf(const Disc& image) const {
    const double reach = image.Radius + Math::Utility::s_AbsoluteAccuracy;
    // The contour is asked first: once no segment is within reach, the whole disc lies on one side
    // of it, and the winding number of the centre holds for all of the disc.
    if (m_Segments.FindFirstNearer(image.Centre, reach * reach)) return Place::OnContour;
    return m_Segments.WindingNumber(image.Centre) != 0 ? Place::In : Place::Out;
}

SelPrcTriCnt2::Place SelPrcTriCnt2::PlaceOf(const MeshVertex& v) {
    const auto measure = [&] { return DepthOf(v.Position) > 0.0 ? PlaceOf({ImageOf(v.Position), 0.0}) : Place::Out; };
    if (v.TableIndex == Data::Primitive::NoTableIndex) return measure();
    // The table has to grow before the reference into it is taken; measuring leaves the table
    // alone, so the reference stays good. Places are kept by index alone, so the vertices must
    // come from one table.
    if (v.TableIndex >= m_VertexClass.size()) m_VertexClass.resize(std::size_t(v.TableIndex) + 1, Place::Unknown);
    Place& place = m_VertexClass[v.TableIndex];
    if (place == Place::Unknown) place = measure();
    return place;
}

bool SelPrcTriCnt2::IsInClasses(Triangle& t) {
    bool hasIn = false, hasOut = false;
    for (int k = 0; k < 3; ++k) {
        const Place place = PlaceOf(*t.Vertex[k]);
        const bool isIn = place == Place::In, isOut = place == Place::Out;
        if ((m_Classes == Inside && !isIn) || (m_Classes == Outside && !isOut)) return SpreadAround(t, k, false);
        if ((m_Classes == InsideOrCrossing && isIn) || (m_Classes == OutsideOrCrossing && isOut))
            return SpreadAround(t, k, true);
        hasIn |= isIn;
        hasOut |= isOut;
    }
    // Inside and Outside get here with all three corners right, InsideOrCrossing without a corner
    // inside, so it fails. Crossing needs both sides: one corner in and two on the contour don't
    // do.
    return m_Classes == Inside || m_Classes == Outside || (m_Classes == Crossing && hasIn && hasOut);
}

SelProc_VoxSelectedOutput SelPrcTriCnt2::VoxSelected(VoxOcExplo3D* cell) const {
    cell->score = 0.0;
    Disc image;
    if (const auto answer = JudgeUnseen(*cell, image)) return *answer;
    const Place place = PlaceOf(image);
    if (place == Place::OnContour) return SelProc_VoxExplore;
    // A side not asked for is dropped even with Crossing, as a triangle with corners on both sides
    // is also met in cells at the contour.
    if (!(m_Classes & (place == Place::In ? Inside : Outside))) return SelProc_VoxAllOut;
    return m_Classes & Crossing ? TakeWhole() : SelProc_VoxExplore;  // else its triangles may stick out
}

template int Select(Span<VoxOcExplo3D>, SelPrcTriCnt2&, SelectedList*, SelectedList*, SelectedComp*, Thermometer*);

}  // namespace kyl::Partition::Selection
