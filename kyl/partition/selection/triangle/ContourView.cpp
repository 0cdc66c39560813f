// Line and triangles are mapped onto one image plane and compared there. A cell is judged by a disc that holds the
// image of the ball around it.
#include "kyl/partition/selection/triangle/ContourView.h"

#include <algorithm>
#include <utility>

#include "kyl/data/line/GMultiLine.h"
#include "kyl/data/primitive/TriangleFanCursor.h"
#include "kyl/foundation/TBBHelper.h"
#include "kyl/partition/selection/PointTests_internal.h"
#include "kyl/partition/selection/SelectWalk.h"
#include "kyl/partition/selection/triangle/TriangleTests_internal.h"

namespace kyl::Partition::Selection {

using Math::Utility::s_AbsoluteAccuracy;
using Visibility = Graphics::GCompSelClippingPlane::EVisibilityState;

// The view draws three mark numbers: for triangles chosen ahead, rejected ahead, and decided. Any
// other number found on a triangle counts as undecided, so marks needn't be cleared between
// searches.
ContourView::ContourView(const GVector3& direction, std::uint32_t options, const GPointDouble* eye,
                         const Graphics::GCompSelClippingPlane* clip)
    : m_Direction(direction.Normalized()),
      m_Orientation(options & (Front | Back)),
      m_Classes(options & Anywhere),
      m_PreselectNum(Triangle::SearchNumInit()),
      m_PrerejectNum(Triangle::SearchNumInit()),
      m_VisitedNum(Triangle::SearchNumInit()),
      m_Parallel(!eye),
      m_Clip(clip) {
    m_Frame.InitLandmarkZ(eye ? -direction : direction);
    if (eye) m_Eye = *eye, m_EyeLocal = m_Frame * *eye;
}

// With an eye, offsets are divided by the depth and turned to the opposite side: 2 across at depth
// 4 lands 0.5 from the eye's image. Line and triangles are turned alike, so comparisons between
// them still hold. In a parallel view the scale is 1 and sizes stay as they are.
GPointDouble ContourView::ImageOf(const GPointDouble& p) const {
    const GVector3 ray = p - m_Eye;
    const double scale = m_Parallel ? 1.0 : -1.0 / DepthOf(p);
    return {m_EyeLocal.x + scale * Dot(m_Frame.Row(0), ray), m_EyeLocal.y + scale * Dot(m_Frame.Row(1), ray), 0.0};
}

std::vector<GPointDouble> ContourView::ImageOf(const GMultiLine& line) const {
    std::vector<GPointDouble> image = line.GetPoints();
    for (GPointDouble& p : image) p = ImageOf(p);
    // A point level with the eye has depth 0 and no finite image. It drops out, and its neighbours
    // in the line become adjacent.
    std::erase_if(image, [](const GPointDouble& p) { return !p.IsValid(); });
    // A lone point gets a twin close by, so that there is a segment to compare with. An empty
    // image stays empty.
    if (image.size() == 1) image.push_back(image[0] + GVector3(2 * s_AbsoluteAccuracy, 0, 0));
    return image;
}

// Settles a cell without looking at the line where that is possible. The disc is filled in only
// when the answer is empty, and the caller must then compare it with the line.
std::optional<SelProc_VoxSelectedOutput> ContourView::JudgeUnseen(const VoxOcExplo3D& cell, Disc& image) const {
    // A triangle that planes cut may owe its class to a corner that they hide: it is met where they cut it.
    const Visibility visibility =
        m_Clip ? m_Clip->IsCubeVisible(cell.centre, cell.size * 0.5, s_AbsoluteAccuracy) : Visibility::Visible;
    if (visibility == Visibility::Hidden) return SelProc_VoxAllOut;
    if (visibility == Visibility::Partial) return SelProc_VoxExplore;
    // When every class is wanted, the place relative to the line doesn't matter.
    if (m_Classes == Anywhere) return TakeWhole();
    double radius = cell.size * HalfDiagonal;
    if (!m_Parallel) {
        const double depth = DepthOf(cell.centre);
        if (depth < -radius) return SelProc_VoxAllOut;
        // A ball that touches the plane of the eye has no bounded image. Past this line the depth
        // exceeds the radius, which keeps the divisor below above 0. A radius of 2 at depth 10,
        // straight ahead, becomes 2 * 10 / (10 * 8) = 0.25.
        if (depth <= radius) return SelProc_VoxExplore;
        // A step s from the centre c moves the image by (s_xy c_z - c_xy s_z) / (c_z (c_z + s_z)), and by the
        // Cauchy-Schwarz inequality the numerator is at most |s| |c|.
        radius *= (cell.centre - m_Eye).Length() / (depth * (depth - radius));
    }
    image = {ImageOf(cell.centre), radius};
    return std::nullopt;
}

// Leaves a decided triangle alone and accepts null. The answer is handed back unchanged, so a
// caller can spread it and return it in one expression.
bool ContourView::Spread(Triangle* t, bool isSelected) const {
    if (t && GetMark(*t) != m_VisitedNum) SetMark(*t, isSelected ? m_PreselectNum : m_PrerejectNum);
    return isSelected;
}

bool ContourView::SpreadAround(Triangle& t, int corner, bool isSelected) {
    if (!(DepthOf(t.Corner(corner)) > 0.0)) return isSelected;  // some around it may lie wholly behind the eye
    m_Fan.clear();
    Details::TrianglesAroundVertex(&t, corner, m_Fan);
    for (Triangle* const other : m_Fan) Spread(other, isSelected);
    return isSelected;
}

SelProc_CompSelectedOutput ContourView::CompSelected(void* triangle, const GCloudSubset*, SelectedComp* current) {
    Triangle& t = *static_cast<Triangle*>(triangle);
    // The old mark must be read before it is overwritten, as it says whether the triangle was met
    // before or had its class settled by a neighbour.
    const std::uint32_t mark = GetMark(t);
    SetMark(t, m_VisitedNum);
    m_WasDecidedBefore = mark == m_VisitedNum;
    if (m_WasDecidedBefore || mark == m_PrerejectNum) return SelProc_CompOut;
    if (m_Clip && m_Clip->IsTriangleVisible(t, s_AbsoluteAccuracy) == Visibility::Hidden) return SelProc_CompOut;

    // A mark for chosen ahead spares only the test of the class. The clipping planes above and the
    // orientation below still apply.
    if (mark != m_PreselectNum && m_Classes != Anywhere) {
        const auto isBeforeEye = [&](const MeshVertex* v) { return DepthOf(v->Position) > 0.0; };
        if (std::ranges::none_of(t.Vertex, isBeforeEye) || !IsInClasses(t)) return SelProc_CompOut;
    }
    // With both flags or neither, the orientation isn't tested. A triangle seen edge-on gives 0
    // and passes either way.
    if (m_Orientation == Front || m_Orientation == Back) {
        const double away = Dot(std::as_const(t).GetNormal(0), ViewVectorAt(t));
        if (m_Orientation == Front ? away > 0.0 : away < 0.0) return SelProc_CompOut;
    }
    if (current) current->m_Comp = triangle;
    return SelProc_CompIn;
}

// Carries on after an earlier view without listing its triangles again. Call it before the walk,
// since it replaces the table of what this view has listed.
void ContourView::PassOver(const ContourView& earlier, const std::vector<Triangle*>& listed) {
    m_IsListed = earlier.m_IsListed;
    Multithread::TBBHelper::ParallelForEach(Multithread::TBBHelper::MakeBlockedRange(listed),
                                            [this](Triangle* t) { SetMark(*t, m_VisitedNum); });
}

// Asking also records the triangle, so a second call for it gives false. One without a table index
// can't be recorded and always counts as new. The table grows on demand: index 7 makes it 8 long.
bool ContourView::IsFirstListing(const Triangle& t) {
    if (t.TableIndex == Data::Primitive::NoTableIndex) return true;
    if (t.TableIndex >= m_IsListed.size()) m_IsListed.resize(std::size_t(t.TableIndex) + 1);
    if (m_IsListed[t.TableIndex]) return false;
    return m_IsListed[t.TableIndex] = true;
}

void ContourView::List(Triangle& t, SelectedList& list) {
    if (IsFirstListing(t)) list.New(SelectedComp{.m_Comp = &t});
}

// A triangle that comes again is answered as rejected, whatever it was.
int ContourView::AddInListComp(void* triangle, const GCloudSubset*, SelectedComp*, int, SelectedList& list) {
    // The flag belongs to the triangle that CompSelected judged last, so this call must directly
    // follow that one.
    if (!m_WasDecidedBefore) List(*static_cast<Triangle*>(triangle), list);
    return 0;
}

void ContourView::AddInListVox(ContourView& self, const Octree3D::VoxOctree3D& node, int which, SelectedList& list) {
    Details::AddTrianglesInListOnce(self, node, list, which == Details::ToSelected);
}

namespace Details {

// Appends to the list without clearing it, and returns 1 if the walk around the vertex ended in a
// broken fan.
int TrianglesAroundVertex(Triangle* t, int corner, std::vector<Triangle*>& out) {
    using namespace Data::Primitive;
    const auto end = WalkFan(t, t->Vertex[corner], [&](Triangle& other, int) { out.push_back(&other); });
    return end == TriangleFanCursor::State::Broken;
}

// A triangle that only passes through the cell needn't share its fate: it gets its own test.
void AddTrianglesInListOnce(ContourView& procedure, const VoxOctree3D& node, SelectedList& list, bool areSelected) {
    // The mark is read at each visit, so a triangle decided in one leaf is passed over in the
    // next, and the second pass skips what the first has listed.
    const auto forEachUndecided = [&](const auto& visit) {
        ForEachCompBelow<ContourView>(node, [&](const VoxOctree3D& leaf, void* triangle, const GCloudSubset*) {
            Triangle& t = *static_cast<Triangle*>(triangle);
            if (GetMark(t) != procedure.m_VisitedNum) visit(leaf, t);
        });
    };
    if (areSelected) {
        forEachUndecided([&](const VoxOctree3D& leaf, Triangle& t) {
            const auto isInLeaf = [&](const MeshVertex* v) { return leaf.tables[0].IsPresent(v); };
            // Only a triangle with a corner in the leaf's own table shares the fate of a selected
            // cell. Leaves of another kind have their triangles tested in the second pass.
            if (leaf.kind != Octree3D::VoxelType::TwoTables || std::ranges::none_of(t.Vertex, isInLeaf)) return;
            SetMark(t, procedure.m_VisitedNum);
            procedure.List(t, list);
        });
    }
    forEachUndecided([&](const VoxOctree3D&, Triangle& t) {
        const bool isSelected = procedure.CompSelected(&t, nullptr, nullptr) == SelProc_CompIn;
        if (isSelected == areSelected) {
            procedure.List(t, list);
        } else {  // for the cell that will list it
            // CompSelected has just marked the triangle as decided. Replacing that mark makes it
            // undecided again but keeps the verdict on its class, so it can still reach the other
            // list.
            SetMark(t, isSelected ? procedure.m_PreselectNum : procedure.m_PrerejectNum);
        }
    });
}

}  // namespace Details
}  // namespace kyl::Partition::Selection
