#include "kyl/data/surface/edit/LocalEdits_internal.h"

#include <gtest/gtest.h>

#include <array>
#include <functional>

#include "kyl/data/extradata/MeshExtraDataTypes.h"
#include "kyl/data/surface/Mesh.h"
#include "kyl/testing/DrapedTexture.h"
#include "kyl/testing/Shapes.h"

namespace kyl::Data::Surface {
namespace {

using ExtraData::DefectExtraData;
using ExtraData::IndexExtraData;
using ExtraData::MeshExtraDataColor;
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

// A step beyond the last one would stand for a value at the other end of the range.
TEST(CarryAlongSlope, CompressedValuesEndAtTheirRange) {
    GPolyhedron mesh;
    mesh.SetType(GPolyhedron::CompressedValue);
    MeshVertex low, high;
    low.Colour = Colour(0, 0, 0, 50);
    high.Colour = Colour(0, 0, 0, 60);
    std::array<const MeshVertex*, SlopeSize> others;
    others.fill(&low);
    others[0] = &high;
    constexpr int cases[][3] = {{40, 1, 50}, {4, -1, 0}, {120, 1, 126}};
    for (const auto& [step, rise, expected] : cases) {
        MeshVertex v;
        v.Colour = Colour(0, 0, 0, std::uint8_t(step));
        CarryAlongSlope(v, mesh, others, {double(rise), double(-rise)});
        EXPECT_EQ(v.Colour.GetValueComp127(), expected);
    }
}

template <class Datum>
Datum& Attach(MeshVertex& v) {
    auto* const datum = new Datum;
    v.ExtraData.AddExtraData(*datum);
    return *datum;
}
template <class Datum>
Datum* Find(MeshVertex& v) {
    return static_cast<Datum*>(v.ExtraData.GetExtraData(General::GetFactoryTypeId<Datum>()));
}

TEST(CarryIntoTriangle, MixesMeasuresCopiesMarksAndLeavesRecordsOfAlgorithms) {
    GPolyhedron mesh = Shapes::Tetrahedron();
    const Triangle& t = *mesh.Triangles[0];
    for (int k = 0; k < 3; ++k) {
        Attach<DefectExtraData>(*t.Vertex[k]).Info.Height = k;
        Attach<MeshExtraDataColor>(*t.Vertex[k]).Color = unsigned(k);
        Attach<IndexExtraData>(*t.Vertex[k]);
        t.Vertex[k]->ScanningDirectionSet(GVector3(k == 0, k == 1, k == 2));
    }
    MeshVertex v;
    Attach<DefectExtraData>(v);
    CarryIntoTriangle(v, mesh, t, {0.25, 0.5, 0.25 + 1e-3});

    EXPECT_NEAR(Find<DefectExtraData>(v)->Info.Height, 1.0, 2e-3);
    EXPECT_EQ(Find<MeshExtraDataColor>(v)->Color, 1u);
    EXPECT_EQ(Find<IndexExtraData>(v), nullptr);
    GVector3 direction;
    ASSERT_EQ(v.ScanningDirectionGet(direction), 0);
    EXPECT_LT((direction - GVector3(1, 2, 1).Normalized()).Length(), 1e-2);
    v.ExtraData.DeleteExtraData(General::GetFactoryTypeId<DefectExtraData>());
    EXPECT_EQ(Find<DefectExtraData>(v), nullptr);  // it had one, not two
}

// A sheet whose texture, values and classes tell the place.
Mesh DressedSheet() {
    Mesh mesh(Shapes::Sheet(6, 6));
    Testing::DrapeTexture(mesh);
    mesh.Convert().SetType(GPolyhedron::FloatValue);
    for (MeshVertex* const v : mesh.GetVertices()) v->Colour = Value(float(1.0 + v->Position.x + v->Position.y));
    for (Triangle* const t : mesh.GetTriangles()) {
        t->Texture = 1;
        t->ExtraData.AddExtraData(*new ExtraData::MeshClassificationExtraData);
    }
    return mesh;
}

TEST(SmallEdits, KeepWhatAMeshCarries) {
    const auto insert = [](GPolyhedron& mesh, const GPointDouble& p) {
        return mesh.AddPointVoro2D(GPolyhedron::UsualDepth, p, nullptr, 0, 0, 0.0, nullptr, nullptr) ==
               GPolyhedron::Voro2D::Done;
    };
    const auto split = [](GPolyhedron& mesh, int edge) {
        Triangle* const t = mesh.Triangles[2 * 14];
        TrackedMesh tracked(mesh, nullptr);
        auto* const v = new MeshVertex(t->Corner(edge) + 0.3 * (t->Corner((edge + 1) % 3) - t->Corner(edge)));
        mesh.Vertices.RecordNewElm(v);
        return SplitEdge(tracked, t, edge, *v).second != nullptr;
    };
    const struct {
        const char* name;
        std::function<bool(GPolyhedron&)> edit;
    } cases[] = {{"split of edge 0", [&](GPolyhedron& mesh) { return split(mesh, 0); }},
                 {"split of edge 1", [&](GPolyhedron& mesh) { return split(mesh, 1); }},
                 {"split of edge 2", [&](GPolyhedron& mesh) { return split(mesh, 2); }},
                 {"flip", [](GPolyhedron& mesh) { return mesh.FlipEdge(*mesh.Triangles[28], *mesh.Triangles[29]); }},
                 {"point in a triangle",
                  [&](GPolyhedron& mesh) {
                      return insert(mesh, {2.4, 2.3, 0.0});
                  }},
                 {"point on an edge",
                  [&](GPolyhedron& mesh) {
                      return insert(mesh, {2.4, 2.0, 0.0});
                  }},
                 {"collapse",
                  [](GPolyhedron& mesh) {
                      return mesh.CollapseEdge_Private(mesh.Triangles[28], 0, 1, 0, nullptr) == GPolyhedron::Collapsed;
                  }},
                 {"removal of a vertex", [](GPolyhedron& mesh) {
                      Triangle& t = *mesh.Triangles[28];
                      return GPolyhedron::RemoveVertex_Private(
                                 *t.Vertex[0], nullptr, t, GPolyhedron::VertexRemovalOption::MoveKeptVertex, 0, nullptr,
                                 -2.0) == GPolyhedron::VertexRemovalResult::Removed;
                  }}};
    for (const auto& [name, edit] : cases) {
        SCOPED_TRACE(name);
        Mesh mesh = DressedSheet();
        ASSERT_TRUE(edit(mesh.Convert()));
        mesh.Convert().UpdateTriUsing(GPolyhedron::DeleteUnused);
        EXPECT_LT(Testing::FarthestTextureShift(mesh), 1e-6);
        for (Triangle* const t : mesh.GetTriangles()) {
            EXPECT_EQ(t->Texture, 1);
            EXPECT_NE(t->ExtraData.GetExtraData(General::GetFactoryTypeId<ExtraData::MeshClassificationExtraData>()),
                      nullptr);
        }
        for (MeshVertex* const v : mesh.GetVertices())
            EXPECT_NEAR(v->Colour.GetValueFloat(), 1.0 + v->Position.x + v->Position.y, 1e-5);
        EXPECT_EQ(mesh.Convert().GetBrokenInvariant(), "");
    }
}

// Two images meet at x = 3. Vertices there may only go along that line.
TEST(SmallEdits, VerticesSlideAlongTheSeamsOfATexture) {
    Mesh mesh = DressedSheet();
    for (Triangle* const t : mesh.GetTriangles()) t->Texture = t->Corner(0).x + t->Corner(1).x + t->Corner(2).x > 9.0;
    int slides = 0;
    for (const Triangle* const t : mesh.GetTriangles()) {
        for (int k = 0; k < 3; ++k) {
            const double from = t->Corner(k).x, to = t->Corner((k + 1) % 3).x, y = t->Corner(k).y;
            if (y == 0.0 || y == 6.0) continue;  // where the seam ends
            EXPECT_EQ(IsSeam(*t, k), from == 3.0 && to == 3.0);
            EXPECT_EQ(SlidesAlongSeams(*t, k, (k + 1) % 3), from != 3.0 || to == 3.0);
            slides += from == 3.0 && to == 3.0;
        }
    }
    EXPECT_GT(slides, 0);
}

}  // namespace
}  // namespace kyl::Data::Surface
