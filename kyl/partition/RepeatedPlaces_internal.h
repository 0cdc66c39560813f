// Tells which of many places repeat an earlier one.
#pragma once

#include <span>
#include <vector>

#include "kyl/Fwd.h"
#include "kyl/math/GPointDouble.h"

namespace kyl::Partition {

// Those that are left lie at least the accuracy apart, which is above 0. A stop throws E_Escape; the gauge may be null.
std::vector<bool> FindRepeats(std::span<const Math::Algebra::GPointDouble> places, double accuracy,
                              const General::Thermometer* onlyForStop = nullptr);

}  // namespace kyl::Partition
