/*
 * Checks that clouds take their points from mesh files: the corners of a binary STL file replace
 * what was there, and a PLY file is thinned out to a limit. Both tests write a small file, load it
 * and compare points, then go on to damaged or cut files and to a missing one.
 */
#include <gtest/gtest.h>

#include "kyl/foundation/Exceptions.h"
#include "kyl/testing/CloudFiles.h"
#include "kyl/testing/Shapes.h"

namespace kyl::Data::Cloud {
namespace {

using Exception::EFileError::E_ImpossibleToOpenFile;
using MeshVertices = Testing::CloudFileTest;

TEST_F(MeshVertices, ThoseOfAllPiecesOfAnStlFileReplaceThePoints) {
    const Points corners = {{600000, 0, 0}, {600001, 0, 0}, {600000, 1, 0}, {600001, 1, 0},
                            {600000, 0, 5}, {600001, 0, 5}, {600000, 1, 5}};
    // The first two triangles share corners 1 and 2 and the third lies apart, so nine stored
    // corners come down to seven points.
    ASSERT_EQ(Testing::Shapes::FromArrays(corners, {{0, 1, 2}, {2, 1, 3}, {4, 5, 6}}).SaveStlBin(m_Path, nullptr), 0);
    GCloud cloud(GCloud::NoValue, 0, 5);
    cloud.LoadCloudSTL(m_Path, nullptr, 0);
    EXPECT_EQ(cloud.GetNumber(), corners.size());
    for (const GPointDouble& corner : corners) EXPECT_EQ(cloud.IsPointCloseTo(1e-4, corner), 1);

    Testing::ForEachDamage(m_Path, [&](const std::string& path) {
        try {
            cloud.LoadCloudSTL(path, nullptr, 0);
        } catch (const Exception::EFileError::E_PrematureEOF&) {
        }
        // Three triangles store nine corners, the most that may come out if damage keeps equal
        // ones from being merged.
        EXPECT_LE(cloud.GetNumber(), 9u);
    });
    EXPECT_THROW(cloud.LoadCloudSTL(m_Missing, nullptr, 0), E_ImpossibleToOpenFile);
}

TEST_F(MeshVertices, ThoseOfAPlyFileAreThinnedOutWithTheirValues) {
    const std::string text =
        "ply\nformat ascii 1.0\nelement vertex 2500\nproperty float x\nproperty float y\n"
        "property float z\nproperty float intensity\nend_header\n" +
        SquareOfLines(50, [](int x, int) { return " " + std::to_string(x); });
    GCloud cloud;
    EXPECT_EQ(cloud.LoadCloudPLY(FileWith(text), nullptr, 100), 0);
    EXPECT_TRUE(cloud.GetNumber() > 90 && cloud.GetNumber() <= 100) << cloud.GetNumber();
    for (std::size_t i = 0; i < cloud.GetNumber(); ++i) EXPECT_NEAR(ValueOf(cloud, i), cloud.GetPoint(i).x, 1e-4);

    EXPECT_EQ(cloud.LoadCloudPLY(FileWith(text.substr(0, 500)), nullptr, 0), 4);
    ASSERT_GT(cloud.GetNumber(), 20u);
    // The cut falls within the first lines of points, where x doesn't decrease, so the range must
    // run from the first value read to the last.
    EXPECT_EQ(RangeOf(cloud), std::pair(ValueOf(cloud, 0), ValueOf(cloud, cloud.GetNumber() - 1)));
    EXPECT_THROW(cloud.LoadCloudPLY(m_Missing, nullptr, 0), E_ImpossibleToOpenFile);
}

}  // namespace
}  // namespace kyl::Data::Cloud
