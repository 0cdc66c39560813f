#include "kyl/data/feature/DiscretizeToMesh.h"
#include "kyl/data/feature/FeatureShapes_internal.h"
#include "kyl/data/feature/fitted/FCone.h"
#include "kyl/data/feature/fitted/FCylinder.h"
#include "kyl/data/feature/fitted/FPlane.h"
#include "kyl/data/feature/fitted/FSphere.h"

namespace kyl::Data::Feature {

using Algo::Feature::DiscretizeToMesh;

Surface::Mesh FeatureToMesh(const GFeature* feature, double deviation) {
    DiscretizeToMesh::Shape shape = dynamic_cast<const FCone*>(feature);  // a null one gives an empty mesh
    if (const auto* const cylinder = dynamic_cast<const FCylinder*>(feature)) shape = cylinder;
    if (const auto* const plane = dynamic_cast<const FPlane*>(feature)) shape = plane;
    if (const auto* const sphere = dynamic_cast<const FSphere*>(feature)) shape = sphere;
    return DiscretizeToMesh::Compute({.Feature = shape, .Deviation = deviation}).Output;
}

}  // namespace kyl::Data::Feature
