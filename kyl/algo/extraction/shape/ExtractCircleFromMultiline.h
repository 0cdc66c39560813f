// The circle of an arc of a polyline, near a seed.
//
//     const auto [output, code] = ExtractCircleFromMultiline::Compute({section, picked});
//
// Of nine vertices in a row, every second one must lie on it within a ten-thousandth of its radius, or the absolute
// accuracy. Their middle is at most three vertices from the seed. The row doesn't wrap around the start of a closed
// polyline.
#pragma once

#include <cstdint>

#include "kyl/data/feature/fitted/FCircle.h"
#include "kyl/Fwd.h"
#include "kyl/platform/Result.h"

namespace kyl::Algo::Extraction {

struct ExtractCircleFromMultiline {
    struct Input {
        const Data::Line::Multiline& Multiline;
        const GPointDouble& SeedPoint;
    };
    struct Output {
        Data::Feature::FCircle Circle;  // its normal points either way
    };
    enum class ExitCode : std::uint32_t {
        Success = 0,
        NotEnoughPoints = 1,  // for nine in a row near the seed
        InvalidSeedPoint = 2,
        ProjectionFailed = 3,
        CircleNotFound = 4,
        ExceptionRaised = 5,
    };
    static Container::Result<Output, ExitCode> Compute(const Input& iParam);
};

}  // namespace kyl::Algo::Extraction
