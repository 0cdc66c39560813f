// The outlines of polylines that lie roughly in one plane: closed contours along their outermost pieces, which turn
// where the polylines cross, as seen along the plane's normal.
//
//     const auto [output, code] = ExtractMultilineContour::Compute({.Multilines = sections});
//
// What lies inside a contour is dropped, holes too, and so is what encloses nothing: loose ends, and bridges between
// contours. Regions that only touch in a point get a contour each, so no contour crosses or touches itself. Points
// within the absolute accuracy are one, and wider gaps stay open. Segments with an end that isn't finite are left out.
// A drawing with details about as small as the accuracy takes up to twice as long, and may have them resolved.
#pragma once

#include <cstdint>
#include <optional>
#include <vector>

#include "kyl/data/line/Multiline.h"
#include "kyl/Fwd.h"
#include "kyl/math/GPointDouble.h"
#include "kyl/platform/Result.h"

namespace kyl::Algo::Extraction {

struct ExtractMultilineContour {
    enum class ContourType : std::uint32_t {
        PlanarContour = 0,  // projected onto the plane
        Contour3D = 1,      // on the polylines: where it changes to one of another height, it steps up or down
    };
    struct Input {
        const std::vector<Data::Line::Multiline>& Multilines;
        ContourType Type = ContourType::PlanarContour;
        // The normal of the plane, of any length. Without one a plane is fitted to the points; fewer than three are
        // given back as they are.
        std::optional<Math::Algebra::GVector3> Direction = {};
        // Without one: the centroid of the longest polyline or, if the plane is fitted, the mean of all vertices.
        std::optional<Math::Algebra::GPointDouble> PointOnPlane = {};
        General::Thermometer* ProgressBar = nullptr;
    };
    struct Output {
        std::vector<Data::Line::Multiline> Contours;  // anticlockwise around the normal, the largest area first
    };
    enum class ExitCode : std::uint32_t {
        Success = 0,         // there may be no contour
        EmptyMultiline = 1,  // there is none, or one has no point
        NullDirection = 2,
        ExceptionRaised = 3,  // no plane fits, the plane isn't finite, a stop was requested, or the tracing failed
    };
    static Container::Result<Output, ExitCode> Compute(const Input& iParam);
};

}  // namespace kyl::Algo::Extraction
