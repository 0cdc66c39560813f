/*
 * Turns the principal curvatures of each vertex into one number and stores it as the vertex's
 * value. The curvatures are looked up by the vertex's table index, so they must be in the order of
 * the mesh's vertices. The mesh is set to float values before they are written, and its gradient
 * range is worked out last, from the finished values.
 */
#include "kyl/algo/analysis/ApplyColorsFromCurvature.h"

#include <algorithm>
#include <cassert>
#include <cmath>

#include "kyl/data/surface/Mesh.h"
#include "kyl/data/surface/MeshCore.h"

namespace kyl::Algo::Analysis {

namespace {

// Mean and unknown types leave the switch for the last line. Radii are the inverse of another
// measure: 2 and -4 give a MaximumAbsolute of 4 and so a MinimumRadius of 0.25. Where that measure
// is 0, the radius is infinite.
double Measure(double k1, double k2, CurvatureType type) {
    switch (type) {
        case CurvatureType::Maximum:
            return k1;
        case CurvatureType::Minimum:
            return k2;
        case CurvatureType::MaximumAbsolute:
            return std::max(std::abs(k1), std::abs(k2));
        case CurvatureType::Mean:
            break;
        case CurvatureType::Gaussian:
            return k1 * k2;
        case CurvatureType::GeometricMean:
            return std::sqrt(std::abs(k1 * k2));
        case CurvatureType::MinimumRadius:
            return 1.0 / Measure(k1, k2, CurvatureType::MaximumAbsolute);
        case CurvatureType::MeanRadius:
            return 1.0 / std::abs(Measure(k1, k2, CurvatureType::Mean));
        case CurvatureType::GeometricMeanRadius:
            return 1.0 / Measure(k1, k2, CurvatureType::GeometricMean);
    }
    return (k1 + k2) * 0.5;
}

}  // namespace

void ApplyColorsFromCurvature(Mesh& mesh, const std::deque<MeshCurvature::VertexCurvature>& curvatures,
                              CurvatureType type) {
    assert(curvatures.size() >= mesh.GetVertexCount());
    CoreOf(mesh).SetType(MeshCore::FloatValue);
    for (MeshVertex* const v : mesh.GetVertices()) {
        const MeshCurvature::VertexCurvature& c = curvatures[v->TableIndex];
        v->Colour.SetValueFloat(c.IsDefined() ? float(Measure(c.MaxCurvature, c.MinCurvature, type))
                                              : Data::Primitive::ColorValue::NoValue);
    }
    constexpr int Recompute = 1;
    float min = 0.0f, max = 0.0f;
    CoreOf(mesh).GetGradientRange(min, max, Recompute);
}

}  // namespace kyl::Algo::Analysis
