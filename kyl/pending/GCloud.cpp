#include "kyl/data/cloud/GCloud.h"

#include "kyl/foundation/NotBuiltYet.h"

namespace kyl::Data::Cloud {

// Selection
int GCloud::IsSelected(Selection::GCompSelRect&) { NotBuiltYet("selecting a cloud by a rectangle"); }
int GCloud::IsSelected(Selection::GCompSel&) { NotBuiltYet("picking a cloud"); }

}  // namespace kyl::Data::Cloud
