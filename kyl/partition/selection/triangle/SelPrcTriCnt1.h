// The triangles of a mesh in, across or out of a band around a polyline, as both are seen in a view. See ContourView.h
// for options and results.
//
// A triangle is Inside when its three corners lie in the band, and Crossing when only some do, or only an edge passes
// through it. A band without width has no inside: a triangle is Crossing when an edge crosses the polyline, or a corner
// is one of its points; options without Crossing then select all others. Of a triangle that reaches behind the eye,
// the part before it counts.
#pragma once

#include "kyl/partition/selection/triangle/ContourView.h"

namespace kyl::Partition::Selection {

class SelPrcTriCnt1 final : public ContourView {
public:
    double m_Tolerance = 0.0;  // half the width of the band on the image plane
    double m_SquareTolerance = 0.0;

    // The direction points into the scene, and isn't null. The tolerance is half the width of the band; with an eye, at
    // the depth of the polyline's centroid. Eye and planes may be null. The polyline is open, unless it ends where it
    // starts.
    SelPrcTriCnt1(const GMultiLine& polyline, const GVector3& direction, double tolerance, std::uint32_t options,
                  const GPointDouble* eye, const Graphics::GCompSelClippingPlane* clip);

    SelProc_VoxSelectedOutput VoxSelected(VoxOcExplo3D* cell) const;
    // From a point of the image to the nearest segment, or to the first one nearer than the bound; else the bound.
    double SquareDistToContour(const GPointDouble& image, double bound, bool smallest) const;

private:
    bool IsInClasses(Triangle& t) override;
    GVector3 ViewVectorAt(const Triangle& t) const override;
    bool IsInBand(const GPointDouble& p) const;
    bool Crosses(GPointDouble from, GPointDouble to) const;
};

}  // namespace kyl::Partition::Selection
