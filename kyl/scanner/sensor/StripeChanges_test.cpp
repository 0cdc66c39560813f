// Stripes as they are clipped, thinned and reversed, stored, and taken from clouds.
#include <gtest/gtest.h>

#include "kyl/data/cloud/GCloud.h"
#include "kyl/data/cloud/PointCloud.h"
#include "kyl/scanner/sensor/ExtractStripes.h"
#include "kyl/scanner/sensor/ProbePointData.h"
#include "kyl/testing/DamagedFiles.h"
#include "kyl/testing/MemoryStream.h"
#include "kyl/testing/Near.h"
#include "kyl/testing/SimulatedScanner.h"
#include "kyl/testing/TempFolder.h"

namespace kyl::Scanner {
namespace {

using namespace Testing;
using Ints = std::vector<int>;

// Point i is (i, 0, heights[i]); its values are i and 100 + i.
StripeData Profile(const std::vector<double>& heights, const Ints& runs) {
    const GPointDouble position(1, 2, 3);
    StripeData stripe(&GVector3::ZDir, &position, true);
    // Without runs ReAlloc returns null, which does no harm here, as there is then nothing to
    // copy.
    std::ranges::copy(runs, stripe.ReAlloc(unsigned(heights.size()), unsigned(runs.size() / 2)));
    for (unsigned i = 0; i < heights.size(); ++i) {
        stripe.GetPoints()[i] = {double(i), 0.0, heights[i]};
        stripe.GetValues()[i] = i;
        stripe.GetExtraValues()[i] = 100 + i;
    }
    return stripe;
}

Ints RunsOf(const StripeData& stripe) { return {stripe.GetRunTable().begin(), stripe.GetRunTable().end()}; }

// "points" lists the original numbers of the points that should be left. As x, value and extra
// value are all derived from that number, a value that didn't move along with its point shows up.
// The ASSERT leaves the helper before the loop could read beyond a shorter stripe.
void ExpectProfile(const StripeData& stripe, const Ints& points, const Ints& runs) {
    EXPECT_EQ(RunsOf(stripe), runs);
    ASSERT_EQ(stripe.GetPointCount(), points.size());
    for (unsigned i = 0; i < points.size(); ++i) {
        EXPECT_EQ(stripe.GetPoints()[i].x, points[i]);
        EXPECT_EQ(stripe.GetValues()[i], unsigned(points[i]));
        EXPECT_EQ(stripe.GetExtraValues()[i], unsigned(100 + points[i]));
    }
}

// Compares the scanner, runs and points, but not the values, which records don't keep. Direction
// and position must be known in "a", so two stripes that know neither don't pass.
void ExpectSame(const StripeData& a, const StripeData& b, double tolerance) {
    EXPECT_EQ(RunsOf(a), RunsOf(b));
    EXPECT_TRUE(a.HasDirection && a.HasPosition);
    ExpectNear(a.Direction, b.Direction, tolerance);
    ExpectNear(a.Position, b.Position, tolerance);
    ASSERT_EQ(a.GetPointCount(), b.GetPointCount());
    for (unsigned i = 0; i < a.GetPointCount(); ++i) ExpectNear(a.GetPoints()[i], b.GetPoints()[i], tolerance);
}

TEST(StripeChanges, ClippingKeepsWhatIsInFrontAndRebuildsTheRuns) {
    // Only heights above 0 are in front; a point on the plane goes. In the last case run 0 to 1 is
    // left with point 0 alone and loses it, run 2 to 3 becomes 0 to 1, and point 4, which is in no
    // run, stays as a point outside the runs.
    const struct {
        const char* name;
        std::vector<double> heights;
        Ints runs, points, runsAfter;
    } cases[] = {
        {"all in front", {1, 1, 1}, {~0, ~2}, {0, 1, 2}, {0, 2}},
        {"a lone point of a run", {0, 0, 1, 0, 0}, {0, 4}, {}, {}},
        {"a lone point without runs", {0, 1, -1}, {}, {1}, {}},
        {"across two runs", {1, 1, 1, 0, 0, 0, 0, 1, 1, 1}, {0, 4, 5, 9}, {0, 1, 2, 7, 8, 9}, {0, 2, 3, 5}},
        {"a run goes, a tail stays", {1, 0, 1, 1, 1}, {0, 1, 2, 3}, {2, 3, 4}, {0, 1}},
    };
    // Raises z by 10 and leaves x alone, so x still names the point afterwards. With the plane
    // raised to 10 as well, the same points must stay as without a matrix.
    const Matrix3x4 lift(Matrix3x3(), {0, 0, 10});
    for (const auto& c : cases) {
        SCOPED_TRACE(c.name);
        StripeData still = Profile(c.heights, c.runs), lifted = still;
        still.Clip(nullptr, GVector3::ZDir, {});
        lifted.Clip(&lift, GVector3::ZDir, {0, 0, 10});
        ExpectProfile(still, c.points, c.runsAfter);
        ExpectProfile(lifted, c.points, c.runsAfter);
        // Clip has already moved the other stripe, so this one has to follow before their points
        // can agree exactly.
        still.Transform(lift);
        ExpectSame(lifted, still, 0.0);
    }
    // Raised by 10, the first probe lies on the plane and becomes invalid, while the second is 0.1
    // in front of it.
    for (const double height : {0.0, 0.1}) {
        ProbePointData probe{{0, 0, height}, true};
        probe.Clip(&lift, GVector3::ZDir, {0, 0, 10});
        EXPECT_EQ(probe.IsValid, height > 0.0);
    }
}

TEST(StripeChanges, ThinningAndReversing) {
    const auto reduced = [](double distance) {
        StripeData stripe = Profile({0, 0, 0, 0, 0, 0}, {0, 5});
        stripe.Reduce(distance);
        return stripe;
    };
    // The points are 1 apart, so the successor of each inner point is 2 from the last one kept,
    // which is more than 1.9. NaN compares false with everything and must drop nothing.
    for (const double harmless : {0.0, 1.9, double(NAN)}) ExpectProfile(reduced(harmless), {0, 1, 2, 3, 4, 5}, {0, 5});
    // The distance is squared, so -2 works as 2. Point 1 goes because point 2 is 2 from point 0;
    // point 2 stays because point 3 is 3 away; 3 goes and 4 stays likewise.
    ExpectProfile(reduced(-2.0), {0, 2, 4, 5}, {});
    ExpectProfile(reduced(9.0), {0, 5}, {});

    // Bounds are mirrored as 4 - index and change places, so {~0, 1, 2, ~4} becomes {0, 2, 3, 4},
    // with the complements gone.
    StripeData stripe = Profile({0, 0, 0, 0, 0}, {~0, 1, 2, ~4});
    EXPECT_EQ(stripe.Reverse(), 0);
    ExpectProfile(stripe, {4, 3, 2, 1, 0}, {0, 2, 3, 4});
    EXPECT_EQ(StripeData().Reverse(), 1);
}

TEST(StripeRecords, KeepTheirLayoutAndRefuseWhatCannotBe) {
    StripeData stripe = Profile({5, 6}, {~0, 1});
    stripe.StoredTag = 7;
    MemoryStream stream;
    ASSERT_EQ(stripe.SaveBin(stream), 0);
    // The scanner takes 3 + 4 + 24 + 24 = 55 bytes, version and counts 9, two points 48 and one
    // run 8. The points thus begin at byte 64 and the run at 112.
    ASSERT_EQ(stream.Bytes.size(), 120u);
    EXPECT_EQ(stream.Bytes.substr(0, 7), std::string("\1\1\1\7\0\0\0", 7));
    EXPECT_EQ(stream.Bytes.substr(55, 9), std::string("\1\1\0\0\0\2\0\0\0", 9));

    // Both versions; counts whose sizes in bytes wrap around in 32 bits; bounds beyond the points.
    for (const auto& [place, byte] : {std::pair{0, 2}, {55, 0}, {59, 0x20}, {63, 0x20}, {112, 0}, {116, 2}}) {
        // Place 59 is the top byte of the run count: 0x20000001 runs of 8 bytes would wrap around
        // to 8. Place 63 does the same to the points, whose 24 bytes each would wrap to 48. At 112
        // the bound ~0 turns into -256, which decodes to 255; at 116 the last bound becomes 2,
        // with only points 0 and 1 there.
        MemoryStream damaged(stream.Bytes);
        damaged.Bytes[std::size_t(place)] = char(byte);
        StripeData target = Profile({0, 0, 0}, {0, 2});
        EXPECT_EQ(target.ReadBin(damaged), 1) << place;
        ExpectProfile(target, {0, 1, 2}, {0, 2});
    }
    EXPECT_EQ(Profile({0, 0}, {0, 2}).SaveBin(stream), 1);
}

TEST(StripeRecords, ListsAreAppendedWithTheirEmptyEntries) {
    const TempFolder folder;
    const std::string path = folder / "stripes.bin";
    Collection::TableSimpleOf<StripeData> saved;
    ASSERT_EQ(StripeData::SaveStripes(path.c_str(), saved), 0);
    // Two version bytes and a count of 0 in four bytes.
    EXPECT_EQ(ReadText(path), std::string("\1\1\0\0\0\0", 6));

    StripeData full = Profile({5, 6, 7}, {~0, 2}), empty;
    for (StripeData* stripe : {&full, static_cast<StripeData*>(nullptr), &empty}) saved.Add(stripe);
    ASSERT_EQ(StripeData::SaveStripes(path.c_str(), saved), 0);
    Collection::TableSimpleDOf<StripeData> loaded;
    // Each load appends three entries, so the second one begins at index 3.
    for (int twice = 0; twice < 2; ++twice) ASSERT_EQ(StripeData::LoadStripes(path.c_str(), loaded), 0);
    ASSERT_EQ(loaded.size(), 6u);
    ExpectSame(*loaded[3], full, 0.0);
    EXPECT_EQ(loaded[4], nullptr);
    EXPECT_FALSE(loaded[5]->HasPosition);
    EXPECT_EQ(StripeData::LoadStripes((path + "x").c_str(), loaded), 1);

    const std::string whole = ReadText(path);
    full.GetRunTable()[1] = 3;  // beyond the points
    EXPECT_EQ(StripeData::SaveStripes(path.c_str(), saved), 1);
    EXPECT_EQ(ReadText(path), whole);
    ForEachDamage(path, [&](const std::string& damaged) {
        Collection::TableSimpleDOf<StripeData> table;
        const int code = StripeData::LoadStripes(damaged.c_str(), table);
        // A copy of another length must fail. One of the same length may load, since a changed
        // coordinate can't be told from a measured one.
        EXPECT_TRUE(code == 1 || ReadText(damaged).size() == whole.size());
    });
}

TEST(ExtractStripes, GivesEachPatchItsGroup) {
    PointCloud cloud;
    StripeGroups groups;
    EXPECT_TRUE(ExtractStripes(cloud, groups));
    // Even a cloud without patches gives one group.
    ASSERT_EQ(groups.size(), 1u);

    std::vector<StripeData> stripes = SimulatedScanner().Pass({1e6, 0, 0}, GVector3::XDir, 20, GVector3::YDir, 5);
    for (std::size_t i = 0; i < stripes.size(); ++i) {
        cloud.NewStripe(&stripes[i].Position, &stripes[i].Direction, nullptr);
        // Stripes 0 and 1 go into patch 1. The other three each announce patch 3 again, and must
        // still end up in one group.
        cloud.NewPatch(i < 2 ? 1 : 3, nullptr, nullptr, nullptr);
        cloud.Convert().AddStripe(stripes[i]);
        if (i != 1) continue;
        cloud.NewPatch(2, nullptr, nullptr, nullptr);  // in which no stripe begins
        cloud.AddPoint({1e6, 9, 9});
        // The point added after patch 2 began still belongs to the second stripe, so the expected
        // one grows to 21 points and its run ends at 20.
        stripes[i].ReAlloc(21, 1)[1] = 20;
        stripes[i].GetPoints().back() = {1e6, 9, 9};
    }
    const Matrix3x4 motion = Random(5).Motion(10.0);
    cloud.Transform(motion);
    EXPECT_TRUE(ExtractStripes(cloud, groups));

    Ints sizes;
    auto expected = stripes.begin();
    for (const auto* group : groups) {
        sizes.push_back(int(group->size()));
        for (const StripeData* stripe : *group) {
            // The cloud was moved as a whole, the expected stripes are moved here one by one. A
            // single iterator runs through all groups, so the order of the stripes is checked too.
            expected->Transform(motion);
            ExpectSame(*stripe, *expected++, 1e-4);
        }
    }
    EXPECT_EQ(sizes, (Ints{0, 2, 0, 3}));
}

}  // namespace
}  // namespace kyl::Scanner
