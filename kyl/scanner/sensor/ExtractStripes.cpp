/*
 * Turns the stripes of a cloud into StripeData, one group per patch. WalkByPatch sets the order:
 * it calls beginGroup before it visits any stripe, so addStripe has a group to append to, and it
 * hands over an iterator at the stripe's first point.
 */
#include "kyl/scanner/sensor/ExtractStripes.h"

#include <memory>

#include "kyl/scanner/sensor/PatchGrouping_internal.h"

namespace kyl::Scanner {

namespace {

template <class T>
T& Append(Collection::TableSimpleDOf<T>& table, std::unique_ptr<T> element) {
    // Released only once Add has returned: if Add throws, the element is still freed here.
    table.Add(element.get());
    return *element.release();
}

}  // namespace

bool ExtractStripes(const PointCloud& cloud, StripeGroups& groups) {
    using Data::Cloud::Attribute::CloudStripe;
    using Group = Collection::TableSimpleDOf<StripeData>;

    Group* group = nullptr;
    const auto beginGroup = [&] { group = &Append(groups, std::make_unique<Group>()); };
    const auto addStripe = [&](const CloudStripe& attribute, auto& point) {
        const GVector3 direction = attribute.Orientation.Normalized();
        StripeData& stripe = Append(*group, std::make_unique<StripeData>(&direction, &attribute.Position, false));
        // Last is inclusive: First 10 and Last 14 give 5 points and the run 0 to 4.
        const auto count = unsigned(attribute.Last - attribute.First + 1);
        int* const run = stripe.ReAlloc(count, 1);
        run[0] = 0, run[1] = int(count - 1);
        for (GPointDouble& p : stripe.GetPoints()) p = *point, ++point;
    };
    const Data::Cloud::CloudRange points(cloud, Data::Cloud::Component::Coordinate());
    WalkByPatch<CloudStripe>(cloud, points, beginGroup, addStripe);
    return true;
}

}  // namespace kyl::Scanner
