#include "kyl/math/geometry/Predicates.h"

#include <gtest/gtest.h>

#include <functional>
#include <random>
#include <vector>

#include "kyl/testing/Random.h"

namespace kyl::Math::Utility::Predicates {
namespace {

using Algebra::Point2D;
using enum IntersectionType;

// The slow way: a sum of products of coordinates that keeps every digit, as doubles that don't overlap, smallest first.
class ExactSum {
public:
    void AddProduct(double sign, std::initializer_list<double> factors) {
        std::vector<double> product = {sign}, next;
        for (const double factor : factors) {
            next.clear();
            for (const double part : product) {
                next.push_back(part * factor);
                next.push_back(std::fma(part, factor, -next.back()));
            }
            product.swap(next);
        }
        for (const double part : product) Add(part);
    }
    int Sign() const { return m_Parts.empty() ? 0 : m_Parts.back() > 0.0 ? 1 : -1; }

private:
    void Add(double value) {
        std::size_t kept = 0;
        for (const double part : m_Parts) {
            const double sum = value + part, ofPart = sum - value;
            const double lost = (value - (sum - ofPart)) + (part - ofPart);
            if (lost != 0.0) m_Parts[kept++] = lost;
            value = sum;
        }
        m_Parts.resize(kept);
        if (value != 0.0) m_Parts.push_back(value);
    }
    std::vector<double> m_Parts;
};

void AddTurn(ExactSum& sum, double sign, const Point2D& a, const Point2D& b, const Point2D& c, double weight = 1.0) {
    for (const auto& [p, q] : {std::pair(a, b), std::pair(b, c), std::pair(c, a)}) {
        sum.AddProduct(sign, {p.x, q.y, weight, weight});
        sum.AddProduct(-sign, {p.y, q.x, weight, weight});
    }
}
int SlowOrient(const Point2D& a, const Point2D& b, const Point2D& c) {
    ExactSum sum;
    AddTurn(sum, 1.0, a, b, c);
    return sum.Sign();
}
int SlowOrient(const GPointDouble& a, const GPointDouble& b, const GPointDouble& c, const GPointDouble& d) {
    ExactSum sum;
    const auto addVolume = [&](double sign, const GPointDouble& p, const GPointDouble& q, const GPointDouble& r) {
        for (int i = 0; i < 3; ++i) {
            sum.AddProduct(sign, {p[i], q[(i + 1) % 3], r[(i + 2) % 3]});
            sum.AddProduct(-sign, {p[i], q[(i + 2) % 3], r[(i + 1) % 3]});
        }
    };
    addVolume(1.0, b, c, d);
    addVolume(-1.0, a, c, d);
    addVolume(1.0, a, b, d);
    addVolume(-1.0, a, b, c);
    return sum.Sign();
}
int SlowCircle(const Point2D& a, const Point2D& b, const Point2D& c, const Point2D& p) {
    ExactSum sum;
    for (double Point2D::*axis : {&Point2D::x, &Point2D::y}) {
        AddTurn(sum, 1.0, b, c, p, a.*axis);
        AddTurn(sum, -1.0, a, c, p, b.*axis);
        AddTurn(sum, 1.0, a, b, p, c.*axis);
        AddTurn(sum, -1.0, a, b, c, p.*axis);
    }
    return sum.Sign() * SlowOrient(a, b, c);
}

// Random points that nearly share a line, a plane or a circle, of any size from 1e-60 to 1e60.
class NearlyDegenerate {
public:
    explicit NearlyDegenerate(unsigned seed) : m_Random(seed) {}

    int Whole(int low, int high) { return std::uniform_int_distribution<int>(low, high)(m_Random); }
    double Fraction() { return std::uniform_real_distribution<double>(-1.0, 1.0)(m_Random); }
    double Size() { return std::pow(10.0, 60.0 * Fraction()); }
    // The same number, or one of its two neighbours. (Those of zero are too small for the slow way.)
    double Nudged(double v) {
        const int way = Whole(-2, 2);
        return v != 0.0 && std::abs(way) == 1 ? std::nextafter(v, way * 1e300) : v;
    }
    // Coordinates of a grid, of a box, or each of its own size.
    double Coordinate(int kind, double size) {
        return kind == 0 ? Whole(-3, 3) * size : kind == 1 ? Fraction() * size : Fraction() * Size();
    }

private:
    Testing::Random m_Random;
};

void CompareWithExactSums(int count) {
    NearlyDegenerate random(11);
    int zeros = 0;
    for (int i = 0; i < count; ++i) {
        SCOPED_TRACE(i);
        const double size = random.Size(), s = random.Whole(-2, 2), t = random.Fraction();
        const auto number = [&] { return random.Coordinate(i % 3, size); };

        const Point2D a{number(), number()}, b{number(), number()}, c = a + (i % 2 ? s : t) * (b - a);
        const Point2D d{random.Nudged(c.x), random.Nudged(c.y)};
        ASSERT_EQ(Orient(a, b, d), SlowOrient(a, b, d));

        const GPointDouble p{number(), number(), number()}, q{number(), number(), number()},
            r{number(), number(), number()}, onPlane = p + s * (q - p) + (i % 2 ? 1.0 : t) * (r - p);
        const GPointDouble near{random.Nudged(onPlane.x), random.Nudged(onPlane.y), random.Nudged(onPlane.z)};
        const int side = Orient(p, q, r, near);
        ASSERT_EQ(side, SlowOrient(p, q, r, near));
        zeros += side == 0;

        if (i % 4 != 0) continue;
        const double angle = 3.0 * t;
        const Point2D u{size, 0.0}, v{-0.6 * size, 0.8 * size}, w{number(), number()},
            onCircle{random.Nudged(std::cos(angle) * size), random.Nudged(std::sin(angle) * size)};
        for (const Point2D& third : {w, Point2D{0.0, -size}}) {
            const int exact = SlowCircle(u, v, third, onCircle),
                      answer = PointInTriangleCircumCircle(u, v, third, onCircle);
            ASSERT_TRUE(exact == 0 || answer == exact);
        }
    }
    EXPECT_GT(zeros, count / 30);
}

TEST(Predicates, SignsAreExactForNearlyDegeneratePoints) { CompareWithExactSums(3000); }
// Too long for every run: ask for it with --gtest_also_run_disabled_tests after a change to a filter.
TEST(Predicates, DISABLED_SignsAreExactAMillionTimes) { CompareWithExactSums(1'000'000); }

TEST(Predicates, WholeRangeOfDoubles) {
    const double most = std::numeric_limits<double>::max(), least = std::numeric_limits<double>::denorm_min();
    const double infinite = std::numeric_limits<double>::infinity();
    const double belowMost = std::nextafter(most, 0.0);
    EXPECT_EQ(Orient(Point2D{0, 0}, {least, 0}, {0, least}), 1);
    EXPECT_EQ(Orient(Point2D{-most, -most}, {0, 0}, {most, most}), 0);
    EXPECT_EQ(Orient(Point2D{-most, -most}, {0, least}, {most, most}), -1);
    EXPECT_EQ(Orient(Point2D{-most, -most}, {most, most}, {belowMost, most}), 1);
    EXPECT_EQ(Orient(Point2D{0, 0}, {infinite, 0}, {-1, 1}), 1);
    EXPECT_EQ(Orient({-most, -most, 0}, {most, most, 0}, {0, 0, most}, {0, 0, least}), 0);
    EXPECT_EQ(Orient({-most, -most, 0}, {most, most, 0}, {0, 0, most}, {least, 0, least}), 1);
    EXPECT_EQ(Orient({0, 0, 0}, {least, 0, 0}, {0, least, 0}, {0, 0, least}), 1);
    EXPECT_EQ(PointInTriangleCircumCircle({-most, 0}, {most, 0}, {0, most}, {least, -belowMost}), 1);
    EXPECT_EQ(PointInTriangleCircumCircle({-belowMost, 0}, {belowMost, 0}, {0, belowMost}, {least, -most}), -1);
    EXPECT_EQ(PointInTriangleCircumCircle({0, 0}, {2 * least, 0}, {0, 2 * least}, {least, least}), 1);
}

TEST(Predicates, CircleInEitherTurn) {
    const Point2D a{0, 0}, b{1, 0}, c{0, 1};
    for (const auto& [p, expected] : {std::pair(Point2D{0.25, 0.25}, 1), std::pair(Point2D{2, 2}, -1)}) {
        EXPECT_EQ(PointInTriangleCircumCircle(a, b, c, p), expected);
        EXPECT_EQ(PointInTriangleCircumCircle(b, a, c, p), expected);
    }
    EXPECT_EQ(PointInTriangleCircumCircle(a, b, {2, 0}, {0.5, 0.5}), 0);
}

// Of the two diagonals of four points on a circle, exactly one must pass the test, whichever triangles ask.
TEST(Predicates, OneDiagonalForFourPointsOnACircle) {
    const std::vector<Point2D> circle = {{5, 0},  {4, 3},   {3, 4},   {0, 5},  {-3, 4}, {-4, 3},
                                         {-5, 0}, {-4, -3}, {-3, -4}, {0, -5}, {3, -4}, {4, -3}};
    for (std::size_t i = 0; i < 12; ++i)
        for (std::size_t j = i + 1; j < 12; ++j)
            for (std::size_t k = j + 1; k < 12; ++k)
                for (std::size_t l = k + 1; l < 12; ++l) {
                    const Point2D &a = circle[i], &b = circle[j], &c = circle[k], &d = circle[l];
                    const int ac = PointInTriangleCircumCircle(a, b, c, d),
                              bd = PointInTriangleCircumCircle(b, c, d, a);
                    ASSERT_EQ(ac, -bd);
                    ASSERT_EQ(ac, PointInTriangleCircumCircle(c, d, a, b));
                    ASSERT_EQ(bd, PointInTriangleCircumCircle(a, d, b, c));
                }
}

// Cases of the plane are asked there and on planes of space, where whole coordinates stay exact.
const std::vector<std::function<GPointDouble(const Point2D&)>> Planes = {
    [](const Point2D& p) { return GPointDouble(p.x, p.y, 7.0); },
    [](const Point2D& p) { return GPointDouble(0.0, p.x, p.y); },
    [](const Point2D& p) { return GPointDouble(p.x, -p.x, p.y); },
    [](const Point2D& p) { return GPointDouble(p.x, p.y, 2.0 * p.x - 3.0 * p.y); },
};
constexpr double Tolerance = 1e-3, Tiny = 0x1p-40;

TEST(Predicates, PointAndSegment) {
    const struct {
        const char* name;
        Point2D a, b, p;
        IntersectionType expected;
    } cases[] = {
        {"first end", {0, 0}, {4, 2}, {0, 0}, AtVertex},
        {"near the second end", {0, 0}, {4, 2}, {4, 2 + Tiny}, AtVertex},
        {"ends in one place", {1, 1}, {1, 1}, {1, 1}, AtVertex},
        {"beside ends in one place", {1, 1}, {1, 1}, {2, 1}, NoIntersection},
        {"middle", {0, 0}, {4, 2}, {2, 1}, Intersecting},
        {"middle of an upright one", {1, 0}, {1, 4}, {1, 3}, Intersecting},
        {"a hair off the middle", {0, 0}, {4, 2}, {2, 1 + Tiny}, NoIntersection},
        {"on the line, beyond", {0, 0}, {4, 2}, {6, 3}, NoIntersection},
    };
    for (const auto& c : cases) {
        SCOPED_TRACE(c.name);
        EXPECT_EQ(PointInSegment(c.a, c.b, c.p, Tolerance), c.expected);
        for (const auto& to : Planes) EXPECT_EQ(PointInSegment(to(c.a), to(c.b), to(c.p), Tolerance), c.expected);
    }
    // Tolerance 0 is the absolute accuracy, 1e-5.
    EXPECT_EQ(PointInSegment(Point2D{0, 0}, {1, 0}, {1 + 0.9e-5, 0}, 0.0), AtVertex);
    EXPECT_EQ(PointInSegment(Point2D{0, 0}, {1, 0}, {1 + 1.1e-5, 0}, 0.0), NoIntersection);
}

TEST(Predicates, PointAndTriangle) {
    const struct {
        const char* name;
        Point2D a, b, c, p;
        IntersectionType expected;
    } cases[] = {
        {"corner", {0, 0}, {4, 0}, {0, 4}, {0, 4}, AtVertex},
        {"edge", {0, 0}, {4, 0}, {0, 4}, {2, 2}, Intersecting},
        {"inside", {0, 0}, {4, 0}, {0, 4}, {1, 1}, Intersecting},
        {"a hair outside", {0, 0}, {4, 0}, {0, 4}, {2, 2 + Tiny}, NoIntersection},
        {"in line with an edge", {0, 0}, {4, 0}, {0, 4}, {6, 0}, NoIntersection},
        {"in a flat one", {0, 0}, {1, 1}, {4, 4}, {2, 2}, Intersecting},
        {"beyond a flat one", {0, 0}, {1, 1}, {4, 4}, {5, 5}, NoIntersection},
        {"beside a flat one", {0, 0}, {1, 1}, {4, 4}, {2, 1}, NoIntersection},
    };
    for (const auto& c : cases) {
        SCOPED_TRACE(c.name);
        EXPECT_EQ(PointInTriangle(c.a, c.b, c.c, c.p, Tolerance), c.expected);
        EXPECT_EQ(PointInTriangle(c.b, c.a, c.c, c.p, Tolerance), c.expected);
        for (const auto& to : Planes) {
            EXPECT_EQ(PointInTriangle(to(c.a), to(c.b), to(c.c), to(c.p), Tolerance), c.expected);
            EXPECT_EQ(PointInTriangle(to(c.b), to(c.a), to(c.c), to(c.p), Tolerance), c.expected);
        }
    }
    EXPECT_EQ(PointInTriangle({0, 0, 0}, {4, 0, 0}, {0, 4, 0}, {1, 1, Tiny}, Tolerance), NoIntersection);
}

TEST(Predicates, TwoSegments) {
    const struct {
        const char* name;
        Point2D a, b, c, d;
        IntersectionType expected;
    } cases[] = {
        {"common end", {0, 0}, {4, 0}, {4, 0}, {5, 3}, AtVertex},
        {"common end and overlap", {0, 0}, {4, 0}, {0, 0}, {2, 0}, AtVertex},
        {"crossing", {0, 0}, {4, 4}, {0, 4}, {4, 0}, Intersecting},
        {"touching with an end", {0, 0}, {4, 0}, {2, 0}, {2, 3}, Intersecting},
        {"ending a hair before", {0, 0}, {4, 0}, {2, Tiny}, {2, 3}, NoIntersection},
        {"overlap on a line", {0, 0}, {4, 2}, {2, 1}, {6, 3}, Intersecting},
        {"one within the other", {0, 0}, {6, 3}, {2, 1}, {4, 2}, Intersecting},
        {"apart on a line", {0, 0}, {2, 1}, {4, 2}, {6, 3}, NoIntersection},
        {"apart on an upright line", {1, 0}, {1, 1}, {1, 2}, {1, 3}, NoIntersection},
        {"parallel", {0, 0}, {4, 0}, {0, 1}, {4, 1}, NoIntersection},
        {"the line of one crosses the other", {0, 0}, {1, 0}, {3, -1}, {3, 1}, NoIntersection},
        {"a point on a segment", {2, 1}, {2, 1}, {0, 0}, {4, 2}, Intersecting},
    };
    for (const auto& c : cases) {
        SCOPED_TRACE(c.name);
        EXPECT_EQ(SegmentSegmentIntersection(c.a, c.b, c.c, c.d, Tolerance), c.expected);
        EXPECT_EQ(SegmentSegmentIntersection(c.d, c.c, c.a, c.b, Tolerance), c.expected);
        for (const auto& to : Planes)
            EXPECT_EQ(SegmentSegmentIntersection(to(c.a), to(c.b), to(c.c), to(c.d), Tolerance), c.expected);
    }
    EXPECT_EQ(SegmentSegmentIntersection({0, 0, 0}, {4, 4, 0}, {0, 4, Tiny}, {4, 0, 0}, Tolerance), NoIntersection);
}

TEST(Predicates, SegmentAndTriangle) {
    const GPointDouble a(0, 0, 0), b(4, 0, 0), c(0, 4, 0);
    const struct {
        const char* name;
        GPointDouble p, q;
        IntersectionType expected;
    } cases[] = {
        {"an edge", a, b, AtVertex},
        {"from a corner upwards", a, {1, 1, 3}, Intersecting},
        {"above", {1, 1, 1}, {1, 1, 2}, NoIntersection},
        {"down to the inside", {1, 1, 1}, {1, 1, 0}, Intersecting},
        {"through the inside", {1, 1, 1}, {1, 1, -1}, Intersecting},
        {"through an edge", {2, 2, 1}, {2, 2, -1}, Intersecting},
        {"through a corner", {0, 4, 1}, {0, 4, -1}, Intersecting},
        {"a hair beside an edge", {2, 2 + Tiny, 1}, {2, 2 + Tiny, -1}, NoIntersection},
        {"through the plane in line with an edge", {5, 0, 1}, {5, 0, -1}, NoIntersection},
        {"in the plane, inside", {1, 1, 0}, {2, 1, 0}, Intersecting},
        {"in the plane, across", {-1, 1, 0}, {5, 1, 0}, Intersecting},
        {"in the plane, past a corner", {-1, 5, 0}, {1, 5, 0}, NoIntersection},
        {"in the plane, apart", {5, 5, 0}, {6, 5, 0}, NoIntersection},
    };
    for (const auto& s : cases) {
        SCOPED_TRACE(s.name);
        EXPECT_EQ(SegmentTriangleIntersection(a, b, c, s.p, s.q, Tolerance), s.expected);
        EXPECT_EQ(SegmentTriangleIntersection(c, b, a, s.q, s.p, Tolerance), s.expected);
    }
    // A flat triangle is its longest edge.
    EXPECT_EQ(SegmentTriangleIntersection(a, {1, 1, 1}, {4, 4, 4}, {5, 5, 5}, {6, 6, 6}, Tolerance), NoIntersection);
    EXPECT_EQ(SegmentTriangleIntersection(a, {1, 1, 1}, {4, 4, 4}, {2, 2, 0}, {2, 2, 4}, Tolerance), Intersecting);
}

TEST(Predicates, PointsOfOneLineOrPlane) {
    EXPECT_TRUE(CollinearPoints({1, 1, 1}, {2, 3, 4}, {3, 5, 7}));
    EXPECT_TRUE(CollinearPoints({1, 2, 3}, {1, 2, 3}, {1, 2, 3}));
    for (int axis = 0; axis < 3; ++axis) {
        GPointDouble off(3, 5, 7);
        off[axis] += Tiny;
        EXPECT_FALSE(CollinearPoints({1, 1, 1}, {2, 3, 4}, off));
    }
    EXPECT_TRUE(CoplanarPoints({0.1, 0, 0}, {0.1, 1, 0.3}, {0.1, 0.7, 5}, {0.1, 9, 9}));
    EXPECT_FALSE(CoplanarPoints({0.1, 0, 0}, {0.1, 1, 0.3}, {0.1, 0.7, 5}, {0.1 + 0x1p-56, 9, 9}));
}

}  // namespace
}  // namespace kyl::Math::Utility::Predicates
