/*
 * Gathers the triangles of a mesh that may touch one given triangle, by answering the questions of
 * an octree walk. VoxSelected decides which cells are worth opening, and CompSelected takes or
 * drops the triangles found in them; for a crowded leaf, FindInCrowd narrows the choice by finer
 * boxes. They share the borrowed triangle, and CompSelected also needs the search number and the
 * neighbours stored at construction, before the walk begins.
 */
#include "kyl/partition/selection/triangle/SelPrcTriTri.h"

#include <algorithm>

#include "kyl/partition/Cells.h"
#include "kyl/partition/MeetsCube_internal.h"
#include "kyl/partition/selection/SelectWalk.h"
#include "kyl/partition/selection/triangle/TriangleTests_internal.h"
#include "kyl/partition/triangle/SliverTree_internal.h"

namespace kyl::Partition::Selection {

SelPrcTriTri::SelPrcTriTri(const Triangle* triangle)
    : m_Triangle(triangle), m_Neighbors(std::to_array(triangle->Neighbor)), m_SearchNum(Triangle::SearchNumInit()) {}

SelProc_VoxSelectedOutput SelPrcTriTri::VoxSelected(VoxOcExplo3D* cell) const {
    return Octree3D::VoxOctree3D::IsInside(*m_Triangle, cell->size * 0.5, cell->centre) ? SelProc_VoxExplore
                                                                                        : SelProc_VoxAllOut;
}

SelProc_CompSelectedOutput SelPrcTriTri::CompSelected(void* triangle, const GCloudSubset*,
                                                      SelectedComp* current) const {
    Triangle* const t = static_cast<Triangle*>(triangle);
    // A triangle can lie in several leaves; the visit mark lets only the first report it. The
    // exclusions compare addresses.
    if (!IsFirstVisit(*t, m_SearchNum) || t == m_Triangle || std::ranges::count(m_Neighbors, t)) return SelProc_CompOut;
    if (current) current->m_Comp = t;
    return SelProc_CompIn;
}

std::optional<std::vector<std::uint32_t>> SelPrcTriTri::FindInCrowd(const VoxOcExplo3D& leaf) const {
    using Octree3D::SliverTree;
    const Cell<3> cell{leaf.centre, leaf.size / 4};
    const SliverTree* const slivers = SliverTree::OfCrowd(*leaf.voxel, cell);
    if (!slivers) return std::nullopt;

    // Scales the leaf to run from -1 to 1: with size 8, Quarter is 2 and scale 0.25, so a corner 4
    // from the centre lands at 1.
    const double scale = 0.5 / cell.Quarter, margin = 1e-6 + 2 * Math::Utility::s_AbsoluteAccuracy * scale;
    std::array<GVector3, 3> corners;
    for (int k = 0; k < 3; ++k) corners[std::size_t(k)] = (m_Triangle->Corner(k) - cell.Centre) * scale;
    return slivers->FindWhere([&](const SliverTree::Box& box) {  // made a cube, and the triangle with it
        std::array<GVector3, 3> inBox;
        for (std::size_t axis = 0; axis < 3; ++axis) {
            const auto& [direction, low, high] = box.Ranges[axis];
            const GVector3 along(direction[0], direction[1], direction[2]);
            // Maps the range of the box to -1 to 1: low 0.2 and high 0.6 give middle 0.4 and half
            // 0.2, so 0.5 becomes about 0.5. The margin also keeps the divisor above zero for a
            // flat box.
            const double middle = 0.5 * (double(low) + high), half = 0.5 * (double(high) - low) + margin;
            for (std::size_t k = 0; k < 3; ++k) inBox[k][axis] = (Dot(corners[k], along) - middle) / half;
        }
        return Octree3D::MeetsCube(inBox, 1.0);
    });
}

template int Select(Span<VoxOcExplo3D>, SelPrcTriTri&, SelectedList*, SelectedList*, SelectedComp*, Thermometer*);

}  // namespace kyl::Partition::Selection
