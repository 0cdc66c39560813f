// Triangles near a point, in the search octree of a mesh: the one with the nearest free edge, the nearest one, and all
// within a distance. Distances are squared.
//
// The first two look for one triangle: run Select with a "best" record, which gets the triangle and its distance. The
// third fills a list.
#pragma once

#include <cstdint>

#include "kyl/math/GPointDouble.h"
#include "kyl/partition/selection/Select.h"

namespace kyl::Partition::Selection {

// The triangle whose free edge passes nearest to the point. Only edges count on which the point has a foot, strictly
// between their ends, and whose triangle lies on the point's side or under it. For one search only.
struct SelPrcTriPnt : SelectProc3D {
    Math::Algebra::GPointDouble m_Center;
    double m_SqDist;        // edges at this distance or beyond don't count
    double m_SqVertexDist;  // edges nearer than this don't count when the point lies at one of their ends
    double m_SqBestDist = 1e38;
    std::uint32_t m_SearchNum;

    SelPrcTriPnt(const Math::Algebra::GPointDouble& center, double sqDist, double sqVertexDist);
    SelProc_VoxSelectedOutput VoxSelected(VoxOcExplo3D* cell) const;
    SelProc_CompSelectedOutput CompSelected(void* triangle, const Data::Cloud::GCloudSubset*, SelectedComp* current);
};

// The nearest triangle. Among those that meet in the nearest vertex, one at the border of the mesh wins. Far from the
// mesh, FindNearestTriangle runs it much faster than Select does.
struct SelPrcTriPnt3 : SelectProc3D {
    Math::Algebra::GPointDouble m_Center;
    double m_SqDist;        // triangles beyond don't count
    int m_BestFeature = 6;  // where the nearest point lies on the best triangle, see Triangle.h
    double m_SqStopDist;    // a triangle nearer than this is taken at once
    std::uint32_t m_SearchNum;
    bool m_HasDirection;  // only triangles count that face it
    Math::Algebra::GVector3 m_Direction;
    double m_MinCos;

    SelPrcTriPnt3(const Math::Algebra::GPointDouble& center, double sqDist, double sqStopDist,
                  const Math::Algebra::GVector3* direction, double minCos);
    void Init(const Math::Algebra::GPointDouble& center);  // for another search with the same distances and direction
    SelProc_VoxSelectedOutput VoxSelected(VoxOcExplo3D* cell) const;
    SelProc_CompSelectedOutput CompSelected(void* triangle, const Data::Cloud::GCloudSubset*, SelectedComp* current);
};

// All triangles within a distance. One that lies in several leaves is listed several times.
struct SelPrcTriPnt4 : SelectProc3D {
    Math::Algebra::GPointDouble m_Center;
    double m_SqDist;
    std::uint32_t m_SearchNum;
    bool m_SkipLinked;    // leaves out triangles whose Scratch is in use
    bool m_SkipSelected;  // leaves out selected triangles

    SelPrcTriPnt4(const Math::Algebra::GPointDouble& center, double sqDist, bool skipLinked, bool skipSelected);
    void Init(const Math::Algebra::GPointDouble& center);
    SelProc_VoxSelectedOutput VoxSelected(VoxOcExplo3D* cell) const;
    SelProc_CompSelectedOutput CompSelected(void* triangle, const Data::Cloud::GCloudSubset*,
                                            SelectedComp* current) const;
};

}  // namespace kyl::Partition::Selection
