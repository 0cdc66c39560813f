// An AC file begins with the line "II". Each subset has a header of keyword lines, which tell at which bytes its binary
// tables and the next header lie. Its points stand in the scanner's frame, but its directions in the world's: these are
// turned back, so that the finished cloud can be placed as a whole.
#include "kyl/io/cloud/AC.h"

#include <algorithm>
#include <array>
#include <bit>
#include <optional>

#include "kyl/data/cloud/GCloud.h"
#include "kyl/foundation/Exceptions.h"
#include "kyl/io/cloud/PointAppender_internal.h"
#include "kyl/platform/File.h"
#include "kyl/platform/Progress.h"
#include "kyl/platform/TextNumbers.h"

namespace kyl::IO::Cloud {

using General::TextScanner;
using Code = AC::ExitCodeLoad;

namespace {

// ---- Headers

// What holds from one subset to the next until it is said anew.
struct LastingValues {
    bool HasIntegers = false;
    int PointCount = 0;
};

struct SubsetHeader : LastingValues {
    explicit SubsetHeader(const LastingValues& before) : LastingValues(before) {}

    std::optional<int> DataStart, NextSubset;
    Matrix3x4 Placement;
    std::optional<GVector3> Orientation;

    bool HasScans = false;
    int ScanCount = -1, ScanTableStart = -1;
    std::optional<int> DirectionTableStart;
    Matrix3x3 TurnOfScans;  // the inverse of the rotation, as far as that was known at its third row

    bool IsRangeImage = false;
    GVector3 PixelScale{1.0, 1.0, 1.0};
    int PixelTableStart = -1;

    void Read(std::string_view line) {
        TextScanner values(line);
        values.TakeWord();
        const auto is = [&](std::string_view keyword) { return line.starts_with(keyword); };
        const auto take = [&](auto&... numbers) { return (values.Take(numbers) && ...); };
        const auto takeRow = [&](unsigned i) {
            take(Placement.m[i][0], Placement.m[i][1], Placement.m[i][2], Placement.t[i]);
        };
        const auto takePosition = [&](std::optional<int>& position) { take(position.emplace(-1)); };

        if (is("DATA_TYPE")) {
            HasIntegers = values.TakeWord() == "INTEGER";
        } else if (is("FIRST_DATA_BYTE")) {
            if (int position = 0; take(position)) DataStart = position;
        } else if (is("NUMBER_OF_POINTS")) {
            take(PointCount);
        } else if (is("NEXT_SUBSET")) {
            takePosition(NextSubset);
        } else if (is("TRANSFORMATION_ROW1")) {
            takeRow(0);
        } else if (is("TRANSFORMATION_ROW2")) {
            takeRow(1);
        } else if (is("TRANSFORMATION_ROW3")) {
            takeRow(2);
            TurnOfScans = Placement.Linear().Inverse();
        } else if (is("RANGE_IMAGE_Z_SCALE")) {
            IsRangeImage = true;
            take(PixelScale.z);
        } else if (is("FIRST_PIXEL_TABLE_BYTE")) {
            take(PixelTableStart);
        } else if (is("NUMBER_OF_SCANS")) {
            HasScans = true;
            take(ScanCount);
        } else if (is("FIRST_SCAN_BYTE")) {
            HasScans = true;
            take(ScanTableStart);
        } else if (is("FIRST_SCAN_ORIENT_BYTE")) {
            takePosition(DirectionTableStart);
        } else if (is("ORIENTATION")) {
            GVector3& direction = Orientation.emplace();
            take(direction.x, direction.y, direction.z);
        } else if (is("RASTER_X")) {
            take(PixelScale.x);
        } else if (is("RASTER_Y")) {
            take(PixelScale.y);
        }
    }
};

// ---- Tables

#pragma pack(push, 1)
struct ScanRecord {
    std::int32_t Unused, FirstPoint, PointCount;
    char Name[10];  // without an end when it is full
};
#pragma pack(pop)
static_assert(sizeof(ScanRecord) == 22);

struct Pixel {
    std::int16_t Column, Row;
};

using FloatTriple = std::array<float, 3>;
using IntegerTriple = std::array<std::int32_t, 3>;
constexpr std::int64_t PointSize = sizeof(FloatTriple);

template <class Triple>
GVector3 ToVector(const Triple& triple) {
    return {double(triple[0]), double(triple[1]), double(triple[2])};
}

// ---- Subsets

// The cloud of one subset. Clouds take rotations and scalings only: any other placement, such as a rotation written
// with few digits, is applied to each point as it comes.
class SubsetCloud {
public:
    SubsetCloud(const Matrix3x4& placement, unsigned maxPoints)
        : m_Placement(placement),
          m_IsPlacedAsAWhole(PointCloud().Transform(placement)),
          m_Appender(Cloud.Convert(), maxPoints) {}

    PointCloud Cloud;

    void Add(const GVector3& local) {
        m_Appender.Point = m_IsPlacedAsAWhole ? GPointDouble(local) : m_Placement * GPointDouble(local);
        m_Appender.Add();
    }
    GVector3 DirectionFor(const GVector3& world, const Matrix3x3& turnBack) const {
        return m_IsPlacedAsAWhole ? turnBack * world : world;
    }
    void BeginStripe(const GVector3& direction, const std::string* name) {
        Cloud.NewStripe(nullptr, &direction, name);
        m_Appender.Record.Subset = -1;  // the stripe may have begun a new one
    }
    void ThinOut(unsigned maxPoints) {
        Cloud.Convert().Reduce(maxPoints, nullptr);
        m_Appender.Record.Subset = -1;
    }
    void Place() {
        if (m_IsPlacedAsAWhole) Cloud.Transform(m_Placement);
    }

private:
    Matrix3x4 m_Placement;
    bool m_IsPlacedAsAWhole;
    PointAppender m_Appender;
};

class AcReader {
public:
    AcReader(FileContainer& file, const AC::LoadInput& input)
        : m_File(file),
          m_FileSize(file.GetFileSize()),
          m_MaxPoints(input.limitPointCount ? input.maxPointCount : 0),
          m_Progress(m_FileSize >= 1'000'000 ? input.thermometer : nullptr, double(m_FileSize)),
          m_BytesAllowed(PointSize * m_FileSize) {}

    std::vector<PointCloud> Clouds;

    Code ReadAll() {
        const Code code = ReadChain();
        if (code != Code::Success && m_Lasting.PointCount == 0 && Clouds.size() < 2) Clouds.clear();
        return code;
    }

private:
    enum class Outcome { Whole, Begun, Useless };  // of a subset

    Code ReadChain() {
        const std::string_view first = NextLine();
        if (first != "II\n" && first != "II\r\n") return Code::WrongFormat;
        for (std::int64_t start = 0; start < m_FileSize;) {
            const SubsetHeader header = ReadHeader(start);
            m_Lasting = header;
            if (!header.DataStart) return Code::NoDataPosition;
            if (!ReadSubset(header)) return Code::Damaged;
            const std::int64_t next = header.NextSubset ? *header.NextSubset : m_FileSize;
            if (next <= std::exchange(start, next)) return Code::Damaged;  // it would go round for ever
        }
        return Code::Success;
    }

    SubsetHeader ReadHeader(std::int64_t start) {
        SubsetHeader header(m_Lasting);
        if (!GoTo(start)) return header;
        while (!(header.DataStart && m_File.GetPosition() >= *header.DataStart) && !m_File.IsAtEOF() &&
               !m_File.HasErrors()) {
            header.Read(NextLine());
        }
        Count(m_File.GetPosition() - start);
        return header;
    }

    bool ReadSubset(const SubsetHeader& header) {
        const bool hasScans = header.HasScans && !header.IsRangeImage;
        std::vector<ScanRecord> scans;
        std::vector<FloatTriple> directions;
        if (hasScans) {
            if (!ReadTable(header.ScanTableStart, header.ScanCount, scans)) return false;
            directions.resize(scans.size());
            const std::optional<int> start = header.DirectionTableStart;
            if (start && !ReadTable(*start, header.ScanCount, directions)) return false;
        }
        if (m_BytesAllowed < 0 || !GoTo(*header.DataStart)) return false;

        // Scans are thinned out only between them, so that each stays one stripe.
        SubsetCloud subset(header.Placement, hasScans || header.IsRangeImage ? 0 : m_MaxPoints);
        GVector3 orientation;
        if (header.Orientation) {
            orientation = subset.DirectionFor(*header.Orientation, header.Placement.Linear().Inverse());
            subset.Cloud.NewPatch(m_PatchCount++, nullptr, &orientation, nullptr);
        }
        const Outcome outcome = header.IsRangeImage ? ReadRangeImage(header, orientation, subset)
                                : hasScans          ? ReadScans(header, scans, directions, subset)
                                                    : ReadPoints(header, header.PointCount, subset);
        if (outcome == Outcome::Useless) return false;
        if (!header.IsRangeImage && HasMoreThan(1, subset)) subset.ThinOut(m_MaxPoints);
        subset.Place();
        Clouds.push_back(subset.Cloud);
        return outcome == Outcome::Whole;
    }

    Outcome ReadPoints(const SubsetHeader& header, int count, SubsetCloud& subset) {  // from where the file stands
        if (!Holds(count, PointSize)) return Outcome::Useless;
        for (int i = 0; i < count; ++i) {
            IntegerTriple point;
            if (m_File.Read(&point, 1, sizeof point) != 1) return Outcome::Useless;
            subset.Add(header.HasIntegers ? ToVector(point) : ToVector(std::bit_cast<FloatTriple>(point)));
            Count(PointSize);
        }
        return Outcome::Whole;
    }

    Outcome ReadScans(const SubsetHeader& header, const std::vector<ScanRecord>& scans,
                      const std::vector<FloatTriple>& directions, SubsetCloud& subset) {
        for (std::size_t i = 0; i < scans.size(); ++i) {
            const ScanRecord& scan = scans[i];
            if (scan.FirstPoint < 0 || !GoTo(*header.DataStart + PointSize * scan.FirstPoint)) return Outcome::Begun;
            const std::string name(scan.Name, std::ranges::find(scan.Name, '\0'));
            subset.BeginStripe(subset.DirectionFor(ToVector(directions[i]), header.TurnOfScans), &name);
            if (ReadPoints(header, scan.PointCount, subset) != Outcome::Whole) return Outcome::Useless;
            if (HasMoreThan(2, subset)) subset.ThinOut(m_MaxPoints);
        }
        return Outcome::Whole;
    }

    // The depths reach up to the table that tells their pixels. A new row begins a stripe, and so does a gap.
    Outcome ReadRangeImage(const SubsetHeader& header, const GVector3& direction, SubsetCloud& subset) {
        const std::int64_t depthBytes = std::int64_t(header.PixelTableStart) - *header.DataStart;
        if (depthBytes < 0 || header.PointCount < 0) return Outcome::Useless;
        const std::int64_t count = (depthBytes + 3) / 4;
        std::vector<float> depths;
        std::vector<Pixel> pixels;
        const bool isWhole =
            ReadTable(*header.DataStart, count, depths) && ReadTable(header.PixelTableStart, count, pixels);

        const GVector3& scale = header.PixelScale;
        for (std::size_t i = 0; i < std::min(pixels.size(), std::size_t(header.PointCount)); ++i) {
            const auto [column, row] = pixels[i];
            if (i == 0 || row > pixels[i - 1].Row || std::abs(column - pixels[i - 1].Column) > 1) {
                subset.BeginStripe(direction, nullptr);
            }
            subset.Add({column * scale.x, row * scale.y, depths[i] * scale.z});
        }
        return isWhole ? Outcome::Whole : Outcome::Begun;
    }

    bool HasMoreThan(std::size_t timesTheMaximum, const SubsetCloud& subset) const {
        return m_MaxPoints != 0 && subset.Cloud.GetPointCount() > timesTheMaximum * m_MaxPoints;
    }

    // ---- The file

    std::string_view NextLine() {  // with its end; a longer one comes in pieces
        return m_File.GetString(m_Line, sizeof m_Line) ? m_Line : "";
    }
    bool GoTo(std::int64_t position) {
        return position >= 0 && m_File.SetPosition(FileContainer::Origin::Start, position) == 0;
    }
    bool Holds(std::int64_t count, std::int64_t size) const {  // from where it stands
        return count == 0 || (count > 0 && count * size <= std::min(m_FileSize - m_File.GetPosition(), m_BytesAllowed));
    }

    // False when the table isn't whole: then it has the records that the file holds.
    template <class Record>
    bool ReadTable(std::int64_t start, std::int64_t count, std::vector<Record>& table) {
        constexpr std::int64_t Size = sizeof(Record);
        if (count <= 0 || start > m_FileSize || !GoTo(start)) return count == 0;
        table.resize(std::size_t(std::min(count, (m_FileSize - start) / Size)));
        if (!table.empty()) table.resize(m_File.Read(table.data(), table.size(), Size));
        Count(std::ssize(table) * Size);
        return std::ssize(table) == count;
    }

    void Count(std::int64_t bytes) {
        m_BytesAllowed -= bytes;
        m_Progress.Progress(double(bytes), ProgressMode::Increment);
    }

    FileContainer& m_File;
    const std::int64_t m_FileSize;
    const unsigned m_MaxPoints;
    General::ThermProgress m_Progress;
    // Scans and subsets may name the same bytes, but not without end: a small file could fill all memory. So there is
    // at most a point for each byte of the file.
    std::int64_t m_BytesAllowed;
    LastingValues m_Lasting;
    std::size_t m_PatchCount = 0;
    char m_Line[255];
};

}  // namespace

Container::Result<AC::LoadOutput, AC::ExitCodeLoad> AC::Load(const LoadInput& iParam) try {
    FileContainer file(iParam.filePath, EFileOpenMode::BinaryRead);
    if (!file.IsOpen()) return {{}, Code::ImpossibleToOpenFile};
    if (file.GetFileSize() < 0) return {{}, Code::Failure};

    AcReader reader(file, iParam);
    const Code code = reader.ReadAll();
    if (iParam.splitSubsets || reader.Clouds.empty()) return {{std::move(reader.Clouds)}, code};
    PointCloud all;
    for (const PointCloud& cloud : reader.Clouds) all.AddCloud(cloud);
    return {{{all}}, code};
} catch (...) {
    HandleException();
    return {{}, Code::Failure};
}

}  // namespace kyl::IO::Cloud
