#include <gtest/gtest.h>

#include <utility>

#include "kyl/data/extradata/TriangleUVCoords.h"
#include "kyl/data/surface/GPolyhedron.h"
#include "kyl/data/surface/Mesh.h"
#include "kyl/platform/table/TableCluster.h"
#include "kyl/testing/Shapes.h"
#include "kyl/texture/KylTextureStatic.h"

namespace kyl::Data::Surface {
namespace {

namespace Shapes = Testing::Shapes;
using Primitive::ColorValue;
using Texture::KylTextureStatic;

TEST(GPolyhedronMerge, MeshesMoveIntoAnother) {
    Mesh all(Shapes::Cube());
    const Mesh second(Shapes::Cube(1.0, {1.0, 0.0, 0.0}));  // a common face
    all.CreateSpaceTree(Mesh::SpaceTreeWaitMode::Wait);
    all.AddMesh(second, false, nullptr);
    EXPECT_EQ(second.GetTriangleCount(), 12u);
    EXPECT_EQ(all.GetTriangleCount(), 24u);
    EXPECT_EQ(all.GetVertexCount(), 12u);
    EXPECT_EQ(all.CountPieces(false), 2u);
    EXPECT_NEAR(all.ComputeVolume(), 2.0, 1e-12);
    EXPECT_EQ(all.Convert().GetBrokenInvariant(), "");

    Mesh third(Shapes::Cube(1.0, {5.0, 0.0, 0.0}));
    const Mesh alsoThird = third;
    all.AddMesh(std::move(third), false, nullptr);
    EXPECT_TRUE(alsoThird.IsEmpty());
    std::vector<Mesh> more{Mesh(Shapes::Tetrahedron()), Mesh(), Mesh(Shapes::Torus())};
    all.AddMesh(std::as_const(more), false, nullptr);
    EXPECT_EQ(more[0].GetTriangleCount(), 4u);
    all.AddMesh(std::move(more), false, nullptr);
    EXPECT_TRUE(more.empty());
    EXPECT_EQ(all.CountPieces(true), 7u);
    all.AddMesh(std::vector<Mesh>(), false, nullptr);
    EXPECT_EQ(all.Convert().GetBrokenInvariant(), "");
}

TEST(GPolyhedronMerge, TexturesOfOneFileBecomeOne) {
    const auto textured = [](std::vector<const char*> files) {
        GPolyhedron mesh = Shapes::Tetrahedron();
        for (const char* const file : files) mesh.AddTexture(new KylTextureStatic(IO::FilePath(file)));
        for (auto* const t : mesh.Triangles) t->Texture = std::uint16_t(t->TableIndex);
        return mesh;
    };
    GPolyhedron mesh = textured({"a", "b"}), other = textured({"b", "c"});
    other += Math::Algebra::GVector3(9.0, 0.0, 0.0);
    mesh.AddCompound(other, 0, nullptr);
    EXPECT_TRUE(other.Triangles.empty());
    ASSERT_EQ(mesh.Textures.size(), 3u);
    for (std::uint32_t i = 0; i < 4; ++i) {  // the last one came first
        const std::uint16_t expected[] = {0xFFFF, 0xFFFF, 2, 1};
        EXPECT_EQ(mesh.Triangles[4 + i]->Texture, expected[i]);
    }
}

TEST(GPolyhedronMerge, OnlyCoordinatesOfStaticTexturesMove) {
    GPolyhedron mesh = Shapes::Tetrahedron();
    GPolyhedron::MeshExtraDataTable all;
    mesh.AddTriangleExtraData(General::GetFactoryTypeId<ExtraData::TriangleUVCoords>(), &all);
    mesh.Triangles[0]->Texture = mesh.AddTexture(new KylTextureStatic);
    EXPECT_FALSE(mesh.HasProjectedTextures());
    auto* const centered = new KylTextureStatic({}, true);
    centered->HorizontalFactor = 2.0f;
    centered->VerticalFactor = 4.0f;
    mesh.Triangles[1]->Texture = mesh.AddTexture(centered);
    EXPECT_TRUE(mesh.HasProjectedTextures());
    mesh.Triangles[2]->Texture = 7;  // there is none

    mesh.TextureMove(0.5f, 2.0f);
    const std::pair<double, double> expected[] = {{0.5, 2.0}, {0.25, 0.5}, {0.0, 0.0}, {0.0, 0.0}};
    for (unsigned i = 0; i < 4; ++i) {
        const auto uv = static_cast<ExtraData::TriangleUVCoords*>(all[i])->GetCoords(2);
        EXPECT_EQ(std::pair(uv.x, uv.y), expected[i]);
    }
    mesh.TextureNumberUpdate(7, 1);
    for (const unsigned i : {0u, 1u, 2u}) EXPECT_EQ(mesh.Triangles[i]->Texture, std::min(i, 1u));
}

TEST(GPolyhedronMerge, MeshesFromArrays) {
    const GPointDouble points[] = {{0, 0, 0}, {1, 0, 0}, {1, 1, 0}, {0, 1, 0}, {5, 0, 0}, {6, 0, 0}, {5, 1, 0}};
    const std::vector<unsigned> indices{0, 1, 2, 0, 2, 3, 4, 5, 6, 0, 1, 7};  // the last one names no point
    const auto create = [&](unsigned indexCount, unsigned options) {
        const auto meshes = GPolyhedron::CreateMesh(points, 7, indices.data(), indexCount, options, nullptr);
        std::vector<double> areas;
        for (unsigned i = 0; meshes && i < meshes->size(); ++i) areas.push_back((*meshes)[i]->GetSurface());
        return areas;
    };
    EXPECT_EQ(create(9, 0), (std::vector{1.0, 0.5}));
    EXPECT_EQ(create(12, 1), (std::vector{1.0, 0.5}));
    EXPECT_EQ(create(8, 1), (std::vector{1.0}));
    for (const unsigned count : {0u, 8u, 12u}) EXPECT_TRUE(create(count, 0).empty());
    EXPECT_FALSE(GPolyhedron::CreateMesh(points, 2, indices.data(), 3, 1, nullptr));
    EXPECT_FALSE(GPolyhedron::CreateMesh(points, 7, nullptr, 3, 1, nullptr));
}

TEST(GPolyhedronMerge, TypesAndRanges) {
    const auto valued = [](int type, float min, float max, float value) {
        auto mesh = std::make_unique<GPolyhedron>(Shapes::Tetrahedron());
        mesh->SetType(type);
        mesh->SetGradientRange(min, max);
        for (auto* const v : mesh->Vertices) {
            if (type == GPolyhedron::FloatValue) {
                v->Colour.SetValueFloat(value);
            } else {
                v->Colour.SetRGB(std::uint8_t(1), std::uint8_t(2), std::uint8_t(3));
                v->Colour.SetCompressedValue(value, min, max);
            }
        }
        return mesh;
    };
    for (const int type : {GPolyhedron::FloatValue, GPolyhedron::CompressedValue}) {
        SCOPED_TRACE(type);
        GPolyhedron mesh;
        for (const float value : {1.0f, 5.0f, 3.0f}) {
            auto other = valued(type, value - 1.0f, value + 1.0f, value);
            *other += Math::Algebra::GVector3(10.0 * value, 0.0, 0.0);
            mesh.AddCompound(std::move(other), 0, nullptr);
        }
        float min = 0.0f, max = 0.0f;
        EXPECT_EQ(mesh.GetType(), type);
        EXPECT_EQ(mesh.GetGradientRange(min, max), 0);
        EXPECT_EQ(min, 0.0f);
        EXPECT_EQ(max, 6.0f);
        for (const auto* const v : mesh.Vertices)  // in 127 steps, some of them twice
            EXPECT_NEAR(v->Colour.GetValue(min, max), std::floor(v->Position.x / 10.0), 0.1);
    }

    Collection::TableSimpleDOf<GPolyhedron> mixed;
    mixed.Add(valued(GPolyhedron::FloatValue, 0.0f, 1.0f, 0.5f).release());
    mixed.Add(valued(GPolyhedron::CompressedValue, 0.0f, 1.0f, 0.5f).release());
    GPolyhedron mesh;
    mesh.AddCompound(mixed, 0, nullptr);
    EXPECT_TRUE(mixed.empty());
    EXPECT_EQ(mesh.GetType(), GPolyhedron::NoValue);

    mesh.AddCompound(valued(GPolyhedron::RgbColor, 0.0f, 1.0f, 0.5f), 0, nullptr);
    mesh.AddCompound(std::make_unique<GPolyhedron>(Shapes::Tetrahedron()), 0, nullptr);
    EXPECT_EQ(mesh.GetType(), GPolyhedron::RgbColor) << "a mesh without colours takes none away";
}

TEST(GPolyhedronMerge, WhatWasNotMeasuredHasNoValue) {
    for (const int type : {GPolyhedron::FloatValue, GPolyhedron::CompressedValue}) {
        for (const bool isPlainFirst : {false, true}) {
            SCOPED_TRACE(testing::Message() << type << " " << isPlainFirst);
            auto measured = std::make_unique<GPolyhedron>(Shapes::Tetrahedron());
            for (MeshVertex* const v : measured->Vertices) v->Colour.SetValueFloat(1.5f);
            measured->SetType(GPolyhedron::FloatValue);
            measured->SetGradientRange(1.0f, 2.0f);
            measured->SetType(type);
            auto plain = std::make_unique<GPolyhedron>(Shapes::Moved(Shapes::Tetrahedron(), {10.0, 0.0, 0.0}));

            GPolyhedron& mesh = isPlainFirst ? *plain : *measured;
            mesh.AddCompound(std::move(isPlainFirst ? measured : plain), 0, nullptr);
            EXPECT_EQ(mesh.GetType(), type);
            for (const MeshVertex* const v : mesh.Vertices)
                EXPECT_EQ(v->Colour.GetValue(1.0f, 2.0f), v->Position.x < 5.0 ? 1.5f : ColorValue::NoValue);
        }
    }
}

}  // namespace
}  // namespace kyl::Data::Surface
