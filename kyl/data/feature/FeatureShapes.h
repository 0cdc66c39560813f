// Features as polylines and meshes.
#pragma once

namespace kyl::Data {
namespace Line {
class Multiline;
}
namespace Surface {
class Mesh;
}
}  // namespace kyl::Data

namespace kyl::Data::Feature {

class GFeature;

// The points of the feature lie at most about the deviation from the result.
Line::Multiline FeatureToMultiline(const GFeature* feature, double deviation);  // empty for features without an outline
Surface::Mesh FeatureToMesh(const GFeature* feature, double deviation);         // empty for features without a surface

}  // namespace kyl::Data::Feature
