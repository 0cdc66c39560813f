// The border of a mesh that is nearest to a point, or to a ray through it.
#pragma once

#include <cstdint>
#include <optional>

#include "kyl/data/line/Multiline.h"
#include "kyl/Fwd.h"
#include "kyl/platform/Result.h"

namespace kyl::Algo::Extraction {

struct ExtractMeshClosestContour {
    struct Input {
        const Data::Surface::Mesh& Mesh;
        const Math::Algebra::GPointDouble& Point;
        std::optional<Math::Algebra::GVector3> Direction = {};  // see ProjectPointOnMultiline
        std::optional<double> Aperture = {};
    };
    struct Output {
        Data::Line::Multiline Contour;  // closed
        Math::Algebra::GPointDouble ProjectedPoint;
        double Distance = 0.0;                       // squared, as ProjectPointOnMultiline measures it
        std::uint32_t ProjectionIndex = 0xFFFFFFFF;  // of the segment
    };
    enum class ExitCode : std::uint32_t {
        Success = 0,
        EmptyMesh = 1,
        NoContour = 2,
        NullDirection = 3,
        InvalidAperture = 4,  // 0 or less
        NoProjection = 5,
        UnexpectedError = 6,
    };
    static Container::Result<Output, ExitCode> Compute(const Input& iParam);
};

}  // namespace kyl::Algo::Extraction
