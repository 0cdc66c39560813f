// The points within the solid that a closed outline sweeps along a direction, or that the rays from a camera through
// the outline fill. Those on its walls and ends belong to it.
#pragma once

#include <memory>
#include <optional>
#include <vector>

#include "kyl/Fwd.h"
#include "kyl/math/GPointDouble.h"
#include "kyl/math/Matrix3x3.h"
#include "kyl/partition/selection/Select.h"

namespace kyl::Graphics {
class GCompSelClippingPlane;
}
namespace kyl::Partition::Segment {
class CapsuleTree;
class KylSeg2D;
}  // namespace kyl::Partition::Segment

namespace kyl::Partition::Selection {

struct SelPrcPntBox : SelectProc3D {
    using GPointDouble = Math::Algebra::GPointDouble;

    bool IsParallel() const { return true; }

    // From the world to a frame whose z runs along the direction, or against it; with a camera, towards that.
    Math::Algebra::Matrix3x3 m_Frame;
    // As seen in that frame, anticlockwise. Empty when it encloses nothing: then no point is selected.
    std::vector<std::unique_ptr<Segment::KylSeg2D>> m_Profile;
    double m_DepthMin = 0.0, m_DepthMax = 0.0;  // z of the two planes
    bool m_HasDepth;
    GPointDouble m_Camera;  // in the frame
    bool m_IsOrthographic;
    GPointDouble m_ProfileMin, m_ProfileMax;  // in the world
    const Graphics::GCompSelClippingPlane* m_ClippingPlane;

    // All pointers may be null. With both plane points, the solid ends at the planes through them, across the
    // direction. A camera looks towards the profile, whatever the sign of the direction. Points that the clipping
    // planes hide don't count; these are borrowed.
    SelPrcPntBox(const Data::Line::GMultiLine& profile, const Math::Algebra::GVector3& extrusionDir,
                 const GPointDouble* pointOnFirstPlane, const GPointDouble* pointOnSecondPlane,
                 const GPointDouble* cameraPoint, const Graphics::GCompSelClippingPlane* clip);
    ~SelPrcPntBox() override;

    int ShouldSelLstBeSmaller(const GPointDouble& lower, const GPointDouble& upper) const;
    SelProc_VoxSelectedOutput VoxSelected(VoxOcExplo3D* cell) const;
    SelProc_CompSelectedOutput CompSelected(void* point, const Data::Cloud::GCloudSubset* subset, SelectedComp*) const;

private:
    // All three take points of the frame.
    std::optional<GPointDouble> ImageOf(const GPointDouble& p) const;  // none right beside the camera
    double RadiusOfImage(const GPointDouble& centre, double radius) const;
    bool IsInDepth(const GPointDouble& p, double margin) const;  // the range of depths is widened by the margin

    std::unique_ptr<const Segment::CapsuleTree> m_ProfileTree;
};

}  // namespace kyl::Partition::Selection
