// The triangles of a mesh inside, across or outside a lasso, as both are seen in a view. See ContourView.h for options
// and results.
//
//     SelPrcTriCnt2 lasso(contour, direction, ContourView::Front | ContourView::Inside, &eye, nullptr);
//     SelectedList found;
//     Select(ConstructVoxOcExplo3D(mesh), lasso, &found, nullptr, nullptr, nullptr);
//
// Only corners are looked at: a triangle is Inside or Outside when all three are, and Crossing with one of each.
// InsideOrCrossing asks for a corner inside, OutsideOrCrossing for one outside. A corner within the absolute accuracy
// of the contour's image is neither; one behind the eye is outside, but a triangle wholly there isn't selected.
// SelPrcTriCnt1 finds the triangles of which only an edge crosses.
#pragma once

#include "kyl/partition/selection/triangle/ContourView.h"

namespace kyl::Partition::Selection {

class SelPrcTriCnt2 final : public ContourView {
public:
    // The contour is closed if it isn't, and may turn either way; if it crosses itself, inside is all that it winds
    // around. The direction points into the scene, and isn't null. Eye and planes may be null.
    SelPrcTriCnt2(const GMultiLine& contour, const GVector3& direction, std::uint32_t options, const GPointDouble* eye,
                  const Graphics::GCompSelClippingPlane* clip);

    SelProc_VoxSelectedOutput VoxSelected(VoxOcExplo3D* cell) const;

private:
    enum class Place : std::uint8_t { Unknown, OnContour, In, Out };

    bool IsInClasses(Triangle& t) override;
    GVector3 ViewVectorAt(const Triangle&) const override { return m_Direction; }
    Place PlaceOf(const Disc& image) const;
    Place PlaceOf(const MeshVertex& v);

    std::vector<Place> m_VertexClass;  // by table index, as far as vertices were met
};

}  // namespace kyl::Partition::Selection
