// Each vertex is the origin of its own frame, so the constant term of the polynomial fitted to its ring is the height
// of that surface over it. Rings are walked along the edges: the other side of a thin wall stays out of them.
#include "kyl/algo/experimental/DefectDetection.h"

#include <array>
#include <cmath>

#include "kyl/algo/approximation/PolynomialFit.h"
#include "kyl/algo/toolbox/mesh/VerticesSelector.h"
#include "kyl/data/surface/GPolyhedron.h"
#include "kyl/data/surface/Mesh.h"
#include "kyl/foundation/Algorithm.h"
#include "kyl/foundation/TBBHelper.h"

namespace kyl::Algo::Experimental::Analysis {

using Approximation::UVPlane;
using Data::ExtraData::DefectExtraData;
using Data::ExtraData::DefectInfo;
using MeshToolbox::VerticesSelector;
using ExitCode = DefectDetection::ExitCode;
namespace TBBHelper = Multithread::TBBHelper;

namespace {

constexpr DefectInfo NoFit{-1.0, -1.0};

DefectExtraData* DatumOf(MeshVertex& v) {
    return static_cast<DefectExtraData*>(v.ExtraData.GetExtraData(General::GetFactoryTypeId<DefectExtraData>()));
}

DefectInfo Measure(const MeshVertex& v, const VerticesSelector& selector, const DefectDetection::Input& iParam) {
    constexpr std::array fitOfDegree{FitDefectInfo<1>, FitDefectInfo<2>, FitDefectInfo<3>};
    if (iParam.FitDegree < 1 || iParam.FitDegree > fitOfDegree.size()) return {};

    const double outer = iParam.Radius * iParam.Radius, inner = 0.25 * outer;
    VerticesSelector::Vertices ring = selector.GetWithDistance(v, outer);
    std::erase_if(ring, [&](const MeshVertex* other) { return (other->Position - v.Position).SquareLength() < inner; });
    const GVector3 normal = v.GetCompressedNormal();
    if (ring.empty() || !normal.IsValid()) return NoFit;
    return fitOfDegree[iParam.FitDegree - 1](ring, UVPlane(v.Position, normal, ring.back()->Position - v.Position));
}

ExitCode Run(const DefectDetection::Input& iParam, Mesh& mesh) {
    if (!(iParam.Radius > 0.0)) return ExitCode::InvalidRadius;
    const VerticesSelector selector(mesh, iParam.Radius);
    if (!selector.IsValid()) return ExitCode::InvalidMesh;

    if (!mesh.AddVertexExtraData(General::GetFactoryTypeId<DefectExtraData>(), nullptr))
        return ExitCode::UnexpectedError;
    TBBHelper::ParallelForEach(
        TBBHelper::MakeBlockedRange(mesh.Convert().Vertices),
        [&](MeshVertex* v) { DatumOf(*v)->Info = Measure(*v, selector, iParam); }, iParam.ProgressBar);
    return ExitCode::Success;
}

}  // namespace

template <int Degree>
DefectInfo FitDefectInfo(const VerticesSelector::Vertices& ring, const UVPlane& plane) {
    using Fit = Approximation::PolynomialFit<VerticesSelector::Vertices>;
    const auto [fitted, code] = Fit::Compute<Degree, 1>({plane, ring});
    if (code != Fit::ExitCode::Success) return NoFit;
    // Through so few vertices a surface always passes exactly, and tells nothing of the middle.
    if (ring.size() <= fitted.Surface->GetCoeffs().size()) return NoFit;
    double residuals = Math::Utility::EPSIL_DBLE;  // an exact fit mustn't divide by 0
    double squareReach = 0.0;
    for (const MeshVertex* const v : ring) {
        residuals += fitted.Surface->GetDistanceToSurface(v->Position);
        squareReach = std::max(squareReach, (v->Position - plane.Origin).SquareLength());
    }
    // A ring on one side, or on a single curve, doesn't hold the surface in the middle: there it may be anywhere.
    const double height = fitted.Surface->Evaluate(0.0, 0.0);
    if (!(height * height <= squareReach)) return NoFit;
    return {double(ring.size()) / residuals, height};
}

template DefectInfo FitDefectInfo<1>(const VerticesSelector::Vertices&, const UVPlane&);
template DefectInfo FitDefectInfo<2>(const VerticesSelector::Vertices&, const UVPlane&);
template DefectInfo FitDefectInfo<3>(const VerticesSelector::Vertices&, const UVPlane&);

ExitCode DefectDetection::Compute(const Input& iParam, InOut& ioParam) {
    return RunAlgorithm(ExitCode::UnexpectedError, Run, iParam, ioParam.Mesh);
}

bool IsDefect(const DefectInfo& info, double heightThreshold, double ratioThreshold) {
    const double height = std::abs(info.Height);
    return height > heightThreshold && height * info.InverseMeanResidual > ratioThreshold;
}

double GetDefectValue(const DefectInfo& info, double heightThreshold, double ratioThreshold) {
    return IsDefect(info, heightThreshold, ratioThreshold) ? info.Height : 0.0;
}

void ApplyColorsFromDefects(Mesh& mesh, double heightThreshold, double ratioThreshold, bool asFlags) {
    const auto valueOf = [&](const DefectInfo& info) {
        if (asFlags) return IsDefect(info, heightThreshold, ratioThreshold) ? 1.0f : 0.0f;
        return float(GetDefectValue(info, heightThreshold, ratioThreshold));
    };
    mesh.Convert().SetType(GPolyhedron::FloatValue);
    for (MeshVertex* const v : mesh.GetVertices()) {
        const DefectExtraData* const datum = DatumOf(*v);
        v->Colour.SetValueFloat(datum ? valueOf(datum->Info) : Data::Primitive::ColorValue::NoValue);
    }
    float min = 0.0f, max = 0.0f;
    mesh.Convert().GetGradientRange(min, max, /*recompute=*/1);
}

}  // namespace kyl::Algo::Experimental::Analysis
