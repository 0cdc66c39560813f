// The walks of the selections by lasso, band, pipe, border and cone, each against a plain loop over all triangles.
#include <gtest/gtest.h>

#include <numbers>
#include <set>

#include "kyl/data/line/GMultiLine.h"
#include "kyl/data/line/Multiline.h"
#include "kyl/data/surface/Mesh.h"
#include "kyl/graphics/GCompSelClippingPlane.h"
#include "kyl/math/geometry/Distance.h"
#include "kyl/partition/selection/triangle/SelectProcTri.h"
#include "kyl/partition/selection/triangle/SelectTrianglesAroundAndFilter.h"
#include "kyl/partition/selection/triangle/SelPrcTriCnt1.h"
#include "kyl/partition/selection/triangle/SelPrcTriCnt2.h"
#include "kyl/partition/selection/triangle/SelPrcTriConeModif.h"
#include "kyl/partition/selection/triangle/SelPrcTriFreePnt.h"
#include "kyl/partition/selection/triangle/SelPrcTriPipe.h"
#include "kyl/partition/selection/triangle/SelTriIntLine.h"
#include "kyl/platform/table/TableCluster.h"
#include "kyl/testing/HardInput.h"
#include "kyl/testing/Shapes.h"

namespace kyl::Partition::Selection {
namespace {

namespace Shapes = Testing::Shapes;
using Octree3D::ConstructVoxOcExplo3D;
using Indices = std::multiset<unsigned>;
using enum ContourView::Option;

// The plain loop that the walks are measured against. The result is a multiset, so that a triangle
// which a walk lists twice makes a comparison fail instead of vanishing.
template <class Condition>
Indices Where(const GPolyhedron& mesh, const Condition& isWanted) {
    Indices found;
    for (Triangle* const t : mesh.Triangles)
        if (isWanted(*t)) found.insert(t->TableIndex);
    return found;
}

// Runs the procedure through the octree and reads the selected triangles from the list of records.
// The procedure is taken by value, so whatever state it gathers stays in this copy.
template <class Procedure>
Indices ByWalk(const GPolyhedron& mesh, Procedure procedure) {
    SelectedList selected, rejected;
    // A result of 3 is taken as the whole mesh being selected, and the lists aren't read then.
    if (Select(ConstructVoxOcExplo3D(mesh), procedure, &selected, &rejected, nullptr, nullptr) == 3)
        return Where(mesh, [](const Triangle&) { return true; });
    Indices found, all;
    for (const SelectedComp& record : selected) found.insert(static_cast<Triangle*>(record.m_Comp)->TableIndex);
    if constexpr (requires { &Procedure::AddInListComp; }) {  // every triangle stands in one of the lists, once
        all = found;
        for (const SelectedComp& record : rejected) all.insert(static_cast<Triangle*>(record.m_Comp)->TableIndex);
        // Two empty lists are accepted as well: the set to compare with is then empty too. As soon
        // as one record is there, the lists must cover the mesh completely.
        const bool isAnyListed = !selected.empty() || !rejected.empty();
        EXPECT_EQ(all, Where(mesh, [&](const Triangle&) { return isAnyListed; }));
    }
    return found;
}

// Without the help of marks from neighbours.
template <class Procedure>
Indices OneByOne(const GPolyhedron& mesh, Procedure procedure) {
    // The mark is cleared before each test, since testing one triangle may have marked others. No
    // search has the number 0, so each triangle is judged by its own geometry. Only SelProc_CompIn
    // counts as selected.
    return Where(mesh, [&](Triangle& t) {
        t.SearchNumber = 0;
        return procedure.CompSelected(&t, nullptr, nullptr) == SelProc_CompIn;
    });
}

// Tests with a pipe either through the octree or triangle by triangle. Both ways read the result
// from m_Selected, which the pipe fills itself, so the return values of CompSelected and the lists
// of Select aren't needed. The pipe is new in each call, so results don't mix.
Indices InPipe(const GPolyhedron& mesh, const Multiline& line, double radius, int option, bool byWalk) {
    SelPrcTriPipe pipe(mesh, line.Convert(), radius, option);
    if (byWalk) {
        Select(ConstructVoxOcExplo3D(mesh), pipe, nullptr, nullptr, nullptr, nullptr);
    } else {
        for (Triangle* const t : mesh.Triangles) pipe.CompSelected(t, nullptr, nullptr);
    }
    Indices found;
    for (const Triangle* const t : pipe.m_Selected) found.insert(t->TableIndex);
    return found;
}

// Small triangles, and long ones that pass through their cells.
GPolyhedron Scene() {
    return Shapes::Together(Shapes::Torus(2.0, 0.8, 40, 20), Shapes::Box({7, 0.1, 0.3}, 1, {-3.5, 1.9, 0.6}));
}

// A star with seven points in the plane through the centre that is orthogonal to the direction.
// Corners with odd numbers lie at 0.6 of the radius, which makes the outline concave. The
// direction is normalized so that its length doesn't stretch v against u.
Multiline Star(const GPointDouble& centre, const GVector3& direction, double radius) {
    const GVector3 u = GVector3::FindOrthogonal(direction), v = Cross(direction.Normalized(), u);
    Multiline star;
    // Fifteen points for fourteen corners: at i = 14 the angle is 2 pi, so the last point closes
    // the line on the first, up to rounding.
    for (int i = 0; i <= 14; ++i) {
        const double angle = i * std::numbers::pi / 7;
        star.InsertBack(centre + (i % 2 ? 0.6 : 1.0) * radius * (std::cos(angle) * u + std::sin(angle) * v), 0.0);
    }
    return star;
}

TEST(SelectProcTri, TheWalkListsWhatTheTestsDo) {
    const GPolyhedron mesh = Scene();
    const GPointDouble centre(1.6, 0.9, 0.1), onPlane(0.4, 0.3, 0);
    const GVector3 direction(0.5, 1, 0.2), back(-0.7, -1, 0.1);
    for (const int type : {SelectProcTri::CrossingOnly, SelectProcTri::WithInside}) {
        // Takes a factory instead of a procedure, so that both runs start with a fresh one. The
        // lower bound of 20 keeps two nearly empty results from passing as agreement.
        const auto check = [&](const auto& make) {
            const Indices expected = OneByOne(mesh, make());
            EXPECT_GT(expected.size(), 20u);
            EXPECT_EQ(ByWalk(mesh, make()), expected);
        };
        check([&] { return SelPrcTriSph(mesh, 1.1, centre, type); });
        check([&] { return SelPrcTriCyl(mesh, centre, direction, 0.9, 1.5, type); });
        check([&] { return SelPrcTriPlane(mesh, {&onPlane, &centre}, {&direction, &back}, type); });
    }
}

TEST(ContourView, WalksSelectWhatTheTestsDo) {
    const GPolyhedron mesh = Scene();
    const GVector3 direction(-0.3, 0.5, -1);
    const GPointDouble afar(1.5, -2, 6), amidst(1.2, 0.3, 0.4);
    Graphics::GCompSelClippingPlane planes;
    planes.AddPlane({0.4, 0, 0}, {-1, 0, 0});
    planes.AddPlane({1.4, 0, 0}, {1, 0, 0});
    // Three views: without an eye, from outside the scene, and from an eye amid the triangles,
    // which has some of them behind it. Only the distant eye is combined with clipping planes.
    for (const GPointDouble* const eye : {static_cast<const GPointDouble*>(nullptr), &afar, &amidst}) {
        const auto* const clip = eye == &afar ? &planes : nullptr;
        // The star lies in a plane orthogonal to the direction. Centred on the inner eye itself it
        // would have no depth in front of it, so it is moved one direction further.
        const Multiline star = Star(eye == &amidst ? amidst + direction : GPointDouble(0.9, 1, 0), direction, 2.7);
        for (const unsigned classes : {Inside, Crossing, Outside, InsideOrCrossing, OutsideOrCrossing}) {
            SCOPED_TRACE(testing::Message() << "classes " << classes << ", eye at " << (eye ? eye->z : 1e9));
            const auto lasso = [&] { return SelPrcTriCnt2(star.Convert(), direction, classes, eye, clip); };
            const Indices expected = OneByOne(mesh, lasso());
            EXPECT_FALSE(expected.empty());
            EXPECT_EQ(ByWalk(mesh, lasso()), expected);
            for (const double width : {0.0, 0.9}) {
                const auto band = [&] { return SelPrcTriCnt1(star.Convert(), direction, width, classes, eye, clip); };
                // Unlike for the lasso, an empty result is allowed: a band of width 0 has no room
                // for a whole triangle.
                const Indices inBand = OneByOne(mesh, band());
                EXPECT_EQ(ByWalk(mesh, band()), inBand) << "width " << width;
            }
        }
    }
}

TEST(ContourView, CountsOnASheet) {
    // The sheet lies at z = 0 and has 10 by 10 cells of side 1 with two triangles each, 200 in
    // all. The counts below follow from this.
    const GPolyhedron sheet = Shapes::Sheet(10, 10);
    const GVector3 down(0, 0, -2);
    const GPointDouble eye(5, 5, 10);
    Graphics::GCompSelClippingPlane rightHalfHidden;
    rightHalfHidden.AddPlane({4.5, 0, 0}, {1, 0, 0});
    const Multiline square{{2.5, 2.5, 0}, {7.5, 2.5, 0}, {7.5, 7.5, 0}, {2.5, 7.5, 0}};
    // Seen from the eye at height 10, points at height 5 appear on the sheet twice as far from (5,
    // 5): 1.25 becomes 2.5, which gives the outline of square again.
    const Multiline halfway{{3.75, 3.75, 5}, {3.75, 6.25, 5}, {6.25, 6.25, 5}, {6.25, 3.75, 5}};  // the other way round
    const Multiline onVertices{{2, 2, 0}, {8, 2, 0}, {8, 8, 0}, {2, 8, 0}};
    // The first and last segments cross at (2.5, 2.5). The small loop beyond that point contains
    // no vertex of the sheet, so the count inside stays that of square.
    const Multiline crossedEnds{{2.3, 2.5, 0}, {7.5, 2.5, 0}, {7.5, 7.5, 0}, {2.5, 7.5, 0}, {2.5, 2.3, 0}};
    const auto inLasso = [&](const Multiline& line, unsigned options, const GPointDouble* from = nullptr,
                             const Graphics::GCompSelClippingPlane* clip = nullptr) {
        return ByWalk(sheet, SelPrcTriCnt2(line.Convert(), down, options, from, clip)).size();
    };
    // Cells 3 to 6 on both axes lie wholly within 2.5 to 7.5: 16 cells, 32 triangles.
    EXPECT_EQ(inLasso(square, Inside), 32u);
    // The outline reaches 6 by 6 cells, or 72 triangles. At two of its corners, which lie in the
    // middle of a cell, the diagonal leaves one triangle touched in just a point, so 70 remain.
    // Crossing is then 70 - 32 = 38, and outside 200 - 70 = 130.
    EXPECT_EQ(inLasso(square, InsideOrCrossing), 70u);
    EXPECT_EQ(inLasso(square, Crossing), 38u);
    EXPECT_EQ(inLasso(square, Outside), 130u);
    EXPECT_EQ(inLasso(square, Inside | Front), 32u);
    EXPECT_EQ(inLasso(square, Inside | Back), 0u);
    EXPECT_EQ(inLasso(square, Anywhere), 200u);
    // 100 triangles are five whole columns of the ten.
    EXPECT_EQ(inLasso(square, Anywhere, nullptr, &rightHalfHidden), 100u);
    EXPECT_EQ(inLasso(halfway, Inside, &eye), 32u);
    // Vertices on the outline don't count as inside, which leaves the 4 by 4 cells between 3 and
    // 7. Triangles that merely touch the outline don't count as crossing either.
    EXPECT_EQ(inLasso(onVertices, Inside), 32u);
    EXPECT_EQ(inLasso(onVertices, Crossing), 0u);
    EXPECT_EQ(inLasso(crossedEnds, Inside), 32u);

    const auto inBand = [&](const Multiline& line, double width, unsigned options, const GPointDouble* from = nullptr) {
        return ByWalk(sheet, SelPrcTriCnt1(line.Convert(), down, width, options, from, nullptr)).size();
    };
    const Multiline across{{-1, 4.5, 0}, {11, 4.5, 0}};
    // The line runs through the middle of one row: 10 cells, 20 triangles.
    EXPECT_EQ(inBand(across, 0.0, Crossing), 20u);
    EXPECT_EQ(inBand(across, 0.0, Outside), 180u);
    EXPECT_EQ(inBand(across, 0.5, InsideOrCrossing), 20u);  // vertices just at the width are out
    // The width counts to each side: 0.6 around 4.5 reaches from 3.9 to 5.1. That contains the row
    // from 4 to 5 and cuts into both rows beside it, hence 40 crossing.
    EXPECT_EQ(inBand(across, 0.6, Inside), 20u);
    EXPECT_EQ(inBand(across, 0.6, Crossing), 40u);
    // From the eye, the line appears on the sheet at y = 4.5 and the width of 0.3 as 0.6, so the
    // 20 inside and 40 crossing from above come together.
    EXPECT_EQ(inBand({{-1, 4.75, 5}, {11, 4.75, 5}}, 0.3, InsideOrCrossing, &eye), 60u);
    // A line of one point, 0.05 from the edge at y = 4: the two triangles that share this edge are
    // met, while the diagonal is about 0.32 away.
    EXPECT_EQ(inBand({{4.5, 4.05, 0}}, 0.1, Crossing), 2u);  // only near an edge
}

TEST(SelPrcTriCnt1, CutsEdgesThatPassTheEye) {
    const GPolyhedron floor = Shapes::FromArrays({{10, -1, 0}, {10, 1, 0}, {-10, 0, 0}}, {{0, 1, 2}});
    const GPointDouble eye(0, 0, 1);
    // At a depth of 1, the line appears at height z - 1 relative to the eye. The far edge, 10 away
    // and 1 below, appears at -0.1, and the floor covers what is beneath. So the line at -0.5
    // meets it, giving 1, and the one at 0.5 doesn't, giving 0.
    for (const double z : {0.5, 1.5}) {  // the corner behind the eye would appear above the horizon
        const Multiline line{{1, -5, z}, {1, 5, z}};
        EXPECT_EQ(ByWalk(floor, SelPrcTriCnt1(line.Convert(), {1, 0, 0}, 0.0, Crossing, &eye, nullptr)).size(),
                  z < 1.0);
    }
    const Multiline horizon{{1, -5, 1}, {1, 5, 1}};
    EXPECT_TRUE(ByWalk(floor, SelPrcTriCnt1(horizon.Convert(), {1, 0, 0}, 0.0, Crossing, &eye, nullptr)).empty());
}

TEST(SelPrcTriPipe, TheWalkSelectsWhatTheTestDoes) {
    const GPolyhedron mesh = Scene();
    const Multiline star = Star({0.5, 0.2, 0.3}, {0.2, 0.3, 1}, 2.6);
    for (const double radius : {0.02, 1.3}) {
        const Indices crossing = InPipe(mesh, star, radius, SelPrcTriPipe::Crossing, false);
        Indices touching = InPipe(mesh, star, radius, SelPrcTriPipe::Inside, false);
        EXPECT_EQ(InPipe(mesh, star, radius, SelPrcTriPipe::Crossing, true), crossing);
        EXPECT_EQ(InPipe(mesh, star, radius, SelPrcTriPipe::Inside, true), touching);
        // The sets are multisets: a triangle that was both inside and crossing would now stand
        // here twice, and the comparison with Touching would fail.
        touching.insert(crossing.begin(), crossing.end());
        EXPECT_EQ(InPipe(mesh, star, radius, SelPrcTriPipe::Touching, true), touching);
    }
}

// The lines at (3, 3) pass about 4.2 from the nearest corner, so looking at the corners alone
// would miss the triangle.
TEST(SelPrcTriPipe, MeetsATriangleAwayFromItsCorners) {
    const GPolyhedron one = Shapes::FromArrays({{0, 0, 0}, {10, 0, 0}, {0, 10, 0}}, {{0, 1, 2}});
    const struct {
        const char* name;
        Multiline line;
        double distance;
    } cases[] = {
        {"through it", {{3, 3, -5}, {3, 3, 5}}, 0.0},
        {"ending above it", {{3, 3, 9}, {3, 3, 5}, {3, 3, 1}}, 1.0},
        {"past an edge", {{5, -1, -5}, {5, -1, 5}}, 1.0},
        {"along an edge", {{-9, -1, 0}, {19, -1, 0}}, 1.0},
        {"a single point", {{3, 3, 1}}, 1.0},
    };
    for (const auto& c : cases) {
        SCOPED_TRACE(c.name);
        // The radius is set just above and just below the known distance, to pin down where
        // contact begins. For the line through the triangle the second radius is -0.01, which must
        // find nothing.
        EXPECT_EQ(InPipe(one, c.line, c.distance + 0.01, SelPrcTriPipe::Crossing, true).size(), 1u);
        EXPECT_EQ(InPipe(one, c.line, c.distance - 0.01, SelPrcTriPipe::Touching, true).size(), 0u);
        // With no option set nothing is selected, however wide the pipe.
        EXPECT_EQ(InPipe(one, c.line, 99.0, 0, true).size(), 0u);
    }
}

TEST(SelTriIntLine, KeepsAllThatTheSweptLineMeetsAndLittleElse) {
    const GPolyhedron mesh = Scene();
    const GVector3 direction(0.6, -1, 2);
    const Multiline line{{-3, 0, 0}, {0, 0.5, 1}, {1.2, -1.5, 5}, {1, 3, 0}};  // its second segment is seen as a point
    const Indices candidates = ByWalk(mesh, SelTriIntLine(line, direction));
    const Indices met = OneByOne(mesh, SelPrcTriCnt1(line.Convert(), direction, 0.0, Crossing, nullptr, nullptr));
    EXPECT_FALSE(met.empty());
    // A count of exactly 1 also rules out that the walk lists a candidate twice. Candidates may
    // exceed what is met, but the bound below keeps them under half of the mesh.
    for (const unsigned t : met) EXPECT_EQ(candidates.count(t), 1u);
    EXPECT_LT(candidates.size(), mesh.Triangles.size() / 2);
}

TEST(SelPrcTriFreePnt, FindsTheNearestBorder) {
    GPolyhedron sheet = Shapes::Sheet(20, 20);
    // Gives the score of the best record, or -1 when Select doesn't return 1. The sheet is
    // captured by reference, so edges marked later are seen by later calls.
    const auto score = [&](const GPointDouble& p, double most, const GVector3* direction, bool marked) {
        SelPrcTriFreePnt nearest(p, most, direction, marked);
        SelectedComp best;
        return Select(ConstructVoxOcExplo3D(sheet), nearest, nullptr, nullptr, &best, nullptr) == 1 ? best.m_Score
                                                                                                    : -1.0;
    };
    const GVector3 left(-3, 0, 0), right(3, 0, 0);
    // Scores are squared distances: the border at x = 0 is 3 away sideways and 4 in height, 9 + 16
    // = 25.
    EXPECT_EQ(score({3, 9.5, 4}, 9999, nullptr, false), 25.0);
    EXPECT_EQ(score({-3, -4, 0}, 9999, nullptr, false), 25.0);
    EXPECT_EQ(score({0, 9.5, 0}, 9999, nullptr, false), 0.0);
    // The limit is compared with the square as well, and a score equal to it is already too far.
    EXPECT_EQ(score({3, 9.5, 4}, 25, nullptr, false), -1.0);
    // The border is 0.125 away in all three cases, 1/64 when squared. Depending on the direction
    // and the side, the score is 1, 9 or 81 times that. The last, about 1.27, is still returned
    // under a limit of 0.2, so the limit isn't applied to the weighted score.
    EXPECT_EQ(score({-0.125, 9.5, 0}, 0.2, &right, false), 1.0 / 64);
    EXPECT_EQ(score({-0.125, 9.5, 0}, 0.2, &left, false), 9.0 / 64);
    EXPECT_EQ(score({0.125, 9.5, 0}, 0.2, &right, false), 81.0 / 64);

    // With marked set, only marked edges count, and there are none yet.
    EXPECT_EQ(score({3, 9.5, 0}, 9999, nullptr, true), -1.0);
    for (Triangle* const t : sheet.Triangles)
        for (int k = 0; k < 3; ++k) t->SetAttribEdge(k, t->Corner(k).x == 20.0 && t->Corner((k + 1) % 3).x == 20.0);
    // Now just the side at x = 20 is marked, so the nearer one at x = 0 is passed over: 17 squared
    // is 289.
    EXPECT_EQ(score({3, 9.5, 0}, 9999, nullptr, true), 289.0);
}

TEST(SelPrcTriConeModif, LowersAllVerticesInNarrowAndWideCones) {
    for (const double factor : {0.05, 0.4, 3.0}) {
        // The walk moves the vertices, so each factor needs a new sheet.
        GPolyhedron sheet = Shapes::Sheet(30, 30);
        // The apex depth is chosen so that each cone cuts the sheet in a circle of radius 6. With
        // factor 3 the apex is at -2, and a vertex at distance 3 goes down to -2 + 3 / 3 = -1.
        const GPointDouble apex(14.3, 16.1, -6.0 / factor);
        SelPrcTriConeModif cone(apex, GVector3::ZDir, factor);
        Select(ConstructVoxOcExplo3D(sheet), cone, nullptr, nullptr, nullptr, nullptr);
        for (const MeshVertex* const v : sheet.Vertices)
            ASSERT_NEAR(v->Position.z, std::min(0.0, apex.z + Math::Distance::DistPoints2D(v->Position, apex) / factor),
                        1e-9);
    }
}

TEST(SelectTrianglesAroundAndFilter, TakesAcceptedOnesUpToTheCount) {
    Mesh mesh(Shapes::Sheet(20, 20));
    const auto isEven = [](std::uint32_t t) { return t % 2 == 0; };
    constexpr unsigned Seed = 420;
    // This must come before the tree is created: without one, nothing is found.
    EXPECT_TRUE(SelectTrianglesAroundAndFilter(mesh, Seed, isEven, 99, 3.0).empty());
    mesh.CreateSpaceTree(Mesh::SpaceTreeWaitMode::Wait);
    EXPECT_EQ(SelectTrianglesAroundAndFilter(mesh, Seed, isEven, 0, 3.0).size(), 1u);
    EXPECT_EQ(SelectTrianglesAroundAndFilter(mesh, Seed, isEven, 7, 3.0).size(), 7u);

    const Triangle& seed = mesh.GetTriangle(Seed);
    const Multiline centre{(seed.Corner(0) + seed.Corner(1) + seed.Corner(2)) / 3.0};
    // A pipe around a single point is a ball, so testing its triangles one by one gives an
    // independent answer.
    Indices found, expected = InPipe(mesh.Convert(), centre, 3.0, SelPrcTriPipe::Touching, false);
    // The seed has an even index, so the filter alone wouldn't remove it.
    std::erase_if(expected, [&](unsigned t) { return t == Seed || !isEven(t); });
    // The sheet has 800 triangles, so a count of 999 can't end the walk early.
    for (const Triangle* const t : SelectTrianglesAroundAndFilter(mesh, Seed, isEven, 999, 3.0))
        found.insert(t->TableIndex);
    EXPECT_EQ(found, expected);
}

TEST(TriangleSelections, HardInput) {
    const GVector3 direction(0.1, 0.2, -1);
    const auto lines = Testing::HardInput::Lines();
    for (const auto& [name, handle] : Testing::HardInput::Meshes()) {
        const GPolyhedron& mesh = handle.Convert();
        for (const auto& [lineName, line] : lines) {
            SCOPED_TRACE(name + ", " + lineName);
            const auto lasso = [&] {
                return SelPrcTriCnt2(line.Convert(), direction, OutsideOrCrossing, nullptr, nullptr);
            };
            const auto band = [&] {
                return SelPrcTriCnt1(line.Convert(), direction, 0.3, InsideOrCrossing, nullptr, nullptr);
            };
            // No result is required to be non-empty here: for such input the agreement of walk and
            // loop is what matters.
            const Indices outside = OneByOne(mesh, lasso()), inBand = OneByOne(mesh, band());
            EXPECT_EQ(ByWalk(mesh, lasso()), outside);
            EXPECT_EQ(ByWalk(mesh, band()), inBand);
            const Indices inPipe = InPipe(mesh, line, 0.3, SelPrcTriPipe::Touching, false);
            EXPECT_EQ(InPipe(mesh, line, 0.3, SelPrcTriPipe::Touching, true), inPipe);
            // The result isn't compared with anything: the walk just has to get through, along
            // with the checks that ByWalk makes itself.
            ByWalk(mesh, SelTriIntLine(line, direction));
        }
    }
}

}  // namespace
}  // namespace kyl::Partition::Selection
