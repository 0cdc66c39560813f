// A section of a cloud: the walk selects nothing, but projects the points near a plane onto it. Run Select without
// lists, and read the two clouds; a further walk adds to them.
#pragma once

#include <memory>
#include <vector>

#include "kyl/math/GPointDouble.h"
#include "kyl/partition/selection/Select.h"

namespace kyl::Partition::Selection {

struct SelPrcPlane2 : SelectProc3D {
    GPointDouble m_Point;
    GVector3 m_Normal;  // of length 1, or null
    double m_Tolerance;
    // Of each leaf that gives at least three feet, the one nearest to their mean.
    std::unique_ptr<GCloud> m_Representatives;
    std::unique_ptr<GCloud> m_Projected;  // the feet of all points that are at most the tolerance away
    struct Leaf {
        GPointDouble Foot;  // the one nearest to the mean
        std::size_t FootCount;
        double Side;
    };
    static constexpr std::size_t FewestRepresented = 3;
    std::vector<Leaf> m_Leaves;  // all that give a foot

    SelPrcPlane2(const GPointDouble& point, const GVector3& normal, double tolerance);
    ~SelPrcPlane2() override;

    SelProc_VoxSelectedOutput VoxSelected(VoxOcExplo3D* cell);
    // As that of SelPrcPlane. The leaves of a cloud never get so far.
    SelProc_CompSelectedOutput CompSelected(void* point, const Data::Cloud::GCloudSubset* subset,
                                            SelectedComp* current) const;
};

}  // namespace kyl::Partition::Selection
