// The ground under a cloud: the points that lie in no cone that opens upwards from another one. The walk selects
// nothing; it fills a second cloud.
//
//     GCloud ground;
//     SelPrcGroundPoints procedure(cloud, ground, GVector3::ZDir, tangent, nullptr);
//     Select(ConstructVoxOcExplo3D(cloud), procedure, nullptr, nullptr, nullptr, nullptr);
#pragma once

#include <map>

#include "kyl/math/GPointDouble.h"
#include "kyl/partition/selection/Select.h"

namespace kyl::General {
class ThermProgress;
}

namespace kyl::Partition::Selection {

struct SelPrcGroundPoints : SelectProc3D {
    GVector3 m_Dir;                      // only handed on: cones open along z, see GCloud::IsPointInCones
    double m_Angle;                      // the tangent of half their opening; above 0
    General::ThermProgress* m_Progress;  // may be null; asked at each point whether to stop, and not advanced
    GCloud* m_Ground;
    std::map<const Data::Cloud::GCloudSubset*, Data::Cloud::GCloudSubset*> m_SubsetsMap;  // from the walked cloud's

    // The ground, which is borrowed, becomes a clone of the walked cloud without points.
    SelPrcGroundPoints(const GCloud& walked, GCloud& ground, const GVector3& direction, double angle,
                       General::ThermProgress* progress);
    SelProc_VoxSelectedOutput VoxSelected(VoxOcExplo3D* cell) const;
    SelProc_CompSelectedOutput CompSelected(const PointInfo& point, SelectedComp*);

private:
    bool IsAboveGround(const GPointDouble& p) const;

    bool m_HasGround = false;
};

}  // namespace kyl::Partition::Selection
