#include "kyl/data/feature/DiscretizeToMesh.h"

#include <algorithm>
#include <cmath>

#include "kyl/data/feature/fitted/FCone.h"
#include "kyl/data/feature/fitted/FCylinder.h"
#include "kyl/data/feature/fitted/FPlane.h"
#include "kyl/data/feature/fitted/FSphere.h"
#include "kyl/data/feature/SurfaceGrid_internal.h"
#include "kyl/foundation/Algorithm.h"
#include "kyl/foundation/WasNegative_internal.h"

namespace kyl::Algo::Feature {

using namespace Data::Feature;
using Data::Feature::Details::SurfaceGrid;
using ExitCode = DiscretizeToMesh::ExitCode;

namespace {

// With about k * k vertices.
Mesh MeshOf(const FCone& cone, unsigned k) { return k < 2 ? Mesh() : SurfaceGrid(cone, k - 1, k).ToMesh(); }
Mesh MeshOf(const FCylinder& cylinder, unsigned k) { return MeshOf(cylinder.AsCone(), k); }
Mesh MeshOf(const FPlane& plane, unsigned k) {
    return k < 2 ? Mesh() : SurfaceGrid(plane, SurfaceGrid::Lines::AlongY, k, k).ToMesh();
}
Mesh MeshOf(const FSphere& sphere, unsigned k) {
    const unsigned bands = std::max(k, 2u);
    return SurfaceGrid(sphere, bands, bands + 1).ToMesh();
}

// DiscretizeNumber rounds down, and knows nothing of the diagonals, which stray further on a sphere.
unsigned CountWithin(const GFeature& feature, double deviation) {
    const double count = feature.DiscretizeNumber(deviation);
    if (feature.IsPlanar() || deviation == 0.0) return unsigned(count);
    const double k = std::floor(std::sqrt(feature.Type == GFeatureType::Sphere ? 1.25 * count : count)) + 1.0;
    return unsigned(k * k);
}

template <class CountPoints>
Result<Mesh, ExitCode> Run(const DiscretizeToMesh::Shape& shape, const CountPoints& countPoints) {
    const auto discretize = [&](const auto* feature) -> Result<Mesh, ExitCode> {
        if (!feature || !feature->Center.IsValid() || !std::isfinite(feature->GetSurface()))
            return {{}, ExitCode::InvalidInput};
        return {MeshOf(*feature, unsigned(std::sqrt(double(countPoints(*feature))))), ExitCode::Success};
    };
    return RunAlgorithm(ExitCode::UnexpectedError, [&] { return std::visit(discretize, shape); });
}

}  // namespace

Result<Mesh, ExitCode> DiscretizeToMesh::Compute(const InputDiscretizeByNumberOfPoints& iParam) {
    if (WasNegative(iParam.NumberOfPoints)) return {{}, ExitCode::InvalidInput};
    return Run(iParam.Feature, [&](const GFeature&) { return iParam.NumberOfPoints; });
}

Result<Mesh, ExitCode> DiscretizeToMesh::Compute(const InputDiscretizeByDeviation& iParam) {
    return Run(iParam.Feature, [&](const GFeature& feature) { return CountWithin(feature, iParam.Deviation); });
}

}  // namespace kyl::Algo::Feature
