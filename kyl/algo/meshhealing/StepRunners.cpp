// Each runner calls up to three algorithms and turns their exit codes into a status and a message. Those that change
// the triangles end with an analysis, so that the next step finds a label on each.
#include <algorithm>
#include <array>
#include <cmath>
#include <ranges>
#include <string_view>

#include <fmt/format.h>

#include "kyl/algo/fusion/MergeMeshes.h"
#include "kyl/algo/meshhealing/ComputeSelfIntersections.h"
#include "kyl/algo/meshhealing/Healing_internal.h"
#include "kyl/algo/meshhealing/HealingLabels.h"
#include "kyl/algo/meshhealing/MeshAlignNormals.h"
#include "kyl/algo/meshhealing/MeshTriangleAnalysis.h"
#include "kyl/algo/meshhealing/SmartMergeChunks.h"
#include "kyl/algo/meshhealing/StepRunners_internal.h"
#include "kyl/algo/meshhealing/SuppressDegeneratedTriangles.h"
#include "kyl/algo/meshhealing/SuppressDoubleChunk.h"
#include "kyl/algo/meshhealing/SuppressDoubleTriangles.h"
#include "kyl/algo/meshhealing/TrianglesSplit.h"
#include "kyl/algo/meshrepair/MergeDoubleVertices.h"
#include "kyl/algo/polish/RemeshWithoutCloud.h"
#include "kyl/algo/reconstruction/hole/FillHoleVolumic.h"
#include "kyl/algo/reconstruction/hole/MeshHole_Helpers.h"
#include "kyl/algo/segmentation/mesh/ExplodeMeshByExtraData.h"
#include "kyl/data/surface/GPolyhedron.h"
#include "kyl/data/surface/repair/CrossingPairs_internal.h"
#include "kyl/foundation/Algorithm.h"

namespace kyl::Algo::MeshHealing::Details {

using Data::Surface::Details::IsTangle;
using Fusion::MergeMeshes;
using MeshRepair::Details::MergeDoubleVertices;
using Polish::RemeshWithoutCloud;
using Reconstruction::FillHoleVolumic;
using Segmentation::ExplodeMeshByExtraData;
using Analysis = MeshTriangleAnalysis::Analysis;

namespace {

// ---- What the log calls the exit codes, by their values

using Names = std::array<std::string_view, 5>;

// Each table is indexed by the numeric value of one algorithm's exit code, so its entries must
// stand in the order of that enum. The same word has different places: EmptyMesh is 0 in some
// tables and 1 or 2 in others. Places that a table does not fill stay empty strings, so a code
// without a name gives an empty name and no error.
constexpr Names PlainNames{"EmptyMesh", "Success", "Error"};
constexpr Names DoubleTrianglesNames{"EmptyMesh", "Success", "NoDoubleTriangleFound", "Error"};
constexpr Names MergeMeshesNames{"Success", "EmptyMesh", "ComputationError", "ExceptionOccurred"};
constexpr Names DegeneratedNames{"EmptyMesh", "Success", "NoDegeneratedTriangleWasFound", "Error"};
constexpr Names IntersectionsNames{"Success", "NoIntersectionDetected", "EmptyMesh", "Error"};
constexpr Names SplitNames{"EmptyMesh", "EmptyIntersections", "Success", "ErrorRemovingOverlappingChunks", "Error"};
constexpr Names ExplodeNames{"Success", "EmptyMesh", "InvalidSplitFunction", "NoExtraData", "ExceptionOccurred"};
constexpr Names FillNames{"Success", "EmptyMesh", "EmptyHoles", "NegativeLength", "ExceptionOccurred"};
constexpr Names RemeshNames{"Success", "EmptyMesh", "InconsistentParameters", "ExceptionOccurred"};

// ---- What the runners share

// Makes the result Ok or Fail, and tells which. The message of a failure is the code's name, behind the prefix.
template <class ExitCode>
bool Check(StepResult& result, ExitCode code, const Names& names, std::string_view prefix = {}) {
    if (code == ExitCode::Success) {
        // This wipes an earlier message, so a runner that has something to tell on success sets
        // Message after its last Check.
        result = {StepStatus::Ok, {}};
        return true;
    }
    // A negative code becomes a huge index here and, like one past the table, ends as an empty
    // name behind the prefix.
    const auto value = std::size_t(code);
    result = {StepStatus::Fail, fmt::format("{}{}", prefix, value < names.size() ? names[value] : "")};
    return false;
}

void Skip(StepResult& result, std::string reason) { result = {StepStatus::Skip, std::move(reason)}; }

bool IsLabelled(const Mesh& mesh) { return mesh.IsExtraDataDefinedOnAllTriangles(GetHealingTypeId()); }

// Anew, since sheets may have become one where others were deleted.
bool AnalyseAfterwards(const StepContext& context, StepResult& result, Mesh* mesh, Thermometer* progress) {
    MeshTriangleAnalysis::InOut inOut{mesh};
    const auto code = MeshTriangleAnalysis::Compute({context.Tolerance, false, Analysis::AllChunks, progress}, inOut);
    return Check(result, code, PlainNames, "in post mesh analysis: ");
}

// Replaces the mesh by its pieces, stitched.
bool Stitch(const std::vector<Mesh>& pieces, double distance, StepResult& result, std::string_view prefix, Mesh* mesh,
            Thermometer* progress) {
    auto [merged, code] =
        MergeMeshes::Compute({pieces, MergeMeshes::Mode::StitchFreeBorders, distance, 10.0 * distance, progress});
    if (!Check(result, code, MergeMeshesNames, prefix)) return false;
    *mesh = Mesh();
    // The handle has just been given an empty mesh, so what is added here stands in place of the
    // old triangles and not beside them.
    mesh->AddMesh(std::move(merged.Meshes), false, nullptr);
    return true;
}

// The cast holds only for data of the healing type, so the PID has to be tested first. Other data
// yields 0, the same key that a merged chunk 0 would have.
std::uint32_t MergedChunkIdOfRecord(const Data::ExtraData::MeshExtraDataBase& datum) {
    return datum.GetPID() == GetHealingTypeId() ? static_cast<const MeshHealingInfoExtraData&>(datum).MergedChunkId : 0;
}

}  // namespace

void RunMergeVerticesAndTriangle(const StepContext& context, StepResult& result, Mesh* mesh, Thermometer* progress) {
    ProgressStages stages(progress, {0.45, 0.45, 0.1});
    // The counts have to be taken now, since the handle gets another mesh below and the message
    // needs the difference.
    const std::uint32_t vertices = mesh->GetVertexCount(), triangles = mesh->GetTriangleCount();
    const bool wasLabelled = IsLabelled(*mesh);  // both algorithms make meshes without labels

    // The limit is a squared distance: a tolerance of 0.01 goes in as 0.0001.
    const auto welded = MergeDoubleVertices::Compute({mesh, context.Tolerance * context.Tolerance});
    if (!Check(result, welded.ExitCode, PlainNames, "in merge vertices: ")) return;
    *mesh = welded.Output.Mesh;
    // The welding is given no gauge, so its share of 0.45 is passed over by hand; otherwise the
    // next algorithm would get it.
    stages.Next();
    const auto single = SuppressDoubleTriangles::Compute({mesh, false, false, stages.Next()});
    // To find no doubles is no failure, but Check would make it one, as it takes only Success. The
    // Ok from the welding then stands, and the mesh stays the welded one.
    const bool isSingle = single.ExitCode == SuppressDoubleTriangles::ExitCode::NoDoubleTriangleFound;
    if (!isSingle && !Check(result, single.ExitCode, DoubleTrianglesNames, "in merge triangle: ")) return;
    if (!isSingle) *mesh = single.Output.Mesh;
    if (mesh->GetVertexCount() == vertices && mesh->GetTriangleCount() == triangles)
        return Skip(result, "no modifications");

    // A mesh that came without labels gets none here. This comes before the message, which the
    // Check inside would wipe.
    if (wasLabelled && !AnalyseAfterwards(context, result, mesh, stages.Next())) return;
    TidyUp(*mesh, progress);
    // Counted after TidyUp, so what that drops is in the numbers too: from 1000 to 990 vertices
    // gives 10.
    result.Message = fmt::format("removed {} vertices, {} triangles", vertices - mesh->GetVertexCount(),
                                 triangles - mesh->GetTriangleCount());
}

void RunMeshAnalysis(const StepContext& context, StepResult& result, Mesh* mesh, Thermometer* progress) {
    MeshTriangleAnalysis::InOut inOut{mesh};
    Check(result, MeshTriangleAnalysis::Compute({context.Tolerance, false, Analysis::All, progress}, inOut),
          PlainNames);
}

void RunMergeSimilarChunks(const StepContext& context, StepResult& result, Mesh* mesh, Thermometer* progress) {
    ProgressStages stages(progress, {0.9, 0.1});
    const auto [output, code] = SuppressDoubleChunk::Compute({mesh, false, stages.Next()});
    if (!Check(result, code, PlainNames)) return;
    *mesh = output.Mesh;
    // The final status is that of the analysis: if it fails, the step fails although the handle
    // already holds the new mesh.
    AnalyseAfterwards(context, result, mesh, stages.Next());
}

void RunMergeCommonBorders(const StepContext& context, StepResult& result, Mesh* mesh, Thermometer* progress) {
    ProgressStages stages(progress, {0.9, 0.1});
    // A list of one piece, so the mesh is stitched to itself along its free borders. The distance
    // is ten times the tolerance, and Stitch passes on ten times that as a second length: 0.01
    // gives 0.1 and 1.0.
    if (Stitch({*mesh}, 10.0 * context.Tolerance, result, {}, mesh, stages.Next()))
        AnalyseAfterwards(context, result, mesh, stages.Next());
}

void RunSuppressDegeneratedTriangles(const StepContext& context, StepResult& result, Mesh* mesh,
                                     Thermometer* progress) {
    ProgressStages stages(progress, {0.9, 0.1});
    const auto [output, code] =
        SuppressDegeneratedTriangles::Compute({mesh, context.Tolerance, true, true, stages.Next()});
    // This code comes with an empty output, so the mesh has to be kept, and the step ends as Skip
    // before the handle is set.
    const bool isClean = code == SuppressDegeneratedTriangles::ExitCode::NoDegeneratedTriangleWasFound;
    if (!isClean && !Check(result, code, DegeneratedNames)) return;
    if (isClean) return Skip(result, "No degenerated triangle");
    *mesh = output.Mesh;
    // Three vertices are listed for each triangle that was bad in the input, so 12 of them read as
    // 4. It tells what was found at the start and not what was removed or is left.
    if (AnalyseAfterwards(context, result, mesh, stages.Next()))
        result.Message = fmt::format("Bad triangles: {}", output.DegeneratedVertices.size() / 3);
}

void RunSplitTriangleByIntersections(const StepContext& context, StepResult& result, Mesh* mesh,
                                     Thermometer* progress) {
    if (IsTangle(mesh->Convert(), progress)) {
        result = {StepStatus::Fail, "too many intersections"};
        return;
    }
    ProgressStages stages(progress, {0.45, 0.45, 0.1});
    const double contact = ContactToleranceFor(*mesh, context.Tolerance);
    const auto found =
        ComputeSelfIntersections::Compute({mesh, contact, ComputeIntersectionTriTriType::All, stages.Next()});
    if (found.ExitCode == ComputeSelfIntersections::ExitCode::NoIntersectionDetected)
        return Skip(result, "(no intersection)");
    if (!Check(result, found.ExitCode, IntersectionsNames, "in compute self intersection chunks : ")) return;

    // As exactly as they were found: cuts that snap to vertices farther away may part on the two sheets. Short edges
    // are the business of the next welding.
    const double tolerance = std::min(context.Tolerance, contact);
    // The intersections were computed on this very mesh and are handed over by pointer, so neither
    // the mesh nor found may change in between.
    const auto split = TrianglesSplit::Compute({mesh, &found.Output.Intersections, tolerance, false, stages.Next()});
    if (!Check(result, split.ExitCode, SplitNames, "in triangle split : ")) return;
    *mesh = split.Output.Mesh;
    AnalyseAfterwards(context, result, mesh, stages.Next());
}

void RunSmartMergeChunks(const StepContext& context, StepResult& result, Mesh* mesh, Thermometer* progress) {
    if (!IsLabelled(*mesh)) {
        result = {StepStatus::Fail, "Extra data error."};
        return;
    }
    if (GetChunks(*mesh, false) != GetChunks(*mesh, true)) return Skip(result, "chunks are not consistent");

    ProgressStages stages(progress, {0.4, 0.2, 0.4});
    const auto chosen = SmartMergeChunks::Compute({mesh, true, stages.Next(), 1000, 10});
    if (!Check(result, chosen.ExitCode, PlainNames, "in smart merge chunks : ")) return;
    *mesh = chosen.Output.Mesh;
    // With fewer than two kept chunks there is nothing to take apart and stitch. The handle
    // already holds the output of SmartMergeChunks and keeps it.
    if (chosen.Output.KeptChunks.size() < 2) return Skip(result, "only one chunk");

    const auto exploded =
        ExplodeMeshByExtraData::Compute({*mesh, GetHealingTypeId(), MergedChunkIdOfRecord, stages.Next()});
    if (!Check(result, exploded.ExitCode, ExplodeNames, "in explode mesh by ExtraData: ")) return;
    // Pieces whose key is not among the kept ones are dropped here: of the keys 1, 2 and 3 with 1
    // and 3 kept, piece 2 does not reach the stitching.
    std::vector<Mesh> kept;
    for (const ExplodeMeshByExtraData::AssignedMesh& chunk : exploded.Output.AssignedMeshes)
        if (chosen.Output.KeptChunks.contains(std::uint32_t(chunk.Key))) kept.push_back(chunk.Mesh);
    if (Stitch(kept, context.Tolerance, result, "in merge mesh: ", mesh, stages.Next())) TidyUp(*mesh, progress);
}

void RunFillHoles(const StepContext&, StepResult& result, Mesh* mesh, Thermometer* progress) {
    constexpr double AnyLength = 0.0, Tension = 0.001;  // not 0: patches are refined, and curved
    const auto holes = Reconstruction::MeshHole_Helpers::ExtractAllHoles(*mesh, nullptr);
    if (holes.empty()) return Skip(result, "no holes");
    FillHoleVolumic::InOut inOut{*mesh};
    const auto [output, code] = FillHoleVolumic::Compute({holes, AnyLength, Tension, true, progress}, inOut);
    // Edges that stay open do not make the step fail: it is Ok with a message, set after Check has
    // cleared it.
    if (Check(result, code, FillNames) && output.OpenEdges > 0)
        result.Message = fmt::format("{} edges stay open", output.OpenEdges);
}

void RunRemesh(const StepContext& context, StepResult& result, Mesh* mesh, Thermometer* progress) {
    // The lengths follow the tolerance: 0.01 allows a deviation of 0.1 and a smallest triangle of
    // 0.5. INT32_MAX leaves the number of triangles practically unbounded.
    RemeshWithoutCloud::InOut inOut{*mesh};
    const auto code = RemeshWithoutCloud::Compute({.DeviationError = 10.0 * context.Tolerance,
                                                   .MinimalTriangleSize = 50.0 * context.Tolerance,
                                                   .MaximalNumberOfTriangle = INT32_MAX,
                                                   .AvoidLateSmoothing = true,
                                                   .ProgressBar = progress},
                                                  inOut);
    Check(result, code, RemeshNames);
}

void RunReorientNormals(const StepContext&, StepResult& result, Mesh* mesh, Thermometer* progress) {
    MeshAlignNormals::InOut inOut{mesh};
    Check(result, MeshAlignNormals::Compute({false, progress}, inOut), PlainNames);
}

StepRunner* FindRunner(HealingStep step) {
    // The order has to be that of the values of HealingStep: 0 runs RunMergeVerticesAndTriangle
    // and 9 runs RunReorientNormals. A step inserted into the enum needs its runner at the same
    // place, or the later steps run the wrong one.
    constexpr StepRunner* byValue[] = {
        RunMergeVerticesAndTriangle,
        RunMeshAnalysis,
        RunMergeSimilarChunks,
        RunMergeCommonBorders,
        RunSuppressDegeneratedTriangles,
        RunSplitTriangleByIntersections,
        RunSmartMergeChunks,
        RunFillHoles,
        RunRemesh,
        RunReorientNormals,
    };
    // Values from 10 on give null, and so do negative ones, which the cast makes huge.
    return std::size_t(step) < std::size(byValue) ? byValue[std::size_t(step)] : nullptr;
}

}  // namespace kyl::Algo::MeshHealing::Details
