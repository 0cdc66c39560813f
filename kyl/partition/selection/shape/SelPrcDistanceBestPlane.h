// How far a point lies from the surface of a cloud. In each leaf of the cloud's octree, the tangent plane of the point
// nearest to the measured one stands for that surface; with a direction, of the one nearest to the line. Run Select
// without lists or record, and read the results.
#pragma once

#include <cstdint>
#include <limits>
#include <optional>

#include "kyl/Fwd.h"
#include "kyl/math/GPointDouble.h"
#include "kyl/partition/selection/Select.h"

namespace kyl::Partition::Octree3D {
class VoxBaseMulti;
}

namespace kyl::Partition::Selection {

// For one search. Any number of them may run on one octree together.
struct SelPrcDistanceBestPlane : SelectProc3D {
    using GPointDouble = Math::Algebra::GPointDouble;
    using GVector3 = Math::Algebra::GVector3;

    // From this m_MaxSqDist on, only the cells at the point are looked at: within 0.003, in the unit of the cloud.
    static constexpr double NoLimit = 1e18f;

    // ---- What is asked. Pointers are borrowed.
    const Data::Cloud::GCloud* m_Cloud;
    GPointDouble m_QueryPoint;
    const GVector3* m_RefDir;  // may be null
    double m_MaxSqDist;
    // Of the normals with m_RefDir. With a direction also of the cone around it in which leaves count; up to -1, only
    // those along the line do.
    double m_MinCos;
    GVector3 m_Direction;  // of length 1: measures along it, instead of along the normals
    bool m_UseRefDir;
    bool m_HasDirection;
    bool m_AllowFlip;                              // and against it
    const Octree3D::VoxBaseMulti* m_NormalOctree;  // the one that is walked
    bool m_NoSideTest;
    double m_Reach = 0.0;  // how far a plane holds around its points; if that is less, a leaf side

    // ---- Results
    double m_BestSqDist = std::numeric_limits<double>::max();
    // -1 when the surface lies against the direction; without one, when the point lies behind a scanned surface.
    std::int16_t m_Sign = 1;
    bool m_Found = false;
    // False: no plane holds at the foot, and the nearest point is taken.
    bool m_IsOnPlane = false;
    GPointDouble m_BestPoint;
    GVector3 m_BestNormal;

    SelPrcDistanceBestPlane(const Data::Cloud::GCloud* cloud, const GPointDouble& queryPoint, const GVector3* refDir,
                            double maxSqDist, const GVector3* direction, bool allowFlip, bool useRefDir, double minCos,
                            const Octree3D::VoxBaseMulti* normalOctree, bool noSideTest);
    SelProc_VoxSelectedOutput VoxSelected(VoxOcExplo3D* cell);
    int SelectPointsInVoxel(VoxOcExplo3D* leaf);
    void MoveFoot(const GPointDouble& foot);  // of the surface that was found, to a better place

private:
    bool IsWithinReach(double squareDistance) const;
    // To the measured point; with a direction, to its line. The leaf isn't empty.
    PointInfo FindNearestPoint(const Octree3D::VoxOctree3D& leaf, GPointDouble& position) const;
    bool IsOnTheWay(const GPointDouble& p, double reach) const;

    double m_SqToBeat = std::numeric_limits<double>::max();  // by a better plane
    bool m_HasSides = false;                                 // by the scanner of what was found
};

}  // namespace kyl::Partition::Selection
