/*
 * Tries the pinch tests and repairs on a ring of five tetrahedra around one edge, whose marks are
 * written as strings: '#' for internal, '.' for external. Mark writes such a string into the ring,
 * a repair runs, and Marks reads the outcome back. Places next to each other in the string are
 * neighbours by a face, and so are the last and the first. What lies outside the ring starts out
 * external.
 */
#include "kyl/algo/extraction/pseudoconvexhull/PseudoConvexHullHelpers.h"

#include <gtest/gtest.h>

#include <algorithm>
#include <cmath>
#include <string>

#include "kyl/data/surface/volume/GPolyVolum.h"

namespace kyl::Algo::Extraction::PseudoConvexHullHelpers {
namespace {

// Five tetrahedra around a short edge, and all else external.
class Spindle : public testing::Test {
protected:
    Spindle() {
        std::vector<GPointDouble> points = {{0, 0, -0.3}, {0, 0, 0.3}};
        // Steps of 1.25 leave a last gap of 2π - 5 ≈ 1.28, so the five stand almost evenly. The
        // rising heights keep them off a common plane.
        for (int i = 0; i < 5; ++i) points.emplace_back(std::cos(1.25 * i), std::sin(1.25 * i), 0.01 * i);
        volume.InsertNewPoints(points);
        edge = {volume.PointToVertex(points[0]), volume.PointToVertex(points[1])};
        // Called for the ring alone: while everything is external, the answer is true anyway.
        IsEdgeManifold(edge, ring);
    }
    void Mark(const std::string& marks) {
        for (std::size_t i = 0; i < 5; ++i) marks[i] == '#' ? SetTetraInternal(ring[i]) : SetTetraExternal(ring[i]);
    }
    std::string Marks() const {
        std::string marks;
        for (const GTetrah* t : ring) marks += IsTetraInternal(t) ? '#' : '.';
        return marks;
    }
    std::vector<GTetrah*> Star() const {
        std::vector<GTetrah*> star;
        GTetrah::TetraAroundVrtx(edge.first, star);
        return star;
    }

    Data::Surface::GPolyVolum volume{-9, -9, -9, 9, 9, 9};
    Edge edge;
    std::vector<GTetrah*> ring;
};

TEST_F(Spindle, EdgeRepairFillsWhatIsWedged) {
    ASSERT_EQ(ring.size(), 5u);
    // "#...#" is a single run across the end of the string. In "#.#.." the second tetrahedron has
    // internal ones on both sides and is filled, while the last two have one each and stay.
    const std::pair<std::string, std::string> cases[] = {
        {".....", "....."}, {"#####", "#####"}, {"#...#", "#...#"}, {"#.#..", "###.."}, {".#.##", "#####"}};
    for (const auto& [before, after] : cases) {
        SCOPED_TRACE(before);
        Mark(before);
        EXPECT_EQ(IsStarManifold(edge.first, Star()), before == after);
        std::vector<GTetrah*> changed;
        // A pinch is reported even when nothing may be filled, so the second call still starts
        // from the marks of "before".
        EXPECT_EQ(DetectAndRepairNonManifoldEdge(edge, {edge.first}, changed), before != after);
        EXPECT_TRUE(changed.empty());  // all touch an initial vertex
        DetectAndRepairNonManifoldEdge(edge, {}, changed);
        EXPECT_EQ(Marks(), after);
    }
}

TEST_F(Spindle, IsolatedTetrahedraFlip) {
    Mark("#.##.");
    EXPECT_FALSE(DetectAndRemoveIsolatedTetras(ring[2]));
    EXPECT_TRUE(DetectAndRemoveIsolatedTetras(ring[0]));
    EXPECT_EQ(Marks(), "..##.");
    // Now the opposite case: ring[0] is external, and its four neighbours are internal.
    for (GTetrah* t : ring[0]->Neighbor) SetTetraInternal(t);
    EXPECT_TRUE(DetectAndRemoveIsolatedTetras(ring[0]));
    EXPECT_EQ(Marks(), "#####");
}

// Two tetrahedra share a face, and a third one touches nothing of them but a tip: as solids, and as hollows.
TEST_F(Spindle, TipThatTouchesIsFound) {
    // The vertex opposite to the face that ring[0] shares with ring[1], which is the tip that the
    // repairs look at.
    TetraVertex* const tip = *std::ranges::find_if(
        ring[0]->Vertex, [&](const TetraVertex* v) { return ring[1]->FindVertexIndex(v) == GTetrah::NoVertex; });
    std::vector<GTetrah*> star;
    GTetrah::TetraAroundVrtx(tip, star);
    GTetrah* const third = *std::ranges::find_if(
        star, [&](const GTetrah* t) { return t != ring[0] && std::ranges::count(t->Neighbor, ring[0]) == 0; });
    std::vector<GTetrah*> changed;

    Mark("##...");
    EXPECT_TRUE(DetectAndRepairInternalNonManifoldVertex(ring[0], changed));
    SetTetraInternal(third);
    EXPECT_FALSE(DetectAndRepairInternalNonManifoldVertex(ring[0], changed));
    EXPECT_TRUE(std::ranges::all_of(changed, IsTetraInternal));

    // Turns solid and hollow round, and wipes out what the first half has filled.
    for (GTetrah* t : volume.Tetras) SetTetraInternal(t);
    Mark("..###");
    changed.clear();
    EXPECT_TRUE(DetectAndRepairExternalNonManifoldVertex(ring[0], changed));
    SetTetraExternal(third);
    EXPECT_FALSE(DetectAndRepairExternalNonManifoldVertex(ring[0], changed));
    EXPECT_EQ(changed, std::vector{ring[0]});
}

}  // namespace
}  // namespace kyl::Algo::Extraction::PseudoConvexHullHelpers
