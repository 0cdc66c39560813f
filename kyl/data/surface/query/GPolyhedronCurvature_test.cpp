#include <gtest/gtest.h>

#include <algorithm>
#include <cmath>
#include <numbers>

#include "kyl/data/surface/Mesh.h"
#include "kyl/data/surface/query/Curvature.h"
#include "kyl/platform/table/TableCluster.h"
#include "kyl/testing/HandledExceptions.h"
#include "kyl/testing/HardTrials.h"
#include "kyl/testing/Shapes.h"
#include "kyl/testing/StoppingGauge.h"

namespace kyl::Data::Surface {
namespace {

using namespace Testing;
using Collection::TableCluster;
using Collection::TableClusterOf;

struct Ask {
    int smoothing = CurvatureSmoothing::None;
    float *lower = nullptr, *upper = nullptr;
    int* clamped = nullptr;
    Thermometer* progress = nullptr;
};

int Get(GPolyhedron& mesh, int type, TableCluster* table, Ask ask = {}) {
    return mesh.CurvatureGetTable(1, &type, &table, &ask.smoothing, &ask.lower, &ask.upper, &ask.clamped, nullptr,
                                  ask.progress);
}

template <class T = float>
std::vector<T> Values(GPolyhedron& mesh, int type, Ask ask = {}) {
    TableClusterOf<T> table(mesh.Vertices.size());
    EXPECT_EQ(Get(mesh, type, &table, ask), CurvatureResult::Done);
    return {table.begin(), table.end()};
}

TEST(Curvature, OfASphereIsTheInverseOfItsRadius) {
    GPolyhedron sphere = Shapes::Moved(Shapes::Sphere(4, 10.0), {4e6, 5e5, 0.0});
    for (const float mean : Values(sphere, CurvatureType::Mean)) ASSERT_NEAR(mean, 0.1, 0.002);
    sphere.Invert(GPolyhedron::InvertTriangleNormals | GPolyhedron::InvertVertexNormals);
    for (const float mean : Values(sphere, CurvatureType::Mean)) ASSERT_NEAR(mean, -0.1, 0.002);
}

// Each vertex beside a pole has the thousand around it for neighbours, and must choose its own side.
TEST(Curvature, OfAGlobeIsTheSameBesideItsPoles) {
    constexpr double Parallels = 12.0;
    GPolyhedron globe = Shapes::Mapped(Shapes::Cylinder(1.0, Parallels, 1100, int(Parallels)), [](GPointDouble p) {
        const bool isPole = p.x == 0.0 && p.y == 0.0;
        const double angle =
            isPole ? (p.z > 0.0 ? std::numbers::pi : 0.0) : std::numbers::pi * (p.z + 1.0) / (Parallels + 2.0);
        return GPointDouble(-std::sin(angle) * p.x, std::sin(angle) * p.y, std::cos(angle));
    });
    for (const float mean : Values(globe, CurvatureType::Mean)) ASSERT_NEAR(std::abs(mean), 1.0, 0.1);
}

TEST(Curvature, OfATubeRunsAroundItWhicheverWayItFaces) {
    for (const double sign : {1.0, -1.0}) {
        GPolyhedron tube = Shapes::Mapped(Shapes::Tube(5.0, 5.0, 64, 10),
                                          [&](const GPointDouble& p) { return GPointDouble(sign * p.x, p.y, p.z); });
        const auto records = Values<CurvatureVertexInfo>(tube, CurvatureType::Record);
        for (const MeshVertex* const v : tube.Vertices) {
            if (std::abs(v->Position.z - 2.5) > 1.1) continue;
            const CurvatureVertexInfo& record = records[v->TableIndex];
            ASSERT_NEAR(record.Kappa1, sign * 0.2, 0.005);
            ASSERT_NEAR(record.Kappa2, 0.0, 0.005);
            ASSERT_NEAR(std::abs(record.Direction2.z), 1.0, 0.001);
            ASSERT_TRUE(record.Neighbours.empty());
        }
    }
}

TEST(Curvature, EachMeasureOfASaddleWithACubicTerm) {
    GPolyhedron saddle = Shapes::Patch(20, 20, [](double u, double v) {
        const double x = u - 0.5, y = v - 0.5;
        return GPointDouble(x, y, -0.25 * x * x + 0.1 * y * y + 0.3 * x * x * x);
    });
    const std::size_t centre = saddle.GetVertexNear(0.0, {})->TableIndex;
    const std::pair<int, double> cases[] = {{CurvatureType::Gaussian, -0.1},      {CurvatureType::Mean, 0.15},
                                            {CurvatureType::MinAbs, -0.2},        {CurvatureType::MaxAbs, 0.5},
                                            {CurvatureType::SmallestRadius, 2.0}, {CurvatureType::LargestRadius, -5.0}};
    for (const auto& [type, expected] : cases)
        EXPECT_NEAR(Values(saddle, type)[centre], expected, 0.1 * std::abs(expected)) << type;
    EXPECT_NEAR(Values<CurvatureVertexInfo>(saddle, CurvatureType::Record)[centre].CubicNorm, 0.3, 0.06);

    const std::pair<decltype(&CurvatureGetMean), double> alone[] = {
        {CurvatureGetGaussian, -0.1}, {CurvatureGetMean, 0.15}, {CurvatureGetMinAbs, -0.2}, {CurvatureGetMaxAbs, 0.5}};
    for (const auto& [get, expected] : alone) {
        TableClusterOf<float> table(saddle.Vertices.size());
        ASSERT_EQ(get(saddle, &table, CurvatureSmoothing::None, nullptr, nullptr, nullptr, nullptr), 0);
        EXPECT_NEAR(table[centre], expected, 0.1 * std::abs(expected));
    }
}

// Also on creases and rough meshes, where heights and slopes disagree.
TEST(Curvature, DoesNotDependOnTheUnitOfLength) {
    GPolyhedron inMetres =
        Shapes::Sheet(12, 12, [](double x, double y) { return std::abs(x - 5.5) + std::sin(x * y); });
    GPolyhedron inMillimetres = Shapes::Mapped(inMetres, [](const GPointDouble& p) { return p * 1000.0; });
    const auto expected = Values(inMetres, CurvatureType::MaxAbs);
    const auto found = Values(inMillimetres, CurvatureType::MaxAbs);
    for (std::size_t i = 0; i < found.size(); ++i) EXPECT_NEAR(1000.0 * found[i], expected[i], 0.02) << i;
}

TEST(Curvature, SmoothingMixesAVertexWithItsNeighbours) {
    GPolyhedron sheet = Shapes::Sheet(8, 8, [](double x, double y) { return 0.3 * std::sin(x * y); });
    const MeshVertex* const v = sheet.GetVertexNear(0.0, {4, 4, 0});
    std::vector<MeshVertex*> ring;
    v->TriUsing->VerticesAroundVertex(v, ring);
    const auto raw = Values(sheet, CurvatureType::Mean);
    double sum = raw[v->TableIndex], weighted = 0.0, weights = 0.0;
    for (const MeshVertex* const w : ring) {
        const double weight = 1.0 / (w->Position - v->Position).Length();
        sum += raw[w->TableIndex], weighted += weight * raw[w->TableIndex], weights += weight;
    }
    EXPECT_NEAR(Values(sheet, CurvatureType::Mean, {CurvatureSmoothing::Uniform})[v->TableIndex],
                sum / double(ring.size() + 1), 1e-6);
    EXPECT_NEAR(Values(sheet, CurvatureType::Mean, {CurvatureSmoothing::EdgeWeighted})[v->TableIndex],
                (weighted / weights + 2.0 * raw[v->TableIndex]) / 3.0, 1e-6);
}

TEST(Curvature, BoundsHoldAndTheVerticesGetTheValuesWithoutATable) {
    GPolyhedron torus = Shapes::Torus(), plane = Shapes::Sheet(3, 3);
    const auto raw = Values(torus, CurvatureType::Gaussian);
    float lower = 0.0f, upper = 0.5f, min = 1.0f, max = 1.0f;
    int clamped = -1;
    ASSERT_EQ(Get(torus, CurvatureType::Gaussian, nullptr, {.lower = &lower, .upper = &upper, .clamped = &clamped}), 0);
    EXPECT_EQ(clamped, std::ranges::count_if(raw, [](float k) { return k < 0.0f || k > 0.5f; }));
    for (const MeshVertex* const v : torus.Vertices)
        ASSERT_NEAR(v->Colour.GetValueFloat(), std::clamp(raw[v->TableIndex], lower, upper), 1e-6);
    EXPECT_EQ(torus.GetGradientRange(min, max), 0);
    EXPECT_EQ(std::pair(min, max), std::pair(lower, upper));

    EXPECT_EQ(Values(plane, CurvatureType::SmallestRadius)[5], Primitive::ColorValue::NoValue);
    EXPECT_EQ(Values(plane, CurvatureType::SmallestRadius, {.upper = &upper})[5], upper);
}

TEST(Curvature, UnfitTablesAndAStopAreReported) {
    GPolyhedron sphere = Shapes::Sphere(2);
    TableClusterOf<float> good(sphere.Vertices.size()), small(sphere.Vertices.size() - 1);
    TableCluster* tables[] = {&good, &small};
    const int types[] = {CurvatureType::Mean, CurvatureType::Mean};
    EXPECT_EQ(sphere.CurvatureGetTable(2, types, tables, nullptr, nullptr, nullptr, nullptr, nullptr, nullptr),
              CurvatureResult::TableTooSmall);
    EXPECT_GT(good[0], 0.9f);
    EXPECT_EQ(Get(sphere, CurvatureType::Record, &good), CurvatureResult::TableTooSmall);
    const HandledExceptions handled;
    StoppingGauge gauge;
    EXPECT_EQ(Get(sphere, CurvatureType::Mean, &good, {.progress = &gauge}), CurvatureResult::EstimationFailed);
    ExpectSound(sphere);
}

TEST(Curvature, IsFiniteOnHardMeshes) {
    OnHardMeshes([](Mesh& mesh, const HardCase&) {
        for (const float mean : Values(mesh.Convert(), CurvatureType::Mean, {CurvatureSmoothing::EdgeWeighted}))
            ASSERT_TRUE(std::isfinite(mean));
    });
}

}  // namespace
}  // namespace kyl::Data::Surface
