// A cell gets as many points as cover its image at the spacing. Cells whose image is smaller than one such step would
// get none, so what the children lose by rounding is handed back to them one point each, the nearest first. The walk
// ends at cells without a point: it costs what the window shows, not what the cloud holds.
#include "kyl/data/cloud/display/iS3_CloudDisplayMain_internal.h"

#include <algorithm>
#include <array>
#include <span>

#include "kyl/foundation/TBBHelper.h"
#include "kyl/graphics/Camera.h"
#include "kyl/partition/selection/PointTests_internal.h"
#include "kyl/partition/VoxOctree3D.h"

namespace kyl::Data::Cloud {

using Partition::Octree3D::VoxOcExplo3D;

namespace {

constexpr std::size_t EnoughTasks = 256;  // subtrees, for all cores to stay busy

// How wide a cube with side 1 is along a unit vector. That is also the area of its image along it.
double WidthOfUnitCube(const GVector3& v) { return std::abs(v.x) + std::abs(v.y) + std::abs(v.z); }

bool CanShowMore(const iS3_CloudDisplayExplore& cell) { return cell.Portion < cell.Cell.voxel->GetPointCount(); }

}  // namespace

iS3_CloudDisplayMain::iS3_CloudDisplayMain(const Graphics::Camera& camera, double pixelSpacing,
                                           const Graphics::GCompSelClippingPlane* clipping)
    : m_Eye(camera.GetPosition()),
      m_Direction(camera.GetNormedDirection()),
      m_IsPerspective(camera.IsPerspective()),
      m_Clipping(clipping) {
    const double scale = camera.GetScaleWinObj(nullptr);
    m_UnitPortion = WidthOfUnitCube(m_Direction) * (scale / pixelSpacing) * (scale / pixelSpacing);

    const GVector3 right = camera.GetRight(), up = Cross(right, m_Direction);
    const auto addSides = [&](const GVector3& across, double pixels) {
        const double half = 0.5 * pixels / scale;  // in perspective, at depth 1
        for (const GVector3& inwards : {across, -across})
            m_Sides.push_back(m_IsPerspective ? Side{inwards + half * m_Direction, 0.0} : Side{inwards, half});
    };
    addSides(right, camera.GetViewportWidth());
    addSides(up, camera.GetViewportHeight());
    if (m_IsPerspective) {
        m_Sides.push_back({m_Direction, -camera.GetNear()});
        m_Sides.push_back({-m_Direction, camera.GetFar()});
    }
}

// Nothing for a cell that is out of view.
std::optional<iS3_CloudDisplayExplore> iS3_CloudDisplayMain::Judge(const VoxOcExplo3D& cell, unsigned flags) const {
    const GVector3 fromEye = cell.centre - m_Eye;
    for (std::size_t k = 0; k < m_Sides.size(); ++k) {
        if (flags >> k & 1) continue;
        const double height = m_Sides[k].HeightOfEye + Dot(fromEye, m_Sides[k].Inwards);
        const double reach = 0.5 * cell.size * WidthOfUnitCube(m_Sides[k].Inwards);
        if (height < -reach) return std::nullopt;
        if (height > reach) flags |= 1u << k;
    }
    if (Partition::Selection::IsHidden(m_Clipping, cell)) return std::nullopt;

    const double depth = Dot(fromEye, m_Direction), reach = 0.5 * cell.size * WidthOfUnitCube(m_Direction);
    const double count = cell.voxel->GetPointCount(), nearest = depth - reach;
    double portion = m_UnitPortion * cell.size * cell.size;
    if (m_IsPerspective) portion = nearest > 0.0 ? portion / (nearest * nearest) : count;
    iS3_CloudDisplayExplore seen{cell, std::uint32_t(portion < count ? portion : count), flags};
    seen.Cell.score = depth + reach;
    return seen;
}

template <class Visit>
void iS3_CloudDisplayMain::ForEachShownChild(const iS3_CloudDisplayExplore& parent, const Visit& visit) const {
    std::array<iS3_CloudDisplayExplore, 8> room;
    std::size_t count = 0;
    std::uint64_t total = 0;
    for (int i = 0; i < 8; ++i) {
        if (!parent.Cell.voxel->children[i]) continue;
        if (const auto child = Judge(parent.Cell.Child(i), parent.Flags)) {
            room[count++] = *child;
            total += child->Portion;
        }
    }
    const std::span children(room.data(), count);
    if (total == 0) std::ranges::stable_sort(children, {}, [](const auto& child) { return child.Cell.score; });
    for (iS3_CloudDisplayExplore& child : children) {
        if (total < parent.Portion && CanShowMore(child)) ++child.Portion, ++total;
        if (child.Portion > 0) visit(child);
    }
}

void iS3_CloudDisplayMain::AddLeaves(const iS3_CloudDisplayExplore& cell, Cells& leaves) const {
    if (!cell.Cell.voxel->IsInternal()) return leaves.push_back(cell);
    ForEachShownChild(cell, [&](const iS3_CloudDisplayExplore& child) { AddLeaves(child, leaves); });
}

iS3_CloudDisplayMain::Cells iS3_CloudDisplayMain::GetSaturationVal(const VoxOcExplo3D& root,
                                                                   std::uint32_t budget) const {
    std::optional<iS3_CloudDisplayExplore> top = root.voxel ? Judge(root, 0) : std::nullopt;
    if (!top) return {};
    if (!root.voxel->IsInternal()) {  // it has no parent to round it up
        top->Portion += CanShowMore(*top);
        return {*top};
    }
    top->Portion = budget;

    Cells tasks{*top};
    const auto isInner = [](const iS3_CloudDisplayExplore& cell) { return cell.Cell.voxel->IsInternal(); };
    while (tasks.size() < EnoughTasks && std::ranges::any_of(tasks, isInner)) {
        Cells finer;
        const auto add = [&](const iS3_CloudDisplayExplore& cell) { finer.push_back(cell); };
        for (const iS3_CloudDisplayExplore& cell : tasks) isInner(cell) ? ForEachShownChild(cell, add) : add(cell);
        tasks.swap(finer);
    }
    std::vector<Cells> found(tasks.size());
    Multithread::TBBHelper::ParallelForEach(Multithread::Indices(0, tasks.size(), 1),
                                            [&](std::size_t i) { AddLeaves(tasks[i], found[i]); });
    Cells leaves;
    for (const Cells& some : found) leaves.insert(leaves.end(), some.begin(), some.end());
    return leaves;
}

}  // namespace kyl::Data::Cloud
