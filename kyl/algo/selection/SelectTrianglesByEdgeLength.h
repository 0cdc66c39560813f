// The triangles of a mesh whose longest edge is at least, or at most, so long.
#pragma once

#include <cstdint>
#include <vector>

#include "kyl/Fwd.h"
#include "kyl/platform/Result.h"

namespace kyl::Algo::Selection {

struct SelectTrianglesByEdgeLength {
    enum class ComparisonOperator : std::uint32_t { GreaterOrEqual = 0, LowerOrEqual = 1 };  // others select nothing

    struct Input {
        const Data::Surface::Mesh& Mesh;  // may be empty
        double EdgeLength = 0.0;
        ComparisonOperator Operator = ComparisonOperator::GreaterOrEqual;  // with the longest edge on its left
        General::Thermometer* ProgressBar = nullptr;
    };
    struct Output {
        std::vector<unsigned> SelectedTriangles;  // by table index, ascending
    };
    enum class ExitCode : std::uint32_t {
        Success = 0,
        NegativeEdgeLength = 1,  // or not a number
        UnexpectedError = 2,     // also when the user stops it
    };
    static Container::Result<Output, ExitCode> Compute(const Input& iParam);
};

}  // namespace kyl::Algo::Selection
