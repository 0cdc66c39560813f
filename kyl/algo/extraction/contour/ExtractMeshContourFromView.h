// The outline of a mesh as seen along a direction, or its silhouette lines: the edges between the triangles that are
// turned towards the direction and the others, hidden or not.
//
//     const auto [output, code] = ExtractMeshContourFromView::Compute({.Mesh = mesh, .ViewDirection = {0, 0, 1}});
//
// The outline is the largest contour that ExtractMultilineContour finds around the silhouette lines and the borders. It
// doesn't matter for it which side the triangles face.
#pragma once

#include <cstdint>
#include <vector>

#include "kyl/data/line/Multiline.h"
#include "kyl/Fwd.h"
#include "kyl/platform/Result.h"

namespace kyl::Algo::Extraction {

struct ExtractMeshContourFromView {
    enum class ContourFromViewType : std::uint32_t {
        PlanarContour = 0,    // the outline, in a plane across the direction
        Contour3D = 1,        // the outline, on the mesh
        SilhouetteLines = 2,  // without the borders; at junctions they go on as straight as they can
    };
    struct Input {
        const Data::Surface::Mesh& Mesh;
        const Math::Algebra::GVector3& ViewDirection;  // of any length
        ContourFromViewType Type = ContourFromViewType::PlanarContour;
        // Radians. A triangle is turned towards the direction when its normal rises by more than this out of the plane
        // across the direction; for SilhouetteLines by 1e-4 more, so that walls along the direction have none.
        double Angle = 0.0;
        // For SilhouetteLines: a closed one needs more points than this, with the repeated one; an open one so many.
        std::uint32_t MinPointCountClosed = 0;
        std::uint32_t MinPointCountOpen = 0;
        General::Thermometer* ProgressBar = nullptr;  // for the outline only
    };
    struct Output {
        std::vector<Data::Line::Multiline> Contours;  // one outline, or none when the lines enclose nothing
    };
    enum class ExitCode : std::uint32_t { Success = 0, EmptyMesh = 1, InvalidDirection = 2, ExceptionRaised = 4 };
    static Container::Result<Output, ExitCode> Compute(const Input& iParam);
};

}  // namespace kyl::Algo::Extraction
