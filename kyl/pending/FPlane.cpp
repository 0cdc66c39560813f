#include "kyl/data/feature/FPlane.h"

#include "kyl/data/line/Multiline.h"
#include "kyl/foundation/NotBuiltYet.h"

namespace kyl::Data::Feature {

using Points = Collection::TableSimpleOf<Math::Algebra::GPointDouble>;

FPlane::FPlane(Points&) : FPlane() { NotBuiltYet("best plane of points"); }
int FPlane::Init(Points&, const GPointDouble*, const GVector3*, const GVector3*, const double*, const double*) {
    NotBuiltYet("best plane of points");
}
int FPlane::InitBest(const Cloud::PointCloud&, MF_CreateMethod_Plane, double, unsigned, double*, double*, double*,
                     Cloud::PointCloud*, Cloud::PointCloud*) {
    NotBuiltYet("best plane of a cloud");
}
int FPlane::OptimizeOrientation(const Cloud::GCloud&) { NotBuiltYet("tightest rectangle around a cloud"); }
int FPlane::IsSelected(GCompSelRect&) { NotBuiltYet("selection of a plane"); }
int FPlane::IsSelected(GCompSel&) const { NotBuiltYet("pick of a plane"); }
short FPlane::DiscretGet(Line::Multiline*, Surface::Mesh*, Cloud::PointCloud*, double*, double*, double*, int*) const {
    NotBuiltYet("points and triangles of a plane");
}
MFeature* FPlane::CreateNewMeasuredFeature(unsigned) const { NotBuiltYet("measured plane"); }

}  // namespace kyl::Data::Feature
