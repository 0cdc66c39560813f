/*
 * Runs the removal on flat sheets, a fan of slivers and a set of hard meshes, and compares exit
 * codes, areas and triangle counts. Most clouds come from one helper that lifts the points over
 * the middle of a sheet, so the expected areas can be worked out by hand. The slivers are checked
 * against a plain test of each triangle instead. As a run changes its mesh, each case that deletes
 * something starts from a fresh one.
 */
#include "kyl/algo/deformation/remesh/RemoveTrianglesOnHoles.h"

#include <gtest/gtest.h>

#include <cmath>
#include <numbers>
#include <random>
#include <vector>

#include "kyl/algo/reconstruction/CreateMesh.h"
#include "kyl/algo/toolbox/mesh/DeleteMarkedTriangles.h"
#include "kyl/data/cloud/GCloud.h"
#include "kyl/data/primitive/TriangleUtils.h"
#include "kyl/testing/HardTrials.h"
#include "kyl/testing/Random.h"
#include "kyl/testing/Shapes.h"

namespace kyl::Algo::Deformation {
namespace {

using namespace Testing;
using ExitCode = RemoveTrianglesOnHoles::ExitCode;

ExitCode Remove(Mesh& mesh, const RemoveTrianglesOnHoles::Input& input) {
    RemoveTrianglesOnHoles::InOut inOut{mesh};
    return RemoveTrianglesOnHoles::Compute(input, inOut);
}

// Points on a sheet of 8 by 8, except that those over its middle, of 2 by 2, are lifted.
PointCloud ScanWithLiftedMiddle(double height) {
    PointCloud cloud;
    // The offset of 0.05 keeps points off the sheet's grid lines. Those from 3.05 to 4.95 both
    // ways are lifted, 20 by 20 of them.
    for (double x = 0.05; x < 8.0; x += 0.1)
        for (double y = 0.05; y < 8.0; y += 0.1)
            cloud.AddPoint({x, y, std::abs(x - 4.0) < 1.0 && std::abs(y - 4.0) < 1.0 ? height : 0.0});
    cloud.CreateSpaceTree(PointCloud::SpaceTreeWaitMode::Wait);
    return cloud;
}

TEST(RemoveTrianglesOnHoles, ChecksItsInput) {
    Mesh empty, mesh = Shapes::Sheet(8, 8);
    PointCloud cloud = ScanWithLiftedMiddle(1.0);
    EXPECT_EQ(Remove(empty, {PointCloud()}), ExitCode::EmptyMesh);
    EXPECT_EQ(Remove(mesh, {PointCloud()}), ExitCode::EmptyCloud);
    EXPECT_EQ(Remove(mesh, {cloud, 0.0}), ExitCode::InvalidMinHoleSize);
    EXPECT_EQ(Remove(mesh, {cloud, 1.0, false, -1.0}), ExitCode::InvalidMaxDistToCloud);
    EXPECT_EQ(Remove(mesh, {cloud, 1.0, false, 0.0, Unit::Radian{-1.0}}), ExitCode::InvalidMaxAngle);
    EXPECT_EQ(Remove(mesh, {cloud, 1.0, false, 0.0, Unit::Radian{1.0}}), ExitCode::NoScanningDirection);
    // The tree goes last, because without it the check before would end in NoSpaceTree and not
    // reach the scanning directions.
    cloud.DeleteSpaceTree();
    EXPECT_EQ(Remove(mesh, {cloud, 1.0}), ExitCode::NoSpaceTree);
    EXPECT_EQ(mesh.GetTriangleCount(), 128u);
}

TEST(RemoveTrianglesOnHoles, OpensWhatNoPointCoversOrSees) {
    const PointCloud cloud = ScanWithLiftedMiddle(3.0);
    // The middle is 4 of the 64 in area. Its centre is about 1.05 from the nearest point left on
    // the sheet: more than 0.25, half of 0.5, but less than 1.25, half of 2.5. The lifted points,
    // 3 above, save it only from a distance of 3 on. With 1000 the cylinder holds the whole cloud.
    const struct {
        const char* name;
        double holeSize, distance, area;
    } cases[] = {{"a hole", 0.5, 0.0, 60.0},
                 {"too small a hole", 2.5, 0.0, 64.0},
                 {"points too far above", 0.5, 2.9, 60.0},
                 {"points above", 0.5, 3.1, 64.0},
                 {"the whole cloud is near", 0.5, 1000.0, 64.0}};
    for (const auto& [name, holeSize, distance, area] : cases) {
        SCOPED_TRACE(name);
        Mesh mesh = Shapes::Sheet(8, 8);
        EXPECT_EQ(Remove(mesh, {cloud, holeSize, false, distance}), ExitCode::Success);
        EXPECT_NEAR(mesh.ComputeSurface(), area, 1e-9);
        // A tree that was lent for the search has to be gone again.
        EXPECT_FALSE(mesh.HasSpaceTree(Mesh::SpaceTreeWaitMode::Wait));
        ExpectSound(mesh);
    }
}

TEST(RemoveTrianglesOnHoles, AnUnselectedRoofStaysAndHidesThePoints) {
    Mesh mesh = Shapes::Together(Shapes::Sheet(8, 8), Shapes::Sheet(8, 8, [](double, double) { return 1.0; }));
    for (Triangle* const t : mesh.GetTriangles())
        if (t->Corner(0).z > 0.0) t->Flags &= std::uint8_t(~Triangle::SelectedFlag);
    // The roof is 1 above the lower points, so it lies over a hole everywhere and only its missing
    // selection keeps its 64. It also stands between the lifted points and the lower middle, which
    // goes although 3.1 would reach: 64 + 60 = 124.
    EXPECT_EQ(Remove(mesh, {ScanWithLiftedMiddle(3.0), 0.5, true, 3.1}), ExitCode::Success);
    EXPECT_NEAR(mesh.ComputeSurface(), 124.0, 1e-9);
}

TEST(RemoveTrianglesOnHoles, PointsScannedAtAGrazingAngleCoverNothing) {
    PointCloud cloud = ScanWithLiftedMiddle(0.0);
    cloud.Convert().SetScanningDirection({1.0, 0.0, 0.0});
    // The directions lie in the sheet, at pi / 2 or about 1.57 from its normal. So 0.5 leaves no
    // point to cover anything, while 2.0 admits them all.
    for (const double angle : {0.5, 2.0}) {
        Mesh mesh = Shapes::Sheet(4, 4);
        EXPECT_EQ(Remove(mesh, {cloud, 0.5, false, 0.0, Unit::Radian{angle}}), ExitCode::Success);
        EXPECT_EQ(mesh.GetTriangleCount(), angle < 1.0 ? 0u : 32u);
    }
}

// Long slivers have a quick test of their own.
TEST(RemoveTrianglesOnHoles, SliversAroundAVertexGoWhereEachHasAHole) {
    constexpr int count = 400;
    Random random(3);
    std::uniform_real_distribution<double> place(-10.0, 10.0);
    PointCloud cloud;
    cloud.AddPoint({0.0, 0.0, 0.0});  // a hole in the middle would be one of each sliver
    // The points reach to 10 and the slivers to 9, so even half the largest hole size, 0.75,
    // doesn't get past the cloud's border.
    for (int i = 0; i < 1500; ++i) cloud.AddPoint({place(random), place(random), 0.0});
    cloud.Convert().SetScanningDirection({0.0, 0.0, 1.0});
    cloud.CreateSpaceTree(PointCloud::SpaceTreeWaitMode::Wait);
    std::vector<GPointDouble> points{{0.0, 0.0, 0.1}};
    std::vector<unsigned> corners;
    for (unsigned i = 0; i < count; ++i) {
        const double angle = 2.0 * std::numbers::pi * i / count;
        points.push_back({9.0 * std::cos(angle), 9.0 * std::sin(angle), 0.0});
        // The modulo closes the fan: the last sliver, with i = 399, ends at point 1 again.
        corners.insert(corners.end(), {0, i + 1, (i + 1) % count + 1});
    }
    for (const double holeSize : {1.1, 1.3, 1.5}) {
        for (const bool isLimited : {false, true}) {
            SCOPED_TRACE(holeSize);
            Mesh mesh = Reconstruction::CreateMesh::Compute({.Points = points, .Triangles = corners}).Output;
            Mesh expected = mesh.Clone();
            std::vector<unsigned> marked;
            for (unsigned i = 0; i < count; ++i)
                if (Data::Primitive::TriangleUtils::IsOverHole(expected.GetTriangle(i), cloud, holeSize, false, nullptr,
                                                               -1.0))
                    marked.push_back(i);
            EXPECT_TRUE(!marked.empty() && marked.size() < count) << marked.size();
            // All slivers share the middle vertex, so some marked ones may have to stay to avoid
            // pinching it. Deleting the same way here makes both results comparable.
            MeshToolbox::DeleteMarkedTriangles(marked, expected);
            // The slivers rise by only 0.1 over 9, so their normals are well within 0.5 of the
            // scanning direction and the limit must change nothing.
            const auto angle = isLimited ? std::optional(Unit::Radian{0.5}) : std::nullopt;
            EXPECT_EQ(Remove(mesh, {cloud, holeSize, false, 0.0, angle}), ExitCode::Success);
            EXPECT_EQ(Shapes::ToArrays(mesh.Convert()).points, Shapes::ToArrays(expected.Convert()).points);
            EXPECT_EQ(mesh.GetTriangleCount(), expected.GetTriangleCount());
        }
    }
}

TEST(RemoveTrianglesOnHoles, HardMeshes) {
    OnHardMeshes([](Mesh& mesh, const HardCase& c) {
        PointCloud cloud;
        // Every second vertex gives a cloud with gaps, and starting at 0 leaves it empty only for
        // a mesh without vertices.
        for (std::uint32_t i = 0; i < mesh.GetVertexCount(); i += 2) cloud.AddPoint(mesh.GetVertex(i).Position);
        cloud.CreateSpaceTree(PointCloud::SpaceTreeWaitMode::Wait);
        c.Succeeds(Remove(mesh, {cloud, 0.3 * c.size, false, 0.1 * c.size}) == ExitCode::Success, {"empty"});
    });
}

}  // namespace
}  // namespace kyl::Algo::Deformation
