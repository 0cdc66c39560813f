/*
 * Builds artificial scans whose ground is known point by point, runs Ground::Compute on them and
 * holds the result against that knowledge. Scene carries hills with a house and a tree and can
 * measure how far a mesh strays from them. The tests of halls, terraces and yards instead hand a
 * function of x and y to ShareFound, which scans it, extracts the ground and returns a ratio that
 * should be close to 1. AllOf supplies the common input, and a test changes single fields of it
 * before the call. The last tests feed meshes straight to GroundCraterDetection, without a cloud.
 */
#include "kyl/algo/surveying/ground/ExtractGroundFromCloud.h"

#include <gtest/gtest.h>

#include <cmath>
#include <numbers>
#include <optional>

#include "kyl/data/cloud/CloudRange.h"
#include "kyl/data/cloud/GCloud.h"
#include "kyl/data/surface/GPolyhedron.h"
#include "kyl/math/Matrix3x4.h"
#include "kyl/testing/Clouds.h"
#include "kyl/testing/HandledExceptions.h"
#include "kyl/testing/HardTrials.h"
#include "kyl/testing/MeshJudge.h"
#include "kyl/testing/Random.h"
#include "kyl/testing/Shapes.h"
#include "kyl/testing/StoppingGauge.h"

namespace kyl::Algo::Surveying {
namespace {

using namespace Testing;
using Ground = ExtractGroundFromCloud;
using Strategy = Ground::GroundExtractionStrategy;
using Meshing = Ground::MeshingStrategy;
using ExitCode = Ground::ExitCode;

constexpr Strategy Strategies[] = {Strategy::NoNoiseFilter, Strategy::NoiseElimination,
                                   Strategy::ExtendNoiseElimination};

// Hills over 20 by 20 with a house and a tree, placed anywhere.
struct Scene {
    // The slope of the hills is at most Amplitude / 8, so 1.0 gives 0.125, far below the 30
    // degrees (0.58) that AllOf allows. With 0.0 the terrain is a plane at height 100.
    double Amplitude;
    // Leads from the upright frame, in which Height is defined, to the frame of Cloud.
    Matrix3x4 Place;
    PointCloud Cloud;
    // Counts what the constructor puts on the terrain. Points that a test adds later through Add
    // aren't in it.
    std::size_t TerrainCount = 0;

    explicit Scene(double amplitude, const Matrix3x4& place = {}) : Amplitude(amplitude), Place(place) {
        Random random;
        // 30000 points on 400 square units are about 75 for each cell at step 1.
        for (int n = 0; n < 30000; ++n) {
            const double x = random.Number(0, 20), y = random.Number(0, 20);
            const bool isRoof = x > 3 && x < 9 && y > 11 && y < 17;
            // Every second point under the crown goes through to the ground and counts as terrain,
            // so the ground below the tree is still seen.
            const bool isCrown = std::hypot(x - 15, y - 14) < 2 && n % 2 == 0;
            // The offset comes on top of Height, so the roof follows the hills 4 above them
            // instead of being level.
            Add(x, y, random.Gaussian(0.01) + (isRoof ? 4.0 : isCrown ? random.Number(4, 10) : 0.0));
            TerrainCount += !isRoof && !isCrown;
        }
    }
    double Height(double x, double y) const { return 100.0 + Amplitude * std::sin(x / 8) * std::cos(y / 8); }
    // The offset is applied before Place, so it points up in the scene's own frame however the
    // cloud is turned.
    void Add(double x, double y, double above) { Cloud.AddPoint(Place * GPointDouble(x, y, Height(x, y) + above)); }
    // Signed and measured along the scene's own z, not at right angles to the surface. Negative
    // means below the terrain.
    double Above(const GPointDouble& placed) const {
        const GPointDouble p = Place.Inverse() * placed;
        return p.z - Height(p.x, p.y);
    }
    // Looks at the vertices, not at the insides of triangles. A mesh without vertices gives 0, so
    // a small result means something only next to a check that the extraction succeeded.
    double LargestError(const Mesh& mesh) const {
        double largest = 0.0;
        for (const MeshVertex* const v : mesh.Convert().Vertices)
            largest = std::max(largest, std::abs(Above(v->Position)));
        return largest;
    }
};

// Step 1, a slope of 30 degrees and z as up. The four flags at the end ask for the output clouds;
// input without them gets empty ones. The values go by position, so their order must match the
// fields of Input.
Ground::Input AllOf(const PointCloud& cloud, Strategy strategy, Meshing meshing = Meshing::OriginalCloudMeshing) {
    return {cloud, 1.0, Unit::Radian{std::numbers::pi / 6}, strategy, meshing, GVector3::ZDir, true, true, true, true};
}

// Leaves out GridCloud, which holds nodes of the grid rather than sorted points. With all clouds
// asked for, the sum must equal the size of the input, or points were lost or put in two clouds.
std::size_t SortedCount(const Ground::Output& out) {
    return out.GroundCloud.GetPointCount() + out.NonGroundCloud.GetPointCount() + out.ExcludedCloud.GetPointCount();
}

TEST(ExtractGroundFromCloud, TellsTerrainFromWhatStandsOnIt) {
    Matrix3x4 onMap = Random(3).Motion();
    // Replaces the shift of the motion but keeps its turn. Near 5'400'000 a float moves in steps
    // of 0.5, so coordinates rounded to float would miss the bound of 0.06 below.
    onMap.t = {2'600'000, 5'400'000, 300};
    for (const Scene& scene : {Scene(1.0), Scene(0.0), Scene(1.0, onMap)}) {
        for (const Strategy strategy : Strategies) {
            SCOPED_TRACE(testing::Message() << scene.Amplitude << ' ' << scene.Place.t.x << ' ' << int(strategy));
            Ground::Input input = AllOf(scene.Cloud, strategy);
            // Up has to turn with the scene, or the hills would be judged along a slanting axis.
            input.VectorDirection = scene.Place * GVector3::ZDir;
            const auto [out, code] = Ground::Compute(input);
            ASSERT_EQ(code, ExitCode::Success);
            EXPECT_GT(out.GroundCloud.GetPointCount(), 0.95 * scene.TerrainCount);
            // A limit of 1 lies far above the noise of 0.01 and far below the roof and the crown,
            // which begin at 4.
            EXPECT_EQ(Clouds::PointsOf(out.GroundCloud, [&](auto& p) { return scene.Above(p) > 1; }).size(), 0u);
            EXPECT_EQ(SortedCount(out), scene.Cloud.GetPointCount());
            // At step 1 the scene has about 400 cells, so most nodes must have found a height,
            // also under the house.
            EXPECT_GT(out.GridCloud.GetPointCount(), 350u);
            // Six times the noise. A single vertex left on the roof would give about 4.
            EXPECT_LT(scene.LargestError(out.Mesh), 0.06);
            ExpectSound(out.Mesh);
        }
    }
}

TEST(ExtractGroundFromCloud, ExcludesPointsBelowTheGround) {
    for (const double y : {7.0, 0.3}) {  // the second pit reaches the border of the mesh
        Scene scene(1.0);
        // One stray point 2.5 below the hills. It is added after the count was taken, so
        // TerrainCount stays the number of true terrain points.
        scene.Add(12.3, y, -2.5);
        for (const Strategy strategy : Strategies) {
            const auto [out, code] = Ground::Compute(AllOf(scene.Cloud, strategy));
            ASSERT_EQ(code, ExitCode::Success);
            const bool filters = strategy != Strategy::NoNoiseFilter;
            // Unfiltered, the mesh must go down to the stray point, and the error is its depth.
            // Filtered, the point must leave no trace.
            EXPECT_NEAR(scene.LargestError(out.Mesh), filters ? 0.0 : 2.5, 0.06);
            EXPECT_EQ(out.ExcludedCloud.GetPointCount(), filters ? 1u : 0u);
            // Compares two truths, so the unfiltered run has to lose ground. At 30 degrees the
            // crater is 2.5 / 0.58 = 4.3 in radius and covers about 59 of the 400 square units, or
            // some half of that at the border: more than the 5% allowed.
            EXPECT_EQ(out.GroundCloud.GetPointCount() > 0.95 * scene.TerrainCount, filters);
        }
    }
}

TEST(ExtractGroundFromCloud, FollowsGroundThatIsSteeperThanTheSlope) {
    // Each terrain has places steeper than the 0.58 per unit that 30 degrees allow: the hillside
    // rises by 0.82 per unit, the banks by 0.7, and the walls and terraces jump.
    const struct {
        const char* name;
        double (*height)(double x, double y);
    } terrains[] = {
        {"hillside", [](double x, double y) { return 0.8 * x + 0.2 * y; }},
        {"plateau behind a wall", [](double x, double) { return x < 50 ? 0.0 : 5.0; }},
        {"corner of a plateau with a house on it", [](double x, double y) { return x < 45 && y < 45 ? 5.0 : 0.0; }},
        {"block between kerbs",
         [](double x, double y) { return std::max(std::abs(x - 50), std::abs(y - 50)) < 38 ? 0.64 : 0.0; }},
        {"terraces", [](double x, double) { return 3.0 * std::floor(x / 10); }},
        {"terraces up to a corner", [](double x, double y) { return 3.0 * std::floor(std::min(x, y) / 10); }},
        {"quarry", [](double x, double y) { return std::clamp(std::hypot(x - 60, y - 60) - 20, 0.0, 15.0); }},
        {"fields between ditches",
         [](double x, double y) { return std::fmod(x, 49) < 2 || std::fmod(y, 49) < 2 ? -2.0 : 0.0; }},
        {"fields beside open land",
         [](double x, double y) {
             // Ditches 3 wide begin at 28 and 77 in both directions. None goes beyond x = 80, so
             // the open land there touches the last ditch directly.
             return x < 80 && (std::fmod(x + 21, 49) < 3 || std::fmod(y + 21, 49) < 3) ? -1.0 : 0.0;
         }},
        {"banks", [](double x, double) { return std::max(4.0 - 0.7 * std::abs(std::fmod(x, 20) - 10), 0.0); }},
    };
    for (const auto& terrain : terrains) {
        SCOPED_TRACE(terrain.name);
        // One level for the whole roof, taken at the middle of the house. On the hillside that is
        // 25 + 6 = 31, while the ground at the upper corner of the house reaches 29.
        const double roof = terrain.height(25, 25) + 6;
        Random random;
        PointCloud cloud;
        std::size_t groundCount = 0;
        for (int n = 0; n < 20000; ++n) {
            const double x = random.Number(0, 100), y = random.Number(0, 100);
            const bool isRoof = std::abs(x - 25) < 4 && std::abs(y - 25) < 4;
            groundCount += !isRoof;
            cloud.AddPoint({x, y, isRoof ? roof : terrain.height(x, y) + random.Gaussian(0.02)});
        }
        const auto isOnRoof = [&](const GPointDouble& p) {
            // Roof points carry no noise, so their height can be compared exactly. The square
            // keeps out terrain elsewhere.
            return p.z == roof && std::abs(p.x - 25) < 4 && std::abs(p.y - 25) < 4;
        };
        // NoNoiseFilter stays out, since the bare envelope doesn't follow ground steeper than the
        // slope.
        for (const Strategy strategy : {Strategy::NoiseElimination, Strategy::ExtendNoiseElimination}) {
            const auto [out, code] = Ground::Compute(AllOf(cloud, strategy));
            ASSERT_EQ(code, ExitCode::Success);
            EXPECT_GT(double(out.GroundCloud.GetPointCount()), 0.95 * double(groundCount));
            EXPECT_EQ(Clouds::PointsOf(out.GroundCloud, isOnRoof).size(), 0u);
        }
    }
}

TEST(ExtractGroundFromCloud, LeavesOutLowBushesOnSlopes) {
    Random random;
    PointCloud cloud;
    // Height above the tilted plane along z, as the bushes are added along z too.
    const auto above = [](const GPointDouble& p) { return p.z - 0.8 * p.x - 0.2 * p.y; };
    for (int n = 0; n < 10000; ++n) {
        const double x = random.Number(0, 40), y = random.Number(0, 40);
        // Every tenth point belongs to a bush 0.45 up, which makes 1000 bush points and 9000 of
        // ground.
        cloud.AddPoint({x, y, 0.8 * x + 0.2 * y + (n % 10 ? 0.0 : 0.45) + random.Gaussian(0.01)});
    }
    const auto [out, code] = Ground::Compute(AllOf(cloud, Strategy::NoiseElimination));
    ASSERT_EQ(code, ExitCode::Success);
    // Bush points taken for ground count here as well, which is why the next check limits them.
    EXPECT_GT(out.GroundCloud.GetPointCount(), 8800u);
    // 0.3 parts the ground, with its noise of 0.01, from the bushes at 0.45. Up to 199 of the 1000
    // may slip through.
    EXPECT_LT(Clouds::PointsOf(out.GroundCloud, [&](auto& p) { return above(p) > 0.3; }).size(), 200u);
}

// What a scan meets at one spot. It has nothing to do with the member Place of Scene, which is a
// matrix.
struct Place {
    double Height;
    bool IsGround;
};

// The number of points that are taken for ground, against that of those that are; with at(x, y) an optional Place.
double ShareFound(double side, double noise, const auto& at, Unit::Radian slope = {std::numbers::pi / 6}) {
    Random random;
    PointCloud cloud;
    double groundCount = 0.0;
    for (int n = 0; n < 20000; ++n) {
        const double x = random.Number(0, side), y = random.Number(0, side);
        const std::optional<Place> place = at(x, y);
        // Nothing is added for such a spot, so the cloud has a real gap there and fewer than 20000
        // points.
        if (!place) continue;
        cloud.AddPoint({x, y, place->Height + random.Gaussian(noise)});
        groundCount += place->IsGround;
    }
    Ground::Input input = AllOf(cloud, Strategy::NoiseElimination);
    // With a side of 120 there are about 1.4 points per square unit, and a cell of 2 by 2 gets 5
    // or 6 of them.
    input.Step = 2.0;
    input.AngleRad = slope;
    const auto [out, code] = Ground::Compute(input);
    // An ASSERT can't be used in a function that returns a value, so after a failure the ratio is
    // still worked out.
    EXPECT_EQ(code, ExitCode::Success);
    // A ratio of counts: lost ground pulls it below 1, a roof taken for ground pushes it above. A
    // hall of 60 by 60 on 120 by 120 would give 20000 / 15000 = 1.33. Errors of both kinds can
    // cancel out, and a scene needs some ground, or this divides by zero.
    return double(out.GroundCloud.GetPointCount()) / groundCount;
}

TEST(ExtractGroundFromCloud, TellsWideHallsFromMounds) {
    const struct {
        const char* name;
        bool isGround;
        double (*height)(double x, double y);  // above a gentle slope, in a square
        // Cases that end before these fields get these values; the side is that of the square,
        // centred in a scan of 120.
        double noise = 0.02, side = 60;
    } cases[] = {
        {"hall", false, [](double, double) { return 5.0; }},
        {"hall in a noisy scan", false, [](double, double) { return 5.0; }, 0.25},
        {"crossing halls", false,
         [](double x, double y) { return std::min(std::abs(x - 30), std::abs(y - 30)) < 12 ? 5.0 : 0.0; }},
        {"courtyard", false,
         [](double x, double y) { return std::max(std::abs(x - 30), std::abs(y - 30)) < 12 ? 0.0 : 3.0; }},
        {"halls nearly everywhere", false,
         [](double x, double y) {
             // Two lanes 6 wide cross between four halls, with equal heights on the diagonals.
             // With the rim of 2 around the square of 116, only about 16% of the scan is ground.
             const bool isLane = std::min(std::abs(x - 30), std::abs(y - 30)) < 3;
             return isLane ? 0.0 : (x < 30) == (y < 30) ? 5.0 : 7.0;
         },
         0.02, 116},
        {"hall with lean-tos", false,
         [](double x, double y) {
             // The main roof comes down from 17 to 10.3 at 18 from the ridge. The flat lean-tos at
             // 6 go on from there to 26, along the middle 40 of its length.
             const double fromRidge = std::abs(y - 30);
             return fromRidge < 18 ? 17 - 0.37 * fromRidge : fromRidge < 26 && std::abs(x - 30) < 20 ? 6.0 : 0.0;
         }},
        {"church with aisles", false,
         [](double, double y) {
             // The nave falls from 21 to 16.2, the roof drops by 5 to 11.2 at its wall, and the
             // aisles end at 4.8.
             const double fromRidge = std::abs(y - 30);
             return fromRidge < 28 ? (fromRidge < 12 ? 21 : 16) - 0.4 * fromRidge : 0.0;
         },
         0.02, 80},
        {"terraced hill", true,
         [](double x, double y) { return 1.8 * std::min(4.0, std::ceil((30 - std::hypot(x - 30, y - 30)) / 5)); }},
        {"mound with a ramp", true, [](double x, double) { return std::min(5.0, 0.25 * x); }},
    };
    for (const auto& c : cases) {
        SCOPED_TRACE(c.name);
        const auto at = [&](double x, double y) -> std::optional<Place> {
            // The cases are written around the middle (30, 30), and the shift by 30 brings that to
            // the middle of the scan.
            const double height =
                std::max(std::abs(x - 60), std::abs(y - 60)) < c.side / 2 ? c.height(x - 30, y - 30) : 0.0;
            // Within a hall's square, spots of height 0 such as lanes and courtyards are ground
            // too. The exact comparison works because the cases return a plain 0.0 there, and the
            // gentle slope is added apart from it.
            return Place{0.05 * x + height, c.isGround || height == 0.0};
        };
        EXPECT_NEAR(ShareFound(120, c.noise, at), 1.0, 0.02);
    }
}

TEST(ExtractGroundFromCloud, TellsRoofsWithGroundUpToThem) {
    const struct {
        const char* name;
        Place (*at)(double x, double y);
    } cases[] = {
        {"low hall beside a higher one, with a bank against its wall",
         [](double x, double y) {
             // Two roofs in one block: 3.8 high up to y = 72, and 9 high behind.
             if (std::abs(x - 60) < 30 && y > 35 && y < 85) return Place{y > 72 ? 9.0 : 3.8, false};
             // The bank starts at y = 28.4 and reaches 3.3 at the wall, only 0.5 below the low
             // roof. Without the limit on y it would go on rising behind the halls.
             return Place{std::abs(x - 45) < 5 && y < 60 ? std::max(3.3 - 0.5 * (35 - y), 0.0) : 0.0, true};
         }},
        {"pitched roofs on a slope",
         [](double x, double y) {
             // Position relative to the middle of the nearest house; the houses are 16 wide and
             // repeat every 40.
             const double u = std::fmod(x, 40) - 20, v = std::fmod(y + 0.5, 40) - 20;
             if (std::max(std::abs(u), std::abs(v)) > 8) return Place{0.25 * x, true};
             // x - u is the middle of the house, so the roof doesn't tilt with the slope. The
             // eaves are 3.5 above the ground at the middle, which is 5.5 above it at the lower
             // wall but only 1.5 at the upper one.
             return Place{0.25 * (x - u) + 3.5 + 0.7 * (8 - std::abs(u)), false};
         }},
    };
    for (const auto& c : cases) {
        SCOPED_TRACE(c.name);
        const auto at = [&](double x, double y) { return std::optional(c.at(x, y)); };
        EXPECT_NEAR(ShareFound(120, 0.02, at), 1.0, 0.04);
    }
}

TEST(ExtractGroundFromCloud, KeepsTerracesBetweenWallsAndHouses) {
    const auto at = [](double x, double y) -> std::optional<Place> {
        // Comes first, so that the house also covers the strip from x = 95 to 100.
        if (y > 60 && x > 20 && x < 100) return Place{18.0, false};
        // At x = 95 this ground is 4.75 high and the terrace 5.5. That step of 0.75 is the one low
        // way onto the terrace; its other sides are a drop of 5.5 and the house.
        if (x > 95) return Place{0.19 * (120 - x), true};  // up to a kerb below the terrace
        return Place{x > 25 && y > 48 && y < 60 ? 5.5 : 0.0, true};
    };
    EXPECT_NEAR(ShareFound(120, 0.02, at), 1.0, 0.03);
}

TEST(ExtractGroundFromCloud, KeepsAYardWithAPitBetweenHouses) {
    const auto at = [](double x, double y) -> std::optional<Place> {
        // Distance in squares, not circles: equal values form a square around (60, 60).
        const double fromMiddle = std::max(std::abs(x - 60), std::abs(y - 60));
        const bool isShed = fromMiddle < 30 && std::fmod(x, 20) < 8 && std::fmod(y, 20) < 8;
        // The houses form a closed ring 7 wide, so no open way links the yard to the ground
        // outside. The limit of 7 cuts back the shed in the middle to keep it clear of the pit,
        // which ends at 6.
        if ((fromMiddle > 38 && fromMiddle < 45) || (isShed && fromMiddle > 7)) return Place{12.0, false};
        return Place{fromMiddle < 6 ? -4.0 : 0.0, true};
    };
    EXPECT_NEAR(ShareFound(120, 0.02, at), 1.0, 0.02);
}

TEST(ExtractGroundFromCloud, TellsHallsThatTheScanCutsFromPlateaus) {
    const auto everywhere = [](double, double) { return true; };
    const struct {
        const char* name;
        bool isGround;
        double (*height)(double x, double y);
        bool (*isScanned)(double x, double y);
    } cases[] = {
        {"hall in a corner", false, [](double x, double y) { return x < 50 && y < 50 ? 6.0 : 0.0; }, everywhere},
        {"hall at the border, half hidden", false,
         [](double x, double y) { return std::abs(x - 60) < 40 && y < 30 ? 6.0 : 0.0; },
         [](double x, double y) { return std::abs(x - 60) > 25 || std::abs(y - 35) > 15; }},
        {"gabled hall, cut along its ridge", false,
         [](double x, double y) { return std::abs(x - 60) < 30 && y < 20 ? 11.0 - 0.25 * y : 0.0; }, everywhere},
        {"row of houses at the border", false,
         [](double x, double y) { return (y < 14) * (std::fmod(x, 14) < 7 ? 6.0 : 9.0); }, everywhere},
        {"row of houses along a slanting border", false,
         [](double x, double y) { return x + y > 90                        ? 0.0
                                         : std::fmod(x - y + 240, 24) < 12 ? 8.0
                                                                           : 11.0; },
         [](double x, double y) { return x + y > 80; }},
        {"halls in all corners", false,
         [](double x, double y) { return std::min(std::abs(x - 60), std::abs(y - 60)) < 7 ? 0.0 : 4.5; }, everywhere},
        {"plateau with steep banks", true,
         [](double x, double y) {
             // The banks rise from 45 to 38.75 from the middle, by 0.8 per unit or 39 degrees,
             // steeper than the slope given.
             return std::clamp(0.8 * (45 - std::max(std::abs(x - 60), std::abs(y - 60))), 0.0, 5.0);
         },
         everywhere},
        {"land around pits", true,
         [](double x, double y) {
             // Four pits 36 wide leave strips of land 24 wide between them. Both the pits and the
             // land count as ground.
             return std::max(std::abs(std::fmod(x, 60) - 30), std::abs(std::fmod(y, 60) - 30)) < 18 ? -3.0 : 0.0;
         },
         everywhere},
        {"field in a corner, between deep ditches", true,
         [](double x, double y) { return std::clamp(2.0 * (std::abs(std::max(x, y) - 47) - 3.2), -2.8, 0.0); },
         everywhere},
        {"field in a corner, between sunken lanes", true,
         [](double x, double y) {
             // The lane follows max + 0.1 min = 50, so it runs at a slant: at x = 50 along one
             // border, at about 45.5 where both arms meet. Its bed is 5 wide, and the banks climb
             // 4 within 1.
             const double fromMiddle = std::abs(std::max(x, y) + 0.1 * std::min(x, y) - 50);
             return std::clamp(4.0 * (fromMiddle - 3.5), -4.0, 0.0);
         },
         everywhere},
    };
    for (const auto& c : cases) {
        SCOPED_TRACE(c.name);
        const auto at = [&](double x, double y) -> std::optional<Place> {
            if (!c.isScanned(x, y)) return std::nullopt;
            const double height = c.height(x, y);
            return Place{height, c.isGround || height == 0.0};
        };
        EXPECT_NEAR(ShareFound(120, 0.02, at), 1.0, 0.03);
    }
}

TEST(ExtractGroundFromCloud, TellsFieldsFromHallsWhateverTheSlope) {
    const struct {
        double degrees, width, depth;  // of the gaps
        bool isGround;                 // what lies between them
        double water = 0.0;            // the width in their middle that gives no points
    } cases[] = {{20, 3, 1.4, true}, {30, 2, 1.5, true}, {30, 10, 2, true, 6}, {45, 6, 3.5, false}};
    for (const auto& c : cases) {
        // For a gap of 10 with water of 6, the points from 2 to 8 are missing and a strip of 2
        // stays on either side. A width of 0 never matches.
        const auto isWater = [&](double t) { return std::abs(std::fmod(t, 40) - c.width / 2) < c.water / 2; };
        const auto at = [&](double x, double y) -> std::optional<Place> {
            if (isWater(x) || isWater(y)) return std::nullopt;
            const bool isGap = std::fmod(x, 40) < c.width || std::fmod(y, 40) < c.width;
            return Place{isGap ? 0.0 : c.depth, c.isGround || isGap};
        };
        // Gaps begin at 0, 40, 80 and 120, so a side of 123 puts one behind the last field as
        // well.
        EXPECT_NEAR(ShareFound(123, 0.02, at, {c.degrees * std::numbers::pi / 180}), 1.0, 0.05);
    }
}

TEST(ExtractGroundFromCloud, MeasuresTheNoiseOfASparseScan) {
    Random random;
    PointCloud cloud;  // no point lies near a node
    // 0.25 and 0.5 are exact in binary, so each loop runs exactly 40 times and the cloud has 1600
    // points.
    for (double x = 0.25; x < 20; x += 0.5)
        for (double y = 0.25; y < 20; y += 0.5) cloud.AddPoint({x, y, random.Gaussian(0.01)});
    EXPECT_GT(Ground::Compute(AllOf(cloud, Strategy::NoiseElimination)).Output.GroundCloud.GetPointCount(), 1400u);
}

// Cells far from a road see one of its points each, or two, and these say nothing about noise.
TEST(ExtractGroundFromCloud, MeasuresTheNoiseBesideWideGaps) {
    PointCloud cloud;
    Random random;
    for (int n = 0; n < 3000; ++n) cloud.AddPoint({random.Number(0, 100), random.Number(0, 5), random.Gaussian(0.02)});
    // A lattice 5 apart, far wider than the step of 1, from y = 10 to 80. The division n / 20 is
    // meant to drop the remainder: it numbers the rows.
    for (int n = 0; n < 300; ++n) cloud.AddPoint({5.0 * (n % 20), 10.0 + 5.0 * (n / 20), random.Gaussian(0.02)});
    const auto [out, code] = Ground::Compute(AllOf(cloud, Strategy::NoiseElimination));
    EXPECT_EQ(code, ExitCode::Success);
    // Of 3300 points 500 may be missing: even without the 300 sparse ones, nearly the whole road
    // has to be found.
    EXPECT_GT(out.GroundCloud.GetPointCount(), 2800u);
}

TEST(ExtractGroundFromCloud, MeshesTheGridOrRefinesWithoutAnyCloud) {
    const Scene scene(1.0);
    for (const Meshing meshing : {Meshing::GridMeshing, Meshing::RefineMesh}) {
        // The negative step must be accepted. The flags for the clouds are left out, so refining
        // has to do without a ground cloud from the caller.
        const auto [out, code] =
            Ground::Compute({scene.Cloud, -1.0, Unit::Radian{0.5}, Strategy::NoiseElimination, meshing});
        ASSERT_EQ(code, ExitCode::Success);
        EXPECT_EQ(SortedCount(out) + out.GridCloud.GetPointCount(), 0u);
        EXPECT_LT(scene.LargestError(out.Mesh), meshing == Meshing::GridMeshing ? 0.15 : 0.05);
        // The hills add less than 1% to the 400 of their outline. A mesh that climbed the house
        // would gain about 96 from walls 24 round and 4 high.
        EXPECT_NEAR(out.Mesh.ComputeSurface(), 400.0, 20.0);
        const double x = out.Mesh.Convert().Vertices[100]->Position.x;
        // Nodes lie on whole numbers at this step, while points of the cloud practically never do,
        // so one vertex tells which of the two the mesh was made of.
        EXPECT_EQ(std::abs(x - std::round(x)) < 1e-5, meshing == Meshing::GridMeshing);
    }
}

TEST(ExtractGroundFromCloud, RefinesExactPointsNoFurtherThanNoisyOnes) {
    Random random;
    PointCloud cloud;
    for (int n = 0; n < 2000; ++n) {
        const double x = random.Number(0, 18), y = random.Number(0, 18);
        cloud.AddPoint({x, y, 100.0 + 2.0 * std::sin(x / 8) * std::cos(y / 8)});
    }
    const auto [out, code] =
        Ground::Compute({cloud, 0.4, Unit::Radian{0.5}, Strategy::NoiseElimination, Meshing::RefineMesh});
    ASSERT_EQ(code, ExitCode::Success);
    // A triangulation of n points has just under 2n triangles, so more than that would mean
    // refining beyond the points themselves.
    EXPECT_LT(out.Mesh.GetTriangleCount(), 2 * cloud.GetPointCount());
}

TEST(ExtractGroundFromCloud, RefusesWrongInputAndStops) {
    const PointCloud cloud = Clouds::InCube(500, 5.0), none;
    const auto codeWith = [&](const auto& change) {
        Ground::Input input = AllOf(cloud, Strategy::NoNoiseFilter);
        change(input);
        const auto [out, code] = Ground::Compute(input);
        // Checked for each input that passes here: a mesh comes back exactly when the code is
        // Success.
        EXPECT_EQ(out.Mesh.IsEmpty(), code != ExitCode::Success);
        return code;
    };
    // The angle is wrong as well, which fixes the order: the empty cloud is reported first.
    EXPECT_EQ(Ground::Compute({none, 1.0, Unit::Radian{-1.0}}).ExitCode, ExitCode::EmptyCloud);
    // Just below 0, just above a right angle (1.5708), and NaN, which fails every comparison and
    // so gets past a check written as "too small or too large".
    for (const double angle : {-1e-9, 1.571, double(NAN)})
        EXPECT_EQ(codeWith([&](auto& in) { in.AngleRad.Value = angle; }), ExitCode::InvalidAngle);
    // The tiny steps ask for more nodes than could be held, and the square of 1e-300 is rounded to
    // zero.
    for (const double step : {0.0, 1e-9, 1e-300, double(NAN)})
        EXPECT_EQ(codeWith([&](auto& in) { in.Step = step; }), ExitCode::NoGroundGrid);
    // AllOf was given NoNoiseFilter above, and refining isn't offered together with it.
    EXPECT_EQ(codeWith([](auto& in) { in.meshingStrategy = Meshing::RefineMesh; }), ExitCode::IncompatibleStrategies);
    EXPECT_EQ(codeWith([](auto& in) { in.VectorDirection.z = 2; }), ExitCode::InvalidDirection);
    // A length that is off by rounding still counts as 1, and a direction that points down is
    // accepted.
    EXPECT_EQ(codeWith([](auto& in) { in.VectorDirection.z = -1 - 1e-12; }), ExitCode::Success);

    const HandledExceptions handled;
    StoppingGauge gauge;
    // A stop asked for through the gauge comes back as a code, with an empty mesh, and not as an
    // exception.
    EXPECT_EQ(codeWith([&](auto& in) { in.ProgressBar = &gauge; }), ExitCode::InternalError);
}

TEST(ExtractGroundFromCloud, TakesHardInput) {
    OnHardClouds([](PointCloud& cloud, const HardCase& c) {
        for (const Strategy strategy : Strategies) {
            Ground::Input input = AllOf(cloud, strategy);
            // Tied to the size of the case, so tiny and huge clouds get grids with similar numbers
            // of nodes.
            input.Step = 0.1 * c.size;
            const auto [out, code] = Ground::Compute(input);
            // Hard clouds may be refused with another code, but none may end in an internal error.
            EXPECT_NE(code, ExitCode::InternalError);
            if (code != ExitCode::Success) continue;
            c.ExpectSound(out.Mesh);
            EXPECT_EQ(SortedCount(out), cloud.GetPointCount());
        }
    });
}

TEST(GroundCraterDetection, TakesHardInput) {
    OnHardMeshes([](Mesh& mesh, const HardCase&) {
        std::vector<Data::Primitive::VertexBase> craters;
        const short result = mesh.Convert().GroundCraterDetection(craters, std::numbers::pi / 3);
        // Callers may rely on either sign: craters are listed exactly when the result isn't None.
        EXPECT_EQ(craters.empty(), result == GPolyhedron::CraterResult::None);
    });
}

TEST(GroundCraterDetection, RemovesPitsAndLeavesPeaks) {
    using Found = GPolyhedron::CraterResult;
    // One node of a flat sheet is moved. At -0.3 the sides slope by 17 degrees and it stays, at -5
    // by 79 degrees and it goes, and a peak just as steep stays. At x = 1 the neighbours of the
    // pit lie on the border.
    const struct {
        double x, height;
        short result;
    } cases[] = {{4, 0, Found::None},
                 {4, 5, Found::None},
                 {4, -0.3, Found::None},
                 {4, -5, Found::Removed},
                 {1, -5, Found::AtBorder}};
    for (const auto& c : cases) {
        GPolyhedron mesh = Shapes::Sheet(8, 8, [&](double x, double y) { return x == c.x && y == 4 ? c.height : 0.0; });
        std::vector<Data::Primitive::VertexBase> craters;
        EXPECT_EQ(mesh.GroundCraterDetection(craters, std::numbers::pi / 3), c.result);
        ExpectSound(mesh);
        ASSERT_EQ(craters.size(), c.result == Found::None ? 0u : 1u);
        // The sheet has 9 by 9 nodes, and a crater's vertex is taken out in both cases, Removed
        // and AtBorder.
        EXPECT_EQ(mesh.Vertices.size(), 81 - craters.size());
        if (craters.empty()) continue;
        EXPECT_EQ(craters[0].Position, GPointDouble(c.x, 4, -5));
        // The colour carries a length: that from the pit to a diagonal node, measured flat. With
        // the depth it would be about 5.2.
        EXPECT_NEAR(craters[0].Colour.GetValueFloat(), std::sqrt(2.0), 1e-6);
        // The area is that of the flat sheet again, so the hole was closed. A gap would make it
        // smaller, a remaining pit larger.
        EXPECT_NEAR(mesh.GetSurface(), 64.0, 1e-9);
    }
}

}  // namespace
}  // namespace kyl::Algo::Surveying
