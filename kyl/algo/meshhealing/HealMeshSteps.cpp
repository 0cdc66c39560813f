// Runs lists of steps, keeps the log and shares the progress; StepRunners.cpp does the work. Pieces that cross are one
// part, so parts have nothing to do with each other and can be worked on side by side.
#include "kyl/algo/meshhealing/HealMesh.h"

#include <algorithm>
#include <atomic>
#include <cassert>
#include <chrono>
#include <numeric>
#include <optional>
#include <string>
#include <utility>

#include <fmt/format.h>

#include "kyl/algo/meshhealing/ExplodeMeshByParts.h"
#include "kyl/algo/meshhealing/Healing_internal.h"
#include "kyl/algo/meshhealing/StepRunners_internal.h"
#include "kyl/algo/meshhealing/TouchingSolids_internal.h"
#include "kyl/data/surface/GPolyhedron.h"
#include "kyl/data/surface/MeshInvariants_internal.h"
#include "kyl/data/surface/repair/SeparateFans_internal.h"
#include "kyl/data/surface/SmallMesh_internal.h"
#include "kyl/foundation/Algorithm.h"
#include "kyl/foundation/TBBHelper.h"
#include "kyl/platform/Progress.h"

namespace kyl::Algo::MeshHealing::Details {
namespace {

using Clock = std::chrono::steady_clock;
using Steps = std::vector<HealingStep>;

std::string TimeSince(Clock::time_point start) {
    return FormatDuration(std::chrono::nanoseconds(Clock::now() - start).count());
}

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

// One block of the log. Each step has the given share of the gauge. False as soon as one fails.
bool RunSteps(StepContext& context, std::string_view title, const Steps& steps, Mesh& mesh, double share,
              Thermometer* gauge) {
    context.WriteIndentedLine(title);
    context.IncreaseIndent();
    const bool succeeded = std::ranges::all_of(steps, [&](HealingStep step) {
        Thermometer progress(share, gauge);
        return RunStep(context, step, &mesh, &progress);
    });
    context.DecreaseIndent();
    return succeeded;
}

// Whether a closed part has shrunk to a line or a point. The steps would fail on it, since nothing would be left.
bool HasNoArea(const Mesh& part, double tolerance) {
    if (!part.IsClosed()) return false;
    const auto& vertices = part.GetVertices();
    const auto findFarthest = [&](const GPointDouble& from) {
        const auto distance = [&](const MeshVertex* v) { return (v->Position - from).SquareLength(); };
        return (*std::ranges::max_element(vertices, {}, distance))->Position;
    };
    const GPointDouble start = findFarthest(vertices[0]->Position);
    const GVector3 along = findFarthest(start) - start;
    return std::ranges::all_of(vertices, [&](const MeshVertex* v) {
        return Cross(v->Position - start, along).Length() <= tolerance * along.Length();
    });
}

// Returns the number of parts on which a step failed.
std::uint32_t ProcessPartSteps(StepContext& context, const HealMesh::Input& iParam, std::vector<Mesh>& parts,
                               double share) {
    const Steps& steps = iParam.ParallelSteps;
    Thermometer allParts(share * double(steps.size()), iParam.ProgressBar);
    std::atomic<std::uint32_t> failed = 0;
    const bool removesFlatOnes =
        parts.size() > 1 && std::ranges::count(steps, HealingStep::SuppressDegeneratedTriangles) > 0;
    const auto process = [&](std::size_t i) {
        Thermometer progress(1.0 / double(parts.size()), &allParts);
        if (removesFlatOnes && HasNoArea(parts[i], iParam.Tolerance)) {
            parts[i] = Mesh();
            return;
        }
        const std::string title = fmt::format("=== Process Steps on Mesh_{} ===", i);
        if (!RunSteps(context, title, steps, parts[i], 1.0 / double(steps.size()), &progress)) ++failed;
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

// Nothing after an error. An analysis as the last step has found the parts already, which takes a search for crossings.
std::optional<std::vector<Mesh>> FindParts(const HealMesh::Input& iParam, const Mesh& mesh, Thermometer* progress) {
    if (!iParam.InitialSteps.empty() && iParam.InitialSteps.back() == HealingStep::MeshAnalysis)
        return ExplodeByPartIds(mesh, progress);
    auto [parts, code] = ExplodeMeshByParts::Compute({&mesh, iParam.Tolerance, progress});
    if (code != ExplodeMeshByParts::ExitCode::Success) return {};
    return std::move(parts.Meshes);
}

// False when the mesh can't be taken apart.
bool HealParts(StepContext& context, const HealMesh::Input& iParam, double share, HealMesh::Output& output) {
    Thermometer progress(share, iParam.ProgressBar);
    std::optional<std::vector<Mesh>> parts = FindParts(iParam, output.Mesh, &progress);
    if (!parts) return false;
    assert(output.Mesh.GetTriangleCount() ==
           std::accumulate(parts->begin(), parts->end(), std::size_t{0},
                           [](std::size_t sum, const Mesh& part) { return sum + part.GetTriangleCount(); }));
    output.Mesh = Mesh();
    progress.ProgressUntilMaxi();
    output.FailedPartCount = ProcessPartSteps(context, iParam, *parts, share);

    progress.ReInitChild(share, ThermoShare::OfWhole);
    output.Mesh.AddMesh(std::move(*parts), false, &progress);
    if (output.Mesh.IsEmpty()) return false;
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

// A small mesh is enlarged meanwhile: the steps find and cut crossings within an absolute distance.
Result<HealMesh::Output, HealMesh::ExitCode> HealEnlarged(const HealMesh::Input& iParam) {
    const double enlargement = Data::Surface::Details::EnlargementOf(iParam.Mesh->Convert());
    if (enlargement == 1.0) return RunWithLog(iParam);
    Mesh mesh = iParam.Mesh->Clone();
    mesh.Transform(Math::Utility::EnlargedBy(enlargement));
    HealMesh::Input input = iParam;
    input.Mesh = &mesh;
    input.Tolerance *= enlargement;
    auto result = RunWithLog(input);
    if (!result.Output.Mesh.IsEmpty()) result.Output.Mesh.Transform(Math::Utility::EnlargedBy(1.0 / enlargement));
    return result;
}

}  // namespace

Result<HealMesh::Output, HealMesh::ExitCode> HealMesh::Compute(const Input& iParam) {
    if (iParam.Mesh->IsEmpty()) return {{}, ExitCode::EmptyMesh};
    if (iParam.InitialSteps.empty() && iParam.ParallelSteps.empty() && iParam.FinalSteps.empty())
        return {{}, ExitCode::NoStep};
    if (!IsLength(iParam.Tolerance)) return {{}, ExitCode::Error};

    return RunAlgorithm(ExitCode::Error, [&] { return HealEnlarged(iParam); });
}

}  // namespace kyl::Algo::MeshHealing::Details
