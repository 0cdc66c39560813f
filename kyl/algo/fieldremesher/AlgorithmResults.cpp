// What the remesher makes of its solved fields. The work is done in extraction/; here it becomes the library's meshes
// and polylines, in the caller's coordinates.
#include "kyl/algo/deformation/remesh/RemeshOperators.h"
#include "kyl/algo/fieldremesher/Algorithm_internal.h"
#include "kyl/algo/fieldremesher/extraction/GraphExtension_internal.h"
#include "kyl/algo/fieldremesher/extraction/Isolines_internal.h"
#include "kyl/algo/fieldremesher/extraction/NetworkLines_internal.h"
#include "kyl/algo/fieldremesher/field/Hierarchy_internal.h"
#include "kyl/algo/meshhealing/CrossingPairs_internal.h"
#include "kyl/algo/meshhealing/FoldedPairs_internal.h"
#include "kyl/algo/meshhealing/ShallowCrossings_internal.h"
#include "kyl/data/line/GMultiLine.h"
#include "kyl/data/line/MergeMultilines.h"
#include "kyl/data/line/Multiline.h"
#include "kyl/data/line/MultilineTables.h"
#include "kyl/data/line/ToMultilines.h"
#include "kyl/data/primitive/TriangleFanCursor.h"
#include "kyl/data/surface/attribute/CarriedData_internal.h"
#include "kyl/data/surface/GPolyhedron.h"
#include "kyl/data/surface/Mesh.h"
#include "kyl/data/surface/MeshEdit.h"
#include "kyl/foundation/Algorithm.h"
#include "kyl/foundation/ThrowIfStopped_internal.h"

namespace kyl::Algo::FieldRemesher {
namespace {

using General::ThermProgress;
using Lines = IAlgorithm::Lines;

// Of the progress of the operations that need the network.
constexpr double NetworkShare = 0.75, ExtensionShare = 0.1, TracingShare = 0.15;

// The result of the work, for the caller to own; null after an exception.
template <class Work>
auto ResultOrNull(const Work& work) {
    return RunAlgorithm(nullptr, work).release();
}

GraphOptions GraphOptionsOf(const IAlgorithm::Options& options) {
    return {.rotationalSymmetry = options.RotationalSymmetry,
            .positionalSymmetry = options.PositionalSymmetry,
            .deterministic = options.Deterministic};
}

// Where a lattice coordinate passes 0 on the sides of triangle f. The triangles are half a lattice step long at most,
// so a coordinate beyond that belongs to another line.
GMultiLine IsolineIn(const MultiResolutionHierarchy& hierarchy, const std::vector<LatticeCoordinates>& coordinates,
                     std::uint32_t f, std::size_t family, const GPointDouble& centre) {
    const MatrixXu& F = hierarchy.F;
    GMultiLine line;
    for (std::uint32_t e = 3 * f; e < 3 * f + 3; ++e) {
        const double a = coordinates[e][family], b = coordinates[F.next(e)][family];
        if (std::abs(a) > 0.5 || std::abs(b) > 0.5 || !((a >= 0.0 && b < 0.0) || (a <= 0.0 && b > 0.0))) continue;
        const double t = a / (a - b);
        const GVector3 from = ToDouble(hierarchy.positions[0][F.from(e)]),
                       to = ToDouble(hierarchy.positions[0][F.to(e)]);
        line.InsertLast(centre + (from * (1.0 - t) + to * t), 0.0);
    }
    return line;
}

bool AreJoined(const Triangle& atA, const MeshVertex* a, const MeshVertex* b) {
    bool isFound = false;
    WalkFan(&atA, a, [&](const Triangle& t, int) { return isFound |= t.FindVertexIndex(b) >= 0; });
    return isFound;
}

// The edges at which a triangle lies back to back with its neighbour, or nearly so.
int CountFolds(const Triangle& t) {
    constexpr double Folded = -0.9;  // a cosine
    const GVector3 normal = t.GetNormal(0);
    return int(std::ranges::count_if(t.Neighbor, [&](const Triangle* n) {
        const GVector3 other = n ? n->GetNormal(0) : normal;
        return Dot(normal, other) < Folded * normal.Length() * other.Length();
    }));
}

// Where a vertex lies beyond the opposite side of a triangle, flipping that side lays both triangles flat.
void UnfoldByFlips(GPolyhedron& mesh) {
    const Data::Surface::MeshEdit edit(mesh);
    for (const auto& [first, second] : MeshHealing::Details::FindFoldedPairs(mesh)) {
        Triangle &t = *mesh.Triangles[first], &n = *mesh.Triangles[second];
        const auto apexOf = [](const Triangle& of, const Triangle& other) {
            return *std::ranges::find_if(of.Vertex, [&](const MeshVertex* v) { return other.FindVertexIndex(v) < 0; });
        };
        if (std::ranges::count(t.Neighbor, &n) != 1 ||
            std::ranges::all_of(t.Vertex, [&](const MeshVertex* v) { return n.FindVertexIndex(v) >= 0; }) ||
            AreJoined(t, apexOf(t, n), apexOf(n, t)))
            continue;
        const int folds = CountFolds(t) + CountFolds(n);
        if (mesh.FlipEdge(t, n) && CountFolds(t) + CountFolds(n) >= folds) mesh.FlipEdge(t, n);
    }
}

// Of a network on a mesh with triangles, whose edges have this length.
void EvenOut(Mesh& mesh, double scale, Thermometer* progress) {
    using namespace Deformation::RemeshInternal;
    constexpr double ShortestEdge = 0.4;  // in lengths of the others: beside the singularities of the fields
    const auto throwIfHalfDone = [](auto code) {
        if (code == decltype(code)::UnexpectedError) throw Exception::ImpossibleOperation();
    };
    Deformation::Remesh::InOut inOut{mesh};
    throwIfHalfDone(RemeshCollapseEdge::Compute({.SquaredEdgeLength = std::pow(ShortestEdge * scale, 2)}, inOut));
    ThrowIfStopped(progress);
    mesh.Convert().SetAttribFreeEdge();
    throwIfHalfDone(RemeshFlipEdge::Compute({}, inOut));
    UnfoldByFlips(mesh.Convert());
    ThrowIfStopped(progress);
}

}  // namespace

bool Algorithm::ExtractNetworkGraph(Thermometer* progress) {
    return IsPreprocessed() && RunAlgorithm(false, [&] {
               FieldRemesherProgress bar(progress);
               const FaceOptions faces{.fillHoles = m_Options.FillHoles,
                                       .pureQuad = m_Options.PureQuad,
                                       .smoothIterations = m_Options.SmoothIterations,
                                       .removeNonManifold = m_Options.RemoveNonManifold};
               m_ExtractedGraph = std::make_unique<NetworkGraph>(
                   run_extraction(*m_Hierarchy, m_Bvh.get(), m_CreaseVertices, GraphOptionsOf(m_Options), faces, &bar));
               return true;
           });
}

GPolyhedron* Algorithm::ExtractMesh(Thermometer* progress) {
    if (!IsPreprocessed() || m_Options.PositionalSymmetry == 4) return nullptr;
    return ResultOrNull([&]() -> std::unique_ptr<GPolyhedron> {
        constexpr double PartingShare = 0.15;
        ProgressStages stages(progress, {NetworkShare, 1.0 - NetworkShare - PartingShare, PartingShare});
        Thermometer* const extraction = stages.Next();
        if (!m_ExtractedGraph && !ExtractNetworkGraph(extraction)) return nullptr;
        const NetworkGraph& network = *m_ExtractedGraph;
        // Two triangles on the same corners, back to back, are no part of the surface; the reader would keep both.
        const MatrixXu F = without_flaps(network.F, network.O.size());
        if (F.empty()) return nullptr;

        constexpr int AreFloats = 0, AreWide = 1, AsTheyAre = 0;
        static_assert(sizeof(Vector3f) == 3 * sizeof(float));
        int withoutArea = 0;  // such triangles are left out, which is no reason to give up the others
        const auto pieces = GPolyhedron::ReadGlPoly(network.O.data(), AreFloats, int(network.O.size()), F.col(0).data(),
                                                    AreWide, int(F.cols()), false, {}, withoutArea, stages.Next(), 0.0);
        if (!pieces || pieces->empty()) return nullptr;
        auto mesh = std::make_unique<GPolyhedron>();
        mesh->AddCompound(*pieces, AsTheyAre, nullptr);
        if (const InputMatrices& input = *m_InputMatrices; !input.F.empty()) {
            Mesh handle(mesh.get(), Data::Conversion::DontTakeOwnership());
            EvenOut(handle, m_Hierarchy->scale, progress);
            Thermometer* const parting = stages.Next();
            if (!MeshHealing::Details::FindCrossingPairs(*mesh, nullptr).empty()) {
                const Mesh original(Convert(input.F, input.V, {}, nullptr, nullptr));
                MeshHealing::Details::PartThinWalls(handle, original, parting);
            }
        }
        *mesh += GVector3(m_Centre);
        if (m_CarryingInput) Data::Surface::CarryOver(*m_CarryingInput, *mesh);
        return mesh;
    });
}

Lines* Algorithm::ExtractEdges(const GPolyhedron* mesh, Lines* borderEdges, Lines* outerEdges, Thermometer* progress) {
    if (!IsPreprocessed()) return nullptr;
    return ResultOrNull([&]() -> std::unique_ptr<Lines> {
        ProgressStages stages(progress, {NetworkShare, ExtensionShare, TracingShare});
        Thermometer* const extraction = stages.Next();
        if (!m_ExtractedGraph && !ExtractNetworkGraph(extraction)) return nullptr;

        std::optional<Surface> surface;
        if (mesh) surface.emplace(*mesh, m_Hierarchy->scale, m_CurveConstraints, m_CurveDistanceRatio);

        Thermometer* const extension = stages.Next();
        const bool wantsBorders = (borderEdges || outerEdges) && surface && !surface->Contours.empty();
        if (wantsBorders && !m_ExtractedGraph->IsExtended) {
            constexpr double Reach = 2.2;  // in edge lengths: a gap of two cells, and a little more
            if (auto extended = ExtendGraph(*m_ExtractedGraph, Reach * m_Hierarchy->scale, extension))
                m_ExtractedGraph = std::move(extended);
        }

        const TracedNetwork traced = surface ? TraceNetwork(*m_ExtractedGraph, m_Centre, *surface, stages.Next())
                                             : StraightNetwork(*m_ExtractedGraph, m_Centre);
        SortedLines lines = wantsBorders && m_ExtractedGraph->IsExtended
                                ? SortAtBorders(traced, m_ExtractedGraph->F, surface->Contours)
                                : LinesOnMesh(traced);
        if (borderEdges) *borderEdges = std::move(lines.Border);
        if (outerEdges) *outerEdges = std::move(lines.Outer);
        return std::make_unique<Lines>(std::move(lines.Interior));
    });
}

Lines* Algorithm::ExtractConsensusEdges(Thermometer* progress) {
    if (!IsPreprocessed()) return nullptr;
    return ResultOrNull([&] {
        const LatticeGraph graph = extract_graph(*m_Hierarchy, m_CreaseVertices, GraphOptionsOf(m_Options));
        const auto pointOf = [&](std::uint32_t v) { return m_Centre + ToDouble(graph.positions[v]); };
        ThermProgress steps(progress, double(graph.adjacency.size()));
        auto lines = std::make_unique<Lines>();
        for (std::uint32_t v = 0; v < graph.adjacency.size(); ++v) {
            for (const TaggedLink& link : graph.adjacency[v])
                if (link.id >= v) lines->Add(new GMultiLine{pointOf(v), pointOf(link.id)});
            steps.Progress(1, ProgressMode::Increment);
        }
        return lines;
    });
}

Lines* Algorithm::ExtractIsolines(double mergeDistance, Thermometer* progress) {
    if (!IsPreprocessed()) return nullptr;
    return ResultOrNull([&]() -> std::unique_ptr<Lines> {
        const std::vector<LatticeCoordinates> coordinates = compute_isoline_coordinates(*m_Hierarchy);
        ThermProgress steps(progress, m_Hierarchy->F.cols());
        auto segments = std::make_unique<Lines>();
        for (std::uint32_t f = 0; f < m_Hierarchy->F.cols(); ++f) {
            for (const std::size_t family : {0, 1}) {
                GMultiLine line = IsolineIn(*m_Hierarchy, coordinates, f, family, m_Centre);
                if (line.GetPointCount() == 2) segments->Add(new GMultiLine(std::move(line)));
            }
            steps.Progress(1, ProgressMode::Increment);
        }
        if (mergeDistance < 0.0) return segments;

        auto [merged, code] =
            Fusion::MergeMultilines::Compute({Data::Conversion::ToMultilines(*segments),
                                              mergeDistance > 0.0 ? mergeDistance : Math::Utility::s_AbsoluteAccuracy});
        if (code != Fusion::MergeMultilines::ExitCode::Success) return nullptr;
        return std::make_unique<Lines>(Data::Line::MoveToGMultiLineTable(std::move(merged.Multilines)));
    });
}

GPolyhedron* Algorithm::ComputeUVParameterization(Thermometer*) {
    if (!IsPreprocessed()) return nullptr;
    const MultiResolutionHierarchy& hierarchy = *m_Hierarchy;
    // The solver has moved the stray points of a cloud far away.
    const MatrixXf& places = hierarchy.F.empty() ? m_InputMatrices->V : hierarchy.positions[0];
    std::unique_ptr<GPolyhedron> mesh(Convert(hierarchy.F, places, m_Centre, &hierarchy.edgeToOpposite, nullptr));

    if (m_CarryingInput && !mesh->Triangles.empty()) Data::Surface::CarryOver(*m_CarryingInput, *mesh);
    float lowest = std::numeric_limits<float>::max(), highest = -lowest;
    for (std::uint32_t v = 0; v < hierarchy.size(); ++v) {
        const Vector3f offset = hierarchy.positions[0][v] - hierarchy.positionField[0][v];
        const Vector3f &q = hierarchy.orientationField[0][v], t = cross(hierarchy.normals[0][v], q);
        const float value = std::max(std::abs(dot(offset, q)), std::abs(dot(offset, t))) / hierarchy.scale;
        lowest = std::min(lowest, value);
        highest = std::max(highest, value);
        mesh->Vertices[v]->Colour.SetValueFloat(value);
    }
    mesh->SetType(GPolyhedron::FloatValue);
    mesh->SetGradientRange(lowest, highest);
    return mesh.release();
}

GPolyhedron* Algorithm::Convert(const MatrixXu& F, const MatrixXf& V, const GPointDouble& centre,
                                const VectorXu* oppositeEdges, const VertexSet* faces) {
    auto mesh = std::make_unique<GPolyhedron>();
    std::vector<MeshVertex*> vertices(V.size());
    const auto vertexOf = [&](std::uint32_t v) {
        if (!vertices[v]) mesh->Vertices.RecordNewElm(vertices[v] = new MeshVertex(centre + ToDouble(V[v])));
        return vertices[v];
    };
    std::vector<Triangle*> triangles(F.cols());
    const auto convert = [&](std::uint32_t f) {
        const std::array corners{vertexOf(F(0, f)), vertexOf(F(1, f)), vertexOf(F(2, f))};
        mesh->InsertInTable(triangles[f] = new Triangle(corners[0], corners[1], corners[2]));
    };
    if (faces) {
        for (const std::uint32_t f : *faces) convert(f);
    } else {
        for (std::uint32_t v = 0; v < V.size(); ++v) vertexOf(v);
        for (std::uint32_t f = 0; f < F.cols(); ++f) convert(f);
    }

    if (oppositeEdges) {
        for (std::uint32_t e = 0; e < 3 * F.cols(); ++e) {
            const std::uint32_t beyond = (*oppositeEdges)[e] / 3;  // of INVALID: beyond all triangles
            if (triangles[e / 3] && beyond < triangles.size()) triangles[e / 3]->Neighbor[e % 3] = triangles[beyond];
        }
    } else {
        mesh->BadLinkRepair(true);
    }
    return mesh.release();
}

}  // namespace kyl::Algo::FieldRemesher
