// Text with a point in each line. There are two readers: one splits lines at the separators that it is told, and drops
// those that don't fit the format; the other picks the numbers out of whatever stands there.
#include <array>
#include <bit>
#include <optional>

#include "kyl/data/cloud/attribute/RangeAttribute.h"
#include "kyl/data/cloud/CloudRange.h"
#include "kyl/data/cloud/component/ExtraData.h"
#include "kyl/data/cloud/GCloud.h"
#include "kyl/data/extradata/CloudExtraDataTypes.h"
#include "kyl/foundation/Exceptions.h"
#include "kyl/io/cloud/AsciiColumns_internal.h"
#include "kyl/io/cloud/PointAppender_internal.h"
#include "kyl/io/cloud/TextFile_internal.h"
#include "kyl/platform/Scope.h"
#include "kyl/platform/table/TableCluster.h"

namespace kyl::Data::Cloud {

using ExtraData::CloudIntensityTempExtraData;
using General::KylString;
using Primitive::ColorValue;
using namespace IO::Cloud;

namespace {

bool HasAny(std::string_view format, std::string_view letters) { return format.find_first_of(letters) != format.npos; }
bool IsIntensity(char letter) { return letter == 'I' || letter == 'i'; }

// Where the numbers of a column go.
enum Slot : int { Place = 0, Colour = 3, Direction = 6, Intensity = 9, Nowhere = 10, SlotCount = 11 };

// Each group of three letters begins at a multiple of three, so the remainder gives the axis or
// channel: 'g' is at 10, and 10 % 3 = 1 makes it slot 4, green. A letter that isn't found has a
// position beyond the end and goes Nowhere.
Slot SlotOf(char letter) {
    constexpr std::string_view Letters = "XYZxyzRGBrgbUVWIi";
    const std::size_t i = Letters.find(letter);
    if (i < 6) return Slot(Place + i % 3);
    if (i < 12) return Slot(Colour + i % 3);
    if (i < 15) return Slot(Direction + i % 3);
    return i < Letters.size() ? Intensity : Nowhere;
}

// What a line says.
struct Line {
    enum class Kind { Point, Header, TooShort, Other };

    std::string_view Text;
    std::optional<std::string_view> Name;
    Kind Is;
    std::uint32_t Slots;  // a bit for each one that the line sets
    // Valid only where Slots has the bit; the others may hold what an earlier line left.
    std::array<double, SlotCount> Numbers;

    // Leaves Numbers and Is alone. The callbacks of both readers set Is right after this.
    void Begin(std::string_view text) {
        Text = text;
        Name.reset();
        Slots = 0;
    }
    void Set(Slot slot, double number) {
        Numbers[slot] = number;
        Slots |= 1u << slot;
    }
};

// Makes points of the columns of lines. What a line leaves out, but for its place, stays as the one before had it.
class PointBuilder {
public:
    // The extra data are registered once, here, with members that Take and AddPoint change for
    // each line.
    PointBuilder(GCloud& cloud, std::string_view format, bool withDirections, bool withNames, unsigned maxPoints)
        : m_Cloud(cloud),
          m_Appender(cloud, maxPoints, PointAppender::Ranges::AreSetLater),
          m_HasColor(HasAny(format, "RGBrgb")),
          m_HasFractions(HasAny(format, "rgb")),
          m_HasIntensity(HasAny(format, "Ii")) {
        GCloudPointData& record = m_Appender.Record;
        // An intensity without a colour is kept in the place of the colour, so it needs this as
        // well.
        record.HasColor = m_HasColor || m_HasIntensity;
        if (withDirections && HasAny(format, "UVW")) record.AddExtraData<ExtraData::CloudScanDirExtraData>(m_Direction);
        if (withNames && HasAny(format, "O")) record.AddExtraData<ExtraData::CloudNameExtraData>(m_Name);
        if (m_HasColor && m_HasIntensity) record.AddExtraData<CloudIntensityTempExtraData>(m_StoredIntensity);
        // A medium grey, for points that come before any line with a colour.
        std::ranges::fill(m_Color, m_HasFractions ? 0.5 : 128.0);
        // Finish sets the limits for the whole cloud, so they must include the intensities already
        // there: with 10 to 50 in the cloud and 20 to 80 in the file, they become 10 to 80.
        if (!m_HasColor && cloud.GetType() == GCloud::FloatValue && cloud.GetNumber() > 0) {
            m_Range = {cloud.GetValMin(), cloud.GetValMax()};
        }
    }

    // Lines that are no points leave their mark, too.
    void Take(const Line& line) {
        // Places don't carry over from the line before: with the format "XY", z is 0.
        m_Appender.Point = {};
        // Takes the lowest bit and clears it, until none is left: 0b1011 visits x, y and red.
        for (std::uint32_t left = line.Slots; left != 0; left &= left - 1) {
            const auto slot = Slot(std::countr_zero(left));
            (*this)[slot] = line.Numbers[slot];
        }
        if (line.Name) m_Name = *line.Name;
        if (line.Is == Line::Kind::Point) AddPoint();
    }
    void Flush() { m_Appender.Flush(); }  // before the cloud gets a stripe

    // Dropping the guard comes last. If anything before it throws, the guard still settles the
    // intensities; after it they aren't settled a second time.
    void Finish() {
        m_Appender.Finish();
        SettleIntensities();
        m_IfBrokenOff.Drop();
    }

private:
    // Columns without a use write to m_Ignored, so Take needs no special case for them.
    double& operator[](Slot slot) {
        if (slot < Colour) return m_Appender.Point[std::size_t(slot)];
        if (slot < Direction) return m_Color[std::size_t(slot - Colour)];
        if (slot < Intensity) return m_Direction[std::size_t(slot - Direction)];
        return slot == Intensity ? m_Intensity : m_Ignored;
    }

    void AddPoint() {
        const auto [r, g, b] = m_Color;
        m_StoredIntensity = float(m_Intensity);
        // One small colour letter in the format is enough for all three channels to count as
        // fractions.
        if (m_HasFractions) {
            m_Appender.Value.SetRGB(float(r), float(g), float(b));
        } else if (m_HasColor) {
            m_Appender.Value.SetRGB(LowByte(r), LowByte(g), LowByte(b));
        } else {
            m_Appender.Value.SetValueFloat(m_StoredIntensity);
        }
        m_Range.Widen(m_StoredIntensity);
        m_Appender.Add();
    }

    // Beside a colour, an intensity is stored as a step within the range of all. Until that is known it waits as extra
    // data of its point.
    void SettleIntensities() {
        // The guard can call this in the middle of a file, when points may still wait in the
        // appender.
        m_Appender.Flush();
        if (!m_HasIntensity) return;
        // The range is still empty when no point has come; then both limits are 0.
        const ValueRange range = m_Range.IsEmpty() ? ValueRange{0.0f, 0.0f} : m_Range;
        // Without a colour the points have their final values already, and only the limits are
        // missing.
        if (!m_HasColor) {
            m_Cloud.SetValMin(range.Min);
            m_Cloud.SetValMax(range.Max);
            return;
        }
        const int waiting = General::GetFactoryTypeId<CloudIntensityTempExtraData>();
        using Waiting = Component::ReadExtraData<CloudIntensityTempExtraData>;
        Collection::TableClusterOf<float> intensities;
        for (const GCloudSubset* const subset : m_Cloud.GetSubsets()) {
            // Subsets from before this file needn't have the waiting intensities.
            if (!subset->IsExtraDataDefined(waiting)) continue;
            for (const float value : CloudRange<1, Waiting>::OfSubset(m_Cloud, subset->GetIndexInCloud(), {})) {
                intensities.New(value);
            }
        }
        // The values have been copied to the table by now, so their temporary places can go.
        m_Cloud.DeleteExtraData(waiting);
        m_Cloud.MergeIntensityTable(intensities, range.Min, range.Max);
    }

    GCloud& m_Cloud;
    PointAppender m_Appender;
    const bool m_HasColor, m_HasFractions, m_HasIntensity;
    std::array<double, 3> m_Color;
    KylString m_Name;
    double m_Intensity = 0.0, m_Ignored = 0.0;
    // The intensity as a float, which is what the extra data are registered with; the slots are
    // written as doubles.
    float m_StoredIntensity = 0.0f;
    GVector3 m_Direction;
    ValueRange m_Range;
    // Must stay the last member: members are destroyed in reverse order, and the function still
    // needs the appender and the range.
    ScopeBase m_IfBrokenOff{[this] { SettleIntensities(); }};  // the points so far stay
};

struct Column {
    // Kept beside the slot because it says more: '?' and 'O' both go Nowhere but are read
    // differently, and 'R' and 'r' share a slot.
    char Letter;
    Slot Target;
};

// Letters that the reader doesn't know are as good as none.
std::vector<Column> ColumnsOf(std::string_view format, std::string_view unknown) {
    std::vector<Column> columns;
    for (const char letter : format)
        columns.push_back({letter, HasAny(unknown, {&letter, 1}) ? Nowhere : SlotOf(letter)});
    return columns;
}

// ---- With given separators

std::string_view Trimmed(std::string_view text, char c) {
    while (c != 0 && text.starts_with(c)) text.remove_prefix(1);
    while (c != 0 && text.ends_with(c)) text.remove_suffix(1);
    return text;
}

// Needs a field for each column except '?', which may even be missing; fields beyond the last
// column are ignored. When it returns false, the slots set so far stay set, and PointBuilder::Take
// still copies them.
bool ReadFields(Fields fields, std::span<const Column> columns, char trimmed, Line& line) {
    for (const auto& [letter, target] : columns) {
        std::string_view field;
        const bool isThere = fields.Next(field);
        if (letter == '?') continue;
        if (!isThere) return false;
        if (letter == 'O') {
            line.Name = Trimmed(field, trimmed);
        } else if (IsIntensity(letter) && field.size() == 1 && field[0] == LooseNumbers::Gap) {
            // Only an intensity may be missing like this. In other columns of numbers a lone gap
            // is no number, and the line gives no point.
            line.Set(target, ColorValue::NoValue);
        } else if (const std::optional<double> number = ParseNumberField(field)) {
            line.Set(target, *number);
        } else {
            return false;
        }
    }
    return true;
}

void BeginStripe(GCloud& cloud, const StripeHeader& header, int& patchId) {
    const GVector3* const direction = header.HasDirection() ? &header.Direction : nullptr;
    cloud.NewStripe(header.Name, direction ? *direction : GVector3(),
                    header.FieldCount == 9 ? &header.Position : nullptr);
    // The exchange stores the new number and compares the old one with it, so a patch begins only
    // where the number changes: 3, 3, 5 after the initial -1 begins patches at the first and third
    // header.
    if (std::exchange(patchId, header.PatchId) != header.PatchId) {
        cloud.NewPatch(std::size_t(patchId), direction ? &header.Position : nullptr, direction, nullptr);
    }
}

// ---- With any separators

std::size_t ReadNumbers(std::span<const Column> columns, Line& line) {  // returns how many there were
    // Has to outlive the scanner below, which may read from it.
    std::string copy;
    std::size_t count = 0;
    for (LooseNumbers numbers(WithDecimalPoints(line.Text, copy), true); count < columns.size() && numbers.Find();
         ++count) {
        const auto& [letter, target] = columns[count];
        // Asked before the number is taken, while the scanner still stands at the gap.
        const bool hasNoValue = IsIntensity(letter) && numbers.IsGap();
        // Capital colour letters mean whole numbers, small ones fractions.
        const double number = letter == 'R' || letter == 'G' || letter == 'B' ? numbers.Take<int>() : numbers.Take();
        line.Set(target, hasNoValue ? double(ColorValue::NoValue) : number);
    }
    return count;
}

// Here a header need not repeat what the one before said.
class StripeReader {
public:
    StripeReader(GCloud& cloud, bool withDirections, bool withPatches)
        : m_Cloud(cloud), m_WithDirections(withDirections), m_WithPatches(withPatches) {
        // A patch is given the position even if no header has named one yet; it must not pass for
        // a real place then.
        m_Header.Position.InitInvalid();
    }

    void Begin(std::string_view line) {
        // Overwrites only the fields that the line has. ParseStripeHeaderLine, which the other
        // reader uses, clears the header first.
        m_Header.Read(line);
        // The seventh field is the first coordinate. If the line ends there, the other two are
        // still those of an earlier header.
        const GPointDouble* const position = m_Header.FieldCount > 6 ? &m_Header.Position : nullptr;
        m_Cloud.NewStripe(m_Header.Name, m_WithDirections ? m_Header.Direction : GVector3(), position);
        if (m_WithPatches && std::exchange(m_PatchId, m_Header.PatchId) != m_Header.PatchId) {
            m_Cloud.NewPatch(std::size_t(m_Header.PatchId), &m_Header.Position, &m_Header.Direction, nullptr);
        }
    }

private:
    GCloud& m_Cloud;
    const bool m_WithDirections, m_WithPatches;
    StripeHeader m_Header;
    // Empty until the first header, which therefore begins a patch whatever its number.
    std::optional<int> m_PatchId;
};

}  // namespace

// Returns how many lines were too short, or 1 without reading when the format has fewer than two
// letters or the file can't be opened.
int GCloud::LoadCloudAscii(const KylString& path, const char* format, const char* separators, char trimmed, int options,
                           Thermometer* progress, unsigned maxPoints) {
    constexpr std::size_t MostColumns = 1000;
    const std::string_view letters = format ? format : "", between = separators ? separators : "";
    if (letters.size() < 2) return 1;
    const bool hasTitle = options & 1;
    // One character for each column, and the separators between them. For "XYZ" and ";" that is 5:
    // "1;2" counts as 4 and is too short, while "1;2;" counts as 5 and fails only in ReadFields.
    const std::size_t shortest = (letters.size() - 1) * between.size() + letters.size();  // with the end of the line
    // Small x, y and z set no place here, but their fields must still be numbers.
    const std::vector<Column> columns = ColumnsOf(letters.substr(0, MostColumns), "xyz");
    StripeHeader header;
    bool hasHeaders = false;
    // The length is tested first, so a very short header counts as a short line. Of a header only
    // its kind is noted; the loop below parses its text again.
    ParsedLines<Line> lines(path, progress, [&](std::string_view text, Line& line) {
        StripeHeader ignored;
        line.Begin(text);
        line.Is = text.size() + 1 < shortest                            ? Line::Kind::TooShort
                  : hasHeaders && ParseStripeHeaderLine(ignored, text)  ? Line::Kind::Header
                  : ReadFields({text, between}, columns, trimmed, line) ? Line::Kind::Point
                                                                        : Line::Kind::Other;
    });
    if (!lines.IsOpen()) return 1;
    // Must come before the first call of Next, since the callback decides by it whether a line can
    // be a header.
    hasHeaders = ParseStripeHeaderLine(header, lines.LookAtFirstLine());

    PointBuilder point(*this, letters, true, true, maxPoints);
    int patchId = -1, shortLines = 0;
    bool isTitle = hasTitle && !hasHeaders;
    while (const Line* const line = lines.Next()) {
        // Skips the first line only, and before the count, so a short title is no short line.
        if (std::exchange(isTitle, false)) continue;
        shortLines += line->Is == Line::Kind::TooShort;
        if (line->Is == Line::Kind::Header) {
            point.Flush();
            ParseStripeHeaderLine(header, line->Text);
            BeginStripe(*this, header, patchId);
        } else {
            point.Take(*line);
        }
    }
    point.Finish();
    return shortLines;
}

void GCloud::LoadCloudAscii(const KylString& path, Thermometer* progress, unsigned maxPoints, const char* format,
                            unsigned options) {
    const bool withScanner = options & AsciiOption::KeepScanner, takesShortLines = options & AsciiOption::ShortLines,
               keepsPatches = options & AsciiOption::NoMorePatches;
    General::StopGauge onlyForStop(progress);
    const AsciiLayout layout = format ? AsciiLayout{format} : AsciiLayout::Detect(path, &onlyForStop);
    // Detect gives an empty format, for instance, when a line has a null byte between other
    // characters.
    if (layout.Format.empty()) throw Exception::EFileError::E_UnknownFormat(path, nullptr);
    const std::vector<Column> columns = ColumnsOf(layout.Format, "");
    // With short lines allowed, "1 2" in the format "XYZRGB" becomes the point (1, 2, 0) in the
    // colour of the line before. Otherwise each column needs its number.
    const std::size_t fewest = takesShortLines ? 1 : columns.size();
    // Comments are ruled out before their numbers are read, so they leave no slot set.
    ParsedLines<Line> lines(path, progress, [&](std::string_view text, Line& line) {
        line.Begin(text);
        line.Is = layout.IsHeader(text)                                             ? Line::Kind::Header
                  : !layout.IsComment(text) && ReadNumbers(columns, line) >= fewest ? Line::Kind::Point
                                                                                    : Line::Kind::Other;
    });
    if (!lines.IsOpen()) throw Exception::EFileError::E_ImpossibleToOpenFile(path);

    const int patch = General::GetFactoryTypeId<Attribute::CloudPatch>();
    // Decided once, before reading: otherwise the first patch of this file would keep out its
    // second.
    StripeReader stripes(*this, layout.HasDirections, !keepsPatches || GetTotalAttributeCount(patch, false) == 0);
    PointBuilder point(*this, layout.Format, withScanner, false, maxPoints);
    while (const Line* const line = lines.Next()) {
        // Without the scanner option headers are passed over, and the points run on without
        // stripes.
        if (line->Is != Line::Kind::Header) {
            point.Take(*line);
        } else if (withScanner) {
            // Points that still wait belong to the stripe before this header.
            point.Flush();
            stripes.Begin(line->Text);
        }
    }
    point.Finish();
}

}  // namespace kyl::Data::Cloud
