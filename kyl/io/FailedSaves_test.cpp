// What all writers of files promise alike.
#include <gtest/gtest.h>

#include <filesystem>

#include "kyl/data/cloud/GCloud.h"
#include "kyl/data/line/GMultiLine.h"
#include "kyl/foundation/Exceptions.h"
#include "kyl/io/line/SetOfMLI.h"
#include "kyl/platform/Stream.h"
#include "kyl/testing/Clouds.h"
#include "kyl/testing/DamagedFiles.h"
#include "kyl/testing/FullDisk.h"
#include "kyl/testing/Grid.h"
#include "kyl/testing/Polylines.h"
#include "kyl/testing/QuietLog.h"
#include "kyl/testing/Shapes.h"
#include "kyl/testing/TempFolder.h"
#include "kyl/texture/KylTextureMap.h"

namespace kyl::IO {
namespace {

namespace fs = std::filesystem;
using namespace Testing;
using Save = std::function<bool(const std::string& path)>;  // true on success

class AnySave : public testing::Test {
protected:
    // Gives each writer something to save. The reference points can only be read from a file, so
    // one is written to m_Path first; the tests replace or remove it before they look at that
    // path.
    AnySave() {
        m_Cloud.NewPatch(1, &m_Station, nullptr, nullptr);
        for (const GPointDouble& p : Grid(5, 5)) m_Cloud.AddPoint(p);
        m_List.Add(&m_Lines[0].Convert());
        WriteText(m_Path, "1\t2\t3\t4\t5\t6\t7\t8\tfirst\n1\t2\t3\t4\t5\t6\t7\t8\tsecond\n");
        m_Map.ReadRefPoints(m_Path);
    }

    // Pairs each writer with a name for messages and turns its answer, be it a code, an enumerator
    // or a bool, into true on success. The functions refer to members of the fixture and must not
    // outlive it.
    std::vector<std::pair<const char*, Save>> Saves() const {
        const GCloud& cloud = m_Cloud.Convert();
        return {
            {"NSD", [&](auto& path) { return cloud.SaveNSD(path, nullptr) == 0; }},
            {"PTS", [&](auto& path) { return cloud.SavePts(path, 0, nullptr) == 0; }},
            {"PTS, appended", [&](auto& path) { return cloud.SavePts(path, 1, nullptr) == 0; }},
            {"PTX, appended", [&](auto& path) { return cloud.SavePtx(path, 1, nullptr) == 0; }},
            {"ASCII", [&](auto& path) { return cloud.SaveAscii(path, ' ', nullptr, 0, nullptr, 6) == 0; }},
            {"IGES", [&](auto& path) { return cloud.SaveIges(path, 2, nullptr) == 0; }},
            {"DMIS, appended", [&](auto& path) { return cloud.SaveDmis(path, "", 1, nullptr) == 0; }},
            {"STL", [&](auto& path) { return m_Mesh.SaveStlBin(path, nullptr) == 0; }},
            {"PLY", [&](auto& path) { return m_Mesh.SaveAsciiPly(path, nullptr) == 0; }},
            {"MSH, appended", [&](auto& path) { return m_Mesh.SaveMsh(path, 1, nullptr) == 0; }},
            {"STEP", [&](auto& path) { return m_Mesh.SaveStep(path, nullptr) == 0; }},
            {"PBI", [&](auto& path) { return m_Mesh.SavePbi(path, nullptr) == 0; }},
            {"POLY", [&](auto& path) { return m_Mesh.SavePoly(path, nullptr) == 0; }},
            {"MLI",
             [&](auto& path) {
                 return Line::SetOfMLI::Save({m_Lines, path}) == Line::SetOfMLI::ExitCodeSave::Success;
             }},
            {"ASC", [&](auto& path) { return GMultiLine::SaveAscTable(m_List, path, nullptr) == 0; }},
            {"reference points", [&](auto& path) { return m_Map.SaveRefPoints(path); }},
        };
    }

    // Writers may report a failure by their answer or by an exception, and both count as false
    // here. The disk is full only within this function, so the tests can write and read files
    // again afterwards.
    bool SavesOnAFullDisk(const Save& save) const try {
        const FullDisk full(100);
        return save(m_Path);
    } catch (const Exception::ExceptionBase&) {
        return false;
    }

    // The order of the members matters. m_Path is made from m_Folder, and m_Station and m_Lines
    // come before m_Cloud and m_List, which are given their addresses, so that they are destroyed
    // after them.
    const QuietLog m_Quiet;
    const TempFolder m_Folder;
    const std::string m_Path = m_Folder / "file";
    const GPointDouble m_Station{0, 0, 9};
    PointCloud m_Cloud;
    const GPolyhedron m_Mesh = Shapes::Cube();
    const std::vector<Multiline> m_Lines{Polylines::Circle()};
    GMultiLine::ConstMultiLineList m_List;
    Texture::KylTextureMap m_Map;
};

// Each writer fails twice: over an older file, whose text must survive even when appending, and
// with no file there, where neither a partial nor a temporary file may remain.
TEST_F(AnySave, ThatFailsLeavesTheFolderAsItWas) {
    for (const auto& [name, save] : Saves()) {
        SCOPED_TRACE(name);
        WriteText(m_Path, "older\n");
        EXPECT_FALSE(SavesOnAFullDisk(save));
        EXPECT_EQ(ReadText(m_Path), "older\n");
        fs::remove(m_Path);
        EXPECT_FALSE(SavesOnAFullDisk(save));
        EXPECT_TRUE(fs::is_empty(m_Folder.Path()));
    }
}

TEST_F(AnySave, KeepsTheRightsOfTheOlderFileAndLinksToIt) {
    const std::string link = m_Folder / "link";
    // The target is relative, so it is looked up in the folder of the link itself.
    fs::create_symlink("file", link);
    for (const auto& [name, save] : Saves()) {
        SCOPED_TRACE(name);
        // Leaves the link without a target, so the first save of each writer has to create the
        // file through it.
        fs::remove(m_Path);
        // With two different sets of rights, a writer can't pass merely because new files happen
        // to get the one that is tested.
        for (const auto rights : {fs::perms(0600), fs::perms(0664)}) {
            ASSERT_TRUE(save(link));
            fs::permissions(m_Path, rights);
            ASSERT_TRUE(save(link));
            EXPECT_EQ(fs::status(m_Path).permissions(), rights);
            // A writer that moved its finished file onto the path of the link would replace the
            // link by a plain file.
            EXPECT_TRUE(fs::is_symlink(link));
        }
    }
}

TEST(FullStream, StopsACloudWithTheExceptionOfFiles) {
    const QuietLog quiet;
    const PointCloud cloud = Clouds::From(Grid(2, 2));
    for (std::size_t room : {0u, 960u, 965u, 970u, 977u}) {  // in the header, and in each field of the cloud itself
        // The stream takes bytes until the room is used up and then reports fewer than it was
        // asked for: with 5 left, a write of 8 returns 5 and the next one 0. The function captures
        // nothing, so the remaining room reaches it through the context.
        ReadWrite stream(&room, nullptr, [](ReadWrite& self, const void*, std::size_t size) {
            std::size_t& left = *static_cast<std::size_t*>(self.GetContext());
            size = std::min(size, left);
            left -= size;
            return size;
        });
        // A short write must end in an exception, or a truncated cloud would pass for a complete
        // one.
        EXPECT_THROW(cloud.Convert().SaveInExternalFile(stream, nullptr, nullptr, nullptr),
                     Exception::EFileError::E_PrematureEOF);
    }
}

}  // namespace
}  // namespace kyl::IO
