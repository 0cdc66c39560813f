// The points of a cloud in a band beside a polyline, as both are seen along the normal of a plane: up to one width on
// its left and another on its right, at any height. The band is closed, and is cut where the polyline ends. Left is
// seen from the side that the normal points to; points on the line count as right.
#pragma once

#include <vector>

#include "kyl/partition/segment/PolylineTree.h"
#include "kyl/partition/selection/Select.h"

namespace kyl::Partition::Selection {

class SelPrcAlongMultiline : public SelectProc3D {
public:
    bool IsParallel() const { return true; }

    // Fewer than two vertices, or a null normal, select nothing; so does a negative width on its side.
    SelPrcAlongMultiline(const Multiline& line, double leftWidth, double rightWidth, const GPointDouble& planePoint,
                         const GVector3& planeNormal);
    SelProc_VoxSelectedOutput VoxSelected(VoxOcExplo3D* cell) const;
    SelProc_CompSelectedOutput CompSelected(void* point, const Data::Cloud::GCloudSubset* subset, SelectedComp*) const;

private:
    GPointDouble OnPlane(const GPointDouble& p) const {
        return p - Dot(p - m_PlanePoint, m_PlaneNormal) * m_PlaneNormal;
    }
    GVector3 DirectionOf(std::uint32_t segment) const;

    Segment::PolylineTree m_Line;      // on the plane, without repetitions
    std::vector<double> m_Abscissas;   // of its points: the length up to them
    double m_LeftWidth, m_RightWidth;  // wider by the absolute accuracy
    GPointDouble m_PlanePoint;
    GVector3 m_PlaneNormal;  // of length 1
};

}  // namespace kyl::Partition::Selection
