// PTX, the text of terrestrial scans. Each scan is:
//
//     columns              of its grid
//     rows
//     x y z                the scanner's position, and in three more lines its axes
//     x y z 0              three lines with the images of the axes
//     x y z 1              and one with that of the origin: together they place the points
//     x y z i [r g b]      a line for each cell, with an intensity; 0 0 0 where the beam hit nothing
#include <cmath>

#include "kyl/data/cloud/CloudValues_internal.h"
#include "kyl/data/cloud/GCloud.h"
#include "kyl/data/cloud/ScanPositionHelper.h"
#include "kyl/data/extradata/CloudExtraDataTypes.h"
#include "kyl/foundation/Exceptions.h"
#include "kyl/io/cloud/PointAppender_internal.h"
#include "kyl/io/cloud/PointsToWrite_internal.h"
#include "kyl/io/cloud/TextFile_internal.h"
#include "kyl/platform/table/TableSimple.h"

namespace kyl::Data::Cloud {

using ExtraData::CloudIntensityTempExtraData;
using General::KylString;
using General::TextScanner;
using Primitive::ColorValue;
using namespace IO::Cloud;

namespace {

// ---- Reading

enum ReadResult : int { Read = 0, Incomplete = 1, Failed = 2, IntensitiesMissing = 3 };

// The numbers that a line begins with; 0 behind them.
struct Line {
    std::array<double, 7> Numbers;
    bool IsBlank, HasColour;  // more than four words

    // Numbers that the line lacks become 0, so nothing is left of an earlier one. A line that
    // starts with some other word has a count of 0 but isn't blank. Colour takes a fifth word: 1 2
    // 3 0.5 has none, 1 2 3 0.5 7 8 9 has.
    void Parse(std::string_view line) {
        TextScanner text(line);
        const std::size_t count = text.TakeUpTo(Numbers);
        std::fill(Numbers.begin() + std::ptrdiff_t(count), Numbers.end(), 0.0);
        const bool hasMore = !text.TakeWord().empty();
        IsBlank = count == 0 && !hasMore;
        HasColour = count > 4 || hasMore;
    }
    GVector3 GetVector() const { return {Numbers[0], Numbers[1], Numbers[2]}; }
};
using Lines = ParsedLines<Line>;

// Clamped before LowByte, which would keep just the low byte of a larger number. So 300 becomes
// 250, as does 255, and -3 becomes 0.
std::uint8_t ToChannel(double number) {
    constexpr double Brightest = 250.0;
    return LowByte(std::clamp(number, 0.0, Brightest));
}

struct ScanHeader {
    std::uint64_t CellCount = 0;
    Math::Algebra::Matrix3x4 Placement;
};

std::optional<ScanHeader> ReadHeader(const Line* line, Lines& lines) {  // from its first line on
    ScanHeader header;
    double cells = 1.0;
    for (int i = 0; i < 10; ++i) {
        if (i > 0 && !(line = lines.Next())) return std::nullopt;
        // Multiplied as doubles, since the product of two large counts could overflow 64 bits. 100
        // columns and 50 rows make 5000 cells.
        if (i < 2) cells *= double(ToCount(line->Numbers[0]));
        if (i >= 6 && i < 9) header.Placement.SetColumn(i - 6, line->GetVector());
        if (i == 9) header.Placement.t = line->GetVector();
    }
    header.CellCount = ToCount(cells);
    return header;
}

// Intensities that are all the same tell nothing, and are dropped.
ReadResult SettleIntensities(GCloud& cloud, const ValueRange& range) {
    const bool hasColors = cloud.GetType() == GCloud::RgbColor;
    if (range.Min < range.Max) {
        SetValueType(cloud, hasColors ? GCloud::Intensity : GCloud::FloatValue, {.Min = range.Min, .Max = range.Max});
        if (hasColors && cloud.TransferFloatDataToColorVal(range.Min, range.Max) != 0) return IntensitiesMissing;
    } else if (hasColors) {
        cloud.DeleteExtraData(General::GetFactoryTypeId<CloudIntensityTempExtraData>());
    } else if (!range.IsEmpty()) {
        // Min equals Max here, as when each intensity is 0.5. An empty range, from a scan without
        // a single hit, leaves the type as ReadCells set it.
        SetValueType(cloud, GCloud::NoValue);
    }
    return Read;
}

// Fills the cloud with one scan. A grid without cells, or a file that ends before the last cell,
// gives Incomplete, and the caller then drops this cloud.
ReadResult ReadCells(Lines& lines, const ScanHeader& header, GCloud& cloud, unsigned maxPoints) {
    const Line* line = header.CellCount == 0 ? nullptr : lines.Next();
    if (!line) return Incomplete;
    // The first cell decides for the whole scan, even if the beam hit nothing there. Later lines
    // without colours have zeros in their place, hence black.
    const bool hasColors = line->HasColour;
    SetValueType(cloud, hasColors ? GCloud::RgbColor : GCloud::FloatValue);

    PointAppender appender(cloud, maxPoints, PointAppender::Ranges::AreSetLater);
    // The record refers to this variable, so assigning it is what gives the next point its
    // intensity.
    float intensity = 0.0f;
    ValueRange range;
    appender.Record.HasColor = true;
    if (hasColors) appender.Record.AddExtraData<CloudIntensityTempExtraData>(intensity);
    for (std::uint64_t cell = 0; cell < header.CellCount; ++cell) {
        // The first line is there already. A blank line counts as a cell too, and its zeros make
        // it a miss.
        if (cell > 0 && !(line = lines.Next())) return Incomplete;
        const GPointDouble point(line->GetVector());
        // Tested before the point is placed, as the matrix would turn 0 0 0 into the scanner's
        // position. Misses don't widen the range either.
        if (point.x == 0.0 && point.y == 0.0 && point.z == 0.0) continue;
        appender.Point = header.Placement * point;
        intensity = float(line->Numbers[3]);
        range.Widen(intensity);
        if (hasColors) {
            const std::uint8_t rgb[] = {ToChannel(line->Numbers[4]), ToChannel(line->Numbers[5]),
                                        ToChannel(line->Numbers[6])};
            appender.Value.SetRGB(rgb);
        } else {
            appender.Value.SetValueFloat(intensity);
        }
        appender.Add();
    }
    // Has to come before SettleIntensities, which works on what the cloud holds: points may still
    // be waiting in the appender.
    appender.Finish();
    return SettleIntensities(cloud, range);
}

ReadResult ReadScans(Lines& lines, Collection::TableSimpleOf<GCloud>& clouds, unsigned maxPoints, bool withPatches) {
    std::size_t number = 0;
    while (const Line* const line = lines.Next()) {
        if (line->IsBlank) continue;
        const std::optional<ScanHeader> header = ReadHeader(line, lines);
        if (!header) return Incomplete;
        auto cloud = std::make_unique<GCloud>();
        const GPointDouble scanner(header->Placement.t);
        if (withPatches) cloud->NewPatch(number, &scanner, nullptr, nullptr);
        // Scans before the one that failed stay in the list.
        if (const ReadResult result = ReadCells(lines, *header, *cloud, maxPoints); result != Read) return result;
        // Released only after Add, so that the cloud is still freed if Add throws.
        clouds.Add(cloud.get());
        (void)cloud.release();
        ++number;
    }
    return Read;
}

// ---- Writing

using Station = ScanPositionHelper::PatchStripeCollectionByScanPosition::Station;

// A point may lie in a patch and in a stripe. It goes to the first station that has it; those left without one go.
std::vector<Station> FindStations(const GCloud& cloud) {
    ScanPositionHelper::PatchStripeCollectionByScanPosition collection;
    ScanPositionHelper::GetFusionablePatchesAndStripesByScanPos(&cloud, collection, true, true);
    std::vector<bool> isTaken(cloud.GetNumber());
    std::vector<Station> stations;
    for (const Station& all : collection.GetStations()) {
        Station own{all.Position, {}, 0};
        for (const auto& [first, count] : all.Ranges) {
            for (std::uint64_t i = first; i < first + count; ++i) {
                if (isTaken[i]) continue;
                isTaken[i] = true;
                // The total guards back() while there are no ranges. Points 0 to 4, of which 2 is
                // taken, give the ranges (0, 2) and (3, 2).
                const bool follows = own.Total > 0 && own.Ranges.back().first + own.Ranges.back().second == i;
                if (!follows) own.Ranges.emplace_back(i, 0);
                ++own.Ranges.back().second;
                ++own.Total;
            }
        }
        if (own.Total > 0) stations.push_back(std::move(own));
    }
    return stations;
}

// The grid is nearly square, with few cells to spare: (a - b)(a + b) = a² - b². Returns the number of its cells.
std::uint64_t WriteHeader(LineWriter& out, const Station& station) {
    // For 10 points a is 4 and b is 2, which makes 2 columns, 6 rows and 12 cells. Rounding a up
    // and b down keeps the cells from being fewer than the points: with b = 3 there would be 7.
    const auto a = std::uint64_t(std::ceil(std::sqrt(double(station.Total))));
    const auto b = std::uint64_t(std::sqrt(double(a * a - station.Total)));
    const GPointDouble axes[] = {{1, 0, 0}, {0, 1, 0}, {0, 0, 1}};
    (out << a - b).EndLine();
    (out << a + b).EndLine();
    (out << station.Position).EndLine();
    for (const GPointDouble& axis : axes) (out << axis).EndLine();
    // The axes stay as they are: WriteScan subtracts the station's position from each point, and
    // the translation in the next line adds it again.
    for (const GPointDouble& axis : axes) (out << axis << 0).EndLine();
    (out << station.Position << 1).EndLine();
    return a * a - b * b;
}

void WriteScan(LineWriter& out, const GCloud& cloud, const Station& station, General::ThermProgress& steps) {
    constexpr double UnknownIntensity = 0.5;  // of a range from 0 to 1
    const bool hasColors = cloud.GetType() == GCloud::RgbColor || cloud.GetType() == GCloud::Intensity;
    const auto writeCell = [&](LineWriter& lines, const GPointDouble& point, double intensity,
                               const std::array<std::uint8_t, 3>& rgb) {
        lines << point << intensity;
        if (hasColors) lines << rgb[0] << rgb[1] << rgb[2];
        lines.EndLine();
    };

    const std::uint64_t cells = WriteHeader(out, station);
    // By default points have a value only if Min < Max, so the division below is never by zero. In
    // a range from 10 to 20, 15 becomes 0.5.
    const PointsToWrite points(cloud);
    for (const auto& [start, count] : station.Ranges) {
        const auto write = [&, start = start](std::size_t first, std::size_t end, LineWriter& lines) {
            points.ForEach(start + first, start + end, [&](const PointToWrite& point) {
                const double intensity =
                    point.Value ? (*point.Value - points.Min) / (points.Max - points.Min) : UnknownIntensity;
                writeCell(lines, GPointDouble(point.Position - station.Position), intensity, point.Rgb);
            });
        };
        out.PutRows(count, write, steps);
    }
    // A reader expects as many lines as the header promises: 12 cells for 10 points take two more.
    for (std::uint64_t cell = station.Total; cell < cells; ++cell) writeCell(out, {}, UnknownIntensity, {});
}

}  // namespace

// A file that can't be opened gives Incomplete as well. The lowest bit of the options asks for a
// patch with the scanner's position in each cloud.
int GCloud::LoadCloudPtx(const KylString& path, Collection::TableSimpleOf<GCloud>& clouds, Thermometer* progress,
                         unsigned maxPoints, unsigned options) {
    try {
        Lines lines(path, progress, [](std::string_view text, Line& line) { line.Parse(text); });
        return lines.IsOpen() ? ReadScans(lines, clouds, maxPoints, options & 1) : Incomplete;
    } catch (const Exception::E_Escape&) {
    } catch (...) {
        HandleException();
    }
    // Reached only after an exception. An Incomplete result returns earlier and keeps the scans
    // read so far.
    clouds.DeleteAllAndClear();
    return Failed;
}

int GCloud::SavePtx(const KylString& path, short append, Thermometer* progress) const try {
    const auto stations = FindStations(*this);
    if (stations.empty() && GetNumber() > 0) return SaveResult::PointsLeftOut;  // an older file stays
    std::uint64_t written = 0;
    const int result = WriteTextFile(path, append != 0, [&](LineWriter& out) {
        General::ThermProgress steps(progress, double(GetNumber()));
        for (const Station& station : stations) {
            WriteScan(out, *this, station, steps);
            // No point is in two stations, so a sum below GetNumber() means that some had none.
            written += station.Total;
        }
    });
    return result == SaveResult::Done && written < GetNumber() ? SaveResult::PointsLeftOut : result;
} catch (...) {
    HandleException();
    return SaveResult::Failure;
}

}  // namespace kyl::Data::Cloud
