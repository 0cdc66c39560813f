// The stored forms of stripes and tiles. All numbers are little-endian, without padding.
//
//     scanner   u8 1, u8 has direction, u8 has position, u32 stored tag, 3 f64 direction, 3 f64 position
//     stripe    scanner, u8 1, u32 runs, u32 points, 3 f64 a point, 2 i32 a run
//     tile      scanner, u8 2, u32 identifier, u32 rows, u32 columns, 3 f32 a cell; with a u8 1, no identifier
//     list      u8 1, u8 1, i32 entries; each a u8 0, or a u8 1 and a stripe
#include <algorithm>
#include <cstdint>
#include <memory>

#include "kyl/foundation/Record.h"
#include "kyl/io/TableFile.h"
#include "kyl/scanner/sensor/StripeData.h"
#include "kyl/scanner/sensor/TileData.h"

namespace kyl::Scanner {

namespace {

constexpr std::uint8_t ScannerVersion = 1, StripeVersion = 1, ListVersion = 1, TableVersion = 1;
constexpr std::uint8_t GridWithoutIdentifier = 1, GridVersion = 2;

void WriteScanner(IO::ReadWrite& stream, const SensorData& data) {
    Record::Write(stream, ScannerVersion, data.HasDirection, data.HasPosition, data.StoredTag, data.Direction,
                  data.Position);
}

// Fills data as it reads, so a record that fails further on has already replaced direction,
// position, their flags and the stored tag. The transient tag isn't in the record and stays as it
// was.
bool ReadScanner(IO::ReadWrite& stream, SensorData& data) {
    if (Record::Read<std::uint8_t>(stream) != ScannerVersion) return false;
    Record::Read(stream, data.HasDirection, data.HasPosition, data.StoredTag, data.Direction, data.Position);
    return true;
}

template <class T>
void WriteArray(IO::ReadWrite& stream, const std::vector<T>& items) {
    // The count isn't written here but in the record's header. An empty vector adds no bytes, and
    // its data(), which may be null, isn't passed on.
    if (!items.empty()) Record::Expect(stream.WriteNext(items.data(), items.size() * sizeof(T)));
}

// The count may be damaged, and not every stream knows its length: memory is taken only as the items come.
template <class T>
std::vector<T> ReadArray(IO::ReadWrite& stream, std::uint64_t count) {
    constexpr std::uint64_t Portion = 1 << 16;  // records at a time, since a damaged file may promise any number
    std::vector<T> items;
    // The vector grows by at most one portion before the bytes for it are asked for: a count of
    // 70000 takes 65536 records first, then 4464.
    for (std::uint64_t done = 0; done < count; done = items.size()) {
        const std::uint64_t more = std::min(Portion, count - done);
        items.resize(done + more);
        Record::Expect(stream.ReadNext(&items[done], more * sizeof(T)));
    }
    return items;
}

// Compares decoded bounds, so a complement counts like a plain index. With 3 points, {~0, 2}
// passes, {0, 3} fails since 3 isn't below 3, and {2, 1} fails as reversed; without points any run
// fails. Bounds must come in pairs.
bool RunsLieWithin(std::span<const int> bounds, std::size_t pointCount) {
    for (std::size_t i = 0; i < bounds.size(); i += 2) {
        const unsigned first = StripeData::DecodeBound(bounds[i]), last = StripeData::DecodeBound(bounds[i + 1]);
        if (first > last || last >= pointCount) return false;
    }
    return true;
}

int WriteList(IO::ReadWrite& stream, const Collection::TableSimpleOf<StripeData>& stripes) try {
    // The count is stored as a signed 32-bit number, which can't hold more.
    if (stripes.size() > INT32_MAX) return 1;
    Record::Write(stream, ListVersion, TableVersion, std::int32_t(stripes.size()));
    for (const StripeData* const stripe : stripes) {
        // The flag lets a null entry keep its place among the others.
        Record::Write(stream, stripe != nullptr);
        if (stripe && stripe->SaveBin(stream) != 0) return 1;
    }
    return 0;
} catch (const Exception::PrematureEOF&) {
    return 1;
}

// Only PrematureEOF becomes 1 here; another exception, such as one for lack of memory, goes on to
// the caller.
int ReadList(IO::ReadWrite& stream, Collection::TableSimpleDOf<StripeData>& stripes) try {
    // Read as signed: the bytes 0x80 to 0xFF are negative and refused like 0, while 2 to 127 pass
    // like 1.
    if (Record::Read<std::int8_t>(stream) < ListVersion) return 1;
    if (Record::Read<std::int8_t>(stream) < TableVersion) return 1;
    // A negative count skips the loop as 0 does: nothing is added, and the result is 0.
    for (auto left = Record::Read<std::int32_t>(stream); left > 0; --left) {
        auto stripe = Record::Read<bool>(stream) ? std::make_unique<StripeData>() : nullptr;
        if (stripe && stripe->ReadBin(stream) != 0) return 1;
        // The stripe is released only after Add has returned. Should Add throw, the unique_ptr
        // still deletes it.
        stripes.Add(stripe.get());
        stripe.release();
    }
    return 0;
} catch (const Exception::PrematureEOF&) {
    return 1;
}

}  // namespace

// ---- Stripes

int StripeData::SaveBin(IO::ReadWrite& stream) const try {
    // Checked before the first byte goes out, so a stripe that is refused adds nothing to the
    // stream.
    if (!RunsLieWithin(GetRunTable(), GetPointCount())) return 1;
    WriteScanner(stream, *this);
    Record::Write(stream, StripeVersion, std::uint32_t(GetRunCount()), std::uint32_t(GetPointCount()));
    WriteArray(stream, m_Content.Points);
    WriteArray(stream, m_Content.Runs);
    return 0;
} catch (const Exception::PrematureEOF&) {
    return 1;
}

int StripeData::ReadBin(IO::ReadWrite& stream) try {
    if (!ReadScanner(stream, *this) || Record::Read<std::uint8_t>(stream) != StripeVersion) return 1;
    // Held in 64 bits because it is doubled below: in 32 bits, 0x80000000 runs would wrap around
    // to 0 bounds.
    const std::uint64_t runCount = Record::ReadCount<std::uint32_t>(stream, 2 * sizeof(int));
    const std::uint32_t pointCount = Record::ReadCount<std::uint32_t>(stream, sizeof(GPointDouble));
    auto points = ReadArray<GPointDouble>(stream, pointCount);
    auto bounds = ReadArray<int>(stream, 2 * runCount);
    if (!RunsLieWithin(bounds, pointCount)) return 1;
    m_Content.Points = std::move(points);
    m_Content.Runs = std::move(bounds);
    // The record has no values. This brings them to the new number of points, with 0 for added
    // ones, while values already there keep their index.
    SetPointCount(pointCount);
    return 0;
} catch (const Exception::PrematureEOF&) {
    return 1;
}

int StripeData::SaveStripes(const General::KylString& path, const Collection::TableSimpleOf<StripeData>& stripes) {
    return IO::SaveLoadTblHelper::SaveToFile(IO::FilePath(path), stripes, WriteList);
}

int StripeData::LoadStripes(const General::KylString& path, Collection::TableSimpleDOf<StripeData>& stripes) {
    return IO::SaveLoadTblHelper::LoadFromFile(IO::FilePath(path), stripes, ReadList);
}

// ---- Tiles

int TileData::SaveBin(IO::ReadWrite& stream) const try {
    // WriteArray copies the cells as they lie in memory, so padding or another number type would
    // change the file's layout.
    static_assert(sizeof(TilePoint) == 3 * sizeof(float));
    if (GetRowCount() > UINT32_MAX || GetColumnCount() > UINT32_MAX) return 1;
    WriteScanner(stream, *this);
    Record::Write(stream, GridVersion, Identifier, std::uint32_t(GetRowCount()), std::uint32_t(GetColumnCount()));
    WriteArray(stream, m_Grid.Points);
    return 0;
} catch (const Exception::PrematureEOF&) {
    return 1;
}

int TileData::ReadBin(IO::ReadWrite& stream) try {
    if (!ReadScanner(stream, *this)) return 1;
    const auto version = Record::Read<std::uint8_t>(stream);
    if (version != GridWithoutIdentifier && version != GridVersion) return 1;
    // A record without identifier leaves the tile the one it has.
    if (version == GridVersion) Record::Read(stream, Identifier);
    TilePointGrid grid;
    grid.Rows = Record::Read<std::uint32_t>(stream);
    grid.Columns = Record::Read<std::uint32_t>(stream);
    grid.Points =
        ReadArray<TilePoint>(stream, Record::CheckedCount(stream, grid.Rows * grid.Columns, sizeof(TilePoint)));
    // The grid is handed over only when all cells are read, so a record that breaks off leaves the
    // present cells alone. SetGrid also counts the valid cells, since their number isn't stored.
    SetGrid(std::move(grid));
    return 0;
} catch (const Exception::PrematureEOF&) {
    return 1;
}

}  // namespace kyl::Scanner
