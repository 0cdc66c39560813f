#include "kyl/partition/selection/triangle/SelPrcTriTri.h"

#include <algorithm>

#include "kyl/partition/selection/SelectWalk.h"
#include "kyl/partition/selection/triangle/TriangleTests_internal.h"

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
    if (!IsFirstVisit(*t, m_SearchNum) || t == m_Triangle || std::ranges::count(m_Neighbors, t)) return SelProc_CompOut;
    if (current) current->m_Comp = t;
    return SelProc_CompIn;
}

template int Select(Span<VoxOcExplo3D>, SelPrcTriTri&, SelectedList*, SelectedList*, SelectedComp*, Thermometer*);

}  // namespace kyl::Partition::Selection
