/*
 * Checks the choice of characteristic vertices by the Laplacian and by sag, and the measures below
 * them. Small polylines are traced by hand; a noisy curve is compared with measuring each chord in
 * full. A 9 in the list beforehand shows whether a search appends or replaces.
 */
#include "kyl/algo/toolbox/multiline/CharacteristicPoints.h"

#include <gtest/gtest.h>

#include "kyl/testing/HardInput.h"
#include "kyl/testing/Near.h"
#include "kyl/testing/Polylines.h"
#include "kyl/testing/Random.h"

namespace kyl::Algo::MultilineToolbox {
namespace {

using namespace Testing;
using List = std::vector<std::uint32_t>;

Multiline Corner() { return {{0, 0, 0}, {1, 0, 0}, {2, 0, 0}, {2, 1, 0}, {2, 2, 0}}; }

TEST(CharacteristicPoints, GradientsAndLaplacians) {
    // Vertex 1 takes the longer segment: 5 / 3, 5 / 4, and 0 for z, as 1e-6 is within the absolute
    // accuracy.
    const Multiline bend{{0, 0, 0}, {3, 4, 1e-6}, {5, 4, 1e-6}};
    std::vector<GVector3> vectors;
    Details::ComputeGeodesicGradientsOnMultiline(bend, vectors, false);
    ExpectNear(vectors.at(1), {5.0 / 3, 1.25, 0}, 1e-9);
    ExpectNear(vectors.at(2), {1, 0, 0});
    Details::ComputeGeodesicGradientsOnMultiline(bend, vectors, true);
    ExpectNear(vectors.at(0), {0.8, 0.6, 0});

    std::vector<double> values;
    Details::ComputeGeodesicLaplaciansOnMultiline(bend, vectors, values, false);
    ExpectNear(vectors.at(0), {0, 0, 0});
    // Ahead, x changes by -2/3 over a step of 2. The step in y is 0, so the change of -1.25 stays
    // undivided.
    ExpectNear(vectors.at(1), {-1.0 / 3, -1.25, 0}, 1e-9);
    EXPECT_NEAR(values.at(2), -1.0 / 3 - 1.25, 1e-9);
}

TEST(CharacteristicPoints, ByTheLaplacian) {
    // The values are 0, 0, -0.5, -0.5, 0: they fall after vertex 1, and rise again after vertex 3.
    List indices{9};
    EXPECT_TRUE(ComputeCharacteristicPoints({{0, 0, 0}, {1, 0, 0}, {4, 0, 0}, {4, -2, 0}, {4, -3, 0}}, indices));
    EXPECT_EQ(indices, (List{9, 0, 1, 3, 4}));
}

TEST(CharacteristicPoints, BySag) {
    // In the corner, vertex 2 is 2 / sqrt(5), about 0.89, off the chord from 0 to 3. In the third
    // case each sag is 0, and the turn ends the chord.
    const std::pair<Multiline, List> cases[] = {
        {Corner(), {0, 2, 3, 4}},
        {{{0, 0, 0}, {1, 1, 0}, {2, 2, 0}, {5, 5, 0}}, {0, 3}},
        {{{0, 0, 0}, {1, 0, 0}, {-1, 0, 0}, {-2, 0, 0}}, {0, 1, 2, 3}},
        {Polylines::Rectangle(1, 1), {0, 1, 2, 3}},
        {Multiline{{1, 1, 1}}, {}},
    };
    for (const auto& [line, expected] : cases) {
        List indices{9};
        EXPECT_EQ(ComputeCharacteristicPoints(line, 0.1, indices), !expected.empty());
        EXPECT_EQ(indices, expected);
    }
    std::uint32_t farthest = 9;
    EXPECT_EQ(Details::ComputeMaxSagInArc(Corner(), 1, 2, farthest), -1.0);
    EXPECT_EQ(farthest, 9u);
    // Index 4 is vertex 0 again, so the chord has no length and the first vertex between is
    // reported.
    EXPECT_EQ(Details::ComputeMaxSagInArc(Polylines::Rectangle(1, 1), 0, 4, farthest), 0.0);
    EXPECT_EQ(farthest, 1u);
}

TEST(CharacteristicPoints, BySagIsAsIfEveryChordWereMeasured) {
    Random random(2);
    const Multiline line = Polylines::Curve(
        1500, [&](double t) { return GPointDouble(300 * t, 3 * std::sin(20 * t), 0) + random.Vector(-0.02, 0.02); });
    List expected{0}, indices;
    // Right after an anchor the sag is -1, so nothing is added.
    for (std::uint32_t k = 2, farthest = 0; k <= 1500; ++k)
        if (Details::ComputeMaxSagInArc(line, expected.back(), k, farthest) > 0.2)
            expected.insert(expected.end(), {farthest, k});
    if (expected.back() != 1500) expected.push_back(1500);
    ComputeCharacteristicPoints(line, 0.2, indices);
    EXPECT_GT(indices.size(), 20u);
    EXPECT_EQ(indices, expected);
}

TEST(CharacteristicPoints, HardInput) {
    for (const auto& [name, line] : HardInput::Lines()) {
        List byLaplacian, bySag;
        ComputeCharacteristicPoints(line, byLaplacian);
        ComputeCharacteristicPoints(line, 0.01, bySag);
        for (List indices : {byLaplacian, bySag}) {
            // With the vertex count as end mark, one search for a pair that doesn't rise finds
            // wrong order, duplicates and indices out of range.
            indices.push_back(line.GetPointCount() - line.IsClosed());
            EXPECT_EQ(std::ranges::adjacent_find(indices, std::greater_equal()), indices.end()) << name;
        }
    }
}

}  // namespace
}  // namespace kyl::Algo::MultilineToolbox
