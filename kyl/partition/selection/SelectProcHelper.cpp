/*
 * Hands out search numbers from one atomic counter, and takes another when it wraps to 0.
 */
#include "kyl/partition/selection/SelectProcHelper.h"

#include <atomic>

namespace kyl::Partition::Selection {

std::uint32_t SelectProcHelper::GetNextSearchNum() {
    static std::atomic<std::uint32_t> next = 1;
    const std::uint32_t number = next++;
    return number != 0 ? number : next++;
}

}  // namespace kyl::Partition::Selection
