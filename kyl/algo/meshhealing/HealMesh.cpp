// The engine only runs lists of steps, keeps the log and shares the progress: StepRunners.cpp does the healing. Pieces
// that cross are one part, so parts have nothing to do with each other and can be healed side by side.
#include "kyl/algo/meshhealing/HealMesh.h"

#include <algorithm>
#include <atomic>
#include <cassert>
#include <chrono>
#include <cmath>
#include <functional>
#include <mutex>
#include <numeric>
#include <optional>
#include <ranges>
#include <unordered_set>
#include <utility>

#include <fmt/format.h>

#include "kyl/algo/meshhealing/AlignFaces_internal.h"
#include "kyl/algo/meshhealing/Caps_internal.h"
#include "kyl/algo/meshhealing/CrossingPairs_internal.h"
#include "kyl/algo/meshhealing/ExplodeMeshByParts.h"
#include "kyl/algo/meshhealing/FaceOutwards_internal.h"
#include "kyl/algo/meshhealing/FittedSolids_internal.h"
#include "kyl/algo/meshhealing/Flaps_internal.h"
#include "kyl/algo/meshhealing/FoldedPairs_internal.h"
#include "kyl/algo/meshhealing/Healing_internal.h"
#include "kyl/algo/meshhealing/InnerWalls_internal.h"
#include "kyl/algo/meshhealing/MendFolds_internal.h"
#include "kyl/algo/meshhealing/Pieces_internal.h"
#include "kyl/algo/meshhealing/RedoWithoutHarm_internal.h"
#include "kyl/algo/meshhealing/ShallowCrossings_internal.h"
#include "kyl/algo/meshhealing/StepRunners_internal.h"
#include "kyl/algo/meshhealing/SuppressDoubleTriangles.h"
#include "kyl/algo/meshhealing/TakeBackHarm_internal.h"
#include "kyl/algo/meshhealing/UnfoldFaces_internal.h"
#include "kyl/algo/meshrepair/MergeDoubleVertices.h"
#include "kyl/data/primitive/GBBox.h"
#include "kyl/data/surface/boolean/BoxTree_internal.h"
#include "kyl/data/surface/boolean/SolidUnion_internal.h"
#include "kyl/data/surface/FloodTriangles.h"
#include "kyl/data/surface/GPolyhedron.h"
#include "kyl/data/surface/GPolyhedron2.h"
#include "kyl/data/surface/MeshEdit.h"
#include "kyl/data/surface/MeshInvariants_internal.h"
#include "kyl/data/surface/repair/ClearSurface_internal.h"
#include "kyl/data/surface/repair/HarmJudge_internal.h"
#include "kyl/data/surface/repair/SeparateFans_internal.h"
#include "kyl/data/surface/SmallMesh_internal.h"
#include "kyl/data/surface/TriangleLinks_internal.h"
#include "kyl/foundation/Algorithm.h"
#include "kyl/foundation/TBBHelper.h"
#include "kyl/math/PlaceHash_internal.h"
#include "kyl/platform/Progress.h"
#include "kyl/platform/ScatterBits_internal.h"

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

// Gets a part on which the steps have failed, with what they have done without harm, and as it was before. Whether it
// is healed now.
using Rescue = std::function<bool(Mesh& part, const Mesh& former, Thermometer* progress)>;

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

// What a result may cost: next to nothing of what could be seen, and no crossing or fold that is new.
class HarmLimit {
public:
    HarmLimit(const Mesh& first, double tolerance)
        : m_Reach(ReachOf(first, tolerance)), m_Judge(first.Convert(), m_Reach) {}

    bool IsExceeded(const Mesh& mesh, Thermometer* progress) const {
        const Data::Surface::Details::Harm harm = m_Judge.FindHarm(mesh.Convert(), progress);
        return harm.Crossings + harm.Folds > 0 || harm.LostArea - harm.BuriedArea > MostLost * mesh.ComputeSurface();
    }
    // Only whether too much is lost.
    bool IsAnyMissed(const Mesh& mesh, Thermometer* progress) const {
        return m_Judge.FindVisiblyLostArea(mesh.Convert(), progress) > MostLost * mesh.ComputeSurface();
    }
    // Takes harm back from a mesh that was made from a former one, which may have cost something already. Whether
    // anything of the work is left. Since not all is healed then, it may cost less.
    bool TakeBack(Mesh& mesh, const Mesh& former, Thermometer* progress) const {
        constexpr double MostLostInPlaces = 2e-3;
        const double mayLose =
            MostLostInPlaces * mesh.ComputeSurface() - m_Judge.FindVisiblyLostArea(former.Convert(), progress);
        return TakeBackHarm(mesh, former, m_Reach, mayLose, progress);
    }

private:
    // Borders that are welded may move by 10 tolerances, and edges by 100 where they are split at a T-junction.
    static double ReachOf(const Mesh& mesh, double tolerance) {
        const double size = mesh.ComputeMaxDimension();
        return std::max({1e-4 * size, 10.0 * tolerance, std::min(1e-3 * size, 100.0 * tolerance)});
    }

    double m_Reach;
    Data::Surface::Details::HarmJudge m_Judge;
};

// The same for meshes with the same triangles, in whatever order, by the exact places of their corners.
std::uint64_t HashSurface(const GPolyhedron& mesh) {
    using Math::Algebra::PlaceHash;
    const auto add = [&](const auto& chunk, std::uint64_t sum) {
        for (const Triangle* const t : chunk) {
            const std::uint64_t a = PlaceHash(t->Corner(0)), b = PlaceHash(t->Corner(1)), c = PlaceHash(t->Corner(2));
            sum += ScatterBits(ScatterBits(a + 3 * b) + ScatterBits(b + 3 * c) + ScatterBits(c + 3 * a));
        }
        return sum;
    };
    return Multithread::TBBHelper::ParallelReduce(Multithread::TBBHelper::MakeBlockedRange(mesh.Triangles),
                                                  std::uint64_t{0}, add, std::plus());
}

// Remembers the states of a part. Steps in between may be worse: cutting along a crossing is how it gets resolved. When
// the last one is, or has done harm elsewhere, the part gets what each step has done without harm.
class Fallback {
public:
    Fallback(const Mesh& part, double tolerance)
        : m_Limit(part, tolerance), m_First(part), m_States{part}, m_Hash(HashSurface(part.Convert())) {}

    // Most steps change nothing, but make a new mesh, and all of them together take far more memory than the part.
    void Note(const Mesh& part) {
        if (part.IsShallowCopy(m_States.back())) return;
        const std::uint64_t former = std::exchange(m_Hash, HashSurface(part.Convert()));
        if (m_Hash != former) m_States.push_back(part);
    }
    // Whether it had to.
    bool Restore(Mesh& part, Thermometer* progress) {
        const FaultyEdges now(part);
        if (!now.IsMoreOpenThan(m_First) && !now.IsLessManifoldThan(m_First) && !m_Limit.IsExceeded(part, progress))
            return false;
        part = m_States.front();
        for (Mesh& state : m_States | std::views::drop(1))
            if (m_Limit.TakeBack(state, part, progress)) part = state;
        return true;
    }

private:
    HarmLimit m_Limit;
    FaultyEdges m_First;
    std::vector<Mesh> m_States;  // handles will do: the steps that cut, weld or delete make new meshes
    std::uint64_t m_Hash;        // of the last one's surface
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

// Returns the number of parts on which a step failed, or was undone.
std::uint32_t ProcessPartSteps(StepContext& context, const HealMesh::Input& iParam, std::vector<Mesh>& parts,
                               const Rescue& rescue, double share) {
    const Steps& steps = iParam.ParallelSteps;
    Thermometer allParts(share * double(steps.size()), iParam.ProgressBar);
    std::atomic<std::uint32_t> failed = 0;
    const bool removesFlatOnes =
        parts.size() > 1 && std::ranges::count(steps, HealingStep::SuppressDegeneratedTriangles) > 0;
    const auto process = [&](std::size_t i) {
        Thermometer progress(1.0 / double(parts.size()), &allParts);
        // Where neighbours lie on each other, parts often fail.
        const double forSteps = !rescue ? 1.0 : iParam.ProgressBar && MayHaveFolds(parts[i].Convert()) ? 0.4 : 0.8;
        const std::string title = fmt::format("=== Process Steps on Mesh_{} ===", i);
        const Mesh former = parts[i];
        if (removesFlatOnes && HasNoArea(former, iParam.Tolerance)) {
            parts[i] = Mesh();
            return;
        }
        if (iParam.UndoHarm && IsTangle(former.Convert(), &progress)) {  // it stays as it is
            ++failed;
            return;
        }
        std::optional<Fallback> fallback;
        if (iParam.UndoHarm) fallback.emplace(parts[i], iParam.Tolerance);
        const bool succeeded = RunSteps(context, title, steps, parts[i], forSteps / double(steps.size()), &progress,
                                        fallback ? &*fallback : nullptr);
        Thermometer rest(1.0, ThermoShare::OfRest, &progress), onlyForStop(0.0, &rest);
        const bool isUndone = fallback && fallback->Restore(parts[i], &onlyForStop);
        if ((!succeeded || isUndone) && !(rescue && rescue(parts[i], former, &rest))) ++failed;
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
bool HealParts(StepContext& context, const HealMesh::Input& iParam, const Rescue& rescue, double share,
               HealMesh::Output& output) {
    Thermometer progress(share, iParam.ProgressBar);
    std::optional<std::vector<Mesh>> parts = FindParts(iParam, output.Mesh, &progress);
    if (!parts) return false;
    assert(output.Mesh.GetTriangleCount() ==
           std::accumulate(parts->begin(), parts->end(), std::size_t{0},
                           [](std::size_t sum, const Mesh& part) { return sum + part.GetTriangleCount(); }));
    output.Mesh = Mesh();
    progress.ProgressUntilMaxi();
    output.FailedPartCount = ProcessPartSteps(context, iParam, *parts, rescue, share);

    progress.ReInitChild(share, ThermoShare::OfWhole);
    output.Mesh.AddMesh(std::move(*parts), false, &progress);
    if (output.Mesh.IsEmpty()) return false;
    // That has welded all that touches.
    SeparateTouchingSolids(output.Mesh.Convert());
    Data::Surface::Details::SeparateFans(output.Mesh.Convert(), Data::Surface::Details::FanOf::CommonEdges);
    assert(Data::Surface::IsSoundOrTellsWhy(output.Mesh.Convert()));
    return true;
}

bool RunWorkflow(StepContext& context, const HealMesh::Input& iParam, const Rescue& rescue, HealMesh::Output& output) {
    const std::size_t initial = iParam.InitialSteps.size(), parallel = iParam.ParallelSteps.size();
    const std::size_t last = iParam.FinalSteps.size();
    output.Mesh = iParam.Mesh->Clone();
    context.WriteIndented(fmt::format("Starting Workflow with {} initial step{}", initial, Plural(initial)));
    context.WriteIndented(fmt::format(", {} parallel step{}", parallel, Plural(parallel)));
    context.WriteIndentedLine(fmt::format(" and {} final step{}.", last, Plural(last)));

    // Taking the mesh apart and joining it count as a step each.
    const double share = 1.0 / double(initial + parallel + last + (parallel > 0 ? 2 : 0));
    return RunSteps(context, "--- Initial Steps ---", iParam.InitialSteps, output.Mesh, share, iParam.ProgressBar) &&
           (parallel == 0 || HealParts(context, iParam, rescue, share, output)) &&
           RunSteps(context, "--- Final Steps ---", iParam.FinalSteps, output.Mesh, share, iParam.ProgressBar);
}

Result<HealMesh::Output, HealMesh::ExitCode> RunWithLog(const HealMesh::Input& iParam, const Rescue& rescue) {
    StepContext context{iParam.LogStream, iParam.Tolerance};
    const Clock::time_point start = Clock::now();
    const auto logEnd = [&] { context.WriteIndentedLine(fmt::format("Workflow finished in {}.", TimeSince(start))); };
    HealMesh::Output output;
    try {
        if (!RunWorkflow(context, iParam, rescue, output)) return {{}, HealMesh::ExitCode::Error};
    } catch (...) {
        context.WriteIndentedLine(" [CRASH ] !!!");
        logEnd();
        throw;
    }
    logEnd();
    return {std::move(output), HealMesh::ExitCode::Success};
}

Result<HealMesh::Output, HealMesh::ExitCode> RunSafely(const HealMesh::Input& iParam, const Rescue& rescue = {}) {
    return RunAlgorithm(HealMesh::ExitCode::Error, [&] { return RunWithLog(iParam, rescue); });
}

}  // namespace

Result<HealMesh::Output, HealMesh::ExitCode> HealMesh::Compute(const Input& iParam) {
    if (iParam.Mesh->IsEmpty()) return {{}, ExitCode::EmptyMesh};
    if (iParam.InitialSteps.empty() && iParam.ParallelSteps.empty() && iParam.FinalSteps.empty())
        return {{}, ExitCode::NoStep};
    if (!IsLength(iParam.Tolerance)) return {{}, ExitCode::Error};

    return RunAlgorithm(ExitCode::Error,
                        [&] { return HealEnlarged(iParam, [](const Input& input) { return RunWithLog(input, {}); }); });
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
    const auto single = Details::SuppressDoubleTriangles::Compute({&welded});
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

bool HasClosedPiece(const Mesh& mesh) {
    const auto& triangles = mesh.Convert().Triangles;
    std::vector<bool> isOpen(triangles.size());
    for (Triangle* const t : triangles)
        if (std::ranges::find(t->Neighbor, nullptr) != std::end(t->Neighbor))
            Data::Surface::VisitFlooded(*t, Data::Surface::AcrossAnyEdge, isOpen, [](const Triangle&) {});
    return std::ranges::find(isOpen, false) != isOpen.end();
}

// Whether the boxes of any two pieces come as near as that.
bool DoPiecesMeet(const Mesh& mesh, double distance) {
    std::vector<GBBox> boxes;
    for (const Details::Piece& piece : Details::FindPieces(mesh))
        boxes.push_back(Data::Surface::Details::Widened(piece.Box, distance));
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
    constexpr double LargestFolds = 1e-3;  // of the area. Larger ones are corners of plates that have two sides
    return linked.ComputeSurface() < (1.0 - LargestFolds) * mesh.ComputeSurface() ? mesh : linked;
}

// By more than rounding explains.
bool DoesCrossItself(GPolyhedron& mesh, double tolerance) { return Details::HasDeepCrossing(mesh, tolerance); }

struct SolidsAndSheets {
    std::vector<std::unique_ptr<GPolyhedron>> Solids, Sheets;
    bool AreTurned = false;  // since most was inside out
};

double AreaOf(const Details::Piece& piece) {
    double area = 0.0;
    for (const Triangle* const t : piece.Triangles) area += t->GetArea();
    return area;
}

// As the two sides of a leaf are, which is closed but no solid: only noise would tell which way it faces.
bool IsFlat(const Details::Piece& piece, double tolerance) {
    return std::abs(piece.Volume) <= 0.5 * tolerance * AreaOf(piece);
}

bool IsMostlyFlat(const Mesh& mesh, double tolerance) {
    double flat = 0.0;
    for (const Details::Piece& piece : Details::FindPieces(mesh))
        if (IsFlat(piece, tolerance)) flat += AreaOf(piece);
    return 2.0 * flat > mesh.ComputeSurface();
}

// Cavities belong to the solids around them. What else faces inwards counts among the sheets, and so does what is flat.
SolidsAndSheets TakeApart(const Mesh& mesh, double tolerance, const Thermometer* onlyForStop) {
    SolidsAndSheets found;
    std::vector<std::unique_ptr<GPolyhedron>> zones =
        GPolyhedron::DivideZones(std::make_unique<GPolyhedron>(mesh.Convert(), false), false);
    ThrowIfStopped(onlyForStop);
    std::vector<Details::Piece> pieces(zones.size());
    double volume = 0.0;
    for (std::size_t i = 0; i < zones.size(); ++i) {
        for (Triangle* const t : zones[i]->Triangles) pieces[i].Add(*t);
        pieces[i].IsClosed = zones[i]->IsClosed() && !IsFlat(pieces[i], tolerance);
        if (pieces[i].IsClosed) volume += pieces[i].Volume;
    }
    if (volume < 0.0) {
        found.AreTurned = true;
        for (auto& zone : zones) zone->Invert(GPolyhedron::InvertTriangleNormals);
        for (Details::Piece& piece : pieces) piece.Volume = -piece.Volume;
    }
    const auto isSolid = [&](std::uint32_t i) { return pieces[i].IsClosed && pieces[i].Volume > 0.0; };
    const Details::Nesting nesting(pieces);
    std::vector<std::vector<std::uint32_t>> cavities(zones.size());
    std::vector<bool> isCavity(zones.size());
    for (std::uint32_t i = 0; i < zones.size(); ++i) {
        if (!pieces[i].IsClosed || pieces[i].Volume > 0.0) continue;
        if (const auto around = nesting.FindAround(i, isSolid)) cavities[*around].push_back(i), isCavity[i] = true;
    }
    for (std::uint32_t i = 0; i < zones.size(); ++i) {
        if (isCavity[i]) continue;
        Collection::TableSimpleDOf<GPolyhedron> own;
        for (const std::uint32_t cavity : cavities[i]) own.Add(zones[cavity].release());
        zones[i]->AddCompound(own, false, nullptr);
        (isSolid(i) ? found.Solids : found.Sheets).push_back(std::move(zones[i]));
    }
    return found;
}

// Null where a solid can't be freed of its crossings by itself.
std::unique_ptr<GPolyhedron> WithoutCrossings(const GPolyhedron& solid, double tolerance, Thermometer* progress) {
    using enum Details::HealingStep;
    const Mesh mesh{GPolyhedron(solid)};
    auto [output, code] =
        Details::RunSafely({.Mesh = &mesh,
                            .Tolerance = tolerance,
                            .InitialSteps = {MeshAnalysis},
                            .ParallelSteps = {SplitTriangleByIntersections, MergeVerticesAndTriangle, SmartMergeChunks},
                            .ProgressBar = progress,
                            .UndoHarm = true});
    if (code != Details::HealMesh::ExitCode::Success || !output.Mesh.IsClosed()) return nullptr;
    return std::make_unique<GPolyhedron>(std::move(output.Mesh.Convert()));
}

struct Union {
    kyl::Mesh Mesh;
    bool IsWhole = false;  // else some pieces are still as they were
};

// The steps take long where thousands of solids overlap, and leave all as it is where a single crossing can't be
// resolved. So each solid that meets others is first healed by itself, and then a Boolean unites them. Open sheets stay
// as they are, beside the union, and so do solids that can't be united with the others. Nothing where there is nothing
// to do.
std::optional<Union> UniteFirst(const Mesh& mesh, double tolerance, Thermometer* progress) {
    // Before the triangles of a file are welded, each is a piece, and would become a mesh.
    if (!HasClosedPiece(mesh)) return {};
    const double reach = Details::RaiseToRounding(tolerance, mesh);
    if (!DoPiecesMeet(mesh, reach) || Details::IsTwoSided(mesh)) return {};  // one side must go first
    ThrowIfStopped(progress);
    auto [solids, sheets, areTurned] = TakeApart(mesh, reach, progress);
    ThrowIfStopped(progress);
    if (solids.empty()) return {};
    Thermometer onlyForStop(0.0, progress);
    const std::size_t solidCount = solids.size();
    std::size_t triangleCount = 0;
    bool isAnyHealed = false;
    std::vector<std::unique_ptr<GPolyhedron>> sound, doubtful;
    for (auto& solid : solids) {
        triangleCount += solid->Triangles.size();
        bool isSound = !DoesCrossItself(*solid, reach);
        if (!isSound)
            if (auto healed = WithoutCrossings(*solid, tolerance, &onlyForStop)) {
                solid = std::move(healed);
                isSound = !DoesCrossItself(*solid, reach);
                isAnyHealed = true;
            }
        (isSound ? sound : doubtful).push_back(std::move(solid));
    }
    auto united = Data::Surface::Details::UniteWherePossible(std::move(sound), std::move(doubtful), &onlyForStop);
    if (united.size() == solidCount && !isAnyHealed) return {};
    const bool isWhole = united.size() == 1 && sheets.empty() && !DoesCrossItself(*united[0], reach);
    if (isWhole && united[0]->Triangles.size() == triangleCount) return {};
    Mesh result(std::move(united[0]));
    Collection::TableSimpleDOf<GPolyhedron> rest;
    for (auto& solid : united | std::views::drop(1)) rest.Add(solid.release());
    for (auto& sheet : sheets) rest.Add(sheet.release());
    result.Convert().AddCompound(rest, false, nullptr);
    if (areTurned) result.Convert().Invert(GPolyhedron::InvertTriangleNormals);
    return Union{std::move(result), isWhole};
}

// Of solids there is one right union. Where the steps have missed it, or damaged one that was known before, it takes
// the place of what they made.
void CorrectUnion(const Mesh& mesh, bool isUnited, double tolerance, HealMesh::Output& output, Thermometer* progress) {
    const bool isChanged = output.FailedPartCount > 0 || output.Mesh.GetTriangleCount() != mesh.GetTriangleCount() ||
                           output.Mesh.GetVertexCount() != mesh.GetVertexCount();
    if (!isChanged) return;
    const double reach = Details::RaiseToRounding(tolerance, mesh);
    if (!isUnited &&
        (!mesh.IsClosed() || mesh.CountPieces(false) < 2 || Details::IsTwoSided(mesh) || IsMostlyFlat(mesh, reach)))
        return;
    auto united = isUnited ? std::make_unique<GPolyhedron>(mesh.Convert())
                           : Data::Surface::Details::UniteTouchingParts(mesh.Convert(), progress);
    if (!united || (output.FailedPartCount == 0 && IsUnion(output.Mesh, *united, reach)) ||
        (!isUnited && DoesCrossItself(*united, reach)))
        return;
    output = {Mesh(std::move(united)), 0};
    output.Mesh.UpdateNormals();
}

// By more folds than can be mended.
bool GetsFolded(const Mesh& former, Mesh& united, Thermometer* progress) {
    const auto count = [](const Mesh& mesh) { return Details::FindFoldedPairs(mesh.Convert()).size(); };
    const std::size_t most = count(former);
    if (count(united) <= most) return false;
    Thermometer onlyForStop(0.0, progress);
    Details::MendFolds(united, &onlyForStop);
    return count(united) > most;
}

// When it is decided which chunks stay at an edge with more than two triangles: what crosses others may have to be cut
// for that.
enum class Choice { BeforeCuts, AfterCuts };

// Nothing after an error.
std::optional<HealMesh::Output> Heal(const Mesh& source, double tolerance, Thermometer* progress,
                                     Choice choice = Choice::BeforeCuts, const Details::Rescue& rescue = {}) {
    const Mesh given = WithAllLinks(source);
    std::optional<Union> united = UniteFirst(given, tolerance, progress);
    // Of solids that cross themselves, the inside may not be where it seems.
    Thermometer onlyForStop(0.0, progress);
    if (united && Details::HarmLimit(given, tolerance).IsAnyMissed(united->Mesh, &onlyForStop)) united.reset();
    // The steps may do better than a union with folds, and mostly need no help there.
    const bool isFolded = rescue && united && united->IsWhole && GetsFolded(given, united->Mesh, progress);
    if (isFolded) united.reset();
    const Mesh& mesh = united ? united->Mesh : given;
    using enum Details::HealingStep;
    std::vector steps{MergeSimilarChunks,           MergeCommonBorders,       SmartMergeChunks,
                      SplitTriangleByIntersections, MergeVerticesAndTriangle, SmartMergeChunks};
    if (choice == Choice::AfterCuts) steps.erase(std::ranges::find(steps, SmartMergeChunks));
    const Details::HealMesh::Input input{
        .Mesh = &mesh,
        .Tolerance = tolerance,
        .InitialSteps = {MergeVerticesAndTriangle, MeshAnalysis},
        .ParallelSteps = steps,
        .FinalSteps = {ReorientNormals},
        .ProgressBar = progress,
        .UndoHarm = true,
    };
    const bool isUnited = united && united->IsWhole;
    auto [output, code] = Details::RunSafely(input, isUnited || isFolded ? Details::Rescue() : rescue);
    if (code != Details::HealMesh::ExitCode::Success) return {};
    CorrectUnion(mesh, isUnited, tolerance, output, progress);
    // Deleting doubled triangles may open a mesh, and only the steps that failed would have closed it again.
    if (output.FailedPartCount > 0 && IsMoreOpen(output.Mesh, mesh, tolerance)) return {};
    if (FacesBothWays(given, tolerance)) Details::FaceOutwards(output.Mesh, progress);
    Details::SeparateTouchingSolids(output.Mesh.Convert());  // some can be told apart only now that all face outwards
    return std::move(output);
}

// Caps may stay around what runs through them. But sheets among the solids can come out in shreds, or with a bottom.
bool HasTornSheets(const Mesh& healed, const Mesh& former) {
    constexpr double MostOpened = 1.25, MostAdded = 1.05;
    return Details::FaultyEdges(healed).FreeLength > MostOpened * Details::FaultyEdges(former).FreeLength ||
           healed.ComputeSurface() > MostAdded * former.ComputeSurface();
}

// Only closed pieces tell what lies within them. So the holes get caps for the time of the work. Nothing where there
// are none, and where something could be seen through a hole that is gone now. "former" is the mesh before any attempt.
std::optional<HealMesh::Output> HealWithCaps(const Mesh& mesh, const Mesh& former, double tolerance,
                                             Thermometer* progress) {
    Mesh capped = mesh.Clone();
    Data::Surface::GPolyhedron2::CheckInvertPolyTri(capped.Convert());
    if (!Details::AddCaps(capped, progress)) return {};
    Details::FaceOutwards(capped, progress);
    std::optional<HealMesh::Output> healed = Heal(capped, tolerance, progress);
    if (!healed) return {};
    Details::RemoveCaps(healed->Mesh, mesh.Convert(), MostMoved * tolerance);
    const Details::HarmLimit limit(former, tolerance);
    Thermometer onlyForStop(0.0, progress);
    if (limit.IsExceeded(healed->Mesh, &onlyForStop)) {
        if (!limit.TakeBack(healed->Mesh, mesh, progress)) return {};
        healed->FailedPartCount = std::max(healed->FailedPartCount, 1u);
    }
    if (HasTornSheets(healed->Mesh, former)) return {};
    return healed;
}

// Of sheets with borders, cuts alone would leave pieces.
bool HasOnlyInnerFaults(const Mesh& mesh) {
    const Details::FaultyEdges faults(mesh);
    return faults.Free == 0 && faults.NonManifold > 0;
}

// Again with vertices moved out of crossings, then with caps, and last with cuts before all choices. What an attempt
// has done without harm stays, also when it hasn't healed all.
bool HealPartAgain(Mesh& part, const Mesh& former, double tolerance, Thermometer* progress) {
    const auto take = [&part](const std::optional<HealMesh::Output>& again) {
        if (again) part = again->Mesh;
        return again && again->FailedPartCount == 0;
    };
    ProgressStages stages(progress, {0.3, 1, 1, 1});
    Mesh moved = part.Clone();
    if (Details::MoveOutOfShallowCrossings(moved, MostMoved * tolerance, stages.Next()) &&
        take(Heal(moved, tolerance, stages.Next())))
        return true;
    if (take(HealWithCaps(part, former, tolerance, stages.Next()))) return true;
    if (!HasOnlyInnerFaults(Welded(former, tolerance))) return false;
    const std::optional<HealMesh::Output> again = Heal(former, tolerance, stages.Next(), Choice::AfterCuts);
    return again && again->FailedPartCount == 0 && take(again);
}

// The triangles of the parts that were healed in further attempts.
class RescuedParts {
public:
    void Add(const Mesh& part) {
        std::unordered_set<std::uint64_t> triangles;
        for (const Triangle* const t : part.GetTriangles()) triangles.insert(HashPlacesOf(*t));
        const std::lock_guard lock(m_Mutex);
        m_Parts.push_back(std::move(triangles));
    }
    bool IsEmpty() const { return m_Parts.empty(); }
    // Whether one of the triangles is in such a part, and the other elsewhere.
    bool ArePartedBy(const Triangle& a, const Triangle& b) const {
        return std::ranges::any_of(m_Parts, [key = HashPlacesOf(a), other = HashPlacesOf(b)](const auto& part) {
            return part.contains(key) != part.contains(other);
        });
    }

private:
    static std::uint64_t HashPlacesOf(const Triangle& t) {  // however it is turned
        using Math::Algebra::PlaceHash;
        return PlaceHash(t.Corner(0)) + PlaceHash(t.Corner(1)) + PlaceHash(t.Corner(2));
    }

    std::mutex m_Mutex;
    std::vector<std::unordered_set<std::uint64_t>> m_Parts;
};

// Parts are healed each by itself. But where a cap stays in one, it may run through another, as through what floats in
// an opening. Then they are one part, which gets a healing of its own. So do the last crossings of parts that are
// healed but for them. Where a part of a large mesh has failed, its own would mostly stay again, after as long a time.
void HealWhatCapsCross(const HealMesh::Input& iParam, const Details::Rescue& rescue, const RescuedParts& rescued,
                       HealMesh::Output& healed) {
    Thermometer onlyForStop(0.0, iParam.ProgressBar);
    const GPolyhedron& mesh = healed.Mesh.Convert();
    const Data::Surface::Details::HarmJudge judge(iParam.Mesh->Convert(), 0.0);
    constexpr std::uint32_t Large = 5'000;
    const auto isWorthIt = [&](const auto& pair) {
        return healed.FailedPartCount == 0 || mesh.Triangles.size() < Large ||
               rescued.ArePartedBy(*mesh.Triangles[pair.first], *mesh.Triangles[pair.second]);
    };
    if (std::ranges::none_of(judge.FindTwistedPairs(mesh, &onlyForStop), isWorthIt)) return;
    std::optional<HealMesh::Output> again =
        Heal(healed.Mesh, iParam.Tolerance, &onlyForStop, Choice::BeforeCuts, rescue);
    ThrowIfStopped(&onlyForStop);
    if (again && (again->FailedPartCount == 0 || again->FailedPartCount < healed.FailedPartCount))
        healed = std::move(*again);
}

// A mesh without crossings needs none of that.
Mesh WithFacesInPlane(const HealMesh::Input& iParam) {
    Thermometer onlyForStop(0.0, iParam.ProgressBar);
    if (Data::Surface::Details::IsSurelyClear(iParam.Mesh->Convert(), &onlyForStop)) return *iParam.Mesh;
    ThrowIfStopped(iParam.ProgressBar);
    return Details::WithAlignedFaces(*iParam.Mesh, iParam.Tolerance);
}

// The steps would take what covers the holes of a folded face for walls, and fill the space behind. Sheets with a
// border may be folded on purpose.
Mesh WithoutFoldedFaces(const Mesh& mesh, double tolerance, Thermometer* onlyForStop) {
    if (!Details::MayHaveFolds(mesh.Convert()) || Details::FaultyEdges(mesh).Free > 0) return mesh;
    const Mesh aligned = Details::WithAlignedFaces(mesh, tolerance);
    const auto unfold = [&](Details::Folds folds) {
        // Two vertices of a plane may be off to either side.
        const Mesh unfolded = Details::WithUnfoldedFaces(aligned, 2.0 * tolerance, folds, onlyForStop);
        return unfolded.IsShallowCopy(aligned) ? mesh : unfolded;
    };
    const Mesh unfolded = unfold(Details::Folds::OnAnything);
    if (unfolded.IsShallowCopy(mesh) || !Details::HarmLimit(mesh, tolerance).IsAnyMissed(unfolded, onlyForStop))
        return unfolded;
    return unfold(Details::Folds::OnFace);
}

Result<HealMesh::Output, HealMesh::ExitCode> HealInAttempts(const HealMesh::Input& given) {
    Thermometer onlyForStop(0.0, given.ProgressBar);
    if (auto fitted = Details::UniteFittedSolids(*given.Mesh, given.Tolerance, &onlyForStop);
        fitted && !Details::HarmLimit(fitted->Closed, given.Tolerance).IsAnyMissed(fitted->Union, &onlyForStop)) {
        if (fitted->Closed.GetTriangleCount() > given.Mesh->GetTriangleCount()) {
            Details::RemoveCaps(fitted->Union, given.Mesh->Convert(), MostMoved * given.Tolerance);
            Data::Surface::Details::SeparateFans(fitted->Union.Convert(), Data::Surface::Details::FanOf::CommonEdges);
        }
        return {{std::move(fitted->Union), 0}, HealMesh::ExitCode::Success};
    }
    const Mesh aligned = WithFacesInPlane(given);
    const HealMesh::Input iParam{&aligned, given.Tolerance, given.ProgressBar};
    RescuedParts rescued;
    const auto rescue = [&](Mesh& part, const Mesh& former, Thermometer* progress) {
        const bool isHealed = HealPartAgain(part, former, iParam.Tolerance, progress);
        rescued.Add(part);
        return isHealed;
    };
    std::optional<HealMesh::Output> healed =
        Heal(*iParam.Mesh, iParam.Tolerance, iParam.ProgressBar, Choice::BeforeCuts, rescue);
    ThrowIfStopped(iParam.ProgressBar);
    if (!healed) return {{}, HealMesh::ExitCode::Error};
    if (!rescued.IsEmpty()) HealWhatCapsCross(iParam, rescue, rescued, *healed);
    Details::MendFolds(healed->Mesh, &onlyForStop);
    return {std::move(*healed), HealMesh::ExitCode::Success};
}

}  // namespace

Result<HealMesh::Output, HealMesh::ExitCode> HealMesh::Compute(const Input& iParam) {
    const auto heal = [](const Input& input) -> Result<Output, ExitCode> {
        if (input.Mesh->IsEmpty()) return {{}, ExitCode::EmptyMesh};
        if (!Details::IsLength(input.Tolerance)) return {{}, ExitCode::Error};
        return HealEnlarged(input, [](const Input& given) {
            Thermometer onlyForStop(0.0, given.ProgressBar);
            const Mesh unfolded = WithoutFoldedFaces(*given.Mesh, given.Tolerance, &onlyForStop);
            return HealInAttempts({&unfolded, given.Tolerance, given.ProgressBar});
        });
    };
    return RunAlgorithm(ExitCode::Error, heal, iParam);
}

}  // namespace Experimental
}  // namespace kyl::Algo::MeshHealing
