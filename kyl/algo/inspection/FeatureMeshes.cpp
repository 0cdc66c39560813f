// Meshes that stand for features in inspections.
#include <algorithm>

#include "kyl/algo/inspection/GCompHelper_internal.h"
#include "kyl/data/feature/DiscretizeToMesh.h"
#include "kyl/data/feature/fitted/FCone.h"
#include "kyl/data/feature/fitted/FCylinder.h"
#include "kyl/data/feature/fitted/FPlane.h"
#include "kyl/data/feature/fitted/FSphere.h"
#include "kyl/data/surface/Mesh.h"
#include "kyl/foundation/Exceptions.h"

namespace kyl::Algo::Inspection {

double DiagonalOf(const Data::Feature::GFeature& feature) {
    Math::Algebra::GPointDouble low, high;
    feature.GetBoundingBox(low, high);
    return (high - low).Length();
}

// The count grows with the unit of length, so it needs bounds: a tiny feature would get no mesh, a huge one no memory.
unsigned VertexCountFor(const Data::Feature::GFeature& feature, double size) {
    constexpr double Fewest = 100.0;  // vertices of the mesh for a feature
    return unsigned(std::clamp(size > 0.0 ? feature.GetSurface() * 300.0 / size : 0.0, Fewest, double(MostVertices)));
}

Data::Surface::Mesh MeshOf(const Data::Feature::GFeature& feature, unsigned vertexCount) {
    Data::Surface::Mesh mesh = Data::GCompHelper::DiscretizeFeatureToMesh(vertexCount, &feature);
    if (mesh.ComputeSurface() == 0.0) throw Exception::E_InconsistentValue();
    return mesh;
}

}  // namespace kyl::Algo::Inspection

namespace kyl::Data {

Surface::Mesh GCompHelper::DiscretizeFeatureToMesh(unsigned pointCount, const Feature::GFeature* feature) {
    using Algo::Feature::DiscretizeToMesh;
    const auto meshOf = [pointCount](const auto* shape) {
        return DiscretizeToMesh::Compute(DiscretizeToMesh::InputDiscretizeByNumberOfPoints{shape, pointCount}).Output;
    };
    if (const auto* const cone = dynamic_cast<const Feature::FCone*>(feature)) return meshOf(cone);
    if (const auto* const cylinder = dynamic_cast<const Feature::FCylinder*>(feature)) return meshOf(cylinder);
    if (const auto* const plane = dynamic_cast<const Feature::FPlane*>(feature)) return meshOf(plane);
    if (const auto* const sphere = dynamic_cast<const Feature::FSphere*>(feature)) return meshOf(sphere);
    return {};
}

}  // namespace kyl::Data
