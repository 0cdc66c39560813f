/*
 * Writes small placement files, loads them and checks both the exit code and the matrix, by moving
 * a point with it. Damaged copies and paths that can't be read follow.
 */
#include "kyl/io/alignment/MatFile.h"

#include <gtest/gtest.h>

#include "kyl/testing/DamagedFiles.h"
#include "kyl/testing/Near.h"
#include "kyl/testing/QuietLog.h"
#include "kyl/testing/TempFolder.h"

namespace kyl::IO::Alignment {
namespace {

using namespace Testing;
using Code = MatFile::ExitCodeLoad;

TEST(MatFile, GivesItsMatrixOrTheIdentity) {
    const TempFolder folder;
    const std::string path = folder / "scan.mat";
    const std::pair<const char*, Code> lastLines[] = {
        {"", Code::TooFewLines},
        {"0 0 1\n30\n", Code::TooFewNumbers},
        {"0 0 one 30\n", Code::TooFewNumbers},
        {"0 0 1 nan\n", Code::TooFewNumbers},
        {"0 0 1 3e1\nand more", Code::Success},
    };
    for (const auto& [last, expected] : lastLines) {
        // The empty line and the nines are the two titles; 99 is ignored. With a good last line
        // (1, 2, 3) goes to (-2 + 10, 1 + 20, 3 + 30) = (8, 21, 33).
        WriteText(path, std::string("\n9 9 9 9\n0 -1 0 10 99\r\n 1\t0 0 +20\n") + last);
        const auto [matrix, exitCode] = MatFile::Load({path});
        EXPECT_EQ(exitCode, expected) << last;
        ExpectNear(matrix * GPointDouble(1, 2, 3),
                   expected == Code::Success ? GPointDouble(8, 21, 33) : GPointDouble(1, 2, 3));
    }
    // The path still holds the last case, the good one. Damage may give any code but Failure,
    // which stands for an exception.
    ForEachDamage(path,
                  [](const std::string& damaged) { EXPECT_NE(MatFile::Load({damaged}).ExitCode, Code::Failure); });

    const QuietLog quiet;
    EXPECT_EQ(MatFile::Load({folder / "missing"}).ExitCode, Code::NoSuchFile);
    EXPECT_EQ(MatFile::Load({folder.Path()}).ExitCode, Code::ImpossibleToOpenFile);
    // The name is too long for common file systems, so the check for existence throws instead of
    // answering no.
    EXPECT_EQ(MatFile::Load({folder / std::string(300, 'n')}).ExitCode, Code::Failure);
}

}  // namespace
}  // namespace kyl::IO::Alignment
