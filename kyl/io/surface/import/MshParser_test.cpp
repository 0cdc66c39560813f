/*
 * Writes small meshes with SaveMsh, or texts by hand, to one file in a temporary folder and reads
 * them back through GPolyhedron::ReadExplodedPoly. The fixture holds the path, a square and the
 * error count that Read fills. Since SaveMsh can append, the order of the saves within a test
 * matters.
 */
#include <gtest/gtest.h>

#include "kyl/data/surface/GPolyhedron.h"
#include "kyl/foundation/Exceptions.h"
#include "kyl/testing/DamagedFiles.h"
#include "kyl/testing/QuietLog.h"
#include "kyl/testing/Shapes.h"
#include "kyl/testing/TempFolder.h"

namespace kyl::Data::Surface {
namespace {

namespace Shapes = Testing::Shapes;
using Exception::EFileError::E_SyntaxError;
using Testing::ReadText;
using Testing::WriteText;

// What SaveMsh writes for the square below its "Mesh:" line. It has no values of its own, so each
// vertex gets 0.5; the one edge, 2 0, is the diagonal that both faces share.
const std::string Block =
    "Vertex_Count: 4 I\n0 0 0 0.5\n1 0 0 0.5\n1 1 0 0.5\n0 1 0 0.5\nEdge_Count: 1\n2 0\nFace_Count: 2\n0 1 2\n0 2 3\n";

class MshFiles : public testing::Test {
protected:
    auto Read(const std::string& file) { return GPolyhedron::ReadExplodedPoly(file, "", err, nullptr, 6, 0.0, true); }

    // Stands before path, which is made from it: members are initialised in the order of their
    // declaration.
    const Testing::TempFolder folder;
    const std::string path = folder / "mesh.msh";
    GPolyhedron square = Shapes::FromArrays({{0, 0, 0}, {1, 0, 0}, {1, 1, 0}, {0, 1, 0}}, {{0, 1, 2}, {0, 2, 3}});
    int err = -1;
};

TEST_F(MshFiles, BlocksAreAppended) {
    EXPECT_EQ(square.SaveMsh(path, 1, nullptr), 0);
    EXPECT_EQ(square.SaveMsh(path, 1, nullptr), 0);
    EXPECT_EQ(ReadText(path), "Mesh_Count: 2\nMesh: 0\n" + Block + "Mesh: 1\n" + Block);
    // With 0 the file starts anew, so that the two blocks give way to one.
    square.SaveMsh(path, 0, nullptr);
    EXPECT_EQ(ReadText(path), "Mesh_Count: 1\nMesh: 0\n" + Block);
    WriteText(path, "a note");
    square.SaveMsh(path, 1, nullptr);
    EXPECT_EQ(ReadText(path), "a note\nMesh_Count: 1\nMesh: 0\n" + Block);
}

// The second block widens the range of values, which must hold for the first one too.
TEST_F(MshFiles, ValuesAndColoursComeBack) {
    for (const int type : {0, 1, 2, 3}) {
        SCOPED_TRACE(type);
        // Also tells SaveMsh whether to append: block 0 replaces the file of the type before.
        for (const int block : {0, 1}) {
            GPolyhedron cube = Shapes::Cube(1.0, {2.0 + 2 * block, 0, 0});
            cube.SetType(type);
            cube.SetGradientRange(2.0f, 5.0f);
            for (Primitive::MeshVertex* const v : cube.Vertices) {
                if (type == 1) v->Colour.SetValueFloat(float(v->Position.x));
                if (type >= 2) v->Colour.SetRGB(0x102000 + int(v->Position.x));
                if (type == 3) v->Colour.SetCompressedValue(float(v->Position.x), 2.0f, 5.0f);
            }
            cube.SaveMsh(path, block, nullptr);
        }
        const auto meshes = Read(path);
        ASSERT_TRUE(meshes && meshes->size() == 2);
        for (const GPolyhedron* const mesh : *meshes) {
            EXPECT_NEAR(mesh->GetVolume(), 1.0, 1e-12);
            // Values are written for each type, so 0 comes back as 1 and 2 as 3.
            EXPECT_EQ(mesh->GetType(), type | 1);
            float min = 0.0f, max = 0.0f;
            mesh->GetGradientRange(min, max);
            for (const Primitive::MeshVertex* const v : mesh->Vertices) {
                EXPECT_NEAR(v->Colour.GetValue(min, max), type & 1 ? v->Position.x : 0.5, 0.03);
                EXPECT_EQ(v->Colour.GetColorRef(), type & 2 ? 0x102000 + int(v->Position.x) : 0);
            }
        }
    }
}

TEST_F(MshFiles, WhatEndsABlockOrTheFile) {
    // At z = 7 it shares no point with the square at z = 0.
    const std::string triangle = "Vertex_Count: 3\n0 0 7\n1 0 7\n0 1 7\nFace_Count: 1\n0 1 2\n";
    const struct {
        const char* What;
        std::string Text;
        unsigned Meshes;
        int Errors;
    } cases[] = {
        {"no line between blocks", triangle + Block, 2, 0},
        {"a vertex of another block", Block + triangle + "0 1 3\n", 2, 1},
        {"four corners", triangle + "0 1 2 0\n0 1 9\n" + Block, 2, 0},
        {"two vertices", Block + "Vertex_Count: 2\n0 0 0\n1 1 1\nFace_Count: 0\n" + triangle, 1, 0},
    };
    for (const auto& [what, text, count, errors] : cases) {
        SCOPED_TRACE(what);
        WriteText(path, text);
        EXPECT_EQ(Read(path)->size(), count);
        EXPECT_EQ(err, errors);
    }
    WriteText(path, "Vertex_Count: 3\n1 2 3 4 5\n");
    EXPECT_THROW(Read(path), E_SyntaxError);
}

TEST_F(MshFiles, SurviveDamage) {
    const Testing::QuietLog quiet;
    WriteText(path, Block + "Vertex_Count: 3\n0 0 7 1 2 3\n1 0 7 5 1 2 3\n0 1 7\nFace_Count: 1\n0 1 2\n");
    Testing::ForEachDamage(path, [&](const std::string& damaged) {
        // Appends before reading, so that both meet the damage. An exception other than
        // E_SyntaxError fails the test.
        square.SaveMsh(damaged, 1, nullptr);
        try {
            Read(damaged);
        } catch (const E_SyntaxError&) {
        }
    });
}

}  // namespace
}  // namespace kyl::Data::Surface
