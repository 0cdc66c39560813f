#include "kyl/data/surface/MeshTables.h"

#include <gtest/gtest.h>

#include "kyl/data/line/GMultiLine.h"
#include "kyl/data/line/MultilineTables.h"
#include "kyl/testing/Shapes.h"

namespace kyl::Data::Surface {
namespace {

// The sanitizers see a wrong owner.
TEST(MeshTables, ViewsBorrowAndTheOthersHandOver) {
    std::vector<Mesh> meshes{Testing::Shapes::Cube(), Testing::Shapes::Tetrahedron()};
    const Mesh shared = meshes[0];
    EXPECT_EQ(&ToMeshVector(ToGPolyhedronViewTable(meshes))[1].Convert(), &meshes[1].Convert());

    auto copies = ToGPolyhedronTable(meshes);
    EXPECT_TRUE(meshes.empty());
    EXPECT_NE(copies[0], &shared.Convert());
    EXPECT_EQ(shared.GetTriangleCount(), 12u);

    const GPolyhedron* const second = copies[1];
    meshes = MoveToMeshVector(copies);
    EXPECT_TRUE(copies.empty());
    EXPECT_EQ(&meshes[1].Convert(), second);
    EXPECT_EQ(meshes[1].GetTriangleCount(), 4u);
}

TEST(MultilineTables, ViewsBorrowAndTheOthersHandOver) {
    Collection::TableSimpleOf<GMultiLine> table;
    table.Add(new GMultiLine);
    table.Add(new GMultiLine);
    const GMultiLine* const second = table[1];
    const std::vector<Multiline> lines = Line::ToMultilineVector(table);
    EXPECT_TRUE(table.empty());
    EXPECT_EQ(Line::ToGMultiLineTable(lines)[1], second);
}

TEST(MultilineTables, MovedPolylinesOutliveTheirHandles) {
    const GPointDouble a(0, 0, 0), b(1, 0, 0), c(1, 1, 0);
    std::vector<Multiline> lines{GMultiLine{a, b}, GMultiLine{a, b, c}};
    const Multiline shared = lines[1];
    const auto table = Line::MoveToGMultiLineTable(std::move(lines));
    ASSERT_EQ(table.size(), 2u);
    EXPECT_EQ(table[0]->GetPointCount(), 2u);
    EXPECT_EQ(table[1]->GetPointCount(), 3u);
    EXPECT_TRUE(lines.empty());
    EXPECT_TRUE(shared.IsEmpty());
}

}  // namespace
}  // namespace kyl::Data::Surface
