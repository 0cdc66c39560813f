// Traces the middle line of something long in a cloud, such as a cable, a pipe or a rail, both ways from a seed.
//
// The way ends where fewer than five points lie ahead, or where it comes onto itself: a ring is traced once, and left
// open. It follows bends by no more than its own thickness in a step, so a thin cable wants short steps. But steps of
// fewer than some twenty points soon lose the way, and only the length of the line tells. Where the cable meets a wall
// or the ground, the way wanders on over that, in steps that may grow: cut the cable out first.
//
// A pipe that is scanned all around wants steps of two or three diameters: with shorter ones the line runs along its
// wall. Where the pipe bends within such a step, take NeutralAxisAndHelpLine.
#pragma once

#include <cstdint>

#include "kyl/data/line/Multiline.h"
#include "kyl/platform/Result.h"

namespace kyl::Algo::Approximation {

struct ApproxMultilineFromCloud {
    struct Input {
        const PointCloud& Cloud;
        const GPointDouble& SeedPoint;
        double SamplingStep = 0.0;  // about the distance of vertices; some times the thickness
        Thermometer* ProgressBar = nullptr;
    };
    struct Output {
        Data::Line::Multiline Multiline;  // empty when no line fits the points within half a step of the seed
    };
    enum class ExitCode : std::uint32_t {
        Success = 0,
        EmptyCloud = 1,
        InvalidSamplingStep = 2,  // below 1e-5, or not finite
        UnexpectedError = 3,
    };
    static Container::Result<Output, ExitCode> Compute(const Input& iParam);
};

}  // namespace kyl::Algo::Approximation
