/*
 * Writes values, strings, tables and nested blocks, goes back and expects to read the same, then
 * tries counts and lengths that can't be true. Much of it runs through OnEachSource, on a file
 * with its buffer window and on Memory without one. There one expectation covers two paths:
 * MayHold refuses a count that is too large for the file, where Memory runs into the end of its
 * bytes.
 */
#include "kyl/platform/Stream.h"

#include <gtest/gtest.h>

#include <array>

#include "kyl/foundation/Exceptions.h"
#include "kyl/platform/File.h"
#include "kyl/platform/Progress.h"
#include "kyl/platform/table/TableCluster.h"
#include "kyl/testing/HandledExceptions.h"
#include "kyl/testing/TempFolder.h"

namespace kyl::IO {
namespace {

// A source in memory.
struct Memory {
    std::string bytes;
    std::size_t position = 0;

    static Memory& Of(ReadWrite& stream) { return *static_cast<Memory*>(stream.GetContext()); }
    static std::size_t Read(ReadWrite& stream, void* data, std::size_t size) {
        Memory& m = Of(stream);
        // SetPosition takes any position, and string::copy throws when it starts beyond the end,
        // so such a read gives 0 here. At the end itself copy gives 0 as well.
        if (m.position > m.bytes.size()) return 0;
        const std::size_t done = m.bytes.copy(static_cast<char*>(data), size, m.position);
        m.position += done;
        return done;
    }
    static std::size_t Write(ReadWrite& stream, const void* data, std::size_t size) {
        Memory& m = Of(stream);
        // Overwrites what is there and appends the rest, so completing a block can put the length
        // into a header already written without moving the content. A position beyond the end
        // makes replace throw.
        m.bytes.replace(m.position, size, static_cast<const char*>(data), size);
        m.position += size;
        return size;
    }
    static int GetPosition(ReadWrite& stream, std::int64_t& position) {
        position = std::int64_t(Of(stream).position);
        return 0;
    }
    static int SetPosition(ReadWrite& stream, std::int64_t position) {
        Of(stream).position = std::size_t(position);
        return 0;
    }
};

// Runs a test on a file and on another source, which must not differ.
template <class Test>
void OnEachSource(Test test) {
    {
        SCOPED_TRACE("file");
        // Destroyed in reverse order: the stream before the file it points to, the file before its
        // folder.
        const Testing::TempFolder folder;
        FileContainer file(folder / "file", EFileOpenMode::BinaryWrite);
        ReadWrite stream(file, ReadWrite::ExampleOfReadFunc, ReadWrite::ExampleOfWriteFunc,
                         ReadWrite::ExampleOfGetPosFunc, ReadWrite::ExampleOfSetPosFunc);
        test(stream);
    }
    SCOPED_TRACE("memory");
    Memory memory;
    ReadWrite stream(&memory, Memory::Read, Memory::Write, Memory::GetPosition, Memory::SetPosition);
    test(stream);
}

// Reads the raw bytes of one value, so T must be trivially copyable. A failed read is reported but
// doesn't stop the test.
template <class T>
T Next(ReadWrite& stream) {
    T value{};
    EXPECT_EQ(stream.ReadNext(&value, sizeof value), 0);
    return value;
}

TEST(ReadWrite, StringsHaveOneForm) {
    OnEachSource([](ReadWrite& stream) {
        const std::string accent = "caf\u00e9";
        // Longer than one piece: ReadString takes 65536, 65536, 131072 and 37856 bytes, so the
        // joins between pieces are checked too.
        const std::string large(300'000, 'x');
        EXPECT_EQ(stream.WriteString(accent), 0);
        EXPECT_EQ(stream.WriteString(accent.c_str()), 0);
        EXPECT_EQ(stream.WriteString(L"caf\u00e9"), 0);
        EXPECT_EQ(stream.WriteString(General::KylString(accent)), 0);
        EXPECT_EQ(stream.WriteString(large), 0);
        EXPECT_EQ(stream.SetPosition(0), 0);
        EXPECT_EQ(Next<std::uint32_t>(stream), 5u);
        EXPECT_EQ(stream.SetPosition(0), 0);
        std::string text;
        for (int i = 0; i < 4; ++i) {
            EXPECT_EQ(stream.ReadString(text), 0);
            EXPECT_EQ(text, accent);
        }
        General::KylString read;
        EXPECT_EQ(stream.ReadString(read), 0);
        EXPECT_EQ(read, large);
        EXPECT_NE(stream.ReadString(read), 0);
        EXPECT_EQ(read, large);
    });
}

TEST(ReadWrite, DamagedCountIsAShortRead) {
    OnEachSource([](ReadWrite& stream) {
        // Almost 4 GB are announced and three bytes follow. MayHold refuses this for the file; on
        // Memory the first piece of 65536 bytes comes back short. The text is assigned only after
        // the last piece, so it stays.
        const std::uint32_t count = 0xFFFFFFF0;
        EXPECT_EQ(stream.WriteNext(&count, sizeof count), 0);
        EXPECT_EQ(stream.WriteNext("abc", 3), 0);
        EXPECT_EQ(stream.SetPosition(0), 0);
        std::string text = "before";
        EXPECT_NE(stream.ReadString(text), 0);
        EXPECT_EQ(text, "before");
    });
}

TEST(ReadWrite, TablesAreTheBytesOfTheirElements) {
    OnEachSource([](ReadWrite& stream) {
        Collection::TableClusterOf<std::array<float, 3>> table(0, 64);
        for (int i = 0; i < 100'000; ++i) table.New(std::array<float, 3>{float(i), 0.5f, 1.0f});
        EXPECT_EQ(stream.SaveBin(table, nullptr), 0);
        std::int64_t end = 0;
        EXPECT_EQ(stream.GetPosition(end), 0);
        EXPECT_EQ(end, 1'200'000);

        Collection::TableClusterOf<std::array<float, 3>> read(1, 1024);
        // One element too many passes MayHold on Memory: four pieces of 262144 / 12 = 21845
        // elements are appended, the fifth falls short, and the table shrinks back to its one
        // element. The second count times 12 just fits into 64 bits; the third overflows and is
        // refused on both sources.
        for (const std::uint64_t tooMany : {std::uint64_t(100'001), ~std::uint64_t(0) / 12, ~std::uint64_t(0)}) {
            EXPECT_EQ(stream.SetPosition(0), 0);
            EXPECT_NE(stream.ExtendReadBin(tooMany, read, nullptr), 0);
            EXPECT_EQ(read.size(), 1u);
        }
        General::Thermometer gauge;
        EXPECT_EQ(stream.SetPosition(0), 0);
        EXPECT_EQ(stream.ExtendReadBin(100'000, read, &gauge), 0);
        EXPECT_DOUBLE_EQ(gauge.GetPosition(), 1.0);
        ASSERT_EQ(read.size(), 100'001u);
        EXPECT_TRUE(std::equal(table.begin(), table.end(), read.begin() + 1));
    });
}

TEST(ReadWrite, TellsWhetherACountCanBeTrue) {
    const Testing::TempFolder folder;
    FileContainer file(folder / "file", EFileOpenMode::BinaryWrite);
    ReadWrite stream;
    EXPECT_NE(stream.WriteNext("a", 1), 0);
    ASSERT_TRUE(stream.InitWriteTo(file));
    const std::string bytes(100'000, 'x');
    EXPECT_EQ(stream.WriteNext(bytes.data(), bytes.size()), 0);
    EXPECT_EQ(stream.SetPosition(1000), 0);
    // 99000 bytes are left: 9900 * 10 just fits, 9901 * 10 doesn't, and 2^63 * 4 would wrap round
    // to 0 and seem to fit.
    EXPECT_TRUE(stream.MayHold(9900, 10));
    EXPECT_FALSE(stream.MayHold(9901, 10));
    EXPECT_FALSE(stream.MayHold(std::uint64_t(1) << 63, 4));
    Next<char>(stream);
    EXPECT_FALSE(stream.MayHold(9900, 10));
    EXPECT_TRUE(stream.MayHold(98'999, 1));
}

TEST(ReadWrite, LayoutFollowsTheGlobalVersion) {
    using Table = std::vector<ReadWrite::GlobalVersionStruct>;
    // The search runs from the last layout back: at 14 the entry that starts at 15 is passed over,
    // and the one from 0 gives 3. Local versions may fall or be negative, since only the second
    // column is compared.
    const struct {
        Table table;
        std::int32_t global, local;
    } cases[] = {
        {{{1, -1}, {2, -1}, {3, 0}, {4, 15}}, INT32_MAX, 4},
        {{{1, -1}, {2, -1}, {3, 0}, {4, 15}}, 15, 4},
        {{{1, -1}, {2, -1}, {3, 0}, {4, 15}}, 14, 3},
        {{{-1, -1}, {-9, 0}, {-10, 4}}, 0, -9},
        {{{1, 0}}, 3, 1},
    };
    for (const auto& c : cases) {
        ReadWrite stream;
        stream.SetGlobalVersion(c.global);
        EXPECT_EQ(stream.GetLocalVersion(c.table.data(), unsigned(c.table.size())), c.local);
    }
}

TEST(ReadWrite, KeepsOnePolicyOfEachType) {
    static int alive = 0;
    struct First : ReadWritePolicy {
        First() { ++alive; }
        ~First() override { --alive; }
    };
    // Derived from First but a type of its own, so the stream keeps a separate object for it. Its
    // constructor runs First's, so alive counts both.
    struct Second : First {};
    {
        ReadWrite stream;
        First* first = ReadWrite::GetOrCreatePolicy<First>(stream);
        EXPECT_NE(static_cast<First*>(ReadWrite::GetOrCreatePolicy<Second>(stream)), first);
        EXPECT_EQ(ReadWrite::GetOrCreatePolicy<First>(stream), first);
        EXPECT_EQ(alive, 2);
    }
    EXPECT_EQ(alive, 0);
}

TEST(FileBloc, NestsAndSkips) {
    OnEachSource([](ReadWrite& stream) {
        try {
            // A header takes 2 + 8 bytes, so the outer content runs from 10 to 200030: two inner
            // blocks of 100010 bytes.
            const FileBlocWrite outer(stream, 51);
            const std::string large(100'000, 'x');
            for (const std::int16_t type : {99, 54}) {
                FileBlocWrite inner(stream, type);
                EXPECT_EQ(stream.WriteNext(large.data(), large.size()), 0);
            }
            throw 1;  // the blocks are completed all the same
        } catch (int) {
        }
        // The marker gets length 0 and opens no block, so the z after it belongs to none.
        FileBlocWrite(stream, FileBlocWrite::EndMarker);
        EXPECT_EQ(stream.WriteNext("z", 1), 0);

        EXPECT_EQ(stream.SetPosition(0), 0);
        std::int16_t type = 0;
        FileBlocRead outer(stream, type);
        EXPECT_EQ(type, 51);
        for (const std::int16_t expected : {99, 54}) {
            FileBlocRead inner(stream);
            EXPECT_EQ(inner.GetType(), expected);
            EXPECT_EQ(Next<char>(stream), 'x');
            inner.JumpOver();
        }
        outer.JumpOver();
        EXPECT_EQ(FileBlocRead(stream).GetType(), FileBlocWrite::EndMarker);
        EXPECT_EQ(Next<char>(stream), 'z');
        EXPECT_EQ(FileBlocRead(stream).GetType(), FileBlocWrite::EndMarker);  // the end of the file
    });
}

TEST(FileBloc, DamagedLengthNeverLeadsBack) {
    for (const std::int64_t length : {std::int64_t(-1), INT64_MIN, INT64_MAX}) {
        OnEachSource([&](ReadWrite& stream) {
            const std::int16_t type = 99;
            stream.WriteNext(&type, sizeof type);
            stream.WriteNext(&length, sizeof length);
            EXPECT_EQ(stream.SetPosition(0), 0);
            FileBlocRead block(stream);
            // A negative length counts as no header, and JumpOver stays at byte 10, the end. For
            // the largest length, 10 + INT64_MAX would overflow, so the end is held at INT64_MAX,
            // where nothing can be read.
            EXPECT_EQ(block.GetType(), length < 0 ? FileBlocWrite::EndMarker : type);
            block.JumpOver();
            char next;
            EXPECT_NE(stream.ReadNext(&next, 1), 0);
        });
    }
}

TEST(FileBloc, NeedsPositions) {
    Memory memory;
    ReadWrite stream(&memory, Memory::Read, Memory::Write);
    EXPECT_FALSE(stream.HasPosition());
    // HasPosition is asked before the header is written, so memory stays empty. The destructor
    // still runs, because the constructor delegated to has finished, and finds no open block.
    EXPECT_THROW(FileBlocWrite(stream, 1), Exception::EFileError::E_PosFile);
}

}  // namespace
}  // namespace kyl::IO
