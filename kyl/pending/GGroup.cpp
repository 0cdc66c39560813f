#include "kyl/data/feature/FeatureShapes.h"
#include "kyl/data/GGroup_internal.h"
#include "kyl/data/surface/Mesh.h"
#include "kyl/foundation/NotBuiltYet.h"

namespace kyl::Data {

int Details::AddPointsOfMeasuredCircle(const GComp&, Cloud::PointCloud&, bool) {
    NotBuiltYet("points of a measured circle");
}

Surface::Mesh Feature::FeatureToMesh(const GFeature*, double) { NotBuiltYet("mesh of a feature"); }

}  // namespace kyl::Data
