#include "kyl/data/extradata/TriangleLayeredIndices.h"

#include <gtest/gtest.h>

#include <functional>

#include "kyl/data/extradata/TriangleExtraLegacyID.h"
#include "kyl/data/surface/Mesh.h"
#include "kyl/platform/table/TableIndex.h"
#include "kyl/testing/Shapes.h"

namespace kyl::Data::ExtraData {
namespace {

using Collection::NoTableIndex;

Mesh Sheet() { return Mesh(Testing::Shapes::Sheet(40, 30)); }  // 2,400 triangles

// What each triangle gives, by its present place.
std::vector<std::uint32_t> Recorded(const Mesh& mesh, std::uint32_t (*get)(const Mesh&, std::uint32_t)) {
    std::vector<std::uint32_t> recorded;
    for (std::uint32_t i = 0; i < mesh.GetTriangleCount(); ++i) recorded.push_back(get(mesh, i));
    return recorded;
}

std::vector<std::uint32_t> Places(const Mesh& mesh) {
    std::vector<std::uint32_t> places(mesh.GetTriangleCount());
    for (std::uint32_t i = 0; i < places.size(); ++i) places[i] = i;
    return places;
}

TEST(TriangleExtraLegacyID, StaysWithItsTriangle) {
    Mesh mesh = Sheet();
    {
        const ScopeWithLegacyIDs ids(mesh);
        std::vector<std::uint32_t> expected = Places(mesh);
        EXPECT_EQ(Recorded(mesh, GetLegacyID), expected);
        const Mesh copy = mesh.Clone();
        mesh.DeleteTriangles({5});
        EXPECT_EQ(GetLegacyID(mesh.GetTriangle(5)), expected.back()) << "the last triangle moved into the gap";
        EXPECT_EQ(Recorded(copy, GetLegacyID), expected);
        SetupExtraLegacyIDs(mesh);
        EXPECT_EQ(Recorded(mesh, GetLegacyID), Places(mesh));
    }
    EXPECT_EQ(GetLegacyID(mesh, 0), NoTableIndex);
}

TEST(TriangleLayeredIndices, ScopesNest) {
    Mesh mesh = Sheet();
    const std::uint32_t last = mesh.GetTriangleCount() - 1;
    {
        const ScopeWithLayeredIndices outer(mesh);
        mesh.DeleteTriangles({5});
        {
            const ScopeWithLayeredIndices inner(mesh);
            EXPECT_EQ(Recorded(mesh, GetLayeredIndex), Places(mesh));
        }
        EXPECT_EQ(GetLayeredIndex(mesh, 5), last);
        EXPECT_EQ(GetLayeredIndex(mesh, 6), 6u);
        EXPECT_TRUE(AreLayeredIndicesDefined(mesh));
    }
    EXPECT_FALSE(AreLayeredIndicesDefined(mesh));
    EXPECT_EQ(GetLayeredIndex(mesh, 5), NoTableIndex);
}

TEST(TriangleLayeredIndices, OneTriangleWithoutThemIsFound) {
    std::vector<Mesh> meshes;
    EXPECT_TRUE(AreLayeredIndicesDefined(meshes));
    for (int i = 0; i < 100; ++i) SetupLayeredIndices(meshes.emplace_back(Testing::Shapes::Cube()));
    EXPECT_TRUE(AreLayeredIndicesDefined(meshes));
    meshes[70].GetTriangle(11).ExtraData.DeleteExtraData(TriangleLayeredIndices().GetPID());
    EXPECT_FALSE(AreLayeredIndicesDefined(meshes));
}

TEST(TriangleLayeredIndices, EmptyMeshesHaveNothingToRecord) {
    Mesh mesh;
    const ScopeWithLegacyIDs ids(mesh);
    const ScopeWithLayeredIndices indices(mesh);
    EXPECT_TRUE(AreLayeredIndicesDefined(mesh));
}

}  // namespace
}  // namespace kyl::Data::ExtraData
