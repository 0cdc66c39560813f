/*
 * Writes the record of one scanner position to a stream and reads it back, whole, without its
 * depths, or the depths alone. A record is handled in a fixed order of head, depths and tail, and
 * each step runs only if those before it succeeded. Overlapping scans are pointers in memory but
 * ids in the stream, so the caller's tables translate between the two, and the scans must exist
 * before a record that refers to them is loaded.
 */
#include "kyl/algo/filter/moving/ScannerDepthInfo.h"

#include <algorithm>

#include "kyl/platform/Containers.h"
#include "kyl/platform/Stream.h"

namespace kyl::Algo::Filter::Details {

namespace {

constexpr std::uint8_t Version = 0;
constexpr const char* NoSuchScan = "invalid unordered_map<K, T> key";
// One byte of version and three doubles make the 25 bytes of the head. LoadDepthMap jumps by this
// number, so it must change together with what Save writes.
constexpr std::uint64_t HeadBytes = 25, CountBytes = 4, BoxBytes = 49;  // the head is version and position

// Values are written as they lie in memory, so they must be plain numbers. The fold stops at the
// first failure.
template <class... Values>
bool Write(IO::ReadWrite& stream, const Values&... values) {
    return ((stream.WriteNext(&values, sizeof values) == 0) && ...);
}
template <class... Values>
bool Read(IO::ReadWrite& stream, Values&... values) {
    return ((stream.ReadNext(&values, sizeof values) == 0) && ...);
}

bool ReadHead(IO::ReadWrite& stream, GPointDouble& position) {
    std::uint8_t version = 0;
    return Read(stream, version) && version <= Version && Read(stream, position.x, position.y, position.z);
}

bool ReadDepths(IO::ReadWrite& stream, std::vector<double>& depths) {
    constexpr std::size_t Portion = 1 << 20;  // not every stream knows its length: memory follows what has come
    std::uint32_t count = 0;
    if (!Read(stream, count) || !stream.MayHold(count, sizeof(double))) return false;
    std::vector<double> read;
    for (std::size_t done = 0; done < count; done = read.size()) {
        // Memory grows by at most 1048576 depths at a time, so a damaged count fails at the end of
        // the stream before it can claim gigabytes. A count of 2500000 is read in three portions.
        read.resize(std::min<std::size_t>(count, done + Portion));
        if (stream.ReadNext(&read[done], (read.size() - done) * sizeof(double)) != 0) return false;
    }
    // The caller's depths are replaced only now, so a failed read leaves them as they were.
    depths = std::move(read);
    return true;
}

// The position is taken after the count has been read, so the jump covers just the depths: 8000000
// bytes for a side of 1000.
bool SkipDepths(IO::ReadWrite& stream) {
    std::uint32_t count = 0;
    std::int64_t position = 0;
    return Read(stream, count) && stream.GetPosition(position) == 0 &&
           stream.SetPosition(position + std::int64_t(count * sizeof(double))) == 0;
}

bool ReadTail(IO::ReadWrite& stream, const ScannerDepthInfo::ScanMap& scans, ScannerDepthInfo& scan) {
    std::uint32_t count = 0, id = 0;
    if (scan.BoundingBox.ReadBin(stream) != 0 || !Read(stream, count) || !stream.MayHold(count, sizeof id))
        return false;
    for (std::uint32_t i = 0; i < count; ++i) {
        if (!Read(stream, id)) return false;
        scan.OverlappingScans.push_back(At(scans, id, NoSuchScan));
    }
    return true;
}

}  // namespace

// The box starts as the scanner position alone, so it contains the scanner even before a point is
// added.
ScannerDepthInfo::ScannerDepthInfo(const GPointDouble& position, std::uint32_t side, bool holdDepthMap)
    : Position(position),
      DepthMap(holdDepthMap ? std::size_t(side) * side : 0, EmptyCell),
      BoundingBox(position, position) {}

bool ScannerDepthInfo::Save(IO::ReadWrite& stream, const IdMap& ids) const {
    // The count has 32 bits in the record; a map with more cells is refused before anything is
    // written.
    const auto count = std::uint32_t(DepthMap.size());
    return count == DepthMap.size() && Write(stream, Version, Position.x, Position.y, Position.z, count) &&
           (count == 0 || stream.WriteNext(DepthMap.data(), count * sizeof(double)) == 0) &&
           BoundingBox.SaveBin(stream) == 0 && Write(stream, std::uint32_t(OverlappingScans.size())) &&
           std::ranges::all_of(OverlappingScans,
                               [&](const auto* scan) { return Write(stream, At(ids, scan, NoSuchScan)); });
}

bool ScannerDepthInfo::Load(IO::ReadWrite& stream, const ScanMap& scans) {
    return ReadHead(stream, Position) && ReadDepths(stream, DepthMap) && ReadTail(stream, scans, *this);
}

bool ScannerDepthInfo::LoadWithoutDepthMap(IO::ReadWrite& stream, const ScanMap& scans) {
    return ReadHead(stream, Position) && SkipDepths(stream) && ReadTail(stream, scans, *this);
}

// Needs the position at which the record begins. The version isn't checked again, and position,
// box and overlapping scans stay untouched.
bool ScannerDepthInfo::LoadDepthMap(IO::ReadWrite& stream, std::uint64_t recordPosition) {
    return stream.SetPosition(std::int64_t(recordPosition + HeadBytes)) == 0 && ReadDepths(stream, DepthMap);
}

std::uint64_t ScannerDepthInfo::GetSizeInFile(std::uint32_t side) const {
    // A side of 1000 and three overlapping scans give 25 + 4 + 8000000 + 49 + 4 + 12 = 8000094
    // bytes. The result depends on the overlapping scans, so these must be final before it is used
    // to lay out a file.
    return HeadBytes + CountBytes + sizeof(double) * side * side + BoxBytes + CountBytes +
           sizeof(std::uint32_t) * OverlappingScans.size();
}

}  // namespace kyl::Algo::Filter::Details
