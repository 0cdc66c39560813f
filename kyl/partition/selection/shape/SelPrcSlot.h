// The points of a cloud in a slot: a prism from one point to another, with a rectangle (SelPrcSqrSlot) or a rectangle
// with half discs at its ends (SelPrcRndSlot) across. With a tolerance above 0, only the points so near to its walls.
//
// The slot's length lies along the direction, or what is left of it across the axis. An unbounded slot has no ends
// along the axis.
#pragma once

#include "kyl/math/GPointDouble.h"
#include "kyl/partition/selection/Select.h"

namespace kyl::Partition::Selection {

struct SelPrcRndSlot : SelectProc3D {
    bool IsParallel() const { return true; }

    Math::Algebra::GPointDouble m_Base;
    Math::Algebra::GVector3 m_Dir, m_Axis;  // of length 1, or null
    double m_HalfSpine;                     // of the line between the centres of the half discs
    double m_OuterRadius, m_InnerRadius;    // the inner one is below 0 when the slot is full
    double m_Depth;
    bool m_Unbounded;

    // The length is that from tip to tip. A tolerance below 0 counts as 0.
    SelPrcRndSlot(const Math::Algebra::GPointDouble& base, const Math::Algebra::GPointDouble& top,
                  const Math::Algebra::GVector3& direction, double width, double length, double tolerance,
                  bool unbounded);
    int ShouldSelLstBeSmaller(const Math::Algebra::GPointDouble&, const Math::Algebra::GPointDouble&) const {
        return 1;
    }
    SelProc_VoxSelectedOutput VoxSelected(VoxOcExplo3D* cell) const;
    // The record gets the square of the distance from the middle line.
    SelProc_CompSelectedOutput CompSelected(void* point, const Data::Cloud::GCloudSubset* subset,
                                            SelectedComp* current) const;
};

struct SelPrcSqrSlot : SelectProc3D {
    bool IsParallel() const { return true; }

    Math::Algebra::GPointDouble m_Center;
    Math::Algebra::GVector3 m_Dir, m_Side, m_Axis;
    double m_HalfLength, m_HalfWidth, m_HalfDepth;
    double m_Tolerance;
    bool m_Unbounded;

    SelPrcSqrSlot(const Math::Algebra::GPointDouble& base, const Math::Algebra::GPointDouble& top,
                  const Math::Algebra::GVector3& direction, double width, double length, double tolerance,
                  bool unbounded);
    int ShouldSelLstBeSmaller(const Math::Algebra::GPointDouble&, const Math::Algebra::GPointDouble&) const {
        return 1;
    }
    SelProc_VoxSelectedOutput VoxSelected(VoxOcExplo3D* cell) const;
    SelProc_CompSelectedOutput CompSelected(void* point, const Data::Cloud::GCloudSubset* subset,
                                            SelectedComp* current) const;
};

}  // namespace kyl::Partition::Selection
