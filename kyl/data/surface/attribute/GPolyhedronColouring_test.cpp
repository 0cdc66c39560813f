#include <gtest/gtest.h>

#include <random>

#include "kyl/data/cloud/GCloud.h"
#include "kyl/data/surface/Mesh.h"
#include "kyl/testing/HardTrials.h"
#include "kyl/testing/Random.h"
#include "kyl/testing/Shapes.h"

namespace kyl::Data::Surface {
namespace {

using namespace Testing;
using Far = GPolyhedron::FarVertices;
using Outcome = GPolyhedron::ColouringResult;

// Over a square of side 4, each point in a colour of its own.
GCloud Scan(int type, double x, std::int32_t firstColor) {
    Random random(firstColor);
    std::uniform_real_distribution<double> next(0.0, 4.0);
    GCloud cloud(type);
    for (std::int32_t i = 0; i < 200; ++i) {
        Math::Algebra::GPointDoubleCol p;
        p.x = x + next(random), p.y = next(random), p.z = 0.05 * next(random);
        Primitive::ColorValue colour;
        colour.SetRGB(firstColor + i);
        p.colour = colour.Word;
        cloud.AddPointInMemory(p);
    }
    return cloud;
}

int Paint(GPolyhedron& mesh, std::initializer_list<GCloud*> clouds, int mode, const unsigned char* colour = nullptr) {
    Collection::TableSimpleOf<GCloud> table;
    for (GCloud* const cloud : clouds) table.Add(cloud);
    return mesh.PutColorOnVertex(table, 0.5, mode, colour, nullptr);
}

TEST(PutColorOnVertex, AgreesWithAPlainSearch) {
    GCloud a = Scan(GCloud::RgbColor, 0.0, 1000), b = Scan(GCloud::Intensity, 3.0, 2000);
    GPolyhedron sheet = Shapes::Sheet(10, 4);
    const unsigned char red[] = {255, 0, 0};
    ASSERT_EQ(Paint(sheet, {&a, &b}, Far::KeepTheirColour, red), Outcome::Done);
    EXPECT_EQ(sheet.GetType(), GPolyhedron::RgbColor);
    for (const MeshVertex* const v : sheet.Vertices) {
        double best = 0.5;
        std::int32_t expected = 255;
        for (const GCloud* const cloud : {&a, &b})
            for (std::size_t i = 0; i < cloud->GetNumber(); ++i)
                if (const auto p = cloud->GetPoint(i); (p - v->Position).Length() < best)
                    best = (p - v->Position).Length(), expected = Primitive::ColorValue(p.colour).GetColorRef();
        ASSERT_EQ(v->Colour.GetColorRef(), expected);
    }
}

TEST(PutColorOnVertex, KeepsValuesAndTheColoursOfFarVerticesAsAsked) {
    GCloud colored = Scan(GCloud::RgbColor, 0.0, 1000), plain;
    GPolyhedron sheet = Shapes::Sheet(10, 4);
    for (MeshVertex* const v : sheet.Vertices) v->Colour.SetValueFloat(1.5f);
    sheet.SetType(GPolyhedron::FloatValue);
    sheet.SetGradientRange(1.0f, 2.0f);
    EXPECT_EQ(Paint(sheet, {&plain}, Far::GetDefaultColour), Outcome::NotAllClouds);
    EXPECT_EQ(sheet.GetType(), GPolyhedron::FloatValue);

    const auto& far = sheet.GetVertexNear(0.0, {10, 0, 0})->Colour;
    const unsigned char red[] = {255, 0, 0};
    EXPECT_EQ(Paint(sheet, {&plain, &colored}, Far::GetDefaultColour, red), Outcome::NotAllClouds);
    EXPECT_EQ(sheet.GetType(), GPolyhedron::CompressedValue);
    Paint(sheet, {&colored}, Far::KeepTheirColour);
    EXPECT_EQ(far.GetColorRef(), 255);
    Paint(sheet, {&colored}, Far::GetDefaultColour);
    EXPECT_EQ(far.GetColorRef(), 0x808080);
    for (const MeshVertex* const v : sheet.Vertices) ASSERT_NEAR(v->Colour.GetValue(1.0f, 2.0f), 1.5, 0.01);
}

TEST(PutColorOnVertex, ADeletedPartDoesntWidenTheDefaultDistance) {
    GCloud cloud = Scan(GCloud::RgbColor, 0.0, 1000);
    GPolyhedron sheet = Shapes::Sheet(10, 4);
    auto* const left = new MeshVertex(1e4, 0.0, 0.0);
    sheet.Vertices.RecordNewElm(left);
    Collection::TableSimpleOf<GCloud> table;
    table.Add(&cloud);
    ASSERT_EQ(sheet.PutColorOnVertex(table, 0.0, Far::GetDefaultColour, nullptr, nullptr), Outcome::Done);
    EXPECT_EQ(sheet.GetVertexNear(0.0, {10, 0, 0})->Colour.GetColorRef(), 0x808080);
    sheet.Triangles[0]->Vertex[1] = nullptr;  // as damaged files leave it
    EXPECT_EQ(sheet.PutColorOnVertex(table, 0.0, Far::GetDefaultColour, nullptr, nullptr), Outcome::Done);
}

TEST(PutColorOnVertex, ColoursHardMeshes) {
    GCloud cloud = Scan(GCloud::RgbColor, 0.0, 1000);
    OnHardMeshes([&](Mesh& mesh, const HardCase&) {
        EXPECT_EQ(Paint(mesh.Convert(), {&cloud}, Far::KeepTheirColour), Outcome::Done);
        for (const MeshVertex* const v : mesh.Convert().Vertices) ASSERT_TRUE(v->Colour.IsColour());
    });
}

}  // namespace
}  // namespace kyl::Data::Surface
