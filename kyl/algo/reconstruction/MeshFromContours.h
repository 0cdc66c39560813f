// The band of triangles between two polylines: two sections of a surface, or a border and the line that it shall reach.
//
//     const auto [output, exitCode] = MeshFromContours::Compute({.Contours = {lower, upper}});
//
// The contours may be open or closed, run either way, and have different numbers of points. Where they touch the band
// narrows to a point, and along segments that both have there is none. Triangles without area are left out.
#pragma once

#include <array>
#include <cstdint>

#include "kyl/data/line/Multiline.h"
#include "kyl/data/surface/Mesh.h"
#include "kyl/platform/Result.h"

namespace kyl::Algo::Reconstruction {

class MeshFromContours {
public:
    struct Input {
        const std::array<Multiline, 2>& Contours;
        // Opens folds of the band, as far as that goes. Always done between closed contours that share segments.
        bool UnflipOptimization = false;
        // Joins points that lie equally far along their contours. Without it, contours around one centre are joined
        // by the angles of the triangles instead.
        bool SimilarContours = false;
        Thermometer* ProgressBar = nullptr;
    };
    struct Output {
        Mesh OutputMesh;  // empty after a failure, and for closed contours that share all their segments
    };
    enum class ExitCode : std::uint32_t {
        Success = 0,
        NotEnoughPoints = 1,  // fewer than two in a contour
        IdenticalContours = 2,
        NoTriangle = 3,  // no area lies between them
        UnexpectedError = 4,
        UnmatchedPieces = 5,  // between the segments that closed contours share, one has a stretch that the other lacks
        InvalidPoint = 6,     // not finite
    };

    static Container::Result<Output, ExitCode> Compute(const Input& iParam);
};

}  // namespace kyl::Algo::Reconstruction
