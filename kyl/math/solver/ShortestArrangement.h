// Pairs two sets of points so that the partners lie close together.
#pragma once

#include <cstdint>
#include <vector>

#include "kyl/Fwd.h"
#include "kyl/platform/table/TableSimple.h"

namespace kyl::General::Util1 {

struct ArrangementOption {  // added up
    enum : unsigned {
        OnePass = 1,
        InSpace = 2,    // distances are not those in x and y alone
        AvoidZero = 4,  // partners at a distance of 0 are avoided
    };
};

// Reorders b so that b[i] belongs to a[i], for the least sum of distances that exchanging two partners can reach; and
// order[i] tells where that point stood in b before. b needs as many points as a; what it has beyond stays out of it.
// Each pass tries every pair, and there are as many passes as points at most.
void ShortestArrangement(const Collection::TableSimpleOf<Math::Algebra::GPointSimple>& a,
                         Collection::TableSimpleOf<Math::Algebra::GPointSimple>& b, std::vector<std::uint64_t>& order,
                         unsigned options);
// The same with both sets moved to a common centre first, so that only their shapes count. The further points of b
// leave the table. Without any point in a, nothing happens.
void ShortestArrangement(const Collection::TableSimpleOf<Math::Algebra::GPointDouble>& a,
                         Collection::TableSimpleOf<Math::Algebra::GPointDouble>& b, std::vector<std::uint64_t>& order,
                         unsigned options);

}  // namespace kyl::General::Util1
