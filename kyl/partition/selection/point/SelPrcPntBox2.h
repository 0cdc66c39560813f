// Marks the points inside a prism: a contour in a plane, drawn out along its normal. The walk appends nothing to its
// lists; they only switch on the marking of their side. With the results 3 and 4 nothing is marked: the root was judged
// as a whole.
//
// The elements of the tree must be MarkedPoints. The points of a cloud have no such word: their leaves end the walk
// with 2 or are passed over, and are never written to.
#pragma once

#include <cstdint>
#include <memory>
#include <span>
#include <vector>

#include "kyl/math/Matrix3x3.h"
#include "kyl/partition/segment/KylSeg2D.h"
#include "kyl/partition/selection/Select.h"

namespace kyl::Partition::Selection {

struct SelPrcPntBox2 : SelectProc3D {
    struct MarkedPoint {
        float x, y, z;
        std::uint32_t Mark;
    };
    static constexpr std::uint32_t SetNothing = 1, ClearNothing = ~0u;

    Matrix3x3 m_Frame;  // its rows give u and v in the plane, and the depth
    std::vector<std::unique_ptr<Segment::KylSeg2D>> m_Contour;
    double m_DepthMin = 0.0, m_DepthMax = 0.0;  // included
    int m_DepthLimited = 0;                     // 0: the prism has no ends
    double m_CellMarginFactor;                  // how deep the unit cube reaches from its centre
    std::uint32_t m_SetMask;    // ORed into the marks of selected points; with SetNothing, they are cleared too
    std::uint32_t m_ClearMask;  // ANDed into the marks of rejected points

    // The frame is a rotation. The contour, with u and v as x and y, is closed if it isn't. Inside is on it or on its
    // left.
    SelPrcPntBox2(const Matrix3x3& frame, std::span<const GPointDouble> contour, std::uint32_t setMask,
                  std::uint32_t clearMask);

    SelProc_VoxSelectedOutput VoxSelected(VoxOcExplo3D* cell) const;
    SelProc_CompSelectedOutput CompSelected(void* point, const Data::Cloud::GCloudSubset* subset, SelectedComp*) const;

    // What the walk calls in place of filling its lists.
    int AddInListComp(void* point, const Data::Cloud::GCloudSubset*, SelectedComp*, int which, SelectedList&) const;
    static void AddInListVox(const SelPrcPntBox2& self, const Octree3D::VoxOctree3D& node, int which,
                             SelectedList& list);
};

}  // namespace kyl::Partition::Selection
