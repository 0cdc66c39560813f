// The triangle whose free edge lies nearest to a point. Run Select on the mesh's octree with a "best" record: with the
// result 1 it holds the triangle and the squared distance. It serves one search.
#pragma once

#include <cstdint>

#include "kyl/math/GPointDouble.h"
#include "kyl/partition/selection/Select.h"

namespace kyl::Partition::Selection {

struct SelPrcTriFreePnt : SelectProc3D {
    GPointDouble m_Point;
    GVector3 m_Direction;  // of length 1, or null
    double m_MaxSquareDist;
    double m_BestSquareDist = 1e38;
    std::uint32_t m_SearchNum;
    bool m_HasDirection;
    bool m_MarkedEdgesOnly;  // see Triangle::GetAttribEdge

    // Only edges below the squared distance count. With a direction, which may be null, distances are weighted: they
    // count up to three times as the edge lies off that direction, and again as the point lies over the triangle
    // rather than beyond the edge.
    SelPrcTriFreePnt(const GPointDouble& point, double maxSquareDist, const GVector3* direction, bool markedEdgesOnly);

    SelProc_VoxSelectedOutput VoxSelected(VoxOcExplo3D* cell) const;
    SelProc_CompSelectedOutput CompSelected(void* triangle, const Data::Cloud::GCloudSubset*, SelectedComp* current);
};

}  // namespace kyl::Partition::Selection
