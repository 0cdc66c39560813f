/*
 * Lays polylines on a mesh along z, inserts them, and checks that they have become edges while the
 * surface has kept its shape. Laid gives a polyline the locations that the insertion needs; they
 * hold for the mesh as it is at that moment, so the tests project before they insert.
 * ExpectInserted checks the result through LocationOf, which one test also uses to take a location
 * away. The remaining tests cover scaling, failures and a set of hard meshes.
 */
#include "kyl/algo/reconstruction/constraint/InsertMultilineInMesh.h"

#include <gtest/gtest.h>

#include <cmath>

#include "kyl/algo/projection/ProjectMultilineOnMeshAlongDirection.h"
#include "kyl/algo/toolbox/mesh/RepresentedSegments.h"
#include "kyl/data/extradata/ProjectionLocationExtraData.h"
#include "kyl/data/line/MultilineExt.h"
#include "kyl/data/primitive/LineVertex.h"
#include "kyl/data/surface/Mesh.h"
#include "kyl/testing/HardTrials.h"
#include "kyl/testing/Polylines.h"
#include "kyl/testing/Random.h"
#include "kyl/testing/Shapes.h"
#include "kyl/testing/Units.h"

namespace kyl::Algo::Reconstruction {
namespace {

using namespace Testing;
using Data::ExtraData::ProjectionLocationExtraData;
using Data::Line::MultilineExt;
using TriangleToolbox::LocationType;
using Code = InsertMultilineInMesh::ExitCode;

Multiline Laid(const Mesh& mesh, const Multiline& line) {
    const auto [output, code] = Projection::ProjectMultilineOnMeshAlongDirection::Compute(
        {.Mesh = mesh, .MultilineToProject = line, .Direction = GVector3::ZDir, .StoreProjectionLocation = true});
    return output.ProjectedMultilines.empty() ? Multiline() : output.ProjectedMultilines[0];
}

// The MultilineExt comes by value but leads to the caller's points, so the reference outlives it,
// and an assignment through it changes the caller's polyline. The polyline must carry the extra
// datum, as one from Laid does.
TriangleToolbox::InTriangleLocation& LocationOf(MultilineExt line, unsigned i) {
    const int typeId = General::GetFactoryTypeId<ProjectionLocationExtraData>();
    return static_cast<ProjectionLocationExtraData*>(line.GetVertex(i).ExtraData.GetExtraData(typeId))->Location;
}

void ExpectInserted(const Mesh& mesh, const Multiline& line) {
    // A polyline of n points has n - 1 segments, and each of them must be found as an edge.
    EXPECT_EQ(MeshToolbox::CountRepresentedSegmentsInMesh(line, mesh, false, -1.0), line.GetPointCount() - 1);
    for (unsigned i = 0; i < line.GetPointCount(); ++i) {
        const auto [t, type, index] = LocationOf(line, i);
        ASSERT_EQ(type, LocationType::OnVertex);
        EXPECT_TRUE(t->Corner(index).IsEqual(line[i]));
    }
}

TEST(InsertMultilineInMesh, LinesBecomeEdgesAndTheSurfaceStays) {
    std::vector<Multiline> lines{Polylines::Rectangle(3, 2, {1, 2, 5}),                        // along edges
                                 {{1, 0, 5}, {5, 2, 5}, {5.5, 2, 5}, {5.7, 2, 5}, {6, 6, 5}},  // vertices, edge, border
                                 {{1, 1.5, 5}, {4, 1.5, 5}, {2.2, 1.5, 5}}};                   // the same way back
    Random random(5);
    for (int i = 0; i < 20; ++i) {
        const double radius = random.Number(0.3, 2);
        // A centre between 2.1 and 3.9 and a radius of at most 2 keep a star between 0.1 and 5.9,
        // inside the sheet from 0 to 6.
        lines.push_back(Polylines::Star(9, radius, 0.2, random.Point(2.1, 3.9)));
    }
    for (const Multiline& line : lines) {
        SCOPED_TRACE(&line - lines.data());
        Mesh mesh = Shapes::Sheet(6, 6, [](double x, double y) { return std::sin(x) * std::cos(y) / 2; });
        const double area = mesh.ComputeSurface();
        Multiline laid = Laid(mesh, line);
        ASSERT_EQ(InsertMultilineInMesh::Compute({}, {laid, mesh}), Code::Success);
        ExpectSound(mesh);
        ExpectInserted(mesh, laid);
        EXPECT_TRUE(mesh.HasSpaceTree(Mesh::SpaceTreeWaitMode::Wait));
        EXPECT_NEAR(mesh.ComputeSurface(), area, 1e-9);
        EXPECT_EQ(EulerNumber(mesh), 1);
        // No line puts a new vertex on the border: the second only reaches it in the corner (6,
        // 6). So the 4 * 6 border edges stay whole.
        EXPECT_EQ(CountFreeEdges(mesh), 24u);

        // The first insertion has located the points on their vertices, so the same polyline can
        // go in again without a new projection, and has nothing left to split.
        const auto once = CornersOf(mesh);
        EXPECT_EQ(InsertMultilineInMesh::Compute({}, {laid, mesh}), Code::Success);
        EXPECT_EQ(CornersOf(mesh), once);
    }
}

TEST(InsertMultilineInMesh, AsksForNoUnit) {
    const auto waves = Shapes::Sheet(6, 6, [](double x, double y) { return std::sin(x) * std::cos(y) / 2; });
    const auto whole = Shapes::Without(waves, [](const GPointDouble& p) { return p.x > 2 && p.x < 3 && p.y < 2; });
    ExpectSameInAnyUnit(whole, [](Mesh part, double unit) {
        std::vector<GPointDouble> line;  // it crosses a tip of the hole, within 1 % of an edge
        // The line rises from y = 1.99 to y = 2 while x goes from 0.3 to 5.3, so it runs almost
        // along the grid line y = 2. A tolerance in absolute length would decide differently here
        // from unit to unit.
        for (int i = 0; i <= 10; ++i) line.push_back(GPointDouble(0.3 + 0.5 * i, 1.99 + 0.001 * i, 5.0) * unit);
        Multiline laid = Laid(part, Multiline(line));
        EXPECT_EQ(InsertMultilineInMesh::Compute({}, {laid, part}), Code::Success);
        return CornersOf(part);
    });
}

TEST(InsertMultilineInMesh, FailuresChangeNothing) {
    Mesh mesh = Shapes::Sheet(2, 2), empty;
    const auto before = CornersOf(mesh);
    // The first and the last segment cross at (0.75, 0.2). Without the first point, the other
    // three make a line that doesn't cross itself.
    const Multiline bow{{0.6, 0.1, 1}, {0.9, 0.3, 1}, {0.9, 0.1, 1}, {0.6, 0.3, 1}};
    Multiline none, bare = bow.Clone(), crossing = Laid(mesh, bow), broken = Laid(mesh, bow);
    EXPECT_EQ(InsertMultilineInMesh::Compute({}, {crossing, empty}), Code::EmptyMesh);
    EXPECT_EQ(InsertMultilineInMesh::Compute({}, {none, mesh}), Code::EmptyMultiline);
    EXPECT_EQ(InsertMultilineInMesh::Compute({}, {bare, mesh}), Code::MissingLocations);
    // The failures before this one have left the locations of this polyline valid, so it needs no
    // new projection.
    EXPECT_EQ(InsertMultilineInMesh::Compute({}, {crossing, mesh}), Code::InsertionFailed);
    LocationOf(broken, 0) = {};
    EXPECT_EQ(InsertMultilineInMesh::Compute({}, {broken, mesh}), Code::UnlocatedPoint);
    EXPECT_EQ(CornersOf(mesh), before);

    EXPECT_EQ(InsertMultilineInMesh::Compute({.SkipUnlocatedPoints = true}, {broken, mesh}), Code::Success);
    // The three points that are left lie inside triangles, so each adds one vertex to the 9 of the
    // sheet.
    EXPECT_EQ(mesh.GetVertexCount(), 9 + broken.GetPointCount() - 1);
    EXPECT_EQ(LocationOf(broken, 0).Location, LocationType::None);
}

TEST(InsertMultilineInMesh, HardInput) {
    OnHardMeshes([](Mesh& mesh, const HardCase& c) {
        Multiline laid = Laid(mesh, {c.At(-0.3, 0.13, 2), c.At(0.42, 0.17, 2), c.At(0.23, 0.38, 2)});
        const double area = mesh.ComputeSurface();
        // The insertion may refuse such a mesh, but with a proper code. The area must stay in both
        // cases: a refusal changes nothing, and a success only splits triangles.
        EXPECT_NE(InsertMultilineInMesh::Compute({true}, {laid, mesh}), Code::UnexpectedError);
        EXPECT_NEAR(mesh.ComputeSurface(), area, 1e-6 * area);
    });
}

}  // namespace
}  // namespace kyl::Algo::Reconstruction
