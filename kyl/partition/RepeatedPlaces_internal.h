// Tells which of many places repeat an earlier one.
#pragma once

#include <span>
#include <vector>

#include "kyl/math/GPointDouble.h"

namespace kyl::Partition {

// Those that are left lie at least the accuracy apart, which is above 0.
std::vector<bool> FindRepeats(std::span<const Math::Algebra::GPointDouble> places, double accuracy);

}  // namespace kyl::Partition
