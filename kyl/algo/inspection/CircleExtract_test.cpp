/*
 * Checks CircleExtract on lines and meshes whose circles are known by construction. Search holds
 * the outputs of a call, and its two methods stand for the two ways of calling: from a seed alone,
 * or with a nominal circle and perhaps a seed. The tests look at the outcome first, then at what
 * was written.
 */
#include <gtest/gtest.h>

#include "kyl/algo/inspection/GCompHelper.h"
#include "kyl/data/line/GMultiLine.h"
#include "kyl/data/surface/GPolyhedron.h"
#include "kyl/testing/HardTrials.h"
#include "kyl/testing/Near.h"
#include "kyl/testing/Scans.h"
#include "kyl/testing/Shapes.h"

namespace kyl::Data {
namespace {

using namespace Testing;
using Outcome = GCompHelper::CircleResult;

struct Search {
    int At(GComp& component, const GPointDouble* seed) {
        return GCompHelper::CircleExtract(&component, seed, nullptr, nullptr, nullptr, Centre, Radius, Normal, nullptr);
    }
    int Near(GComp& component, const GPointDouble& centre, double radius, const GVector3& normal = GVector3::ZDir,
             const GPointDouble* seed = nullptr) {
        return GCompHelper::CircleExtract(&component, seed, &centre, &radius, &normal, Centre, Radius, Normal, nullptr);
    }

    GPointDouble Centre;
    // No circle has this radius, so a test can tell that nothing was written.
    double Radius = -1.0;
    GVector3 Normal;
};

// Half a circle of radius 11.5, and half a one of 10.5.
Multiline TwoArcs() {
    Multiline line;
    for (int i = 0; i < 80; ++i) line.InsertBack(Scans::Arc(i < 40 ? 11.5 : 10.5)(i / 80.0, 0.0), 0.0);
    return line;
}

TEST(CircleExtract, TakesTheArcAtTheSeedOrThatNearestToTheNominalRadius) {
    Multiline line = TwoArcs();
    // The first seed is 0.5 away from either radius, but on the side of the larger arc. The second
    // makes the sampling do without a reference.
    const GPointDouble onLarger(0, 11, 0), onAxis(0, 0, 1);
    Search search;
    ASSERT_EQ(search.At(line.Convert(), &onLarger), Outcome::Found);
    EXPECT_NEAR(search.Radius, 11.5, 1e-4);
    for (const GPointDouble* const seed : {&onLarger, &onAxis}) {
        // Both arcs pass, being off by 1.5 and 0.5 where 2.5 is allowed. Both are larger than 10,
        // so neither ends the search early, and the nearer one wins.
        ASSERT_EQ(search.Near(line.Convert(), {}, 10.0, {0, 0, 0.5}, seed), Outcome::Found);
        EXPECT_NEAR(search.Radius, 10.5, 1e-4);
        ExpectNear(search.Centre, {}, 1e-4);
    }
    // A little smaller than the nominal one is good enough, when it is met first.
    const GPointDouble onSmaller(0, -11, 0);
    ASSERT_EQ(search.Near(line.Convert(), {}, 11.4, GVector3::ZDir, &onSmaller), Outcome::Found);
    EXPECT_NEAR(search.Radius, 10.5, 1e-4);
}

TEST(CircleExtract, FindsTheRimOfAMesh) {
    GPolyhedron tube = Shapes::Tube(2.0, 5.0, 40);
    Search search;
    ASSERT_EQ(search.Near(tube, {0.1, 0, 5.1}, 2.1), Outcome::Found);
    EXPECT_NEAR(search.Radius, 2.0, 1e-4);
    ExpectNear(search.Centre, {0, 0, 5}, 1e-4);
    // The rim is off by 1, where a quarter of the nominal radius allows 0.25.
    EXPECT_EQ(search.Near(tube, {0, 0, 5}, 1.0), Outcome::NotFound);
}

TEST(CircleExtract, WritesNothingWhenItFindsNone) {
    Multiline line = TwoArcs();
    GCloud cloud;
    const GPointDouble p;
    Search s;
    EXPECT_EQ(s.At(cloud, &p), Outcome::WrongArguments);
    EXPECT_EQ(
        GCompHelper::CircleExtract(&line.Convert(), &p, &p, nullptr, nullptr, s.Centre, s.Radius, s.Normal, nullptr),
        Outcome::WrongArguments);
    EXPECT_EQ(s.At(line.Convert(), nullptr), Outcome::NoSeed);
    EXPECT_EQ(s.Near(line.Convert(), {}, 0.0), Outcome::NoSeed);
    // The radii are off by 8.5 or more, where 5 is allowed.
    EXPECT_EQ(s.Near(line.Convert(), {}, 20.0), Outcome::NotFound);
    // This normal is tilted by 45 degrees, and its cosine of 0.71 is below 0.75.
    EXPECT_EQ(s.Near(line.Convert(), {}, 11.0, {1, 0, 1}), Outcome::NotFound);
    EXPECT_EQ(s.Radius, -1.0);
}

TEST(CircleExtract, GivesAMatchOrNoneOnHardInput) {
    const auto search = [](auto& handle, const HardCase& c) {
        Search s;
        // An exception inside would come back as an outcome of its own, and fail the test too.
        const int outcome = s.Near(handle.Convert(), c.origin, c.size);
        EXPECT_TRUE(outcome == Outcome::Found ? std::abs(s.Radius - c.size) <= 0.25 * c.size
                                              : outcome == Outcome::NotFound);
    };
    OnHardMeshes(search);
    OnHardLines(search);
}

}  // namespace
}  // namespace kyl::Data
