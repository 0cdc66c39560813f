// Questions to a feature as the library itself asks them: only what is wanted stands, by name.
//
//     DrawFeature(feature, {.Line = &outline, .Step = &step});
#pragma once

#include "kyl/data/feature/GFeature.h"

namespace kyl::Data::Feature {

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
