// For tests of the files of clouds: a text as a file, and what came of it.
#pragma once

#include <gtest/gtest.h>

#include <array>
#include <string>
#include <vector>

#include "kyl/data/cloud/attribute/CloudAttributeCursor.h"
#include "kyl/data/cloud/GCloud.h"
#include "kyl/data/primitive/ColorValue.h"
#include "kyl/testing/DamagedFiles.h"
#include "kyl/testing/TempFolder.h"

namespace kyl::Testing {

// Gives each test a folder of its own, writes texts into it as files, and reads points, colors,
// values and attributes back out of the loaded cloud in forms that compare easily.
class CloudFileTest : public testing::Test {
protected:
    using GCloud = Data::Cloud::GCloud;
    using GPointDouble = Math::Algebra::GPointDouble;
    using GVector3 = Math::Algebra::GVector3;
    using Points = std::vector<GPointDouble>;
    using Rgb = std::array<int, 3>;

    std::string FileWith(const std::string& text) const {
        WriteText(m_Path, text);
        return m_Path;
    }

    // Lines "x y 0" for a square of side * side points, each followed by what tail(x, y) gives.
    template <class Tail>
    static std::string SquareOfLines(int side, const Tail& tail) {
        std::string text;
        // x runs fastest: side 2 gives the points (1, 1), (2, 1), (1, 2), (2, 2).
        for (int y = 1; y <= side; ++y) {
            for (int x = 1; x <= side; ++x)
                text += std::to_string(x) + " " + std::to_string(y) + " 0" + tail(x, y) + "\n";
        }
        return text;
    }

    static void ExpectPoints(const GCloud& cloud, const Points& points) {
        // A wrong count leaves this function, so the loop can't read past the end of the cloud;
        // the calling test goes on.
        ASSERT_EQ(cloud.GetNumber(), points.size());
        for (std::size_t i = 0; i < points.size(); ++i) {
            EXPECT_LT((cloud.GetPoint(i) - points[i]).Length(), 1e-4) << "point " << i;
        }
    }
    static Rgb ColorOf(const GCloud& cloud, std::size_t i) {
        std::uint8_t r = 0, g = 0, b = 0;
        cloud.GetAddressOfColorValue(i)->GetRGB(r, g, b);
        return {r, g, b};
    }
    static float ValueOf(const GCloud& cloud, std::size_t i) {
        // The value is asked for relative to the cloud's own range, so it depends on both limits
        // as well as on the point.
        return cloud.GetAddressOfColorValue(i)->GetValue(cloud.GetValMin(), cloud.GetValMax());
    }
    static std::pair<float, float> RangeOf(const GCloud& cloud) { return {cloud.GetValMin(), cloud.GetValMax()}; }

    template <class Attribute>
    static std::vector<Attribute> All(const GCloud& cloud) {
        std::vector<Attribute> all;
        for (const Attribute& attribute : Data::Cloud::CloudAttributeRange<Attribute>(cloud)) all.push_back(attribute);
        return all;
    }

    // Must stay before the paths, which are built from it in the order of declaration.
    const TempFolder m_Folder;
    // Nothing here creates the folder "missing", so the second path serves for files that can't be
    // opened.
    const std::string m_Path = m_Folder / "cloud", m_Missing = m_Folder / "missing/cloud";
};

}  // namespace kyl::Testing
