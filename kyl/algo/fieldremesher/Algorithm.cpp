// The remesher up to its solved fields. The solver in field/ works in single precision, so the input is copied with its
// centroid as the origin.
#include "kyl/algo/fieldremesher/Algorithm.h"

#include "kyl/algo/approximation/MultilineTangentMeanOnPoint.h"
#include "kyl/algo/fieldremesher/Algorithm_internal.h"
#include "kyl/algo/fieldremesher/field/FieldOptimizer_internal.h"
#include "kyl/algo/fieldremesher/field/NormalSides_internal.h"
#include "kyl/algo/fieldremesher/field/Preprocessing_internal.h"
#include "kyl/data/cloud/CloudRange.h"
#include "kyl/data/cloud/filter/CloudNormals_internal.h"
#include "kyl/data/cloud/GCloud.h"
#include "kyl/data/line/GMultiLine.h"
#include "kyl/data/line/Multiline.h"
#include "kyl/data/line/ResampleMultiline.h"
#include "kyl/data/surface/attribute/CarriedData_internal.h"
#include "kyl/data/surface/DoubledMesh_internal.h"
#include "kyl/data/surface/GPolyhedron.h"
#include "kyl/data/surface/GPolyhedron2.h"
#include "kyl/data/surface/Mesh.h"
#include "kyl/data/surface/repair/SeparateFans_internal.h"
#include "kyl/foundation/Algorithm.h"

namespace kyl::Algo::FieldRemesher {
namespace {

using Data::Surface::Details::MeshCopies;
using General::ThermProgress;

// Preprocess hands this share to ToMatrices and the remaining 0.75 to PreprocessMatrices. A mesh
// splits its quarter evenly between triangles and vertices; a cloud uses 0.05 for its points and
// 0.2 for the sides of their normals.
constexpr double ConversionShare = 0.25;  // of the progress of Preprocess
constexpr double PointsShare = 0.05;  // of that, too: the points of a cloud are soon copied, and their normals turned
// In edge lengths.
constexpr double CurveSampleSpacing = 0.25;
// At a scale of 4, the samples of a curve are at most 1 apart and each reaches 2, so the reaches
// of neighbouring samples overlap and leave no gap along the curve.
constexpr float CurveReach = 0.5f;             // in edges: no vertex farther off is held to a curve
constexpr double LargestCurveDistance = 0.45;  // below a half, so that only one row of vertices moves onto a curve

// Null when a point has no normal, or isn't finite.
std::unique_ptr<InputMatrices> ToMatrices(const GCloud& cloud, const GPointDouble& centre, Thermometer* progress) {
    using Data::Cloud::EstimatedNormal;
    constexpr unsigned short Smoothed = 1;
    // The normals are estimated with the octree. A cloud without one gives null, and Preprocess
    // then returns false with its members unchanged.
    const auto* const octree = Data::Cloud::FindOctree(&cloud);
    if (!octree) return nullptr;

    Thermometer gauge(PointsShare, progress);
    ThermProgress steps(&gauge, cloud.GetNumber());
    auto input = std::make_unique<InputMatrices>();
    input->V.reserve(cloud.GetNumber());
    input->N.reserve(cloud.GetNumber());
    Flags hasSide;
    for (const PointInfo& point : Data::Cloud::CloudRange(cloud, Data::Cloud::Component::CloudPointInfo())) {
        const Matrix3x4& frame = point.Subset->GetMatrix();
        GVector3 normal;
        const short kind =
            Data::Cloud::GetEstimatedNormalType0or1(frame, point.Point, octree, Smoothed, normal, nullptr);
        if (kind <= EstimatedNormal::None || !ToFloat(normal).isFinite()) return nullptr;
        // The centre is subtracted in double precision, before the rounding: near 100000 a float
        // resolves only about 0.008, and fine detail would be lost.
        input->V.push_back(ToFloat(frame * GPointDouble(*point.Point) - centre));
        input->N.push_back(ToFloat(normal));
        // A finite double can still overflow to infinity as a float, so the converted point is
        // tested.
        if (!input->V.back().isFinite()) return nullptr;
        // Without a known normal of its voxel, the point counts as having no settled side. V, N
        // and hasSide grow together, so that one index means the same point in all three.
        const auto voxel = Data::Cloud::GetKnownVoxelNormal(*octree, point);
        hasSide.push_back(voxel && voxel->IsOriented);
        steps.Progress(1, ProgressMode::Increment);
    }
    gauge.ReInitChild(ConversionShare - PointsShare, ThermoShare::OfWhole);
    unify_normal_sides(input->V, input->N, hasSide, &gauge);
    return input;
}

// Sheets may only touch at a vertex or an edge. For the solver, neighbours are what shares vertices: so each fan of
// linked triangles gets a vertex of its own, in the same place.
void SeparateFans(const GPolyhedron& mesh, InputMatrices& input) {
    // Corner k of triangle f has the number 3f + k, and the sets are over these numbers. So a fan
    // is named by one of its corners, and vertexOfFan needs no more entries than there are
    // corners.
    const Collection::DisjointSets fans = Data::Surface::Details::FindLinkedFans(mesh);
    Flags isTaken(input.V.size());
    VectorXu vertexOfFan(input.F.size(), INVALID);
    for (std::uint32_t corner = 0; corner < input.F.size(); ++corner) {
        // The corner is read here before the end of the loop overwrites it, so v is still a vertex
        // of the mesh and within isTaken, which doesn't grow with V.
        const std::uint32_t fan = fans.find(corner), v = input.F.from(corner);
        if (vertexOfFan[fan] == INVALID) {
            vertexOfFan[fan] = v;
            // The first fan at a vertex keeps it, and a later one gets a copy at the end of V and
            // N. With the triangles (0, 1, 2) and (0, 3, 4), corner 0 keeps vertex 0; corner 3
            // finds it taken and becomes vertex 5.
            if (std::exchange(isTaken[v], 1)) {
                vertexOfFan[fan] = std::uint32_t(input.V.size());
                input.V.push_back(Vector3f(input.V[v]));
                input.N.push_back(Vector3f(input.N[v]));
            }
        }
        input.F(corner % 3, corner / 3) = vertexOfFan[fan];
    }
}

// The indices of the mesh's tables become those of the matrices. The fans are separated last, as
// the copies they need are appended behind the vertices of the mesh.
std::unique_ptr<InputMatrices> ToMatrices(const GPolyhedron& mesh, const GPointDouble& centre, Thermometer* progress) {
    Thermometer gauge(ConversionShare / 2, progress);
    ThermProgress steps(&gauge, mesh.Triangles.size());
    auto input = std::make_unique<InputMatrices>();
    input->F.resizeCols(mesh.Triangles.size());
    for (const Triangle* triangle : mesh.Triangles) {
        // The corners refer to vertices by TableIndex, so the loop below must fill V and N in the
        // order of the vertex table.
        for (int k = 0; k < 3; ++k) input->F(k, triangle->TableIndex) = triangle->Vertex[k]->TableIndex;
        steps.Progress(1, ProgressMode::Increment);
    }

    gauge.ReInitChild(ConversionShare / 2, ThermoShare::OfWhole);
    ThermProgress vertexSteps(&gauge, mesh.Vertices.size());
    input->V.reserve(mesh.Vertices.size());
    input->N.reserve(mesh.Vertices.size());
    for (const MeshVertex* vertex : mesh.Vertices) {
        input->V.push_back(ToFloat(vertex->Position - centre));
        input->N.push_back(ToFloat(vertex->GetCompressedNormal()));
        vertexSteps.Progress(1, ProgressMode::Increment);
    }
    SeparateFans(mesh, *input);
    return input;
}

// Constrains the corners of the nearest triangle, or the nearest point of a cloud. The search tree is over level 0.
void ConstrainNear(MultiResolutionHierarchy& hierarchy, const BVH& finest, const Vector3f& p, const Vector3f& tangent) {
    constexpr float NoDirection = 1e-5f;  // what rounding leaves of a tangent that runs along the normal
    const auto constrain = [&](std::uint32_t v) {
        // A constraint needs a direction within the surface, so the part of the tangent along the
        // vertex normal is taken out. Where nothing but rounding remains, normalizing would give
        // an arbitrary direction, and the vertex is left free.
        const Vector3f along = tangential(tangent, hierarchy.normals[0][v]);
        if (std::max({std::abs(along.x), std::abs(along.y), std::abs(along.z)}) > NoDirection)
            hierarchy.constrain(v, p, along.normalized());
    };
    // A hierarchy without triangles comes from a cloud. The query then looks for points, and its
    // answer is a vertex; otherwise it is a column of F.
    const bool isCloud = hierarchy.F.empty();
    float radius = CurveReach * hierarchy.scale;
    const std::int32_t nearest = finest.nearest_query(p, radius, isCloud);
    // Negative when nothing lies within reach: this part of the curve runs too far from the
    // surface to hold any vertex.
    if (nearest < 0) return;
    if (isCloud) return constrain(std::uint32_t(nearest));
    for (const std::uint32_t corner : hierarchy.F.col(std::size_t(nearest))) constrain(corner);
}

// False when it fails. A curve without length keeps the points that it has.
bool Resample(Multiline& curve, double spacing) {
    using Resampling = Deformation::ResampleMultilineBySegmentLength;
    Resampling::InOut inOut{curve};
    return Resampling::Compute({spacing}, inOut) != Resampling::ExitCode::UnexpectedError;
}

void ConstrainAlong(MultiResolutionHierarchy& hierarchy, const BVH& finest, const Multiline& samples,
                    const GPointDouble& centre) {
    for (unsigned i = 0; i < samples.GetPointCount(); ++i) {
        const GVector3 tangent = Approximation::MultilineTangentMeanOnPoint::Compute({samples, i, 0.0, false}).Output;
        const Vector3f p = ToFloat(samples[i] - centre);
        // A sample that isn't finite in single precision is passed over; the rest of the curve
        // still constrains.
        if (p.isFinite()) ConstrainNear(hierarchy, finest, p, ToFloat(tangent));
    }
}

}  // namespace

IAlgorithm* IAlgorithm::Builder::Build() const { return new Algorithm(Options); }

Algorithm::Algorithm() = default;
Algorithm::Algorithm(const Options& options) : m_Options(options) {}
// Defined here, where the types that the header only declares are complete: the unique pointers
// need that to delete what they own.
Algorithm::~Algorithm() = default;

bool Algorithm::Preprocess(const GCloud& cloud, Thermometer* progress) {
    // The first argument is the result after an exception, so a caller sees false instead.
    return RunAlgorithm(false, [&] {
        GPointDouble centre;
        cloud.GetCentroid(centre);
        std::unique_ptr<InputMatrices> input = ToMatrices(cloud, centre, progress);
        if (!input || input->V.empty()) return false;
        PreprocessMatrices(std::move(input), centre, progress);
        // What belongs to an earlier mesh goes only after PreprocessMatrices has succeeded. If
        // that throws, the former input keeps its companions; if they stayed after a success,
        // ExtractMesh would apply them to the cloud.
        m_CarryingInput.reset();
        m_Copies.reset();
        return true;
    });
}

bool Algorithm::Preprocess(const GPolyhedron& mesh, Thermometer* progress) {
    return RunAlgorithm(false, [&] {
        if (mesh.Triangles.empty()) return false;
        const Mesh oriented = Data::Surface::GPolyhedron2::OrientedAlike(mesh);  // files may have triangles turned over
        std::unique_ptr<MeshCopies> copies;
        // Of a mesh that is there twice, only the first copy is remeshed. ExtractMesh makes the
        // second again from what is kept in m_Copies.
        if (auto found = Data::Surface::Details::SplitCopies(oriented))
            copies = std::make_unique<MeshCopies>(std::move(*found));
        const GPolyhedron& input = copies ? copies->First.Convert() : oriented.Convert();
        const GPointDouble centre = input.GetCentroid();
        // Copied before the members change, since copying may throw. After PreprocessMatrices only
        // pointers are moved.
        auto carrying = Data::Surface::HasCarriedData(input)
                            ? std::make_unique<GPolyhedron>(input, /*withOptimStruct=*/false)
                            : nullptr;
        PreprocessMatrices(ToMatrices(input, centre, progress), centre, progress);
        m_CarryingInput = std::move(carrying);
        m_Copies = std::move(copies);
        return true;
    });
}

void Algorithm::PreprocessMatrices(std::unique_ptr<InputMatrices> input, const GPointDouble& centre,
                                   Thermometer* progress) {
    Thermometer gauge(1.0 - ConversionShare, progress);
    FieldRemesherProgress bar(&gauge);
    const PreprocessSettings settings{.rotationalSymmetry = m_Options.RotationalSymmetry,
                                      .positionalSymmetry = m_Options.PositionalSymmetry,
                                      .resolution = {.scale = float(m_Options.Scale)},
                                      .creaseAngle = m_Options.CreaseAngle,
                                      .alignToBoundaries = m_Options.AlignToBoundaries,
                                      .smoothIterations = m_Options.SmoothIterations,
                                      .neighborCount = m_Options.KnnPoints,
                                      .deterministic = m_Options.Deterministic};
    PreprocessedInput prepared = preprocess_input(input->F, input->V, input->N, settings, &bar);

    // Nothing throws from here on: the members change together or not at all.
    input->BoundingBox = prepared.bounds;
    m_Centre = centre;
    m_Bvh = std::move(prepared.bvh);
    m_InputMatrices = std::move(input);
    m_Hierarchy = std::move(prepared.hierarchy);
    m_CreaseVertices = std::move(prepared.creases);
    // The graph and the curves belong to the hierarchy just replaced. Curve constraints must
    // therefore be set again after each Preprocess.
    m_ExtractedGraph.reset();
    m_CurveConstraints.DeleteAll();
    m_CurveDistanceRatio = 0.0;
}

// The tree is complete before it is assigned, so a failure leaves the former one in place.
bool Algorithm::BuildBvh(Thermometer* progress) {
    return m_InputMatrices && RunAlgorithm(false, [&] {
               FieldRemesherProgress bar(progress);
               const InputMatrices& input = *m_InputMatrices;
               m_Bvh = build_bvh(input.F, input.V, input.N, input.BoundingBox, &bar);
               return true;
           });
}

bool Algorithm::SetCurveConstraints(const Collection::TableSimpleOf<GMultiLine>& curves, double distanceRatio,
                                    Thermometer*) {
    if (!IsPreprocessed()) return false;
    // No curves means no change: constraints set earlier stay in force.
    if (curves.empty()) return true;
    return RunAlgorithm(false, [&] {
        MultiResolutionHierarchy& hierarchy = *m_Hierarchy;
        // The triangles of a subdivided mesh are no longer those of the input, and need a search tree of their own.
        std::unique_ptr<BVH> ofSubdivided;
        if (hierarchy.F.size() != m_InputMatrices->F.size())
            ofSubdivided = build_bvh(hierarchy.F, hierarchy.positions[0], hierarchy.normals[0],
                                     m_InputMatrices->BoundingBox, nullptr);
        else if (!m_Bvh && !BuildBvh(nullptr))
            return false;

        // The curves are kept as given, in the caller's coordinates, for ExtractEdges. The
        // resampled ones serve only to find vertices and are dropped at the end.
        Lines copies;
        copies.Reserve(curves.size());
        std::vector<Multiline> samples;
        for (const GMultiLine* curve : curves) {
            if (!curve) continue;
            copies.Add(new GMultiLine(*curve));
            if (!Resample(samples.emplace_back(GMultiLine(*curve)), CurveSampleSpacing * hierarchy.scale)) return false;
        }

        // The old constraints are cleared once the search tree and all samples are ready, so a
        // curve that can't be resampled leaves them as they were.
        hierarchy.clear_constraints();
        for (const Multiline& ofCurve : samples)
            ConstrainAlong(hierarchy, ofSubdivided ? *ofSubdivided : *m_Bvh, ofCurve, m_Centre);
        // The samples constrain level 0 alone, so this has to follow the last of them.
        hierarchy.propagate_constraints(m_Options.RotationalSymmetry, m_Options.PositionalSymmetry);
        m_CurveConstraints = std::move(copies);
        // A ratio of 0.8 becomes 0.45; one of -1, or one that isn't a number, fails the comparison
        // and becomes 0.
        m_CurveDistanceRatio = distanceRatio > 0.0 ? std::min(distanceRatio, LargestCurveDistance) : 0.0;
        return true;
    });
}

bool Algorithm::Compute(Thermometer* progress) {
    if (!IsPreprocessed()) return false;
    return RunAlgorithm(false, [&] {
        FieldRemesherProgress bar(progress);
        // The fields are solved in place in the hierarchy, where the extractions read them. Curve
        // constraints have to be set before this to take part.
        optimize_fields(*m_Hierarchy, m_Options.RotationalSymmetry, m_Options.PositionalSymmetry,
                        m_Options.Extrinsic != 0, &bar);
        return true;
    });
}

}  // namespace kyl::Algo::FieldRemesher
