#include "kyl/algo/polish/RemoveSpikesFromMesh.h"

#include <gtest/gtest.h>

#include "kyl/data/surface/Mesh.h"
#include "kyl/testing/HandledExceptions.h"
#include "kyl/testing/HardTrials.h"
#include "kyl/testing/Shapes.h"
#include "kyl/testing/StoppingGauge.h"

namespace kyl::Algo::Polish {
namespace {

using namespace Testing;
using ExitCode = RemoveSpikesFromMesh::ExitCode;
using Type = RemoveSpikesFromMesh::Type;

auto Clean(Mesh& mesh, const RemoveSpikesFromMesh::Input& input) {
    RemoveSpikesFromMesh::InOut inOut{mesh};
    return RemoveSpikesFromMesh::Compute(input, inOut);
}

// Of radius 1, with fifty vertices pulled out by five edge lengths.
Mesh Hedgehog() {
    GPolyhedron sphere = Shapes::Sphere(4);
    const double stretch = 1.0 + 5.0 * sphere.AverageEdgeLength(true);
    for (unsigned i = 0; i < 50; ++i) sphere.Vertices[7 + 51 * i]->Position *= stretch;
    Mesh mesh(std::move(sphere));
    mesh.CreateSpaceTree(Mesh::SpaceTreeWaitMode::Wait);
    return mesh;
}

TEST(RemoveSpikesFromMesh, LeavesOfAHedgehogTheSphere) {
    for (const Type type : {Type::LowSuppression, Type::IntermediateSuppression, Type::HighSuppression}) {
        Mesh mesh = Hedgehog();
        const unsigned before = mesh.GetVertexCount();
        const auto [output, code] = Clean(mesh, {.NumberOfIterations = 3, .PropagationLevel = 2, .Type = type});
        ASSERT_EQ(code, ExitCode::Success);
        ExpectSolid(mesh);
        for (const GPointDouble& p : VerticesOf(mesh)) ASSERT_NEAR(GVector3(p).Length(), 1.0, 1e-9);
        EXPECT_EQ(output.NumberOfRemovedSpikes, before - mesh.GetVertexCount());
        EXPECT_LT(output.NumberOfRemovedSpikes, 150u);
    }
}

TEST(RemoveSpikesFromMesh, ASpikeBesideABorderIsMovedIfAsked) {
    for (const bool moves : {false, true}) {
        Mesh mesh(Shapes::Sheet(2, 2, [](double x, double y) { return x == 1.0 && y == 1.0 ? 5.0 : 0.0; }));
        mesh.CreateSpaceTree(Mesh::SpaceTreeWaitMode::Wait);
        const auto [output, code] = Clean(mesh, {.Type = Type::LowSuppression, .UpdateIfNotRemovable = moves});
        EXPECT_EQ(output.NumberOfRemovedSpikes, 0u);
        EXPECT_EQ(output.NumberOfUpdatedSpikes, unsigned(moves));
        EXPECT_NEAR(mesh.ComputeMaxDimension(), moves ? 2.0 : 5.0, 1e-12);
        ExpectSound(mesh);
    }
}

TEST(RemoveSpikesFromMesh, RefusesOrStopsWithASoundMesh) {
    Mesh empty, mesh = Hedgehog();
    const auto codeOf = [](const auto& result) {
        const auto& [output, code] = result;
        EXPECT_EQ(output.NumberOfRemovedSpikes, 0u);
        return code;
    };
    EXPECT_EQ(codeOf(Clean(empty, {.NumberOfIterations = 0})), ExitCode::EmptyMesh);
    EXPECT_EQ(codeOf(Clean(mesh, {.NumberOfIterations = 0})), ExitCode::NoIteration);
    EXPECT_EQ(codeOf(Clean(mesh, {.Type = Type::OnlyNonManifold})), ExitCode::Success);
    const HandledExceptions handled;
    StoppingGauge gauge(0.5);
    EXPECT_EQ(codeOf(Clean(mesh, {.Type = Type::LowSuppression, .ProgressBar = &gauge})), ExitCode::UnexpectedError);
    ExpectSolid(mesh);
}

TEST(RemoveSpikesFromMesh, LeavesHardMeshesSound) {
    OnHardMeshes([](Mesh& mesh, const HardCase& c) {
        const auto [output, code] = Clean(mesh, {3, 5, Type::HighSuppression, true});
        if (c.Succeeds(code == ExitCode::Success, {"empty"})) {
            EXPECT_FALSE(mesh.IsEmpty());
        }
    });
}

TEST(RemoveSpikesFromMesh, FindsSpikesAmongTurnedTriangles) {  // as files have them
    Mesh ball = Shapes::Sphere(4);
    for (std::uint32_t i = 0; i < ball.GetVertexCount(); i += 50) ball.GetVertex(i).Position *= 1.3;
    for (Triangle* const t : ball.GetTriangles())
        if (t->TableIndex % 9 == 0) t->Invert(0);
    RemoveSpikesFromMesh::InOut inOut{ball};
    const auto result = RemoveSpikesFromMesh::Compute(
        {.NumberOfIterations = 3, .Type = RemoveSpikesFromMesh::Type::LowSuppression}, inOut);
    EXPECT_GE(result.Output.NumberOfRemovedSpikes, 45u);
    EXPECT_LT(DistanceBetween(ball, Shapes::Sphere(4)), 0.05);
}

}  // namespace
}  // namespace kyl::Algo::Polish
