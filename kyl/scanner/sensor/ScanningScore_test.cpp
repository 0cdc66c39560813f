/*
 * Checks the quality formula at its extremes, and the stored form byte by byte, including the
 * older version and damaged input.
 */
#include "kyl/scanner/sensor/ScanningScore.h"

#include <gtest/gtest.h>

#include "kyl/foundation/Exceptions.h"
#include "kyl/testing/MemoryStream.h"

namespace kyl::Scanner {
namespace {

using Testing::MemoryStream;
using namespace std::string_literals;

TEST(ScanningScore, WeighsItsScores) {
    EXPECT_DOUBLE_EQ(ScanningScore(255, 255, 255, 0, 0).GetQuality(false), 1.0);
    // 255 + 255 + 0.3 * 255 = 586.5; score 3 alone gives 0.7 * 255 = 178.5.
    EXPECT_DOUBLE_EQ(ScanningScore(255, 255, 255, 0, 0).GetQuality(true), 586.5 / 765.0);
    EXPECT_DOUBLE_EQ(ScanningScore(0, 0, 0, 255, 0).GetQuality(true), 178.5 / 765.0);
    EXPECT_THROW(ScanningScore().GetScore(4), Exception::InvalidArgumentsException);
}

TEST(ScanningScore, ReadsBothVersions) {
    ScanningScore score;
    // Version 1: five bytes, with scores 10 to 40.
    MemoryStream old("\x01\x0A\x14\x1E\x28"s);
    EXPECT_EQ(score.BinRead(old), 0);
    EXPECT_EQ(score.GetScore(3), 40);
    EXPECT_EQ(score.GetMergeQuality(), 20);

    MemoryStream stream;
    EXPECT_EQ(score.BinSave(stream), 0);
    // The merge quality of 20 is stored low byte first. The s suffix keeps the zero byte in the
    // string.
    EXPECT_EQ(stream.Bytes, "\x02\x0A\x14\x1E\x28\x14\0"s);
    // Version 0, version 3, and a record that lacks its last byte.
    for (const auto& damaged :
         {"\0\x0A\x14\x1E\x28\x14\0"s, "\x03\x0A\x14\x1E\x28\x14\0"s, "\x02\x0A\x14\x1E\x28\x14"s}) {
        MemoryStream from(damaged);
        EXPECT_EQ(score.BinRead(from), 1);
    }
}

}  // namespace
}  // namespace kyl::Scanner
