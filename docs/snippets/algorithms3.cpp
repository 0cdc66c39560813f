// The examples in the headers of algorithms whose data would take more than a line, or that are stages of others. These
// are only compiled: the parameters are what each expects to be there.
#include "docs/snippets/Samples.h"

#include "kyl/algo/deformation/refine/KylRefine.h"
#include "kyl/algo/designline/DesignLine.h"
#include "kyl/algo/designline/SectionClipping.h"
#include "kyl/algo/designline/SectionResults.h"
#include "kyl/algo/designline/Sections.h"
#include "kyl/algo/designline/SmoothingSpline.h"
#include "kyl/algo/detection/KylDetectLine.h"
#include "kyl/algo/experimental/CloudDensityFilter.h"
#include "kyl/algo/experimental/DefectDetection.h"
#include "kyl/algo/extraction/border/ExtractCloudBordersFromPoints.h"
#include "kyl/algo/extraction/ExtractStripesEndPoints.h"
#include "kyl/algo/extraction/line/ExtractLineSection.h"
#include "kyl/algo/extraction/line/LineSectionOptimisation.h"
#include "kyl/algo/extraction/shape/PlaneGrowth.h"
#include "kyl/algo/extraction/tunnel/ExtractSlice.h"
#include "kyl/algo/extraction/tunnel/ExtractSliceParameters.h"
#include "kyl/algo/extraction/tunnel/legacy/TunnelExtract.h"
#include "kyl/algo/extraction/tunnel/TunnelExtractor.h"
#include "kyl/algo/extraction/whiteline/WhiteLineExtractor.h"
#include "kyl/algo/filter/moving/MovingObjectsFilter.h"
#include "kyl/algo/filter/moving/MovingObjectsFilterOnMobileMappingData.h"
#include "kyl/algo/filter/moving/RayVotes.h"
#include "kyl/algo/fusion/UJoinBridge.h"
#include "kyl/algo/intersection/Camera.h"
#include "kyl/algo/manufacturing/SoftJaw.h"
#include "kyl/algo/meshsimplification/Simplify.h"
#include "kyl/algo/parametrization/SurfaceMesh.h"
#include "kyl/algo/polish/RemeshSharpEdge.h"
#include "kyl/algo/polish/reorganize/ReorganizeAlgo.h"
#include "kyl/algo/reconstruction/cloud/Mesh3DStages.h"
#include "kyl/algo/reconstruction/constraint/ConstrainedDelaunay2D.h"
#include "kyl/algo/reconstruction/constraint/PolyVolumeEdgeInserter.h"
#include "kyl/algo/reconstruction/constraint/TrianglesToRemoveForPath.h"
#include "kyl/algo/reconstruction/hole/FillHole2D.h"
#include "kyl/algo/reconstruction/hole/FillHole3D.h"
#include "kyl/algo/reconstruction/hole/TriangleCreation2D.h"
#include "kyl/algo/reconstruction/spherical/SphericalMeshingEngine.h"
#include "kyl/algo/registration/BestFitPreparation.h"
#include "kyl/algo/section/SectionsAlongCurve.h"
#include "kyl/algo/segmentation/cloud/ExplodeCloudByValues.h"
#include "kyl/algo/stretch/KylStretchMultiLine.h"
#include "kyl/algo/stretch/StretchField.h"
#include "kyl/algo/surveying/axis/HelpLine.h"
#include "kyl/algo/surveying/axis/NeutralAxis.h"
#include "kyl/algo/surveying/axis/NeutralAxisAndHelpLine.h"
#include "kyl/algo/surveying/ExtractTargetCenter.h"
#include "kyl/algo/toolbox/mesh/DeleteMarkedTriangles.h"
#include "kyl/data/surface/insertion/CloseContourOnMesh.h"
#include "kyl/data/surface/volume/PolyVolumeTriangleInserter.h"
#include "kyl/partition/triangle/TriangleSearchOctree.h"

namespace kyl::Snippets {
namespace {

using namespace Data::Cloud;

// These functions are not templates, so the compiler checks every name and type in the pasted
// snippet although nothing here calls them. Changing a parameter's name or type can break the
// build even when the signature looks fine. Types in the signature are written with their
// namespaces because the using directive takes effect only inside the body.
void Refine(GPolyhedron& mesh, Algo::Deformation::KylRefine::VertexTable& records, GCloud& cloud,
            Data::Primitive::TriangleSearchOctree& octree, double distance, double deviation, double size, int budget) {
    using namespace Algo::Deformation;
#include "snippets/kyl/algo/deformation/refine/KylRefine.h"
}

// The line and the two numbers are inputs that the snippet cannot change for the caller, while the
// mesh is passed as modifiable. Whatever is measured goes into the locals below and is dropped on
// return.
void Measure(const GMultiLine& line, GPolyhedron& mesh, double step, double tolerance) {
    using namespace Algo::DesignLine;
    // This table, the two lines and the results start out default-constructed, as places for the
    // example to write to.
    Collection::TableSimpleDOf<KylDLSectionPosition> positions;
    GMultiLine raw, section;
    KylDLSectionResults results;
#include "snippets/kyl/algo/designline/DesignLine.h"
}

void Smooth(const GMultiLine& line) {
    using namespace Algo::DesignLine;
    // Takes an argument of any type and does nothing with it, so the example can show a value
    // being consumed. The const reference accepts temporaries as well as named objects, without
    // copying them.
    const auto use = [](const auto&) {};
#include "snippets/kyl/algo/designline/SmoothingSpline.h"
}

// The vector of clicks is fixed but the vertices it points to are not, and they must stay alive
// during the call. Found lines go to the caller through the last reference.
void Detect(Mesh& mesh, const std::vector<MeshVertex*>& clicks, std::vector<Multiline>& lines) {
    using namespace Algo::Detection;
    // Given a definite value, so that it can be read even if nothing writes to it.
    int status = 0;
#include "snippets/kyl/algo/detection/KylDetectLine.h"
}

void FilterDensity(PointCloud& cloud, double spacing) {
    using namespace Algo::Experimental::Filter;
#include "snippets/kyl/algo/experimental/CloudDensityFilter.h"
}

void FindDefects(Mesh& mesh) {
    using namespace Algo::Experimental::Analysis;
#include "snippets/kyl/algo/experimental/DefectDetection.h"
}

void FindStripeEnds(const PointCloud& cloud) {
    using namespace Algo::Extraction;
#include "snippets/kyl/algo/extraction/ExtractStripesEndPoints.h"
}

// The picked point is a plain position, not an index into the cloud, so it need not coincide with
// a stored point.
void FindBorders(PointCloud& cloud, const GPointDouble& picked) {
    using namespace Algo::Extraction;
#include "snippets/kyl/algo/extraction/border/ExtractCloudBordersFromPoints.h"
}

void FindKerb(PointCloud& cloud, const GPointDouble& picked) {
    using namespace Algo::Extraction;
#include "snippets/kyl/algo/extraction/line/ExtractLineSection.h"
}

void ImproveSections(PointCloud& cloud, const Multiline& sketch) {
    using namespace Algo::Extraction;
#include "snippets/kyl/algo/extraction/line/LineSectionOptimisation.h"
}

// Two clouds of the same type are passed side by side, so exchanging them would still compile; the
// snippet tells them apart by name alone. The plane helper comes from an internal namespace
// because this is one stage of a larger extraction.
void GrowPlane(GCloud& cloud, GCloud& clone,
               const Algo::Extraction::ExtractPlaneFromCloud_Internal::PlaneHelpers& plane,
               const std::vector<GPointDouble>& seeds) {
    using namespace Algo::Extraction;
#include "snippets/kyl/algo/extraction/shape/PlaneGrowth.h"
}

// Describes one cut: a position along the axis with the direction and centre that belong to it.
// The snippet combines them with the local parameters below.
void CutSlice(GCloud& cloud, double position, const GVector3& tangent, const GPointDouble& centre) {
    using namespace Algo::Extraction::TunnelExtractorInternal;
    // The last argument is an empty initializer, which leaves that setting at its type's default
    // value.
    ExtractSliceParameters parameters(0.25, false, {});
    // Declared ahead of the snippet so that the example can hand it over by name.
    double error = 0.0;
#include "snippets/kyl/algo/extraction/tunnel/ExtractSlice.h"
}

// Shares its name with the next function. The two can coexist because one takes PointCloud and
// Multiline, the other GCloud and GMultiLine.
void FindLining(PointCloud& scan, const Multiline& axis) {
    using namespace Algo::Extraction;
#include "snippets/kyl/algo/extraction/tunnel/TunnelExtractor.h"
}

void FindLining(GCloud& scan, const GMultiLine& axis) {
    using namespace Algo::Extraction::TunnelExtractorInternal;
#include "snippets/kyl/algo/extraction/tunnel/legacy/TunnelExtract.h"
}

void FindWhiteLine(GCloud& cloud, const GPointDouble& picked) {
    using namespace Algo::Extraction::WhiteLineExtractor;
#include "snippets/kyl/algo/extraction/whiteline/WhiteLineExtractor.h"
}

// The vector is passed by reference, so changes to it reach the caller. The second parameter is by
// value, so the snippet may reassign or move from it without touching the caller's variable.
void RemoveMovingObjects(std::vector<PointCloud>& clouds, PointCloud scans) {
    using namespace Algo::Filter;
#include "snippets/kyl/algo/filter/moving/MovingObjectsFilter.h"
}

// Overloads the function above: here a single cloud comes with a map of trajectories that the
// snippet can only read.
void RemoveMovingObjects(PointCloud& cloud,
                         const Algo::Filter::MovingObjectsFilterOnMobileMappingData::TrajectoryMap& trajectories) {
    using namespace Algo::Filter;
#include "snippets/kyl/algo/filter/moving/MovingObjectsFilterOnMobileMappingData.h"
}

// A ray is a tuple of two points and a number. Both points have the same type, so code that
// unpacks them in the wrong order still compiles; the order has to be kept by hand. The index of
// the kept point is 64 bits wide, enough for clouds beyond four billion points.
void VoteByRays(PointCloud& cloud, const std::vector<std::tuple<GPointDouble, GPointDouble, double>>& rays,
                std::uint64_t keptPoint, Thermometer* progress) {
    using namespace Algo::Filter::Details;
#include "snippets/kyl/algo/filter/moving/RayVotes.h"
}

// The numbering pairs the arguments: edge0 belongs to tri0 and edge1 to tri1. Both edges are plain
// integers, so the compiler does not notice if they are exchanged.
void Bridge(const GPointDouble& p0, const GPointDouble& p1, Triangle& tri0, Triangle& tri1, int edge0, int edge1) {
    using namespace Algo::Fusion;
#include "snippets/kyl/algo/fusion/UJoinBridge.h"
}

// Brings in this one name instead of the whole namespace. Declared inside the function, it hides
// any other Camera visible from outside, where a using directive could leave the name ambiguous.
void Look(const Texture::KylTextureMap& map, const Data::Primitive::GBBox& tile) {
    using Algo::Intersection::Camera;
#include "snippets/kyl/algo/intersection/Camera.h"
}

void MakeJaw(const Mesh& part, const GPointDouble& centre) {
    using namespace Algo::Manufacturing;
#include "snippets/kyl/algo/manufacturing/SoftJaw.h"
}

// Works on standard arrays alone, without the mesh classes. The triples index into points, so with
// four points the valid values are 0 to 3.
void Reduce(const std::vector<std::array<std::uint32_t, 3>>& triangles,
            const std::vector<std::array<double, 3>>& points) {
    using namespace vg::meshsimplification;
#include "snippets/kyl/algo/meshsimplification/Simplify.h"
}

// The vertices are small handles passed by value, and they mean something only in the mesh that
// issued them. Their order a, b, c sets the orientation of the face.
void AddFace(pmp::SurfaceMesh& mesh, pmp::Vertex a, pmp::Vertex b, pmp::Vertex c) {
#include "snippets/kyl/algo/parametrization/SurfaceMesh.h"
}

// The lines and the point are read-only guides; the mesh is the one argument open to change.
void SharpenEdge(Mesh& mesh, const std::vector<Multiline>& lines, const GPointDouble& whereTheRoundingEnds) {
    using namespace Algo::Polish;
#include "snippets/kyl/algo/polish/RemeshSharpEdge.h"
}

void FlipEdges(Mesh& mesh) {
    using namespace Algo::Polish;
    using namespace Data::Surface::IteratorDetails;
#include "snippets/kyl/algo/polish/reorganize/ReorganizeAlgo.h"
}

// The input is const because the stages share it; what they produce has to be kept elsewhere.
void MeshInStages(const Algo::Reconstruction::Mesh3D::Input& input, Thermometer* progress) {
    using namespace Algo::Reconstruction;
#include "snippets/kyl/algo/reconstruction/cloud/Mesh3DStages.h"
}

// The points have no height, so a caller with 3D data has to project it to a plane first and keep
// the link to the original points itself.
void Triangulate(const std::vector<Math::Algebra::Point2D>& points) {
    using namespace Algo::Reconstruction;
#include "snippets/kyl/algo/reconstruction/constraint/ConstrainedDelaunay2D.h"
}

void InsertEdges(Data::Surface::GPolyVolum& volume,
                 const std::vector<Algo::Reconstruction::EdgeInsertionHelpers::Edge>& edges) {
    using namespace Algo::Reconstruction;
#include "snippets/kyl/algo/reconstruction/constraint/PolyVolumeEdgeInserter.h"
}

// Both lists hold pointers without owning what they point to, so the vertices and triangles must
// outlive the call. The triangles are read-only, whereas the vertices may be modified through
// their pointers.
void InsertTriangles(Data::Surface::GPolyVolum& volume, const std::vector<MeshVertex*>& corners,
                     const std::vector<const Triangle*>& triangles) {
    using namespace Algo::Reconstruction;
#include "snippets/kyl/data/surface/volume/PolyVolumeTriangleInserter.h"
}

// The list itself is const, but its pointers lead to modifiable faces: the snippet may change a
// face, not add or remove an entry.
void ClearPath(const std::vector<Data::Primitive::GTetFace*>& faces) {
    using namespace Algo::Reconstruction;
#include "snippets/kyl/algo/reconstruction/constraint/TrianglesToRemoveForPath.h"
}

// Both snippets are pasted into one scope, without braces between them. They must not declare the
// same name, and the second sees what the first declared.
void Fill(Mesh& mesh, Algo::Reconstruction::MeshHole& hole) {
    using namespace Algo::Reconstruction;
#include "snippets/kyl/algo/reconstruction/hole/FillHole2D.h"
#include "snippets/kyl/algo/reconstruction/hole/FillHole3D.h"
}

// The mesh, the border list and its cell come from the same family of extended types, so an
// ordinary Mesh cannot be passed here.
void CutEar(Data::Surface::MeshExt& mesh, Data::Surface::KylContTriExtList& border,
            Data::Surface::KylContTriExtCell* ear) {
    using namespace Algo::Reconstruction::Details;
#include "snippets/kyl/algo/reconstruction/hole/TriangleCreation2D.h"
}

void MeshTwice(const PointCloud& scan, const GPointDouble& station) {
    using namespace Algo::Reconstruction;
#include "snippets/kyl/algo/reconstruction/spherical/SphericalMeshingEngine.h"
}

// The components are read-only and the matrices are modifiable, so the result of the steps reaches
// the caller through the matrices.
void FitInSteps(const Algo::Registration::ComponentTable& components, Algo::Registration::MatrixTable& matrices,
                double maxDistance, int mode) {
    using namespace Algo::Registration;
    // One is the neutral scale: multiplying by it leaves sizes as they are until a step sets
    // another value.
    double scale = 1.0;
#include "snippets/kyl/algo/registration/BestFitPreparation.h"
}

void CutAlong(const GMultiLine& axis, GPolyhedron& mesh, Thermometer* progress) {
    using namespace Algo::Section;
#include "snippets/kyl/algo/section/SectionsAlongCurve.h"
}

void Explode(const PointCloud& cloud) {
    using namespace Algo::Segmentation;
#include "snippets/kyl/algo/segmentation/cloud/ExplodeCloudByValues.h"
}

// Here a line guides the change of the mesh. The overload below takes the mesh first and a single
// vertex instead of a line.
void Drag(const Multiline& line, Mesh& mesh) {
    using namespace Algo::Stretch;
#include "snippets/kyl/algo/stretch/KylStretchMultiLine.h"
}

// The vertex is modifiable, like the mesh, and is meant to be one of the mesh's own.
void Drag(Mesh& mesh, MeshVertex& v) {
    using namespace Algo::Stretch;
#include "snippets/kyl/algo/stretch/StretchField.h"
}

void FindTarget(const PointCloud& scan, const GPointDouble& picked) {
    using namespace Algo::Surveying;
#include "snippets/kyl/algo/surveying/ExtractTargetCenter.h"
}

// The three examples share the scan and the rough line, but each has its own braces, so they can
// declare the same names and do not see each other's results.
void FindAxis(const Algo::Surveying::NeutralAxis::ScannedGeometry& scan, const Multiline& rough) {
    using namespace Algo::Surveying::NeutralAxis;
    using namespace Data::Feature;
    {
#include "snippets/kyl/algo/surveying/axis/HelpLine.h"
    } {
#include "snippets/kyl/algo/surveying/axis/NeutralAxis.h"
    } {
#include "snippets/kyl/algo/surveying/axis/NeutralAxisAndHelpLine.h"
    }
}

// The triangles are passed in as a ready-made list, so the caller has to collect them beforehand
// and must not delete them from the mesh until the call is over.
void CloseContour(Mesh& mesh, Multiline& line, const std::vector<Triangle*>& trianglesAroundItsPoints) {
    using namespace Algo::MeshToolbox;
    // Both containers start out empty and are separate, so segments without a match can be kept
    // apart from the others.
    SegmentMap segments;
    UnmatchedSegments unmatched;
#include "snippets/kyl/data/surface/insertion/CloseContourOnMesh.h"
}

// The holes are passed as modifiable together with the mesh, so the example can bring both up to
// date when triangles go.
void DeleteLarge(Mesh& mesh, std::vector<Algo::Reconstruction::MeshHole>& holes) {
    using namespace Algo::MeshToolbox;
#include "snippets/kyl/algo/toolbox/mesh/DeleteMarkedTriangles.h"
}

}  // namespace
}  // namespace kyl::Snippets
