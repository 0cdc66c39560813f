/*
 * Subdivides meshes in place and compares them with what was noted before the call: a copy, the
 * corners, or some counts. Where data is handed down, the old triangles are marked with their own
 * indices. New triangles follow each other four by four in the order of the old ones, so the
 * parent of one is found by dividing its index by 4.
 */
#include "kyl/algo/deformation/remesh/SimpleSubdivide.h"

#include <gtest/gtest.h>

#include "kyl/data/extradata/MeshExtraDataTypes.h"
#include "kyl/data/extradata/TriangleUVCoords.h"
#include "kyl/data/surface/MeshExt.h"
#include "kyl/testing/HandledExceptions.h"
#include "kyl/testing/HardTrials.h"
#include "kyl/testing/Shapes.h"
#include "kyl/testing/StoppingGauge.h"

namespace kyl::Algo::Deformation {
namespace {

using namespace Testing;
using Data::ExtraData::MeshClassificationExtraData;
using Data::ExtraData::TriangleUVCoords;
using ExitCode = SimpleSubdivide::ExitCode;

ExitCode Subdivide(Mesh& mesh, Thermometer* gauge = nullptr) {
    SimpleSubdivide::InOut inOut{&mesh};
    return SimpleSubdivide::Compute({gauge}, inOut);
}

template <class Datum>
const Datum* DatumOf(const Triangle* t) {
    return static_cast<const Datum*>(t->ExtraData.GetExtraData(General::GetFactoryTypeId<Datum>()));
}

TEST(SimpleSubdivide, KeepsAreaVolumeAndTopology) {
    for (const auto& [name, shape] : Shapes::AllMeshes()) {
        SCOPED_TRACE(name);
        const Mesh before{GPolyhedron(shape)};
        Mesh mesh = before.Clone();
        ASSERT_EQ(Subdivide(mesh), ExitCode::Success);
        ExpectSound(mesh);
        EXPECT_EQ(mesh.GetTriangleCount(), 4 * before.GetTriangleCount());
        // A lone triangle goes from 3 - 3 + 1 to 6 - 9 + 4, which is 1 both times. A free edge
        // falls into two free halves, while the edges around the inner child have triangles on
        // both sides, so the free ones just double.
        EXPECT_EQ(EulerNumber(mesh), EulerNumber(before));
        EXPECT_EQ(CountFreeEdges(mesh), 2 * CountFreeEdges(before));
        EXPECT_NEAR(mesh.ComputeSurface(), before.ComputeSurface(), 1e-9);
        EXPECT_NEAR(mesh.ComputeVolume(), before.ComputeVolume(), 1e-9);
    }
}

TEST(SimpleSubdivide, HandsOnWhatTrianglesHave) {
    for (const bool isComplete : {true, false}) {
        Mesh mesh = Shapes::Sheet(2, 1);
        for (Triangle* const t : mesh.GetTriangles()) {
            // In the second round triangle 2 carries nothing, so its children 8 to 11 must be bare
            // too, between others that are not.
            if (!isComplete && t->TableIndex == 2) continue;
            auto& uv = *new TriangleUVCoords;
            // The coordinates are the place of the corner itself. A middle gets the mean of both
            // ends in place and in coordinates, so the two must still agree in each child.
            for (unsigned short k = 0; k < 3; ++k) uv.SetCoords(k, {t->Corner(k).x, t->Corner(k).y});
            auto& label = *new MeshClassificationExtraData;
            label.Content = std::uint8_t(t->TableIndex);
            t->ExtraData.AddExtraData(uv);
            t->ExtraData.AddExtraData(label);
            t->Texture = std::uint16_t(t->TableIndex);
        }
        ASSERT_EQ(Subdivide(mesh), ExitCode::Success);
        for (const Triangle* const t : mesh.GetTriangles()) {
            const bool isBare = !isComplete && t->TableIndex / 4 == 2;
            ASSERT_EQ(t->ExtraData.IsEmpty(), isBare);
            EXPECT_EQ(t->Texture, isBare ? Triangle::NoTexture : t->TableIndex / 4);
            if (isBare) continue;
            EXPECT_EQ(DatumOf<MeshClassificationExtraData>(t)->Content, t->TableIndex / 4);
            for (unsigned short k = 0; k < 3; ++k)
                EXPECT_TRUE((DatumOf<TriangleUVCoords>(t)->GetCoords(k) ==
                             Math::Algebra::Point2D{t->Corner(k).x, t->Corner(k).y}));
        }
    }
}

TEST(SimpleSubdivide, AStopChangesNothing) {
    const HandledExceptions handled;
    Mesh mesh = Shapes::Sphere(2);
    const auto before = CornersOf(mesh);
    // The first half of the progress belongs to making the children, which happens beside the
    // mesh, so a stop at 0.2 comes before a parent is removed.
    StoppingGauge gauge(0.2);
    EXPECT_EQ(Subdivide(mesh, &gauge), ExitCode::Error);
    EXPECT_EQ(CornersOf(mesh), before);
    ExpectSolid(mesh);
}

TEST(SimpleSubdivide, HardMeshes) {
    for (auto& [name, mesh] : HardInput::Meshes()) {
        SCOPED_TRACE(name);
        mesh.CreateSpaceTree(Mesh::SpaceTreeWaitMode::Wait);
        // Both counts are taken before the call, which changes the mesh itself.
        const std::size_t count = mesh.GetTriangleCount(), doubledEdges = CountDoubledEdges(mesh);
        EXPECT_EQ(Subdivide(mesh), count == 0 ? ExitCode::EmptyMesh : ExitCode::Success);
        EXPECT_EQ(mesh.GetTriangleCount(), 4 * count);
        ExpectSound(mesh, 4 * doubledEdges);
    }
}

}  // namespace
}  // namespace kyl::Algo::Deformation
