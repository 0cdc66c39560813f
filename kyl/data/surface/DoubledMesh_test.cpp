#include <gtest/gtest.h>

#include <cmath>

#include "kyl/data/surface/DoubledMesh_internal.h"
#include "kyl/data/surface/GPolyhedron.h"
#include "kyl/math/AccuracyWithin.h"
#include "kyl/testing/Shapes.h"

namespace kyl::Data::Surface {
namespace {

using namespace Testing;

TEST(DoubledMesh, NoPieceIsTakenForAnotherThatLiesCloseAroundIt) {
    constexpr double Shrinkage = 0.96;
    const GPolyhedron ball = Shapes::Globe(300, 1.0);
    for (const bool isClose : {false, true}) {
        SCOPED_TRACE(isClose);
        const GPolyhedron shell = Shapes::Globe(200, isClose ? 1.06 : 1.5);
        Mesh mesh = Shapes::Together(Shapes::Together(shell, ball), ball);
        const double volume = mesh.ComputeVolume();
        const auto shrink = [](Mesh& first) { return first.Transform(Math::Utility::EnlargedBy(Shrinkage)); };
        EXPECT_EQ(Details::ChangePiecesAlike(mesh, shrink), !isClose);
        EXPECT_NEAR(mesh.ComputeVolume(), isClose ? volume : volume * std::pow(Shrinkage, 3), 1e-9);
    }
}

TEST(DoubledMesh, EachCopyHasTheMarkedEdges) {
    Mesh mesh = Shapes::Together(Shapes::Cube(), Shapes::Cube());
    const auto countMarks = [&mesh] {
        int count = 0;
        for (const Triangle* const t : mesh.GetTriangles())
            for (int k = 0; k < 3; ++k) count += t->GetAttribEdge(k);
        return count;
    };
    for (Triangle* const t : mesh.Convert().Triangles) t->SetAttribEdge(1, 1);
    ASSERT_EQ(countMarks(), 24);
    const auto stretch = [](Mesh& first) { return first.Transform(Math::Utility::EnlargedBy(2.0)); };
    EXPECT_TRUE(Details::ChangeAlike(mesh, stretch));
    EXPECT_EQ(countMarks(), 24);
}

}  // namespace
}  // namespace kyl::Data::Surface
