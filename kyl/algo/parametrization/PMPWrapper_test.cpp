/*
 * Checks which triangles the half-edge mesh takes, and what survives the way there and back. The
 * first tests count faces from corner indices alone, without regard to positions. The others send
 * whole meshes through RoundTrip and compare the result with the input.
 */
#include "kyl/algo/parametrization/PMPWrapper.h"

#include <gtest/gtest.h>

#include <algorithm>

#include "kyl/data/extradata/TriangleLayeredIndices.h"
#include "kyl/data/extradata/TriangleUVCoords.h"
#include "kyl/testing/HardTrials.h"
#include "kyl/testing/Random.h"
#include "kyl/testing/Shapes.h"

namespace kyl::Algo::PMPWrapper {
namespace {

using namespace Testing;
using Data::ExtraData::TriangleUVCoords;

std::size_t CountAccepted(unsigned vertices, const std::vector<Shapes::Corners>& triangles) {
    pmp::SurfaceMesh mesh;
    while (mesh.vertices_size() < vertices) mesh.add_vertex({});
    for (const auto& [a, b, c] : triangles) mesh.add_triangle(pmp::Vertex(a), pmp::Vertex(b), pmp::Vertex(c));
    return mesh.faces_size();
}

TEST(SurfaceMesh, TakesAManifoldInAnyOrder) {
    auto [points, triangles] = Shapes::ToArrays(Shapes::Torus());
    // Out of order, a vertex gathers several open fans that later triangles join, and only the
    // last may close its ring.
    for (const unsigned seed : {1u, 2u, 3u}) {
        std::shuffle(triangles.begin(), triangles.end(), Random(seed));
        EXPECT_EQ(CountAccepted(unsigned(points.size()), triangles), triangles.size());
    }
}

TEST(SurfaceMesh, RefusesTheLastOfThese) {
    // In the last case vertex 0 has the open fans 4-5 and 1-2-3 when {0, 3, 1} would join 3 to 1,
    // leaving 4-5 outside the ring.
    const std::pair<const char*, std::vector<Shapes::Corners>> cases[] = {
        {"a repeated corner", {{0, 1, 1}}},
        {"turned against its neighbour", {{0, 1, 2}, {0, 1, 3}}},
        {"a third at an edge", {{0, 1, 2}, {1, 0, 3}, {4, 1, 0}}},
        {"at a surrounded vertex", {{0, 1, 2}, {0, 2, 3}, {0, 3, 1}, {0, 4, 5}}},
        {"closes one fan of two", {{0, 4, 5}, {0, 1, 2}, {0, 2, 3}, {0, 3, 1}}},
    };
    for (const auto& [name, triangles] : cases) EXPECT_EQ(CountAccepted(6, triangles), triangles.size() - 1) << name;
}

TEST(PMPWrapper, TextureCoordinatesAndIdsComeBackAlsoWithRefusedTriangles) {
    // A book of four pages.
    const std::vector<GPointDouble> points{{0, 0, 0}, {1, 0, 0}, {0, 1, 0}, {0, -2, 0}, {0, 3, 3}, {0, 4, -4}};
    // The edge 0-1 takes one face on each side, so the third and fourth page are refused.
    Mesh mesh(Shapes::FromArrays(points, {{0, 1, 2}, {1, 0, 3}, {0, 1, 4}, {0, 1, 5}})), result;
    const int uvId = General::GetFactoryTypeId<TriangleUVCoords>();
    const auto uvsOf = [&](Triangle* t) { return static_cast<TriangleUVCoords*>(t->ExtraData.GetExtraData(uvId)); };
    mesh.AddTriangleExtraData(uvId, nullptr);
    // Taken from the position, so triangles agree at a shared vertex and it doesn't matter which
    // writes last.
    for (Triangle* const t : mesh.GetTriangles())
        for (unsigned short k = 0; k < 3; ++k) uvsOf(t)->SetCoords(k, {t->Corner(k).x, t->Corner(k).y});
    Data::ExtraData::SetupLayeredIndices(mesh);

    RoundTrip(mesh, result, true);
    ASSERT_EQ(result.GetTriangleCount(), 4u);
    for (Triangle* const t : result.GetTriangles()) {
        const Triangle& source = mesh.GetTriangle(Data::ExtraData::GetLayeredIndex(*t));
        for (unsigned short k = 0; k < 3; ++k) {
            EXPECT_LT((t->Corner(k) - source.Corner(k)).Length(), 1e-6);
            // Exact, since small whole numbers fit a float; positions are also moved by the
            // centroid, which may round.
            EXPECT_EQ(uvsOf(t)->GetCoords(k).y, source.Corner(k).y);
        }
    }

    std::vector<std::pair<Mesh, std::uint32_t>> batch;
    RoundTrip({Mesh(Shapes::Cube()), mesh}, batch);
    ASSERT_EQ(batch.size(), 2u);
    ExpectSolid(batch[0].first);
    EXPECT_EQ(batch[1].second, 1u);
    // The input has indices, but this overload doesn't ask for them.
    EXPECT_FALSE(Data::ExtraData::AreLayeredIndicesDefined(batch[1].first));
}

TEST(HardMeshes, RoundTrip) {
    OnHardMeshes([](Mesh& mesh, const HardCase& c) {
        Mesh result;
        RoundTrip(mesh, result, false);
        c.ExpectSound(result);
        EXPECT_GE(result.GetTriangleCount(), mesh.GetTriangleCount() - CountFlatTriangles(mesh));
        // Area grows with the square of the size: for size 100 the tolerance is 0.1.
        EXPECT_NEAR(result.Convert().GetSurface(), mesh.Convert().GetSurface(), 1e-5 * c.size * c.size);
    });
}

}  // namespace
}  // namespace kyl::Algo::PMPWrapper
