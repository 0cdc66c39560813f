// All lines of a cloud that show as thin bands of points, without seeds. Each comes as a polyline with its points. So
// cables are found as they are; rails and kerbs only once the ground beside them was taken out.
//
//     ExtractLineAutomatic::InOut scan{cloud};
//     const auto [cables, code] = ExtractLineAutomatic::Compute({.Radius = 0.2, .MaxDeviation = 0.1}, scan);
//
// Made for clouds in metres: a line is traced (ExtractLineSection.h) from a seed every 0.1, and simplified to 0.05.
// With a radius above 0.4, as in millimetres, these are a quarter and an eighth of it. It follows the points, so it
// also tells the clearance under a cable that sags. Lines may slope, but those within 3 degrees of the vertical are
// refused. Half a million points take some 7 seconds; it is faster when the ground and walls were taken out before.
#pragma once

#include <cstdint>
#include <optional>
#include <vector>

#include "kyl/data/cloud/PointCloud.h"
#include "kyl/data/line/Multiline.h"
#include "kyl/Fwd.h"
#include "kyl/platform/Result.h"

namespace kyl::Algo::Extraction {

struct ExtractLineAutomatic {
    struct Input {
        // The width of the search: more than six standard deviations of a line, or fourteen where it sags, which else
        // comes in pieces; and at most two thirds of the distance to the next one: beyond, lines are missed, and it may
        // take a minute. Lines are over ten times as long. Where the scan lies in profiles, at least 2.5 times the
        // distance between these, or lines are missed.
        double Radius = 0.0;
        // The length of the steps of the tracing; without one, the radius. Less than the distance to the next line, and
        // in bends as for ExtractLineSection. At its ends, a line may lack up to 1.25 of them, or get these pieces as
        // lines of their own: so steps beyond four times the radius are too long.
        std::optional<double> SectionRadius = {};
        // By which a segment may drift from its points over its length, seen from above. Lines that curve sideways want
        // more than straight ones: 1 m where a cable of 50 m does so by as much.
        double MaxDeviation = 0.0;
        Thermometer* Thermo = nullptr;
    };
    struct InOut {
        PointCloud& Cloud;  // on success the handle gets a clone without the points of the lines
    };
    struct Output {  // an element for each line. Its two clouds take a quarter of a byte for each point of the scan
        std::vector<PointCloud> ExtractedClouds;
        std::vector<PointCloud> RemainingClouds;  // the cloud without this line and those before
        std::vector<Multiline> Lines;
    };
    enum class ExitCode : std::uint32_t {
        Success = 0,  // also without a line
        EmptyCloud = 1,
        InvalidParameter = 2,  // one of the three isn't above 0
        ExtractionFailed = 3,  // no seeds could be had, as of fewer than four points
        ExceptionRaised = 4,   // or a requested stop
    };
    static Container::Result<Output, ExitCode> Compute(const Input& iParam, InOut& ioParam);
};

}  // namespace kyl::Algo::Extraction
