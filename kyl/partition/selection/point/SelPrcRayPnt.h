// The first point of a cloud that a ray meets: among the points within a radius of its line, the one nearest to its
// origin.
#pragma once

#include "kyl/Fwd.h"
#include "kyl/math/GPointDouble.h"
#include "kyl/partition/selection/Select.h"

namespace kyl::Partition::Selection {

// For one search with a "best" record, which gets the point and its distance.
struct SelPrcRayPnt : SelectProc3D {
    using GPointDouble = Math::Algebra::GPointDouble;
    using GVector3 = Math::Algebra::GVector3;

    // Options, added up.
    enum Options : unsigned {
        BothWays = 1,      // points behind the origin count too
        FromOrigin = 2,    // the distance is that from the origin, instead of that along the ray
        ScannedAlong = 4,  // see cosLimit
    };

    GPointDouble m_Origin;
    GVector3 m_Direction;  // of length 1
    double m_MaxRayDist;
    double m_BestDist = 1e38;
    GPointDouble m_BestPoint;  // the foot of the best point on the line
    unsigned m_Options;
    double m_CosLimit;

    // With a limit from -1 to 1, only points count whose direction to the scanner makes at most that cosine with the
    // ray; at least that with ScannedAlong.
    SelPrcRayPnt(const GPointDouble& origin, const GVector3& direction, double maxRayDist, unsigned options,
                 double cosLimit);
    SelProc_VoxSelectedOutput VoxSelected(VoxOcExplo3D* cell) const;
    SelProc_CompSelectedOutput CompSelected(const Data::Cloud::PointInfo& point, SelectedComp* current);
};

}  // namespace kyl::Partition::Selection
