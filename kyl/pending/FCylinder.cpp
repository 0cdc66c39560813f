#include "kyl/data/feature/FCylinder.h"

#include "kyl/foundation/NotBuiltYet.h"

namespace kyl::Data::Feature {

int FCylinder::InitBest(const Cloud::PointCloud&, MF_CreateMethod_Cylinder, double, unsigned, double*, double*, double*,
                        Cloud::PointCloud*, Cloud::PointCloud*) {
    NotBuiltYet("best cylinder of a cloud");
}
MFeature* FCylinder::CreateNewMeasuredFeature(unsigned) const { NotBuiltYet("measured cylinder"); }

}  // namespace kyl::Data::Feature
