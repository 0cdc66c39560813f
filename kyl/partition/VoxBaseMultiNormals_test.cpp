/*
 * Tests how a point octree gives its leaves surface normals, marks how far they can be relied on,
 * and turns them to a consistent side. Synthetic clouds with known normals go into an octree
 * through Init and FillCloudOctree or Insert, or come with the cloud's own octree. The normals are
 * then computed, and in some tests flipped at random and oriented again. Results are read from the
 * leaves through small shared helpers. The random generators mostly have fixed seeds, and
 * orientation tests run only after normals exist, because they change signs and not directions.
 */
#include <gtest/gtest.h>
#include <tbb/global_control.h>

#include <algorithm>
#include <functional>
#include <numbers>

#include "kyl/data/cloud/attribute/RangeAttribute.h"
#include "kyl/data/cloud/GCloud.h"
#include "kyl/data/cloud/ScanFeature.h"
#include "kyl/data/cloud/storage/GCloudData.h"
#include "kyl/data/cloud/storage/GCloudSubset.h"
#include "kyl/data/extradata/CloudExtraDataTypes.h"
#include "kyl/math/GPointSimple.h"
#include "kyl/partition/Cells.h"
#include "kyl/partition/triangle/CreateOptimStruct.h"
#include "kyl/partition/VoxBaseMulti.h"
#include "kyl/partition/VoxOcExplo3D.h"
#include "kyl/partition/VoxOctree3D.h"
#include "kyl/testing/Random.h"

namespace kyl::Partition::Octree3D {
namespace {

using Data::Cloud::GCloudSubset;
using Data::Cloud::ScanFeatureStorage;
using Data::Cloud::Attribute::CloudStripe;
using Testing::Random;

// Drawing z evenly and then an angle covers the sphere evenly, because the area of a zone depends
// only on its height. With z = 0.6, for example, the circle has r = 0.8.
GVector3 OnUnitSphere(Random& random) {
    const double z = random.Number(-1, 1), angle = random.Number(0, 2 * std::numbers::pi), r = std::sqrt(1 - z * z);
    return {r * std::cos(angle), r * std::sin(angle), z};
}

// The 12 is the number of points a leaf holds before it must split or give one up, as
// DecideWhichPointLeavesAFullLeaf shows with its thirteenth point. A failing ASSERT_EQ leaves only
// this helper, not the test that called it.
void Fill(VoxBaseMulti& octree, const GCloud& cloud, double leafSide = 0.0) {
    octree.Init(cloud.GetLowerPoint(), cloud.GetUpperPoint(), leafSide, 12, 3, WorstPointType::FarFromSurface);
    ASSERT_EQ(CreateOptimStruct::FillCloudOctree(octree, cloud, nullptr, nullptr), 0);
}

GVector3 NormalOf(const VoxOctree3D& leaf) { return {leaf.leaf.normal[0], leaf.leaf.normal[1], leaf.leaf.normal[2]}; }
// The check is an EXPECT because ASSERT macros need a function that returns void. On failure the
// position is still returned, and the test goes on with it.
GPointDouble PositionOf(const VoxOctree3D& leaf) {
    GPointDouble position;
    EXPECT_TRUE(leaf.GetRepresentativePoint(position));
    return position;
}
// The pointers refer to nodes inside the octree, so they must not outlive it. Tests that compare
// two calls by index rely on the leaves coming in the same order each time.
std::vector<VoxOctree3D*> LeavesOf(const VoxBaseMulti& octree) {
    std::vector<VoxOctree3D*> leaves;
    octree.GetRoot()->ForEachLeaf([&](VoxOctree3D& leaf) { leaves.push_back(&leaf); });
    return leaves;
}

// Each shape comes with its normals, in two subsets: one of them has a frame of its own.
struct Shape {
    const char* name;
    std::function<GPointDouble(Random&)> point;
    std::function<GVector3(const GPointDouble&)> normal;
    // The first bounds the median. The second bounds the value 999/1000 of the way through the
    // sorted sines, so a few outliers may exceed it in a large octree.
    double middleSine, greatestSine;  // of the angles between normals found and true ones
};
// At 3e5 neighbouring float values lie 1/32 apart, which is coarse beside a radius of 20.
// Arithmetic in single precision on such coordinates would therefore show up in the normals.
const GPointDouble FarAway(3e5, -2e5, 100);
std::vector<Shape> Shapes() {
    // The three vectors are perpendicular and of unit length, so u and v span the tilted plane and
    // tilt is its exact normal. The lambdas below copy them, since they are called after this
    // function has returned.
    const GVector3 tilt = GVector3(1, 2, 3).Normalized(), u = Cross(tilt, GVector3(1, 0, 0)).Normalized(),
                   v = Cross(tilt, u);
    return {
        {"level plane",
         [](Random& random) {
             return GPointDouble{random.Number(0, 9), random.Number(0, 5), 1.0};
         },
         [](const GPointDouble&) { return GVector3(0, 0, 1); }, 1e-6, 1e-5},
        {"tilted plane",
         [=](Random& random) {
             // Drawing this part in a statement of its own fixes the order of the two random
             // numbers. C++ doesn't say which operand of a + is evaluated first.
             const GVector3 across = u * random.Number(0, 9);
             return GPointDouble() + across + v * random.Number(0, 5);
         },
         [=](const GPointDouble&) { return tilt; }, 1e-5, 1e-3},
        {"sphere", [](Random& random) { return GPointDouble() + OnUnitSphere(random) * 4.0; },
         [](const GPointDouble& p) { return GVector3(p.x, p.y, p.z).Normalized(); }, 0.02, 0.3},
        {"cylinder far away",
         [](Random& random) {
             const double angle = random.Number(0, 2 * std::numbers::pi);
             return FarAway + GVector3(20 * std::cos(angle), random.Number(0, 40), 20 * std::sin(angle));
         },
         [](const GPointDouble& p) { return GVector3(p.x - FarAway.x, 0, p.z - FarAway.z).Normalized(); }, 0.02, 0.3},
    };
}
// The fixed seed makes the cloud of a given shape the same on each call. Both subsets cover the
// whole shape, so leaves can mix points from two frames.
GCloud Sample(const Shape& shape) {
    Random random(5);
    GCloud cloud;
    for (int s = 0; s < 2; ++s) {
        auto* const subset = new GCloudSubset;
        Matrix3x4 frame;
        frame.InitRotZ(GPointDouble(), s);
        // The origin of the frame is a point of the shape itself, so coordinates relative to it
        // stay small even for the far cylinder.
        frame.t = shape.point(random) - GPointDouble();
        subset->SetMatrix(frame, false);
        for (int i = 0; i < 15000; ++i) subset->AddPointInMemory(shape.point(random), nullptr, false);
        cloud.AppendNewSubset(subset);
    }
    return cloud;
}

TEST(VoxBaseMultiNormals, AreThoseOfTheSurface) {
    for (const Shape& shape : Shapes()) {
        const GCloud cloud = Sample(shape);
        for (const std::uint8_t mode : {0, 1}) {
            // The mode is converted to int because a std::uint8_t would be printed as a character.
            SCOPED_TRACE(testing::Message() << shape.name << ", mode " << int(mode));
            VoxBaseMulti octree;
            Fill(octree, cloud);
            octree.NormalCompute(mode);
            std::vector<double> sines;
            std::vector<GVector3> normals;
            for (const VoxOctree3D* leaf : LeavesOf(octree)) {
                // The state encodes the mode: NormalComputed for mode 0 and one more for mode 1.
                ASSERT_EQ(leaf->normalState, VoxOctree3D::NormalComputed + mode);
                normals.push_back(NormalOf(*leaf));
                EXPECT_NEAR(normals.back().Length(), 1.0, 1e-6);
                // The length of the cross product of two unit vectors is the sine of their angle.
                // It is the same for a normal and its opposite, so the side a normal faces doesn't
                // matter here.
                sines.push_back(Cross(normals.back(), shape.normal(PositionOf(*leaf))).Length());
            }
            // With 2000 leaves the indices checked are 1000 and 1998, so one leaf may lie beyond
            // the second bound. With up to 1000 leaves the second check is on the very worst one.
            std::sort(sines.begin(), sines.end());
            EXPECT_LT(sines[sines.size() / 2], shape.middleSine);
            EXPECT_LT(sines[sines.size() * 999 / 1000], shape.greatestSine);

            // The same on one thread, and leaf by leaf.
            const tbb::global_control control(tbb::global_control::max_allowed_parallelism, 1);
            // The thread limit above lasts until the end of this pass over the modes, so the first
            // computation for the next mode is free to run in parallel again.
            for (const bool byLeaf : {false, true}) {
                if (byLeaf) {
                    octree.NormalComputeRec(*octree.GetRoot(), octree.rootCentre, octree.rootSide, mode);
                } else {
                    octree.NormalCompute(mode);
                }
                const auto leaves = LeavesOf(octree);
                // Normals are compared by equality, so neither the number of threads nor the route
                // through NormalComputeRec may change even the rounding.
                for (std::size_t i = 0; i < leaves.size(); ++i) ASSERT_EQ(NormalOf(*leaves[i]), normals[i]);
            }
        }
    }
}

// Noise scatters the normals, but around the true one, however the plane lies.
TEST(VoxBaseMultiNormals, AreNotTiltedByNoise) {
    // The normal has unit length, as 0.36 + 0.64 = 1, and v comes out as (-0.8, 0, 0.6). The plane
    // thus lies askew to the cells of the octree.
    const GVector3 normal(0.6, 0, 0.8), u(0, 1, 0), v = Cross(normal, u);
    Random random;
    GCloud cloud;
    for (int i = 0; i < 20000; ++i) {
        const GVector3 across = u * random.Number(0, 100), along = v * random.Number(0, 100);
        // The noise is equally strong along the three axes, so it favours no direction that could
        // excuse a tilt of the mean.
        const GVector3 noise{random.Gaussian(0.4), random.Gaussian(0.4), random.Gaussian(0.4)};
        cloud.AddPointInMemory(GPointDouble() + across + along + noise);
    }
    VoxBaseMulti octree;
    Fill(octree, cloud, 2.0);
    octree.NormalCompute(1);
    GVector3 sum;
    for (const VoxOctree3D* leaf : LeavesOf(octree)) {
        const GVector3 found = NormalOf(*leaf);
        // Normals may come out on either side. They are turned to the known one first, or opposite
        // ones would cancel in the sum.
        sum += Dot(found, normal) < 0.0 ? -found : found;
    }
    // A sine of 0.007 is about 0.4 degrees. It limits the error of the mean, not that of a single
    // leaf.
    EXPECT_LT(Cross(sum.Normalized(), normal).Length(), 0.007);
}

// Points in one place or on one line fit infinitely many planes. Such leaves must end as NoNormal
// with a zero vector, and asking NormalGet for the normal afterwards must report 1 instead of
// inventing one.
TEST(VoxBaseMultiNormals, AreMissingWithoutASurface) {
    struct Case {
        const char* name;
        int count;
        GVector3 step;
    };
    for (const Case& c : {
             Case{"a single point", 1, {}},
             Case{"two points", 2, {1, 2, 3}},
             Case{"all in one place", 40, {}},
             Case{"along an axis", 500, {0.1, 0, 0}},
             Case{"along any line", 500, {0.1, 0.07, -0.033}},
         }) {
        SCOPED_TRACE(c.name);
        GCloud cloud;
        // An empty step leaves the points on top of each other. The 40 of them exceed the 12 a
        // leaf holds, yet no split can separate them.
        for (int i = 0; i < c.count; ++i) cloud.AddPointInMemory(GPointDouble(1, 1, 1) + c.step * i);
        VoxBaseMulti octree;
        Fill(octree, cloud);
        octree.NormalCompute(1);
        for (const VoxOctree3D* leaf : LeavesOf(octree)) {
            EXPECT_EQ(leaf->normalState, VoxOctree3D::NoNormal);
            EXPECT_EQ(NormalOf(*leaf), GVector3());
            GVector3 normal;
            GPointDouble centre = octree.rootCentre;
            EXPECT_EQ(octree.NormalGet(*leaf, centre, octree.rootSide, 0, normal), 1);
        }
    }
}

// The leaves at its border see only each other, in a row.
TEST(VoxBaseMultiNormals, ReachTheBorderOfAGrid) {
    GCloud cloud;
    // The remainder gives the column and the integer division the row, so i = 250 lies at x = 5.0,
    // y = 0.2. The height changes along x only.
    for (int i = 0; i < 10000; ++i)
        cloud.AddPointInMemory(GPointDouble(0.1 * (i % 100), 0.1 * (i / 100), std::sin(0.05 * (i % 100))));
    VoxBaseMulti octree;
    octree.Init(cloud.GetLowerPoint(), cloud.GetUpperPoint(), 0.0, 8, 3, WorstPointType::FarFromSurface);
    ASSERT_EQ(CreateOptimStruct::FillCloudOctree(octree, cloud, nullptr, nullptr), 0);
    octree.NormalCompute(0);
    std::size_t wrong = 0;
    // The surface is z = sin(x / 2), whose slope is at most 0.5, so the z of a true unit normal is
    // at least 1 / sqrt(1.25), about 0.89. Anything below 0.7 is clearly wrong, whichever side the
    // normal faces.
    for (const VoxOctree3D* leaf : LeavesOf(octree)) wrong += std::abs(NormalOf(*leaf).z) < 0.7;
    EXPECT_LE(wrong, 4) << "the corners";
}

// Thirteen points are one more than a leaf holds. Flat clouds must never give an unreliable
// normal, while among 500 clouds that fill a cube at least one must.
TEST(VoxBaseMultiNormals, AreUnreliableWhereFewPointsLieInAHeap) {
    for (const double height : {0.0, 1.0}) {
        Random random(5);
        int unreliable = 0;
        for (int turn = 0; turn < 500; ++turn) {
            GCloud cloud;
            for (int i = 0; i < 13; ++i) {
                const double x = random.Number(0, 1), y = random.Number(0, 1);
                // The third number is drawn even when the height is 0. Both runs therefore use the
                // same x and y and differ only in z.
                cloud.AddPointInMemory(GPointDouble(x, y, random.Number(0, 1) * height));
            }
            VoxBaseMulti octree;
            Fill(octree, cloud);
            octree.NormalCompute(0);
            for (const VoxOctree3D* leaf : LeavesOf(octree))
                unreliable += leaf->normalState == VoxOctree3D::NormalUnreliable;
        }
        EXPECT_EQ(unreliable > 0, height > 0.0) << unreliable;
    }
}

TEST(VoxBaseMultiNormals, AreComputedWhenNeeded) {
    const GCloud cloud = Sample(Shapes()[0]);
    VoxBaseMulti octree;
    Fill(octree, cloud);
    VoxOctree3D* const leaf = LeavesOf(octree)[100];
    leaf->UpdateRepresentativePoints(nullptr);
    const Math::Algebra::GPointSimple stored(PositionOf(*leaf));
    GPointDouble centre;
    double side;
    std::uint16_t level;
    std::uint8_t octant;
    // Finding the leaf again from its own representative point supplies the centre and side that
    // the NormalGet calls below need.
    ASSERT_EQ(octree.WhichVoxel(nullptr, &stored, centre, side, level, octant, nullptr, Matrix3x4()), leaf);

    // The steps run in order on one leaf, and a state of -1 keeps what the step before left
    // behind, so they can't be reordered freely.
    struct Step {
        const char* name;
        int state;  // before, or -1 to leave it
        short mode;
        short result;
        int stateAfter;
        bool isNew;  // instead of the marked normal that is stored
    };
    // The low bit of the mode chooses the method, and adding 2 insists on it. Mode 1 accepts the
    // normal of state 2, but mode 3 computes anew and leaves state 3. An unreliable normal is
    // handed out with result 2, unless the added 2 forces a new computation, as in the last step.
    for (const Step& step : {
             Step{"nothing is known", VoxOctree3D::NormalUnknown, 0, 0, 2, true},
             Step{"known", -1, 0, 0, 2, false},
             Step{"from the other mode, which will do", -1, 1, 0, 2, false},
             Step{"from the other mode, which won't do", -1, 3, 0, 3, true},
             Step{"from the right mode", -1, 3, 0, 3, false},
             Step{"unreliable", VoxOctree3D::NormalUnreliable, 1, 2, 4, false},
             Step{"unreliable, and wanted anew", -1, 2, 0, 2, true},
         }) {
        SCOPED_TRACE(step.name);
        if (step.state >= 0) leaf->normalState = std::uint8_t(step.state);
        // The plane is level, so a computed normal has an x near 0. Getting back 0.5, which a
        // float holds exactly, proves that the stored normal was used.
        leaf->leaf.normal[0] = 0.5f;
        GVector3 normal;
        EXPECT_EQ(octree.NormalGet(*leaf, centre, side, step.mode, normal), step.result);
        EXPECT_EQ(int(leaf->normalState), step.stateAfter);
        EXPECT_EQ(normal.x == 0.5, !step.isNew);
    }
    GVector3 normal;
    // The root is an internal node here, not a leaf, so there is no normal to give.
    EXPECT_EQ(octree.NormalGet(*octree.GetRoot(), centre, side, 0, normal), 1);
}

// The leaf is full and as small as can be. Whoever lies farthest from the surface goes: an old point, or the new one.
TEST(VoxBaseMultiNormals, DecideWhichPointLeavesAFullLeaf) {
    for (const bool newIsWorst : {false, true}) {
        SCOPED_TRACE(newIsWorst);
        GCloudSubset subset;
        for (int i = 0; i < 13; ++i) {
            const bool isWorst = i == (newIsWorst ? 12 : 4);
            // The points form a grid four wide at height 0.1, except for one at 0.4. That one is
            // either the fifth, already in the leaf, or the last to arrive.
            subset.AddPointInMemory(
                Math::Algebra::GPointSimple(0.2f * float(i % 4), 0.2f * float(i / 4), isWorst ? 0.4f : 0.1f), false);
        }
        VoxBaseMulti octree;
        octree.Init({0, 0, 0}, {1, 1, 1}, 2.0, 12, 3, WorstPointType::FarFromSurface);
        // The root is now smaller than the leaf side of 2.0, so it can't be split and the
        // thirteenth point has to compete for a place.
        octree.rootSide = 1.0;
        Math::Algebra::GPointSimple* representative;
        for (std::uint32_t i = 0; i < 13; ++i) {
            auto* const point = const_cast<Math::Algebra::GPointSimple*>(subset.GetAddressOfPoint(i));
            const auto* const left = octree.Insert({point, &subset, i}, ReplaceWorst, representative);
            // While there is room, Insert returns the point it was given. When the leaf is full,
            // it returns the old point that was pushed out, here number 4, or null if the new one
            // was turned away.
            EXPECT_EQ(left, i < 12 ? point : newIsWorst ? nullptr : subset.GetAddressOfPoint(4));
        }
    }
}

// A plane scanned in rows. As far as a leaf sees, they all belong to one stripe, or to two that alternate.
TEST(VoxBaseMultiNormals, AreUnreliableWithinAStripe) {
    for (const bool alternate : {false, true}) {
        SCOPED_TRACE(alternate);
        GCloud cloud;
        auto* const subset = new GCloudSubset;
        for (int row = 0; row < 100; ++row) {
            CloudStripe stripe;
            stripe.Orientation = GVector3(0, 0, -1);
            // The stripe is added before the points of its row. Without alternation the one from
            // row 0 stands for all 10000 points.
            if (row == 0 || alternate) subset->GetData().AddAttribute(stripe);
            for (int i = 0; i < 100; ++i)
                subset->AddPointInMemory(Math::Algebra::GPointSimple(0.1f * float(row), 0.1f * float(i), 0.0f), false);
        }
        cloud.AppendNewSubset(subset);
        VoxBaseMulti octree;
        Fill(octree, cloud);
        octree.NormalCompute(0);
        for (const VoxOctree3D* leaf : LeavesOf(octree)) {
            // Being unreliable affects only the state: the normal is still stored, exact and
            // oriented, in both cases.
            EXPECT_EQ(leaf->normalState, alternate ? VoxOctree3D::NormalComputed : VoxOctree3D::NormalUnreliable);
            EXPECT_EQ(NormalOf(*leaf), GVector3(0, 0, -1));  // towards the scanner
            EXPECT_EQ(leaf->orientationState, VoxOctree3D::Oriented);
        }
    }
}

TEST(VoxBaseMultiNormals, TurnTowardsTheScanner) {
    const Shape sphere = Shapes()[2];
    const int direction = General::GetFactoryTypeId<Data::ExtraData::CloudScanDirExtraData>();
    for (const auto storage : {ScanFeatureStorage::None, ScanFeatureStorage::Patches, ScanFeatureStorage::ExtraData}) {
        SCOPED_TRACE(int(storage));
        GCloud cloud = Sample(sphere);
        // The scanner stands at the centre of the sphere, so the normals must point inwards, along
        // -p. In the ExtraData case one upward direction holds for the whole cloud instead.
        if (storage == ScanFeatureStorage::Patches) cloud.SetScanningPosition(GPointDouble());
        if (storage == ScanFeatureStorage::ExtraData) {
            cloud.AddExtraData(direction);
            cloud.SetScanningDirection(GVector3(0, 0, 1));
        }
        VoxBaseMulti octree;
        Fill(octree, cloud);
        // Runs twice: after NormalCompute, which already orients the leaves if the scanner is
        // known, and after the signs are spoilt and NormalOrientRec has repaired them. Without
        // scan data the leaves must stay NotVisited both times.
        const auto check = [&] {
            for (const VoxOctree3D* leaf : LeavesOf(octree)) {
                const bool isKnown = storage != ScanFeatureStorage::None;
                ASSERT_EQ(leaf->orientationState, isKnown ? VoxOctree3D::Oriented : VoxOctree3D::NotVisited);
                const GPointDouble p = PositionOf(*leaf);
                const GVector3 towards =
                    storage == ScanFeatureStorage::Patches ? GVector3(-p.x, -p.y, -p.z) : GVector3(0, 0, 1);
                EXPECT_TRUE(!isKnown || Dot(NormalOf(*leaf), towards) >= 0.0);
            }
        };
        octree.NormalCompute(0);
        check();
        Random random(5);
        for (VoxOctree3D* leaf : LeavesOf(octree)) {
            if (random.Number(0, 1) < 0.5)
                for (float& x : leaf->leaf.normal) x = -x;
            leaf->orientationState = VoxOctree3D::NotVisited;
        }
        VoxBaseMulti::NormalOrientRec(storage, *octree.GetRoot(), octree.rootCentre, octree.rootSide);
        check();
    }
}

TEST(VoxBaseMultiNormals, FollowTheOrientedNeighboursAndLeadTheOthers) {
    GCloud cloud;
    for (int i = 0; i < 900; ++i) cloud.AddPointInMemory(GPointDouble(i % 30, i / 30, 0));
    VoxBaseMulti octree;
    Fill(octree, cloud);
    octree.NormalCompute(0);
    // Starts at the root and steps down to the child towards (12, 12, 0) until it reaches a leaf.
    // That spot is well inside the 30 by 30 grid, so the leaf has neighbours around it.
    VoxOcExplo3D middle{octree.rootSide, 0.0, octree.rootCentre, octree.GetRoot()};
    while (middle.voxel->IsInternal()) middle = middle.Child(Cell<3>{middle.centre, 1.0}.ChildAt({12, 12, 0}));
    for (VoxOctree3D* leaf : LeavesOf(octree)) leaf->leaf.normal[2] = leaf == middle.voxel ? -1.0f : 1.0f;

    // With only the middle leaf oriented, CheckOrient must turn its neighbours to -1 and list
    // them. Their normals are parallel to its own, hence a minCos of 1.
    middle.voxel->orientationState = VoxOctree3D::Oriented;
    std::vector<VoxOcExplo3D> neighbours, others;
    double minCos = 0.0;
    EXPECT_EQ(octree.CheckOrient(middle, neighbours, minCos), 0);
    EXPECT_NEAR(minCos, 1.0, 1e-6);
    ASSERT_FALSE(neighbours.empty());
    for (const VoxOcExplo3D& n : neighbours) {
        EXPECT_EQ(n.voxel->leaf.normal[2], -1.0f);
        // The roles are now swapped: the neighbours are oriented upwards and the middle leaf still
        // points down. The second call must turn the middle leaf, return 1 and find nobody left to
        // lead.
        n.voxel->leaf.normal[2] = 1.0f;
        n.voxel->orientationState = VoxOctree3D::Oriented;
    }
    EXPECT_EQ(octree.CheckOrient(middle, others, minCos), 1);
    EXPECT_EQ(middle.voxel->leaf.normal[2], 1.0f);
    EXPECT_TRUE(others.empty());

    octree.GetRoot()->ResetOrientCheck();
    for (const VoxOctree3D* leaf : LeavesOf(octree)) EXPECT_EQ(leaf->orientationState, VoxOctree3D::NotVisited);
}

TEST(VoxBaseMultiNormals, TurnToTheSameSideFromNeighbourToNeighbour) {
    Random random(5);
    GCloud cloud;
    // Odd points go to the sphere around x = 10, even ones to the sphere around 0. With radii of 3
    // the gap is 4, or 16 leaf sides, so neither sphere can lead the other.
    for (int i = 0; i < 60000; ++i)  // two spheres apart
        cloud.AddPointInMemory(GPointDouble(i % 2 ? 10 : 0, 0, 0) + OnUnitSphere(random) * 3.0);
    VoxBaseMulti octree;
    Fill(octree, cloud, 0.25);
    octree.NormalCompute(1);
    for (VoxOctree3D* leaf : LeavesOf(octree))
        if (random.Number(0, 1) < 0.5)
            for (float& x : leaf->leaf.normal) x = -x;
    octree.NormalOrientRec(*octree.GetRoot(), octree.rootCentre, octree.rootSide);

    int outwards[2] = {}, inwards[2] = {};
    for (const VoxOctree3D* leaf : LeavesOf(octree)) {
        EXPECT_EQ(leaf->orientationState, VoxOctree3D::Oriented);
        const GPointDouble p = PositionOf(*leaf);
        const bool isSecond = p.x > 5;
        ++(Dot(NormalOf(*leaf), p - GPointDouble(isSecond ? 10 : 0, 0, 0)) > 0.0 ? outwards : inwards)[isSecond];
    }
    // No scanner is known, so a sphere may be turned wholly outwards or wholly inwards. Only a
    // mixture within one sphere is an error.
    for (const int i : {0, 1}) EXPECT_EQ(std::min(outwards[i], inwards[i]), 0) << outwards[i] << ' ' << inwards[i];
}

// The points lie 1 apart. So noise puts many of them over each other, like the two sides of a wall.
TEST(VoxBaseMultiNormals, TurnToTheSameSideAroundANoisyStem) {
    for (const unsigned seed : {1, 2, 3, 4}) {
        SCOPED_TRACE(seed);
        Random random(seed);
        GCloud cloud;
        for (int i = 0; i < 15000; ++i) {
            // The cylinder's area is 2 * pi * 12 * 200, about 15080, so 15000 points make roughly
            // one per unit of area.
            const double angle = random.Number(0, 2 * std::numbers::pi), r = 12 + random.Gaussian(0.6);
            cloud.AddPointInMemory(GPointDouble(r * std::cos(angle), r * std::sin(angle), random.Number(0, 200)));
        }
        VoxBaseMulti octree(*cloud.GetOctree(true));
        octree.NormalCompute(0);
        octree.NormalOrientRec(*octree.GetRoot(), octree.rootCentre, octree.rootSide);

        const std::vector<VoxOctree3D*> leaves = LeavesOf(octree);
        const auto outwards = std::ranges::count_if(leaves, [](const VoxOctree3D* leaf) {
            const GPointDouble p = PositionOf(*leaf);
            return Dot(NormalOf(*leaf), GVector3(p.x, p.y, 0)) > 0;
        });
        // Either side may win, so the smaller group is counted. The noise is strong enough that up
        // to a tenth of the leaves may disagree.
        EXPECT_LT(std::min(outwards, std::ssize(leaves) - outwards), std::ssize(leaves) / 10);
    }
}

// Its faces are nearer to each other than most leaves are wide.
TEST(VoxBaseMultiNormals, TurnOutwardsOnBothSidesOfAPlate) {
    const double half[3] = {10, 6, 0.25};
    Random random(5);
    GCloud cloud;
    for (int i = 0; i < 60000; ++i) {
        GPointDouble p{random.Number(-10, 10), random.Number(-6, 6), random.Number(-0.25, 0.25)};
        // Of 30 points, one goes to the faces across x, one to those across y and 28 to the two
        // large ones. This roughly follows the areas 12, 20 and 480.
        const int axis = i % 30 == 0 ? 0 : i % 30 == 1 ? 1 : 2;
        p[axis] = std::copysign(half[axis], random.Number(-1, 1));
        cloud.AddPointInMemory(p);
    }
    VoxBaseMulti octree;
    Fill(octree, cloud);
    octree.NormalCompute(0);
    for (VoxOctree3D* leaf : LeavesOf(octree))
        if (random.Number(0, 1) < 0.5)
            for (float& x : leaf->leaf.normal) x = -x;
    // One leaf on the upper face is made to point up and marked as oriented. Orientation spreads
    // from it, so outwards is the one right answer, unlike in the tests above.
    VoxOctree3D* const known = octree.WhichVoxel({1, 1, 0.25});
    known->leaf.normal[2] = std::abs(known->leaf.normal[2]);
    known->orientationState = VoxOctree3D::Oriented;
    octree.NormalOrientRec(*octree.GetRoot(), octree.rootCentre, octree.rootSide);

    const std::vector<VoxOctree3D*> leaves = LeavesOf(octree);
    // On the upper face z is positive and on the lower one negative, so a normal pointing out of
    // either has a z of the same sign as its position.
    const auto inwards = std::ranges::count_if(
        leaves, [](const VoxOctree3D* leaf) { return NormalOf(*leaf).z * PositionOf(*leaf).z < 0; });
    EXPECT_LT(inwards, std::ssize(leaves) / 100);
}

}  // namespace
}  // namespace kyl::Partition::Octree3D
