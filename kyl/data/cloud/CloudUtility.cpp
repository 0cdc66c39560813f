#include "kyl/data/cloud/CloudUtility.h"

#include <limits>

#include "kyl/data/cloud/CloudCore.h"
#include "kyl/data/cloud/CloudRange.h"
#include "kyl/data/cloud/component/ExtraData.h"
#include "kyl/data/extradata/ExtraDataRegistry.h"
#include "kyl/data/primitive/ColorValue.h"
#include "kyl/foundation/TBBHelper.h"
#include "kyl/platform/Small.h"

namespace kyl::Data::Cloud {

namespace TBBHelper = Multithread::TBBHelper;

template <class V>
std::pair<V, V> CloudUtility::ComputeExtradataRange(const GCloud& cloud, int typeId) {
    using Range = std::pair<V, V>;
    const Range none(std::numeric_limits<V>::max(), std::numeric_limits<V>::lowest());
    if (!CoreOf(cloud).IsExtraDataDefinedOnAllPoints(typeId)) return none;
    if (!ExtraData::Details::GetCloudExtraDataConversionPolicy<V>(typeId)) return none;
    const CloudRange values(cloud, Component::ReadExtraDataPID<V>{typeId});
    const auto widen = [](const auto& chunk, Range range) {
        for (const V value : chunk) {
            if (value < V(Primitive::ColorValue::NoValue)) range = MinMaxPair<Range>()(range, {value, value});
        }
        return range;
    };
    return TBBHelper::ParallelReduce(TBBHelper::MakeBlockedRange(values), none, widen, MinMaxPair<Range>());
}
template std::pair<float, float> CloudUtility::ComputeExtradataRange(const GCloud&, int);

}  // namespace kyl::Data::Cloud
