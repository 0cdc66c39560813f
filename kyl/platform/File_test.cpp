/*
 * Checks file streams, path functions, safe replacement and clean-up at exit, mostly on real files
 * in temporary folders. Save and Load set up whole files and read them back around the calls under
 * test. Tables of cases cover modes, line ends and names, while a random walk compares a stream
 * with a plain string. Write failures come from /dev/full, and child processes stand for programs
 * that are killed or that exit.
 */
#include "kyl/platform/File.h"

#include <gtest/gtest.h>
#include <sys/wait.h>
#include <unistd.h>

#include "kyl/foundation/Exceptions.h"
#include "kyl/testing/HandledExceptions.h"
#include "kyl/testing/Random.h"
#include "kyl/testing/TempFolder.h"

namespace kyl::IO {
namespace {

using General::Buffer::LoadFromFile;
using General::Buffer::SaveToFile;

unsigned Save(const std::string& text, const FilePath& path) {
    return SaveToFile({reinterpret_cast<const std::uint8_t*>(text.data()), text.size()}, path);
}
// A failed load counts against the test but doesn't end it: gtest's ASSERT macros need a function
// that returns void.
std::string Load(const FilePath& path) {
    std::vector<std::uint8_t> bytes;
    EXPECT_EQ(LoadFromFile(path, bytes), 0u);
    return {bytes.begin(), bytes.end()};
}

TEST(File, EachModeKeepsOrEmptiesAndReadsOrWrites) {
    const struct {
        int mode;
        bool opensMissing, readable, writable;
        // Mode 9 writes at the start without emptying the file, so "older" becomes "newer"; modes
        // 5 and 11 append.
        std::string after;  // "new" written over or behind "older"
    } cases[] = {
        {0, false, true, false, "older"},   {1, true, false, true, "new"},    {4, true, true, true, "new"},
        {5, true, false, true, "oldernew"}, {6, false, true, false, "older"}, {7, true, true, true, "new"},
        {9, false, true, true, "newer"},    {10, true, true, true, "new"},    {11, true, true, true, "oldernew"},
    };
    for (const auto& c : cases) {
        SCOPED_TRACE(c.mode);
        const Testing::TempFolder folder;
        const FilePath path = folder / "file";
        // Nothing exists at the path yet. The unnamed container is destroyed at the end of the
        // statement, before Save puts "older" there.
        EXPECT_EQ(FileContainer(path, EFileOpenMode(c.mode)).IsOpen(), c.opensMissing);
        ASSERT_EQ(Save("older", path), 0u);

        FileContainer file(path, EFileOpenMode(c.mode));
        EXPECT_EQ(file.PutString("new") >= 0, c.writable);
        EXPECT_EQ(file.SetPosition(0, 0), 0);
        EXPECT_EQ(file.GetCharacter() != EOF, c.readable);
        // In a mode that goes one way, one of the two calls above was refused. That error outlives
        // the seek and a later successful read, yet Close still succeeds.
        EXPECT_EQ(file.HasErrors(), !c.readable || !c.writable);
        EXPECT_TRUE(file.Close());
        EXPECT_EQ(Load(path), c.after);
    }
    EXPECT_FALSE(FileContainer(GetTempDir(), EFileOpenMode::BinaryRead).IsOpen());
}

// Any sequence of reads, writes and seeks acts as on a plain array of bytes.
TEST(File, BufferCannotBeSeen) {
    const Testing::TempFolder folder;
    for (const unsigned seed : {1u, 2u, 3u}) {
        SCOPED_TRACE(seed);
        Testing::Random random(seed);
        // The seeds share one file, so this mode must empty what the previous run left, and it
        // must allow reading too.
        FileContainer file(folder / "file", EFileOpenMode::BinaryWrite);
        std::string model;
        std::size_t position = 0;
        for (int step = 0; step < 4000; ++step) {
            const std::size_t size = random() % 50 ? random() % 100 : random() % 200'000;
            if (random() % 5 == 0) {
                // Half of the seeks step back by size, from 250 with size 40 to 210, but not below
                // 0. The others go anywhere up to the end. So position never passes model.size(),
                // where substr below would throw.
                const std::size_t near = position > size ? position - size : 0;
                position = random() % 2 ? near : random() % (model.size() + 1);
                ASSERT_EQ(file.SetPosition(0, std::int64_t(position)), 0);
            } else if (random() % 2) {
                const std::string bytes(size, char(random()));
                ASSERT_EQ(file.Write(bytes.data(), size, 1), size);
                // With 10 bytes in the model, position 8 and size 5, it grows to 13 before bytes 8
                // to 12 are replaced.
                if (model.size() < position + size) model.resize(position + size);
                model.replace(position, size, bytes);
                position += size;
            } else {
                std::string bytes(size, ' ');
                bytes.resize(file.Read(bytes.data(), size, 1));
                ASSERT_EQ(bytes, model.substr(position, size));
                position += bytes.size();
            }
            ASSERT_EQ(file.GetPosition(), std::int64_t(position));
            ASSERT_EQ(file.GetFileSize(), std::int64_t(model.size()));
        }
        FileContainer moved(std::move(file));
        EXPECT_FALSE(file.IsOpen());
        EXPECT_TRUE(moved.Close());
        EXPECT_EQ(Load(folder / "file"), model);
    }
}

// Text mode turns CR LF into a single LF and keeps a lone CR; binary mode changes neither. A size
// of 4 leaves room for three characters and the terminator, so "abcdef" and its LF come in three
// pieces.
TEST(File, LinesComeAsFromFgets) {
    const std::string longLine(70'000, 'x');  // longer than the buffer
    const struct {
        std::string content;
        std::size_t size;
        std::vector<std::string> lines;
        bool text = true;
    } cases[] = {
        {"", 10, {}},
        {"a\nb", 10, {"a\n", "b"}},
        {"a\r\n\r\nb\r\n", 10, {"a\n", "\n", "b\n"}},
        {"a\r\nb\r\n", 10, {"a\r\n", "b\r\n"}, false},
        {"a\rb\n", 10, {"a\rb\n"}},
        {"abcdef\n", 4, {"abc", "def", "\n"}},
        {"abc\r\nd", 5, {"abc\n", "d"}},  // the buffer ends between CR and LF
        {longLine + "\r\nend", 100'000, {longLine + "\n", "end"}},
    };
    const Testing::TempFolder folder;
    for (const auto& c : cases) {
        SCOPED_TRACE(c.content.substr(0, 20));
        ASSERT_EQ(Save(c.content, folder / "file"), 0u);
        FileContainer file(folder / "file", c.text ? EFileOpenMode::TextRead : EFileOpenMode::BinaryRead);
        std::vector<char> buffer(c.size);
        std::vector<std::string> lines;
        while (file.GetString(buffer.data(), buffer.size())) lines.emplace_back(buffer.data());
        EXPECT_EQ(lines, c.lines);
        EXPECT_TRUE(file.IsAtEOF());
        // The position counts bytes as they lie in the file, dropped CRs included: the third case
        // has 8 bytes, though its lines hold 5 characters.
        EXPECT_EQ(file.GetPosition(), std::int64_t(c.content.size()));
    }
}

TEST(File, PrintAndScan) {
    const Testing::TempFolder folder;
    FileContainer file(folder / "file", EFileOpenMode::TextWriteRead);
    const std::string name(1000, 'n');
    // The text is "12 0.500;", which makes 9 characters.
    EXPECT_EQ(file.Print("%d %.3f;", 12, 0.5), 9);
    EXPECT_EQ(file.Print("%s 7", name.c_str()), 1002);
    EXPECT_EQ(file.SetPosition(0, 0), 0);

    int whole = 0;
    double real = 0.0;
    EXPECT_EQ(file.Scan("%d %lf", &whole, &real), 2);
    EXPECT_EQ(whole, 12);
    EXPECT_EQ(real, 0.5);
    EXPECT_EQ(file.GetCharacter(), ';');  // the character that ended the number wasn't lost
    // An n can't start a number, so nothing is assigned, and it must stay unread: the next scan
    // expects all 1000 of them.
    EXPECT_EQ(file.Scan("%d", &whole), 0);
    std::string word(1001, ' ');
    EXPECT_EQ(file.Scan("%1000s%d", word.data(), &whole), 2);
    EXPECT_EQ(word.c_str(), name);
    EXPECT_EQ(whole, 7);
    EXPECT_EQ(file.Scan("%d", &whole), EOF);
}

TEST(File, FullDiskIsReported) {
    const FilePath full = "/dev/full";
    if (!FileContainer(full, EFileOpenMode::BinaryWrite).IsOpen()) GTEST_SKIP();

    // So few bytes wait in the buffer, and the full disk shows only when Close writes them out.
    FileContainer small(full, EFileOpenMode::BinaryWrite);
    EXPECT_GE(small.PutString("a few bytes"), 0);
    EXPECT_FALSE(small.Close());

    FileContainer large(full, EFileOpenMode::BinaryWrite);
    const std::vector<char> bytes(1'000'000);
    EXPECT_EQ(large.Write(bytes.data(), bytes.size(), 1), 0u);
    EXPECT_TRUE(large.HasErrors());
    EXPECT_EQ(large.PutCharacter('a'), EOF);
    EXPECT_FALSE(large.Close());

    // Nobody closes the next container, so the failure comes up in its destructor, which must
    // report it exactly once.
    const Testing::HandledExceptions handled;
    FileContainer(full, EFileOpenMode::BinaryWrite).PutString("nobody asks");
    EXPECT_EQ(handled.Count<Exception::EFileError::E_FileError>(), 1);
    EXPECT_EQ(Save("bytes", full), 1u);
}

// Unlike with std::filesystem::path, a slash at the start of the name doesn't discard the folder,
// and an empty name adds no slash.
TEST(FilePath, Joins) {
    const struct {
        FilePath folder, name, joined;
    } cases[] = {
        {"a", "b", "a/b"}, {"a/", "b", "a/b"}, {"a", "/b", "a/b"}, {"a", "", "a"}, {"", "/b", "/b"}, {"", "", ""},
    };
    for (const auto& c : cases) EXPECT_EQ((c.folder / c.name).ToUtf8(), c.joined.ToUtf8());
    EXPECT_EQ((FilePath("a/b") + ".png").ToUtf8(), "a/b.png");
    EXPECT_EQ(FilePath::FromWide(L"\u00e9\u4e2d").ToUtf8(), "\u00e9\u4e2d");
    EXPECT_EQ(FilePath("\u00e9").ToWide(), L"\u00e9");
    EXPECT_EQ(std::hash<FilePath>()("a//b"), std::hash<FilePath>()("a/b"));
}

// Backslashes become slashes. A drive letter makes a name absolute, as a leading slash does, and
// the base is then left out. A lone byte E9 isn't valid UTF-8, so that name is converted, while
// one already in UTF-8 stays as it is.
TEST(FilePath, NamesFromForeignFiles) {
    const struct {
        std::string name;
        FilePath base;
        std::string path;
    } cases[] = {
        {"wood.png", "/models", "/models/wood.png"},
        {"maps\\wood.png", "/models", "/models/maps/wood.png"},
        {"/wood.png", "/models", "/wood.png"},
        {"C:\\wood.png", "/models", "C:/wood.png"},
        {"wood.png", "", "wood.png"},
        {"caf\xe9.png", "/models", "/models/caf\u00e9.png"},
        {"caf\u00e9.png", "/models", "/models/caf\u00e9.png"},
    };
    for (const auto& c : cases) EXPECT_EQ(AnsiOrUtf8FileNameToFilePath(c.name, c.base).ToUtf8(), c.path);
    EXPECT_EQ(GetFileExtension("a.b/c.d.png"), "png");
    EXPECT_EQ(GetFileExtension("a.b/c"), "");
    EXPECT_EQ(GetDirectory("a/b.obj"), "a");
    EXPECT_EQ(CombinePath("a", "b"), "a/b");
}

TEST(FilePath, CopiesAndRemoves) {
    const Testing::TempFolder folder;
    const FilePath a = folder / "a", b = folder / "b", inner = folder / "x/y";
    ASSERT_EQ(Save("from a", a), 0u);
    ASSERT_EQ(Save("from b", b), 0u);

    // With true as the last argument, an existing target is not replaced.
    EXPECT_FALSE(FileCopy(a, b, true));
    EXPECT_FALSE(FileCopy(folder / "missing", b, false));
    EXPECT_EQ(Load(b), "from b");
    EXPECT_TRUE(FileCopy(b, b, false));  // onto itself
    EXPECT_EQ(Load(b), "from b");
    EXPECT_TRUE(FileCopy(a, b, false));
    EXPECT_EQ(Load(b), "from a");

    EXPECT_TRUE(CreateDirectoryIfNotPresent(inner));
    EXPECT_TRUE(CreateDirectoryIfNotPresent(inner));
    EXPECT_FALSE(CreateDirectoryIfNotPresent(a));
    EXPECT_FALSE(RemoveFile(inner));
    EXPECT_FALSE(FileExists(inner));
    EXPECT_TRUE(RemoveFile(a));
    EXPECT_FALSE(RemoveFile(a));
    EXPECT_EQ(Save("bytes", inner), 1u);  // a folder
    EXPECT_EQ(std::distance(std::filesystem::directory_iterator(GetFileSystemPath(folder / "")), {}), 2)
        << "nothing may be left of failed saves";
}

TEST(Replacement, OnlyWhatAKilledProgramLeftIsTakenAway) {
    const Testing::TempFolder folder;
    const FilePath path = folder / "scan";
    const auto write = [](const Replacement& replacement, const char* text) {
        FileContainer file(replacement.Written(), EFileOpenMode::BinaryWrite);
        file.PutString(text);
        return file.Close();
    };
    const auto fileCount = [&] {
        return std::distance(std::filesystem::directory_iterator(folder.Path()), std::filesystem::directory_iterator());
    };
    const pid_t child = fork();
    if (child == 0) {
        const Replacement killed(path);
        write(killed, "a part");
        // The file that the child was writing stays behind, since nothing gets the chance to
        // remove it.
        _exit(0);  // without any destructor
    }
    waitpid(child, nullptr, 0);
    EXPECT_EQ(fileCount(), 1);
    {
        // The child's leftover must go, but the second replacement must not take away the file of
        // the first, which is still in use.
        Replacement first(path), second(path);  // two programs at once
        EXPECT_EQ(fileCount(), 2);
        EXPECT_TRUE(write(first, "first") && write(second, "second"));
        // Whoever finishes last wins, hence "first" in the end.
        EXPECT_TRUE(second.Finish() && first.Finish());
    }
    EXPECT_EQ(fileCount(), 1);
    EXPECT_EQ(Load(path), "first");
}

TEST(TempFileManager, RemovesAtTheEnd) {
    const Testing::TempFolder folder;
    const FilePath path = folder / "temporary";
    const auto run = [&] {
        Save("bytes", path);
        TempFileManager::GetInstance().AddTempFile(path);
        // Status 0 says that the file was still there just before the exit, so its removal must
        // happen while std::exit runs, not earlier.
        std::exit(FileExists(path) ? 0 : 1);
    };
    testing::GTEST_FLAG(death_test_style) = "threadsafe";
    EXPECT_EXIT(run(), testing::ExitedWithCode(0), "");
    EXPECT_FALSE(FileExists(path));
    EXPECT_FALSE(TempFileManager::GetInstance().AddTempFile(""));
}

}  // namespace
}  // namespace kyl::IO
