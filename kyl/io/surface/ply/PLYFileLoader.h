// Reads PLY files, text and binary: as clouds, or as vertices and faces of meshes.
//
//     LoaderPLY::PLYFileLoader loader(path);
//     if (loader.HasVertex() && loader.LoadCloudPLY(cloud, 0, progress) == 0) ...
#pragma once

#include <cstdint>
#include <initializer_list>
#include <span>
#include <string_view>
#include <vector>

#include "kyl/data/primitive/ColorValue.h"
#include "kyl/Fwd.h"
#include "kyl/math/GPointDouble.h"
#include "kyl/platform/File.h"
#include "kyl/platform/LargeArray.h"

namespace kyl::LoaderPLY {

enum class FileFormat { Text = 0, BigEndian = 1, LittleEndian = 2 };

enum class DataType : signed char { Unknown = -1, Byte = 0, Short = 1, Int = 2, Float = 3, Double = 4 };

enum class PropertyType : std::uint8_t {
    X,
    Y,
    Z,
    NormalX,
    NormalY,
    NormalZ,
    Red,
    Green,
    Blue,
    Alpha,
    Intensity,
    Curvature,
    Psz,
    DiffuseRed,
    DiffuseGreen,
    DiffuseBlue,
    VertexIndex,
    Vertex1,
    Vertex2,
    Sigma,
    Frames,
    ScalarLabel,
    Other  // the last one is read and dropped
};

struct PLYElmtProperty {
    PropertyType Property = PropertyType::Other;
    DataType Type = DataType::Unknown;  // of the items of a list
    bool IsList = false;
    DataType CountType = DataType::Unknown;
    bool IsUnsigned = false, IsCountUnsigned = false;
    bool IsWideColour = false;  // one that goes up to 65,535
};

// A kind of records, which stand one after the other. The file has them in the order of its header.
struct PLYElement {
    enum class Kind { Other = -1, Vertex = 0, Face = 1, Edge = 2, Strip = 3 };

    Kind Records = Kind::Other;
    std::uint32_t Count = 0;
    std::vector<PLYElmtProperty> Properties;

    bool Has(std::initializer_list<PropertyType> all) const;
};

struct VertexList {
    LargeArray<Math::Algebra::GPointDouble> Points;
    LargeArray<Data::Primitive::ColorValue> Values;  // for each point, or none
    int ValueType = 0;                               // a GPolyhedron::ValueType
    float Min = 0.0f, Max = 0.0f;                    // the range of the values
};

// The corners of face i are Indices[Ends[i - 1]] up to, not including, Indices[Ends[i]]; those of the first one start
// at 0. As long as all faces are triangles, Ends is empty.
struct FaceList {
    LargeArray<std::uint32_t> Indices;
    LargeArray<std::size_t> Ends;

    std::size_t GetCount() const { return Ends.empty() ? Indices.size() / 3 : Ends.size(); }
    std::size_t GetEnd(std::size_t i) const { return Ends.empty() ? 3 * i + 3 : Ends[i]; }
    std::span<const std::uint32_t> GetFace(std::size_t i) const {
        const std::size_t first = i == 0 ? 0 : GetEnd(i - 1);
        return {Indices.data() + first, GetEnd(i) - first};
    }
    void Add(std::span<const std::uint32_t> corners);
    void Append(const FaceList& others);
    void ListEnds();  // although all are triangles
};

class PLYFileLoader {
public:
    PLYFileLoader() = default;
    explicit PLYFileLoader(const IO::FilePath& path) { Init(path); }

    // Reads the header. What isn't a PLY file has neither vertices nor faces.
    void Init(const IO::FilePath& path);
    bool HasVertex() const { return m_Vertices != nullptr; }
    bool HasFace() const { return m_HasFace; }
    bool HasStrips() const { return m_HasStrips; }  // of triangles, which can't be read

    struct Result {
        enum : int {
            Done = 0,
            NotOpened = 1,
            NoVertices = 2,  // with x, y and z
            IntensitiesMissing = 3,
            BrokeOff = 4,
        };
    };

    // Replaces the cloud's points, unless the Result is NotOpened or NoVertices; with BrokeOff it gets those before the
    // end. Colours, intensities, normals, quality and labels come along. A maximum, which isn't 0, thins the cloud out
    // to so many points.
    int LoadCloudPLY(Data::Cloud::GCloud& cloud, unsigned maxPoints, General::Thermometer* progress);
    // The faces as well. Their indices count the vertices of the file: those are the cloud's points, in the same order.
    int LoadPolyPLY(Data::Cloud::GCloud& cloud, FaceList& faces, General::Thermometer* progress);
    // For meshes, and much faster: the positions as the file has them, with their colours and intensities.
    int LoadPolyPLY(VertexList& vertices, FaceList& faces, General::Thermometer* progress);

private:
    PLYFileLoader(const PLYFileLoader&) = delete;

    bool HasPoints() const;
    void FindWideColours();
    int LoadCloud(Data::Cloud::GCloud& cloud, unsigned maxPoints, FaceList* faces, General::Thermometer* progress);
    template <class AddVertex>
    int ReadRecords(bool isInOrder, const AddVertex& addVertex, FaceList* faces = nullptr,
                    General::Thermometer* progress = nullptr);

    IO::FilePath m_Path;
    FileFormat m_Format = FileFormat::Text;
    std::vector<PLYElement> m_Elements;
    std::int64_t m_HeaderSize = 0;
    const PLYElement* m_Vertices = nullptr;  // the last ones that the file has
    bool m_HasFace = false, m_HasStrips = false;
};

}  // namespace kyl::LoaderPLY
