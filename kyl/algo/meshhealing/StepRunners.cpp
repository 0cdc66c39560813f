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
#include "kyl/algo/meshhealing/FaceOutwards_internal.h"
#include "kyl/algo/meshhealing/Fins_internal.h"
#include "kyl/algo/meshhealing/Flaps_internal.h"
#include "kyl/algo/meshhealing/Healing_internal.h"
#include "kyl/algo/meshhealing/HealingLabels.h"
#include "kyl/algo/meshhealing/InnerWalls_internal.h"
#include "kyl/algo/meshhealing/MendFolds_internal.h"
#include "kyl/algo/meshhealing/MeshAlignNormals.h"
#include "kyl/algo/meshhealing/MeshTriangleAnalysis.h"
#include "kyl/algo/meshhealing/SmartMergeChunks.h"
#include "kyl/algo/meshhealing/StepRunners_internal.h"
#include "kyl/algo/meshhealing/SuppressDegeneratedTriangles.h"
#include "kyl/algo/meshhealing/SuppressDoubleChunk.h"
#include "kyl/algo/meshhealing/SuppressDoubleTriangles.h"
#include "kyl/algo/meshhealing/TrianglesSplit.h"
#include "kyl/algo/meshrepair/ComputeMeshDefects_internal.h"
#include "kyl/algo/meshrepair/MergeDoubleVertices.h"
#include "kyl/algo/polish/RemeshWithoutCloud.h"
#include "kyl/algo/reconstruction/hole/FillHoleVolumic.h"
#include "kyl/algo/reconstruction/hole/MeshHole_Helpers.h"
#include "kyl/algo/segmentation/mesh/ExplodeMeshByExtraData.h"
#include "kyl/data/surface/GPolyhedron.h"
#include "kyl/data/surface/repair/HarmJudge_internal.h"
#include "kyl/foundation/Algorithm.h"

namespace kyl::Algo::MeshHealing::Details {

using Fusion::MergeMeshes;
using MeshRepair::Details::MergeDoubleVertices;
using Polish::RemeshWithoutCloud;
using Reconstruction::FillHoleVolumic;
using Segmentation::ExplodeMeshByExtraData;
using Analysis = MeshTriangleAnalysis::Analysis;

namespace {

// ---- What the log calls the exit codes, by their values

using Names = std::array<std::string_view, 5>;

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
        result = {StepStatus::Ok, {}};
        return true;
    }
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

// Welding tears a mesh, or swallows it, where the edges are no longer than the distance. So a spoilt result is tried
// again with a tenth of the distance, and last with next to none.
std::array<double, 3> WeldDistances(double distance) {
    return {distance, 0.1 * distance, std::min(0.01 * distance, ContactTolerance)};
}

// Welds the vertices, and deletes flaps and the triangles that are then there twice.
bool Weld(Mesh& mesh, double distance, StepResult& result, Thermometer* progress) {
    const auto welded = MergeDoubleVertices::Compute({&mesh, distance * distance});
    if (!Check(result, welded.ExitCode, PlainNames, "in merge vertices: ")) return false;
    ThrowIfStopped(progress);
    mesh = welded.Output.Mesh;
    CutDoublesAlike(mesh);
    if (const std::vector<unsigned> flaps = FindFlaps(mesh); !flaps.empty()) {
        mesh = mesh.Clone();
        DeleteWithVertices(mesh, flaps);
    }

    if (!mesh.IsEmpty() && !HasDoubleTriangles(mesh)) return true;
    const auto single = SuppressDoubleTriangles::Compute({&mesh, false, false, progress});
    if (!Check(result, single.ExitCode, DoubleTrianglesNames, "in merge triangle: ")) return false;
    mesh = single.Output.Mesh;
    return true;
}

// Welding across a narrow place makes non-manifold edges, and across a thin wall it opens a solid. But such faults may
// also be the mesh's own: they are the weld's if a finer one has fewer, without leaving the mesh in pieces.
bool WeldWithoutHarm(Mesh& mesh, double tolerance, StepResult& result, Thermometer* progress) {
    const Mesh before = mesh;
    if (!Weld(mesh, tolerance, result, progress)) return false;
    if (mesh.GetVertexCount() == before.GetVertexCount()) return true;

    ThrowIfStopped(progress);
    const FaultyEdges ofInput(before);
    FaultyEdges faults(mesh);
    const std::size_t mostFree = 2 * faults.Free;  // a coarse weld also shortens the borders that are meant to be
    for (const double distance : WeldDistances(tolerance) | std::views::drop(1)) {
        const bool isOpened = faults.IsMoreOpenThan(ofInput);
        if (faults.NonManifold == 0 && !isOpened) break;
        ThrowIfStopped(progress);
        Mesh finer = before;
        if (StepResult ignored; !Weld(finer, distance, ignored, nullptr)) break;
        const FaultyEdges ofFiner(finer);
        if (ofFiner.Free > mostFree) break;
        if (ofFiner.NonManifold < faults.NonManifold || (isOpened && ofFiner.Count() < faults.Count())) {
            mesh = finer;
            faults = ofFiner;
        }
    }
    return true;
}

bool IsSpoilt(const Mesh& stitched, const Mesh& before) {
    constexpr double MostChange = 0.1;  // of the area; closing cracks changes far less
    const double area = before.ComputeSurface();
    return std::abs(stitched.ComputeSurface() - area) > MostChange * area ||
           FaultyEdges(stitched).Count() > FaultyEdges(before).Count();
}

// Replaces the mesh by its pieces, stitched.
bool Stitch(const std::vector<Mesh>& pieces, double distance, StepResult& result, std::string_view prefix, Mesh* mesh,
            Thermometer* progress) {
    const double least = WeldDistances(distance).back();
    for (const double weld : WeldDistances(distance)) {
        auto [merged, code] =
            MergeMeshes::Compute({pieces, MergeMeshes::Mode::StitchFreeBorders, weld, 10.0 * weld, progress});
        if (code == MergeMeshes::ExitCode::MeshBuildFailed && weld > least) continue;
        if (!Check(result, code, MergeMeshesNames, prefix)) return false;
        Mesh stitched;
        stitched.AddMesh(std::move(merged.Meshes), false, nullptr);
        if (weld > least && IsSpoilt(stitched, *mesh)) continue;
        *mesh = stitched;
        break;
    }
    return true;
}

// What cuts leave, far shorter than the lines along which they were made: faults, and cracks, which the next welding
// closes.
constexpr double MostSpecks = 0.01, MostCracks = 1e-4;

bool IsCut(Mesh& mesh, double cutLength, Thermometer* progress) {
    constexpr double CoincidenceTolerance = 1e-9;  // in the unit of the mesh: only true crossings count
    const auto defects = MeshRepair::Details::FindMeshDefects(mesh.Convert(), CoincidenceTolerance, progress);
    double length = 0.0;
    for (const MeshRepair::Intersections& crossing : defects.TriangleIntersections)
        for (const auto& [start, end] : crossing.Segments) length += (end - start).Length();
    return length <= MostSpecks * cutLength;
}

enum class Cuts { Made, Unknown };

// Makes one solid of those that share edges, and tells whether there were any. Where the cuts have been made, faces
// that lie on each other don't count as crossings, since the walls between solids are about to go.
bool UniteSolids(Mesh* mesh, Cuts cuts, Facing facing, Thermometer* progress) {
    ProgressStages stages(progress, {1, 1});
    const InnerWalls walls = FindInnerWalls(*mesh, facing, stages.Next());
    if (walls.Within.empty() && (facing == Facing::Unknown || walls.InsideOut.empty())) return false;
    const FaultyEdges before(*mesh);
    Thermometer* const checking = stages.Next();
    Mesh united = mesh->Clone();
    if (cuts == Cuts::Unknown && !IsCut(united, before.NonManifoldLength, checking)) return false;
    const auto unite = [&](bool areTurned) {
        constexpr short AllThatTurnsAlong = 0xFF;
        if (areTurned)
            for (const unsigned t : walls.InsideOut) united.Convert().Triangles[t]->Invert(AllThatTurnsAlong);
        DeleteWithVertices(united, walls.Within);
        TidyUp(united, progress);
        ThrowIfStopped(progress);
        return FaultyEdges(united);
    };
    FaultyEdges after = unite(facing == Facing::Outwards);
    // Some may have been inside out, as where a file has all triangles on both sides.
    if (after.TurnedLength > before.TurnedLength) {
        MeshAlignNormals::InOut inOut{&united};
        MeshAlignNormals::Compute({false, nullptr}, inOut);
        after = FaultyEdges(united);
    }
    if (facing == Facing::Unknown && after.TurnedLength > before.TurnedLength) {
        united = mesh->Clone();
        after = unite(true);
    }
    if (after.FreeLength > before.FreeLength + MostCracks * before.NonManifoldLength ||
        after.TurnedLength > before.TurnedLength + MostSpecks * before.NonManifoldLength ||
        (cuts == Cuts::Made && !IsCut(united, before.NonManifoldLength, checking)))
        return false;
    *mesh = united;
    return true;
}

// The larger sheets are chosen, also where others hide them. If what can be seen would go for that, the hidden ones are
// left out of the choice, unless the mesh would be more open then.
Result<SmartMergeChunks::Output, SmartMergeChunks::ExitCode> ChooseChunks(const StepContext& context, const Mesh& mesh,
                                                                          Thermometer* progress) {
    constexpr double LargestCrumb = 1e-3, Reach = 1e-4;  // of the area, and of the size
    const auto choose = [](const Mesh& from, Thermometer* gauge) {
        return SmartMergeChunks::Compute({&from, true, gauge, 1000, 10});
    };
    auto chosen = choose(mesh, progress);
    if (chosen.Output.Mesh.IsEmpty() || chosen.Output.Mesh.GetTriangleCount() == mesh.GetTriangleCount()) return chosen;
    const Data::Surface::Details::HarmJudge judge(mesh.Convert(), Reach * mesh.ComputeMaxDimension());
    Thermometer onlyForStop(0.0, progress);
    const double lost = judge.FindVisiblyLostArea(chosen.Output.Mesh.Convert(), &onlyForStop);
    if (lost <= LargestCrumb * mesh.ComputeSurface()) return chosen;
    const std::vector<unsigned> hidden = FindHiddenWalls(mesh);
    if (hidden.empty()) return chosen;
    Mesh outside = mesh.Clone();
    DeleteWithVertices(outside, hidden);
    TidyUp(outside, progress);
    if (StepResult ignored; !AnalyseAfterwards(context, ignored, &outside, &onlyForStop)) return chosen;
    auto other = choose(outside, &onlyForStop);
    const bool isBetter = !other.Output.Mesh.IsEmpty() &&
                          !FaultyEdges(other.Output.Mesh).IsMoreOpenThan(FaultyEdges(chosen.Output.Mesh)) &&
                          judge.FindVisiblyLostArea(other.Output.Mesh.Convert(), &onlyForStop) < 0.5 * lost;
    return isBetter ? std::move(other) : std::move(chosen);
}

std::uint32_t MergedChunkIdOfRecord(const Data::ExtraData::MeshExtraDataBase& datum) {
    return datum.GetPID() == GetHealingTypeId() ? static_cast<const MeshHealingInfoExtraData&>(datum).MergedChunkId : 0;
}

}  // namespace

void RunMergeVerticesAndTriangle(const StepContext& context, StepResult& result, Mesh* mesh, Thermometer* progress) {
    ProgressStages stages(progress, {0.9, 0.1});
    const std::uint32_t vertices = mesh->GetVertexCount(), triangles = mesh->GetTriangleCount();
    const bool wasLabelled = IsLabelled(*mesh);  // both algorithms make meshes without labels

    if (!WeldWithoutHarm(*mesh, context.Tolerance, result, stages.Next())) return;
    ThrowIfStopped(progress);
    if (const std::vector<unsigned> fins = FindFins(*mesh); !fins.empty()) {
        *mesh = mesh->Clone();
        DeleteWithVertices(*mesh, fins);
    }
    if (mesh->GetVertexCount() == vertices && mesh->GetTriangleCount() == triangles)
        return Skip(result, "no modifications");

    if (wasLabelled && !AnalyseAfterwards(context, result, mesh, stages.Next())) return;
    TidyUp(*mesh, progress);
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
    AnalyseAfterwards(context, result, mesh, stages.Next());
}

void RunMergeCommonBorders(const StepContext& context, StepResult& result, Mesh* mesh, Thermometer* progress) {
    ProgressStages stages(progress, {0.9, 0.1});
    if (Stitch({*mesh}, 10.0 * context.Tolerance, result, {}, mesh, stages.Next()))
        AnalyseAfterwards(context, result, mesh, stages.Next());
}

void RunSuppressDegeneratedTriangles(const StepContext& context, StepResult& result, Mesh* mesh,
                                     Thermometer* progress) {
    ProgressStages stages(progress, {0.9, 0.1});
    const auto [output, code] =
        SuppressDegeneratedTriangles::Compute({mesh, context.Tolerance, true, true, stages.Next()});
    const bool isClean = code == SuppressDegeneratedTriangles::ExitCode::NoDegeneratedTriangleWasFound;
    if (!isClean && !Check(result, code, DegeneratedNames)) return;
    if (!isClean) *mesh = output.Mesh;
    const bool isMended = MendFolds(*mesh, progress);
    if (isClean && !isMended) return Skip(result, "No degenerated triangle");
    if (AnalyseAfterwards(context, result, mesh, stages.Next()))
        result.Message = fmt::format("Bad triangles: {}", output.DegeneratedVertices.size() / 3);
}

void RunSplitTriangleByIntersections(const StepContext& context, StepResult& result, Mesh* mesh,
                                     Thermometer* progress) {
    ProgressStages stages(progress, {0.45, 0.25, 0.1, 0.1, 0.1});
    const auto found =
        ComputeSelfIntersections::Compute({mesh, ContactTolerance, ComputeIntersectionTriTriType::All, stages.Next()});
    if (found.ExitCode == ComputeSelfIntersections::ExitCode::NoIntersectionDetected)
        return Skip(result, "(no intersection)");
    if (!Check(result, found.ExitCode, IntersectionsNames, "in compute self intersection chunks : ")) return;

    // As exactly as they were found: cuts that snap to vertices farther away may part on the two sheets. Short edges
    // are the business of the next welding.
    const double tolerance = std::min(context.Tolerance, ContactTolerance);
    const auto split = TrianglesSplit::Compute({mesh, &found.Output.Intersections, tolerance, true, stages.Next()});
    if (!Check(result, split.ExitCode, SplitNames, "in triangle split : ")) return;
    const Facing facing = DoAllFaceOutwards(*mesh) ? Facing::Outwards : Facing::Unknown;
    *mesh = split.Output.Mesh;
    if (!UniteSolids(mesh, Cuts::Made, facing, stages.Next())) {
        const auto single = SuppressDoubleChunk::Compute({mesh, false, stages.Next()});
        if (single.ExitCode != SuppressDoubleChunk::ExitCode::Success) {
            Check(result, TrianglesSplit::ExitCode::ErrorRemovingOverlappingChunks, SplitNames, "in triangle split : ");
            return;
        }
        *mesh = single.Output.Mesh;
    }
    AnalyseAfterwards(context, result, mesh, stages.Next());
}

void RunSmartMergeChunks(const StepContext& context, StepResult& result, Mesh* mesh, Thermometer* progress) {
    if (!IsLabelled(*mesh)) {
        result = {StepStatus::Fail, "Extra data error."};
        return;
    }
    ProgressStages stages(progress, {0.2, 0.3, 0.2, 0.3});
    const bool isUnited = UniteSolids(mesh, Cuts::Unknown, Facing::Unknown, stages.Next());
    bool isSeparated = false;
    if (FaultyEdges(*mesh).NonManifold > 0) {  // else no solids touch. The callers may hold the mesh as it is
        Mesh separated = mesh->Clone();
        isSeparated = SeparateTouchingSolids(separated.Convert());
        if (isSeparated) *mesh = separated;
    }
    ThrowIfStopped(progress);
    if ((isUnited || isSeparated) &&
        (!AnalyseAfterwards(context, result, mesh, nullptr) || FaultyEdges(*mesh).NonManifold == 0))
        return;
    if (GetChunks(*mesh, false) != GetChunks(*mesh, true)) return Skip(result, "chunks are not consistent");

    const auto chosen = ChooseChunks(context, *mesh, stages.Next());
    if (!Check(result, chosen.ExitCode, PlainNames, "in smart merge chunks : ")) return;
    *mesh = chosen.Output.Mesh;
    if (chosen.Output.KeptChunks.size() < 2) return Skip(result, "only one chunk");

    const auto exploded =
        ExplodeMeshByExtraData::Compute({*mesh, GetHealingTypeId(), MergedChunkIdOfRecord, stages.Next()});
    if (!Check(result, exploded.ExitCode, ExplodeNames, "in explode mesh by ExtraData: ")) return;
    std::vector<Mesh> kept;
    for (const ExplodeMeshByExtraData::AssignedMesh& chunk : exploded.Output.AssignedMeshes)
        if (chosen.Output.KeptChunks.contains(std::uint32_t(chunk.Key))) kept.push_back(chunk.Mesh);
    if (Stitch(kept, context.Tolerance, result, "in merge mesh: ", mesh, stages.Next())) TidyUp(*mesh, progress);
}

// First with edges as short as the tolerance asks for, and then what that leaves with any.
void RunFillHoles(const StepContext& context, StepResult& result, Mesh* mesh, Thermometer* progress) {
    constexpr double AnyLength = 0.0, Tension = 0.001;  // not 0: patches are refined, and curved
    Skip(result, "no holes");
    ProgressStages stages(progress, {1, 1});
    for (const double edge : {2.0 * context.Tolerance, AnyLength}) {
        const auto holes = Reconstruction::MeshHole_Helpers::ExtractAllHoles(*mesh, nullptr);
        if (holes.empty()) return;
        FillHoleVolumic::InOut inOut{*mesh};
        const auto [output, code] = FillHoleVolumic::Compute({holes, edge * edge, Tension, true, stages.Next()}, inOut);
        if (!Check(result, code, FillNames)) return;
        if (output.OpenEdges > 0) result.Message = fmt::format("{} edges stay open", output.OpenEdges);
    }
}

void RunRemesh(const StepContext& context, StepResult& result, Mesh* mesh, Thermometer* progress) {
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
    return std::size_t(step) < std::size(byValue) ? byValue[std::size_t(step)] : nullptr;
}

}  // namespace kyl::Algo::MeshHealing::Details
