// The lines on a mesh along which the values of its vertices pass a threshold, such as the border of what an inspection
// finds out of tolerance.
//
// The first vertex tells whether the values are floats or steps of the mesh's gradient range; the threshold is rounded
// as a value would be. Lines end at triangles that have a corner without a value.
#pragma once

#include <cstdint>
#include <optional>
#include <vector>

#include "kyl/data/line/Multiline.h"
#include "kyl/math/GPointDouble.h"
#include "kyl/platform/Result.h"

namespace kyl::Algo::Extraction {

struct ExtractThresholdLines {
    struct Input {
        const Data::Surface::Mesh& Mesh;
        // Within the absolute accuracy, or a millionth of the gradient range, of a bound of that, it is the bound.
        // Without one: half the width of the range, which is its middle only when it starts at 0.
        std::optional<double> Threshold = {};
        bool ReturnThresholdVertices = false;
        Thermometer* Thermo = nullptr;
    };
    struct Output {
        std::vector<GPointDouble> ThresholdVertices;  // those that touch the threshold away from all lines
        std::vector<Multiline> Multilines;            // merged where their ends meet
    };
    enum class ExitCode : std::uint32_t {
        Success = 0,  // also when nothing is found
        EmptyMesh = 1,
        UnexpectedError = 2,  // or a requested stop
    };
    static Container::Result<Output, ExitCode> Compute(const Input& iParam);
};

}  // namespace kyl::Algo::Extraction
