/*
 * Asks for edges in tetrahedrizations of a box and looks for faults after the insertions. Random
 * and gridded points are tried with and without protection of forced edges, and edges that
 * succeeded are looked up again at the end, since later flips may have removed them. The summed
 * volume then shows whether the tetrahedra still fill the box. The last test takes a box without
 * inner points, small enough to follow single flips.
 */
#include "kyl/algo/reconstruction/constraint/PolyVolumeEdgeInserter.h"

#include <gtest/gtest.h>

#include <random>

#include "kyl/algo/reconstruction/hole/PolyVolumeFillHoleHelpers.h"
#include "kyl/data/surface/volume/GPolyVolum.h"
#include "kyl/testing/Random.h"

namespace kyl::Algo::Reconstruction {
namespace {

using Data::Primitive::GTetrah;
using Data::Surface::GPolyVolum;
using PolyVolumeFillHoleHelpers::EdgeExistsInTetrahedrization;
using Edge = PolyVolumeEdgeInserter::Edge;

// Tetrahedra that overlap would add up to more than the box.
double VolumeOf(const GPolyVolum& volume) {
    // Each term is six times the volume of a tetrahedron, so one division after the loop is
    // enough.
    double sum = 0.0;
    for (const GTetrah* const t : volume.Tetras)
        sum += Dot(t->GetNormal(0), t->Vertex[0]->Position - t->Vertex[3]->Position);
    return sum / 6.0;
}

TEST(PolyVolumeEdgeInserter, EdgesComeToExistAndTheVolumeStaysSound) {
    for (const bool onGrid : {false, true})
        for (const bool protect : {false, true}) {
            // Summed over the ten seeds, because a single seed may have too few missing edges for
            // a rate.
            int missing = 0, inserted = 0;
            for (unsigned seed = 1; seed <= 10; ++seed) {
                SCOPED_TRACE(testing::Message() << onGrid << protect << " " << seed);
                Testing::Random random(seed);
                std::uniform_real_distribution<double> next(0.0, 4.0);
                std::vector<GPointDouble> points;
                // On the grid, i = 37 gives the point (1, 1, 2).
                for (int i = 0; i < 64; ++i)
                    points.push_back(onGrid ? GPointDouble(i % 4, i / 4 % 4, i / 16)
                                            : GPointDouble{next(random), next(random), next(random)});
                // The box has sides of 10, hence the volume of 1000 below, and leaves room around
                // the points on all sides.
                GPolyVolum volume(-3, -3, -3, 7, 7, 7);
                volume.InsertNewPoints(points);

                PolyVolumeEdgeInserter inserter(volume, protect);
                std::vector<Edge> forced;
                for (int i = 0; i < 12; ++i) {
                    // The positions 8 to 39 and 40 to 71 don't overlap, so the two ends are never
                    // the same vertex.
                    const Edge e{volume.Vertices[8 + random() % 32], volume.Vertices[40 + random() % 32]};
                    // Has to be asked before the insertion, which creates the edge if it succeeds.
                    const bool wasMissing = !EdgeExistsInTetrahedrization(e, volume);
                    const bool success = inserter.InsertSuccesiveEdge(e).success;
                    ASSERT_STREQ(volume.FindFault(false), nullptr);
                    EXPECT_EQ(success, EdgeExistsInTetrahedrization(e, volume));
                    missing += wasMissing;
                    inserted += wasMissing && success;
                    if (success) forced.push_back(e);
                }
                EXPECT_NEAR(VolumeOf(volume), 1000.0, 1e-9);
                // An edge that still counts as forced must exist. One that lost this state is
                // accepted only without protection, where it may have given way to a later edge.
                // The ends are passed in reverse, so the lookup must work either way round.
                for (const Edge& e : forced) {
                    const bool isForced =
                        inserter.edgeMap.IsForcedEdge(int(e.second->TableIndex), int(e.first->TableIndex));
                    EXPECT_TRUE(isForced ? EdgeExistsInTetrahedrization(e, volume) : !protect);
                }
            }
            EXPECT_GE(inserted, onGrid ? 0 : missing / 2);  // on a grid, most segments run through vertices
        }
}

// In a plane face of a part, every triangulation of its corners may be asked for.
TEST(PolyVolumeEdgeInserter, DiagonalsOfSquaresReplaceEachOther) {
    std::vector<GPointDouble> points;
    for (int i = 0; i < 64; ++i) points.emplace_back(i % 4, i / 4 % 4, i / 16);
    GPolyVolum volume(-3, -3, -3, 7, 7, 7);
    volume.InsertNewPoints(points);
    int missing = 0, inserted = 0;
    for (int x = 0; x < 3; ++x)
        for (int y = 0; y < 3; ++y)
            for (int z = 0; z < 4; ++z)
                for (const int shift : {0, 1}) {
                    // For x = y = 0, shift 0 asks for (0, 0) to (1, 1) and shift 1 for (1, 0) to
                    // (0, 1). These cross, so once the first exists the second is missing and has
                    // to replace it.
                    const Edge e{volume.PointToVertex(GPointDouble(x + shift, y, z)),
                                 volume.PointToVertex(GPointDouble(x + 1 - shift, y + 1, z))};
                    if (EdgeExistsInTetrahedrization(e, volume)) continue;
                    ++missing;
                    // A new inserter each time knows of no forced or failed edges from earlier
                    // squares.
                    inserted += PolyVolumeEdgeInserter(volume, false).InsertSuccesiveEdge(e).success;
                    ASSERT_STREQ(volume.FindFault(false), nullptr);
                }
    EXPECT_NEAR(VolumeOf(volume), 1000.0, 1e-9);
    // Without a missing edge, the comparison below would hold with nothing tested.
    EXPECT_GT(missing, 0);
    EXPECT_EQ(inserted, missing);
}

TEST(PolyVolumeEdgeInserter, FlipsUndoEachOtherButSpareForcedEdges) {
    GPolyVolum volume(0, 0, 0, 2, 2, 2);  // a middle tetrahedron, and one on each of its faces
    PolyVolumeEdgeInserter inserter(volume, true);
    const Edge diagonal = EdgeInsertionHelpers::FindMissingEdge(volume.Tetras[0], volume.Tetras[1]);
    // Neither of these is the middle tetrahedron, so they have no face in common to flip.
    EXPECT_FALSE(inserter.Flip2To3(volume.Tetras[1], volume.Tetras[2]).success);
    const auto [three, success] = inserter.InsertSuccesiveEdge(diagonal);
    ASSERT_TRUE(success && three.size() == 3);
    // The three tetrahedra stand around the diagonal, which is forced by now, so the flip that
    // would remove it is refused.
    EXPECT_FALSE(inserter.Flip3To2(three[0], three[1], three[2]).success);
    inserter.protectForcedEdges = false;
    EXPECT_TRUE(inserter.Flip3To2(three[0], three[1], three[2]).success);
    // The first flip made 6 tetrahedra out of 5, and this one leads back to 5.
    EXPECT_EQ(volume.Tetras.size(), 5u);
    EXPECT_FALSE(EdgeExistsInTetrahedrization(diagonal, volume));
    EXPECT_STREQ(volume.FindFault(false), nullptr);
}

}  // namespace
}  // namespace kyl::Algo::Reconstruction
