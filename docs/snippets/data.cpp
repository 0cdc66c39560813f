// The examples in the headers of clouds, meshes, polylines and features, and of their files.
#include "docs/snippets/Samples.h"

#include "kyl/data/cloud/Bulk.h"
#include "kyl/data/cloud/CloudRange.h"
#include "kyl/data/cloud/component/Coordinate.h"
#include "kyl/data/cloud/component/ExtraData.h"
#include "kyl/data/cloud/PointCloud.h"
#include "kyl/data/cloud/split/SplitEDataContainer.h"
#include "kyl/data/extradata/CloudExtraDataTypes.h"
#include "kyl/data/extradata/ExtraDataOfElements.h"
#include "kyl/data/extradata/MeshExtraDataTypes.h"
#include "kyl/data/GCompFactory.h"
#include "kyl/data/GGroup.h"
#include "kyl/data/line/KylSrfBSpline3DCurve.h"
#include "kyl/data/line/Multiline.h"
#include "kyl/data/line/MultilineIterator.h"
#include "kyl/data/primitive/TriangleFanCursor.h"
#include "kyl/data/surface/attribute/SplitEDataContainer.h"
#include "kyl/data/surface/FloodTriangles.h"
#include "kyl/data/surface/GPolyhedron2.h"
#include "kyl/data/surface/Mesh.h"
#include "kyl/data/surface/MeshExt.h"
#include "kyl/data/surface/query/Curvature.h"
#include "kyl/io/surface/gltf/GLB.h"
#include "kyl/io/surface/grow/GrowMesh.h"
#include "kyl/io/surface/import/MemorySources.h"
#include "kyl/io/surface/import/MeshLineParser.h"
#include "kyl/io/surface/stl/STL.h"
#include "kyl/platform/File.h"
#include "kyl/platform/Stream.h"
#include "kyl/testing/TempFolder.h"

namespace kyl::Snippets {
namespace {

using namespace Data::Cloud;
using namespace Data::ExtraData;
using General::GetFactoryTypeId;

// Each block gives one snippet a scope of its own, so that the names it declares can't clash with
// those of the next. The scanned cloud outlives the blocks: land is the GCloud behind the handle,
// so what is added through either name is still there further down.
TEST(Snippets, Clouds) {
    PointCloud cloud = ScannedLand(1.0);
    GCloud& land = cloud.Convert();
    {
        // Hides the handle of the same name within this block, so that cloud means a const GCloud
        // to the snippet.
        const GCloud& cloud = land;
#include "snippets/kyl/data/cloud/Bulk.h"
        EXPECT_NEAR(size, 39.0, 4.0);
    }
    {
        using Timestamp = CloudTimestampExtraData;
        // The timestamps have to be there before the snippet runs. They are added under the id of
        // their type, not under a name.
        land.AddExtraData(General::GetFactoryTypeId<Timestamp>());
#include "snippets/kyl/data/cloud/CloudRange.h"
    }
    {
#include "snippets/kyl/data/cloud/PointCloud.h"
        // Only one point is expected, so cloud must mean a cloud of this block here, and not the
        // scanned land with its many points.
        EXPECT_EQ(cloud.Convert().GetNumber(), 1u);
    }
    {
        const GVector3 offset(1.0, 0.0, 0.0);
#include "snippets/kyl/data/cloud/component/Coordinate.h"
    }
    {
        cloud.ComputeNormals(0.0, false, false, false, nullptr);
#include "snippets/kyl/data/cloud/component/ExtraData.h.2"
    }
    {
        // Unlike the const reference in the first block, this one lets the snippet change the
        // land.
        GCloud& cloud = land;
#include "snippets/kyl/data/cloud/split/SplitEDataContainer.h"
    }
    {
#include "snippets/kyl/data/extradata/CloudExtraDataTypes.h"
    }
}

TEST(Snippets, Polylines) {
    using namespace Data::Line;
    {
#include "snippets/kyl/data/line/Multiline.h"
        EXPECT_EQ(line.GetPointCount(), 4u);
    }
    {
        // Held by value, so the points outlive the temporary polyline they are taken from.
        const std::vector<GPointDouble> points = Polylines::Circle(5.0, 50).Convert().GetPoints();
        const int count = int(points.size());
        GPointDouble middle;
#include "snippets/kyl/data/line/KylSrfBSpline3DCurve.h"
        EXPECT_TRUE(curve);
    }
    {
        const Multiline line = Polylines::Circle();
        namespace Details = Data::Line::Details;
        double length = 0.0;
#include "snippets/kyl/data/line/MultilineIterator.h"
    }
}

TEST(Snippets, Meshes) {
    using namespace Data::Surface;
    using namespace Data::Primitive;
    {
        const std::vector<GPointDouble> points{{0, 0, 0}, {1, 0, 0}, {0, 1, 0}};
        // Corners 0, 1, 2 run counterclockwise seen from above, so by the right-hand rule the
        // triangle faces along +z.
        const std::vector<std::uint32_t> indices{0, 1, 2};
#include "snippets/kyl/data/surface/Mesh.h"
        EXPECT_EQ(mesh.GetTriangleCount(), 1u);
    }
    // The blocks below share this mesh, and a change made in one is seen by the next. v and seed
    // point at elements of it and own nothing, so they are valid only while the mesh keeps these
    // elements.
    GPolyhedron mesh = Shapes::GriddedCube(5);
    MeshVertex* const v = mesh.Vertices[0];
    Triangle* const seed = mesh.Triangles[0];
    {
        // Starts at zero, so the check behind the snippet passes only if the snippet has added
        // something.
        double area = 0.0;
#include "snippets/kyl/data/primitive/TriangleFanCursor.h"
        EXPECT_GT(area, 0.0);
    }
    {
#include "snippets/kyl/data/surface/FloodTriangles.h"
    } {
#include "snippets/kyl/data/surface/attribute/SplitEDataContainer.h"
    } {
        using namespace Collection;
        // Takes a float and drops it, so that a value the snippet computes counts as used.
        const auto Use = [](float) {};
#include "snippets/kyl/data/surface/query/Curvature.h"
    }
    {
#include "snippets/kyl/data/extradata/ExtraDataOfElements.h"
    }
}

TEST(Snippets, Files) {
    using namespace IO::Surface;
    using namespace IO::Surface::Experimental;
    const TempFolder folder;
    {
        const std::string file = folder / "part.stl";
        const IO::FilePath path(file);
        // An ASSERT and not an EXPECT: without the file there is nothing to go on with, so the
        // test ends here.
        ASSERT_EQ(Shapes::Cube().SaveStlBin(file, nullptr), 0);
#include "snippets/kyl/io/surface/stl/STL.h"
        ExpectSuccess(exitCode);
    }
    {
        const std::vector<GPointDouble> points{{0, 0, 0}, {1, 0, 0}, {0, 1, 0}};
        const std::vector<std::uint32_t> indices{0, 1, 2};
#include "snippets/kyl/io/surface/grow/GrowMesh.h"
        ExpectSuccess(code);
    }
    {
        using namespace Data::Surface;
        using namespace IO::MeshImport;
        const float positions[] = {0, 0, 0, 1, 0, 0, 1, 1, 0, 0, 1, 0};
        // Two triangles share the diagonal from corner 0 to corner 2 of the unit square. Both run
        // counterclockwise, so they face the same way.
        const std::uint32_t indices[] = {0, 1, 2, 0, 2, 3};
        Thermometer* const progress = nullptr;
#include "snippets/kyl/io/surface/import/MemorySources.h"
        // The pointer is tested before the size, and a failure ends the test, since the next line
        // reads the first mesh.
        ASSERT_TRUE(meshes && meshes->size() == 1);
        EXPECT_EQ((*meshes)[0]->Triangles.size(), 2u);
    }
    {
        const std::vector<Mesh> meshes{Ball()};
        // The working folder belongs to the whole process, so it is remembered here and put back
        // before the result is checked.
        const auto before = std::filesystem::current_path();
        std::filesystem::current_path(folder.Path());
#include "snippets/kyl/io/surface/gltf/GLB.h"
        std::filesystem::current_path(before);
        ExpectSuccess(exitCode);
    }
}

TEST(Snippets, Projects) {
    using namespace Data;
    const TempFolder folder;
    const IO::FilePath path(folder / "project");
    PointCloud cloud = ScannedLand(1.0);
    Mesh mesh = Ball();
    {
#include "snippets/kyl/data/GGroup.h"
        EXPECT_TRUE(isSaved);
    }
    // Both handles are emptied between saving and loading, so the counts below can only be right
    // if the second snippet has brought the data back.
    cloud = PointCloud();
    mesh = Mesh();
#include "snippets/kyl/data/GGroup.h.2"
    EXPECT_EQ(cloud.GetPointCount(), 1600u);
    EXPECT_EQ(mesh.GetTriangleCount(), 5120u);
}

}  // namespace
}  // namespace kyl::Snippets
