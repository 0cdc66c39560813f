// The mesh is the Delaunay triangulation of the points' directions, with each vertex at its point. That needs no
// tetrahedra, and however the distances jump, no triangle turns its back on the centre.
//
// The auxiliary vertices with which the triangulation starts tell the sky from the scene: where two are still
// neighbours at the end, no point lies between them. They go with their triangles, and leave a hole.
#include "kyl/algo/reconstruction/spherical/SphericalMeshingEngine.h"

#include <algorithm>
#include <array>
#include <cmath>
#include <new>

#include "kyl/algo/reconstruction/spherical/SphereTriangulation_internal.h"
#include "kyl/algo/reconstruction/spherical/SphericalExtraction_internal.h"
#include "kyl/data/cloud/CloudOctree_internal.h"
#include "kyl/data/cloud/GCloud.h"
#include "kyl/data/cloud/PointCloud.h"
#include "kyl/data/cloud/storage/GCloudSubset.h"
#include "kyl/data/surface/GPolyhedron.h"
#include "kyl/data/surface/ScratchOf.h"
#include "kyl/foundation/Algorithm.h"
#include "kyl/foundation/Exceptions.h"
#include "kyl/foundation/ThrowIfStopped_internal.h"
#include "kyl/partition/CoarseToFine_internal.h"
#include "kyl/partition/VoxBaseMulti.h"
#include "kyl/platform/Progress.h"

namespace kyl::Algo::Reconstruction {

using Details::SphereTriangulation;
using Math::Utility::s_AbsoluteAccuracy;
using Selection::Details::iS3_AlphaShapeTri;

namespace {

// Radians. Directions that are nearer can't be told from rounding: their unit vectors bulge by 1e-14 only.
constexpr double SameDirection = 1e-7;

// SurfaceDistance counts by its absolute value, and 0 turns its test off. TriangleBudget is in
// faces of the sphere, those at auxiliary vertices included.
struct Settings {
    GPointDouble Center;
    double SamplingDistance, SurfaceDistance;
    std::uint64_t TriangleBudget;
};

// Inserts one point, or drops it if it adds nothing to the face that its direction falls into.
// Only the three corners of that face are compared, and of two points that are too near, the one
// offered first stays.
void Offer(const GPointDouble& p, const Settings& settings, SphereTriangulation& sphere) {
    GVector3 ray = p - settings.Center;
    const double distance = ray.Normalize();
    // Negated so that NaN is turned away too. At the centre itself there is no direction to
    // insert.
    if (!(distance > s_AbsoluteAccuracy) || !std::isfinite(distance)) return;
    const GPointDouble direction = GPointDouble() + ray;
    const std::uint32_t face = sphere.Locate(direction);

    std::array<GPointDouble, 3> places;
    bool isReal = true;
    for (int k = 0; k < 3; ++k) {
        SphereTriangulation::Vertex& corner = sphere.Vertices[sphere.Faces[face].Corner[k]];
        // This is the chord, 2 * sin(angle / 2), which equals the angle where it is small enough
        // to matter.
        const double angle = (corner.Direction - direction).Length();
        if (corner.IsAuxiliary) {
            // The real point takes over the auxiliary vertex. The direction stays as it was, so no
            // face has to change.
            if (angle < SameDirection) return void(corner = {corner.Direction, p});
            isReal = false;
        } else if (angle < SameDirection || angle * distance < s_AbsoluteAccuracy ||
                   (corner.Place - p).Length() < 0.5 * settings.SamplingDistance) {
            // Points on one ray, or too close sideways, can't both be vertices. With a spacing of
            // 0.6 a point within 0.3 of a corner goes as well; with 0 that last condition never
            // holds.
            return;
        }
        places[k] = corner.Place;
    }
    if (isReal && settings.SurfaceDistance != 0.0) {
        const GVector3 normal = Cross(places[1] - places[0], places[2] - places[0]);
        // Compares the distance to the face's plane along the ray, multiplied out so that a ray
        // parallel to the plane divides by nothing; the length of the normal cancels. With a
        // threshold of 0.05, a point 0.03 off the plane is dropped if seen head-on. Seen at 60
        // degrees it is 0.06 off along the ray, and is inserted.
        if (std::abs(Dot(normal, p - places[0])) < std::abs(settings.SurfaceDistance * Dot(normal, ray))) return;
    }
    sphere.Insert({direction, p}, face);
}

// The faces between real vertices, turned to the centre.
std::unique_ptr<GPolyhedron> ToMesh(const SphereTriangulation& sphere) {
    auto mesh = std::make_unique<GPolyhedron>();
    std::vector<MeshVertex*> vertices(sphere.Vertices.size());
    // Makes a vertex when the first face asks for it, so that points whose faces all touch
    // auxiliary vertices don't end up in the mesh without a triangle.
    const auto vertexOf = [&](std::uint32_t i) {
        if (!vertices[i]) {
            auto v = std::make_unique<MeshVertex>(sphere.Vertices[i].Place);
            // The sphere's directions lead away from the centre, those of the mesh lead to the
            // scanner.
            v->ScanningDirectionSet(-GVector3(sphere.Vertices[i].Direction));
            mesh->Vertices.RecordNewElm(v.get());
            vertices[i] = v.release();
        }
        return vertices[i];
    };
    std::vector<Triangle*> triangles(sphere.Faces.size());
    for (std::size_t i = 0; i < triangles.size(); ++i) {
        const auto& corners = sphere.Faces[i].Corner;
        const auto isReal = [&](std::uint32_t v) {
            // None is no index into Vertices, so it has to be tested first.
            return v != SphereTriangulation::None && !sphere.Vertices[v].IsAuxiliary;
        };
        if (!std::ranges::all_of(corners, isReal)) continue;
        // Swapping two corners turns the face over, from outwards to the centre.
        const std::array turned{vertexOf(corners[0]), vertexOf(corners[2]), vertexOf(corners[1])};
        mesh->InsertInTable(triangles[i] = new Triangle(turned[0], turned[1], turned[2]));
    }
    // A second pass, as a neighbour may come later in the table. After the swap, edge 0 runs
    // between the old corners 0 and 2, which was edge 2, and edge 1 stays: hence 2 - k. A face
    // that was left out is null here, which makes a border.
    for (std::size_t i = 0; i < triangles.size(); ++i)
        for (int k = 0; k < 3 && triangles[i]; ++k)
            triangles[i]->Neighbor[k] = triangles[sphere.Faces[i].Neighbor[2 - k]];
    return mesh;
}

PointCloud Thinned(const PointCloud& cloud, double distance, Thermometer* progress) {
    PointCloud thinned;
    const bool isThinned =
        distance > 0.0 && cloud.Convert().ReduceBest(distance, 0.0, thinned.Convert(), progress) == 0;
    return isThinned ? thinned : cloud;  // the insertion keeps half that distance anyway
}

std::unique_ptr<GPolyhedron> MeshAllDirections(const PointCloud& given, const Settings& settings, Thermometer* gauge) {
    // Without a spacing the first stage weighs nothing, but its Next is still taken, or the later
    // stages would get the wrong shares.
    ProgressStages progress(gauge, {settings.SamplingDistance > 0.0 ? 1.5 : 0.0, 1.0, 12.0});
    const PointCloud cloud = Thinned(given, settings.SamplingDistance, progress.Next());
    // Empty rather than null, because ComputeMesh takes null for not meshed yet.
    if (cloud.IsEmpty()) return std::make_unique<GPolyhedron>();

    // The octree only orders the points, from coarse to fine: so each insertion changes few triangles.
    const double leaf = std::min(cloud.ComputeMaxDimension() / 200.0, 0.001);
    // The leaf shrinks with clouds smaller than 0.2: one of 0.1 gets 0.0005.
    const std::unique_ptr<Partition::Octree3D::VoxBaseMulti> octree(CreateOctree(
        cloud.Convert(),
        {.Leaf = leaf, .Flags = Data::Cloud::CloudCore::OctreeFlag::NearCentroid, .Progress = progress.Next()}));
    if (!octree) throw Exception::E_Exception("The cloud has no octree.");

    SphereTriangulation sphere;
    // Each inserted vertex adds two faces, so a budget of 2000 is spent after about 1000
    // insertions.
    General::ThermProgress steps(progress.Next(), double(std::min(cloud.GetPointCount(), settings.TriangleBudget / 2)));
    auto cursor = Partition::Octree3D::CoarseToFine(octree.get(), {.AllPoints = true});
    // Coarse points come first, so stopping at the budget leaves a coarser mesh of the whole
    // scene, not a gap. The last insertion may exceed the budget by two faces, for which Create
    // leaves room.
    for (; !cursor.IsAtEnd() && sphere.Faces.size() <= settings.TriangleBudget; cursor.Next()) {
        steps.Progress(1.0, ProgressMode::Increment);
        const PointInfo& point = cursor.GetCurrent();
        // Points are stored in the frame of their subset; the matrix brings them into that of the
        // centre.
        Offer(point.Subset->GetMatrix() * GPointDouble(*point.Point), settings, sphere);
    }
    // Has to come before ToMesh, which drops each face at an auxiliary vertex and so would leave
    // holes amid real points.
    sphere.DissolveLoneAuxiliaries();
    return ToMesh(sphere);
}

// Works in steps whose results are kept: all points are meshed at the first call, the triangles
// are measured once a criterion or the length range needs it, and each call then copies or
// extracts a mesh from these.
class iS3_MeshSph final : public SphericalMeshingEngine {
public:
    iS3_MeshSph(const PointCloud& cloud, const Settings& settings) : m_Cloud(cloud), m_Settings(settings) {}

    Mesh ComputeMesh(double alpha, double keepLength, double maxLength, double* lengthRange,
                     std::uint32_t minComponentSize, Thermometer* gauge) override {
        ProgressStages progress(gauge, {m_SphereMesh ? 0.0 : 9.0, 1.0});
        Thermometer* const meshing = progress.Next();
        // Assigned only when the meshing has succeeded. After a stop it is still null, and the
        // next call starts afresh.
        if (!m_SphereMesh) m_SphereMesh = MeshAllDirections(m_Cloud, m_Settings, meshing);

        // The plain copy below takes no gauge, so on that way this is the last chance to stop.
        ThrowIfStopped(gauge);
        Thermometer* const extraction = progress.Next();
        // A negative or NaN maxLength counts as no limit. keepLength alone changes nothing.
        const bool keepsAll = alpha == 0.0 && !(maxLength > 0.0) && minComponentSize == 0;
        if (!keepsAll || lengthRange) MeasureTriangles();
        if (lengthRange) std::ranges::copy(m_LengthRange, lengthRange);
        Mesh mesh(keepsAll ? std::make_unique<GPolyhedron>(*m_SphereMesh)
                           : Details::ExtractMesh(*m_SphereMesh, m_Settings.Center, m_Records,
                                                  {alpha, keepLength, maxLength, minComponentSize}, extraction));
        mesh.CountPieces(true);
        return mesh;
    }

private:
    void MeasureTriangles() {
        // One record per triangle means that it is done. An empty mesh returns here as well, with
        // a range of 0 to 0.
        if (m_Records.size() == m_SphereMesh->Triangles.size()) return;
        const Data::Surface::ScratchClaim<Triangle> scratch(*m_SphereMesh);
        // Filled apart and moved at the end, so that an exception leaves the old size and the next
        // call measures again.
        iS3_AlphaShapeTri::Records records;
        iS3_AlphaShapeTri::ComputeInfoOfTriangle(*m_SphereMesh, iS3_AlphaShapeTri::InSpace, m_LengthRange, nullptr,
                                                 records);
        m_Records = std::move(records);
    }

    const PointCloud m_Cloud;
    const Settings m_Settings;
    std::unique_ptr<GPolyhedron> m_SphereMesh;  // null until the first call
    iS3_AlphaShapeTri::Records m_Records;       // of its triangles, once they are needed
    double m_LengthRange[2] = {};
};

}  // namespace

std::unique_ptr<SphericalMeshingEngine> SphericalMeshingEngine::Create(const PointCloud& cloud,
                                                                       const GPointDouble& center,
                                                                       double samplingDistance, double surfaceDistance,
                                                                       std::uint64_t maxTriangleCount) {
    // A sphere with A auxiliary vertices and N points has 2 * (A + N) - 4 faces, 2 * A more than
    // the points alone would give. The caller's count is raised by that much.
    constexpr std::uint64_t ofSphere = 2 * SphereTriangulation::AuxiliaryCount;
    constexpr std::uint64_t most = Collection::NoTableIndex - 3;  // an insertion beyond it still fits a mesh
    // The limit is applied before the addition, so that even the greatest count can't overflow.
    const Settings settings{center, std::max(samplingDistance, 0.0), surfaceDistance,
                            std::min(maxTriangleCount, most - ofSphere) + ofSphere};
    return std::unique_ptr<SphericalMeshingEngine>(new (std::nothrow) iS3_MeshSph(cloud, settings));
}

}  // namespace kyl::Algo::Reconstruction
