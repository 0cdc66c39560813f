// Measures a polyline against a reference one. The result is a polyline whose vertices carry the deviations.
//
//     const auto [output, code] = MultilineMultilineInspection::Compute(
//         {.ReferenceMultiline = &nominal, .MeasureMultiline = &section, .Signed = true, .RatioTolerance = 0.1});
//
// Points are paired by projection: each measured vertex with the nearest point of the reference, and each vertex of the
// reference with the measured point abreast of it. Or they are paired by index. Polylines that run opposite ways are
// turned alike first.
#pragma once

#include <cstdint>

#include "kyl/data/cloud/PointCloud.h"
#include "kyl/data/line/Multiline.h"
#include "kyl/math/GVector3.h"
#include "kyl/platform/Result.h"

namespace kyl::Algo::Inspection {

struct MultilineMultilineInspection {
    struct Input {
        const Data::Line::Multiline* ReferenceMultiline = nullptr;  // both are borrowed, and only read
        const Data::Line::Multiline* MeasureMultiline = nullptr;
        bool ResultOnMeasure = false;  // the result lies on the measured polyline, and runs its way; else the reference
        double MaxDistance = 0.0;      // larger deviations get no value; 0 or less: no limit
        // Deviations are negative inside the reference, as seen across its plane; an open one counts as closed by a
        // chord. With a direction they are negative against it.
        bool Signed = false;
        bool ComputeReferenceCloud = false;
        bool ComputeMeasureCloud = false;
        // Negative: pairs by index. Else by projection, where a vertex of the reference may be paired with a point that
        // lies nearer to another part of it, by this share of the distance. At 0, corners that are passed on their
        // inner side get no value; above 0 they get their distance from the point where the projection changes
        // sides, which at a sharp corner is well more than that point's distance from the reference.
        double RatioTolerance = 0.0;
        bool IgnoreProjectionsOnEnds = false;  // no value for what lies beyond the ends of an open reference
        // By projection only: measures along it, of whatever length; null for none. A measured vertex is left out when
        // the line along it through its partner misses the measured segment. The work is then quadratic.
        Math::Algebra::GVector3 ProjectionDirection = {};
    };
    struct Output {
        // Each vertex has its deviation as a float value, and the unit vector from the measured point to the reference.
        // One without a partner has ColorValue::NoValue, and a null vector. By projection there may be vertices as
        // little as the absolute accuracy apart, where the deviation jumps or ends.
        Data::Line::Multiline Multiline;
        // The two points of each pair. Those of the reference have the value 2 when paired by index, 4 by projection,
        // and 3 without a deviation. The measured ones have the deviation.
        Data::Cloud::PointCloud ReferenceCloud;
        Data::Cloud::PointCloud MeasureCloud;
    };
    enum class ExitCode : std::uint32_t {
        Success = 0,
        EmptyMultiline = 1,      // or a null one
        PointCountMismatch = 2,  // by index
        NoResult = 3,            // by projection: no pair, a reference without length, or a point that isn't finite
        UnexpectedError = 4,
    };
    static Container::Result<Output, ExitCode> Compute(const Input& iParam);
};

}  // namespace kyl::Algo::Inspection
