// Operations of clouds that only this handle has called so far.
#include "kyl/data/cloud/PointCloudExt.h"

#include "kyl/data/cloud/GCloud.h"
#include "kyl/foundation/NotBuiltYet.h"

namespace kyl::Data::Cloud {

int GCloud::AddStripe(const Scanner::StripeData&) { NotBuiltYet("adding a stripe of a scanner to a cloud"); }

}  // namespace kyl::Data::Cloud
