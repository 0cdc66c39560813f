#include "kyl/data/surface/volume/TriangleMap.h"

#include <gtest/gtest.h>

#include "kyl/algo/reconstruction/constraint/SaveToFile_internal.h"
#include "kyl/data/primitive/Triangle.h"
#include "kyl/data/surface/GPolyhedron.h"
#include "kyl/data/surface/Mesh.h"
#include "kyl/data/surface/volume/PolyVolumeTriangleInserter.h"
#include "kyl/io/surface/MSD.h"
#include "kyl/platform/File.h"
#include "kyl/testing/MemoryStream.h"
#include "kyl/testing/TempFolder.h"

namespace kyl::Algo::Reconstruction {
namespace {

using namespace Data::Primitive;
using Data::Surface::GPolyVolum;

// Two triangles, over the diagonal of a square, in a tetrahedrization.
struct Square {
    Data::Surface::Mesh mesh;
    GPolyVolum volume{-2, -2, -2, 3, 3, 3};
    PolyVolumeTriangleInserter inserter{volume};

    Square() {
        auto& m = mesh.Convert();
        for (const auto& p : {GPointDouble(0, 0, 0), {1, 0, 0.1}, {1, 1, 0}, {0, 1, 0.1}})
            m.Vertices.RecordNewElm(new MeshVertex(p));
        m.InsertInTable(new Triangle(m.Vertices[0], m.Vertices[1], m.Vertices[2], &m));
        m.InsertInTable(new Triangle(m.Vertices[0], m.Vertices[2], m.Vertices[3], &m));
        m.Triangles[0]->SetNeighbor(2, m.Triangles[1], true, 0);
        for (MeshVertex* v : m.Vertices) inserter.AddVertex(v);
        for (const Triangle* t : m.Triangles) EXPECT_TRUE(inserter.InsertTriangle(t));
    }
    const Triangle& Get(std::uint32_t i) const { return mesh.GetTriangle(i); }
    TetraVertex* At(std::uint32_t i) { return inserter.FindVertex(&mesh.GetVertex(i)); }
};

void ExpectToKnowTheSquare(const TriangleMap& map, Square& square) {
    EXPECT_EQ(map.FindEdge({square.At(0), square.At(1)}), &square.Get(0));
    EXPECT_EQ(map.FindEdge({square.At(0), square.At(2)}), &square.Get(1));
    EXPECT_EQ(map.FindEdge({square.At(1), square.At(0)}), nullptr);
    int found = 0;
    for (GTetrah* t : square.volume.Tetras)
        for (unsigned f = 0; f < 4; ++f) {
            const Triangle* const triangle = map.FindTriangle({t, f});
            if (!triangle) continue;
            ++found;
            const GTetFace face(t, int(f));
            EXPECT_GT(Dot(face.GetNormal(), triangle->GetNormal(0)), 0.0);
            EXPECT_TRUE(map.ValidFace(&face));
            const GTetFace opposite = face.OppositeFace();
            EXPECT_FALSE(map.ValidFace(&opposite));
        }
    EXPECT_EQ(found, 2);
}

TEST(TriangleMap, FindsTrianglesAndComesBackFromAStream) {
    Square square;
    const TriangleMap& map = square.inserter.triangleMap;
    ExpectToKnowTheSquare(map, square);

    Testing::MemoryStream stream;
    EXPECT_EQ(map.SaveBin(stream), 0);
    EXPECT_EQ(stream.Bytes.size(), 1u + 4 + 2 * 16 + 4 + 6 * 12 + 4 + 4 * 8 + 4);
    stream.Position = 0;
    TriangleMap loaded;
    EXPECT_EQ(loaded.LoadBin(stream, square.mesh, square.volume.Vertices), 0);
    ExpectToKnowTheSquare(loaded, square);
    EXPECT_EQ(*loaded.vertexMap, *map.vertexMap);

    for (std::size_t size = 0; size < stream.Bytes.size(); ++size) {
        Testing::MemoryStream damaged(stream.Bytes.substr(0, size));
        TriangleMap none;
        EXPECT_EQ(none.LoadBin(damaged, square.mesh, square.volume.Vertices), 1);
        EXPECT_TRUE(none.trianglesByVertices.empty() && none.trianglesByEdge.empty());
    }
    Testing::MemoryStream empty;
    EXPECT_EQ(TriangleMap().SaveBin(empty), 0);
    EXPECT_EQ(empty.Bytes.size(), 17u);
    EXPECT_EQ(empty.Bytes.find_first_not_of(std::string(1, 0), 1), std::string::npos);  // after the version
}

TEST(TriangleMap, VolumesFindTrianglesToo) {
    Square square;
    square.volume.InitTables(1e38);
    std::vector<Triangle*> fan;
    for (Triangle* t : square.mesh.GetTriangles()) fan.push_back(t);
    const auto faces = square.volume.FindTriangleFan(fan, square.At(2));
    ASSERT_EQ(faces.size(), 2u);
    for (const GTetFace& f : faces) {
        ASSERT_TRUE(f.Tetrah);
        EXPECT_TRUE(f.IsForced());
        EXPECT_EQ(f.GetVertex(0), square.At(2));
    }
    MeshVertex outside(GPointDouble(9, 9, 9));
    EXPECT_FALSE(square.volume.FindTriangle(Triangle(&outside, fan[0]->Vertex[1], fan[0]->Vertex[2])).Tetrah);
}

TEST(TriangleMap, TetrahedraAreSavedAsFaces) {
    const Square square;
    const Testing::TempFolder folder;
    const IO::FilePath path = folder / "tetras.msd";
    SaveToFile(std::vector<GTetrah*>(square.volume.Tetras.begin(), square.volume.Tetras.end()), path);
    const auto loaded = IO::Surface::MSD::Load({path});
    EXPECT_EQ(loaded.Output.GetTriangleCount(), 4 * square.volume.Tetras.size());
}

}  // namespace
}  // namespace kyl::Algo::Reconstruction
