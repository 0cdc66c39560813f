// The examples in the headers of searches, scanners, textures and services. Where their data would take more than a
// line they are only compiled: the parameters are what each expects to be there.
//
// These only list what a caller has to write, and aren't compiled:
//     "snippets/kyl/data/cloud/CloudRange.h.2"
//     "snippets/kyl/data/cloud/CloudRange.h.3"
//     "snippets/kyl/data/GCompFactory.h"
//     "snippets/kyl/data/cloud/query/ApplySelectionProcedure.h"
//     "snippets/kyl/data/cloud/query/ApplySelectionProcedure.h.2"
//     "snippets/kyl/data/extradata/ExtraDataRegistry.h"
//     "snippets/kyl/foundation/Algorithm.h"
//     "snippets/kyl/foundation/Algorithm.h.2"
//     "snippets/kyl/foundation/ArgumentContent.h"
//     "snippets/kyl/foundation/Record.h"
//     "snippets/kyl/io/surface/import/ReducePoly.h"
//     "snippets/kyl/partition/selection/Select.h.2"
//     "snippets/kyl/partition/selection/SelectWalk.h"
//     "snippets/kyl/partition/selection/segment/Select2D.h.2"
//     "snippets/kyl/partition/selection/shape/SelPrcExtractPlane.h"
//     "snippets/kyl/platform/CachedValue.h"
#include "docs/snippets/Samples.h"

#include "kyl/algo/reconstruction/cloud/Mesh3D.h"
#include "kyl/algo/reconstruction/constraint/ConstraintLinesExtractor.h"
#include "kyl/algo/selection/SeparatePointsWithMultiline.h"
#include "kyl/data/cloud/attribute/CloudAttributeCursor.h"
#include "kyl/data/cloud/attribute/RangeAttribute.h"
#include "kyl/data/cloud/component/ExtraData.h"
#include "kyl/data/cloud/component/ScanningInfo.h"
#include "kyl/data/cloud/GCloudPointData.h"
#include "kyl/data/extradata/CloudExtraDataTypes.h"
#include "kyl/data/extradata/StoredMeshExtraData.h"
#include "kyl/data/extradata/TriangleLayeredIndices.h"
#include "kyl/data/feature/measured/MF_Circle.h"
#include "kyl/data/feature/measured/MF_Contour.h"
#include "kyl/data/feature/measured/MF_Plane.h"
#include "kyl/data/feature/measured/MFeature.h"
#include "kyl/data/feature/qzmm/InputParameter.h"
#include "kyl/data/feature/qzmm/OutputInformation.h"
#include "kyl/data/primitive/PointOnMesh.h"
#include "kyl/data/primitive/tetra/GContTri.h"
#include "kyl/data/surface/MeshEdit.h"
#include "kyl/data/surface/MeshExt.h"
#include "kyl/data/surface/MeshExtraDataSection.h"
#include "kyl/data/surface/MeshRange.h"
#include "kyl/data/surface/ScratchOf.h"
#include "kyl/data/surface/volume/GPolyCont.h"
#include "kyl/data/surface/volume/GPolyVolum.h"
#include "kyl/data/surface/volume/TSurfaceExtractor.h"
#include "kyl/foundation/Chrono.h"
#include "kyl/foundation/DebugToolsManager.h"
#include "kyl/foundation/Dump.h"
#include "kyl/foundation/Logger.h"
#include "kyl/foundation/TBBHelper.h"
#include "kyl/graphics/Camera.h"
#include "kyl/graphics/Colormap.h"
#include "kyl/io/surface/import/MeshLineParser.h"
#include "kyl/io/surface/MSD.h"
#include "kyl/io/surface/ply/PLYFileLoader.h"
#include "kyl/io/TableFile.h"
#include "kyl/partition/IntersectingVoxelPairs.h"
#include "kyl/partition/KDTree.h"
#include "kyl/partition/RemainingPoints.h"
#include "kyl/partition/segment/VoxBaseSegment2D.h"
#include "kyl/partition/segment/VoxBaseSegment3D.h"
#include "kyl/partition/segment/VoxBaseVertex2D.h"
#include "kyl/partition/selection/CombineSelection.h"
#include "kyl/partition/selection/point/SelPrcGroundPoints.h"
#include "kyl/partition/selection/point/SelPrcNormalComputation.h"
#include "kyl/partition/selection/point/SelPrcPnt.h"
#include "kyl/partition/selection/segment/Select2D.h"
#include "kyl/partition/selection/segment/SelPrcSegCnt_2D.h"
#include "kyl/partition/selection/segment/SelPrcSegLin_2D.h"
#include "kyl/partition/selection/segment/SelPrcSegPnt_3D.h"
#include "kyl/partition/selection/segment/SelPrcSegSegInt_3D.h"
#include "kyl/partition/selection/segment/SelPrcVtx2D.h"
#include "kyl/partition/selection/Select.h"
#include "kyl/partition/selection/SelectWalk.h"
#include "kyl/partition/selection/triangle/SelectProcTri.h"
#include "kyl/partition/selection/triangle/SelPrcTriCnt2.h"
#include "kyl/partition/selection/triangle/SelPrcTriPipe.h"
#include "kyl/partition/selection/triangle/SelPrcTriPnt.h"
#include "kyl/partition/selection/triangle/SelPrcTriTri.h"
#include "kyl/partition/triangle/CreateOptimStruct.h"
#include "kyl/partition/triangle/TriangleSearchOctree.h"
#include "kyl/partition/VoxBaseAccur.h"
#include "kyl/partition/VoxBaseMulti.h"
#include "kyl/platform/FailureCause.h"
#include "kyl/platform/File.h"
#include "kyl/platform/Log.h"
#include "kyl/platform/PerThread.h"
#include "kyl/platform/Scope.h"
#include "kyl/platform/table/BandedPriorityQueue.h"
#include "kyl/platform/table/DisjointSets.h"
#include "kyl/platform/table/KylPriorityQueue.h"
#include "kyl/platform/TextNumbers.h"
#include "kyl/scanner/filter/PolynomialFitAccumulator.h"
#include "kyl/scanner/filter/StripeFilter.h"
#include "kyl/scanner/grid/IGridTable.h"
#include "kyl/scanner/sensor/ExtractStripes.h"
#include "kyl/scanner/sensor/StripeData.h"
#include "kyl/scanner/sensor/TileData.h"
#include "kyl/scanner/trajectory/EstimateScanDir.h"
#include "kyl/scanner/trajectory/ImageTrajectoryTool.h"
#include "kyl/scanner/trajectory/Trajectory.h"
#include "kyl/selection/GCompSel.h"
#include "kyl/texture/Calibration.h"
#include "kyl/texture/DistortionFit.h"
#include "kyl/texture/KylTextureMap.h"
#include "kyl/texture/ProjectionModel.h"

namespace kyl::Snippets {
namespace {

using namespace Data::Cloud;
using namespace Data::ExtraData;
using namespace Data::Primitive;

// Takes any number of arguments of any type and does nothing with them, so that values a snippet
// only computes count as used. They are bound by const reference, so nothing is copied and
// temporaries are accepted too.
void Use(const auto&...) {}

// ---- Clouds and meshes

#include "snippets/kyl/data/extradata/StoredMeshExtraData.h"

// Read hands back a point and its time through its references, and its bool can end a loop. It is
// a plain function pointer, so a lambda can be passed only if it captures nothing.
void AddPoints(GCloud& cloud, GPointDouble& point, double& time, bool (*Read)(GPointDouble&, double&)) {
    using namespace Data;
#include "snippets/kyl/data/cloud/GCloudPointData.h"
}

void WalkPatches(PointCloud& cloud) {
    using namespace Data::Cloud::Attribute;
#include "snippets/kyl/data/cloud/attribute/CloudAttributeCursor.h"
}

// The type of the extra data is known only as a number at run time here, not as a template
// argument.
void ScaleValues(PointCloud& cloud, int typeId) {
#include "snippets/kyl/data/cloud/component/ExtraData.h"
}

// Both snippets share this scope: the second may use what the first declares, but mustn't declare
// the same name again.
void ReadDirections(PointCloud& cloud) {
#include "snippets/kyl/data/cloud/component/ScanningInfo.h"
#include "snippets/kyl/data/cloud/component/ScanningInfo.h.2"
}

// Cut takes the mesh as const and returns a new one, so the mesh it was cut from is still whole
// afterwards and the two can be compared.
void FindSource(Mesh& mesh, Mesh (*Cut)(const Mesh&)) {
#include "snippets/kyl/data/extradata/TriangleLayeredIndices.h"
}

void MeasureJoint(PointCloud& scan, const GPointDouble& pointOnAPanel, const GVector3& itsNormal,
                  const GVector3& directionOfTheJoint) {
    using namespace Data::Feature;
    // Accepts whatever the snippet reports, of any type and number, and drops it.
    const auto Report = [](const auto&...) {};
#include "snippets/kyl/data/feature/measured/MF_Contour.h"
}

void MeasurePlane(PointCloud& scan, const GPointDouble& center, const GVector3& normal, const GVector3& xDir) {
    using namespace Data::Feature;
    const auto Report = [](const auto&...) {};
#include "snippets/kyl/data/feature/measured/MFeature.h"
}

// The hole is passed by reference, so what the first snippet does to it is what the second one
// finds. Both share one scope, as in ReadDirections.
void MeasureHole(PointCloud& scan, Data::Feature::MF_Circle& hole) {
    using namespace Data::Feature;
    using namespace Data::Feature::QZMM;
#include "snippets/kyl/data/feature/qzmm/OutputInformation.h"

#include "snippets/kyl/data/feature/qzmm/InputParameter.h"
}

void FindDistance(TriangleSearchOctree& octree, const GPointDouble& p, double reach) {
    // All three are set before the snippet, so none is read without a value, whichever of them a
    // search fills. The square and the distance are kept apart: a squared distance must be
    // compared with a squared reach, so for a reach of 3 the limit is 9.
    int where = 0;
    double square = 0.0, distance = 0.0;
#include "snippets/kyl/data/primitive/PointOnMesh.h"
}

// The pointer is passed by value, so stepping on to another edge doesn't move the caller's.
// Changes to the edge itself do reach the caller.
void TurnAround(GEdge* e) {
#include "snippets/kyl/data/primitive/tetra/GContTri.h"
}

// The list of triangles is const, but the triangles it points to aren't, so they can be edited
// through it.
void EditMesh(GPolyhedron& mesh, const std::vector<Triangle*>& aroundV, MeshVertex* v, const GVector3& step) {
    using namespace Data::Surface;
#include "snippets/kyl/data/surface/MeshEdit.h"
}

void CopyExtraData(GPolyhedron& mesh, GPolyhedron& copy, IO::ReadWrite& stream, Thermometer* progress) {
    using namespace Data::Surface;
#include "snippets/kyl/data/surface/MeshExtraDataSection.h"
}

void WalkMesh(Mesh& mesh) {
    using namespace Multithread;
#include "snippets/kyl/data/surface/MeshRange.h"
}

// Within this function Quadric is only another name for double, so where the snippet says Quadric
// it keeps a single number.
void KeepScratch(GPolyhedron& mesh, MeshVertex* v, MeshVertex* other, double plane) {
    using namespace Data::Surface;
    using Quadric = double;
#include "snippets/kyl/data/surface/ScratchOf.h"
}

// The lines are only read, while volume and cloud can be changed, and the caller sees these
// changes.
void MeshWithLines(Data::Surface::GPolyVolum* volume, const std::vector<Multiline>& lines, PointCloud& cloud,
                   double spacing) {
    using namespace Data::Surface;
#include "snippets/kyl/algo/reconstruction/constraint/ConstraintLinesExtractor.h"
}

void FindSurface(Data::Surface::GPolyVolum* volume) {
    using namespace Data::Surface;
    using namespace Algo::Reconstruction;
#include "snippets/kyl/data/surface/volume/GPolyCont.h"
}

void MakeTetrahedra(const GBBox& box, const std::vector<GPointDouble>& points) {
    using namespace Data::Surface;
#include "snippets/kyl/data/surface/volume/GPolyVolum.h"
}

// ---- Foundation and platform

void TellSteps(const Mesh& mesh, int sharpCount, int edgeCount) {
    using namespace DebugTool;
    using Log::Verbosity;
    {
#include "snippets/kyl/foundation/Chrono.h"
    }
#include "snippets/kyl/foundation/DebugToolsManager.h"
#include "snippets/kyl/foundation/Dump.h"
#include "snippets/kyl/foundation/Logger.h"
}

// Has no corners: its area is a constant, so the areas of n tiles add up to n. Area is const, as
// MeasureTriangles holds its tiles in a const vector.
struct Tile {
    double Area() const { return 1.0; }
};
// The areas go into a vector of the caller's. If tiles are handled in parallel, each may write
// only to an element of its own, and the vector mustn't grow meanwhile, as that could move its
// elements.
void MeasureTriangles(const std::vector<Tile>& triangles, std::vector<double>& areas, Thermometer* progress) {
    using namespace Multithread;
#include "snippets/kyl/foundation/TBBHelper.h"
}

void MakeTriangle(MeshVertex* b, MeshVertex* c) {
    using namespace Data::Surface;
#include "snippets/kyl/data/surface/MeshExt.h"
}

void LogLoss(PointCloud& handle, int lost) {
    // Refers to the cloud behind the handle, so the handle has to live at least as long as this
    // reference is used.
    GCloud& cloud = handle.Convert();
#include "snippets/kyl/platform/Log.h"
}

void WriteCarefully(const IO::FilePath& path){
#include "snippets/kyl/platform/Scope.h"
}

// Unlike the functions around it, this one runs its snippets, so here the results are checked as
// well. Each block keeps the names of its snippet to itself.
TEST(Snippets, Services) {
    using namespace General;
    {
        // All three start at 0, so the 30 expected in z can only come from the snippet.
        double x = 0.0, y = 0.0, z = 0.0;
#include "snippets/kyl/platform/TextNumbers.h"
        EXPECT_EQ(z, 30.0);
    }
    {
        using namespace Collection;
        // The edges join 0 with 1 and 1 with 2, so u = 0 and v = 2 belong together without an edge
        // between them. Vertex 3 has no edge and stays alone.
        const int vertexCount = 4, u = 0, v = 2;
        const std::vector<std::pair<int, int>> edges{{0, 1}, {1, 2}};
#include "snippets/kyl/platform/table/DisjointSets.h"
        EXPECT_TRUE(hangTogether);
    }
    {
#include "snippets/kyl/platform/PerThread.h"
    } {
#include "snippets/kyl/platform/table/BandedPriorityQueue.h"
        // Nothing is put in. Declaring the queue is enough for the compiler to check that Record
        // suits the class and its constructor and destructor. Members that aren't called aren't
        // checked that way.
        Collection::BandedPriorityQueue<Record> queue;
    }
    {
#include "snippets/kyl/platform/table/KylPriorityQueue.h"
        // As with the queue above, it is the declaration that counts. The separate blocks let each
        // queue have a Record of its own.
        Collection::KylPriorityQueue<Record> queue;
    }
}

// ---- Searches

TEST(Snippets, Searches) {
    using namespace Partition;
    using namespace Partition::Octree3D;
    using namespace Partition::Selection;
    // The handle is named apart from cloud, since the snippets use that name for two things: the
    // first block makes it a const PointCloud, and the rest of the test a GCloud.
    PointCloud handle = ScannedBall();
    // p lies on the x axis, 10 from the origin, which matches the size given to the sphere below.
    // query is a copy of p under a second name, so both stand for the same place.
    const GPointDouble p(10.0, 0.0, 0.0), query = p, centre;
    const double radius = 3.0;
    {
        const PointCloud& cloud = handle;
#include "snippets/kyl/partition/KDTree.h"
    }
    // Declared only after the first block, so that it applies to the blocks from here on.
    GCloud& cloud = handle.Convert();
    {
        // Both names refer to the same cloud, so the two sets of points coincide and there must be
        // pairs to find.
        const GCloud &a = cloud, &b = cloud;
#include "snippets/kyl/partition/IntersectingVoxelPairs.h"
        EXPECT_FALSE(pairs.empty());
    }
    {
#include "snippets/kyl/partition/VoxBaseMulti.h"
    } {
#include "snippets/kyl/partition/selection/point/SelPrcPnt.h"
        EXPECT_TRUE(best.m_Comp);
    }
    {
#include "snippets/kyl/partition/selection/point/SelPrcNormalComputation.h"
    } GPolyhedron mesh = Shapes::Sphere(4, 10.0);
    {
#include "snippets/kyl/partition/selection/Select.h"
        // This best is of this block and has nothing to do with the one checked further up.
        EXPECT_TRUE(best.m_Comp);
    }
    {
#include "snippets/kyl/partition/selection/triangle/SelectProcTri.h"
    } {
        // Const in both ways: the snippet can neither change the triangle nor let the name point
        // to another.
        const Triangle* const triangle = mesh.Triangles[0];
#include "snippets/kyl/partition/selection/triangle/SelPrcTriTri.h"
    }
}

void ExtendFan(TetraVertex* centre, const Algo::Reconstruction::FindSurface::CurrentExtraction& extraction) {
    using namespace Algo::Reconstruction::FindSurface;
#include "snippets/kyl/data/surface/volume/TSurfaceExtractor.h"
}

void FindNearest(const std::vector<GPointDouble>& places, const GPointDouble& p) {
    using namespace Partition;
    // The usual start for a search for the smallest distance: any finite distance is less than
    // infinity, so the first candidate is accepted without a special case.
    constexpr double Infinity = std::numeric_limits<double>::infinity();
    // An index into places. The 0 it starts with is also the index of the first place, so it can't
    // tell that nothing was found; with no places at all it is no valid index.
    std::uint32_t nearest = 0;
#include "snippets/kyl/partition/RemainingPoints.h"
}

// The vector isn't const, so vertices can be changed in place and also removed. Pointers to its
// elements mustn't be kept across a removal.
void Weld(std::vector<MeshVertex>& vertices) {
    using namespace Partition::Octree3D;
#include "snippets/kyl/partition/VoxBaseAccur.h"
}

// The 2D and the 3D searches stand in blocks of their own, so that each can have its own grid. The
// polylines are const for both.
void SearchPolylines(const std::vector<Multiline>& polylines, const GPointDouble& a, const GPointDouble& b,
                     const GPointDouble& p, double tolerance, Thermometer* progress) {
    using namespace Partition;
    using namespace Partition::Segment;
    using namespace Partition::Selection;
    using Collection::TableIndexOf;
    {
#include "snippets/kyl/partition/segment/VoxBaseSegment2D.h"
#include "snippets/kyl/partition/selection/segment/SelPrcSegLin_2D.h"
        // Two names for the one grid built above, not copies. So the contours and the candidates
        // of the next snippet come from the same polylines, and a change through one name shows in
        // the other.
        VoxBaseSegment2D &contourGrid = grid, &candidates = grid;
        {
#include "snippets/kyl/partition/selection/segment/SelPrcSegCnt_2D.h"
        }
    }
    {
#include "snippets/kyl/partition/segment/VoxBaseSegment3D.h"
#include "snippets/kyl/partition/selection/segment/SelPrcSegPnt_3D.h"
#include "snippets/kyl/partition/selection/segment/SelPrcSegSegInt_3D.h"
    }
}

// Only the list is const. The vertices are the caller's and must outlive whatever the snippets
// build from these pointers.
void SearchVertices(const std::vector<MeshVertex*>& vertices, const GVector3& direction, const GPointDouble& p,
                    Thermometer* progress) {
    using namespace Partition::Octree2D;
    using namespace Partition::Selection;
#include "snippets/kyl/partition/segment/VoxBaseVertex2D.h"
#include "snippets/kyl/partition/selection/segment/Select2D.h"
}

void SearchPoints(GCloud& cloud, const GPointDouble& p, double tangent, bool (*IsRed)(const PointInfo&)) {
    using namespace Partition::Octree3D;
    using namespace Partition::Selection;
    // Declared outside the inner block, so it is there for both snippets. If the inner one
    // declares a best too, that one hides this and leaves it untouched.
    SelectedComp best;
#include "snippets/kyl/partition/selection/CombineSelection.h"
    {
#include "snippets/kyl/partition/selection/point/SelPrcGroundPoints.h"
    }
}

void SearchTriangles(GPolyhedron& mesh, const GMultiLine& contour, const GMultiLine& line, const GVector3& direction,
                     const GPointDouble& eye, double radius) {
    using namespace Partition::Octree3D;
    using namespace Partition::Selection;
#include "snippets/kyl/partition/selection/triangle/SelPrcTriCnt2.h"
#include "snippets/kyl/partition/selection/triangle/SelPrcTriPipe.h"
}

// Everything comes in as const, so the cloud itself stays as it is and the parts have to be
// returned as something new.
void SeparatePoints(const PointCloud& cloud, const Multiline& lasso, const Graphics::Camera& camera) {
    using namespace Algo::Selection;
#include "snippets/kyl/algo/selection/SeparatePointsWithMultiline.h"
}

// ---- Files

int SaveStripes(const IO::FilePath& path, const std::vector<int>& stripes,
                int (*WriteList)(IO::ReadWrite&, const std::vector<int>&)) {
    using namespace IO;
#include "snippets/kyl/io/TableFile.h"
}

// The answer has to be returned by the snippet itself, on each path through it, as nothing follows
// that could return one.
bool Replace(const IO::FilePath& path) {
#include "snippets/kyl/platform/File.h"
}

void ReadTriangles(const IO::FilePath& path, const General::KylString& logPath, Thermometer* progress) {
    using namespace IO::MeshImport;
#include "snippets/kyl/io/surface/import/MeshLineParser.h"
}

void ReadVertices(const General::KylString& path, GCloud& cloud, Thermometer* progress) {
#include "snippets/kyl/io/surface/ply/PLYFileLoader.h"
}

// Choosing the sentence and showing it are separate: SentenceFor turns a cause into text, and Show
// takes any text. So the wording can change without touching the code that fails.
void TellWhy(const IO::FilePath& path, void (*Show)(const char*), const char* (*SentenceFor)(FailureCause)) {
    using namespace IO::Surface;
    // A gauge of this function's own, so it can still be asked after the work what happened in it,
    // and it is gone when the function returns.
    Thermometer gauge;
#include "snippets/kyl/platform/FailureCause.h"
}

// ---- Scanners, views and textures

void ColourDeviations(Mesh& mesh, double range) {
    using namespace Graphics;
#include "snippets/kyl/graphics/Colormap.h"
}

// The cloud is const, so splitting it can't mean taking points out of it.
void SplitByStripes(const PointCloud& cloud) {
    using namespace Scanner;
#include "snippets/kyl/scanner/sensor/ExtractStripes.h"
}

void MakeStripe(const std::vector<GPointSimple>& measured, int count, const GVector3& direction,
                const GPointDouble& position) {
    using namespace Scanner;
#include "snippets/kyl/scanner/sensor/StripeData.h"
}

// One measured point comes with its row and column here, while MakeStripe gets a whole list of
// points and a count. A single direction and position serve for the whole tile.
void MakeTile(int rows, int columns, int row, int column, const GPointSimple& measured, int identifier,
              const GVector3& direction, const GPointDouble& position) {
    using namespace Scanner;
#include "snippets/kyl/scanner/sensor/TileData.h"
}

// The trajectory is only read. The cloud isn't const, so the estimated directions can be stored in
// it.
void EstimateDirections(PointCloud& cloud, const Scanner::Trajectory& trajectory) {
    using namespace Scanner;
#include "snippets/kyl/scanner/trajectory/EstimateScanDir.h"
}

// The first two snippets have blocks of their own, so the last one can't use their names. What
// they do to the map and to the points it does see, as these belong to the caller.
void PlacePhoto(Texture::KylTextureMap& map, const std::vector<Texture::KylTexRefPoint*>& points) {
    using namespace Texture;
    {
#include "snippets/kyl/texture/Calibration.h"
    } {
#include "snippets/kyl/texture/ProjectionModel.h"
    }
#include "snippets/kyl/texture/DistortionFit.h"
}

// The tables are calculated beforehand and passed as const, so one set can serve for many fits.
void FitPieces(const std::vector<GPointDouble>& points, const Scanner::PrecalculatedAlgo& tables) {
    using namespace Scanner;
#include "snippets/kyl/scanner/filter/PolynomialFitAccumulator.h"
}

void FindPhotos(const Scanner::Trajectory& trajectory,
                std::vector<std::pair<Texture::KylTextureMap, double>>& photographs, const GBBox& box) {
    using namespace Scanner;
    // Plain pointers that own nothing. Where they point into photographs, that vector mustn't grow
    // or shrink while they are in use, as its elements could move.
    std::vector<Texture::KylTextureMap*> images;
#include "snippets/kyl/scanner/trajectory/ImageTrajectoryTool.h"
}

void FilterStripes(const std::vector<Scanner::StripeData>& stripes) {
    using namespace Scanner;
#include "snippets/kyl/scanner/filter/StripeFilter.h"
}

void MeshStripes(const std::vector<Scanner::StripeData>& stream) {
    using namespace Scanner;
#include "snippets/kyl/scanner/grid/IGridTable.h"
}

// Each matrix is recorded with a number beside it, and timeOfPoint is a number of the same type. A
// time between two records, say 2.5 between 2.0 and 3.0, is halfway from one to the other.
void FindPosition(const std::vector<std::pair<Matrix3x4, double>>& recorded, double timeOfPoint) {
    using namespace Scanner;
#include "snippets/kyl/scanner/trajectory/Trajectory.h"
}

void SetUpCamera(const GPointDouble& centre, double radius, const GVector3& offset, int x, int y) {
    using namespace Graphics;
    using namespace kyl::Selection;
    // Stands for drawing: it accepts anything and leaves no trace, so the snippet needs no window.
    const auto Draw = [](const auto&...) {};
#include "snippets/kyl/graphics/Camera.h"
}

// The scene is a list of pointers, so whatever is picked from it still belongs to the caller and
// is valid only as long as the caller keeps it.
void PickFrom(const std::vector<Data::GComp*>& scene, const kyl::Selection::SelectionSettings& view) {
    using namespace kyl::Selection;
    using namespace Data;
#include "snippets/kyl/selection/GCompSel.h"
}

// Lens and pose are passed apart, so photographs taken with one lens from several places can share
// the first and differ in the second.
void ShowPhoto(const Texture::CamInternalParams& lens, const Texture::CamExternalParams& pose,
               const GPointDouble& point) {
    using namespace Texture;
    using IO::FilePath;
#include "snippets/kyl/texture/KylTextureMap.h"
}

}  // namespace
}  // namespace kyl::Snippets
