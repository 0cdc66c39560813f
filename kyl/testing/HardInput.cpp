/*
 * Makes the cases as point lists or triangle arrays and puts each under a name. A sphere of 300
 * points is the stock from which PointSets derives its repeated, non-finite, shifted and scaled
 * cases; Clouds turns the same sets into clouds, and Lines does the like with the points of a
 * circle. Meshes takes its cases from the shapes and damages some by hand. The names are keys by
 * which HardTrials.cpp and Kit_test.cpp pick cases, so they must change together.
 */
#include "kyl/testing/HardInput.h"

#include <cmath>
#include <limits>
#include <numbers>

#include "kyl/data/cloud/GCloud.h"
#include "kyl/data/line/GMultiLine.h"
#include "kyl/testing/Grid.h"
#include "kyl/testing/Polylines.h"
#include "kyl/testing/Random.h"
#include "kyl/testing/Shapes.h"

namespace kyl::Testing::HardInput {
namespace {

using Points = std::vector<GPointDouble>;

constexpr double NotANumber = std::numeric_limits<double>::quiet_NaN();
constexpr double Infinity = std::numeric_limits<double>::infinity();

// A Fibonacci spiral: evenly spread, without a tie.
Points OnSphere() {
    constexpr int Count = 300;
    Points points;
    for (int i = 0; i < Count; ++i) {
        // The offset of half a step keeps z off the poles: it runs from 1 - 1/300 to -1 + 1/300,
        // so r is never zero and no two points share a height.
        const double z = 1.0 - (2.0 * i + 1.0) / Count, r = std::sqrt(1.0 - z * z);
        const double angle = 2.0 * std::numbers::pi * std::numbers::phi * i;
        points.push_back({r * std::cos(angle), r * std::sin(angle), z});
    }
    return points;
}

// Scattered over a slanted line, or plane.
Points Spanned(int count, const GVector3& first, const GVector3& second) {
    Random random;
    Points points;
    for (int i = 0; i < count; ++i) {
        const double a = random.Number(-1.0, 1.0), b = random.Number(-1.0, 1.0);
        points.push_back(GPointDouble(0.5, 0.25, 0.125) + first * a + second * b);
    }
    return points;
}

Points Placed(Points points, double scale, const GPointDouble& origin = {}) {
    for (GPointDouble& p : points) p = origin + GVector3(p) * scale;
    return points;
}

// Spreads the extra points among the others.
Points Among(Points points, const Points& extra) {
    // With 300 points and four extra ones the stride is 60, and they go before the points 60, 120,
    // 180 and 240.
    const std::size_t stride = points.size() / (extra.size() + 1);
    // Goes from the back, since an insertion shifts all that follows it and would move the later
    // places.
    for (std::size_t i = extra.size(); i > 0; --i)
        points.insert(points.begin() + std::ptrdiff_t(i * stride), extra[i - 1]);
    return points;
}

Points WithDuplicates(const Points& points) {
    Points all;
    // One, two, three copies in turn: the 300 points of the sphere become 600. The copies are
    // neighbours, so a polyline made of them has segments of no length.
    for (std::size_t i = 0; i < points.size(); ++i) all.insert(all.end(), i % 3 + 1, points[i]);
    return all;
}

const Points NotFinite{
    {NotANumber, 0, 0}, {0, Infinity, 0}, {0.5, 0.5, -Infinity}, {NotANumber, NotANumber, NotANumber}};
const Points FarAway{{1, 1, 1e13}};

PointCloud CloudOf(const Points& points) {
    PointCloud cloud;
    for (const GPointDouble& p : points) cloud.AddPoint(p);
    return cloud;
}

// Keeps the points that repeat their predecessor, which the constructor would leave out.
Multiline LineOf(const Points& points) {
    constexpr double RefuseNone = -1.0;
    Multiline line;
    for (const GPointDouble& p : points) line.Convert().InsertLast(p, RefuseNone);
    return line;
}

// The triangles for which the function is true are dropped. The large hole spans three by two
// cells and the small one a single triangle, so the sheet's 28 border edges gain 10 and 3: the 41
// free edges that Kit_test.cpp expects.
GPolyhedron SheetWithHoles() {
    return Shapes::Without(Shapes::Sheet(8, 6, [](double x, double y) { return 0.2 * std::sin(x) * std::cos(y); }),
                           [](const GPointDouble& c) {
                               const bool isLarge = c.x > 1 && c.x < 4 && c.y > 1 && c.y < 3;
                               const bool isOneTriangle = c.x > 6.5 && c.x < 7 && c.y > 4 && c.y < 4.5;
                               return isLarge || isOneTriangle;
                           });
}

// A cube whose faces have vertices of their own.
GPolyhedron UnlinkedCube() {
    const GPolyhedron cube = Shapes::GriddedCube(2);
    GPolyhedron faces;
    // Cuts out one face at a time by dropping the triangles that are off the plane axis = side.
    // Putting the six together doesn't link them, so each face keeps its 8 border edges, 48 in
    // all.
    for (const auto axis : {&GPointDouble::x, &GPointDouble::y, &GPointDouble::z}) {
        for (const double side : {0.0, 1.0}) {
            const auto isElsewhere = [&](const GPointDouble& c) { return std::abs(c.*axis - side) > 0.01; };
            faces = Shapes::Together(faces, Shapes::Without(cube, isElsewhere));
        }
    }
    return faces;
}

GPolyhedron TurnedAndDoubled() {
    auto [points, triangles] = Shapes::ToArrays(Shapes::Sphere(1));
    // Swapping two corners reverses a triangle, so its edges now run the same way as those of the
    // neighbours that weren't turned.
    for (const std::size_t i : {3u, 30u, 31u}) std::swap(triangles[i][0], triangles[i][1]);
    // The same triangle again repeats its three directed edges; the one after it is added turned
    // over, and so repeats edges of its neighbours.
    triangles.push_back(triangles[50]);
    triangles.push_back({triangles[70][1], triangles[70][0], triangles[70][2]});
    return Shapes::FromArrays(points, triangles);
}

// Two tetrahedra that share their tip.
GPolyhedron Pinched() {
    // The first four triangles use the points 0 to 3, the others 0, 4, 5 and 6. Each four close a
    // solid of their own, so no edge is free and only the point 0 joins them.
    return Shapes::FromArrays({{0, 0, 0}, {1, 0, 0}, {0, 1, 0}, {0, 0, 1}, {-1, 0, 0}, {0, -1, 0}, {0, 0, -1}},
                              {{0, 2, 1}, {0, 1, 3}, {1, 2, 3}, {0, 3, 2}, {0, 4, 5}, {0, 6, 4}, {4, 6, 5}, {0, 5, 6}});
}

}  // namespace

std::vector<NamedPoints> PointSets() {
    const Points sphere = OnSphere();
    return {
        {"empty", {}},
        {"one point", {{1, 2, 3}}},
        {"all equal", Points(50, {1, 2, 3})},
        {"on a line", Spanned(50, {1, 2, 0.5}, {})},
        {"on a plane", Spanned(200, {1, 0, 0.5}, {0, 1, -0.25})},
        {"exact grid", Grid(6, 6, 6, 0.25)},
        {"duplicates", WithDuplicates(sphere)},
        {"not finite", Among(sphere, NotFinite)},
        {"one at 1e13", Among(sphere, FarAway)},
        {"map coordinates", Placed(sphere, 1.0, MapOrigin)},
        {"tiny", Placed(sphere, 1e-3)},
        {"huge", Placed(sphere, 1e6)},
    };
}

std::vector<NamedCloud> Clouds() {
    std::vector<NamedCloud> clouds;
    for (const auto& [name, points] : PointSets()) clouds.push_back({name, CloudOf(points)});
    PointCloud thinned = CloudOf(OnSphere());
    // The count is taken once, since each removal lowers it: 100 of 300 points go and 200 stay.
    // Against the shrinking count the loop would end after 75.
    for (std::size_t i = 0, stored = thinned.GetPointCount(); i < stored; i += 3)
        thinned.Convert().RemovePointFromMemoryGlobal(i);
    // Must stay last, as Kit_test.cpp takes it with back().
    clouds.push_back({"some removed", thinned});
    return clouds;
}

std::vector<NamedMesh> Meshes() {
    using namespace Shapes;
    return {
        {"empty", Mesh()},
        {"one triangle", FromArrays({{0, 0, 0}, {1, 0, 0}, {0, 1, 0}}, {{0, 1, 2}})},
        {"no area", FromArrays({{0, 0, 0}, {1, 0, 0}, {3, 0, 0}}, {{0, 1, 2}})},
        {"no area inside", FromArrays({{0, 0, 0}, {4, 0, 0}, {1.3, 0, 0}, {2, 3, 0}, {2, -3, 0}},
                                      {{0, 1, 2}, {0, 2, 3}, {2, 1, 3}, {1, 0, 4}})},
        {"thin box", Box({1.0, 1.0, 0.001})},
        {"holes", SheetWithHoles()},
        {"several pieces", Together(Together(Sphere(1), Cube(1.0, {2, 0, 0})), Moved(Sheet(2, 2), {-1, -1, 2}))},
        {"unlinked seams", UnlinkedCube()},
        {"edge of three",
         FromArrays({{0, 0, 0}, {1, 0, 0}, {0.5, 1, 0}, {0.5, -1, 0}, {0.5, 0, 1}}, {{0, 1, 2}, {1, 0, 3}, {0, 1, 4}})},
        {"pinched vertex", Pinched()},
        {"turned and doubled", TurnedAndDoubled()},
        {"map coordinates", Moved(Sphere(2), GVector3(MapOrigin))},
    };
}

std::vector<NamedLine> Lines() {
    // A copy, as the polyline is a temporary that ends with this statement.
    const Points circle = Polylines::Circle(1.0, 24).Convert().GetPoints();
    const NamedPoints table[] = {
        {"empty", {}},
        {"one point", {{1, 2, 3}}},
        {"one segment", {{0, 0, 0}, {1, 2, 0.5}}},
        {"all equal", Points(5, {1, 2, 3})},
        {"on a line", Grid(9, 1, 1, 0.25)},
        {"duplicates", WithDuplicates(circle)},
        {"doubles back", {{0, 0, 0}, {2, 0, 0}, {1, 0, 0}, {1, 1, 0}}},
        {"crosses itself", {{0, 0, 0}, {2, 2, 0}, {2, 0, 0}, {0, 2, 0}, {0, 0, 0}}},
        {"touches itself",
         {{0, 0, 0}, {1, 0, 0}, {1, 1, 0}, {2, 1, 0}, {2, 2, 0}, {1, 2, 0}, {1, 1, 0}, {0, 1, 0}, {0, 0, 0}}},
        {"closed without area", {{0, 0, 0}, {1, 0, 0}, {2, 0, 0}, {0, 0, 0}}},
        {"not planar", {{0, 0, 0}, {1, 0, 0}, {1, 1, 0}, {1, 1, 1}, {0, 1, 1}, {0, 0, 1}, {0, 0, 0}}},
        {"uneven", {{0, 0, 0}, {1e-4, 0, 0}, {1e-4, 1e-4, 0}, {5, 0, 0}, {5, 1e-4, 0}, {0, 3, 0}}},
        {"not finite", Among(circle, NotFinite)},
        {"one at 1e13", Among(circle, FarAway)},
        {"map coordinates", Placed(circle, 1.0, MapOrigin)},
        {"tiny", Placed(circle, 1e-3)},
        {"huge", Placed(circle, 1e6)},
    };
    std::vector<NamedLine> lines;
    for (const auto& [name, points] : table) lines.push_back({name, LineOf(points)});
    return lines;
}

}  // namespace kyl::Testing::HardInput
