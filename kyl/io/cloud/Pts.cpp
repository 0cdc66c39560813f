// PTS: blocks of text, each a line with the number of its points and a line for each of them. How many numbers these
// have tells what they are. Intensities mostly go from -2047 to 0, which become 0 to 1.
#include <array>

#include "kyl/data/cloud/CloudValues_internal.h"
#include "kyl/data/extradata/CloudExtraDataTypes.h"
#include "kyl/io/cloud/PointAppender_internal.h"
#include "kyl/io/cloud/PointsToWrite_internal.h"
#include "kyl/io/cloud/TextFile_internal.h"
#include "kyl/platform/Exception.h"
#include "kyl/platform/table/TableSimple.h"

namespace kyl::Data::Cloud {

using ExtraData::CloudIntensityTempExtraData;
using General::KylString;
using Primitive::ColorValue;
using namespace IO::Cloud;

namespace {

constexpr float IntensitySteps = 2047.0f;  // usual intensities in these files go from -2047 to 0
constexpr std::size_t MostNumbers = 10;

// The value type by the count of numbers; three more at the end are a normal, which is ignored.
constexpr int Refused = -1;
constexpr std::array<int, MostNumbers + 1> TypeOfLine = {
    Refused,             // 0
    Refused,             // 1
    GCloud::NoValue,     // x y
    GCloud::NoValue,     // x y z
    GCloud::FloatValue,  // x y z i
    Refused,             // 5
    GCloud::RgbColor,    // x y z r g b
    GCloud::Intensity,   // x y z i r g b
    GCloud::NoValue,     // x y z and five unknown ones
    GCloud::RgbColor,    // x y z r g b u v w
    GCloud::Intensity,   // x y z i r g b u v w
};

// Colours are taken for fractions until a channel above 1 shows that they aren't.
void SetColor(ColorValue& value, const double* rgb, bool& areFractions) {
    if (rgb[0] > 1.0 || rgb[1] > 1.0 || rgb[2] > 1.0) areFractions = false;
    if (areFractions) {
        const auto fraction = [&](int i) { return float(std::max(rgb[i], 0.0)); };
        value.SetRGB(fraction(0), fraction(1), fraction(2));
    } else {
        value.SetRGB(LowByte(rgb[0]), LowByte(rgb[1]), LowByte(rgb[2]));
    }
}

// Each step is false when the file is damaged.
class PtsReader {
public:
    using Line = LineNumbers<MostNumbers>;

    PtsReader(ParsedLines<Line>& lines, unsigned maxPoints) : m_Lines(lines), m_MaxPoints(maxPoints) {}

    bool ReadAll(bool splitBlocks, Collection::TableSimpleOf<GCloud>& clouds) {
        while (const Line* const line = m_Lines.Next()) {
            if (line->IsBlank) continue;
            if (line->Count != 1 || line->Values[0] <= -1.0) return false;
            const std::uint64_t count = ToCount(line->Values[0]);
            if (count > 0 && !(ReadBlock(count) && (!splitBlocks || FinishCloud(clouds)))) return false;
        }
        return splitBlocks || FinishCloud(clouds);
    }

private:
    bool ReadBlock(std::uint64_t count) {
        const Line* line = m_Lines.Next();
        const std::size_t width = line ? line->Count : 0;
        const int type = TypeOfLine[width];
        if (type == Refused) return false;
        if (type != GCloud::NoValue) SetValueType(*m_Cloud, type);

        PointAppender appender(*m_Cloud, m_MaxPoints, PointAppender::Ranges::AreSetLater);
        float intensity = 0.0f;
        bool areFractions = true;
        appender.Record.HasColor = type != GCloud::NoValue;
        if (type == GCloud::Intensity) appender.Record.AddExtraData<CloudIntensityTempExtraData>(intensity);
        for (std::uint64_t i = 0; i < count; ++i) {
            if (i > 0) line = m_Lines.Next();
            if (!line || line->Count != width) return false;
            const std::array<double, MostNumbers>& numbers = line->Values;
            appender.Point = {numbers[0], numbers[1], numbers[2]};
            if (type == GCloud::FloatValue || type == GCloud::Intensity) m_Range.Widen(intensity = float(numbers[3]));
            if (type == GCloud::FloatValue) appender.Value.SetValueFloat(intensity);
            if (type == GCloud::RgbColor) SetColor(appender.Value, &numbers[3], areFractions);
            if (type == GCloud::Intensity) SetColor(appender.Value, &numbers[4], areFractions);
            appender.Add();
        }
        return true;
    }

    bool FinishCloud(Collection::TableSimpleOf<GCloud>& clouds) {
        if (m_MaxPoints != 0) m_Cloud->Reduce(m_MaxPoints, nullptr);
        if (m_Cloud->GetType() == GCloud::FloatValue) SettleValues();
        if (m_Cloud->GetType() == GCloud::Intensity && m_Range.Min < m_Range.Max && !SettleIntensities()) return false;
        m_Cloud->DeleteExtraData(General::GetFactoryTypeId<CloudIntensityTempExtraData>());
        clouds.Add(m_Cloud.get());
        (void)m_Cloud.release();
        m_Cloud = std::make_unique<GCloud>();
        return true;
    }

    bool HasUsualRange() const { return m_Range.Min >= -IntensitySteps && m_Range.Max <= 0.0f; }
    static float ToFraction(float intensity) { return intensity / IntensitySteps + 1.0f; }

    void SettleValues() {
        if (m_Range.Min >= m_Range.Max) return SetValueType(*m_Cloud, GCloud::NoValue);
        if (!HasUsualRange())
            return SetValueType(*m_Cloud, GCloud::FloatValue, {.Min = m_Range.Min, .Max = m_Range.Max});
        for (ColorValue& value : CloudRange(*m_Cloud, Component::WriteUntypedColor())) {
            if (value.GetValueFloat() <= 0.0f)
                value.SetValueFloat(ToFraction(value.GetValueFloat()));  // else it has none
        }
        SetValueType(*m_Cloud, GCloud::FloatValue, {.Max = 1.0f});
    }

    bool SettleIntensities() {
        if (!HasUsualRange()) return m_Cloud->TransferFloatDataToColorVal(m_Range.Min, m_Range.Max) == 0;
        if (!m_Cloud->IsExtraDataDefinedOnAllPoints(General::GetFactoryTypeId<CloudIntensityTempExtraData>()))
            return false;
        for (float& intensity : CloudRange(*m_Cloud, Component::WriteExtraData<CloudIntensityTempExtraData>())) {
            intensity = ToFraction(intensity);
        }
        return m_Cloud->TransferFloatDataToColorVal(0.0f, 1.0f) == 0;
    }

    ParsedLines<Line>& m_Lines;
    const unsigned m_MaxPoints;
    std::unique_ptr<GCloud> m_Cloud = std::make_unique<GCloud>();
    ValueRange m_Range;  // of all blocks so far
};

int ToFileIntensity(float value, float min, float max) {
    const float steps = (IntensitySteps * max - IntensitySteps * value) / (min - max);
    return std::abs(steps) < 1e9f ? int(steps) : 0;
}

}  // namespace

int GCloud::LoadCloudPts(const KylString& path, int splitBlocks, Collection::TableSimpleOf<GCloud>*& clouds,
                         Thermometer* progress, unsigned maxPoints) try {
    clouds = nullptr;
    ParsedLines<PtsReader::Line> lines(path, progress,
                                       [](std::string_view text, PtsReader::Line& line) { line.Scan(text); });
    if (!lines.IsOpen()) return LoadResult::NotOpened;
    Collection::TableSimpleDOf<GCloud> read;
    if (!PtsReader(lines, maxPoints).ReadAll(splitBlocks != 0, read)) return LoadResult::Damaged;
    clouds = new Collection::TableSimpleOf<GCloud>;
    clouds->Swap(read);
    return LoadResult::Done;
} catch (...) {
    HandleException();
    return LoadResult::Exception;
}

int GCloud::SavePts(const KylString& path, short append, Thermometer* progress) const {
    std::size_t count = 0;
    const int result = WriteTextFile(path, append != 0, [&](LineWriter& out) {
        General::ThermProgress steps(progress, double(GetNumber()));
        // The format can't tell a point that is nowhere: its line would count as damaged.
        const PointsToWrite points(*this);
        for (const GPointDouble& p : CloudRange(*this, Component::Coordinate())) count += p.IsValid();
        (out << count).EndLine();
        const auto write = [&](std::size_t first, std::size_t end, LineWriter& lines) {
            points.ForEach(first, end, [&](const PointToWrite& point) {
                if (!point.Position.IsValid()) return;
                lines << point.Position << (point.Value ? ToFileIntensity(*point.Value, points.Min, points.Max) : 0);
                if (m_Type == RgbColor || m_Type == Intensity) lines << point.Rgb[0] << point.Rgb[1] << point.Rgb[2];
                lines.EndLine();
            });
        };
        out.PutRows(GetNumber(), write, steps);
    });
    return result == SaveResult::Done && count < GetNumber() ? SaveResult::PointsLeftOut : result;
}

}  // namespace kyl::Data::Cloud
