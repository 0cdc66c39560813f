/*
 * Builds small clouds from strings, one letter per point, and checks the logged numbers, the
 * colours, and that clouds without classes are left alone.
 */
#include "kyl/algo/toolbox/DumpStatistics.h"

#include <gtest/gtest.h>

#include "kyl/data/cloud/component/ExtraData.h"
#include "kyl/data/extradata/CloudExtraDataTypes.h"
#include "kyl/testing/Clouds.h"
#include "kyl/testing/DebugTools.h"

namespace kyl::Algo::Toolbox {
namespace {

using namespace Testing;
using namespace Data::Cloud;

// A point for each letter, which is its class: 'A' is negative.
PointCloud Classified(std::string_view classes) {
    PointCloud cloud = Clouds::InCube(int(classes.size()), 1.0);
    auto next = classes.begin();
    for (auto& c : CloudRange(cloud, Component::WriteExtraData<Data::ExtraData::CloudClassificationExtraData>()))
        c = std::uint8_t(*next++);
    return cloud;
}

TEST(DumpStatistics, ReportsAndPaintsThePairs) {
    const DebugToolsOn tools;
    // The first ten pairs are 3 true and 1 false positives, then 2 false and 4 true negatives.
    // That makes an accuracy of 7 / 10, a precision of 3 / 4 and a coefficient of (3 * 4 - 1 * 2)
    // / sqrt(4 * 5 * 6 * 5), about 0.41.
    PointCloud actual = Classified("xxxAxxAAAAx");
    DumpStatistics(Classified("yyyyAAAAAA"), actual);

    const std::string log = tools.Log();
    for (const char* text :
         {"+  |          3 |          1 |", "-  |          2 |          4 |", " 70.00%", " 75.00%", " 0.41"})
        EXPECT_NE(log.find(text), std::string::npos) << text << " in\n" << log;

    // Red is in the lowest byte here, so 0x0000FF is red and 0xFF0000 is blue.
    constexpr int Green = 0x00FF00, White = 0xFFFFFF, Blue = 0xFF0000, Red = 0x0000FF, Black = 0;
    std::vector<int> colours;
    for (const auto& colour : CloudRange(actual, Component::ReadUntypedColor()))
        colours.push_back(colour.GetColorRef());
    EXPECT_EQ(colours, (std::vector{Green, Green, Green, White, Blue, Blue, Red, Red, Red, Red, Black}));
}

TEST(DumpStatistics, DoesNothingWithoutClasses) {
    const DebugToolsOn tools;
    PointCloud actual = Classified("xA"), empty;
    DumpStatistics(Clouds::InCube(2, 1.0), actual);
    EXPECT_EQ(actual.Convert().GetType(), GCloud::NoValue);
    EXPECT_EQ(tools.Log(), "");
    DumpStatistics(empty, empty);
}

}  // namespace
}  // namespace kyl::Algo::Toolbox
