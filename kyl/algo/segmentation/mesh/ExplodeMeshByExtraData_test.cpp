/*
 * Tests the cutting by extra data, and the cutting by class that is built on it. AddClass hangs a
 * classification datum on a triangle, and ClassOf reads it back as the key, so the tests decide
 * which triangle belongs to which piece. They cover repeated and multiple keys, the exit codes,
 * the fallback for a mesh that isn't fully classified, and hard input.
 */
#include "kyl/algo/segmentation/mesh/ExplodeMeshByExtraData.h"

#include <gtest/gtest.h>

#include "kyl/algo/segmentation/mesh/ExplodeMeshClassification.h"
#include "kyl/data/extradata/MeshExtraDataTypes.h"
#include "kyl/testing/HardInput.h"
#include "kyl/testing/MeshJudge.h"
#include "kyl/testing/Shapes.h"

namespace kyl::Algo::Segmentation {
namespace {

using namespace Testing;
using Class = Data::ExtraData::MeshClassificationExtraData;
using ByExtraData = ExplodeMeshByExtraData;
using ByClass = ExplodeMeshClassification;

int ClassType() { return General::GetFactoryTypeId<Class>(); }
// The cast holds only for a datum of ClassType(). GroupByKey compares the type id before it calls
// the function.
std::uint64_t ClassOf(const Data::ExtraData::MeshExtraDataBase& datum) {
    return static_cast<const Class&>(datum).Content;
}

void AddClass(Triangle& t, std::uint8_t value) {
    auto datum = std::make_unique<Class>();
    datum->Content = value;
    // The pointer is released because the datum lives on in the triangle's extra data.
    t.ExtraData.AddExtraData(*datum.release());
}

TEST(ExplodeMeshByExtraData, PutsATriangleOnceIntoThePieceOfEachOfItsKeys) {
    Mesh mesh(Shapes::Sheet(2, 1));
    // Triangle 0 gets class 7 once and triangle 3 four times, yet piece 7 must count 2 triangles,
    // not 5.
    for (const unsigned i : {0, 3, 3, 3, 3}) AddClass(mesh.GetTriangle(i), 7);
    // Key 2 is added last and still comes first in the output, which goes by key. Triangle 3 is
    // now in both pieces.
    AddClass(mesh.GetTriangle(3), 2);
    const auto [output, code] = ByExtraData::Compute({mesh, ClassType(), ClassOf});
    ASSERT_EQ(code, ByExtraData::ExitCode::Success);
    ASSERT_EQ(output.AssignedMeshes.size(), 2u);
    EXPECT_EQ(output.AssignedMeshes[0].Key, 2u);
    EXPECT_EQ(output.AssignedMeshes[0].Mesh.GetTriangleCount(), 1u);
    EXPECT_EQ(output.AssignedMeshes[1].Key, 7u);
    EXPECT_EQ(output.AssignedMeshes[1].Mesh.GetTriangleCount(), 2u);
}

TEST(ExplodeMeshByExtraData, TellsWhyThereAreNoPieces) {
    using enum ByExtraData::ExitCode;
    Mesh mesh(Shapes::Sheet(4, 4)), other(Shapes::Cube());
    // The function is missing here too: the empty mesh is reported first.
    EXPECT_EQ(ByExtraData::Compute({Mesh(), ClassType(), {}}).ExitCode, EmptyMesh);
    EXPECT_EQ(ByExtraData::Compute({mesh, ClassType(), {}}).ExitCode, NoKeyFunction);
    EXPECT_EQ(ByExtraData::Compute({mesh, ClassType(), ClassOf}).ExitCode, NoExtraData);

    AddClass(mesh.GetTriangle(0), 1);
    AddClass(mesh.GetTriangle(9), 2);
    // Triangle 9 has a datum, so it is among those to copy, and its foreign corner makes that
    // fail.
    MeshVertex* const own = std::exchange(mesh.GetTriangle(9).Vertex[0], &other.GetVertex(0));
    const auto [output, code] = ByExtraData::Compute({mesh, ClassType(), ClassOf});
    mesh.GetTriangle(9).Vertex[0] = own;
    EXPECT_EQ(code, Failure);
    EXPECT_TRUE(output.AssignedMeshes.empty());
}

TEST(ExplodeMeshClassification, GivesACopyOfTheWholeWhenATriangleHasNoClass) {
    Mesh mesh(Shapes::Cube());
    // The loop starts at 1, so triangle 0 of the 12 has no class, and that one is enough for the
    // fallback.
    for (unsigned i = 1; i < 12; ++i) AddClass(mesh.GetTriangle(i), 3);
    const auto [output, code] = ByClass::Compute({mesh});
    EXPECT_EQ(code, ByClass::ExitCode::MissingClassification);
    ASSERT_EQ(output.ClassifiedMeshes.size(), 1u);
    EXPECT_EQ(output.ClassifiedMeshes[0].Class, 0);
    EXPECT_FALSE(output.ClassifiedMeshes[0].Mesh.IsShallowCopy(mesh));
    EXPECT_EQ(CornersOf(output.ClassifiedMeshes[0].Mesh), CornersOf(mesh));
}

TEST(ExplodeMeshClassification, LosesNoTriangleOfHardInput) {
    for (auto& [name, mesh] : HardInput::Meshes()) {
        SCOPED_TRACE(name);
        // Each triangle gets one class: 200 for indices 0, 5, 10 and so on, else 1. So each
        // belongs to one piece, and the counts below must add up to the whole.
        for (Triangle* const t : mesh.GetTriangles()) AddClass(*t, t->TableIndex % 5 == 0 ? 200 : 1);
        const auto [output, code] = ByClass::Compute({mesh});
        EXPECT_EQ(code, mesh.IsEmpty() ? ByClass::ExitCode::EmptyMesh : ByClass::ExitCode::Success);
        std::uint32_t count = 0;
        for (const auto& [value, piece] : output.ClassifiedMeshes) {
            ExpectSound(piece, CountDoubledEdges(piece));
            for (const Triangle* const t : piece.GetTriangles())
                EXPECT_EQ(ClassOf(*t->ExtraData.GetExtraData(ClassType())), value);
            count += piece.GetTriangleCount();
        }
        EXPECT_EQ(count, mesh.GetTriangleCount());
    }
}

}  // namespace
}  // namespace kyl::Algo::Segmentation
