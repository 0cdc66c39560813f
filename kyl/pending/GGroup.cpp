#include "kyl/data/cloud/PointCloud.h"
#include "kyl/data/feature/FeatureShapes.h"
#include "kyl/data/GGroup_internal.h"
#include "kyl/data/line/Multiline.h"
#include "kyl/data/surface/Mesh.h"
#include "kyl/foundation/NotBuiltYet.h"

namespace kyl::Data {

void Details::AddPointsOfMesh(const GComp&, Cloud::PointCloud&) { NotBuiltYet("samples of a mesh"); }
void Details::AddPointsOfCircle(const Feature::GFeature&, Cloud::PointCloud&) { NotBuiltYet("points of a circle"); }
void Details::AddPointsOfFeature(const Feature::GFeature&, Cloud::PointCloud&) { NotBuiltYet("points of a feature"); }
int Details::AddPointsOfMeasuredCircle(const GComp&, Cloud::PointCloud&, bool) { NotBuiltYet("points of a circle"); }

Line::Multiline Feature::FeatureToMultiline(const GFeature*, double) { NotBuiltYet("outline of a feature"); }
Surface::Mesh Feature::FeatureToMesh(const GFeature*, double) { NotBuiltYet("mesh of a feature"); }

}  // namespace kyl::Data
