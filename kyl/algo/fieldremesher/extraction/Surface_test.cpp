/*
 * Checks, on flat sheets whose normal is z, how vertices get onto a mesh and how edges run between
 * them. Each test makes its mesh first and then a Surface that borrows it, so the mesh has to
 * outlive the Surface. Ends are anchored, or snapped to a curve, before TraceEdge joins them; the
 * traced pieces are then what FollowCurve holds against the curve.
 */
#include <gtest/gtest.h>

#include "kyl/algo/fieldremesher/extraction/Surface_internal.h"
#include "kyl/data/line/GMultiLine.h"
#include "kyl/data/surface/GPolyhedron.h"
#include "kyl/testing/Shapes.h"

namespace kyl::Algo::FieldRemesher {
namespace {

using namespace Testing;
using enum EdgePieceKind;

constexpr GVector3 Up{0, 0, 1};

EdgePieces Trace(const Surface& surface, const GPointDouble& a, const GPointDouble& b) {
    return TraceEdge(surface, AnchorVertex(surface, a, Up), AnchorVertex(surface, b, Up), Up);
}

TEST(AnchorVertex, MovesAlongTheNormalOnly) {
    const GPolyhedron sheet = Shapes::Sheet(4, 4);
    const Surface surface(sheet, 1.0, {}, 0.0);
    const struct {
        // At scale 1 a height of 0.7 is within reach and 0.8 isn't. A point 0.1 outside the border
        // still lands on it; one 0.3 outside stays where it is.
        GPointDouble from, to;
    } cases[] = {{{1.2, 1.3, 0.7}, {1.2, 1.3, 0}},
                 {{1.2, 1.3, -0.7}, {1.2, 1.3, 0}},
                 {{1.2, 1.3, 0.8}, {1.2, 1.3, 0.8}},
                 {{-0.1, 1.3, 0.5}, {0, 1.3, 0}},
                 {{-0.3, 1.3, 0.1}, {-0.3, 1.3, 0.1}}};
    for (const auto& [from, to] : cases) {
        const EdgeEnd end = AnchorVertex(surface, from, Up);
        EXPECT_LT((end.Point - to).Length(), 1e-12);
        // Both misses keep a z other than 0, so z tells whether an anchor is due.
        EXPECT_EQ(end.Anchor != nullptr, to.z == 0.0);
    }
}

TEST(TraceEdge, FindsTheMeshBetweenItsEnds) {
    // With two slits, from 3 to 4 and from 5 to 6.
    const GPolyhedron sheet = Shapes::Without(Shapes::Sheet(9, 6), [](const GPointDouble& p) {
        return (int(p.x) == 3 || int(p.x) == 5) && p.y > 1 && p.y < 5;
    });
    const Surface surface(sheet, 1.0, {}, 0.0);
    const struct {
        const char* what;
        GPointDouble a, b;
        // Over one slit: 0.6 up to x = 3, a bridge of 1, then 0.4 from x = 4. That makes 1 on the
        // mesh, in 3 pieces.
        double onMesh, bridged;
        std::size_t pieces;
    } cases[] = {
        {"in one triangle", {0.5, 0.1, 0}, {0.8, 0.1, 0}, 0.3, 0, 1},
        {"across many", {0.2, 0.3, 0}, {2.6, 3.5, 0}, 4, 0, 1},
        {"along edges", {1, 0.5, 0}, {1, 3.5, 0}, 3, 0, 1},
        {"from vertex to vertex", {2, 4, 0}, {2, 1, 0}, 3, 0, 1},
        {"over a slit", {2.4, 2.5, 0}, {4.4, 2.5, 0}, 1, 1, 3},
        {"over both", {2.4, 2.5, 0}, {6.4, 2.5, 0}, 2, 2, 5},
        {"off the border", {0.7, 2.5, 0}, {-1, 2.5, 0}, 0.7, 1, 2},
        {"beside the mesh", {-1, 1, 0}, {-1, 3, 0}, 0, 2, 1},
        {"no length", {1.2, 1.1, 0}, {1.2, 1.1, 0}, 0, 0, 0},
    };
    for (const auto& [what, a, b, onMesh, bridged, count] : cases) {
        SCOPED_TRACE(what);
        double lengths[2] = {};
        std::size_t pieces = 0;
        for (const EdgePiece& piece : Trace(surface, a, b)) {
            lengths[piece.Kind == Bridge] += LengthOf(piece.Points);
            pieces += piece.Points.size() >= 2;
            // Once there is a gap, even the stretch between two slits must not be OnMesh.
            EXPECT_EQ(piece.Kind == OnMesh, bridged == 0);
        }
        EXPECT_NEAR(lengths[0], onMesh, 1e-9);
        EXPECT_NEAR(lengths[1], bridged, 1e-9);
        EXPECT_EQ(pieces, count);
    }
}

TEST(FollowCurve, TakesTheNearWayRound) {
    const GPolyhedron sheet = Shapes::Sheet(6, 6);
    // The loop starts in the middle of its lower side, so a stretch from x = 2.5 to 3.5 has to run
    // over the seam.
    GMultiLine loop(std::vector<GPointDouble>{{3, 1, 0}, {5, 1.2, 0}, {5, 5, 0}, {1, 5, 0}, {1, 1.2, 0}});
    loop.Close();
    Collection::TableSimpleOf<GMultiLine> curves;
    curves.Add(&loop);
    const Surface surface(sheet, 1.0, curves, 0.3);
    const auto follow = [&](const GPointDouble& a, const GPointDouble& b) {
        const CurveAnchor from = SnapVertexToCurve(surface, a).value(), to = SnapVertexToCurve(surface, b).value();
        return FollowCurve(surface, TraceEdge(surface, from.Place, to.Place, Up), *from.Curve);
    };
    const EdgePiece overTheStart = follow({2.5, 1.2, 0}, {3.5, 0.9, 0}).value();
    ASSERT_EQ(overTheStart.Points.size(), 3u);
    EXPECT_EQ(overTheStart.Points[1], GPointDouble(3, 1, 0));
    // The points come in the direction of the curve, y rising from 2 to 3, although the edge was
    // traced from 3 to 2.
    EXPECT_EQ(follow({5.1, 3, 0}, {4.9, 2, 0}).value().Points, (std::vector<GPointDouble>{{5, 2, 0}, {5, 3, 0}}));
    EXPECT_FALSE(follow({5, 4.3, 0}, {4.3, 5, 0}));  // the corner is too far from the edge
    EXPECT_FALSE(SnapVertexToCurve(surface, {4.6, 3, 0}));
}

}  // namespace
}  // namespace kyl::Algo::FieldRemesher
