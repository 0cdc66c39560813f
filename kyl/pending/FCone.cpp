#include "kyl/data/feature/FCone.h"

#include "kyl/data/line/Multiline.h"
#include "kyl/foundation/NotBuiltYet.h"

namespace kyl::Data::Feature {

bool FCone::GetClosestToRay(const GPointDouble&, const GVector3&, double*, GPointDouble*, const GVector3*,
                            const Graphics::GCompSelClippingPlane*) const {
    NotBuiltYet("point of a cone that is nearest to a ray");
}
int FCone::IsSelected(GCompSelRect&) { NotBuiltYet("selection of a cone"); }
int FCone::IsSelected(GCompSel&) const { NotBuiltYet("pick of a cone"); }
short FCone::DiscretGet(Line::Multiline*, Surface::Mesh*, Cloud::PointCloud*, double*, double*, double*, int*) const {
    NotBuiltYet("points and triangles of a cone");
}
MFeature* FCone::CreateNewMeasuredFeature(unsigned) const { NotBuiltYet("measured cone"); }
std::vector<Line::Multiline> FCone::GetBorders() const { NotBuiltYet("circles of a cone"); }

}  // namespace kyl::Data::Feature
