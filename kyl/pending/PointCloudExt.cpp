// Operations of clouds that only this handle has called so far.
#include "kyl/data/cloud/PointCloudExt.h"

#include "kyl/data/cloud/GCloud.h"
#include "kyl/foundation/NotBuiltYet.h"

namespace kyl::Data::Cloud {

int GCloud::AddStripe(const Scanner::StripeData&) { NotBuiltYet("adding a stripe of a scanner to a cloud"); }
int GCloud::ComputePointNormalsAdvanced(double, int, double, Thermometer*) { NotBuiltYet("normals of a cloud"); }
std::vector<Math::Algebra::GVector3> GCloud::BuildNormalTable() const { NotBuiltYet("normals of a cloud"); }

}  // namespace kyl::Data::Cloud
