// What the ways of filling a hole have in common.
#pragma once

#include <cstdint>

namespace kyl::Algo::Reconstruction {

class FillHole {
public:
    enum class ExitCode : std::uint32_t {
        Success = 0,
        InvalidMaxTriLength = 1,   // 0 or less
        InvalidHole = 2,           // of less than two edges, or of two that don't lie together
        IntersectionDetected = 3,  // the next triangle would cut the mesh
        FillingFailed = 4,
        UnexpectedError = 5,
    };
};

}  // namespace kyl::Algo::Reconstruction
