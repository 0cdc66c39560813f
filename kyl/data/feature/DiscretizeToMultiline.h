// The polyline of a fitted curve.
//
//     const auto [outline, code] = DiscretizeToMultiline::Compute({.Feature = &circle, .NumberOfPoints = 90});
//
//     feature            starts at                runs                       points for N, with the repeated first one
//     circle or arc      XDir                     by the sign of ArcAngle    N; 360 for 0
//     line               its lower end            along Normal               N; at least 2
//     regular polygon    the corner on XDir       anticlockwise              1 + whole multiples of the sides, to N
//     round slot         the side at YDir         anticlockwise              N; up to 6, its ends are cut straight
//     square slot        the corner XDir, YDir    clockwise                  1 + whole multiples of 4, to N
//
// Corners are never left out. Points that fall together become one, so a feature without size gives a single point.
#pragma once

#include <cstdint>
#include <variant>

#include "kyl/data/line/Multiline.h"
#include "kyl/platform/Result.h"

namespace kyl::Data::Feature {
class FCircle;
class FLine;
class FRegularPolygon;
class FRoundSlot;
class FSquareSlot;
}  // namespace kyl::Data::Feature

namespace kyl::Algo::Feature {

struct DiscretizeToMultiline {
    using Curve =
        std::variant<const Data::Feature::FCircle*, const Data::Feature::FLine*, const Data::Feature::FRegularPolygon*,
                     const Data::Feature::FRoundSlot*, const Data::Feature::FSquareSlot*>;

    struct InputDiscretizeByNumberOfPoints {
        Curve Feature;
        std::uint32_t NumberOfPoints = 0;
    };
    struct InputDiscretizeByDeviation {
        Curve Feature;
        double Deviation = 0.0;  // the largest between arcs and their chords; 0 for 360 points. Sides stay whole.
    };
    enum class ExitCode : std::uint32_t {
        Success = 0,
        // No feature, one whose place or size isn't finite, a polygon without sides, or a negative number of points.
        InvalidInput = 1,
        UnexpectedError = 2,
    };
    static Container::Result<Data::Line::Multiline, ExitCode> Compute(const InputDiscretizeByNumberOfPoints& iParam);
    static Container::Result<Data::Line::Multiline, ExitCode> Compute(const InputDiscretizeByDeviation& iParam);
};

}  // namespace kyl::Algo::Feature
