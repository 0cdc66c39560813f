/*
 * Checks the lens models, the completion of sensor sizes, the streams and the fits, for the most
 * part against numbers that can be worked out by hand. Records are written value by value into a
 * MemoryStream, whose Position has to go back to 0 before the code under test reads them. The last
 * test goes the other way round: it projects points through a known lens, and expects the fits to
 * find its coefficients again.
 */
#include "kyl/texture/CamInternalParams.h"

#include <gtest/gtest.h>

#include "kyl/foundation/Record.h"
#include "kyl/testing/MemoryStream.h"
#include "kyl/testing/QuietLog.h"
#include "kyl/texture/DistortionFit.h"
#include "kyl/texture/KylTextureMap.h"

namespace kyl::Texture {
namespace {

using Record::Write;
using Testing::MemoryStream;

// An offset from the middle of the image becomes a normalised coordinate by a factor of 36 / 24 =
// 1.5 in x and 1 in y. There is no distortion and no pixel size.
CamInternalParams Plain() {
    CamInternalParams lens;
    lens.FocalX = lens.FocalY = 24.0;
    lens.SensorWidth = 36.0;
    lens.SensorHeight = 24.0;
    return lens;
}

TEST(CamInternalParams, DistortsByEachModel) {
    CamInternalParams lens;
    lens.CentreX = 1.0;
    // With r² = 5 the numerator is 1 + 0.5 + 0.5 and the denominator 1 + 0.2 * 5, both 2.
    lens.K = {0.5, 0.1, 0, 0, 0, 0, 0};
    lens.Q[0] = 0.2;
    lens.P1 = 0.01;
    lens.P2 = 0.02;
    lens.T[0] = 0.2;
    lens.Skew = 0.3;
    double x, y;  // from the centre (1, 2): r² is 5, the radial factor 1, the tangential one 2
    lens.Distort(2.0, 2.0, x, y);
    // 13 is 2 * 2² + 5, with x from the origin. The factor of 2 doesn't reach the 0.08.
    EXPECT_DOUBLE_EQ(x, 0.02 * 13 * 2 + 0.08 + 1);
    EXPECT_DOUBLE_EQ(y, 0.01 * 13 * 2 + 0.16 + 2);
    lens.DistortOPENCV17(2.0, 2.0, x, y);
    // Now 7 is 2 * 1² + 5, with x from the centre, and the factor covers both terms. The 0.6 is
    // the skew of 0.3 times a dy of 2.
    EXPECT_DOUBLE_EQ(x, (0.02 * 7 + 0.04) * 2 + 1 + 0.6);
    EXPECT_DOUBLE_EQ(y, (0.01 * 13 + 0.08) * 2 + 2);
    lens.Aspect = 2.0;
    // dx is 3 and dy, weighted by Aspect, is 4. The 1 in the expected x is the centre added back,
    // 43 is 2 * 9 + 25, and 33 is 2 * 4 + 25.
    lens.DistortLegacy(4.0, 2.0, x, y);  // r is 5, the radial factor 2
    EXPECT_DOUBLE_EQ(x, 6 + 1 + 0.12 + 0.02 * 43);
    EXPECT_DOUBLE_EQ(y, 4 + 0.24 + 0.01 * 33);
}

TEST(CamInternalParams, DistortsTextureCoordinates) {
    CamInternalParams lens = Plain();
    lens.PrincipalX = 3.6;
    lens.PrincipalY = 1.2;
    // r² is 0.5625 + 0.25 = 0.8125, and times 0.16 that is 0.13, hence the 1.13 below.
    lens.K[1] = 0.16;
    double u, v;
    lens.DistortFromUV(1.0, 1.0, u, v);  // normalised (0.75, 0.5)
    EXPECT_DOUBLE_EQ(u, 0.6 + 0.5 * 1.13);
    EXPECT_DOUBLE_EQ(v, 0.45 + 0.5 * 1.13);
    lens.Affinity = 0.1;  // the other model
    lens.DistortFromUV(1.0, 1.0, u, v);
    // Affinity adds a tenth of x to x, so 1.13 becomes 1.23.
    EXPECT_DOUBLE_EQ(u, 0.6 + 0.5 * 1.23);
    EXPECT_EQ(lens.GetInverseDistortion().K[1], -0.16);

    lens = Plain();
    // Without distortion the search doesn't even start.
    EXPECT_EQ(lens.ComputeMaxExtensionRadius(), 0.0);
    lens.K[0] = -0.19;  // shrinks 0.617 to 0.5
    EXPECT_DOUBLE_EQ(lens.ComputeMaxExtensionRadius(), 0.11);
    // With a factor of 0.1 no corner leaves the image, so the search runs to its limit.
    lens.K[0] = -0.9;
    EXPECT_DOUBLE_EQ(lens.ComputeMaxExtensionRadius(), 0.34);
}

TEST(CamInternalParams, FillsInTheSensor) {
    const struct {
        double Focal, Pixel, Width, Height;
        int Result;
    } cases[] = {{35, 0, 24, 0, 0},      {35, 0, 0, 18, 0},      {35, 0.006, 0, 0, 0},
                 {35, 0.006, 24, 18, 0}, {0, 0, 24, 0, 1},       {35, 0, 0, 0, 1},
                 {35, 0, 24, 17, 2},     {35, 0.006, 23, 18, 2}, {35, 0.006, 0, 17, 2}};
    // The image has 4000 by 3000 pixels, so what fits is 24 by 18 at 0.006. The cases give one
    // side, the pixel size alone, or all three; then too little; then sizes that contradict each
    // other.
    for (const auto& [focal, pixel, width, height, result] : cases) {
        CamInternalParams lens;
        lens.FocalX = focal, lens.PixelSize = pixel, lens.SensorWidth = width, lens.SensorHeight = height;
        EXPECT_EQ(lens.CheckParametersConsistency(4000, 3000, false), result) << pixel << " " << width << " " << height;
        // Where the check succeeds, the missing values must have been written, or these
        // comparisons would fail.
        EXPECT_EQ(lens.IsWidthConsistent(4000) && lens.IsHeightConsistent(3000), result == 0);
    }
    CamInternalParams lens;
    // The sensor is 24 by 18, so both scales give a focal length of 36, and the middle of the
    // image must land on the matrix's centre (0.6, 0.4).
    lens.FromIntrinsicMatrix({1.5, 0, 0.6, 0, 2, 0.4, 0, 0, 1}, 4000, 3000, 0.006);
    double u, v;
    lens.DistortFromUV(0.5, 0.5, u, v);
    EXPECT_DOUBLE_EQ(lens.FocalY, 36.0);
    EXPECT_DOUBLE_EQ(u, 0.6);
    EXPECT_DOUBLE_EQ(v, 0.4);
}

TEST(CamInternalParams, ReadsEveryVersion) {
    // Versions below 3 are converted on loading and wouldn't come back value by value; the next
    // test has one.
    for (std::int32_t version = 3; version <= 7; ++version) {
        SCOPED_TRACE(version);
        MemoryStream stream;
        CamInternalParams expected;
        // Gives each value the next number, 1, 2, 3 and so on, so that two values swapped by the
        // reader would show. What the version lacks is neither written nor changed in the expected
        // lens.
        auto put = [&, next = 0.0](int since, auto&... values) mutable {
            if (version >= since) (Write(stream, values = ++next), ...);
        };
        auto& e = expected;
        Write(stream, version);
        put(1, e.FocalX);
        // What the reader has to do before version 6; from then on the next line overwrites it.
        e.FocalY = e.FocalX;
        put(6, e.FocalY);
        put(1, e.SensorWidth, e.SensorHeight, e.PixelSize, e.Aspect, e.PrincipalX, e.PrincipalY, e.CentreX, e.CentreY);
        for (double& k : e.K) put(1, k);
        put(4, e.Q[0], e.Q[1], e.Q[2]);
        put(1, e.P1, e.P2);
        put(4, e.T[0], e.T[1]);
        put(7, e.T[2], e.T[3]);
        Write(stream, e.Flag = true);
        put(3, e.HorizontalCoverage, e.VerticalCoverage, e.VerticalOffset);
        put(5, e.Skew);
        put(7, e.Affinity);

        stream.Position = 0;
        CamInternalParams read;
        // Must be gone after loading, also for versions that have no Affinity in the record.
        read.Affinity = 99.0;
        read.LoadFromExternalFile(stream, nullptr, nullptr);
        EXPECT_TRUE(read == expected);
        // Saving knows only versions 6 and 7, chosen by the global version of the stream.
        if (version < 6) continue;
        MemoryStream again;
        again.SetGlobalVersion(version == 6 ? 15 : 16);
        read.SaveInExternalFile(again, nullptr, nullptr);
        EXPECT_EQ(again.Bytes, stream.Bytes);
    }
}

TEST(CamInternalParams, OldRecordsDistortAsTheyDid) {
    MemoryStream stream;
    const std::array<double, 7> legacy = {0, 0, -0.09, 0, 0, 0, 0};
    // Version 2 has one focal length and ends with the flag. The aspect of 24 / 36 turns parts of
    // the height into parts of the width, in which the legacy radius counts.
    Write(stream, std::int32_t(2), 24.0, 36.0, 24.0, 0.006, 24.0 / 36.0, 0.0, 0.0, 0.0, 0.0, legacy, 0.0, 0.0, false);
    stream.Position = 0;
    CamInternalParams lens;
    lens.LoadFromExternalFile(stream, nullptr, nullptr);
    // Normalised radii are 1.5 times the legacy ones here, so the coefficient of r² is divided by
    // 2.25: -0.09 becomes -0.04.
    EXPECT_NEAR(lens.K[1], -0.04, 1e-9);
    double u, v;
    // The offsets are 0.4 and 0.45 * 24 / 36 = 0.3, which gives the 0.5.
    lens.DistortFromUV(0.9, 0.95, u, v);  // the legacy radius is 0.5
    EXPECT_NEAR(u, 0.5 + 0.4 * (1 - 0.09 * 0.25), 1e-9);
    EXPECT_FALSE(UpdateInternalParameterModel(Plain(), 30).HasDistortion());
}

TEST(CamInternalParams, DistortionTables) {
    CamInternalParams lens = Plain();
    lens.K[1] = 1.0 / 3.0;
    const auto table = lens.GetDistortionTable(KylTextureMap(), -1);
    ASSERT_EQ(table.Entries.size(), 7u);
    // The map has no points, so -1 means 7 entries with a step of 3.6. At 7.2 the radius is 0.2,
    // and the shift 0.2² / 3 * 36 = 0.48.
    EXPECT_EQ(table.Entries[2], (std::array{7.2, 0.48, 0.0}));
    EXPECT_EQ(lens.GetDistortionTable(KylTextureMap(), 3).Entries[1], (std::array{8.5, 0.669, 0.0}));

    MemoryStream plain, extended, unmarked;
    table.SaveInFile(plain, nullptr, nullptr);
    // Version 2 has no word for the layout, but one more byte after the count. The nines stand
    // where the reader has to skip.
    Write(extended, std::uint8_t(2), 123456.0f, std::int32_t(7), std::uint8_t(9));
    for (const auto& entry : table.Entries) {
        Write(extended, entry, std::int32_t(9), entry[0] > 10.0);
        if (entry[0] > 10.0) Write(extended, 9.0, 9.0, 9.0);
    }
    Write(unmarked, std::uint8_t(1), 123456.5f, std::int32_t(0));
    CamInternalParams::DistortionLine read;
    // The same object is read into twice, so the second table must replace the first, not follow
    // it.
    for (MemoryStream* const stream : {&plain, &extended}) {
        stream->Position = 0;
        read.LoadFromFile(*stream, nullptr, nullptr);
        EXPECT_EQ(read.Entries, table.Entries);
        EXPECT_EQ(stream->Position, stream->Bytes.size());
    }
    const Testing::QuietLog quiet;
    unmarked.Position = 0;
    EXPECT_THROW(read.LoadFromFile(unmarked, nullptr, nullptr), Exception::E_InconsistentValue);
}

TEST(DistortionFit, FindsTheLensThatMadeThePoints) {
    KylTextureMap map;
    map.SetExternalParams({});
    CamInternalParams& truth = map.GetInternalParams() = Plain();
    truth.K = {0, 0.05, -0.02, 0, 0, 0, 0};
    // A grid of 7 by 7 at distance 1, up to 0.6 and 0.45 from the axis, which lies within the 0.75
    // and 0.5 that the image covers.
    for (int i = 0; i < 49; ++i) {
        auto* const point = new KylTexRefPoint;
        point->Point = {(i % 7 - 3) * 0.2, (i / 7 - 3) * 0.15, -1.0};
        double uv[2];
        ASSERT_TRUE(map.ProjectPtToImage(point->Point, uv, 0, true));
        point->ImagePoint = {uv[0], uv[1], 0.0};
        map.AddRefPoint(point);
    }
    std::vector<distoUV> table;
    map.GetSimpleUVTableFromUserPoints(table);
    CamInternalParams light = Plain(), fromPoints = Plain(), full = Plain();
    // A wrong start: the fit has to bring P1 back to exactly 0, not just near it.
    fromPoints.P1 = 0.3;
    EXPECT_TRUE(ComputeDistortionFromUVTableLite(table, light));
    const std::vector points(map.GetRefPointTable().begin(), map.GetRefPointTable().end());
    EXPECT_LT(ComputeDistortionFromUVTable(points, fromPoints, {}), 1e-9);
    for (const CamInternalParams& lens : {light, fromPoints}) {
        EXPECT_NEAR(lens.K[2], -0.02, 1e-9);
        EXPECT_EQ(lens.P1, 0.0);
    }

    truth.P2 = 0.01;
    truth.CentreY = 0.03;
    // Keeps the pinhole positions and moves the targets to where the changed lens shows them.
    for (distoUV& sample : table) truth.DistortFromUV(sample.U, sample.V, sample.TargetU, sample.TargetV);
    // Six samples are too few for the full fit, and a lens that already matches the table also
    // gives false.
    EXPECT_FALSE(ComputeDistortionFromUVTable({table.begin(), table.begin() + 6}, full));
    EXPECT_FALSE(ComputeDistortionFromUVTable(table, truth));
    EXPECT_TRUE(ComputeDistortionFromUVTable(table, full));
    EXPECT_NEAR(full.K[1], 0.05, 1e-6);
    EXPECT_NEAR(full.P2, 0.01, 1e-6);
    EXPECT_NEAR(full.CentreY, 0.03, 1e-6);
}

}  // namespace
}  // namespace kyl::Texture
