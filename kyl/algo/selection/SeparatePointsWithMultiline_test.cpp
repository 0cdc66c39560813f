/*
 * Compares both ways of splitting a cloud with formulas that tell how deep a point lies in the
 * shape, then tests the order of the input checks and that hard input loses no points. ExpectSplit
 * does the comparing for the first two tests, each of which supplies the formula for its shape.
 */
#include "kyl/algo/selection/SeparatePointsWithMultiline.h"

#include <gtest/gtest.h>

#include "kyl/testing/Clouds.h"
#include "kyl/testing/HardInput.h"
#include "kyl/testing/Polylines.h"

namespace kyl::Algo::Selection {
namespace {

using namespace Testing;
using Separate = SeparatePointsWithMultiline;
using enum Separate::SeparationMethod;
using enum Separate::ExitCode;

// The depth is below 0 outside. Points at the very border may go either way.
template <class Depth>
void ExpectSplit(const Separate::Input& input, const Depth& depthOf) {
    constexpr double Border = 1e-4;
    const auto isIn = [&](const GPointDouble& p) { return depthOf(p) > Border; };
    const auto isOut = [&](const GPointDouble& p) { return depthOf(p) < -Border; };
    const auto isClear = [&](const GPointDouble& p) { return isIn(p) || isOut(p); };
    const auto [parts, code] = Separate::Compute(input);
    ASSERT_EQ(code, Success);
    // Keeps a selection that is empty or nearly so from passing the comparisons below.
    EXPECT_GT(parts.InCloud.GetPointCount(), 20u);
    // The result is filtered by isClear and not by isIn. A point that clearly belongs outside but
    // landed in InCloud thus stays in the left list and breaks the equality.
    EXPECT_EQ(Clouds::PointsOf(parts.InCloud, isClear), Clouds::PointsOf(input.Cloud, isIn));
    EXPECT_EQ(Clouds::PointsOf(parts.OutCloud, isClear), Clouds::PointsOf(input.Cloud, isOut));
}

TEST(SeparatePointsWithMultiline, TubeAndContour) {
    const PointCloud cloud = Clouds::InCube(3000, 2.0);
    // Reaches from -1 to 1 in x and y at z = 0, which is why the contour depths below start from
    // 1.
    const Multiline square = Polylines::Rectangle(2, 2, {-1, -1, 0});
    const auto offAxis = [](const GPointDouble& p) { return std::max(std::abs(p.x), std::abs(p.y)); };
    // A point 0.1 from the line has the depth 0.3 and is in; one at 0.5 has -0.1 and is out.
    ExpectSplit({cloud, square, SeparateAroundMultiline, 0.4},
                [&](const GPointDouble& p) { return 0.4 - Polylines::DistanceTo(square, p); });
    ExpectSplit({cloud, square, SeparateWithPolygonalContour, 0.0, -GVector3::ZDir},
                [&](const GPointDouble& p) { return 1.0 - offAxis(p); });
    // Seen from z = 5, the square widens with the distance: half its width is (5 - z) / 5, so 1 at
    // z = 0, 0.8 at z = 1 and 1.2 at z = -1. The direction points up although the square lies
    // below the camera, since its sign mustn't matter.
    ExpectSplit({cloud, square, SeparateWithPolygonalContour, 0.0, GVector3::ZDir, GPointDouble(0, 0, 5)},
                [&](const GPointDouble& p) { return (5.0 - p.z) / 5.0 - offAxis(p); });
}

TEST(SeparatePointsWithMultiline, ALassoTakesOnlyWhatIsShownAndATubeAll) {
    PointCloud cloud = Clouds::InCube(3000, 2.0);
    const Multiline square = Polylines::Rectangle(2, 2, {-1, -1, 0});
    Clouds::HideBeyond(0.3, cloud);
    // The same formula as without hidden points, because hiding must not change what a tube takes.
    ExpectSplit({cloud, square, SeparateAroundMultiline, 0.4},
                [&](const GPointDouble& p) { return 0.4 - Polylines::DistanceTo(square, p); });
    ExpectSplit({cloud, square, SeparateWithPolygonalContour, 0.0, GVector3::ZDir}, [](const GPointDouble& p) {
        // The smaller depth decides, so a point must lie in the square and be shown. At (0.5, 0,
        // 0) the two are 0.5 and -0.2, hence it is out.
        return std::min(1.0 - std::max(std::abs(p.x), std::abs(p.y)), 0.3 - p.x);
    });
}

TEST(SeparatePointsWithMultiline, ChecksInOrder) {
    const PointCloud cloud = Clouds::InCube(10, 1.0), noCloud;
    const Multiline open{{0, 0, 0}, {1, 0, 0}}, noLine;
    // Several inputs break more than one rule and so pin down which check comes first. The open
    // line with a null direction, for instance, must report the direction and not the line.
    const std::pair<Separate::Input, Separate::ExitCode> cases[] = {
        {{noCloud, noLine}, EmptyCloud},
        {{cloud, noLine}, EmptyLine},
        {{cloud, open}, InvalidTolerance},
        {{cloud, open, SeparateWithPolygonalContour}, InvalidSelectionDir},
        {{cloud, open, SeparateWithPolygonalContour, 1.0, GVector3()}, InvalidSelectionDir},
        {{cloud, open, SeparateWithPolygonalContour, 1.0, GVector3::ZDir}, LineNotClosed},
        {{cloud, open, Separate::SeparationMethod(2), 1.0}, UnexpectedError},
    };
    for (const auto& [input, expected] : cases) EXPECT_EQ(Separate::Compute(input).ExitCode, expected);
}

TEST(SeparatePointsWithMultiline, HardInputLosesNoPoint) {
    const std::vector<HardInput::NamedLine> lines = HardInput::Lines();
    for (const auto& [cloudName, cloud] : HardInput::Clouds()) {
        for (const auto& [lineName, line] : lines) {
            for (const auto method : {SeparateAroundMultiline, SeparateWithPolygonalContour}) {
                // One input serves both methods: the tube uses the 0.5, the contour the direction.
                const auto [parts, code] = Separate::Compute({cloud, line, method, 0.5, GVector3::ZDir});
                // Any exit code is accepted here. Success must account for every point of the
                // cloud, and a failure must leave both parts empty.
                EXPECT_EQ(parts.InCloud.GetPointCount() + parts.OutCloud.GetPointCount(),
                          code == Success ? cloud.GetPointCount() : 0)
                    << cloudName << ", " << lineName;
            }
        }
    }
}

}  // namespace
}  // namespace kyl::Algo::Selection
