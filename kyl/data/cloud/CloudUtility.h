// Measures of the values that clouds carry.
#pragma once

#include <utility>

#include "kyl/Fwd.h"

namespace kyl::Data::Cloud {

namespace CloudUtility {

// The least and the greatest value of an extra data type, read as V, which is float so far. Points without a value
// don't count. Without any value, the least one is the largest V, and the greatest one the lowest: also when some
// points lack the type, or when it has no conversion to V.
template <class V>
std::pair<V, V> ComputeExtradataRange(const GCloud& cloud, int typeId);

}  // namespace CloudUtility
}  // namespace kyl::Data::Cloud
