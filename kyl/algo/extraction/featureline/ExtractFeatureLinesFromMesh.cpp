// Crest lines. The curvature table gives each vertex its principal curvatures and their derivatives along their own
// directions, the extremalities. Lines run where that of the stronger curvature is 0: FeatureCrossings.cpp finds these
// places on the edges, and FeatureLineTracing.cpp strings them together.
//
// Third derivatives are as noisy as anything on a scan. So the mesh may be smoothed before they are measured, and they
// may be diffused afterwards.
#include "kyl/algo/extraction/featureline/ExtractFeatureLinesFromMesh.h"

#include <algorithm>
#include <array>
#include <cmath>

#include "kyl/algo/extraction/featureline/FeatureLines_internal.h"
#include "kyl/algo/polish/smoothing/MeshSmoothing.h"
#include "kyl/data/surface/GPolyhedron.h"
#include "kyl/data/surface/GPolyhedron2.h"
#include "kyl/data/surface/Mesh.h"
#include "kyl/data/surface/query/CurvatureRequests_internal.h"
#include "kyl/foundation/Algorithm.h"
#include "kyl/foundation/TBBHelper.h"
#include "kyl/platform/Progress.h"

namespace kyl::Algo::Extraction {

using namespace FeatureLines;
using Multithread::Indices;
using Multithread::TBBHelper::ParallelForEach;
using ExitCode = ExtractFeatureLinesFromMesh::ExitCode;
using Output = ExtractFeatureLinesFromMesh::Output;

namespace {

constexpr double MostMeshSmoothings = 3, MostExtremalityPasses = 50;  // for the two halves of the intensity's range
constexpr double DiffusionRate = 0.01;  // of the way to the neighbours' mean: all passes together go two fifths of it

bool MeasureCurvatures(GPolyhedron& mesh, Curvatures& curvatures, Thermometer* progress) {
    return Data::Surface::GetCurvatures(mesh, {{Data::Surface::CurvatureType::Record, &curvatures}}, progress);
}

// The vertices of the copy keep their indices.
bool MeasureOnSmoothedCopy(const GPolyhedron& mesh, unsigned intensity, Curvatures& curvatures, Thermometer* progress) {
    using Polish::MeshSmoothing;
    ProgressStages stages(progress, {3, 2});
    Mesh copy(std::make_unique<GPolyhedron>(mesh, false));
    copy.SelectAllVertices();  // nothing else is smoothed
    copy.SelectAllTriangles();
    const MeshSmoothing::Input smoothing{.Intensity = intensity, .NeighborLevel = 3, .Thermo = stages.Next()};
    return MeshSmoothing::Compute(smoothing, {copy}) == MeshSmoothing::ExitCode::Success &&
           MeasureCurvatures(copy.Convert(), curvatures, stages.Next());
}

using Extremalities = std::array<double, 2>;  // along the two principal directions

struct Neighbour {
    std::uint32_t Index;
    std::array<signed char, 2> Sign;  // -1 where its direction points the other way, and so its extremality
    double Weight;                    // those of a vertex add up to 1
};

std::vector<Neighbour> CollectVertexNeighborhood(const MeshVertex& v, const Curvatures& curvatures) {
    std::vector<const MeshVertex*> ring;
    v.TriUsing->VerticesAroundVertex(&v, ring);
    const VertexCurvatureInfo& here = curvatures[v.TableIndex];
    const auto sign = [](const GVector3& a, const GVector3& b) -> signed char { return Dot(a, b) > 0.0 ? 1 : -1; };
    std::vector<Neighbour> neighbours;
    neighbours.reserve(ring.size());
    double total = 0.0;
    for (const MeshVertex* const w : ring) {
        const VertexCurvatureInfo& there = curvatures[w->TableIndex];
        neighbours.push_back({w->TableIndex,
                              {sign(here.Direction1, there.Direction1), sign(here.Direction2, there.Direction2)},
                              std::abs(Dot(here.Normal, there.Normal))});
        total += neighbours.back().Weight;
    }
    if (!(total > 0.0)) return {};
    for (Neighbour& neighbour : neighbours) neighbour.Weight /= total;
    return neighbours;
}

Extremalities SmoothExtremalityStep(const Extremalities& own, const std::vector<Neighbour>& neighbours,
                                    const std::vector<Extremalities>& previous) {
    Extremalities smoothed = own;
    for (const Neighbour& n : neighbours)
        for (int k = 0; k < 2; ++k)
            smoothed[k] += DiffusionRate * n.Weight * (n.Sign[k] * previous[n.Index][k] - own[k]);
    return smoothed;
}

// Jacobi iterations.
bool SmoothExtremalities(const GPolyhedron& mesh, unsigned passes, Curvatures& curvatures, Thermometer* progress) {
    if (std::ranges::any_of(mesh.Vertices, [](const MeshVertex* v) { return !v->TriUsing; })) return false;
    General::ThermProgress steps(progress, passes);
    std::vector<std::vector<Neighbour>> neighbours(curvatures.size());
    std::vector<Extremalities> values(curvatures.size()), previous(curvatures.size());
    ParallelForEach(Indices(values), [&](std::size_t v) {
        neighbours[v] = CollectVertexNeighborhood(*mesh.Vertices[v], curvatures);
        values[v] = {curvatures[v].Cubic1, curvatures[v].Cubic2};
    });
    for (unsigned pass = 0; pass < passes; ++pass) {
        values.swap(previous);
        ParallelForEach(Indices(values), [&](std::size_t v) {
            values[v] = SmoothExtremalityStep(previous[v], neighbours[v], previous);
        });
        steps.Progress(1.0, General::ProgressMode::Increment);
    }
    for (std::size_t v = 0; v < values.size(); ++v) {
        curvatures[v].Cubic1 = values[v][0];
        curvatures[v].Cubic2 = values[v][1];
    }
    return true;
}

Result<Output, ExitCode> ComputeFeatureLines(const GPolyhedron& mesh, const Curvatures& curvatures,
                                             Thermometer* progress) {
    Output output;
    const auto extract = [&](int job) {
        const Kind kind = job == 0 ? Kind::Ridge : Kind::Valley;
        (kind == Kind::Ridge ? output.RidgeLines : output.ValleyLines) =
            TraceFeatureLines(mesh, curvatures, kind, FindFeatureCrossings(mesh, curvatures, kind), progress);
    };
    ParallelForEach(Indices(0, 2, 1), extract, progress);
    return {std::move(output), ExitCode::Success};
}

Result<Output, ExitCode> Run(const ExtractFeatureLinesFromMesh::Input& iParam) {
    const double intensity = iParam.SmoothingIntensity;
    if (iParam.Mesh.IsEmpty()) return {{}, ExitCode::EmptyMesh};
    if (!(intensity >= 0.0 && intensity <= 1.0)) return {{}, ExitCode::InvalidSmoothingIntensity};
    const auto smoothings = unsigned(2.0 * MostMeshSmoothings * std::min(intensity, 0.5));
    const auto passes = unsigned(std::max(2.0 * intensity - 1.0, 0.0) * MostExtremalityPasses);

    Mesh oriented =
        Data::Surface::GPolyhedron2::OrientedAlike(iParam.Mesh.Convert());  // files may have some turned over
    GPolyhedron& mesh = oriented.Convert();
    mesh.UpdateTriUsing(GPolyhedron::DeleteUnused | GPolyhedron::CountTriangles | GPolyhedron::KeepBox |
                        GPolyhedron::RebuildAll);
    mesh.UpdateCompressedNormal(GPolyhedron::NormalUpdate::Vertices);

    ProgressStages stages(iParam.Thermo, {smoothings > 0 ? 0.5 : 0.28, passes > 0 ? 0.3 : 0.0, 0.2});
    Curvatures curvatures(mesh.Vertices.size());
    const bool isMeasured = smoothings > 0 ? MeasureOnSmoothedCopy(mesh, smoothings, curvatures, stages.Next())
                                           : MeasureCurvatures(mesh, curvatures, stages.Next());
    if (!isMeasured) return {{}, ExitCode::StepFailed};
    Thermometer* const diffusion = stages.Next();
    if (passes > 0 && !SmoothExtremalities(mesh, passes, curvatures, diffusion)) return {{}, ExitCode::StepFailed};
    return RunAlgorithm(ExitCode::StepFailed, ComputeFeatureLines, mesh, curvatures, stages.Next());
}

}  // namespace

Result<Output, ExitCode> ExtractFeatureLinesFromMesh::Compute(const Input& iParam) {
    KYL_TRACE(iParam.Mesh, iParam.SmoothingIntensity, iParam.Thermo);
    return RunAlgorithm(ExitCode::UnexpectedError, Run, iParam);
}

}  // namespace kyl::Algo::Extraction
