#include "kyl/data/surface/edit/LocalEdits_internal.h"

#include <gtest/gtest.h>

#include <tuple>

#include "kyl/data/extradata/MeshExtraDataTypes.h"
#include "kyl/data/surface/Mesh.h"
#include "kyl/testing/DrapedTexture.h"
#include "kyl/testing/Shapes.h"

namespace kyl::Data::Surface {
namespace {

using ExtraData::DefectExtraData;
using ExtraData::IndexExtraData;
using Primitive::ColorValue;
namespace Shapes = Testing::Shapes;

ColorValue Value(float value) {
    ColorValue word;
    word.SetValueFloat(value);
    return word;
}
ColorValue Colour(std::uint8_t r, std::uint8_t g, std::uint8_t b, std::uint8_t step = ColorValue::NoCode) {
    ColorValue word;
    word.SetRGB(r, g, b);
    word.SetCompressedValue(step);
    return word;
}

TEST(CarryToEdge, MixesWhatTheMeshTypeSays) {
    const struct {
        const char* name;
        int type;
        ColorValue a, b, expected;  // a quarter of the way from a to b
    } cases[] = {
        {"values", GPolyhedron::FloatValue, Value(100.0f), Value(-60.0f), Value(60.0f)},
        {"no value at one end", GPolyhedron::FloatValue, Value(100.0f), Value(ColorValue::NoValue), Value(100.0f)},
        {"colours", GPolyhedron::RgbColor, Colour(200, 0, 7), Colour(0, 4, 7), Colour(150, 1, 7)},
        {"steps", GPolyhedron::CompressedValue, Colour(0, 0, 0, 100), Colour(0, 0, 0, 20), Colour(0, 0, 0, 80)},
        {"words without a meaning", GPolyhedron::NoValue, Value(8.0f), Value(16.0f), Value(8.0f)},
    };
    for (const auto& [name, type, a, b, expected] : cases) {
        SCOPED_TRACE(name);
        GPolyhedron mesh;
        mesh.SetType(type);
        MeshVertex from(0, 0, 0), to(1, 0, 0), v(0.25, 0, 0);
        from.Colour = a;
        to.Colour = b;
        CarryToEdge(v, mesh, from, to, 0.25);
        EXPECT_EQ(v.Colour.Word, expected.Word);
        CarryToEdge(from, mesh, from, to, 0.25);  // which moves there itself
        EXPECT_EQ(from.Colour.Word, expected.Word);
    }
}

TEST(CarryIntoTriangle, TakesDataOfTheNearestCornerAndLeavesRecordsOfAlgorithms) {
    GPolyhedron mesh = Shapes::Tetrahedron();
    const Triangle& t = *mesh.Triangles[0];
    for (int k = 0; k < 3; ++k) {
        auto* const defect = new DefectExtraData;
        defect->Info.Height = k;
        t.Vertex[k]->ExtraData.AddExtraData(*defect);
        t.Vertex[k]->ExtraData.AddExtraData(*new IndexExtraData);
        t.Vertex[k]->ScanningDirectionSet(GVector3(k == 0, k == 1, k == 2));
    }
    MeshVertex v;
    v.ExtraData.AddExtraData(*new DefectExtraData);
    CarryIntoTriangle(v, mesh, t, {0.25, 0.5, 0.25});

    const int defects = General::GetFactoryTypeId<DefectExtraData>();
    EXPECT_EQ(static_cast<DefectExtraData*>(v.ExtraData.GetExtraData(defects))->Info.Height, 1.0);
    v.ExtraData.DeleteExtraData(defects);
    EXPECT_EQ(v.ExtraData.GetExtraData(defects), nullptr);  // it has one, not two
    EXPECT_EQ(v.ExtraData.GetExtraData(General::GetFactoryTypeId<IndexExtraData>()), nullptr);
    GVector3 direction;
    ASSERT_EQ(v.ScanningDirectionGet(direction), 0);
    EXPECT_LT((direction - GVector3(1, 2, 1).Normalized()).Length(), 1e-9);
}

TEST(SmallEdits, KeepTextureAndClass) {
    const auto split = [](GPolyhedron& mesh, int edge) {
        Triangle* const t = mesh.Triangles[2 * 5 + 2];
        TrackedMesh tracked(mesh, nullptr);
        auto* const v =
            new MeshVertex(edge < 0 ? (t->Corner(0) + t->Corner(1) + t->Corner(2)) / 3.0
                                    : t->Corner(edge) + 0.3 * (t->Corner((edge + 1) % 3) - t->Corner(edge)));
        mesh.Vertices.RecordNewElm(v);
        if (edge < 0)
            FanFromCorners(tracked, t, *v);
        else
            SplitEdge(tracked, t, edge, *v);
    };
    for (int edge = -1; edge < 3; ++edge) {
        SCOPED_TRACE(edge);
        Mesh mesh(Shapes::Sheet(5, 5));
        Testing::DrapeTexture(mesh);
        for (Triangle* const t : mesh.GetTriangles()) {
            t->Texture = 1;
            t->ExtraData.AddExtraData(*new ExtraData::MeshClassificationExtraData);
        }
        const std::uint32_t before = mesh.GetTriangleCount();
        split(mesh.Convert(), edge);
        EXPECT_EQ(mesh.GetTriangleCount(), before + 2);
        EXPECT_LT(Testing::FarthestTextureShift(mesh), 1e-6);
        for (Triangle* const t : mesh.GetTriangles()) {
            EXPECT_EQ(t->Texture, 1);
            EXPECT_NE(t->ExtraData.GetExtraData(General::GetFactoryTypeId<ExtraData::MeshClassificationExtraData>()),
                      nullptr);
        }
        EXPECT_EQ(mesh.Convert().GetBrokenInvariant(), "");
    }
}

}  // namespace
}  // namespace kyl::Data::Surface
