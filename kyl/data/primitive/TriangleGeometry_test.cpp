#include <gtest/gtest.h>

#include <algorithm>
#include <memory>
#include <random>
#include <vector>

#include "kyl/data/primitive/Triangle.h"
#include "kyl/math/Matrix3x3.h"
#include "kyl/testing/Near.h"
#include "kyl/testing/Random.h"

namespace kyl::Data::Primitive {
namespace {

using Testing::ExpectNear;

constexpr double NoLimit = 1e37, TooFar = 1e100;
const double Infinity = std::numeric_limits<double>::infinity();

struct Free {  // a triangle with corners of its own
    Free(const GPointDouble& a, const GPointDouble& b, const GPointDouble& c) : v{a, b, c} {}
    explicit Free(const std::array<GPointDouble, 3>& p) : Free(p[0], p[1], p[2]) {}
    struct Corners {
        Corners(const GPointDouble& a, const GPointDouble& b, const GPointDouble& c) : v0(a), v1(b), v2(c) {}
        MeshVertex v0, v1, v2;
    } v;
    Triangle t{&v.v0, &v.v1, &v.v2};
    Triangle* operator->() { return &t; }
};

TEST(TriangleGeometry, Normals) {
    Free t({0, 0, 0}, {2, 0, 0}, {0, 2, 0});
    const Triangle& fixed = t.t;
    EXPECT_TRUE(fixed.GetNormal(0).equals({0, 0, 4}));
    EXPECT_TRUE(fixed.GetNormal(1).equals({0, 0, 1}));
    EXPECT_EQ(t->CompressedNormal[2], 0);
    GVector3 n;
    t->GetNormal(n, 1);
    EXPECT_TRUE(n.equals({0, 0, 1}));
    EXPECT_EQ(t->CompressedNormal[2], 127);

    t->SetCompressedNormal({0.6, -0.8, 0});
    EXPECT_EQ(t->CompressedNormal[0], 76);
    EXPECT_EQ(t->CompressedNormal[1], -102);
    t->GetCompressedNormal(n, 0);
    ExpectNear(n, {76 / 127.0, -102 / 127.0, 0}, 1e-15);
    t->GetCompressedNormal(n, 1);
    EXPECT_NEAR(n.Length(), 1.0, 1e-15);

    const double nan = std::numeric_limits<double>::quiet_NaN();
    for (const double tolerance : {0.0, 0.1}) {
        EXPECT_TRUE(t->CheckVectorDirection({0, 0, 1}, tolerance));
        EXPECT_FALSE(t->CheckVectorDirection({0, 0, -1}, tolerance));
        EXPECT_FALSE(t->CheckVectorDirection({0, 0, 0}, tolerance));
        EXPECT_FALSE(t->CheckVectorDirection({0, nan, 1}, tolerance));
    }
    EXPECT_FALSE(t->CheckVectorDirection({0.9, 0, 0.1}, 0.2));
}

TEST(TriangleGeometry, Shape) {
    Free right({0, 0, 0}, {1, 0, 0}, {0, 1, 0});
    EXPECT_DOUBLE_EQ(right->GetArea(), 0.5);
    EXPECT_DOUBLE_EQ(right->LongestEdge(), std::sqrt(2.0));
    EXPECT_DOUBLE_EQ(right->GetRadiusAspectRatio(), 1.0 + std::sqrt(2.0));
    EXPECT_FALSE(right->IsDegenerated(0, 0));
    EXPECT_TRUE(right->IsDegenerated(1.0, 0));
    EXPECT_DOUBLE_EQ(Free({1, 0, 0}, {0, 1, 0}, {0, 0, 1})->GetRadiusAspectRatio(), 2.0);

    Free spike({0, 0, 0}, {1, 0, 0}, {1, 0, 0}), flat({0, 0, 0}, {1, 1, 1}, {3, 3, 3});
    for (Free* const t : {&spike, &flat}) {
        EXPECT_EQ((*t)->GetRadiusAspectRatio(), -1.0);
        EXPECT_TRUE((*t)->IsDegenerated(0, 0));
        EXPECT_TRUE((*t)->GetNormal(1).equals({}));
    }

    GVector3 a, b;
    EXPECT_EQ(right->NeighborEdgeToVector(MeshVertex(1, 0, 1e-6), a, b), right->Vertex[2]);
    ExpectNear(a, {-1, 1, 0}, 2e-6);
    ExpectNear(b, {-1, 0, 0}, 2e-6);
    EXPECT_EQ(right->NeighborEdgeToVector(MeshVertex(2, 0, 0), a, b), nullptr);
    EXPECT_TRUE(a.equals({}) && b.equals({}));
}

// A strip of triangles along x, each leaning by an angle of its own, joined at the edges that run along y.
struct Strip {
    explicit Strip(const std::vector<double>& angles) {
        double x = 0, z = 0;
        const auto add = [&](double y) { vertices.push_back(std::make_unique<MeshVertex>(x, y, z)); };
        add(0), add(1);
        for (const double angle : angles) {
            x += std::cos(angle), z += std::sin(angle);
            add(0), add(1);
            MeshVertex* const v[] = {At(-4), At(-3), At(-2), At(-1)};
            triangles.push_back(std::make_unique<Triangle>(v[0], v[2], v[1]));
            triangles.push_back(std::make_unique<Triangle>(v[3], v[1], v[2]));
            const std::size_t last = triangles.size() - 1;
            triangles[last - 1]->SetNeighbor(1, triangles[last].get(), true, 0);
            if (last > 1) triangles[last - 1]->SetNeighbor(2, triangles[last - 2].get(), true, 0);
        }
    }
    MeshVertex* At(int fromEnd) { return vertices[std::size_t(int(vertices.size()) + fromEnd)].get(); }
    std::vector<std::unique_ptr<MeshVertex>> vertices;
    std::vector<std::unique_ptr<Triangle>> triangles;
};

double AngleOf(const GVector3& normal) { return std::atan2(-normal.x, normal.z); }

TEST(TriangleGeometry, NormalsOfTheSurroundings) {
    Strip strip({-0.3, 0.0, 0.4, 0.5});
    const Triangle& t = *strip.triangles[3];  // the second one of the level square, joined to the one that leans by 0.4
    EXPECT_NEAR(AngleOf(t.MeanNormal(0.5)), 0.05, 1e-9);  // from -0.3 to 0.4
    EXPECT_TRUE(t.MeanNormal(std::cos(0.35)).equals(t.GetNormal(0)));

    const int toSlope = t.GetEdge(strip.vertices[4].get(), strip.vertices[5].get());
    ASSERT_EQ(t.Neighbor[toSlope], strip.triangles[4].get());
    const auto angle = [&](int edge, int mode) {
        GVector3 normal;
        Matrix3x3 frame;
        t.NormaleOnEdge(edge, mode, &frame, &normal, 0.5);
        ExpectNear(frame.Row(2), normal, 1e-12);
        return AngleOf(normal);
    };
    const int inner = t.GetEdge(strip.vertices[3].get(), strip.vertices[4].get());
    const struct {
        int edge, mode;
        double angle;
    } cases[] = {
        {toSlope, 0, 0.4}, {toSlope, 1, 0.2}, {toSlope, 2, -0.15}, {toSlope, 3, 0.05}, {toSlope, 4, 0.2},
        {toSlope, 5, 0.0}, {inner, 0, -0.15}, {inner, 1, -0.15},   {inner, 2, 0.2},    {inner, 4, 0.05},
    };
    for (const auto& c : cases) EXPECT_NEAR(angle(c.edge, c.mode), c.angle, 1e-9) << c.edge << ' ' << c.mode;

    strip.triangles[3]->SetAttribEdge(toSlope, 1);  // a marked edge is a wall
    EXPECT_NEAR(angle(toSlope, 1), 0.0, 1e-9);
    EXPECT_NEAR(angle(toSlope, 3), -0.15, 1e-9);
}

TEST(TriangleGeometry, ContainsPoint) {
    Free t({0, 0, 0}, {1, 0, 0}, {0, 1, 0});
    const struct {
        GPointDouble p;
        bool inPrism, onTriangle;
    } cases[] = {
        {{0.25, 0.25, 0}, true, true},    {{0.25, 0.25, 100}, true, false}, {{1, 1, 0}, false, false},
        {{0.5, 0, 0}, true, true},        {{0.5, -1e-3, 0}, false, false},  {{1, 0, 0}, true, true},
        {{0.25, 0.25, 1e-6}, true, true}, {{-0.1, 0.5, 0}, false, false},   {{0.25, 0.25, 1e-4}, true, false},
    };
    for (const auto& c : cases) {
        SCOPED_TRACE(testing::Message() << c.p.x << ' ' << c.p.y << ' ' << c.p.z);
        EXPECT_EQ(t->ContainsPoint(c.p), c.inPrism);
        EXPECT_EQ(t->ContainsPoint(c.p, Matrix3x3()), c.inPrism);
        EXPECT_EQ(t->PointIn3DTriangle(c.p), c.onTriangle);
    }
    Free flat({0, 0, 0}, {1, 0, 0}, {2, 0, 0});
    EXPECT_TRUE(flat->PointIn3DTriangle({1.5, 0, 0}));
    EXPECT_FALSE(flat->PointIn3DTriangle({1.5, 1, 0}));
}

// ---- Distance ----

using Real = long double;

// The nearest of all that can be nearest: each corner, each foot on an edge, and the foot on the plane.
Real SlowSquareDistance(const std::array<GPointDouble, 3>& t, const GPointDouble& p) {
    struct V {
        Real x, y, z;
        V operator-(const V& o) const { return {x - o.x, y - o.y, z - o.z}; }
        Real operator*(const V& o) const { return x * o.x + y * o.y + z * o.z; }
        V operator^(const V& o) const { return {y * o.z - z * o.y, z * o.x - x * o.z, x * o.y - y * o.x}; }
        V operator*(Real s) const { return {x * s, y * s, z * s}; }
    };
    const auto from = [&p](const GPointDouble& q) { return V{Real(q.x) - p.x, Real(q.y) - p.y, Real(q.z) - p.z}; };
    const V v[3] = {from(t[0]), from(t[1]), from(t[2])};

    Real best = std::min({v[0] * v[0], v[1] * v[1], v[2] * v[2]});
    const V n = (v[1] - v[0]) ^ (v[2] - v[0]);
    bool inside = n * n > 0;
    for (int i = 0; i < 3; ++i) {
        const V &a = v[i], &b = v[(i + 1) % 3], e = b - a;
        inside = inside && n * (a ^ b) > 0;
        const Real along = e * e > 0 ? -(a * e) / (e * e) : 0;
        if (along <= 0 || along >= 1) continue;
        const V foot = a - e * -along;
        best = std::min(best, foot * foot);
    }
    return inside ? std::min(best, (n * v[0]) * (n * v[0]) / (n * n)) : best;
}

GPointDouble Weighted(Triangle& t, const double (&w)[3]) {
    return t.Corner(0) * w[0] + t.Corner(1) * w[1] + t.Corner(2) * w[2];
}

TEST(TriangleGeometry, DistanceAndNearestPointLikeTheSlowWay) {
    Testing::Random random(7);
    std::uniform_real_distribution<double> unit(-1, 1);
    const auto vector = [&](double size) { return GVector3{unit(random), unit(random), unit(random)} * size; };
    const struct {
        const char* name;
        double width;  // of the triangle across its longest direction
        double origin;
    } kinds[] = {
        {"any", 1, 0},      {"far from the origin", 1, 1e4}, {"thin", 1e-4, 10},
        {"hair", 1e-9, 10}, {"below rounding", 1e-15, 10},   {"without area", 0, 10},
    };
    for (const auto& kind : kinds) {
        SCOPED_TRACE(kind.name);
        int seen[7] = {};
        double worst = 0;
        for (int k = 0; k < 20000; ++k) {
            const GPointDouble start = GPointDouble() + vector(kind.origin);
            const GVector3 along = vector(2);
            std::array<GPointDouble, 3> corners;
            for (GPointDouble& c : corners) {
                c = start + unit(random) * along;
                c += vector(kind.width);
            }
            if (k % 10 == 0) corners[std::size_t(k / 10 % 3)] = corners[std::size_t((k / 10 + 1) % 3)];
            const auto isTooShort = [&](std::size_t a, std::size_t b) {  // it counts as a point
                const double length = (corners[a] - corners[b]).Length();
                return length > 0 && length < Math::Utility::s_AbsoluteAccuracy;
            };
            if (isTooShort(0, 1) || isTooShort(1, 2) || isTooShort(2, 0)) continue;
            Free t(corners);
            // Around the triangle, close to its edges' lines, or beside one of its corners.
            const GPointDouble near = k % 3 == 0 ? start : k % 3 == 1 ? start + unit(random) * along : corners[0];
            const GPointDouble p = near + vector(k % 2 ? 3 : k % 5 ? 0.5 : 1e-9);

            signed char where = 6;
            GVector3 normal;
            const double distance = std::sqrt(t->SquareDistPtTri(p, where, normal, NoLimit));
            worst = std::max(worst, std::abs(distance - double(std::sqrt(SlowSquareDistance(corners, p)))));
            ++seen[where + 1];
            ASSERT_EQ(std::sqrt(t->SquareDistPtTri(p, where, normal, std::pow(distance + 1e-7, 2))), distance)
                << "a limit hides the triangle";

            GPointDouble nearest;
            double weights[3];
            ASSERT_EQ(t->ProjPtTri(p, nullptr, nearest, weights), where);
            worst = std::max(worst, std::abs((nearest - p).Length() - distance));
            if (kind.width >= 1e-4) worst = std::max(worst, (Weighted(t.t, weights) - nearest).Length());
        }
        EXPECT_LT(worst, 1e-11);
        if (kind.width == 1) {
            EXPECT_GT(*std::min_element(seen, seen + 7), 100) << "some location is hardly met";
        }
    }
}

TEST(TriangleGeometry, DistanceWithinALimit) {
    Free t({0, 0, 0}, {1, 0, 0}, {0, 1, 0});
    const struct {
        GPointDouble p;
        double limit, result;
        int where;
    } cases[] = {
        {{0.2, 0.2, 3}, NoLimit, 9, -1}, {{0.2, 0.2, 3}, 9, 9, -1},      {{0.2, 0.2, 3}, 8.9, TooFar, 9},
        {{2, 0, 0}, NoLimit, 1, 4},      {{0.5, -1, 0}, 1, 1, 0},        {{0.5, -1, 0}, 0.99, TooFar, 9},
        {{5, 5, 5}, 1, TooFar, 9},       {{-3, -4, 0}, Infinity, 25, 3}, {{0, 2, 0}, 1, 1, 5},
        {{1, 1, 0}, 0.6, 0.5, 1},        {{-1, 0.5, 0}, 1, 1, 2},
    };
    for (const auto& c : cases) {
        SCOPED_TRACE(testing::Message() << c.p.x << ' ' << c.p.y << ' ' << c.p.z << " within " << c.limit);
        signed char where = 9;
        GVector3 normal;
        EXPECT_DOUBLE_EQ(t->SquareDistPtTri(c.p, where, normal, c.limit), c.result);
        EXPECT_EQ(where, c.where);
    }
}

TEST(TriangleGeometry, ProjectionAlongADirection) {
    const GVector3 down(0, 0, -1), slanted(1, 0, -1), east(1, 0, 0), west(-1e-7, 0, 0);
    const struct {
        GPointDouble p;
        const GVector3& direction;
        int where;
        GPointDouble out;
        GVector3 weights;
    } cases[] = {
        {{0.25, 0.25, 5}, down, -1, {0.25, 0.25, 0}, {0.5, 0.25, 0.25}},
        {{0.25, 0.25, -5}, down, -1, {0.25, 0.25, 0}, {0.5, 0.25, 0.25}},
        {{-1, 0.25, 1.5}, slanted, -1, {0.5, 0.25, 0}, {0.25, 0.5, 0.25}},
        {{2, 2, 1}, down, 6, {}, {}},
        {{0, 0, 1}, down, -1, {0, 0, 0}, {1, 0, 0}},
        {{0.25, 0.25, 0}, east, -1, {0.25, 0.25, 0}, {0.5, 0.25, 0.25}},  // in the plane, and on the triangle
        {{-1, 0.25, 0}, east, 2, {0, 0.25, 0}, {0.75, 0, 0.25}},          // the first edge that it meets
        {{-1, 0.25, 0}, west, 1, {0.75, 0.25, 0}, {0, 0.75, 0.25}},
        {{-1, 2, 0}, east, 6, {}, {}},
        {{-1, 0.25, 1}, east, 6, {}, {}},  // above the plane
    };
    Testing::Random random(3);
    std::uniform_real_distribution<double> unit(-1, 1);
    for (const auto& c : cases) {
        SCOPED_TRACE(testing::Message() << c.p.x << ' ' << c.p.y << ' ' << c.p.z);
        for (int turn = 0; turn < 50; ++turn) {
            Matrix3x3 m;
            const GVector3 axis{unit(random), unit(random), unit(random)};
            if (turn > 0) m.InitRot(axis, 3 * unit(random), 0);
            Free t(m * GPointDouble(0, 0, 0), m * GPointDouble(1, 0, 0), m * GPointDouble(0, 1, 0));
            const GVector3 direction = m * c.direction;
            GPointDouble out = m * c.p;
            double weights[3] = {};
            ASSERT_EQ(t->ProjPtTri(out, &direction, out, weights), c.where) << turn;
            ExpectNear(out, m * (c.where == 6 ? c.p : c.out), 1e-12);
            ExpectNear({weights[0], weights[1], weights[2]}, c.weights, 1e-12);
        }
    }
}

TEST(TriangleGeometry, ProjectionOnATriangleWithoutArea) {
    Testing::Random random(5);
    std::uniform_real_distribution<double> unit(-1, 1);
    const auto vector = [&] { return GVector3{unit(random), unit(random), unit(random)}; };
    for (int k = 0; k < 500; ++k) {  // in one line but for rounding, so that the normal points anywhere
        const GPointDouble start = GPointDouble() + vector();
        const GVector3 along = vector(), direction = vector().Normalized();
        Free t(start, start + 0.3 * along, start + along);
        const GPointDouble on = start + 0.7 * along;
        GPointDouble out;
        double weights[3];
        const int where = t->ProjPtTri(on - 2 * direction, &direction, out, weights);
        ASSERT_TRUE(where == 1 || where == 2) << where;
        ExpectNear(out, on, 1e-12);
        ExpectNear(Weighted(t.t, weights), on, 1e-12);
    }
}

}  // namespace
}  // namespace kyl::Data::Primitive
