// Incremental isotropic remeshing (Botsch and Kobbelt, 2004): split long edges, collapse short ones, flip towards
// regular valences, relax tangentially, and again. The adaptive lengths are those of Dunyach et al., 2013.
//
// Wanted lengths and the edges that stay are found once, on the mesh as it comes, and then travel with the vertices. No
// operator makes triangles cross, and a judge at the end tells if some do all the same.
#include "kyl/algo/deformation/remesh/Remesh.h"

#include <algorithm>
#include <cmath>
#include <numbers>
#include <optional>
#include <stdexcept>

#include "kyl/algo/deformation/remesh/KeptEdges_internal.h"
#include "kyl/algo/deformation/remesh/Remesh_internal.h"
#include "kyl/data/surface/DoubledMesh_internal.h"
#include "kyl/data/surface/GPolyhedron.h"
#include "kyl/data/surface/GPolyhedron2.h"
#include "kyl/data/surface/MeshEdit.h"
#include "kyl/data/surface/OptimStruct_internal.h"
#include "kyl/data/surface/query/Curvature.h"
#include "kyl/data/surface/repair/ClearSurface_internal.h"
#include "kyl/data/surface/repair/HarmJudge_internal.h"
#include "kyl/data/surface/RestoreMesh_internal.h"
#include "kyl/data/surface/TriangleLinks_internal.h"
#include "kyl/data/surface/WorkOnMesh_internal.h"
#include "kyl/foundation/Algorithm.h"
#include "kyl/foundation/TBBHelper.h"
#include "kyl/foundation/ThrowIfStopped_internal.h"
#include "kyl/platform/Progress.h"
#include "kyl/platform/table/TableCluster.h"

namespace kyl::Algo::Deformation {
namespace RemeshInternal {
namespace {

using namespace Multithread::TBBHelper;
using Data::ExtraData::SharpEdgeDataForRemeshing;
using Data::ExtraData::VertexSizingForAdaptiveRemeshing;
using ExitCode = Remesh::ExitCode;

constexpr std::uint8_t RelaxationsPerIteration = 5;  // with more, triangles get hardly more even

// A record on every vertex, for as long as this lives.
template <class Record>
class VertexRecords {
public:
    explicit VertexRecords(Mesh& mesh) : m_Mesh(mesh) {
        Remove();  // a mesh from a file may bring some
        if (m_Mesh.AddVertexExtraData(General::GetFactoryTypeId<Record>(), nullptr)) return;
        Remove();
        throw std::bad_alloc();
    }
    ~VertexRecords() { Remove(); }
    VertexRecords(const VertexRecords&) = delete;
    VertexRecords& operator=(const VertexRecords&) = delete;

private:
    void Remove() {
        for (MeshVertex* const v : m_Mesh.GetVertices())
            v->ExtraData.DeleteExtraData(General::GetFactoryTypeId<Record>());
    }

    Mesh& m_Mesh;
};

ExitCode Check(const Remesh::Input& iParam, const Mesh& mesh) {
    if (!(iParam.TargetEdgeLength >= 0.0)) return ExitCode::InvalidTargetEdgeLength;
    if (!(iParam.MinEdgeLength >= 0.0)) return ExitCode::InvalidMinEdgeLength;
    if (!(iParam.MaxEdgeLength >= 0.0)) return ExitCode::InvalidMaxEdgeLength;
    if (iParam.MinEdgeLength > iParam.MaxEdgeLength) return ExitCode::MinAboveMaxEdgeLength;
    if (!(iParam.Tolerance > 0.0)) return ExitCode::InvalidTolerance;
    if (!(iParam.SharpEdgeAngle > 0.0)) return ExitCode::InvalidSharpEdgeAngle;
    // Flat regions would want the length 0, and be split without end.
    if (iParam.Adaptive && iParam.MaxEdgeLength == 0.0) return ExitCode::InvalidMaxEdgeLength;
    return mesh.IsEmpty() ? ExitCode::EmptyMesh : ExitCode::Success;
}

// The side of an equilateral triangle whose corners lie on a sphere of that curvature, and whose centre lies the
// tolerance below it.
double WantedLength(double curvature, const Remesh::Input& iParam) {
    if (curvature <= Math::Utility::EPSIL_DBLE) return iParam.MaxEdgeLength;
    const double radius = 1.0 / curvature, e = iParam.Tolerance;
    const double length = radius > e ? std::sqrt(6.0 * e * radius - 3.0 * e * e) : e * std::numbers::sqrt3;
    return std::clamp(length, iParam.MinEdgeLength, iParam.MaxEdgeLength);
}

double WantedLength(const Remesh::Input& iParam, const Mesh& mesh) {  // when it isn't adaptive
    return iParam.TargetEdgeLength > 0.0 ? iParam.TargetEdgeLength : mesh.ComputeAverageEdgeLength(true);
}

void ComputeSizing(Mesh& mesh, const Remesh::Input& iParam, Thermometer* gauge) {
    Collection::TableClusterOf<float> curvatures(mesh.GetVertexCount());
    const int result = Data::Surface::CurvatureGetMaxAbs(
        mesh.Convert(), &curvatures, Data::Surface::CurvatureSmoothing::None, nullptr, nullptr, nullptr, gauge);
    ThrowIfStopped(gauge);
    if (result != Data::Surface::CurvatureResult::Done)
        throw std::runtime_error("The curvatures of the mesh can't be estimated");
    ParallelForEach(Multithread::Indices<std::uint32_t>(0, mesh.GetVertexCount()), [&](std::uint32_t i) {
        SizingOf(&mesh.GetVertex(i)) = WantedLength(std::abs(double(curvatures[i])), iParam);
    });
}

// The curvature at the vertices of edges that stay is that of the edges, which want no short ones beside them.
void SizeBesideKeptEdges(Mesh& mesh, const Remesh::Input& iParam) {
    const auto isKept = [](MeshVertex* v) { return !SharpLinksOf(v).empty(); };
    for (MeshVertex* const v : mesh.GetVertices())
        if (isKept(v)) SizingOf(v) = iParam.MaxEdgeLength;
    for (const Triangle* const t : mesh.GetTriangles())
        for (int k = 0; k < 3; ++k) {
            MeshVertex *const a = t->Vertex[k], *const b = t->Vertex[Data::Primitive::NextCorner(k)];
            if (!t->Neighbor[k] || SharpLinksOf(a).contains(b) || !(isKept(a) || isKept(b))) continue;
            const double wanted = WantedLength(CurvatureAcross(*t, k), iParam);
            for (MeshVertex* const v : {a, b})
                if (isKept(v)) SizingOf(v) = std::min(SizingOf(v), wanted);
        }
}

// The square of how many times as long as its limit an edge is, for each inner one of the triangles that take part.
template <class Function>
void ForEachExcess(const Mesh& mesh, const EdgeLengthInput& splits, const Function& function) {
    for (const Triangle* const t : mesh.GetTriangles()) {
        if (splits.UseSelection && !t->IsSelected()) continue;
        for (int k = 0; k < 3; ++k) {
            MeshVertex *const a = t->Vertex[k], *const b = t->Vertex[Data::Primitive::NextCorner(k)];
            if (t->Neighbor[k])
                function((b->Position - a->Position).SquareLength() / SquaredLimit(splits, a, b, SplitAbove));
        }
    }
}

// Whether many edges are still far longer than wanted, after all of them have been halved.
bool IsCoarse(const Mesh& mesh, const EdgeLengthInput& splits) {
    constexpr double FarLonger = 2.0, Many = 0.1;  // than their limit; of the edges
    std::size_t count = 0, longCount = 0;
    ForEachExcess(mesh, splits, [&](double square) { ++count, longCount += square > FarLonger * FarLonger; });
    return double(longCount) > Many * double(count);
}

// How often the longest edge must be halved.
double CountHalvings(const Mesh& mesh, const EdgeLengthInput& splits) {
    double most = 1.0;
    ForEachExcess(mesh, splits, [&](double square) { most = std::max(most, square); });
    return 0.5 * std::log2(most);
}

EdgeLengthInput LimitedTo(double limit, const Remesh::Input& iParam, Thermometer* gauge) {
    return {iParam.Adaptive ? 0.0 : limit * limit,
            iParam.RemeshOnFreeEdges,
            iParam.UseSelection,
            iParam.PreserveSharpEdges,
            iParam.Adaptive,
            gauge};
}

// Gives the number of edges that were split, or nothing when an operator fails. Relaxation waits until most edges are
// short: before, it would carry vertices far from the corners and rims of the surface.
std::optional<std::uint32_t> Iterate(Mesh& mesh, const Remesh::Input& iParam, double length,
                                     const std::optional<Mesh>& reference, const CollapseRules& rules,
                                     Thermometer* gauge) {
    ProgressStages stages(gauge, {3, 2, 1, 4});
    const auto succeeds = [gauge](auto code) {
        ThrowIfStopped(gauge);  // that is no failure
        return code == decltype(code)::Success;
    };
    Remesh::InOut inOut{mesh};
    const EdgeLengthInput splits = LimitedTo(length * SplitAbove, iParam, stages.Next());
    const std::uint32_t vertexCount = mesh.GetVertexCount();
    if (!succeeds(RemeshSplitEdge::Compute(splits, inOut))) return {};
    const std::uint32_t splitCount = mesh.GetVertexCount() - vertexCount;
    const std::vector<std::uint32_t> narrow = FindNarrow(mesh);
    Data::Surface::Details::CrossingSearch crossings(mesh.Convert(), narrow);
    CollapseShortEdges(LimitedTo(length * CollapseBelow, iParam, stages.Next()), rules, crossings, mesh);
    if (!succeeds(FlipEdges({iParam.UseSelection, iParam.PreserveSharpEdges, stages.Next()}, crossings, mesh)))
        return {};
    if (IsCoarse(mesh, splits)) return splitCount;
    const bool isDone =
        succeeds(RelocateWithoutNormals({iParam.UseSelection, iParam.PreserveSharpEdges, iParam.Adaptive, reference,
                                         RelaxationsPerIteration, /*AvoidCrossings=*/!narrow.empty(), stages.Next()},
                                        mesh));
    return isDone ? std::optional(splitCount) : std::nullopt;
}

// Whether more triangles have come to cross or to lie on each other than did so in the original. Those within an edge's
// length of former ones don't count: where surfaces run through each other, they still do.
bool CrossesMore(const Mesh& original, const Mesh& mesh, double length, Thermometer* gauge) {
    StopGauge onlyForStop(gauge);
    const auto countMade = [&](const GPolyhedron& before, const Mesh& after) {
        return Data::Surface::Details::HarmJudge(before, length).FindTwisted(after.Convert(), &onlyForStop).size();
    };
    if (Data::Surface::Details::IsSurelyClear(mesh.Convert(), &onlyForStop)) return false;
    const std::size_t made = countMade(original.Convert(), mesh);
    return made > 0 && made > countMade(GPolyhedron(), original);
}

// The original is the mesh as it is now.
ExitCode PrepareAndIterate(const Remesh::Input& iParam, std::uint32_t iterations, const Mesh& original, Mesh& mesh) {
    const Data::Surface::MeshEdit edit(mesh.Convert());
    ProgressStages stages(iParam.ProgressBar, {0.1, 0.9});
    Thermometer* const preparing = stages.Next();
    const double length = WantedLength(iParam, mesh);
    std::optional<Mesh> reference;
    if (iParam.IsProjectionNeeded) {
        reference = original;
        Data::Surface::Details::OptimStructWithProgress(reference->Convert(), preparing);
    }
    mesh.UpdateNormals();
    ThrowIfStopped(preparing);

    std::optional<VertexRecords<VertexSizingForAdaptiveRemeshing>> sizing;
    if (iParam.Adaptive) {
        sizing.emplace(mesh);
        ComputeSizing(mesh, iParam, preparing);
    }
    std::optional<VertexRecords<SharpEdgeDataForRemeshing>> sharpLinks;
    Remesh::Input input = iParam;
    const KeptEdges kept = FindKeptEdges(mesh, iParam, length, preparing);
    CollapseRules rules{.AvoidLongEdges = true, .StayingVertices = &kept.StayingVertices};
    if (iParam.Adaptive) rules.MostSag = iParam.Tolerance;
    input.PreserveSharpEdges = !kept.All.empty();
    if (input.PreserveSharpEdges) {
        sharpLinks.emplace(mesh);
        for (const auto& [a, b] : kept.All) {
            SharpLinksOf(a).insert(b);
            SharpLinksOf(b).insert(a);
        }
        if (iParam.Adaptive) SizeBesideKeptEdges(mesh, iParam);
    }

    Thermometer* const iterating = stages.Next();
    double lastCount = 0.0;
    // Before, a small part that is still too coarse would hardly show in the counts.
    const double least = CountHalvings(mesh, LimitedTo(length * SplitAbove, input, nullptr));
    for (std::uint32_t i = 0; i < iterations; ++i) {
        // The first one makes most of the new triangles, or takes most of the old ones away.
        constexpr double WeightOfFirst = 3.0;
        const double share = i == 0 ? WeightOfFirst / (WeightOfFirst + iterations - 1.0) : 1.0 / (iterations - i);
        Thermometer iteration(share, ThermoShare::OfRest, iterating);
        rules.LoosenGrids = i <= least;
        const auto splitCount = Iterate(mesh, input, length, reference, rules, &iteration);
        if (!splitCount) {
            DebugTool::Dump().Mesh("Remesh_MeshWithBadTopology", mesh);
            return ExitCode::BadTopology;
        }
        constexpr double Hardly = 0.03;  // of the triangles
        const double count = mesh.GetTriangleCount(), change = std::abs(count - std::exchange(lastCount, count));
        if (input.PreserveSharpEdges && i > least && std::max<double>(change, *splitCount) <= Hardly * count) break;
    }
    return ExitCode::Success;
}

// Whether a mesh that was to get far coarser has kept most of its triangles, as one with too thin walls does.
bool HasGivenUp(const Remesh::Input& iParam, const Mesh& original, const Mesh& mesh) {
    constexpr double FarShorter = 0.5, Most = 0.5;  // than wanted; of the triangles
    // Sharp edges and seams stay short, as around holes, but have little area beside them.
    const bool isByArea = iParam.PreserveSharpEdges || Data::Surface::HasSeams(original.Convert());
    const auto isFarTooFine = [&](const Mesh& each) {
        double lengths = 0.0, weights = 0.0;
        for (const Triangle* const t : each.GetTriangles())
            for (int k = 0; k < 3; ++k) {
                const double weight = isByArea ? t->GetArea() : 1.0;
                lengths += weight * (t->Corner(Data::Primitive::NextCorner(k)) - t->Corner(k)).Length();
                weights += weight;
            }
        return lengths < FarShorter * WantedLength(iParam, original) * weights;
    };
    // Cutting long slivers to length may shorten the mean.
    return !iParam.Adaptive && !iParam.UseSelection && mesh.GetTriangleCount() > Most * original.GetTriangleCount() &&
           isFarTooFine(original) && isFarTooFine(mesh);
}

}  // namespace

void SelectInnerVertices(Mesh& mesh) {
    mesh.SelectAllVertices();
    for (const Triangle* const t : mesh.GetTriangles())
        if (!t->IsSelected())
            for (MeshVertex* const v : t->Vertex) v->SetAttribSelect(0);
}

ExitCode RemeshRepeatedly(const Remesh::Input& iParam, std::uint32_t iterations, Mesh& mesh) {
    if (const ExitCode fault = Check(iParam, mesh); fault != ExitCode::Success) return fault;
    DebugTool::Dump().Mesh("Remesh_Mesh", mesh);
    if (Data::Surface::HasLinkRunningOneWay(mesh.Convert())) {  // files may have triangles turned over
        Mesh oriented{GPolyhedron(mesh.Convert(), /*withOptimStruct=*/false)};
        Data::Surface::GPolyhedron2::CheckInvertPolyTri(oriented.Convert());
        const ExitCode code = RemeshRepeatedly(iParam, iterations, oriented);
        if (code == ExitCode::Success)
            Data::Surface::Details::RestoreMesh(mesh.Convert(), std::move(oriented.Convert()));
        return code;
    }
    ExitCode code = ExitCode::Success;
    const auto remeshFirst = [&](Mesh& first) {
        Remesh::Input ofFirst = iParam;
        ofFirst.TargetEdgeLength = WantedLength(iParam, mesh);  // without the second copies, the mean is another
        code = RemeshRepeatedly(ofFirst, iterations, first);
        return code == ExitCode::Success;
    };
    if (!iParam.UseSelection && Data::Surface::Details::ChangePiecesAlike(mesh, remeshFirst)) return code;
    const auto work = [&](Mesh& part) {
        const Mesh original = part.Clone();
        ThrowIfStopped(iParam.ProgressBar);
        code = PrepareAndIterate(iParam, iterations, original, part);
        if (code != ExitCode::Success || iterations == 0) return true;  // what an operator has done stays
        const double length = iParam.Adaptive ? iParam.MaxEdgeLength : WantedLength(iParam, original);
        if (CrossesMore(original, part, length, iParam.ProgressBar) || HasGivenUp(iParam, original, part)) {
            code = ExitCode::BadTopology;
            return false;
        }
        part.UpdateNormals();
        return true;
    };
    // Vertices move far in the end, so it is taken over once from how the mesh was, and not after each iteration.
    Data::Surface::Details::WorkOn(mesh, {.Carried = Data::Surface::DuringWork::SetAside}, work);
    if (code == ExitCode::Success && iParam.UseSelection && iterations > 0) SelectInnerVertices(mesh);
    DebugTool::Dump().Mesh("Remesh_Mesh", mesh);
    return code;
}

}  // namespace RemeshInternal

Remesh::ExitCode Remesh::Compute(const Input& iParam, InOut& ioParam) {
    return RunAlgorithm(ExitCode::UnexpectedError, RemeshInternal::RemeshRepeatedly, iParam, iParam.Iterations,
                        ioParam.Mesh);
}

}  // namespace kyl::Algo::Deformation
