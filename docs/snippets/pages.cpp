// The examples in the guide, one after the other, and in the README.
#include <gtest/gtest.h>

#include <cmath>
#include <filesystem>

#include "kyl/data/cloud/component/Coordinate.h"
#include "kyl/partition/VoxBaseMulti.h"
#include "kyl/partition/VoxOctree3D.h"
#include "kyl/testing/TempFolder.h"
#include "snippets/docs/guide.md"

#include "snippets/README.md.2"

namespace {

// The snippets stand in one scope and in the order of the guide, so each can use what those before
// it declared. As the function returns a value, only the EXPECT macros of GoogleTest compile in
// it, not the ASSERT ones.
int RunGuide() {
#include "snippets/docs/guide.md.2"
    EXPECT_EQ(cloud.Convert().GetNumber(), 10'000u);
    // Thinning out needn't hit a number exactly: 900 to 1100 points pass.
    EXPECT_NEAR(light.Convert().GetNumber(), 1000u, 100u);
    {
#include "snippets/docs/guide.md.3"
    }
#include "snippets/docs/guide.md.4"
    EXPECT_NEAR(reduced.GetTriangleCount(), 2000u, 50u);
#include "snippets/docs/guide.md.5"
    EXPECT_TRUE(isStopped);
    EXPECT_EQ(int(MSD::Save({reduced, "part.msd"})), 0);
#include "snippets/docs/guide.md.6"
    EXPECT_EQ(part.GetTriangleCount(), reduced.GetTriangleCount());
#include "snippets/docs/guide.md.7"
    EXPECT_GT(sparse.Convert().GetNumber(), 0u);
    EXPECT_LT(sparse.Convert().GetNumber(), cloud.Convert().GetNumber());
#include "snippets/docs/guide.md.8"
    EXPECT_TRUE(click.m_ProjPoint);
    EXPECT_FALSE(caught.empty());
    std::vector<Data::Primitive::Triangle*> hidden{&shown.GetTriangle(0), &shown.GetTriangle(1)};
    unsigned short hiddenPart = 0;
    shown.Convert().InitSplitEData(0x808080);
    shown.Convert().PopulateToSplitEDataFromSelectedTri(&hidden, hiddenPart, 0, {}, nullptr, nullptr, nullptr);
    // Counted before the snippet and again after it: the two hidden triangles must be missing, and
    // the snippet must leave that as it was.
    const unsigned visibleCount = shown.Convert().GetSplitEDataVisibleEltsNumber();
#include "snippets/docs/guide.md.9"
    EXPECT_EQ(visibleCount, shown.GetTriangleCount() - 2);
    EXPECT_EQ(visibleCount, shown.Convert().GetSplitEDataVisibleEltsNumber());
    EXPECT_EQ(shown.Convert().GetSplitEDataColorFromTriangleIndex(0), 0x0FFFFFFFu);
    shown.Convert().RemoveSplitEData();
    // A clone, since the copy is moved and the original must stay in place. Together they have
    // 10,000 + 10,000 points, which is the sum checked below.
    PointCloud behind = cloud.Clone();
    behind.Translate(3.0 * camera.GetDirection());
    cloud.AddCloud(behind);
#include "snippets/docs/guide.md.10"
    // Also keeps the loop below from passing merely because it has no points to look at.
    EXPECT_GT(points.InsideCloud.GetPointCount(), 100u);
    EXPECT_EQ(points.InsideCloud.GetPointCount() + cloud.GetPointCount(), 20'000u);
    for (const GPointDouble& p : CloudRange(points.InsideCloud, Component::Coordinate()))
        EXPECT_NEAR(p.z, std::sin(p.x), reach);  // none lies behind
#include "snippets/docs/guide.md.11"
    return 0;
}

TEST(Snippets, Guide) {
    const Testing::TempFolder folder;
    const auto before = std::filesystem::current_path();
    std::filesystem::current_path(folder.Path());
    EXPECT_EQ(RunGuide(), 0);
    std::filesystem::current_path(before);
}

TEST(Snippets, Readme) {
    EXPECT_EQ(distance, 3.0);
    PointCloud cloud;
    // Fills a grid of 100 by 100 points, row by row. For i = 1234 the remainder 34 gives x = 3.4,
    // the whole quotient 12 gives y = 1.2, and z is sin(1.234).
    for (int i = 0; i < 10'000; ++i) cloud.AddPoint({0.1 * (i % 100), 0.1 * (i / 100), std::sin(0.001 * i)});
#include "snippets/README.md"
    EXPECT_EQ(exitCode, Mesh3D::ExitCode::Success);
}

}  // namespace
