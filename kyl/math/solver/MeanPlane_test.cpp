#include "kyl/math/solver/MeanPlane.h"

#include <gtest/gtest.h>

#include <random>
#include <vector>

#include "kyl/math/GPointSimple.h"
#include "kyl/platform/Span.h"
#include "kyl/testing/Random.h"

namespace kyl::Math::Utility {
namespace {

struct Plane {
    GPointDouble centre{9, 9, 9};
    GVector3 normal;
};

void ExpectPlane(const Plane& plane, const GPointDouble& centre, const GVector3& normal, double tolerance = 1e-12) {
    EXPECT_LE((plane.centre - centre).MaxAbs(), tolerance);
    EXPECT_LE((plane.normal - normal).MaxAbs(), tolerance);
}

TEST(MeanPlane, KnownPlanes) {
    const double fifth = std::sqrt(0.2);
    const struct {
        const char* name;
        std::vector<GPointDouble> points;
        GPointDouble centre;
        GVector3 normal;
    } cases[] = {
        {"level", {{0, 0, 5}, {2, 0, 5}, {2, 2, 5}, {0, 2, 5}}, {1, 1, 5}, {0, 0, -1}},
        {"across x", {{-2, 0, 0}, {-2, 2, 0}, {-2, 2, 2}, {-2, 0, 2}}, {-2, 1, 1}, {-1, 0, 0}},
        {"across y", {{0, 3, 0}, {2, 3, 0}, {2, 3, 2}, {0, 3, 2}}, {1, 3, 1}, {0, -1, 0}},
        {"slope", {{0, 0, 0}, {2, 0, 1}, {2, 2, 1}, {0, 2, 0}}, {1, 1, 0.5}, {fifth, 0, -2 * fifth}},
        {"on both sides", {{0, 0, 0.1}, {2, 0, -0.1}, {2, 2, 0.1}, {0, 2, -0.1}}, {1, 1, 0}, {0, 0, -1}},
        {"triangle", {{0, 0, 0}, {1, 0, 0}, {0, 1, 0}}, {1 / 3.0, 1 / 3.0, 0}, {0, 0, 1}},
        {"turned triangle", {{0, 0, 0}, {0, 1, 0}, {1, 0, 0}}, {1 / 3.0, 1 / 3.0, 0}, {0, 0, -1}},
        {"line", {{0, 0, 0}, {1, 1, 1}, {2, 2, 2}, {3, 3, 3}}, {1.5, 1.5, 1.5}, {}},
        {"line of three", {{0, 0, 0}, {1, 1, 1}, {2, 2, 2}}, {1, 1, 1}, {}},
        // With rounded coordinates:
        {"slanting line", {{0.1, 0.2, 0.3}, {0.3, 0.6, 0.9}, {0.7, 1.4, 2.1}, {1.1, 2.2, 3.3}}, {0.55, 1.1, 1.65}, {}},
        {"slanting line of three", {{0.1, 0.2, 0.3}, {0.3, 0.6, 0.9}, {1.1, 2.2, 3.3}}, {0.5, 1, 1.5}, {}},
    };
    for (const auto& c : cases) {
        SCOPED_TRACE(c.name);
        Plane plane;
        EXPECT_TRUE(MeanPlane(c.points, plane));
        ExpectPlane(plane, c.centre, c.normal);
    }
}

TEST(MeanPlane, TwoPointsLeaveThePlane) {
    Plane plane;
    EXPECT_FALSE(MeanPlane(std::vector<GPointDouble>(2), plane));
    ExpectPlane(plane, {9, 9, 9}, {});
}

// Any container gives the same plane, and so do sums about another origin; no other plane along the fitted coordinate
// has a smaller sum of squares.
TEST(MeanPlane, BestOfAllPlanesFromAnyContainer) {
    Testing::Random random(5);
    std::uniform_real_distribution<float> number(-1.0f, 1.0f);
    std::vector<GPointDouble> points;
    std::vector<GPointSimple> floats;
    for (int i = 0; i < 100; ++i) {
        const float x = number(random), y = number(random);
        floats.emplace_back(x, y, 0.3f * x - 0.2f * y + 0.1f * number(random) + 4.0f);
        points.push_back(floats.back());
    }
    struct Vertex {
        GPointDouble Position;
    };
    std::vector<Vertex> vertices;
    std::vector<GPointDouble*> pointers;
    std::vector<const GPointSimple*> floatPointers;
    for (auto& p : points) vertices.push_back({p}), pointers.push_back(&p);
    for (auto& p : floats) floatPointers.push_back(&p);

    Plane plane, other;
    ASSERT_TRUE(MeanPlane(points, plane));
    const auto expectSame = [&](const auto& container) {
        EXPECT_TRUE(MeanPlane(container, other));
        ExpectPlane(other, plane.centre, plane.normal, 0.0);
    };
    expectSame(Collection::Span<const GPointDouble>(points));
    expectSame(pointers);
    expectSame(floats);
    expectSame(floatPointers);
    expectSame(vertices);

    GVector3 sums, normal;
    double xx = 0, yy = 0, zz = 0, xy = 0, yz = 0, xz = 0;
    for (const auto& p : points) {
        sums += GVector3(p);
        xx += p.x * p.x, yy += p.y * p.y, zz += p.z * p.z, xy += p.x * p.y, yz += p.y * p.z, xz += p.x * p.z;
    }
    EXPECT_TRUE(MeanPlane(points.size(), sums.x, sums.y, sums.z, xx, yy, zz, xy, yz, xz, normal));
    EXPECT_LE((normal - plane.normal).MaxAbs(), 1e-10);

    const auto error = [&](const GVector3& n) {
        double sum = 0.0;
        for (const auto& p : points) sum += std::pow(Dot(p - plane.centre, n) / n.z, 2);
        return sum;
    };
    for (const GVector3& turn :
         {GVector3(1e-4, 0, 0), GVector3(-1e-4, 0, 0), GVector3(0, 1e-4, 0), GVector3(0, -1e-4, 0)})
        EXPECT_GT(error(plane.normal + turn), error(plane.normal));
}

TEST(MeanPlane, InfiniteSumsGiveANullNormal) {
    GVector3 normal(1, 2, 3);
    EXPECT_TRUE(MeanPlane(4, 0, 0, 0, 1, 1, 1, std::numeric_limits<double>::infinity(), 0, 0, normal));
    EXPECT_TRUE(normal.equals({}));
}

}  // namespace
}  // namespace kyl::Math::Utility
