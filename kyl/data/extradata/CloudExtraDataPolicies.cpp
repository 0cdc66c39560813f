#include "kyl/data/extradata/CloudExtraDataPolicies.h"

namespace kyl::Data::ExtraData::Details {

void* Append(Collection::TableCluster& table, ElementFunction build, const void* value) {
    void* const place = table.New(false);
    try {
        return build(place, value);
    } catch (...) {
        table.DeleteLast();
        throw;
    }
}

void ForAll(Collection::TableCluster& table, ElementFunction function) {
    for (Collection::TableCluster::Iterator i(table, 0); void* element = i.GetElm(); ++i) function(element, nullptr);
}

}  // namespace kyl::Data::ExtraData::Details
