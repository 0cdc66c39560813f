#include "kyl/platform/Containers.h"

#include <algorithm>
#include <iterator>
#include <numeric>

namespace kyl {
namespace {

// Bucket counts of a table that starts with one bucket and doubles, to the next prime, when it is full. Stored numbers
// of mesh parts depend on them: never change one.
constexpr std::uint64_t BucketCounts[] = {
    1,       2,        5,        11,       23,        47,        97,        199,        409,        823,       1741,
    3739,    7517,     15173,    30727,    62233,     126271,    256279,    520241,     1056323,    2144977,   4355707,
    8844859, 17961079, 36473443, 74066549, 150406843, 305431229, 620239453, 1259520799, 2557710269, 6442450933};

}  // namespace

std::vector<std::uint32_t> BucketOrder(const std::vector<std::uint64_t>& hashes) {
    const std::uint64_t buckets = *std::lower_bound(std::begin(BucketCounts), std::end(BucketCounts), hashes.size());
    std::vector<std::uint64_t> bucketOf(hashes.size());
    std::transform(hashes.begin(), hashes.end(), bucketOf.begin(), [&](std::uint64_t h) { return h % buckets; });
    std::vector<std::uint32_t> order(hashes.size());
    std::iota(order.rbegin(), order.rend(), 0u);
    std::stable_sort(order.begin(), order.end(), [&](auto a, auto b) { return bucketOf[a] < bucketOf[b]; });
    return order;
}

}  // namespace kyl
