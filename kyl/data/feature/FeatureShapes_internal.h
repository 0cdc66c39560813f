// Features as polylines and meshes.
#pragma once

#include "kyl/Fwd.h"

namespace kyl::Data::Feature {

class GFeature;

// The points of the feature lie at most about the deviation from the result.
Line::Multiline FeatureToMultiline(const GFeature* feature, double deviation);  // empty for features without an outline
Surface::Mesh FeatureToMesh(const GFeature* feature, double deviation);         // empty for features without a surface

}  // namespace kyl::Data::Feature
