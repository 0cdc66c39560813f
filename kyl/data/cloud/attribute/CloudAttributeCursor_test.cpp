/*
 * Checks that MoveTo takes a stripe cursor to the same stripe as single steps do, for each point
 * index of randomly built clouds and for the index just beyond the last. A CloudCursor that tracks
 * attributes has to name that stripe too. The seeds are fixed, so a failure can be repeated.
 */
#include "kyl/data/cloud/attribute/CloudAttributeCursor.h"

#include <gtest/gtest.h>

#include "kyl/data/cloud/CloudCursor.h"
#include "kyl/data/cloud/GCloud.h"
#include "kyl/testing/Random.h"

namespace kyl::Data::Cloud {
namespace {

using Attribute::CloudStripe;

// Subsets with short stripes, of which some have no point left, and one subset without any stripe.
GCloud StripedCloud(unsigned seed) {
    Testing::Random random(seed);
    GCloud cloud;
    for (int subset = 0; subset < 4; ++subset) {
        GCloud part;
        for (int i = 0; i < 40; ++i) {
            if (subset != 2 && (i == 0 || random() % 3 == 0)) part.NewStripe("", GVector3(0.0, 0.0, 1.0), nullptr);
            part.AddPointInMemory(GPointDouble(i, subset, 0.0));
        }
        for (std::size_t i = 0; subset != 1 && i < 40; ++i) part.SetFlagGlobal(i, random() % 2);
        cloud += part;
    }
    return cloud;
}

TEST(CloudAttributeCursor, JumpsToWhereSingleStepsLead) {
    for (const unsigned seed : {1u, 2u, 3u}) {
        const GCloud cloud = StripedCloud(seed);
        CloudAttributeCursor<CloudStripe> stepping(cloud);
        for (std::size_t i = 0; i <= cloud.GetNumber(); ++i) {
            SCOPED_TRACE(testing::Message() << seed << ", " << i);
            while (!stepping.IsAtEnd() && stepping->Last < i) ++stepping;
            // A new cursor each time, since MoveTo never goes back and is to cover the whole way
            // from the start.
            CloudAttributeCursor<CloudStripe> jumping(cloud);
            jumping.MoveTo(i);
            ASSERT_EQ(jumping.GetIndex(), stepping.GetIndex());
            ASSERT_EQ(jumping.IsAtEnd(), stepping.IsAtEnd());
            if (stepping.IsAtEnd()) continue;
            EXPECT_TRUE(*jumping == *stepping);

            // Starts halfway, so that the stripe is tracked across a jump: for i = 7 from point 3
            // on by 4.
            CloudCursor point(cloud, i / 2);
            point.TrackAttributes();
            point.MoveNext(i - i / 2);
            ASSERT_TRUE(point.GetStripe());
            EXPECT_TRUE(*point.GetStripe() == *stepping);
        }
        // The last round looked for GetNumber(), an index beyond the last point, and so took
        // stepping to the end.
        EXPECT_EQ(stepping.GetIndex(), cloud.GetTotalAttributeCount(CloudStripe().GetTypeId(), false));
    }
}

}  // namespace
}  // namespace kyl::Data::Cloud
