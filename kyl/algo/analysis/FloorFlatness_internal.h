// The measure behind CloudFloorFlatness and MeshFloorFlatness, on plain points.
#pragma once

#include <optional>
#include <span>
#include <vector>

#include "kyl/algo/analysis/PointDeviations_internal.h"
#include "kyl/data/primitive/ColorValue.h"

namespace kyl::Algo::Analysis::Details {

struct Flatness {
    static constexpr float NotMeasured = Data::Primitive::ColorValue::NoValue;

    std::vector<float> Heights;             // one for each point
    Inspection_internal::ValueRange Range;  // of all heights measured, also those that a larger one replaced
};

enum class Rim { Inside, Outside };  // where a point at exactly half a ruler from the axis of a cylinder belongs

// Points that aren't valid take no part. Empty when the cylinders are too many to be numbered in 32 bits.
std::optional<Flatness> MeasureFlatness(std::span<const GPointDouble> points, double rulerLength, Rim rim,
                                        Thermometer* progress);

}  // namespace kyl::Algo::Analysis::Details
