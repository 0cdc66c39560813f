// The lining of a scanned tunnel, freed of the pipes, cables and machines that stand inside.
//
//     const auto [output, exitCode] = TunnelExtractor::Compute({scan, axis, 0.25, ExtractionStrategy::Dense});
//
// The tunnel is cut across its axis at every step, and in each slice the outermost smooth ring is taken for the wall.
// From these rings the lining grows through the cloud, as far as the normals of its points turn gently.
//
// Now and then a machine that stands on the floor comes along as a whole. Its points then have confidences of mostly
// less than a tenth, where the lining has about 1: CloudBinarySplit parts the two.
//
// Any unit will do for lengths, but a radius up to 100 is taken for metres. The axis needn't run in the middle, but the
// whole wall must be in sight from it. For a mesh of the lining, see legacy/TunnelExtract.h.
#pragma once

#include <cstdint>

#include "kyl/data/cloud/PointCloud.h"
#include "kyl/platform/Result.h"

namespace kyl::Algo::Extraction {

// Other values count as Approximate.
enum class ExtractionStrategy : std::uint32_t {
    Approximate = 0,  // only the rings
    Quick = 1,        // and at most 200 points around each of theirs as lining: a dense scan is left mostly as noise
    Dense = 2,        // and the whole lining. A few points at its edges may change sides from run to run
};

struct TunnelExtractor {
    using ExtractionStrategy = Extraction::ExtractionStrategy;

    struct Input {
        PointCloud& InputCloud;  // stays as it is, but Quick and Dense build its octree
        const Multiline& NeutralAxis;
        double Step = 0.0;  // between the rings, and about between their points, of which each has 40 or more; above 0
        ExtractionStrategy Strategy = ExtractionStrategy::Dense;
        PointCloud CoarseExternalCloud = {};  // the rings of an earlier call, or other points of the wall with normals
        Thermometer* Thermo = nullptr;
    };

    struct Output {
        // Ring after ring, with outward normals and scanning directions towards the axis; or the cloud that was given.
        PointCloud CoarseExternalCloud;
        // Each point of the input is in one of these two, with a normal; both are empty under Approximate.
        PointCloud TunnelCloud;  // its values are confidences, above 0.05 and up to 1
        PointCloud NoisyCloud;
    };

    enum class ExitCode : std::uint32_t {
        Success = 0,
        InvalidStep = 1,
        // The axis is at most half a step long, or over a million steps; no slice finds a wall; the coarse cloud has no
        // normals to grow from; points lie closer than the absolute accuracy; an exception, or a requested stop.
        ComputationFailed = 2,
    };

    static Container::Result<Output, ExitCode> Compute(const Input& iParam);
};

}  // namespace kyl::Algo::Extraction
