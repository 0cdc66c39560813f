/*
 * Ends the selection of points by a swept outline in NotBuiltYet, in the constructor already, and
 * instantiates the Select template for this class.
 */
#include "kyl/partition/selection/SelPrcPntBox.h"

#include "kyl/foundation/NotBuiltYet.h"
#include "kyl/partition/selection/SelectWalk.h"

namespace kyl::Partition::Selection {

using Math::Algebra::GPointDouble;

SelPrcPntBox::SelPrcPntBox(const Data::Line::GMultiLine&, const Math::Algebra::GVector3&, const GPointDouble*,
                           const GPointDouble*, const GPointDouble*, const Graphics::GCompSelClippingPlane*) {
    NotBuiltYet("selection of points by a swept outline");
}
SelProc_VoxSelectedOutput SelPrcPntBox::VoxSelected(VoxOcExplo3D*) {
    NotBuiltYet("selection of points by a swept outline");
}
SelProc_CompSelectedOutput SelPrcPntBox::CompSelected(void*, const GCloudSubset*, SelectedComp*) {
    NotBuiltYet("selection of points by a swept outline");
}

// Makes the code of Select for a Span of VoxOcExplo3D with SelPrcPntBox as the selecting class,
// both deduced from the parameter types, so that other sources can link to it.
template int Select(Span<VoxOcExplo3D>, SelPrcPntBox&, SelectedList*, SelectedList*, SelectedComp*, Thermometer*);

}  // namespace kyl::Partition::Selection
