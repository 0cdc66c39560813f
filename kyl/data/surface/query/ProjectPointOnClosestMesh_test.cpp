#include "kyl/data/surface/query/ProjectPointOnClosestMesh.h"

#include <gtest/gtest.h>

#include <algorithm>
#include <cmath>

#include "kyl/data/surface/Mesh.h"
#include "kyl/testing/Near.h"
#include "kyl/testing/Shapes.h"

namespace kyl::Algo::Projection {
namespace {

using ExitCode = ProjectPointOnClosestMesh::ExitCode;

std::vector<Mesh> Floors(const std::vector<double>& heights) {
    std::vector<Mesh> floors;
    for (const double z : heights) floors.emplace_back(Testing::Shapes::Sheet(2, 2, [z](double, double) { return z; }));
    return floors;
}

TEST(ProjectPointOnClosestMesh, TheOrderOfTheMeshesDoesNotMatter) {
    const GPointDouble p(0.7, 0.4, 0.0);
    const GVector3 up(0, 0, 2);
    const struct {
        const char* what;
        std::optional<GVector3> direction;
        bool isOrigin, isUnsigned;
        double height;
    } cases[] = {
        {"nearest", {}, false, false, 1},   {"line", up, false, false, -3},   {"ray", up, true, false, 1},
        {"ray down", -up, true, false, -2}, {"both ways", up, true, true, 1},
    };
    std::vector<double> heights{-3, -2, 1, 4};
    do {
        std::vector<Mesh> floors = Floors(heights);
        for (Mesh& floor : floors) floor.CreateSpaceTree(Mesh::SpaceTreeWaitMode::Wait);
        for (const auto& [what, direction, isOrigin, isUnsigned, height] : cases) {
            SCOPED_TRACE(what);
            const auto [hit, code] =
                ProjectPointOnClosestMesh::Compute({floors, p, direction, isOrigin, false, false, isUnsigned});
            ASSERT_EQ(code, ExitCode::Success);
            Testing::ExpectNear(hit.ProjectedPoint, {p.x, p.y, height});
            EXPECT_EQ(hit.ProjectionTriangle->Corner(0).z, height);
        }
    } while (std::ranges::next_permutation(heights).found);
}

TEST(ProjectPointOnClosestMesh, TiesAndUnfitInput) {
    std::vector<Mesh> floors = Floors({1, -1});
    const GPointDouble p(0.7, 0.4, 0.0);
    EXPECT_EQ(ProjectPointOnClosestMesh::Compute({floors, p}).Output.ProjectionTriangle->Owner, &floors[1].Convert());
    EXPECT_EQ(ProjectPointOnClosestMesh::Compute({floors, p, GVector3(1, 0, 0)}).ExitCode, ExitCode::NoProjection);
    EXPECT_EQ(ProjectPointOnClosestMesh::Compute({floors, {std::nan(""), 0, 0}}).ExitCode, ExitCode::InvalidPoint);
    EXPECT_EQ(ProjectPointOnClosestMesh::Compute({{}, p}).ExitCode, ExitCode::InvalidMesh);
    floors.emplace_back();
    EXPECT_EQ(ProjectPointOnClosestMesh::Compute({floors, p}).ExitCode, ExitCode::InvalidMesh);
}

}  // namespace
}  // namespace kyl::Algo::Projection
