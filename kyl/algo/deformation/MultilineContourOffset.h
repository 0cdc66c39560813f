// A polyline beside another one, at a given distance as seen along a direction. Its points keep the depths of those
// that they come from. It goes round outer corners in arcs, and is cut short in inner ones.
//
//     const auto [output, code] = MultilineContourOffset::Compute({contour, pointOutside, 2.0});
//
// The offset of a closed contour is closed, doesn't cross itself, and runs anticlockwise around the view direction.
// Where it falls into several pieces, the largest is given; where the inside has no room for one, the outer one,
// whichever side was asked for. The offset of an open contour is cut only where its end runs into the next segment's
// way: it may cross parts of the contour that come back from afar.
#pragma once

#include <cstdint>

#include "kyl/data/line/Multiline.h"
#include "kyl/Fwd.h"
#include "kyl/math/GVector3.h"
#include "kyl/platform/Result.h"

namespace kyl::Algo::Deformation {

struct MultilineContourOffset {
    enum class Side : std::uint32_t { OtherSide = 0, SameSide = 1 };

    struct Input {
        const Multiline& Contour;
        // Inside or outside a closed contour; beside an open one, on the side whose offset is nearer.
        const GPointDouble& SidePt;
        double DistOffset = 0.0;         // negative: to the opposite side. Below the absolute accuracy: a plain copy
        Side GoodSide = Side::SameSide;  // as that of SidePt
        // How far the chords of an arc may lie from it, as a part of the distance. Above 1: a corner stays sharp if
        // its tip is less than so many distances from the contour's, and the arcs of the others have the default.
        double RelativeAccuracy = 0.01;
        GVector3 ViewDirection = {};  // null: the average normal of the contour
        Thermometer* ProgressBar = nullptr;
    };
    struct Output {
        // Unless the contour is closed, a vertex has the vector to the point that it comes from, in the frame of
        // Matrix3x3::InitLandmarkZ for the view direction; the last vertex may have none.
        Multiline OffsetContour;
    };
    enum class ExitCode : std::uint32_t {
        Success = 0,
        EmptyContour = 1,
        NoViewDirection = 2,  // it lies in the plane of the contour, or is null while the contour has no plane
        NoOffset = 3,         // nothing is left on either side, or a point or the distance isn't finite
        SeenAsPoint = 4,
        ExceptionCaught = 5,  // also when a stop was requested
    };
    static Container::Result<Output, ExitCode> Compute(const Input& iParam);
};

}  // namespace kyl::Algo::Deformation
