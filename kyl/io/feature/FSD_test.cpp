#include "kyl/io/feature/FSD.h"

#include <gtest/gtest.h>

#include "kyl/data/feature/fitted/FCircle.h"
#include "kyl/data/feature/fitted/FCone.h"
#include "kyl/data/feature/fitted/FCylinder.h"
#include "kyl/data/feature/fitted/FLine.h"
#include "kyl/data/feature/fitted/FPlane.h"
#include "kyl/data/feature/fitted/FRegularPolygon.h"
#include "kyl/data/feature/fitted/FRoundSlot.h"
#include "kyl/data/feature/fitted/FSphere.h"
#include "kyl/data/feature/fitted/FSquareSlot.h"
#include "kyl/data/feature/fitted/FSurfacePoint.h"
#include "kyl/data/feature/section/FContour.h"
#include "kyl/testing/DamagedFiles.h"
#include "kyl/testing/QuietLog.h"
#include "kyl/testing/TempFolder.h"

namespace kyl::IO::Feature {
namespace {

using namespace Data::Feature;
using List = std::vector<const GFeature*>;
using Load = FSD::ExitCodeLoad;
using Save = FSD::ExitCodeSave;

class FeatureFile : public testing::Test {
protected:
    const Testing::TempFolder folder;
    const std::string name = folder / "features.fsd";
    const FilePath path{name};
    const Math::Algebra::GPointDouble p{1, 2, 3};
    const Math::Algebra::GVector3 x{1, 0, 0}, z{0, 0, 1};
    const FPlane plane{p, z, x, 4, 2};
    const FCylinder cylinder{p, z, 1.5, 7};
};

TEST_F(FeatureFile, EveryKindComesBack) {
    const FCircle circle(p, z, 2);
    const FCone cone(p, z, 2.0, 1.0, 5.0);
    const FContour contour;
    const FLine line(p, x, 3);
    const FRegularPolygon polygon;
    const FRoundSlot round(p, z, x, 5, 1);
    const FSphere sphere(p, 6);
    const FSquareSlot square(p, z, x, 8, 3);
    const FSurfacePoint point(p, z, 1);
    const List all{&circle, &cone, &contour, &cylinder, &line, &plane, &polygon, &round, &sphere, &square, &point};
    ASSERT_EQ(FSD::Save({all, path}), Save::Success);

    const auto [features, exitCode] = FSD::Load({path});
    ASSERT_EQ(exitCode, Load::Success);
    ASSERT_EQ(features.size(), all.size());
    for (std::size_t i = 0; i < all.size(); ++i) {
        const GFeature &read = *features[i], &written = *all[i];
        EXPECT_STREQ(typeid(read).name(), typeid(written).name());
        EXPECT_EQ(read.Center, written.Center);
        EXPECT_EQ(read.GetFirstDimension(), written.GetFirstDimension());
        EXPECT_EQ(read.GetSecondDimension(), written.GetSecondDimension());
    }
}

TEST_F(FeatureFile, Layout) {
    ASSERT_EQ(FSD::Save({List(), path}), Save::Success);
    EXPECT_EQ(Testing::ReadText(name), std::string(5, '\0'));
    EXPECT_EQ(FSD::Load({path}).ExitCode, Load::Success);

    ASSERT_EQ(FSD::Save({List{&plane, nullptr, &cylinder}, path}), Save::Success);
    EXPECT_EQ(Testing::ReadText(name).substr(0, 7), std::string("\0\2\0\0\0\x54\0", 7));
}

TEST_F(FeatureFile, Failures) {
    EXPECT_EQ(FSD::Load({path}).ExitCode, Load::ImpossibleToOpenFile);
    EXPECT_EQ(FSD::Save({List(), FilePath(folder / "none/a.fsd")}), Save::ImpossibleToOpenFile);

    ASSERT_EQ(FSD::Save({List{&plane, &cylinder}, path}), Save::Success);
    const std::string whole = Testing::ReadText(name);
    FPlane unknown;
    unknown.Type = GFeatureType(7);
    EXPECT_EQ(FSD::Save({List{&plane, &unknown}, path}), Save::Failure);
    EXPECT_EQ(Testing::ReadText(name), whole);

    const Testing::QuietLog quiet;
    Testing::ForEachDamage(name, [&](const std::string& damaged) {
        const auto [features, exitCode] = FSD::Load({FilePath(damaged)});
        EXPECT_TRUE(exitCode == Load::Success || features.empty());
        EXPECT_TRUE(exitCode == Load::Failure || Testing::ReadText(damaged).size() == whole.size());
    });
    for (const auto& [at, expected] : {std::pair(0u, Load::Failure), {1u, Load::Failure}, {5u, Load::UnknownFeature}}) {
        std::string changed = whole;
        ++changed[at];  // the version, the count, the type
        Testing::WriteText(name, changed);
        EXPECT_EQ(FSD::Load({path}).ExitCode, expected);
    }
}

}  // namespace
}  // namespace kyl::IO::Feature
