// Thresholds on the radii of the vertices give a first selection, which is ragged on a noisy scan. It is cleaned by
// mathematical morphology along the surface: a closing, then an opening.
#include "kyl/algo/selection/CurvatureSelector.h"

#include <algorithm>
#include <cmath>
#include <optional>

#include "kyl/algo/analysis/MeshCurvature.h"
#include "kyl/algo/selection/IndexSets.h"
#include "kyl/data/extradata/MeshExtraDataTypes.h"
#include "kyl/data/surface/GPolyhedron.h"
#include "kyl/data/surface/WithNormals_internal.h"
#include "kyl/foundation/Algorithm.h"
#include "kyl/platform/Progress.h"

namespace kyl::Algo::Selection {

using Analysis::MeshCurvature;
using General::ThermProgress;
using ExitCode = CurvatureSelector::ExitCode;
using Input = CurvatureSelector::Input;
using List = std::vector<unsigned>;

namespace {

constexpr std::uint32_t RingSize = MeshCurvature::SmallestRingSize;
constexpr double NoRadius = -1.0;

bool IsUsed(double threshold) { return threshold != CurvatureSelector::NotUsed; }

std::vector<double> RadiiOf(const MeshCurvature::Output& measured) {
    std::vector<double> radii;
    radii.reserve(measured.Curvatures.size());
    for (const MeshCurvature::VertexCurvature& c : measured.Curvatures) {
        // The sharper of the two bends gives the radius: curvatures of 0.5 and -2 give 0.5. The
        // small addend keeps the radius of a flat spot finite, though very large.
        const double largest = std::max(std::abs(c.MaxCurvature), std::abs(c.MinCurvature));
        radii.push_back(c.IsDefined() ? 1.0 / (largest + Math::Utility::EPSIL_DBLE) : NoRadius);
    }
    return radii;
}

struct Classes {
    List Candidates, Strict, Excluded;
};

Classes Classify(const Mesh& mesh, const std::vector<double>& radii, const Input& iParam, Thermometer* gauge) {
    // Radii run against curvature: the selected side lies below a threshold for curved areas,
    // above it for flat ones.
    const auto isOnSelectedSide = [&](double a, double b) { return iParam.SelectHighCurvature ? a < b : a > b; };
    const double strict = iParam.StrictRadiusThreshold, exclusion = iParam.ExclusionRadiusThreshold;
    ThermProgress progress(gauge, mesh.GetTriangleCount());
    Classes classes;
    for (const Triangle* const t : mesh.GetTriangles()) {
        progress.Progress(1, ProgressMode::Increment);
        // With corner radii of 2 and 5 and a threshold of 3, a triangle is a candidate for curved
        // areas, by the 2, and also for flat ones, by the 5.
        double radius = NoRadius;  // of the corner that speaks most for selecting it
        for (const MeshVertex* const v : t->Vertex)
            if (const double r = radii[v->TableIndex]; r >= 0.0 && (radius == NoRadius || isOnSelectedSide(r, radius)))
                radius = r;
        // Without a defined radius a triangle enters no class, but the cleaning can still select
        // it.
        if (radius == NoRadius) continue;
        if (isOnSelectedSide(radius, iParam.RadiusThreshold)) classes.Candidates.push_back(t->TableIndex);
        if (IsUsed(strict) && isOnSelectedSide(radius, strict)) classes.Strict.push_back(t->TableIndex);
        // The arguments are swapped to ask for the far side. As the radius is that of the most
        // favourable corner, all defined corners must lie beyond the limit.
        if (IsUsed(exclusion) && isOnSelectedSide(exclusion, radius)) classes.Excluded.push_back(t->TableIndex);
    }
    return classes;
}

// A dilation, two erosions and a dilation. To erode is to dilate the rest.
std::optional<List> Clean(Mesh& mesh, const List& selection, double distance, Thermometer* gauge) {
    constexpr unsigned GivesGrown = 0, GivesRest = GPolyhedron::Propagation::Complement;
    ThermProgress progress(gauge, 4);
    std::vector<Triangle*> region = IndicesToTriangles(mesh, selection);
    // The rest of the grown region, grown in turn, is the complement of the closing. Growing that
    // once more and taking the rest gives the eroded closing, and the last growth completes the
    // opening. The modes must keep this order.
    for (const unsigned mode : {GivesRest, GivesGrown, GivesRest, GivesGrown}) {
        const auto next = mesh.Convert().PropagateWithTriangles(region, distance, mode, nullptr, nullptr);
        if (!next) return std::nullopt;
        region = std::move(*next);
        progress.Progress(1, ProgressMode::Increment);
    }
    return TrianglesToIndices(region);
}

// Every triangle is written, since it may bear the mark of an earlier call.
void Mark(Mesh& mesh, const List& curved, const List& flat) {
    using Data::ExtraData::CurvatureSelectionExtraData;
    const int type = General::GetFactoryTypeId<CurvatureSelectionExtraData>();
    // Has to come first, as isCurved dereferences the data of a triangle without a check.
    mesh.AddTriangleExtraData(type, nullptr);
    const auto isCurved = [&](unsigned i) -> std::uint8_t& {
        return static_cast<CurvatureSelectionExtraData*>(mesh.GetTriangle(i).ExtraData.GetExtraData(type))->IsCurved;
    };
    for (const unsigned i : curved) isCurved(i) = true;
    for (const unsigned i : flat) isCurved(i) = false;
}

}  // namespace

Result<CurvatureSelector::Output, ExitCode> CurvatureSelector::Compute(const Input& iParam, InOut& ioParam) {
    Mesh& mesh = ioParam.Mesh;
    ProgressStages progress(iParam.ProgressBar, {4, 3, 3});
    const auto [measured, code] =
        MeshCurvature::Compute({Data::Surface::WithNormals(mesh), RingSize, iParam.SelectionRadius, progress.Next()});
    if (code == MeshCurvature::ExitCode::InvalidMesh) return {{}, ExitCode::InvalidMesh};
    if (code != MeshCurvature::ExitCode::Success) return {{}, ExitCode::CurvatureError};

    const bool wantsCurved = iParam.SelectHighCurvature;
    const double strict = iParam.StrictRadiusThreshold, exclusion = iParam.ExclusionRadiusThreshold;
    // For curved areas the strict threshold may be at most RadiusThreshold, for flat ones it must
    // be greater: 3 against 5 is accepted for curved and refused for flat. The exclusion threshold
    // lies on the other side.
    if (IsUsed(strict) && (iParam.RadiusThreshold >= strict) != wantsCurved)
        return {{}, ExitCode::InvalidStrictThreshold};
    if (IsUsed(exclusion) && (exclusion >= iParam.RadiusThreshold) != wantsCurved)
        return {{}, ExitCode::InvalidExclusionThreshold};

    Classes classes = Classify(mesh, RadiiOf(measured), iParam, progress.Next());
    auto cleaned = Clean(mesh, classes.Candidates, iParam.CleaningFactor * iParam.SelectionRadius, progress.Next());
    if (!cleaned) return {{}, ExitCode::CleaningError};

    // Joined after the cleaning, so that small spots which the opening wipes out are selected all
    // the same.
    List withStrict = Union(*cleaned, classes.Strict);
    // Given the checks above, no excluded triangle is also a candidate or strict, so this takes
    // off what the cleaning has added.
    List selected = Difference(withStrict, classes.Excluded);
    List others = Complement(mesh, selected);
    // The mark tells curved from flat, not selected from unselected, hence the swap. The error
    // returns all come earlier, so a call that ends in one has not touched the marks.
    Mark(mesh, wantsCurved ? selected : others, wantsCurved ? others : selected);
    return {{std::move(selected), std::move(others), std::move(classes.Strict), std::move(classes.Excluded)},
            ExitCode::Success};
}

}  // namespace kyl::Algo::Selection
