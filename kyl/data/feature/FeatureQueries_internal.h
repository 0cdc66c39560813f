// Questions to a feature as the library itself asks them: only what is wanted stands, by name.
//
//     DrawFeature(feature, {.Line = &outline, .Step = &step});
#pragma once

#include <cstddef>

#include "kyl/data/feature/GFeature.h"

namespace kyl::Data::Feature {

// The signed distance of GFeature::PointDistance, without and with the height over the plane of a flat feature.
inline double DistanceFrom(const GFeature& feature, const Math::Algebra::GPointDouble& p) {
    return feature.PointDistance(p, /*full=*/false, nullptr, nullptr);
}
inline double FullDistanceFrom(const GFeature& feature, const Math::Algebra::GPointDouble& p) {
    return feature.PointDistance(p, /*full=*/true, nullptr, nullptr);
}

// In the place of a given part where the Init of a feature takes one: the points decide on it.
//
//     circle.Init(points, Free, Free, &radius)
constexpr std::nullptr_t Free = nullptr;

struct FeatureDrawing {  // see GFeature::DiscretGet
    Data::Line::Multiline* Line = nullptr;
    Data::Surface::Mesh* Mesh = nullptr;
    Data::Cloud::PointCloud* Cloud = nullptr;
    double* Deviation = nullptr;
    double* Step = nullptr;
};

inline short DrawFeature(const GFeature& feature, const FeatureDrawing& wanted) {
    return feature.DiscretGet(wanted.Line, wanted.Mesh, wanted.Cloud, wanted.Deviation, nullptr, wanted.Step, nullptr);
}

}  // namespace kyl::Data::Feature
