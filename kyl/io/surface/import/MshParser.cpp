// MSH files: blocks of vertices, edges and faces. What a vertex carries shows in the number of its columns.
//
// The whole file is read at first: the range of values, in which those beside colours are kept, is that of all blocks.
#include <algorithm>
#include <array>
#include <cmath>
#include <vector>

#include "kyl/foundation/Exceptions.h"
#include "kyl/io/cloud/TextFile_internal.h"
#include "kyl/io/surface/import/Parsers_internal.h"
#include "kyl/platform/LargePages.h"

namespace kyl::IO::MeshImport {

using Data::Primitive::ColorValue;
using General::TextScanner;

namespace {

constexpr int HasValue = 1, HasColour = 2;  // as in GPolyhedron::ValueType

class Msh : public MeshLineParser {
public:
    Msh(const FilePath& path, MeshReport& report, General::Thermometer* progress) : m_Lines(path, progress) {
        m_Lines.RequireOpen();
        ValueType = 0;
        NextLine();
        while (SkipTo("Vertex_Count: ")) {
            const std::size_t first = m_Vertices.size();
            while (NextLine() && !m_Line.starts_with("Face_Count: ") && !m_Line.starts_with("Edge_Count: "))
                if (!ReadVertex()) throw Exception::EFileError::E_SyntaxError(path.ToUtf8(), m_Lines.GetLineNumber());
            if (m_Vertices.size() - first < 3 || !SkipTo("Face_Count: ")) break;
            while (NextLine() && ReadFace(first, report)) {
            }
        }
        StoreValues();
        Total = ExpectedTriangles = m_Faces.size();
    }

    bool Next(MeshVertex (&corners)[3], ParsedTriangleInfo&) override {
        if (Consumed == Total) return false;
        for (std::size_t k = 0; k < 3; ++k) {
            const Vertex& v = m_Vertices[m_Faces[Consumed][k]];
            corners[k].Position = v.Position;
            corners[k].Colour = v.Colour;
        }
        ++Consumed;
        return true;
    }

private:
    struct Vertex {
        Math::Algebra::GPointDouble Position;
        ColorValue Colour = {};
        float Value = ColorValue::NoValue;
    };

    bool NextLine() { return m_HasLine = m_Lines.Next(m_Line); }
    bool SkipTo(std::string_view start) {  // this line too may be it
        while (m_HasLine && !m_Line.starts_with(start)) NextLine();
        return m_HasLine;
    }

    bool ReadVertex() {
        double numbers[7];
        const std::size_t count = TextScanner(m_Line).TakeUpTo(numbers);
        if (count < 3 || count == 5) return false;
        Vertex v{{numbers[0], numbers[1], numbers[2]}};
        const int kind = (count == 4 || count == 7 ? HasValue : 0) | (count >= 6 ? HasColour : 0);
        if (kind & HasValue && std::abs(numbers[3]) < 1e37) v.Value = float(numbers[3]);
        if (kind & HasColour) {
            const double* const rgb = numbers + count - 3;
            v.Colour.SetRGB(Cloud::LowByte(rgb[0]), Cloud::LowByte(rgb[1]), Cloud::LowByte(rgb[2]));
        }
        ValueType = std::max(ValueType, kind);
        AppendLarge(m_Vertices, v);
        return true;
    }

    // False for a line that is none: it ends the block.
    bool ReadFace(std::size_t firstVertex, MeshReport& report) {
        std::uint32_t v[4];
        if (TextScanner(m_Line).TakeUpTo(v) != 3) return false;
        if (std::max({v[0], v[1], v[2]}) < m_Vertices.size() - firstVertex) {
            const auto first = std::uint32_t(firstVertex);
            AppendLarge(m_Faces, {first + v[0], first + v[1], first + v[2]});
        } else {
            ++ErrorCount;
            report.PrintUnknownVertex(int(m_Lines.GetLineNumber()));
        }
        return true;
    }

    void StoreValues() {
        if (!(ValueType & HasValue)) return;
        float min = ColorValue::NoValue, max = -min;
        for (const Vertex& v : m_Vertices) {
            if (v.Value == ColorValue::NoValue) continue;
            min = std::min(min, v.Value);
            max = std::max(max, v.Value);
        }
        if (min <= max) ValueMin = min, ValueMax = max;
        for (Vertex& v : m_Vertices) {
            if (!(ValueType & HasColour)) {
                v.Colour.SetValueFloat(v.Value);
                continue;
            }
            if (!v.Colour.IsColour()) v.Colour.SetRGB(0.5f, 0.5f, 0.5f);
            v.Colour.SetCompressedValue(v.Value, ValueMin, ValueMax);
        }
    }

    Cloud::LineReader m_Lines;
    std::string_view m_Line;
    bool m_HasLine = false;
    std::vector<Vertex> m_Vertices;  // of all blocks
    std::vector<std::array<std::uint32_t, 3>> m_Faces;
};

}  // namespace

std::unique_ptr<MeshLineParser> OpenMsh(const FilePath& path, MeshReport& report, General::Thermometer* progress) {
    General::Thermometer reading(0.5, progress);
    return std::make_unique<Msh>(path, report, progress ? &reading : nullptr);
}

}  // namespace kyl::IO::MeshImport
