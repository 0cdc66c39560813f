#include "kyl/data/feature/FCone.h"

#include "kyl/foundation/NotBuiltYet.h"

namespace kyl::Data::Feature {

int FCone::InitBest(const Cloud::PointCloud&, MF_CreateMethod_Cone, double, double*, double*, double*,
                    Cloud::PointCloud*, Cloud::PointCloud*) {
    NotBuiltYet("best cone of a cloud");
}
MFeature* FCone::CreateNewMeasuredFeature(unsigned) const { NotBuiltYet("measured cone"); }

}  // namespace kyl::Data::Feature
