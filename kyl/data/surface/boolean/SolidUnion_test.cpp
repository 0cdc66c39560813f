#include <gtest/gtest.h>

#include <algorithm>
#include <array>
#include <bit>
#include <cmath>
#include <limits>
#include <map>
#include <numbers>
#include <utility>

#include "kyl/data/surface/boolean/SolidUnion_internal.h"
#include "kyl/data/surface/GPolyhedron.h"
#include "kyl/math/Matrix3x4.h"
#include "kyl/testing/MeshJudge.h"
#include "kyl/testing/Random.h"
#include "kyl/testing/Shapes.h"

namespace kyl::Data::Surface::Details {
namespace {

using namespace Testing;

double VolumeOf(const std::vector<std::unique_ptr<GPolyhedron>>& pieces) {
    double volume = 0.0;
    for (const auto& piece : pieces) {
        ExpectSound(*piece);
        EXPECT_EQ(CountFreeEdges(*piece), 0u);
        EXPECT_EQ(CountPinchedVertices(*piece), 0u);
        EXPECT_FALSE(piece->HasSelfIntersection(nullptr, nullptr));
        volume += piece->GetVolume(nullptr, false);
    }
    return volume;
}

// In all ways in which two cubes can share corners, edges, faces and parts of them.
TEST(SolidUnion, CubesOnOneGrid) {
    const GPolyhedron a = Shapes::GriddedCube(2, 2.0);
    for (int i = 0; i < 5 * 5 * 5; ++i) {
        const GPointDouble shift(i % 5 - 2.0, i / 5 % 5 - 2.0, i / 25 - 2.0);
        SCOPED_TRACE(testing::Message() << shift.x << " " << shift.y << " " << shift.z);
        const GPolyhedron b = Shapes::Cube(2.0, shift);
        const double common = (2.0 - std::abs(shift.x)) * (2.0 - std::abs(shift.y)) * (2.0 - std::abs(shift.z));
        EXPECT_NEAR(VolumeOf(UniteSolids(a, b, false, nullptr)), 16.0 - common, 1e-9);
    }
}

// Three or four cubes around a corner that touch each other in edges, and others whose corners lie there.
TEST(SolidUnion, SeveralPartsThatTouchWhereTheOtherSolidHasACorner) {
    const auto cubes = [](unsigned chosen) {
        GPolyhedron all;
        for (unsigned i = 0; i < 8; ++i)
            if (chosen >> i & 1)
                all = Shapes::Together(all, Shapes::Cube(1.0, GPointDouble(i & 1, i >> 1 & 1, i >> 2)));
        return all;
    };
    for (const unsigned a : {0b00010110, 0b01101001, 0b10010110})
        for (const unsigned b : {0b00101001, 0b01101001, 0b10010110}) {
            SCOPED_TRACE(testing::Message() << a << " " << b);
            EXPECT_NEAR(VolumeOf(UniteSolids(cubes(a), cubes(b), false, nullptr)), std::popcount(a | b), 1e-9);
        }
}

TEST(SolidUnion, BoxesTurnedAboutAnEdgeMeetHoweverTheyLie) {
    const double half = std::numbers::sqrt2 / 2.0;
    const auto turn = [&](const GPointDouble& p) { return GPointDouble(p.x, half * (p.y - p.z), half * (p.y + p.z)); };
    const GPolyhedron a = Shapes::Cube(), b = Shapes::Mapped(Shapes::Box({0.5, 2.0, 2.0}, 1, {0.25, 0.0, 0.0}), turn);
    Random random(1);
    for (int i = 0; i < 200; ++i) {
        const Matrix3x4 motion = random.Motion();
        const auto move = [&](const GPointDouble& p) { return motion * p; };
        EXPECT_NEAR(VolumeOf(UniteSolids(Shapes::Mapped(a, move), Shapes::Mapped(b, move), false, nullptr)), 2.75,
                    1e-9);
    }
}

// A plate with points along its sides, whose ends are fans from one corner: many of their triangles are flat.
GPolyhedron PlateOfFans(unsigned perSide) {
    const GPointDouble corners[] = {{0, 0, 0}, {10, 0, 0}, {10, 6, 0}, {0, 6, 0}};
    const unsigned count = 4 * perSide;
    std::vector<GPointDouble> points;
    for (const double height : {0.0, 1.0})
        for (unsigned i = 0; i < count; ++i) {
            const GPointDouble &from = corners[i / perSide], &to = corners[(i / perSide + 1) % 4];
            points.push_back(from + double(i % perSide) / perSide * (to - from) + GVector3(0, 0, height));
        }
    std::vector<Shapes::Corners> triangles;
    for (unsigned i = 0; i < count; ++i) {
        const unsigned next = (i + 1) % count;
        triangles.insert(triangles.end(), {{i, next, count + next}, {i, count + next, count + i}});
        if (i > 0 && next > 0) triangles.insert(triangles.end(), {{0, next, i}, {count, count + i, count + next}});
    }
    return Shapes::FromArrays(points, triangles);
}

TEST(SolidUnion, FansWithPointsAlongAStraightSide) {
    const auto turned = [](const GPointDouble& p) {
        const double y = p.y * std::cos(1.1) - p.z * std::sin(1.1), z = p.y * std::sin(1.1) + p.z * std::cos(1.1);
        return GPointDouble(0.8 * p.x - 0.6 * y, 0.6 * p.x + 0.8 * y, z);
    };
    const auto asInAFile = [](const GPointDouble& p) { return GPointDouble(float(p.x), float(p.y), float(p.z)); };
    for (const unsigned perSide : {4u, 24u, 104u}) {
        SCOPED_TRACE(perSide);
        const GPolyhedron a = Shapes::Mapped(PlateOfFans(perSide), turned),
                          b = Shapes::Mapped(Shapes::Moved(PlateOfFans(perSide + 3), {0.3, 0.2, 0.4}), turned);
        const double volume = 120.0 - 9.7 * 5.8 * 0.6;
        const auto united = UniteSolids(a, b, false, nullptr);
        EXPECT_EQ(united.size(), 1u);
        EXPECT_NEAR(VolumeOf(united), volume, 1e-6);
        const auto ofFiles = UniteSolids(Shapes::Mapped(a, asInAFile), Shapes::Mapped(b, asInAFile), false, nullptr);
        EXPECT_EQ(ofFiles.size(), 1u);
        EXPECT_NEAR(VolumeOf(ofFiles), volume, 1e-4);
    }
}

// Each face along an edge has points of its own there, and flat triangles fill up to the other one.
TEST(SolidUnion, FlatTrianglesOnBothSidesOfAnEdge) {
    auto [points, triangles] = Shapes::ToArrays(Shapes::Cube());
    const std::vector<Shapes::Corners> faces = triangles;
    for (const Shapes::Corners& face : faces) {
        const auto longest = std::ranges::max(
            {0, 1, 2}, {}, [&](int k) { return (points[face[(k + 1) % 3]] - points[face[k]]).SquareLength(); });
        Shapes::Corners rest = face;
        std::ranges::rotate(rest, rest.begin() + longest);
        triangles.erase(std::ranges::find(triangles, face));
        for (int i = 0; i < 20; ++i) {
            const auto [a, b, c] = rest;
            const auto on = unsigned(points.size());
            points.push_back(points[a] + (0.95 - 0.01 * c) * (points[b] - points[a]));
            triangles.insert(triangles.end(), {{on, b, c}, {a, b, on}});
            rest = {a, on, c};
        }
        triangles.push_back(rest);
    }
    const GPolyhedron a = Shapes::FromArrays(points, triangles);
    for (const double turn : {0.3, 0.7, 1.1}) {
        const auto turned = [&](const GPointDouble& p) {
            const double x = std::cos(turn) * p.x - std::sin(turn) * p.y,
                         y = std::sin(turn) * p.x + std::cos(turn) * p.y;
            return GPointDouble(x, std::cos(turn) * y - std::sin(turn) * p.z,
                                std::sin(turn) * y + std::cos(turn) * p.z);
        };
        const auto united = UniteSolids(Shapes::Mapped(a, turned),
                                        Shapes::Mapped(Shapes::Cube(1.0, {0.3, 0.2, 0.4}), turned), false, nullptr);
        EXPECT_EQ(united.size(), 1u);
        EXPECT_NEAR(VolumeOf(united), 2.0 - 0.7 * 0.8 * 0.6, 1e-9);
    }
}

TEST(SolidUnion, PartsThatOverlapCountOnce) {
    const GPolyhedron apart =
        Shapes::Together(Shapes::Cube(1.0, {5.0, 5.0, 5.0}), Shapes::Cube(1.0, {5.5, 5.25, 5.125}));
    const GPolyhedron a =
        Shapes::Together(Shapes::Together(Shapes::Cube(2.0), apart), Shapes::Cube(2.0, {1.0, 0.5, 0.25}));
    const GPolyhedron b = Shapes::Cube(2.0, {0.75, -0.25, 1.1});  // meets both, and where they overlap
    const double ofA = 16.0 - 1.0 * 1.5 * 1.75 + 2.0 - 0.5 * 0.75 * 0.875, withFirst = 1.25 * 1.75 * 0.9,
                 withSecond = 1.75 * 1.25 * 1.15, withBoth = 1.0 * 1.25 * 0.9;
    EXPECT_NEAR(VolumeOf(UniteSolids(a, b, false, nullptr)), ofA + 8.0 - withFirst - withSecond + withBoth, 1e-9);
}

TEST(SolidUnion, PartsThatOverlapMeetAHollowSolid) {
    const GPolyhedron parts = Shapes::Together(Shapes::Cube(2.0), Shapes::Cube(2.0, {-1.0, 0.5, 0.25}));
    GPolyhedron hollow = Shapes::Cube(0.25, {2.1, 2.1, 1.0});
    hollow.Invert(GPolyhedron::InvertTriangleNormals);
    hollow = Shapes::Together(Shapes::Cube(2.0, {0.5, 0.7, 0.0}), hollow);
    const double ofParts = 16.0 - 1.0 * 1.5 * 1.75, ofHollow = 8.0 - 1.0 / 64.0,
                 ofBoth = 1.5 * 1.3 * 2.0 + 0.5 * 1.8 * 1.75 - 0.5 * 1.3 * 1.75;
    for (const double noise : {0.0, 2e-7}) {  // between their floors
        SCOPED_TRACE(noise);
        const GPolyhedron b = Shapes::Moved(hollow, {0.0, 0.0, noise});
        EXPECT_NEAR(VolumeOf(UniteSolids(parts, b, false, nullptr)), ofParts + ofHollow - ofBoth, 1e-6);
    }
}

// Its ends lie on each other.
GPolyhedron Frame(double overlap = 0.0) {
    const GPolyhedron bent = Shapes::Box({2.0 * std::numbers::pi + overlap, 1.0, 1.0}, 8);
    return Shapes::Mapped(bent, [](const GPointDouble& p) {
        const double x = std::cos(p.x), y = std::sin(p.x), scale = (3.0 - p.y) / std::max(std::abs(x), std::abs(y));
        return GPointDouble(scale * x, scale * y, p.z);
    });
}

// A bar runs through there at small angles.
TEST(SolidUnion, ASolidThatTouchesItself) {
    const GPolyhedron frame = Frame();
    for (const double tilt : {0.1, 0.03, 0.001}) {
        SCOPED_TRACE(tilt);
        const double x = std::cos(tilt), y = std::sin(tilt);
        const GPolyhedron bar = Shapes::Mapped(
            Shapes::Box({3.0, 0.4, 0.5}, 1, {-1.5, 0.0, 0.0}),
            [=](const GPointDouble& p) { return GPointDouble(2.5 + x * p.x - y * p.y, y * p.x + x * p.y, p.z); });
        EXPECT_NEAR(VolumeOf(UniteSolids(frame, bar, false, nullptr)), 20.0 + 0.6 - 0.2 / x, 1e-9);
    }
    const GPolyhedron farOff = Shapes::Box({0.5, 1.0, 0.5}, 1, {-0.25, 2.5, 0.25});
    EXPECT_NEAR(VolumeOf(UniteSolids(frame, farOff, false, nullptr)), 20.0 + 0.125, 1e-9);
}

TEST(SolidUnion, ASolidMayOverlapItself) {
    const GPolyhedron bar = Shapes::Box({1.0, 1.0, 0.5}, 1, {2.5, -0.55, 0.25});
    for (const double overlap : {1e-7, 1e-3})
        EXPECT_NEAR(VolumeOf(UniteSolids(Frame(overlap), bar, false, nullptr)), 20.25, 10.0 * overlap);
}

TEST(SolidUnion, VerticesKeepTheirValues) {  // also those in the middle of a side
    GPolyhedron a = PlateOfFans(5), b = Shapes::Moved(PlateOfFans(8), {0.3, 0.2, 0.4});
    std::map<std::array<double, 3>, float> former;
    const auto placeOf = [](const MeshVertex* v) { return std::array{v->Position.x, v->Position.y, v->Position.z}; };
    for (GPolyhedron* const mesh : {&a, &b}) {
        mesh->SetType(GPolyhedron::FloatValue);
        for (MeshVertex* const v : mesh->Vertices) {
            v->Colour.SetValueFloat(float(former.size() % 7 + 1));
            former[placeOf(v)] = v->Colour.GetValueFloat();
        }
    }
    for (const bool onlyOfA : {false, true}) {
        const auto united = UniteSolids(a, b, onlyOfA, nullptr);
        ASSERT_EQ(united.size(), 1u);
        std::size_t count = 0;
        for (const MeshVertex* const v : united[0]->Vertices) {
            const auto found = former.find(placeOf(v));
            if (found == former.end()) continue;
            ++count;
            EXPECT_NEAR(v->Colour.GetValueFloat(), found->second, 1e-4);
        }
        EXPECT_GT(count, 30u);
    }
}

TEST(SolidUnion, VerticesWithoutTrianglesDoNotMatter) {
    const GPointDouble site(5e6, -5e6, 100.0);
    const GPolyhedron b = Shapes::Cube(1.0, site + GVector3(0.5, 0.25, 0.125));
    for (const double place : {0.0, std::numeric_limits<double>::infinity()}) {
        auto [points, triangles] = Shapes::ToArrays(Shapes::Cube(1.0, site));
        points.push_back(std::exchange(points[0], GPointDouble(place, 0.0, 0.0)));
        for (Shapes::Corners& corners : triangles) std::ranges::replace(corners, 0u, unsigned(points.size() - 1));
        const GPolyhedron a = Shapes::FromArrays(points, triangles);
        EXPECT_NEAR(VolumeOf(UniteSolids(a, b, false, nullptr)), 2.0 - 0.5 * 0.75 * 0.875, 1e-6);
        EXPECT_NEAR(VolumeOf(UniteSolids(b, a, false, nullptr)), 2.0 - 0.5 * 0.75 * 0.875, 1e-6);
    }
}

TEST(SolidUnion, RefusesPlacesThatAreNotFinite) {
    const GPolyhedron b = Shapes::Cube(1.0, {0.5, 0.5, 0.5});
    for (const double value : {std::numeric_limits<double>::infinity(), std::numeric_limits<double>::quiet_NaN()}) {
        GPolyhedron a = Shapes::GriddedCube(4);
        a.Vertices[7]->Position.y = value;
        EXPECT_TRUE(UniteSolids(a, b, false, nullptr).empty());
        EXPECT_TRUE(UniteSolids(b, a, false, nullptr).empty());
    }
}

}  // namespace
}  // namespace kyl::Data::Surface::Details
