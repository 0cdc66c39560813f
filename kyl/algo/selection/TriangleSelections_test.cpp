// The selections by direction, angle, edge length, border, polygon and polyline.
#include <gtest/gtest.h>

#include <algorithm>
#include <array>
#include <cmath>
#include <functional>
#include <numbers>
#include <set>
#include <thread>

#include "kyl/algo/selection/SelectTrianglesAlongDirection.h"
#include "kyl/algo/selection/SelectTrianglesByAngle.h"
#include "kyl/algo/selection/SelectTrianglesByEdgeLength.h"
#include "kyl/algo/selection/SelectTrianglesOnBorder.h"
#include "kyl/algo/selection/SelectTrianglesWithMultiline.h"
#include "kyl/algo/selection/SelectTrianglesWithPolygon.h"
#include "kyl/data/surface/GPolyhedron.h"
#include "kyl/graphics/GCompSelClippingPlane.h"
#include "kyl/math/geometry/Distance.h"
#include "kyl/testing/HandledExceptions.h"
#include "kyl/testing/HardInput.h"
#include "kyl/testing/Polylines.h"
#include "kyl/testing/Shapes.h"
#include "kyl/testing/StoppingGauge.h"

namespace kyl::Algo::Selection {
namespace {

using namespace Testing;
using AlongDirection = SelectTrianglesAlongDirection;
using ByAngle = SelectTrianglesByAngle;
using ByEdgeLength = SelectTrianglesByEdgeLength;
using OnBorder = SelectTrianglesOnBorder;
using WithMultiline = SelectTrianglesWithMultiline;
using WithPolygon = SelectTrianglesWithPolygon;
using List = std::vector<unsigned>;
using Points = std::vector<GPointDouble>;
using std::numbers::pi;

// Unit vectors along z. The flat sheets below lie across this axis, so both look at them squarely.
// Some tests scale them, as in Up * 7.0 or Up * 3.0, because the length of a direction must not
// matter.
const GVector3 Up(0, 0, 1), Down(0, 0, -1);

// Waits for the tree before it hands the mesh on. The searches by polygon and by polyline refuse a
// mesh without one with NoSpaceTree, so their tests build their meshes through here.
Mesh WithOctree(Mesh mesh) {
    mesh.CreateSpaceTree(Mesh::SpaceTreeWaitMode::Wait);
    return mesh;
}

// Sorting makes the result comparable with the lists from Where, whatever order the algorithm
// found its triangles in. Duplicates are kept, so a triangle that is selected twice makes the
// comparison fail. A wrong exit code is reported, but the list is still returned and compared.
template <class Algorithm>
List Sorted(const typename Algorithm::Input& input) {
    auto [output, code] = Algorithm::Compute(input);
    EXPECT_EQ(code, Algorithm::ExitCode::Success);
    std::ranges::sort(output.SelectedTriangles);
    return output.SelectedTriangles;
}

// The plain reference for most tests: asks every triangle in turn and lists the table indices of
// those that meet the condition, without a tree or a walk over neighbours.
template <class Condition>
List Where(const Mesh& mesh, const Condition& holds) {
    List list;
    for (const Triangle* const t : mesh.GetTriangles())
        if (holds(*t)) list.push_back(t->TableIndex);
    return list;
}

// Gives 0 to 3, so callers can ask for a touch (more than 0) as well as for a triangle that meets
// the condition entirely (3).
template <class Condition>
int CountCorners(const Triangle& t, const Condition& holds) {
    return int(holds(t.Corner(0))) + holds(t.Corner(1)) + holds(t.Corner(2));
}

GPointDouble CenterOf(const Triangle& t) { return (t.Corner(0) + t.Corner(1) + t.Corner(2)) / 3.0; }

TEST(SelectTrianglesAlongDirection, TakesTheFacesOfACubeWithinTheAngle) {
    const Mesh cube(Shapes::Cube());
    const auto topAndBottom = [](const Triangle& t) { return std::abs(CenterOf(t).z - 0.5) > 0.4; };
    // At angle 0 only normals exactly along the direction pass, which leaves the two triangles at
    // z = 1.
    EXPECT_EQ(Sorted<AlongDirection>({cube, Up * 7.0, 0.0}), Where(cube, [](auto& t) { return CenterOf(t).z > 0.9; }));
    // The last argument lets the opposite direction count too, so the bottom joins the top. The
    // sides stand at pi / 2, about 1.571, and stay out at 1.5.
    EXPECT_EQ(Sorted<AlongDirection>({cube, Up, 1.5, true}), Where(cube, topAndBottom));
    // 1.6 is just past the right angle: 2 triangles on top and 8 on the sides make 10, and the
    // bottom, at pi, is still missing.
    EXPECT_EQ(Sorted<AlongDirection>({cube, Up, 1.6}).size(), 10u);
    for (const double any : {pi, 4.0, 2 * pi}) EXPECT_EQ(Sorted<AlongDirection>({cube, Up, any}).size(), 12u);
    // NaN passes for an angle here and selects nothing, with Success. The search by angle from a
    // seed refuses it instead.
    EXPECT_EQ(Sorted<AlongDirection>({cube, Up, NAN}).size(), 0u);
}

TEST(SelectTrianglesByAngle, StopsAtTheAngleToTheSeedAndDoesNotJumpToLikeFaces) {
    // Two terraces, and between them a slope that sets in gently.
    const Mesh steps(
        Shapes::Sheet(9, 3, [](double x, double) { return std::pow(std::clamp(x - 2, 0.0, 4.0), 2) / 10; }));
    // The slope steepens cell by cell: 0.1 from x = 2, then 0.3, 0.5 and 0.7, which are angles of
    // about 0.10, 0.29, 0.46 and 0.61. The limit of 0.35 therefore ends the selection at x = 4.
    // Neighbouring cells differ by at most about 0.2, so a comparison from neighbour to neighbour
    // would run on up the slope. The upper terrace has the seed's normal, but is reached only over
    // triangles that are too steep.
    const unsigned seed = Where(steps, [](auto& t) { return CenterOf(t).x < 1; }).back();
    EXPECT_EQ(Sorted<ByAngle>({steps, seed, 0.35}), Where(steps, [](auto& t) { return CenterOf(t).x < 4; }));
    EXPECT_EQ(Sorted<ByAngle>({steps, seed, pi}).size(), steps.GetTriangleCount());
    // Read from the unsorted output, since the place of the seed at the front is what counts here.
    EXPECT_EQ(ByAngle::Compute({steps, seed, 0.35}).Output.SelectedTriangles.front(), seed);
}

TEST(SelectTrianglesByEdgeLength, ComparesTheLongestEdgeAndKeepsTheOrder) {
    using enum ByEdgeLength::ComparisonOperator;
    // Cells 4 deep; their diagonals are 5 in the first half, and longer in the other.
    const Mesh sheet(Shapes::Mapped(Shapes::Sheet(60, 40), [](const GPointDouble& p) {
        // Up to x = 30 a cell becomes 3 by 4 with a diagonal of exactly 5. Beyond that it is 4 by
        // 4 with a diagonal of about 5.66. The seam between both halves comes to lie at x = 90.
        return GPointDouble(3 * p.x + std::max(0.0, p.x - 30), 4 * p.y, 0);
    }));
    // Leaves out Sorted on purpose: the output itself has to come in table order to equal the list
    // from Where.
    const auto select = [&](double length, ByEdgeLength::ComparisonOperator comparison) {
        return ByEdgeLength::Compute({sheet, length, comparison}).Output.SelectedTriangles;
    };
    // The limit is exactly the length of the shorter diagonals, so this fails if equality is lost.
    // The same holds for the GreaterOrEqual case at 5.0, which must take the whole sheet.
    EXPECT_EQ(select(5.0, LowerOrEqual), Where(sheet, [](auto& t) { return CenterOf(t).x < 90; }));
    EXPECT_EQ(select(5.1, GreaterOrEqual), Where(sheet, [](auto& t) { return CenterOf(t).x > 90; }));
    EXPECT_EQ(select(5.0, GreaterOrEqual).size(), sheet.GetTriangleCount());
    // A value that is neither of the two comparisons selects nothing.
    EXPECT_EQ(select(5.0, ByEdgeLength::ComparisonOperator(2)), List());

    const HandledExceptions handled;
    StoppingGauge gauge;
    // A run stopped by its gauge must end in an exit code. Nothing may be thrown out of Compute.
    EXPECT_EQ(ByEdgeLength::Compute({sheet, 5.0, LowerOrEqual, &gauge}).ExitCode,
              ByEdgeLength::ExitCode::UnexpectedError);
}

// Four unit cells are missing in the middle, so the mesh has two separate borders: the outer one,
// and a square rim with 8 vertices from (6, 6) to (8, 8).
Mesh SheetWithHole() {
    return Shapes::Without(Shapes::Sheet(14, 14),
                           [](const GPointDouble& c) { return c.x > 6 && c.x < 8 && c.y > 6 && c.y < 8; });
}

TEST(SelectTrianglesOnBorder, GivesTheBandOfAStretchOrOfAWholeRimInEitherDirection) {
    const Mesh mesh = SheetWithHole();
    // The first point comes again at the end, which closes the contour: 9 points for 8 vertices.
    const Points rim{{6, 6, 0}, {7, 6, 0}, {8, 6, 0}, {8, 7, 0}, {8, 8, 0}, {7, 8, 0}, {6, 8, 0}, {6, 7, 0}, {6, 6, 0}};
    // The whole rim, a stretch of it, and two single edges at corners of the outer border. Each
    // contour is a copy, so reversing it leaves the rim as it is.
    for (Points points :
         {rim, Points(rim.begin(), rim.begin() + 3), Points{{0, 0, 0}, {1, 0, 0}}, Points{{14, 0, 0}, {14, 1, 0}}}) {
        // The reversal runs after each turn, so turn 0 goes forwards and turn 1 backwards.
        for (int turn = 0; turn < 2; ++turn, std::ranges::reverse(points)) {
            for (const double distance : {0.0, 2.0, 3.3}) {
                const Multiline contour(points);
                // Comparing with exactly 0 works because the contours run along the axes through
                // whole coordinates.
                const auto isOn = [&](const GPointDouble& p) { return Polylines::DistanceTo(contour, p) == 0.0; };
                const auto isNear = [&](const GPointDouble& p) {
                    return Polylines::DistanceTo(contour, p) <= distance;
                };
                // A triangle belongs to the band when it touches the contour with any corner,
                // however far it reaches, or when all its corners lie within the distance. At
                // distance 0 only the touching ones are left.
                const auto isInBand = [&](auto& t) { return CountCorners(t, isOn) || CountCorners(t, isNear) == 3; };
                EXPECT_EQ(Sorted<OnBorder>({mesh, contour, distance}), Where(mesh, isInBand))
                    << points.size() << " points, turn " << turn << ", distance " << distance;
            }
        }
    }
}

TEST(SelectTrianglesOnBorder, FollowsARimThroughAVertexThatItSharesWithAnother) {
    const Mesh mesh(Shapes::Without(Shapes::Sheet(6, 6), [](const GPointDouble& p) {
        return int(p.x) == int(p.y) && p.x > 2 && p.x < 4;  // two cells that touch at (3, 3)
    }));
    Points corners{{2, 2, 0}, {3, 2, 0}, {3, 3, 0}, {2, 3, 0}};
    const auto isOn = [&](const GPointDouble& p) { return std::ranges::count(corners, p) > 0; };
    for (int turn = 0; turn < 2; ++turn, std::ranges::reverse(corners)) {
        for (int first = 0; first < 4; ++first) {
            Points rim;
            // Goes one step further than there are corners, and so repeats the first to close the
            // rim. With four starts and two directions, the shared vertex (3, 3) comes up at the
            // start and end as well as at each place between.
            for (int i = 0; i <= 4; ++i) rim.push_back(corners[(first + i) % 4]);
            EXPECT_EQ(Sorted<OnBorder>({mesh, Multiline(rim)}),
                      Where(mesh, [&](auto& t) { return CountCorners(t, isOn) > 0; }))
                << "turn " << turn << ", first " << first;
        }
    }
}

TEST(SelectTrianglesOnBorder, StartsAtATJunction) {
    const GPolyhedron above = Shapes::Sheet(2, 1);
    // Its long edge runs from (0, 0) to (2, 0) in one piece, while the sheet above has a vertex at
    // (1, 0), in the middle of it. The contour starts at that vertex.
    const GPolyhedron below = Shapes::FromArrays({{0, 0, 0}, {1, -1, 0}, {2, 0, 0}}, {{0, 1, 2}});
    // Both orders are tried because the table indices depend on them, and the answer must not:
    // four of the five triangles either way.
    for (const Mesh& mesh : {Mesh(Shapes::Together(above, below)), Mesh(Shapes::Together(below, above))})
        EXPECT_EQ(Sorted<OnBorder>({mesh, Multiline(Points{{1, 0, 0}, {0, 0, 0}})}).size(), 4u);
}

TEST(SelectTrianglesOnBorder, RefusesAContourThatLeavesTheBorder) {
    Mesh mesh = SheetWithHole();
    // Checks the list as well as the code, since a walk may have gathered triangles before it
    // finds that the contour leaves the border. The mesh is captured by reference, so the changes
    // to its links further down are seen here too.
    const auto expectRefused = [&](const Multiline& contour) {
        const auto [output, code] = OnBorder::Compute({mesh, contour});
        EXPECT_EQ(code, OnBorder::ExitCode::ContourNotOnBorder);
        EXPECT_EQ(output.SelectedTriangles, List());
    };
    expectRefused({{3, 3, 0}, {4, 3, 0}});                // inside
    expectRefused({{3, 0, 0}, {3, 1, 0}});                // inwards
    expectRefused({{3, 0, 1}, {4, 0, 0}});                // starts above
    expectRefused({{3.5, 0, 0}, {4, 0, 0}});              // starts on an edge
    expectRefused({{3, 0, 0}, {4, 0, 0}, {6, 0, 0}});     // skips a vertex
    expectRefused({{3, 0, 0}, {4, 0, 0}, {5, 1e-3, 0}});  // misses one

    // Links that lead round and round, without a free edge or a way back.
    const auto isAtFive = [](const GPointDouble& p) { return p.x == 5 && p.y == 0; };
    // The list is complete before the first link is changed. The vertex (5, 0) is an inner point
    // of the contour below, so the search has to get past it.
    for (const unsigned i : Where(mesh, [&](auto& t) { return CountCorners(t, isAtFive); })) {
        Triangle& t = mesh.GetTriangle(i);
        for (Triangle*& neighbor : t.Neighbor) {
            if (neighbor) continue;
            // Linking a free edge to its own triangle takes away the end at which a walk round the
            // vertex would stop. The search must notice this and refuse, not go on for ever. The
            // link is set back to null before the next edge is tried, so just one is wrong at a
            // time.
            neighbor = &t;
            expectRefused({{2, 0, 0}, {3, 0, 0}, {4, 0, 0}, {5, 0, 0}, {6, 0, 0}});
            neighbor = nullptr;
        }
    }
}

// A polygon in a view, and the plain way to compare a triangle with it.
struct View {
    // Corners in space, in order. The last side back to the first corner is implied.
    Points polygon;
    // May have any length, but must not be parallel to the x axis, from which the axes of the
    // image are derived.
    GVector3 direction;
    // Without an eye the view is parallel, with one it is in perspective.
    std::optional<GPointDouble> eye;

    // Puts a point into the plane of the image, with u and v as axes across the view w. In
    // perspective the offsets are divided by the depth along w, so points have to lie in front of
    // the eye. Looking along (0, 0, -1) from (0, 0, 5), u is (0, -1, 0) and v is (-1, 0, 0). The
    // point (1, 2, 0) has depth 5 and lands at (-0.4, -0.2).
    GPointDouble ImageOf(const GPointDouble& p) const {
        const GVector3 w = direction.Normalized(), u = Cross(w, {1, 0, 0}).Normalized(), v = Cross(w, u);
        const GVector3 ray = p - eye.value_or(GPointDouble());
        return GPointDouble(Dot(ray, u), Dot(ray, v), 0) / (eye ? Dot(ray, w) : 1.0);
    }
    // Takes a and b as images already, but projects the polygon itself. Mixing the two up would
    // project points twice.
    int CountCrossings(const GPointDouble& a, const GPointDouble& b) const {
        const auto isLeft = [](auto& p, auto& from, auto& to) { return Cross(to - from, p - from).z > 0; };
        int count = 0;
        for (std::size_t i = 0; i < polygon.size(); ++i) {
            const GPointDouble p = ImageOf(polygon[i]), q = ImageOf(polygon[(i + 1) % polygon.size()]);
            // Two segments cross when each has its ends on different sides of the other. A point
            // exactly on a line counts as not left of it.
            count += isLeft(a, p, q) != isLeft(b, p, q) && isLeft(p, a, b) != isLeft(q, a, b);
        }
        return count;
    }
    bool Selects(const Triangle& t, WithPolygon::Type type) const {
        int inside = 0, crossings = 0;
        for (int k = 0; k < 3; ++k) {
            // Counts the sides of the polygon on the way to a point far outside: an odd number
            // means the corner is inside. This also holds for polygons with spikes and notches.
            inside += CountCrossings(ImageOf(t.Corner(k)), {1e3, 777, 0}) % 2;
            crossings += CountCrossings(ImageOf(t.Corner(k)), ImageOf(t.Corner((k + 1) % 3)));
        }
        // The order has to match the values of WithPolygon::Type, which serve as index. A spike
        // that passes through a triangle without holding a corner gives inside = 0 and crossings >
        // 0. Such a triangle counts for every type but the first, which asks for three corners
        // inside.
        const bool byType[] = {inside == 3, inside > 0 || crossings > 0, crossings > 0, inside < 3 || crossings > 0,
                               inside == 0};
        return byType[int(type)];
    }
};

TEST(SelectTrianglesWithPolygon, EqualsAPlainLoop) {
    using enum WithPolygon::Orientation;
    const Mesh mesh = WithOctree(Shapes::Torus(2.0, 0.7, 24, 12));
    // Open, with thin spikes that pass between vertices; one of them ends in the side that closes it.
    const Points spiky{{2.9, 0.31, 1}, {0.5, 0.42, 1},   {0.23, 2.8, 1}, {0.11, 0.5, 1},
                       {-2.1, 1.3, 1}, {-1.2, -2.03, 1}, {0.4, 0.29, 1}};
    for (const auto& eye : {std::optional<GPointDouble>(), std::optional(GPointDouble(-0.4, 0.9, 5))}) {
        const View view{spiky, {0.2, -0.3, -2}, eye};
        for (int i = 0; i < 5; ++i) {
            const auto type = WithPolygon::Type(i);
            const List all = Where(mesh, [&](auto& t) { return view.Selects(t, type); });
            // Two empty lists would be equal and prove nothing, so each type must select something
            // in both views.
            ASSERT_FALSE(all.empty());
            for (const auto side : {Front, Back, FrontAndBack}) {
                List expected = all;
                std::erase_if(expected, [&](unsigned k) {
                    // Erases what the asked side excludes. A normal along the view faces away and
                    // is dropped for Front, everything else, edge-on triangles included, is
                    // dropped for Back, and FrontAndBack matches neither. The direction decides
                    // this even with a camera, not the ray to the single triangle.
                    return side == (Dot(mesh.GetTriangle(k).GetNormal(0), view.direction) > 0 ? Front : Back);
                });
                EXPECT_EQ(Sorted<WithPolygon>({mesh, Multiline(spiky), view.direction, side, type, false, eye}),
                          expected)
                    << "type " << i << ", side " << int(side) << ", camera " << eye.has_value();
            }
        }
    }
    // Without any facing, the walk takes the whole tree at once and lists nothing.
    EXPECT_EQ(Sorted<WithPolygon>({mesh, Polylines::Circle(100), Down, WithPolygon::Orientation(3)}).size(),
              mesh.GetTriangleCount());
}

TEST(SelectTrianglesWithPolygon, TheCameraTellsTheSignOfTheDirection) {
    const Mesh mesh = WithOctree(Shapes::Sphere(3));
    const Multiline lasso = Polylines::Circle(0.5, 7, {0, 0, 2});
    WithPolygon::Input input{mesh, lasso, Down, WithPolygon::Orientation::Front};
    input.CameraPosition = GPointDouble(0, 0, 5);
    const List front = Sorted<WithPolygon>(input);
    EXPECT_GT(front.size(), 10u);
    // Up leads from the sphere to the camera, against the line of sight. The same front must come
    // out, as the camera above the sphere settles which way is forward.
    input.Direction = Up;
    EXPECT_EQ(Sorted<WithPolygon>(input), front);
}

TEST(SelectTrianglesWithPolygon, LeavesHiddenPartsAlone) {
    Mesh mesh = WithOctree(Shapes::Sheet(6, 6));
    GPolyhedron& sheet = mesh.Convert();
    const auto isLeft = [](const Triangle& t) { return CenterOf(t).x < 3.0; };
    std::vector<Triangle*> hidden;
    // The right half is collected by pointer and then moved into a part of its own. The tree was
    // built before that, so the search itself has to leave these triangles out.
    for (const unsigned i : Where(mesh, std::not_fn(isLeft))) hidden.push_back(sheet.Triangles[i]);
    sheet.InitSplitEData(0x00FF0000);
    unsigned short part = 0;
    ASSERT_EQ(sheet.PopulateToSplitEDataFromSelectedTri(&hidden, part, 0, {}, nullptr, nullptr, nullptr), 0);
    // The second value names no facing, and lets the walk take whole branches of the tree at once.
    // Hidden triangles must be left out on that way as well.
    for (const auto side : {WithPolygon::Orientation::FrontAndBack, WithPolygon::Orientation(3)})
        EXPECT_EQ(Sorted<WithPolygon>({mesh, Polylines::Circle(40), Down, side}), Where(mesh, isLeft));
}

// Each search marks the triangles that it has met, and so spoils the marks of others.
TEST(TriangleSelections, ThreadsThatSearchOneMeshDoNotDisturbEachOther) {
    // A fine mesh keeps each search busy for long enough that the threads really overlap.
    const Mesh mesh = WithOctree(Shapes::Torus(2.0, 0.7, 300, 100));
    const Points star{{3, 0, 1}, {-2, 0.6, 1}, {2, -1.7, 1}, {0, 2.4, 1}, {-2, -1.7, 1}};
    const Multiline lasso(star);
    // One search by polygon, one by tube and one by band, all on the same mesh.
    const auto selectAll = [&] {
        return std::array{Sorted<WithPolygon>({mesh, lasso, Down}), Sorted<WithMultiline>({mesh, lasso, 0.6}),
                          Sorted<WithMultiline>({mesh, lasso, 0.2, Down})};
    };
    // Worked out before any thread starts, so it can't be disturbed itself.
    const auto expected = selectAll();
    std::vector<std::thread> threads;
    for (int i = 0; i < 4; ++i) {
        threads.emplace_back([&] {
            for (int round = 0; round < 10; ++round) EXPECT_TRUE(selectAll() == expected);
        });
    }
    // The threads use the mesh and the expected lists by reference, so all must have ended before
    // these go out of scope.
    for (std::thread& thread : threads) thread.join();
}

TEST(SelectTrianglesWithPolygon, SeesOnlyTheFrontOfTheNearerSphereUnlessThatIsCutAway) {
    // The lower sphere lies right behind the upper one when seen from above, so each line of sight
    // through the lasso meets both.
    const Mesh mesh = WithOctree(Shapes::Together(Shapes::Moved(Shapes::Sphere(3), {0, 0, -4}), Shapes::Sphere(3)));
    const Multiline lasso = Polylines::Circle(0.5, 7, {0.01, 0.02, 1});
    Graphics::GCompSelClippingPlane planes;
    // The plane lies between the spheres, and its normal points to the side that is cut away.
    planes.AddPlane({0, 0, -2}, Up);
    for (const auto& eye : {std::optional<GPointDouble>(), std::optional(GPointDouble(0, 0, 20))}) {
        WithPolygon::Input input{.Mesh = mesh, .Polygon = lasso, .Direction = Down, .CameraPosition = eye};
        const List all = Sorted<WithPolygon>(input);
        // Picks from the full selection the triangles within one unit above a height. For 0 that
        // is the near cap of the upper sphere, for -4 that of the lower. The binary search relies
        // on the sorted list.
        const auto capAbove = [&](double z) {
            return Where(mesh, [&](auto& t) {
                return std::ranges::binary_search(all, t.TableIndex) && CenterOf(t).z > z && CenterOf(t).z < z + 1;
            });
        };
        input.OnlyVisible = true;
        EXPECT_EQ(Sorted<WithPolygon>(input), capAbove(0));
        input.Planes = &planes;
        EXPECT_EQ(Sorted<WithPolygon>(input), capAbove(-4));
        // Makes sure that the lists compared above are not empty.
        EXPECT_GT(capAbove(-4).size(), 50u);
    }
}

TEST(SelectTrianglesWithPolygon, KeepsThePatchOfTheForemostVisibleTriangle) {
    // Three plates side by side. A roof over the highest one faces away: it isn't selected, but it hides.
    const auto plate = [](double x, double z) { return Shapes::Moved(Shapes::Sheet(3, 3), {x, 0, z}); };
    const GPolyhedron plates = Shapes::Together(Shapes::Together(plate(0, 1), plate(5, 2)), plate(10, 3));
    // Taking x from 14 mirrors the sheet, which reverses the winding and with it the normals. The
    // roof spans x from 9 to 14 and y from -1 to 4, and so covers the plate at 3 with a margin.
    const GPolyhedron roof =
        Shapes::Mapped(Shapes::Sheet(5, 5), [](auto& p) { return GPointDouble(14 - p.x, p.y - 1, 4); });
    const Mesh open = WithOctree(Shapes::Moved(plates, {})), roofed = WithOctree(Shapes::Together(plates, roof));
    const Multiline lasso = Polylines::Circle(40);
    const auto select = [&](const Mesh& mesh, bool onlyVisible, std::optional<GPointDouble> eye = {}) {
        return Sorted<WithPolygon>(
            {mesh, lasso, Down, WithPolygon::Orientation::Front, WithPolygon::Type::Inside, onlyVisible, eye, true});
    };
    const auto at = [](const Mesh& mesh, double z) { return Where(mesh, [&](auto& t) { return t.Corner(0).z == z; }); };
    EXPECT_EQ(select(open, true), at(open, 3));
    // The last argument asks for one patch only, but has no effect unless visibility is asked for
    // too.
    EXPECT_EQ(select(open, false).size(), open.GetTriangleCount());
    EXPECT_EQ(select(roofed, true), at(roofed, 2));
    // The camera stands over the lowest plate, and that one is kept. Neither height nor plain
    // distance explains it: the plate at 2 is higher, and its nearest point is about 98.1 away
    // against 99 for the plate below.
    EXPECT_EQ(select(roofed, true, GPointDouble(1, 1, 100)), at(roofed, 1));
}

TEST(SelectTrianglesWithMultiline, TakesATubeInSpaceOrABandAtAnyDepth) {
    const Mesh mesh = WithOctree(Shapes::Together(Shapes::Sheet(12, 12), Shapes::Moved(Shapes::Sheet(12, 12), Down)));
    const Multiline line{{1.3, 2.1, 0}, {9.6, 4.2, 0}, {5.2, 10.7, 0}};
    for (const double radius : {0.05, 1.7}) {
        // Lifts the triangle to the height of the line before measuring, which makes the depth
        // irrelevant: a triangle at z = -1 goes up by 1. Testing the edges is enough, because both
        // segments are far longer than a triangle and can't lie within one.
        const auto isSeenNear = [&](const Triangle& t) {
            const GVector3 lift = Up * -t.Corner(0).z;
            for (int k = 0; k < 3; ++k)
                for (unsigned i = 0; i < 2; ++i)
                    if (Math::Distance::SquareDistLine3D(line[i], line[i + 1], t.Corner(k) + lift,
                                                         t.Corner((k + 1) % 3) + lift) < radius * radius)
                        return true;
            return false;
        };
        EXPECT_EQ(Sorted<WithMultiline>({mesh, line, radius, Up * 3.0}), Where(mesh, isSeenNear));
        if (radius > 1) continue;  // the tube reaches the lower sheet
        // Without a direction the distance is taken in space, so at radius 0.05 the sheet one unit
        // below is out of reach.
        EXPECT_EQ(Sorted<WithMultiline>({mesh, line, radius}),
                  Where(mesh, [&](auto& t) { return t.Corner(0).z == 0 && isSeenNear(t); }));
    }
    EXPECT_EQ(Sorted<WithMultiline>({mesh, line, 1e3}).size(), mesh.GetTriangleCount());
    EXPECT_EQ(Sorted<WithMultiline>({mesh, line, 1e3, Up}).size(), mesh.GetTriangleCount());
}

// Most inputs are wrong in several ways at once, and the code shows which check comes first. Down
// each group one fault after the other is put right, so a changed order of checks shows up here.
TEST(TriangleSelections, RefuseBadInputInTheirOrder) {
    const Mesh none, cube(Shapes::Cube());
    const Multiline point{{0, 0, 0}}, segment{{0, 0, 0}, {1, 0, 0}}, ring = Polylines::Circle();
    const GVector3 null;
    EXPECT_EQ(AlongDirection::Compute({none, null, -1}).ExitCode, AlongDirection::ExitCode::EmptyMesh);
    EXPECT_EQ(AlongDirection::Compute({cube, null, -1}).ExitCode, AlongDirection::ExitCode::NullDirection);
    EXPECT_EQ(AlongDirection::Compute({cube, Up, -1}).ExitCode, AlongDirection::ExitCode::NegativeAngle);
    EXPECT_EQ(ByAngle::Compute({none, 12, NAN}).ExitCode, ByAngle::ExitCode::EmptyMesh);
    // The cube has the indices 0 to 11, so 12 is the first one out of range and 11 the last valid
    // one. NaN counts as a negative angle here.
    EXPECT_EQ(ByAngle::Compute({cube, 12, NAN}).ExitCode, ByAngle::ExitCode::InvalidSeedIndex);
    EXPECT_EQ(ByAngle::Compute({cube, 11, NAN}).ExitCode, ByAngle::ExitCode::NegativeAngle);
    EXPECT_EQ(ByEdgeLength::Compute({cube, NAN}).ExitCode, ByEdgeLength::ExitCode::NegativeEdgeLength);
    // This search looks at its mesh last, after the distance and the number of points, unlike the
    // two searches by angle above.
    EXPECT_EQ(OnBorder::Compute({none, point, NAN}).ExitCode, OnBorder::ExitCode::NegativeDistance);
    EXPECT_EQ(OnBorder::Compute({none, point}).ExitCode, OnBorder::ExitCode::NotEnoughPoints);
    EXPECT_EQ(OnBorder::Compute({none, segment}).ExitCode, OnBorder::ExitCode::EmptyMesh);
    EXPECT_EQ(WithPolygon::Compute({cube, segment, null}).ExitCode, WithPolygon::ExitCode::NotEnoughPolygonPoints);
    EXPECT_EQ(WithPolygon::Compute({cube, ring, null}).ExitCode, WithPolygon::ExitCode::NullDirection);
    // The cube is made without a tree, so valid arguments get as far as the last check.
    EXPECT_EQ(WithPolygon::Compute({cube, ring, Up}).ExitCode, WithPolygon::ExitCode::NoSpaceTree);
    EXPECT_EQ(WithMultiline::Compute({cube, point, NAN, null}).ExitCode, WithMultiline::ExitCode::NegativeRadius);
    // A radius of 0 is accepted; the single point is what fails.
    EXPECT_EQ(WithMultiline::Compute({cube, point, 0, null}).ExitCode, WithMultiline::ExitCode::NotEnoughPoints);
    EXPECT_EQ(WithMultiline::Compute({cube, segment, 0, null}).ExitCode, WithMultiline::ExitCode::NullDirection);
    EXPECT_EQ(WithMultiline::Compute({cube, segment, 0}).ExitCode, WithMultiline::ExitCode::NoSpaceTree);
}

TEST(TriangleSelections, HardInput) {
    const HandledExceptions handled;
    // Looks only for duplicates and not at the exit code, since hard lines may rightly be refused.
    const auto expectEachOnce = [](const auto& result) {
        const List& list = result.Output.SelectedTriangles;
        EXPECT_EQ(std::set(list.begin(), list.end()).size(), list.size());
    };
    const auto lines = HardInput::Lines();
    for (const auto& [name, bare] : HardInput::Meshes()) {
        SCOPED_TRACE(name);
        const Mesh mesh = WithOctree(bare);
        const std::size_t count = mesh.GetTriangleCount();
        // Comes before the check for empty meshes: this search succeeds on them with an empty
        // list, while others answer EmptyMesh.
        EXPECT_EQ(Sorted<ByEdgeLength>({mesh, 0.0}).size(), count);
        if (count == 0) continue;
        EXPECT_EQ(Sorted<AlongDirection>({mesh, Up, pi}).size(), count);
        expectEachOnce(ByAngle::Compute({mesh, 0, pi}));

        // A corner of the mesh itself, so that the lasso and the tube below surround it wherever
        // it lies.
        const GPointDouble near = mesh.GetTriangle(0).Corner(0);
        EXPECT_EQ(Sorted<WithPolygon>({mesh, Polylines::Circle(1e3, 8, near), Down}).size(), count);
        EXPECT_EQ(Sorted<WithMultiline>({mesh, {near, near + Up}, 1e3}).size(), count);
        // Edge 0 runs from corner 0 to corner 1. Where it has no neighbour, it is a contour of one
        // border edge.
        for (const Triangle* const t : mesh.GetTriangles())
            if (!t->Neighbor[0]) expectEachOnce(OnBorder::Compute({mesh, {t->Corner(0), t->Corner(1)}, 1.0}));
        for (const auto& [lineName, line] : lines) {
            SCOPED_TRACE(lineName);
            expectEachOnce(OnBorder::Compute({mesh, line, 1.0}));
            expectEachOnce(WithMultiline::Compute({mesh, line, 0.3}));
            expectEachOnce(WithMultiline::Compute({mesh, line, 0.3, Down}));
            expectEachOnce(WithPolygon::Compute({mesh, line, Down}));
            // Turns on visibility, a camera and the single patch together, with the camera just
            // one unit above a corner, where other triangles may lie beside or behind it.
            expectEachOnce(WithPolygon::Compute({.Mesh = mesh,
                                                 .Polygon = line,
                                                 .Direction = Down,
                                                 .OnlyVisible = true,
                                                 .CameraPosition = near + Up,
                                                 .HighestTriangle = true}));
        }
    }
    // An exception that Compute catches would otherwise show only as an exit code, which most
    // calls above don't look at.
    EXPECT_EQ(handled.Count(), 0);
}

}  // namespace
}  // namespace kyl::Algo::Selection
