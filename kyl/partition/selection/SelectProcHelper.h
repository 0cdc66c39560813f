// Numbers by which searches mark the segments that they have met.
#pragma once

#include <cstdint>

namespace kyl::Partition::Selection {

class SelectProcHelper {
public:
    static std::uint32_t GetNextSearchNum();  // never 0, which new segments have; for any thread
};

}  // namespace kyl::Partition::Selection
