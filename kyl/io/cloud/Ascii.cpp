// Text with a point in each line. There are two readers: one splits lines at the separators that it is told, and drops
// those that don't fit the format; the other picks the numbers out of whatever stands there.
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

// Makes points of the columns of lines. What a line leaves out, but for its place, stays as the one before had it.
class PointBuilder {
public:
    PointBuilder(GCloud& cloud, std::string_view format, bool withDirections, bool withNames, unsigned maxPoints)
        : m_Cloud(cloud),
          m_Appender(cloud, maxPoints),
          m_HasColour(HasAny(format, "RGBrgb")),
          m_HasFractions(HasAny(format, "rgb")),
          m_HasIntensity(HasAny(format, "Ii")) {
        GCloudPointData& record = m_Appender.Record;
        record.HasColor = m_HasColour || m_HasIntensity;
        if (withDirections && HasAny(format, "UVW")) record.AddExtraData<ExtraData::CloudScanDirExtraData>(m_Direction);
        if (withNames && HasAny(format, "O")) record.AddExtraData<ExtraData::CloudNameExtraData>(Name);
        if (m_HasColour && m_HasIntensity) record.AddExtraData<CloudIntensityTempExtraData>(m_StoredIntensity);
        std::ranges::fill(m_Colour, m_HasFractions ? 0.5 : 128.0);
        if (!m_HasColour && cloud.GetType() == GCloud::FloatValue && cloud.GetNumber() > 0) {
            m_Range = {cloud.GetValMin(), cloud.GetValMax()};
        }
    }

    KylString Name;

    // Where the number of a column goes; to no purpose for letters that mean nothing.
    double& operator[](char letter) {
        constexpr std::string_view Letters = "XYZxyzRGBrgbUVWIi";
        const std::size_t i = Letters.find(letter);
        if (i < 6) return m_Appender.Point[i % 3];
        if (i < 12) return m_Colour[i % 3];
        if (i < 15) return m_Direction[i % 3];
        return i < Letters.size() ? m_Intensity : m_Ignored;
    }
    void BeginLine() { m_Appender.Point = {}; }

    void AddPoint() {
        const auto [r, g, b] = m_Colour;
        m_StoredIntensity = float(m_Intensity);
        if (m_HasFractions) {
            m_Appender.Value.SetRGB(float(r), float(g), float(b));
        } else if (m_HasColour) {
            m_Appender.Value.SetRGB(LowByte(r), LowByte(g), LowByte(b));
        } else {
            m_Appender.Value.SetValueFloat(m_StoredIntensity);
        }
        m_Range.Widen(m_StoredIntensity);
        m_Appender.Add();
    }

    void Finish() {
        m_Appender.Finish();
        SettleIntensities();
        m_IfBrokenOff.Drop();
    }

private:
    // Beside a colour, an intensity is stored as a step within the range of all. Until that is known it waits as extra
    // data of its point.
    void SettleIntensities() {
        if (!m_HasIntensity) return;
        const ValueRange range = m_Range.IsEmpty() ? ValueRange{0.0f, 0.0f} : m_Range;
        if (!m_HasColour) {
            m_Cloud.SetValMin(range.Min);
            m_Cloud.SetValMax(range.Max);
            return;
        }
        const int waiting = General::GetFactoryTypeId<CloudIntensityTempExtraData>();
        using Waiting = Component::ReadExtraData<CloudIntensityTempExtraData>;
        Collection::TableClusterOf<float> intensities;
        for (const GCloudSubset* const subset : m_Cloud.GetSubsets()) {
            if (!subset->IsExtraDataDefined(waiting)) continue;
            for (const float value : CloudRange<1, Waiting>::OfSubset(m_Cloud, subset->GetIndexInCloud(), {})) {
                intensities.New(value);
            }
        }
        m_Cloud.DeleteExtraData(waiting);
        m_Cloud.MergeIntensityTable(intensities, range.Min, range.Max);
    }

    GCloud& m_Cloud;
    PointAppender m_Appender;
    const bool m_HasColour, m_HasFractions, m_HasIntensity;
    std::array<double, 3> m_Colour;
    double m_Intensity = 0.0, m_Ignored = 0.0;
    float m_StoredIntensity = 0.0f;
    GVector3 m_Direction;
    ValueRange m_Range;
    ScopeBase m_IfBrokenOff{[this] { SettleIntensities(); }};  // the points so far stay
};

struct Column {
    char Letter;
    double* Target;
};

// Letters that the reader doesn't know are as good as none.
std::vector<Column> ColumnsOf(std::string_view format, std::string_view unknown, PointBuilder& point) {
    std::vector<Column> columns;
    for (const char letter : format) columns.push_back({letter, &point[HasAny(unknown, {&letter, 1}) ? '?' : letter]});
    return columns;
}

// ---- With given separators

std::string_view Trimmed(std::string_view text, char c) {
    while (c != 0 && text.starts_with(c)) text.remove_prefix(1);
    while (c != 0 && text.ends_with(c)) text.remove_suffix(1);
    return text;
}

bool ReadFields(Fields fields, std::span<const Column> columns, char trimmed, PointBuilder& point) {
    for (const auto& [letter, target] : columns) {
        std::string_view field;
        const bool isThere = fields.Next(field);
        if (letter == '?') continue;
        if (!isThere) return false;
        if (letter == 'O') {
            point.Name = Trimmed(field, trimmed);
        } else if (IsIntensity(letter) && field.size() == 1 && field[0] == LooseNumbers::Gap) {
            *target = ColorValue::NoValue;
        } else if (const std::optional<double> number = ParseNumberField(field)) {
            *target = *number;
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
    if (std::exchange(patchId, header.PatchId) != header.PatchId) {
        cloud.NewPatch(std::size_t(patchId), direction ? &header.Position : nullptr, direction, nullptr);
    }
}

// ---- With any separators

std::size_t ReadNumbers(std::string_view line, std::span<const Column> columns) {  // returns how many there were
    std::size_t count = 0;
    for (LooseNumbers numbers(line, true); count < columns.size() && numbers.Find(); ++count) {
        const auto& [letter, target] = columns[count];
        const bool hasNoValue = IsIntensity(letter) && numbers.IsGap();
        *target = letter == 'R' || letter == 'G' || letter == 'B' ? numbers.Take<int>() : numbers.Take();
        if (hasNoValue) *target = ColorValue::NoValue;
    }
    return count;
}

// Here a header need not repeat what the one before said.
class StripeReader {
public:
    StripeReader(GCloud& cloud, bool withDirections, bool withPatches)
        : m_Cloud(cloud), m_WithDirections(withDirections), m_WithPatches(withPatches) {
        m_Header.Position.InitInvalid();
    }

    void Begin(std::string_view line) {
        m_Header.Read(line);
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
    std::optional<int> m_PatchId;
};

}  // namespace

int GCloud::LoadCloudAscii(const KylString& path, const char* format, const char* separators, char trimmed, int options,
                           Thermometer* progress, unsigned maxPoints) {
    constexpr std::size_t MostColumns = 1000;
    const std::string_view letters = format ? format : "", between = separators ? separators : "";
    LineReader lines(path, progress);
    if (letters.size() < 2 || !lines.IsOpen()) return 1;
    const bool hasTitle = options & 1;
    const std::size_t shortest = (letters.size() - 1) * between.size() + letters.size();  // with the end of the line

    PointBuilder point(*this, letters, true, true, maxPoints);
    const std::vector<Column> columns = ColumnsOf(letters.substr(0, MostColumns), "xyz", point);
    StripeHeader header;
    bool hasHeaders = false;
    int patchId = -1, shortLines = 0;
    for (std::string_view line; lines.Next(line);) {
        if (lines.GetLineNumber() == 1) {
            hasHeaders = ParseStripeHeaderLine(header, line);
            if (hasTitle && !hasHeaders) continue;
        }
        point.BeginLine();
        if (line.size() + 1 < shortest) {
            ++shortLines;
        } else if (hasHeaders && ParseStripeHeaderLine(header, line)) {
            BeginStripe(*this, header, patchId);
        } else if (ReadFields({line, between}, columns, trimmed, point)) {
            point.AddPoint();
        }
    }
    point.Finish();
    return shortLines;
}

void GCloud::LoadCloudAscii(const KylString& path, Thermometer* progress, unsigned maxPoints, const char* format,
                            unsigned options) {
    const bool withScanner = options & AsciiOption::KeepScanner, takesShortLines = options & AsciiOption::ShortLines,
               keepsPatches = options & AsciiOption::NoMorePatches;
    LineReader lines(path, progress);
    lines.RequireOpen();
    const AsciiLayout layout = format ? AsciiLayout{format} : AsciiLayout::Detect(path);
    if (layout.Format.empty()) throw Exception::EFileError::E_UnknownFormat(path, nullptr);

    const int patch = General::GetFactoryTypeId<Attribute::CloudPatch>();
    StripeReader stripes(*this, layout.HasDirections, !keepsPatches || GetTotalAttributeCount(patch, false) == 0);
    PointBuilder point(*this, layout.Format, withScanner, false, maxPoints);
    const std::vector<Column> columns = ColumnsOf(layout.Format, "", point);
    const std::size_t fewest = takesShortLines ? 1 : columns.size();
    for (std::string_view line; lines.Next(line);) {
        point.BeginLine();
        if (layout.IsHeader(line)) {
            if (withScanner) stripes.Begin(line);
        } else if (!layout.IsComment(line) && ReadNumbers(line, columns) >= fewest) {
            point.AddPoint();
        }
    }
    point.Finish();
}

}  // namespace kyl::Data::Cloud
