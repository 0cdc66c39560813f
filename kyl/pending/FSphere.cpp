#include "kyl/data/feature/FSphere.h"

#include "kyl/foundation/NotBuiltYet.h"

namespace kyl::Data::Feature {

int FSphere::InitBest(const Cloud::PointCloud&, MF_CreateMethod_Sphere, double, unsigned, double*, double*,
                      Cloud::PointCloud*, Cloud::PointCloud*) {
    NotBuiltYet("best sphere of a cloud");
}
MFeature* FSphere::CreateNewMeasuredFeature(unsigned) const { NotBuiltYet("measured sphere"); }

}  // namespace kyl::Data::Feature
