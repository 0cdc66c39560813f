// The header gives the elements of the file and the properties of their records. Vertices then go into a cloud or a
// table, and faces into lists of indices. An intensity beside a colour is stored in steps within the range of all
// intensities, so it waits until the last vertex is read.
#include "kyl/io/surface/ply/PLYFileLoader.h"

#include <algorithm>
#include <atomic>
#include <cstring>
#include <limits>
#include <string>

#include "kyl/data/cloud/CloudValues_internal.h"
#include "kyl/data/cloud/GCloud.h"
#include "kyl/data/cloud/GCloudPointData.h"
#include "kyl/data/cloud/storage/GCloudExtraDataContainer.h"
#include "kyl/data/extradata/CloudExtraDataTypes.h"
#include "kyl/io/cloud/PointAppender_internal.h"
#include "kyl/io/surface/ply/RecordReader_internal.h"
#include "kyl/platform/LargePages.h"
#include "kyl/platform/Progress.h"
#include "kyl/platform/Scope.h"
#include "kyl/platform/table/TableCluster.h"
#include "kyl/platform/TextNumbers.h"

namespace kyl::LoaderPLY {

using Data::Primitive::ColorValue;
using enum PropertyType;

namespace {

struct TypeName {
    DataType Type;
    bool IsUnsigned;
};
TypeName FindDataType(std::string_view name) {
    static constexpr struct {
        std::string_view name;
        TypeName type;
    } types[] = {{"char", {DataType::Byte, false}},     {"uchar", {DataType::Byte, true}},
                 {"int8", {DataType::Byte, false}},     {"uint8", {DataType::Byte, true}},
                 {"short", {DataType::Short, false}},   {"ushort", {DataType::Short, true}},
                 {"int16", {DataType::Short, false}},   {"uint16", {DataType::Short, true}},
                 {"int", {DataType::Int, false}},       {"uint", {DataType::Int, true}},
                 {"int32", {DataType::Int, false}},     {"uint32", {DataType::Int, true}},
                 {"float", {DataType::Float, false}},   {"float32", {DataType::Float, false}},
                 {"double", {DataType::Double, false}}, {"float64", {DataType::Double, false}}};
    for (const auto& type : types)
        if (type.name == name) return type.type;
    return {DataType::Unknown, false};
}

PropertyType FindPropertyType(std::string_view name) {
    static constexpr std::string_view names[] = {"x",
                                                 "y",
                                                 "z",
                                                 "nx",
                                                 "ny",
                                                 "nz",
                                                 "red",
                                                 "green",
                                                 "blue",
                                                 "alpha",
                                                 "intensity",
                                                 "curvature",
                                                 "psz",
                                                 "diffuse_red",
                                                 "diffuse_green",
                                                 "diffuse_blue",
                                                 "vertex_index",
                                                 "vertex1",
                                                 "vertex2",
                                                 "sigma",
                                                 "frames",
                                                 "scalar_label"};
    if (name == "vertex_indices") return VertexIndex;
    return PropertyType(std::find(std::begin(names), std::end(names), name) - std::begin(names));  // Other at the end
}

PLYElmtProperty FindProperty(General::TextScanner& line) {
    PLYElmtProperty property;
    std::string_view word = line.TakeWord();
    if (word == "list") {
        property.IsList = true;
        property.CountType = FindDataType(line.TakeWord()).Type;
        word = line.TakeWord();
    }
    const TypeName type = FindDataType(word);
    property.Type = type.Type;
    property.IsUnsigned = type.IsUnsigned;
    property.Property = FindPropertyType(line.TakeWord());
    return property;
}

PLYElement FindElement(General::TextScanner& line) {
    PLYElement element;
    const std::string_view name = line.TakeWord();
    if (name.starts_with("vertex")) element.Records = PLYElement::Kind::Vertex;
    if (name.starts_with("face")) element.Records = PLYElement::Kind::Face;
    if (name.starts_with("edge")) element.Records = PLYElement::Kind::Edge;
    if (name.starts_with("tristrips")) element.Records = PLYElement::Kind::Strip;
    line.Take(element.Count);
    return element;
}

}  // namespace

void FaceList::Add(std::span<const std::uint32_t> corners) {
    const bool hasEnds = corners.size() != 3 || !Ends.empty();
    if (hasEnds && Ends.empty()) ListEnds();
    Indices.insert(Indices.end(), corners.begin(), corners.end());
    if (hasEnds) Ends.push_back(Indices.size());
}

void FaceList::Append(const FaceList& others) {
    const std::size_t before = Indices.size();
    const bool hasEnds = !Ends.empty() || !others.Ends.empty();
    if (hasEnds && Ends.empty()) ListEnds();
    Indices.insert(Indices.end(), others.Indices.begin(), others.Indices.end());
    for (std::size_t i = 0; hasEnds && i < others.GetCount(); ++i) Ends.push_back(before + others.GetEnd(i));
}

void FaceList::ListEnds() {
    for (std::size_t end = 3; end <= Indices.size(); end += 3) Ends.push_back(end);
}

bool PLYElement::Has(std::initializer_list<PropertyType> all) const {
    return std::ranges::all_of(all, [&](PropertyType p) {
        return std::ranges::find(Properties, p, &PLYElmtProperty::Property) != Properties.end();
    });
}

void PLYFileLoader::Init(const IO::FilePath& path) {
    m_Path = path;
    m_Format = FileFormat::Text;
    m_Elements.clear();
    m_Vertices = nullptr;
    m_HasFace = m_HasStrips = false;

    FileBytes file(path, 0);
    std::string_view raw;
    std::string lower;
    const auto nextLine = [&] {
        if (!file.IsOpen() || !file.TakeLine(raw)) return false;
        lower = raw;
        for (char& c : lower)
            if (c >= 'A' && c <= 'Z') c = char(c + ('a' - 'A'));
        return true;
    };
    if (!nextLine() || lower.find("ply") == std::string::npos) return;
    while (nextLine()) {
        General::TextScanner line(lower);
        const std::string_view word = line.TakeWord();
        if (word.starts_with("end_header")) break;
        if (word.starts_with("format")) {
            const std::string_view format = line.TakeWord();
            m_Format = format.starts_with("binary_little_endian") ? FileFormat::LittleEndian
                       : format.starts_with("binary_big_endian")  ? FileFormat::BigEndian
                                                                  : FileFormat::Text;
        } else if (word.starts_with("element")) {
            m_Elements.push_back(FindElement(line));
        } else if (word.starts_with("property")) {
            if (m_Elements.empty()) break;
            m_Elements.back().Properties.push_back(FindProperty(line));
        }
    }
    m_HeaderSize = file.GetPosition();
    for (const PLYElement& element : m_Elements) {
        if (element.Count == 0) continue;
        if (element.Records == PLYElement::Kind::Vertex) m_Vertices = &element;
        if (element.Records == PLYElement::Kind::Face) m_HasFace = true;
        if (element.Records == PLYElement::Kind::Strip) m_HasStrips = true;
    }
}

namespace {

// What memory is taken for. The header may lie, and no record with a number takes less than two bytes of a text.
std::size_t MostRecords(const PLYElement& element, std::int64_t fileSize) {
    return std::size_t(std::clamp<std::int64_t>(fileSize / 2 + 1, 0, element.Count));
}

// Colour and intensity of the vertices, as clouds and meshes keep them.
class ValueReader {
public:
    explicit ValueReader(const PLYElement& vertices)
        : m_FirstComponent(vertices.Has({Red, Green, Blue}) ? Red : DiffuseRed),
          HasColour(m_FirstComponent == Red || vertices.Has({DiffuseRed, DiffuseGreen, DiffuseBlue})),
          HasIntensity(vertices.Has({Intensity})) {}

    // The intensity counts for the range.
    void Read(const Record& r) {
        Value = GetValue(r);
        if (HasIntensity) Include(Single = GetIntensity(r));
    }
    // With a colour, it gets the intensity only when the range of all is known.
    ColorValue GetValue(const Record& r) const {
        ColorValue value;
        if (HasColour) {
            const double* const rgb = &r.Values[std::size_t(m_FirstComponent)];
            value.SetRGB(std::uint8_t(rgb[0]), std::uint8_t(rgb[1]), std::uint8_t(rgb[2]));
        } else if (HasIntensity) {
            value.SetValueFloat(GetIntensity(r));
        }
        return value;
    }
    float GetIntensity(const Record& r) const {
        return r[Intensity] > 1e37 ? ColorValue::NoValue : float(r[Intensity]);
    }
    void Include(float intensity) {
        if (!(intensity < ColorValue::NoValue)) return;
        m_Min = std::min(m_Min, intensity);
        m_Max = std::max(m_Max, intensity);
    }
    int GetValueType() const {
        if (HasColour) return HasIntensity ? GCloud::Intensity : GCloud::RgbColor;
        return HasIntensity ? GCloud::FloatValue : GCloud::NoValue;
    }
    float GetMin() const { return m_Min > m_Max ? 0.0f : m_Min; }  // 0 when there was no value
    float GetMax() const { return m_Min > m_Max ? 0.0f : m_Max; }

private:
    PropertyType m_FirstComponent;
    float m_Min = std::numeric_limits<float>::max(), m_Max = -m_Min;

public:
    const bool HasColour, HasIntensity;
    ColorValue Value;
    float Single = 0.0f;  // the intensity
};

// Puts the vertices into a cloud, with all that their properties say.
class CloudFiller {
public:
    CloudFiller(GCloud& cloud, const PLYElement& vertices, unsigned maxPoints)
        : m_Cloud(Emptied(cloud)),
          m_Values(vertices),
          m_Appender(cloud, maxPoints, IO::Cloud::PointAppender::Ranges::AreSetLater) {
        using namespace Data::ExtraData;
        SetValueType(m_Cloud, m_Values.GetValueType());
        const bool hasColor = m_Values.HasColour, hasIntensity = m_Values.HasIntensity;
        if (hasColor || hasIntensity) m_Appender.Record.AddExtraData<CloudInspectionExtraData>(m_Values.Value);
        if (hasColor && hasIntensity) m_Appender.Record.AddExtraData<CloudIntensityTempExtraData>(m_Values.Single);
        if (vertices.Has({NormalX, NormalY, NormalZ})) m_Appender.Record.AddExtraData<CloudScanDirExtraData>(m_Normal);
        if (vertices.Has({Sigma, Frames})) m_Appender.Record.AddExtraData<CloudP3DVQualityExtraData>(m_Quality);
        if (vertices.Has({ScalarLabel})) m_Appender.Record.AddExtraData<CloudClassificationExtraData>(m_Label);
    }

    void Add(const Record& r) {
        m_Values.Read(r);
        m_Appender.Point = GPointDouble(r[X], r[Y], r[Z]);
        m_Normal = GVector3(r[NormalX], r[NormalY], r[NormalZ]);
        m_Quality.Sigma = r[Sigma];
        m_Quality.Frames = ToUnsigned(r[Frames]);
        m_Label = static_cast<unsigned char>(ToUnsigned(r[ScalarLabel]));
        m_Appender.Add();
    }

    int Finish() {  // an exit code of the loader
        m_Appender.Finish();
        m_IfBrokenOff.Drop();
        return SettleIntensities();
    }

private:
    // Their range is known when all are there. Beside a colour, they become steps within it.
    int SettleIntensities() {
        m_Appender.Flush();
        if (!m_Values.HasIntensity) return 0;
        const float min = m_Values.GetMin(), max = m_Values.GetMax();
        SetValueType(m_Cloud, m_Values.GetValueType(), {.Min = min, .Max = max});
        if (!m_Values.HasColour) return 0;

        const int typeId = General::GetFactoryTypeId<Data::ExtraData::CloudIntensityTempExtraData>();
        if (!m_Cloud.IsExtraDataDefinedOnAllPoints(typeId)) return PLYFileLoader::Result::IntensitiesMissing;
        for (Data::Cloud::GCloudSubset* const subset : m_Cloud.GetSubsets()) {
            const auto colours = subset->GetColorExtraData(), intensities = subset->GetExtraData(typeId);
            if (!colours || !intensities) continue;
            Collection::TableCluster::Iterator colour(colours->GetElements(), 0), value(intensities->GetElements(), 0);
            for (; colour.GetElm() && value.GetElm(); ++colour, ++value)
                static_cast<ColorValue*>(colour.GetElm())
                    ->SetCompressedValue(*static_cast<const float*>(value.GetElm()), min, max);
        }
        m_Cloud.DeleteExtraData(typeId);
        return 0;
    }

    static std::uint32_t ToUnsigned(double value) {
        return value >= 0.0 && value < 4294967296.0 ? std::uint32_t(value) : 0;
    }

    static GCloud& Emptied(GCloud& cloud) {
        cloud.Empty();
        return cloud;
    }

    GCloud& m_Cloud;
    ValueReader m_Values;
    IO::Cloud::PointAppender m_Appender;  // its record has the values above, and these
    GVector3 m_Normal;
    Data::ExtraData::P3DVQuality m_Quality;
    unsigned char m_Label = 0;
    ScopeBase m_IfBrokenOff{[this] { SettleIntensities(); }};  // the points so far stay
};

}  // namespace

// addVertex(i, record) gets vertex i; in any order, several threads call it at once.
template <class AddVertex>
int PLYFileLoader::ReadRecords(bool isInOrder, const AddVertex& addVertex, FaceList* faces,
                               General::Thermometer* progress) {
    const FileBytes whole(m_Path);
    if (!whole.IsOpen()) return Result::NotOpened;
    Place place{m_HeaderSize};
    for (const PLYElement& element : m_Elements) {
        if (element.Count == 0) continue;
        if (element.Properties.empty() && m_Format != FileFormat::Text) continue;  // records without a byte
        const bool isVertex = &element == m_Vertices;
        const bool isFace = faces && element.Records == PLYElement::Kind::Face;
        General::ThermProgress count(isVertex ? progress : nullptr, element.Count);
        const auto add = [&](std::size_t i, const Record& record) {
            if (isVertex) addVertex(i, record);
        };
        place.Done = 0;
        if (isFace) {
            faces->Indices.reserve(4 * MostRecords(element, whole.GetFileSize()));
            if (!element.Properties.empty()) ReadFaces(m_Path, m_Format, element, place, *faces);
        } else {
            ReadPlainRecords(m_Path, m_Format, element, place, isInOrder ? Order::AsInFile : Order::Any, add, count);
        }
        if (place.IsBroken) return Result::BrokeOff;
        if (place.Done == element.Count) continue;

        FileBytes file(m_Path, place.Offset);
        Record record;
        for (; place.Done < element.Count; ++place.Done) {
            if (!record.Read(file, m_Format, element)) return Result::BrokeOff;
            add(place.Done, record);
            if (isFace) faces->Add(record.Indices);
            count.Progress(1.0, ProgressMode::Increment);
        }
        place.Offset = file.GetPosition();
    }
    return Result::Done;
}

// Numbers of 16 bits may hold colours of 16 or of 8: only the values tell. As wide ones, the latter are all black.
void PLYFileLoader::FindWideColours() {
    std::vector<PLYElmtProperty>& properties = m_Elements[std::size_t(m_Vertices - m_Elements.data())].Properties;
    const auto mayBeWide = [](const PLYElmtProperty& p) { return p.Type == DataType::Short && IsColour(p.Property); };
    if (std::ranges::none_of(properties, mayBeWide)) return;
    for (PLYElmtProperty& p : properties) p.IsWideColour = mayBeWide(p);
    std::atomic<bool> areWide = false;
    const auto look = [&](std::size_t, const Record& record) {
        const auto shines = [&](const PLYElmtProperty& p) { return p.IsWideColour && record[p.Property] > 0.0; };
        if (!areWide && std::ranges::any_of(properties, shines)) areWide = true;
    };
    ReadRecords(false, look);
    for (PLYElmtProperty& p : properties) p.IsWideColour = areWide && mayBeWide(p);
}

int PLYFileLoader::LoadCloudPLY(GCloud& cloud, unsigned maxPoints, General::Thermometer* progress) {
    return LoadCloud(cloud, maxPoints, nullptr, progress);
}

int PLYFileLoader::LoadPolyPLY(GCloud& cloud, FaceList& faces, General::Thermometer* progress) {
    faces = {};
    return LoadCloud(cloud, 0, &faces, progress);
}

int PLYFileLoader::LoadCloud(GCloud& cloud, unsigned maxPoints, FaceList* faces, General::Thermometer* progress) {
    if (!HasPoints()) return Result::NoVertices;
    if (!IO::FileExists(m_Path)) return Result::NotOpened;
    FindWideColours();
    CloudFiller filler(cloud, *m_Vertices, maxPoints);
    const auto add = [&](std::size_t, const Record& record) { filler.Add(record); };
    if (const int error = ReadRecords(true, add, faces, progress)) return error;
    return filler.Finish();
}

int PLYFileLoader::LoadPolyPLY(VertexList& vertices, FaceList& faces, General::Thermometer* progress) {
    vertices = {};
    faces = {};
    if (!HasPoints()) return Result::NoVertices;
    FindWideColours();
    ValueReader values(*m_Vertices);
    const std::size_t most = MostRecords(*m_Vertices, FileBytes(m_Path).GetFileSize());
    vertices.Points.resize(most);
    if (values.HasColour || values.HasIntensity) vertices.Values.resize(most);
    LargeArray<float> intensities(values.HasIntensity ? most : 0);
    const auto add = [&](std::size_t i, const Record& record) {
        if (i >= most) return;  // the file has grown
        vertices.Points[i] = {record[X], record[Y], record[Z]};
        if (!vertices.Values.empty()) vertices.Values[i] = values.GetValue(record);
        if (!intensities.empty()) intensities[i] = values.GetIntensity(record);
    };
    if (const int error = ReadRecords(false, add, &faces, progress)) {
        vertices = {};
        return error;
    }
    for (const float intensity : intensities) values.Include(intensity);
    vertices.ValueType = values.GetValueType();
    vertices.Min = values.GetMin();
    vertices.Max = values.GetMax();
    for (std::size_t i = 0; values.HasColour && i < intensities.size(); ++i)
        vertices.Values[i].SetCompressedValue(intensities[i], vertices.Min, vertices.Max);
    return Result::Done;
}

bool PLYFileLoader::HasPoints() const { return m_Vertices && m_Vertices->Has({X, Y, Z}); }

}  // namespace kyl::LoaderPLY
