// What the remesher makes of its solved fields. The work is done in extraction/; here it becomes the library's meshes
// and polylines, in the caller's coordinates.
#include "kyl/algo/fieldremesher/Algorithm_internal.h"
#include "kyl/algo/fieldremesher/extraction/GraphExtension_internal.h"
#include "kyl/algo/fieldremesher/extraction/Isolines_internal.h"
#include "kyl/algo/fieldremesher/extraction/NetworkLines_internal.h"
#include "kyl/algo/fieldremesher/field/Hierarchy_internal.h"
#include "kyl/algo/fieldremesher/NetworkMesh_internal.h"
#include "kyl/data/line/GMultiLine.h"
#include "kyl/data/line/MergeMultilines.h"
#include "kyl/data/line/Multiline.h"
#include "kyl/data/line/MultilineTables.h"
#include "kyl/data/line/ToMultilines.h"
#include "kyl/data/surface/attribute/CarriedData_internal.h"
#include "kyl/data/surface/DoubledMesh_internal.h"
#include "kyl/data/surface/GPolyhedron.h"
#include "kyl/data/surface/Mesh.h"
#include "kyl/foundation/Algorithm.h"

namespace kyl::Algo::FieldRemesher {
namespace {

using General::ThermProgress;
using Lines = IAlgorithm::Lines;

// Of the progress of the operations that need the network.
constexpr double NetworkShare = 0.75, ExtensionShare = 0.1, TracingShare = 0.15;

// The result of the work, for the caller to own; null after an exception.
template <class Work>
auto ResultOrNull(const Work& work) {
    // The work returns a unique pointer, so whatever it has built is freed if it throws. Ownership
    // passes to the caller only here, at the very end.
    return RunAlgorithm(nullptr, work).release();
}

// Shared by ExtractNetworkGraph and ExtractConsensusEdges, so that both read the fields with the
// same symmetries.
GraphOptions GraphOptionsOf(const IAlgorithm::Options& options) {
    return {.rotationalSymmetry = options.RotationalSymmetry,
            .positionalSymmetry = options.PositionalSymmetry,
            .deterministic = options.Deterministic};
}

// Used for the extraction and again when ExtractMesh dissolves patches: both must make their faces
// by the same rules.
FaceOptions FaceOptionsOf(const IAlgorithm::Options& options) {
    return {.fillHoles = options.FillHoles,
            .pureQuad = options.PureQuad,
            .smoothIterations = options.SmoothIterations,
            .removeNonManifold = options.RemoveNonManifold};
}

// Where a lattice coordinate passes 0 on the sides of triangle f. The triangles are half a lattice step long at most,
// so a coordinate beyond that belongs to another line.
GMultiLine IsolineIn(const MultiResolutionHierarchy& hierarchy, const std::vector<LatticeCoordinates>& coordinates,
                     std::uint32_t f, std::size_t family, const GPointDouble& centre) {
    const MatrixXu& F = hierarchy.F;
    GMultiLine line;
    for (std::uint32_t e = 3 * f; e < 3 * f + 3; ++e) {
        // The coordinates are stored per corner, not per vertex, so both values are taken from
        // corners of the same triangle.
        const double a = coordinates[e][family], b = coordinates[F.next(e)][family];
        // A zero counts where a side starts, not where it ends, so a line through a corner isn't
        // recorded twice. Corners at 0, 0.2 and -0.3 give one point at the first corner and one on
        // the second side; the third side ends at the zero and gives none.
        if (std::abs(a) > 0.5 || std::abs(b) > 0.5 || !((a >= 0.0 && b < 0.0) || (a <= 0.0 && b > 0.0))) continue;
        // From 0.2 to -0.3 this is 0.2 / 0.5 = 0.4 of the way. The divisor can't be 0, since the
        // test above lets through only values that differ.
        const double t = a / (a - b);
        const GVector3 from = ToDouble(hierarchy.positions[0][F.from(e)]),
                       to = ToDouble(hierarchy.positions[0][F.to(e)]);
        line.InsertLast(centre + (from * (1.0 - t) + to * t), 0.0);
    }
    return line;
}

}  // namespace

bool Algorithm::ExtractNetworkGraph(Thermometer* progress) {
    return IsPreprocessed() && RunAlgorithm(false, [&] {
               FieldRemesherProgress bar(progress);
               // The new graph is complete before it replaces the old one, so an exception leaves
               // the old one usable. The search tree may be null here.
               m_ExtractedGraph = std::make_unique<NetworkGraph>(
                   run_extraction(*m_Hierarchy, m_Bvh.get(), m_CreaseVertices, GraphOptionsOf(m_Options),
                                  FaceOptionsOf(m_Options), &bar));
               return true;
           });
}

GPolyhedron* Algorithm::ExtractMesh(Thermometer* progress) {
    // With a positional symmetry of 4 there is no mesh to be had, even if a graph has been
    // extracted.
    if (!IsPreprocessed() || m_Options.PositionalSymmetry == 4) return nullptr;
    return ResultOrNull([&]() -> std::unique_ptr<GPolyhedron> {
        ProgressStages stages(progress, {NetworkShare, 1.0 - NetworkShare});
        // The stage is taken even when the graph is already there; otherwise the next call of Next
        // would give the mesh the share of the extraction.
        Thermometer* const extraction = stages.Next();
        if (!m_ExtractedGraph && !ExtractNetworkGraph(extraction)) return nullptr;
        const NetworkGraph& network = *m_ExtractedGraph;
        const MultiResolutionHierarchy& hierarchy = *m_Hierarchy;
        std::unique_ptr<GPolyhedron> mesh;
        if (hierarchy.F.empty()) {
            mesh = MeshOfNetwork(network, stages.Next());
        } else {
            // Converted with a zero centre, because the network is still relative to the centroid.
            // The result is moved to the caller's place further down.
            const std::unique_ptr<GPolyhedron> input(
                Convert(hierarchy.F, hierarchy.positions[0], {}, &hierarchy.edgeToOpposite, nullptr));
            const auto dissolve = [&](const std::vector<bool>& marked) {
                return with_patches_dissolved(network.Patches, hierarchy, marked, m_Bvh.get(),
                                              FaceOptionsOf(m_Options));
            };
            mesh = SoundMeshOfNetwork(network, *input, hierarchy.scale, dissolve, stages.Next());
        }
        if (!mesh) return nullptr;
        *mesh += GVector3(m_Centre);
        // The kept input is in the caller's coordinates, so the mesh must have been moved there
        // before the two are matched.
        if (m_CarryingInput) Data::Surface::CarryOver(*m_CarryingInput, *mesh);
        if (!m_Copies) return mesh;
        // Comes last, so that the second copy is made from a mesh that is already in place and has
        // its carried data.
        Mesh both = Data::Surface::Details::JoinCopies(Mesh(std::move(mesh)), *m_Copies);
        return std::make_unique<GPolyhedron>(std::move(both.Convert()));
    });
}

Lines* Algorithm::ExtractEdges(const GPolyhedron* mesh, Lines* borderEdges, Lines* outerEdges, Thermometer* progress) {
    if (!IsPreprocessed()) return nullptr;
    return ResultOrNull([&]() -> std::unique_ptr<Lines> {
        ProgressStages stages(progress, {NetworkShare, ExtensionShare, TracingShare});
        Thermometer* const extraction = stages.Next();
        if (!m_ExtractedGraph && !ExtractNetworkGraph(extraction)) return nullptr;

        std::optional<Surface> surface;
        StopGauge onlyForStop(progress);
        // The mesh and the curves are both in the caller's coordinates, and so is this surface;
        // the graph isn't, which is why the tracing also gets the centre.
        if (mesh) surface.emplace(*mesh, m_Hierarchy->scale, m_CurveConstraints, m_CurveDistanceRatio, &onlyForStop);

        Thermometer* const extension = stages.Next();
        // Borders are sorted out only if the caller asks for them and the mesh has contours.
        // Otherwise the lines are those of LinesOnMesh.
        const bool wantsBorders = (borderEdges || outerEdges) && surface && !surface->Contours.empty();
        // The extended graph replaces the member, so a later call doesn't extend it a second time.
        // If the extension yields null, the graph stays as it is, and the test of IsExtended below
        // chooses LinesOnMesh.
        if (wantsBorders && !m_ExtractedGraph->IsExtended) {
            // With an edge length of 4, the extension reaches 8.8.
            constexpr double Reach = 2.2;  // in edge lengths: a gap of two cells, and a little more
            if (auto extended = ExtendGraph(*m_ExtractedGraph, Reach * m_Hierarchy->scale, extension))
                m_ExtractedGraph = std::move(extended);
        }

        const TracedNetwork traced = surface ? TraceNetwork(*m_ExtractedGraph, m_Centre, *surface, stages.Next())
                                             : StraightNetwork(*m_ExtractedGraph, m_Centre);
        SortedLines lines = wantsBorders && m_ExtractedGraph->IsExtended
                                ? SortAtBorders(traced, m_ExtractedGraph->F, surface->Contours)
                                : LinesOnMesh(traced);
        // The caller's tables are written only now, so a failure further up leaves them untouched.
        if (borderEdges) *borderEdges = std::move(lines.Border);
        if (outerEdges) *outerEdges = std::move(lines.Outer);
        return std::make_unique<Lines>(std::move(lines.Interior));
    });
}

Lines* Algorithm::ExtractConsensusEdges(Thermometer* progress) {
    if (!IsPreprocessed()) return nullptr;
    return ResultOrNull([&] {
        // Works on a graph of its own and neither needs nor changes m_ExtractedGraph.
        const LatticeGraph graph = extract_graph(*m_Hierarchy, m_CreaseVertices, GraphOptionsOf(m_Options));
        const auto pointOf = [&](std::uint32_t v) { return m_Centre + ToDouble(graph.positions[v]); };
        ThermProgress steps(progress, double(graph.adjacency.size()));
        auto lines = std::make_unique<Lines>();
        for (std::uint32_t v = 0; v < graph.adjacency.size(); ++v) {
            // A link that is listed at both of its ends is drawn from the lower one: 3 to 7 is
            // added at vertex 3 and passed over at vertex 7.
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
        // A cloud has no triangles, so no segments arise from it.
        ThermProgress steps(progress, m_Hierarchy->F.cols());
        auto segments = std::make_unique<Lines>();
        for (std::uint32_t f = 0; f < m_Hierarchy->F.cols(); ++f) {
            for (const std::size_t family : {0, 1}) {
                GMultiLine line = IsolineIn(*m_Hierarchy, coordinates, f, family, m_Centre);
                // A line that crosses the triangle has two points. One that merely touches a
                // corner leaves a single point, which is no segment.
                if (line.GetPointCount() == 2) segments->Add(new GMultiLine(std::move(line)));
            }
            steps.Progress(1, ProgressMode::Increment);
        }
        // A negative distance asks for the loose segments, one for each triangle and family. With
        // 0 they are merged within the library's accuracy, and with more than 0 within that
        // distance.
        if (mergeDistance < 0.0) return segments;

        auto [merged, code] =
            Fusion::MergeMultilines::Compute({Data::Conversion::ToMultilines(*segments),
                                              mergeDistance > 0.0 ? mergeDistance : Math::Utility::s_AbsoluteAccuracy});
        // A failed merge gives null, not the unmerged segments.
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

    // Carried over first, so that the values set below have the last word on the vertices. The
    // points of a cloud have no triangles to carry anything onto.
    if (m_CarryingInput && !mesh->Triangles.empty()) Data::Surface::CarryOver(*m_CarryingInput, *mesh);
    float lowest = std::numeric_limits<float>::max(), highest = -lowest;
    for (std::uint32_t v = 0; v < hierarchy.size(); ++v) {
        const Vector3f offset = hierarchy.positions[0][v] - hierarchy.positionField[0][v];
        const Vector3f &q = hierarchy.orientationField[0][v], t = cross(hierarchy.normals[0][v], q);
        // How far the vertex is from its lattice position, in edge lengths, along the worse of the
        // two lattice directions. Offsets of 0.6 and -1 at a scale of 4 give 0.25.
        const float value = std::max(std::abs(dot(offset, q)), std::abs(dot(offset, t))) / hierarchy.scale;
        lowest = std::min(lowest, value);
        highest = std::max(highest, value);
        // Relies on Convert, called without faces, to make a vertex for each entry of V in the
        // same order.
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
        // Made on first use, so triangles share their vertices, and with a choice of faces the
        // unused ones never come into being. Their order is then that of first use, not that of V.
        if (!vertices[v]) mesh->Vertices.RecordNewElm(vertices[v] = new MeshVertex(centre + ToDouble(V[v])));
        return vertices[v];
    };
    // Stays null for a triangle that isn't among the chosen faces, which the linking below depends
    // on.
    std::vector<Triangle*> triangles(F.cols());
    const auto convert = [&](std::uint32_t f) {
        const std::array corners{vertexOf(F(0, f)), vertexOf(F(1, f)), vertexOf(F(2, f))};
        mesh->InsertInTable(triangles[f] = new Triangle(corners[0], corners[1], corners[2]));
    };
    if (faces) {
        for (const std::uint32_t f : *faces) convert(f);
    } else {
        // All vertices come before the triangles, so their indices match those of V, and one
        // without a triangle keeps its place.
        for (std::uint32_t v = 0; v < V.size(); ++v) vertexOf(v);
        for (std::uint32_t f = 0; f < F.cols(); ++f) convert(f);
    }

    if (oppositeEdges) {
        for (std::uint32_t e = 0; e < 3 * F.cols(); ++e) {
            const std::uint32_t beyond = (*oppositeEdges)[e] / 3;  // of INVALID: beyond all triangles
            // Side e belongs to triangle e / 3: if side 7 faces side 3, triangle 2 gets triangle 1
            // as its neighbour 1. Where the triangle beyond was left out, the neighbour is null,
            // as at a border.
            if (triangles[e / 3] && beyond < triangles.size()) triangles[e / 3]->Neighbor[e % 3] = triangles[beyond];
        }
    } else {
        mesh->BadLinkRepair(true);
    }
    return mesh.release();
}

}  // namespace kyl::Algo::FieldRemesher
