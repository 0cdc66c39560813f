// The engine only runs lists of steps, keeps the log and shares the progress: StepRunners.cpp does the healing. Pieces
// that cross are one part, so parts have nothing to do with each other and can be healed side by side.
#include "kyl/algo/meshhealing/HealMesh.h"

#include <algorithm>
#include <array>
#include <atomic>
#include <cassert>
#include <chrono>
#include <cmath>
#include <numeric>
#include <optional>

#include <fmt/format.h>

#include "kyl/algo/meshhealing/Caps_internal.h"
#include "kyl/algo/meshhealing/CrossingPairs_internal.h"
#include "kyl/algo/meshhealing/ExplodeMeshByParts.h"
#include "kyl/algo/meshhealing/FaceOutwards_internal.h"
#include "kyl/algo/meshhealing/Flaps_internal.h"
#include "kyl/algo/meshhealing/FoldedPairs_internal.h"
#include "kyl/algo/meshhealing/Healing_internal.h"
#include "kyl/algo/meshhealing/InnerWalls_internal.h"
#include "kyl/algo/meshhealing/MendFolds_internal.h"
#include "kyl/algo/meshhealing/RedoWithoutHarm_internal.h"
#include "kyl/algo/meshhealing/ShallowCrossings_internal.h"
#include "kyl/algo/meshhealing/StepRunners_internal.h"
#include "kyl/algo/meshhealing/SuppressDoubleTriangles.h"
#include "kyl/algo/meshrepair/MergeDoubleVertices.h"
#include "kyl/data/primitive/GBBox.h"
#include "kyl/data/surface/boolean/BoxTree_internal.h"
#include "kyl/data/surface/boolean/DeepCrossing_internal.h"
#include "kyl/data/surface/boolean/SolidUnion_internal.h"
#include "kyl/data/surface/FloodTriangles.h"
#include "kyl/data/surface/GPolyhedron.h"
#include "kyl/data/surface/GPolyhedron2.h"
#include "kyl/data/surface/MeshEdit.h"
#include "kyl/data/surface/MeshInvariants_internal.h"
#include "kyl/data/surface/repair/HarmJudge_internal.h"
#include "kyl/data/surface/repair/SeparateFans_internal.h"
#include "kyl/data/surface/SmallMesh_internal.h"
#include "kyl/data/surface/TriangleLinks_internal.h"
#include "kyl/foundation/Algorithm.h"
#include "kyl/foundation/TBBHelper.h"
#include "kyl/platform/Progress.h"

namespace kyl::Algo::MeshHealing {
namespace {

// Calls heal(input), with a small mesh enlarged: the steps find and cut crossings within an absolute distance. The
// result has the size that the mesh came with.
template <class Input, class Heal>
auto HealEnlarged(const Input& iParam, const Heal& heal) {
    const double enlargement = Data::Surface::Details::EnlargementOf(iParam.Mesh->Convert());
    if (enlargement == 1.0) return heal(iParam);
    Mesh mesh = iParam.Mesh->Clone();
    mesh.Transform(Math::Utility::EnlargedBy(enlargement));
    Input input = iParam;
    input.Mesh = &mesh;
    input.Tolerance *= enlargement;
    auto result = heal(input);
    if (!result.Output.Mesh.IsEmpty()) result.Output.Mesh.Transform(Math::Utility::EnlargedBy(1.0 / enlargement));
    return result;
}

}  // namespace

namespace Details {
namespace {

using Clock = std::chrono::steady_clock;
using Steps = std::vector<HealingStep>;

std::string TimeSince(Clock::time_point start) {
    return FormatDuration(std::chrono::nanoseconds(Clock::now() - start).count());
}

bool IsLength(double tolerance) { return std::isfinite(tolerance) && tolerance >= 0.0; }

const char* Plural(std::size_t count) { return count > 1 ? "s" : ""; }

bool RunStep(StepContext& context, HealingStep step, Mesh* mesh, Thermometer* progress) {
    ThrowIfStopped(progress);
    std::string label = GetStepLabel(step) + "...";
    label.resize(GetLabelWidth(), ' ');
    context.WriteIndented(label);

    const Clock::time_point start = Clock::now();
    StepResult result;
    if (StepRunner* const runner = FindRunner(step)) runner(context, result, mesh, progress);
    const std::string outcome = fmt::format(" [ {} ] - {}", GetStatusLabel(result.Status), TimeSince(start));
    context.WriteIndentedLine(result.Message.empty() ? outcome : fmt::format("{} ({})", outcome, result.Message));
    return result.Status != StepStatus::Fail;
}

// What a result may cost: next to nothing of what could be seen, no crossing that is new, and no more new folds than
// there were folds before.
class HarmLimit {
public:
    HarmLimit(const Mesh& first, double tolerance)
        : m_Judge(first.Convert(), ReachOf(first, tolerance)), m_FoldCount(FindFoldedPairs(first.Convert()).size()) {}

    bool IsExceeded(const Mesh& mesh) const {
        constexpr double MostLost = 5e-3;  // of the area: crumbs go with the cuts that they come from
        const Data::Surface::Details::Harm harm = m_Judge.FindHarm(mesh.Convert());
        return harm.Crossings > 0 || harm.Folds > m_FoldCount ||
               harm.LostArea - harm.BuriedArea > MostLost * mesh.ComputeSurface();
    }

private:
    // Borders that are welded may move by 10 tolerances.
    static double ReachOf(const Mesh& mesh, double tolerance) {
        return std::max(1e-4 * mesh.ComputeMaxDimension(), 10.0 * tolerance);
    }

    Data::Surface::Details::HarmJudge m_Judge;
    std::size_t m_FoldCount;
};

// Remembers the states of a part that were no more open, and no less manifold, than the first. Steps in between may be
// worse: cutting along a crossing is how it gets resolved. In the end the last of these states counts that has also
// done no harm.
class Fallback {
public:
    Fallback(const Mesh& part, double tolerance) : m_First(part), m_Limit(part, tolerance), m_Good{part} {}

    void Note(const Mesh& part) {
        const FaultyEdges now(part);
        m_IsWorse = now.IsMoreOpenThan(m_First) || now.IsLessManifoldThan(m_First);
        if (!m_IsWorse && !part.IsShallowCopy(m_Good.back())) m_Good.push_back(part);
    }
    // Whether it had to.
    bool Restore(Mesh& part) {
        bool isUndone = m_IsWorse;
        while (m_Good.size() > 1 && m_Limit.IsExceeded(m_Good.back())) {
            m_Good.pop_back();
            isUndone = true;
        }
        if (isUndone) part = m_Good.back();
        return isUndone;
    }

private:
    FaultyEdges m_First;
    HarmLimit m_Limit;
    std::vector<Mesh> m_Good;  // handles will do: the steps that cut, weld or delete make new meshes
    bool m_IsWorse = false;
};

// One block of the log. Each step has the given share of the gauge. False as soon as one fails.
bool RunSteps(StepContext& context, std::string_view title, const Steps& steps, Mesh& mesh, double share,
              Thermometer* gauge, Fallback* fallback = nullptr) {
    context.WriteIndentedLine(title);
    context.IncreaseIndent();
    const bool succeeded = std::ranges::all_of(steps, [&](HealingStep step) {
        Thermometer progress(share, gauge);
        const bool isDone = RunStep(context, step, &mesh, &progress);
        if (fallback) fallback->Note(mesh);
        return isDone;
    });
    context.DecreaseIndent();
    return succeeded;
}

// Returns the number of parts on which a step failed, or was undone.
std::uint32_t ProcessPartSteps(StepContext& context, const HealMesh::Input& iParam, std::vector<Mesh>& parts,
                               double share) {
    const Steps& steps = iParam.ParallelSteps;
    Thermometer allParts(share * double(steps.size()), iParam.ProgressBar);
    std::atomic<std::uint32_t> failed = 0;
    const auto process = [&](std::size_t i) {
        Thermometer progress(1.0 / double(parts.size()), &allParts);
        const std::string title = fmt::format("=== Process Steps on Mesh_{} ===", i);
        std::optional<Fallback> fallback;
        if (iParam.UndoHarm) fallback.emplace(parts[i], iParam.Tolerance);
        const bool succeeded = RunSteps(context, title, steps, parts[i], 1.0 / double(steps.size()), &progress,
                                        fallback ? &*fallback : nullptr);
        const bool isUndone = fallback && fallback->Restore(parts[i]);
        if (!succeeded || isUndone) ++failed;
    };

    context.WriteIndentedLine(fmt::format("--- Parallel Steps on {} part{} ---", parts.size(), Plural(parts.size())));
    context.IncreaseIndent();
    context.WriteIndentedLine(iParam.Parallel ? "=== Parallel Treatment ===" : "=== Sequential Treatment ===");
    if (iParam.Parallel) {
        // Isolated, since a thread that waits within one part must not begin another: it may be building an octree.
        context.Silent = true;
        Multithread::TBBHelper::ParallelForEach(
            Multithread::Indices<std::size_t>(0, parts.size(), 1),
            [&](std::size_t i) { Multithread::TBBHelper::InvokeInIsolatedTBBContext([&] { process(i); }); });
        context.Silent = false;
    } else {
        for (std::size_t i = 0; i < parts.size(); ++i) process(i);
    }
    context.DecreaseIndent();
    ThrowIfStopped(iParam.ProgressBar);  // a stopped step has only failed its part
    return failed;
}

// False when the mesh can't be taken apart.
bool HealParts(StepContext& context, const HealMesh::Input& iParam, double share, HealMesh::Output& output) {
    Thermometer progress(share, iParam.ProgressBar);
    auto [parts, code] = ExplodeMeshByParts::Compute({&output.Mesh, iParam.Tolerance, &progress});
    if (code != ExplodeMeshByParts::ExitCode::Success) return false;
    assert(output.Mesh.GetTriangleCount() ==
           std::accumulate(parts.Meshes.begin(), parts.Meshes.end(), std::size_t{0},
                           [](std::size_t sum, const Mesh& part) { return sum + part.GetTriangleCount(); }));
    output.Mesh = Mesh();
    progress.ProgressUntilMaxi();
    output.FailedPartCount = ProcessPartSteps(context, iParam, parts.Meshes, share);

    progress.ReInitChild(share, ThermoShare::OfWhole);
    output.Mesh.AddMesh(std::move(parts.Meshes), false, &progress);
    // That has welded all that touches.
    SeparateTouchingSolids(output.Mesh.Convert());
    Data::Surface::Details::SeparateFans(output.Mesh.Convert(), Data::Surface::Details::FanOf::CommonEdges);
    assert(Data::Surface::IsSoundOrTellsWhy(output.Mesh.Convert()));
    return true;
}

bool RunWorkflow(StepContext& context, const HealMesh::Input& iParam, HealMesh::Output& output) {
    const std::size_t initial = iParam.InitialSteps.size(), parallel = iParam.ParallelSteps.size();
    const std::size_t last = iParam.FinalSteps.size();
    output.Mesh = iParam.Mesh->Clone();
    context.WriteIndented(fmt::format("Starting Workflow with {} initial step{}", initial, Plural(initial)));
    context.WriteIndented(fmt::format(", {} parallel step{}", parallel, Plural(parallel)));
    context.WriteIndentedLine(fmt::format(" and {} final step{}.", last, Plural(last)));

    // Taking the mesh apart and joining it count as a step each.
    const double share = 1.0 / double(initial + parallel + last + (parallel > 0 ? 2 : 0));
    return RunSteps(context, "--- Initial Steps ---", iParam.InitialSteps, output.Mesh, share, iParam.ProgressBar) &&
           (parallel == 0 || HealParts(context, iParam, share, output)) &&
           RunSteps(context, "--- Final Steps ---", iParam.FinalSteps, output.Mesh, share, iParam.ProgressBar);
}

Result<HealMesh::Output, HealMesh::ExitCode> RunWithLog(const HealMesh::Input& iParam) {
    StepContext context{iParam.LogStream, iParam.Tolerance};
    const Clock::time_point start = Clock::now();
    const auto logEnd = [&] { context.WriteIndentedLine(fmt::format("Workflow finished in {}.", TimeSince(start))); };
    HealMesh::Output output;
    try {
        if (!RunWorkflow(context, iParam, output)) return {{}, HealMesh::ExitCode::Error};
    } catch (...) {
        context.WriteIndentedLine(" [CRASH ] !!!");
        logEnd();
        throw;
    }
    logEnd();
    return {std::move(output), HealMesh::ExitCode::Success};
}

}  // namespace

Result<HealMesh::Output, HealMesh::ExitCode> HealMesh::Compute(const Input& iParam) {
    if (iParam.Mesh->IsEmpty()) return {{}, ExitCode::EmptyMesh};
    if (iParam.InitialSteps.empty() && iParam.ParallelSteps.empty() && iParam.FinalSteps.empty())
        return {{}, ExitCode::NoStep};
    if (!IsLength(iParam.Tolerance)) return {{}, ExitCode::Error};

    return RunAlgorithm(ExitCode::Error, [&] { return HealEnlarged(iParam, RunWithLog); });
}

}  // namespace Details

namespace Experimental {
namespace {

constexpr double MostMoved = 10.0;  // the surface may move by so many tolerances

Mesh Welded(const Mesh& mesh, double tolerance) {
    return MeshRepair::Details::MergeDoubleVertices::Compute({&mesh, tolerance * tolerance}).Output.Mesh;
}

// Where the input contradicts itself, the side that a piece got is that of its first triangle, and so means nothing.
bool FacesBothWays(const Mesh& mesh, double tolerance) {
    const Mesh welded = Welded(mesh, tolerance);
    return Details::FaultyEdges(welded).TurnedLength > 0.0 || Details::IsTwoSided(welded);
}

// Two copies of a sheet have no border that would show, unless one of them goes.
bool IsMoreOpen(const Mesh& healed, const Mesh& source, double tolerance) {
    const Details::FaultyEdges faults(healed);
    if (!faults.IsMoreOpenThan(Details::FaultyEdges(source))) return false;
    const Mesh welded = Welded(source, tolerance);
    const auto single = Details::SuppressDoubleTriangles::Compute({&welded, /*ConsiderOrientation=*/true});
    return faults.IsMoreOpenThan(Details::FaultyEdges(single.Output.Mesh.IsEmpty() ? source : single.Output.Mesh));
}

// A mesh with a smaller surface has been welded across gaps.
bool IsUnion(const Mesh& mesh, const GPolyhedron& united, double tolerance) {
    constexpr double MostCreases = 10.0;  // by their length, to the root of the area
    const double area = united.GetSurface(), excess = mesh.ComputeSurface() - area;
    const double slack = MostMoved * tolerance * MostCreases * std::sqrt(area);
    return std::abs(mesh.ComputeVolume() - united.GetVolume()) <= MostMoved * tolerance * area &&
           (excess < -slack || (excess <= slack && mesh.IsManifold() == Mesh::ExitCodeManifold::Manifold));
}

// Whether the boxes of any two pieces come as near as that.
bool DoPiecesMeet(const Mesh& mesh, double distance) {
    std::vector<GBBox> boxes;
    std::vector<bool> isReached(mesh.GetTriangleCount());
    for (Triangle* const first : mesh.Convert().Triangles) {
        if (isReached[first->TableIndex]) continue;
        GBBox box;
        Data::Surface::VisitFlooded(*first, Data::Surface::AcrossAnyEdge, isReached, [&](const Triangle& t) {
            for (const int k : {0, 1, 2}) box.Update(t.Corner(k));
        });
        boxes.push_back(Data::Surface::Details::Widened(box, distance));
    }
    std::vector<std::uint32_t> pieces(boxes.size());
    std::iota(pieces.begin(), pieces.end(), 0u);
    const Data::Surface::Details::BoxTree tree(pieces, [&](std::uint32_t piece) { return boxes[piece]; });
    return std::ranges::any_of(boxes, [&](const GBBox& box) {
        int count = 0;  // it meets itself, too
        tree.ForEachMeeting(box, [&](std::uint32_t) { ++count; });
        return count > 1;
    });
}

// Solids are known by their links, which files may lack between faces that share vertices.
Mesh WithAllLinks(const Mesh& mesh) {
    if (mesh.IsClosed() || Details::FaultyEdges(mesh).Free > 0) return mesh;
    Mesh linked = mesh.Clone();
    linked.Convert().BadLinkRepair(true);
    Data::Surface::RelinkCrowdedEdges(linked.Convert(), true);
    return linked;
}

// By more than rounding explains.
bool DoesCrossItself(GPolyhedron& mesh, double tolerance) {
    const auto cornersOf = [&mesh](std::uint32_t i) {
        const Triangle& t = *mesh.Triangles[i];
        return std::array{t.Corner(0), t.Corner(1), t.Corner(2)};
    };
    return std::ranges::any_of(Details::FindCrossingPairs(mesh, nullptr), [&](const auto& pair) {
        return Data::Surface::Details::DoCrossDeeply(cornersOf(pair.first), cornersOf(pair.second), tolerance);
    });
}

// The triangles of all pieces that are closed, and of those that aren't.
std::pair<std::vector<unsigned>, std::vector<unsigned>> FindSolidsAndSheets(const Mesh& mesh) {
    std::vector<unsigned> solids, sheets, piece;
    std::vector<bool> isReached(mesh.GetTriangleCount());
    for (Triangle* const first : mesh.Convert().Triangles) {
        if (isReached[first->TableIndex]) continue;
        piece.clear();
        bool isClosed = true;
        Data::Surface::VisitFlooded(*first, Data::Surface::AcrossAnyEdge, isReached, [&](const Triangle& t) {
            piece.push_back(t.TableIndex);
            isClosed &= std::ranges::find(t.Neighbor, nullptr) == std::end(t.Neighbor);
        });
        std::vector<unsigned>& kind = isClosed ? solids : sheets;
        kind.insert(kind.end(), piece.begin(), piece.end());
    }
    assert(solids.size() + sheets.size() == mesh.GetTriangleCount());
    return {std::move(solids), std::move(sheets)};
}

Mesh Without(const Mesh& mesh, const std::vector<unsigned>& triangles) {
    if (triangles.empty()) return mesh;
    Mesh rest = mesh.Clone();
    rest.DeleteTriangles(triangles);
    return rest;
}

// The steps take long where thousands of solids overlap. A Boolean doesn't. Open sheets stay as they are, beside the
// union. Null where it can't, or finds nothing to unite.
std::optional<Mesh> UniteFirst(const Mesh& mesh, double tolerance, Thermometer* progress) {
    const auto [solidTriangles, sheetTriangles] = FindSolidsAndSheets(mesh);
    if (solidTriangles.empty()) return {};
    const Mesh solids = Without(mesh, sheetTriangles);
    const double reach = Details::RaiseToRounding(tolerance, mesh);
    if (!DoPiecesMeet(solids, reach)) return {};
    Thermometer onlyForStop(0.0, progress);
    auto united = Data::Surface::Details::UniteTouchingParts(solids.Convert(), &onlyForStop);
    if (!united || united->Triangles.size() == solids.GetTriangleCount() || DoesCrossItself(*united, reach)) return {};
    assert(united->IsClosed());
    Mesh result(std::move(united));
    if (!sheetTriangles.empty()) result.AddMesh(Without(mesh, solidTriangles), false, nullptr);
    return result;
}

// Of solids there is one right union. Where the steps have missed it, or damaged one that was known before, it takes
// the place of what they made.
void CorrectUnion(const Mesh& mesh, bool isUnited, double tolerance, HealMesh::Output& output, Thermometer* progress) {
    const bool isChanged = output.FailedPartCount > 0 || output.Mesh.GetTriangleCount() != mesh.GetTriangleCount() ||
                           output.Mesh.GetVertexCount() != mesh.GetVertexCount();
    if (!isChanged || (!isUnited && (!mesh.IsClosed() || mesh.CountPieces(false) < 2))) return;
    auto united = isUnited ? std::make_unique<GPolyhedron>(mesh.Convert())
                           : Data::Surface::Details::UniteTouchingParts(mesh.Convert(), progress);
    const double reach = Details::RaiseToRounding(tolerance, mesh);
    if (!united || (output.FailedPartCount == 0 && IsUnion(output.Mesh, *united, reach)) ||
        (!isUnited && DoesCrossItself(*united, reach)))
        return;
    output = {Mesh(std::move(united)), 0};
    output.Mesh.UpdateNormals();
}

// When it is decided which chunks stay at an edge with more than two triangles: what crosses others may have to be cut
// for that.
enum class Choice { BeforeCuts, AfterCuts };

// Nothing after an error.
std::optional<HealMesh::Output> Heal(const Mesh& source, double tolerance, Thermometer* progress,
                                     Choice choice = Choice::BeforeCuts) {
    const Mesh given = WithAllLinks(source);
    const std::optional<Mesh> united = UniteFirst(given, tolerance, progress);
    const Mesh& mesh = united ? *united : given;
    using enum Details::HealingStep;
    std::vector steps{MergeSimilarChunks,           MergeCommonBorders,       SmartMergeChunks,
                      SplitTriangleByIntersections, MergeVerticesAndTriangle, SmartMergeChunks};
    if (choice == Choice::AfterCuts) steps.erase(std::ranges::find(steps, SmartMergeChunks));
    auto [output, code] = Details::HealMesh::Compute({
        .Mesh = &mesh,
        .Tolerance = tolerance,
        .InitialSteps = {MergeVerticesAndTriangle, MeshAnalysis},
        .ParallelSteps = steps,
        .FinalSteps = {ReorientNormals},
        .ProgressBar = progress,
        .UndoHarm = true,
    });
    if (code != Details::HealMesh::ExitCode::Success) return {};
    CorrectUnion(mesh, united && united->IsClosed(), tolerance, output, progress);
    // Deleting doubled triangles may open a mesh, and only the steps that failed would have closed it again.
    if (output.FailedPartCount > 0 && IsMoreOpen(output.Mesh, mesh, tolerance)) return {};
    if (FacesBothWays(given, tolerance)) Details::FaceOutwards(output.Mesh, progress);
    Details::SeparateTouchingSolids(output.Mesh.Convert());  // some can be told apart only now that all face outwards
    return std::move(output);
}

// Caps may stay around what runs through them. But sheets among the solids can come out in shreds, or with a bottom.
bool HasTornSheets(const Mesh& healed, const Mesh& former) {
    constexpr double MostOpened = 1.25, MostAdded = 1.2;
    return Details::FaultyEdges(healed).FreeLength > MostOpened * Details::FaultyEdges(former).FreeLength ||
           healed.ComputeSurface() > MostAdded * former.ComputeSurface();
}

// Only closed pieces tell what lies within them. So the holes get caps for the time of the work. Nothing where there
// are none, and where something could be seen through a hole that is gone now.
std::optional<HealMesh::Output> HealWithCaps(const Mesh& mesh, double tolerance, Thermometer* progress) {
    Mesh capped = mesh.Clone();
    Data::Surface::GPolyhedron2::CheckInvertPolyTri(capped.Convert());
    if (!Details::AddCaps(capped, progress)) return {};
    Details::FaceOutwards(capped, progress);
    std::optional<HealMesh::Output> healed = Heal(capped, tolerance, progress);
    if (!healed) return {};
    Details::RemoveCaps(healed->Mesh, mesh.Convert(), MostMoved * tolerance);
    if (HasTornSheets(healed->Mesh, mesh) || Details::HarmLimit(mesh, tolerance).IsExceeded(healed->Mesh)) return {};
    return healed;
}

// Of sheets with borders, cuts alone would leave pieces.
bool HasOnlyInnerFaults(const Mesh& mesh) {
    const Details::FaultyEdges faults(mesh);
    return faults.Free == 0 && faults.NonManifold > 0;
}

// Where a part has failed, again with vertices moved out of crossings, then with caps, and last with cuts before all
// choices.
Result<HealMesh::Output, HealMesh::ExitCode> HealInAttempts(const HealMesh::Input& iParam) {
    // Where neighbours lie on each other, parts often fail.
    const double furtherWork = iParam.ProgressBar && Details::MayHaveFolds(iParam.Mesh->Convert()) ? 0.4 : 0.1;
    Thermometer whole(1.0, ThermoShare::OfRest, iParam.ProgressBar);
    ProgressStages progress(&whole, {1.0, 0.3 * furtherWork, furtherWork, furtherWork, furtherWork});
    std::optional<HealMesh::Output> healed = Heal(*iParam.Mesh, iParam.Tolerance, progress.Next());
    const auto hasFailed = [&] { return !healed || healed->FailedPartCount > 0; };
    const auto keepBetter = [&](std::optional<HealMesh::Output> again) {
        if (again && (!healed || again->FailedPartCount < healed->FailedPartCount)) healed = std::move(again);
    };
    if (hasFailed()) {
        Mesh moved = iParam.Mesh->Clone();
        if (Details::MoveOutOfShallowCrossings(moved, MostMoved * iParam.Tolerance, progress.Next()))
            keepBetter(Heal(moved, iParam.Tolerance, progress.Next()));
    }
    if (hasFailed()) keepBetter(HealWithCaps(*iParam.Mesh, iParam.Tolerance, progress.Next()));
    if (hasFailed() && HasOnlyInnerFaults(Welded(*iParam.Mesh, iParam.Tolerance)))
        keepBetter(Heal(*iParam.Mesh, iParam.Tolerance, progress.Next(), Choice::AfterCuts));
    whole.ProgressUntilMaxi();  // also without further attempts
    ThrowIfStopped(iParam.ProgressBar);
    if (!healed) return {{}, HealMesh::ExitCode::Error};
    Thermometer onlyForStop(0.0, iParam.ProgressBar);
    Details::MendFolds(healed->Mesh, &onlyForStop);
    return {std::move(*healed), HealMesh::ExitCode::Success};
}

}  // namespace

Result<HealMesh::Output, HealMesh::ExitCode> HealMesh::Compute(const Input& iParam) {
    return RunAlgorithm(ExitCode::Error, [&]() -> Result<Output, ExitCode> {
        if (iParam.Mesh->IsEmpty()) return {{}, ExitCode::EmptyMesh};
        if (!Details::IsLength(iParam.Tolerance)) return {{}, ExitCode::Error};
        return HealEnlarged(iParam, HealInAttempts);
    });
}

}  // namespace Experimental
}  // namespace kyl::Algo::MeshHealing
