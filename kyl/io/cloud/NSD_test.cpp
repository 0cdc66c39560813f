/*
 * Tests the native cloud file by writing, harming and reading it back. One part goes through NSD
 * and looks at exit codes; another calls GCloud directly to see the type of an exception. Files of
 * old versions are written byte by byte, as the sequence of fields the loader has to follow. The
 * last test counts the clouds in a group file.
 */
#include "kyl/io/cloud/NSD.h"

#include <gtest/gtest.h>

#include "kyl/data/cloud/GCloud.h"
#include "kyl/data/GGroup.h"
#include "kyl/data/primitive/ColorValue.h"
#include "kyl/foundation/Exceptions.h"
#include "kyl/math/GPointSimple.h"
#include "kyl/platform/File.h"
#include "kyl/platform/Stream.h"
#include "kyl/testing/DamagedFiles.h"
#include "kyl/testing/HandledExceptions.h"
#include "kyl/testing/QuietLog.h"
#include "kyl/testing/TempFolder.h"

namespace kyl::IO::Cloud {
namespace {

using Data::Cloud::GCloudHeader;

// Each point has its index as x, so a test can tell from x which points came through.
PointCloud Line(int count) {
    PointCloud cloud;
    for (int i = 0; i < count; ++i) cloud.AddPoint(GPointDouble(i, 0.0, 0.0));
    return cloud;
}

std::vector<std::uint8_t> Content(const FilePath& path) {
    std::vector<std::uint8_t> bytes;
    General::Buffer::LoadFromFile(path, bytes);
    return bytes;
}

TEST(NSD, ACloudComesBackAndOnlyWholeFilesAreLeft) {
    const Testing::TempFolder folder;
    const FilePath path(folder / "cloud.nsd"), missing(folder / "no folder/cloud.nsd");
    const PointCloud cloud = Line(100);
    ASSERT_EQ(NSD::Save({cloud, path}), NSD::ExitCodeSave::Success);
    const auto [read, code] = NSD::Load({path});
    EXPECT_EQ(code, NSD::ExitCodeLoad::Success);
    EXPECT_TRUE(GCloud::IsEqual(read.Convert(), cloud.Convert()));

    EXPECT_EQ(NSD::Save({cloud, missing}), NSD::ExitCodeSave::ImpossibleToOpenFile);
    EXPECT_EQ(NSD::Load({missing}).ExitCode, NSD::ExitCodeLoad::ImpossibleToOpenFile);
    const Testing::HandledExceptions handled;
    // On Linux this device opens but refuses what is written, so the failure comes after opening
    // and must not be reported as ImpossibleToOpenFile.
    EXPECT_EQ(NSD::Save({Line(100'000), FilePath("/dev/full")}), NSD::ExitCodeSave::Failure);

    const std::vector<std::uint8_t> whole = Content(path);
    const struct {
        const char* What;
        std::size_t Size;
        std::size_t Changed;
    } cases[] = {{"cut in the header", 959, 10}, {"cut in the points", 1500, 10}, {"no cloud", 3000, 0}};
    for (const auto& [what, size, changed] : cases) {
        SCOPED_TRACE(what);
        std::vector<std::uint8_t> damaged = whole;
        // The minimum keeps resize from lengthening a shorter file with zeros.
        damaged.resize(std::min(damaged.size(), size));
        // Flipping a bit changes the byte whatever it held before.
        damaged[changed] ^= 1;
        General::Buffer::SaveToFile(damaged, path);
        const auto result = NSD::Load({path});
        EXPECT_EQ(result.ExitCode, NSD::ExitCodeLoad::Failure);
        // Points read before the fault must not come out either.
        EXPECT_EQ(result.Output.Convert().GetNumber(), 0u);
    }
}

TEST(NSD, DamagedFilesSayWhatIsWrong) {
    using namespace Exception::EFileError;
    const Testing::TempFolder folder;
    const Testing::QuietLog quiet;
    const std::string path = folder / "cloud.nsd";
    ASSERT_EQ(Line(3).Convert().SaveNSD(path, nullptr), 0);
    Testing::ForEachDamage(path, [](const std::string& damaged) {
        // Three points were saved; a damaged count must not turn them into a huge cloud.
        EXPECT_LE(NSD::Load({FilePath(damaged)}).Output.GetPointCount(), 100u);
    });

    const std::string whole = Testing::ReadText(path);
    // Loads with GCloud itself, since NSD::Load would turn each of these exceptions into the same
    // Failure.
    const auto load = [&](const std::string& bytes) {
        Testing::WriteText(path, bytes);
        GCloud().LoadCloudNSD(path, nullptr);
    };
    EXPECT_THROW(load(whole.substr(0, 1000)), E_PrematureEOF);
    // The byte at offset 4 belongs to the version, which becomes one the loader doesn't accept.
    EXPECT_THROW(load(std::string(whole).replace(4, 1, "\x08")), E_VersionFormat);
    EXPECT_THROW(load(std::string(whole).replace(964, 1, "\x08")), E_SyntaxError);  // the value type
}

TEST(NSD, SavingLeavesSharedPointsAlone) {
    const Testing::TempFolder folder;
    const General::KylString path(folder / "cloud.nsd");
    GCloud cloud(Line(50'000).Convert());
    // The copy shares its points with the first cloud, so saving must not drop the hidden ones in
    // place.
    GCloud half(cloud);
    // Both ends are included: points 0 to 24,999 are switched off, which leaves 25,000.
    half.SetFlagGlobal(0, 24'999, false);
    ASSERT_EQ(half.SaveNSD(path, nullptr), 0);
    // The hidden points are still in memory after saving; just the file goes without them.
    EXPECT_EQ(half.GetNumberGlobal(), 50'000u);
    GCloud read;
    read.LoadCloudNSD(path, nullptr);
    EXPECT_EQ(read.GetNumber(), 25'000u);
    EXPECT_EQ(read.GetNumberGlobal(), 25'000u);
    // Point 25,000 is the first visible one, so it comes first in the file.
    EXPECT_EQ(read.GetPoint(0).x, 25'000.0);
}

// Files of old versions hold a plain list of points behind the header, and other data in front of it.
TEST(NSD, OldFiles) {
    const Testing::TempFolder folder;
    const General::KylString path(folder / "old.nsd");
    Data::Primitive::ColorValue value;
    value.SetValueFloat(4.0f);
    for (const int version : {1, 3, 4, 5}) {
        for (const bool hasValues : {false, true}) {
            // Only versions 4 and 5 are written with values, because the field that announces them
            // starts with version 4.
            if (hasValues && version < 4) continue;
            // The trace shows version and values as one number: 41 is version 4 with values.
            SCOPED_TRACE(version * 10 + hasValues);
            FileContainer file(path, EFileOpenMode::BinaryWrite);
            const auto write = [&](const auto& item) { file.Write(&item, 1, sizeof item); };
            GCloudHeader header;
            header.Magic = GCloudHeader::FileMagic;
            header.Version = std::int16_t(version);
            // This entry is a shift that the loader adds to each point: x = 1999 in the file
            // becomes 2999.
            header.Reserved[2] = GPointDouble(1000.0, 0.0, 0.0);
            header.PointCount = 2000;
            write(header);
            // Fills the header up to its full record size, since what follows is expected right
            // behind it.
            write(std::array<char, GCloudHeader::RecordSize - sizeof header>());
            if (version >= 3) write(0.5f);
            if (version >= 4) write(std::uint16_t(hasValues ? GCloud::FloatValue : GCloud::NoValue));
            // The lowest and highest value. Version 5 has the pair in either case, version 4 only
            // along with values.
            if (version == 5 || hasValues) write(std::array{1.0f, 9.0f});
            for (int i = 0; i < 2000; ++i) {
                write(GPointSimple(float(i), 0.0f, 0.0f));
                if (hasValues) write(value.Word);
            }
            // Closing brings all bytes to the file before it is read under the same path.
            ASSERT_TRUE(file.Close());

            GCloud cloud;
            cloud.LoadCloudNSD(path, nullptr);
            ASSERT_EQ(cloud.GetNumber(), 2000u);
            EXPECT_EQ(cloud.GetPoint(1999).x, 2999.0);
            // The maximum is the 9 stored in front of the points, not one worked out from their
            // values, which are all 4.
            EXPECT_EQ(cloud.GetValMax(), hasValues ? 9.0f : 0.0f);
            // No path is given: the cloud goes back to the file it was loaded from, this time for
            // 500 of the 2000 points.
            cloud.LoadCloudFile(500, false, nullptr);
            ASSERT_EQ(cloud.GetNumber(), 500u);
            // One point in four is taken, so point 2 is number 8 of the file, and 8 + 1000 is
            // 1008.
            EXPECT_EQ(cloud.GetPoint(2).x, 1008.0);
            EXPECT_THROW(cloud.LoadCloudFile(0, false, nullptr), Exception::EFileError::E_VersionFormat);
        }
    }
}

TEST(NSD, CloudsOfAGroupFileAreCounted) {
    const Testing::TempFolder folder;
    const FilePath path(folder / "group");
    GCloud a(Line(3).Convert()), b(Line(4).Convert());
    // The members are local variables, so these groups must not delete them.
    Data::GGroup inner(0), group(0);
    // One cloud lies a level deeper than the other, so counting has to go into inner groups.
    inner.Members.Add(&a);
    group.Members.Add(&inner);
    group.Members.Add(&b);
    {
        // The block ends the life of stream and file, so the group is completely written before it
        // is counted.
        FileContainer file(path, EFileOpenMode::BinaryWrite);
        ReadWrite stream;
        stream.InitWriteTo(file);
        ASSERT_EQ(group.BinSave(stream, nullptr, nullptr), 0);
    }
    unsigned clouds = 7, types = 7;
    std::uint64_t points = 7;
    EXPECT_EQ(CloudDataFromGGroupFileTest(true, path.ToWide().c_str(), clouds, points, types), 0);
    EXPECT_EQ(clouds, 2u);
    // Three points of the inner cloud and four of the outer one.
    EXPECT_EQ(points, 7u);
    EXPECT_EQ(types, 0u);
}

}  // namespace
}  // namespace kyl::IO::Cloud
