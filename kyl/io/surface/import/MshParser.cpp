// MSH files: blocks of vertices, edges and faces. What a vertex carries shows in the number of its columns.
//
// The whole file is read at first: the range of values, in which those beside colours are kept, is that of all blocks.
#include <algorithm>
#include <cmath>

#include "kyl/foundation/Exceptions.h"
#include "kyl/io/cloud/TextFile_internal.h"
#include "kyl/io/surface/import/Parsers_internal.h"
#include "kyl/io/surface/import/TriangleSoup_internal.h"

namespace kyl::IO::MeshImport {

using Data::Primitive::ColorValue;
using General::TextScanner;

namespace {

constexpr int HasValue = 1, HasColour = 2;  // as in GPolyhedron::ValueType

// The constructor does all the reading and gathers the blocks in common arrays; Next and TakeAll
// only hand out what is there.
class Msh : public MeshLineParser {
public:
    Msh(const FilePath& path, MeshReport& report, General::Thermometer* progress) : m_Lines(path, progress) {
        m_Lines.RequireOpen();
        ValueType = 0;
        NextLine();
        // SkipTo looks at the current line first. So the line that ended the faces of one block
        // can begin the next block and isn't lost.
        while (SkipTo("Vertex_Count: ")) {
            const std::size_t first = m_Points.size();
            // The number behind Vertex_Count isn't used: vertices go on until a line names the
            // edges or faces. Any other line that is no vertex makes the file invalid.
            while (NextLine() && !m_Line.starts_with("Face_Count: ") && !m_Line.starts_with("Edge_Count: "))
                if (!ReadVertex()) throw Exception::EFileError::E_SyntaxError(path.ToUtf8(), m_Lines.GetLineNumber());
            if (!SkipTo("Face_Count: ")) ++ErrorCount;  // the file broke off
            if (!m_HasLine || m_Points.size() - first < 3) break;
            // Counts down from the announced number of faces. If 10 are announced and 7 lines
            // follow, 3 are added to ErrorCount; with more lines than announced it falls below 0
            // and is clamped to 0. A face with an unknown vertex also counts down here, since
            // ReadFace has already counted it as an error.
            std::int64_t missing = 0;
            TextScanner(m_Line.substr(std::string_view("Face_Count: ").size())).Take(missing);
            while (NextLine() && ReadFace(first, report)) --missing;
            ErrorCount += std::uint32_t(std::clamp<std::int64_t>(missing, 0, 1u << 31));  // where the file broke off
        }
        // Has to wait for the last block, since compressed values depend on the range of all of
        // them.
        StoreValues();
        Total = ExpectedTriangles = m_Corners.size() / 3;
        VertexCount = m_Points.size();
    }

    bool Next(MeshVertex (&corners)[3], ParsedTriangleInfo& info) override {
        if (Consumed == Total) return false;
        for (std::size_t k = 0; k < 3; ++k) {
            const std::uint32_t v = info.VertexNumbers[k] = m_Corners[3 * Consumed + k];
            corners[k].Position = m_Points[v];
            corners[k].Colour = m_Colors[v];
        }
        ++Consumed;
        return true;
    }

    // Moves the arrays out, so Next must not be called afterwards.
    void TakeAll(TriangleSoup& soup, General::Thermometer*) override {
        if (m_Corners.empty()) return;
        soup.Corners = std::move(m_Corners);
        soup.Points = std::move(m_Points);
        if (ValueType > 0) soup.Colours = std::move(m_Colors);
    }

private:
    bool NextLine() { return m_HasLine = m_Lines.Next(m_Line); }
    bool SkipTo(std::string_view start) {  // this line too may be it
        while (m_HasLine && !m_Line.starts_with(start)) NextLine();
        return m_HasLine;
    }

    bool ReadVertex() {
        double numbers[7];
        const std::size_t count = TextScanner(m_Line).TakeUpTo(numbers);
        if (count < 3 || count == 5) return false;
        ColorValue colour;
        float value = ColorValue::NoValue;
        // 3 columns are a bare point, 4 add a value, 6 a colour and 7 a value and then a colour; 5
        // are refused above.
        const int kind = (count == 4 || count == 7 ? HasValue : 0) | (count >= 6 ? HasColour : 0);
        // A value of 1e37 or more, of either sign, counts as none, and so does NaN, for which the
        // comparison is false.
        if (kind & HasValue && std::abs(numbers[3]) < 1e37) value = float(numbers[3]);
        if (kind & HasColour) {
            // The colour is in the last three columns: from index 3 on when there are 6, from
            // index 4 on when there are 7.
            const double* const rgb = numbers + count - 3;
            colour.SetRGB(Cloud::LowByte(rgb[0]), Cloud::LowByte(rgb[1]), Cloud::LowByte(rgb[2]));
        }
        ValueType = std::max(ValueType, kind);
        m_Points.push_back({numbers[0], numbers[1], numbers[2]});
        m_Colors.push_back(colour);
        m_Values.push_back(value);
        return true;
    }

    // False for a line that is none: it ends the block.
    bool ReadFace(std::size_t firstVertex, MeshReport& report) {
        // There is room for a fourth number so that a line with four isn't taken for a triangle.
        std::uint32_t v[4];
        if (TextScanner(m_Line).TakeUpTo(v) != 3) return false;
        // Faces number the vertices of their own block from 0. In a block of 50 vertices that
        // begins at 100, 49 becomes 149, while 50 is refused.
        if (std::max({v[0], v[1], v[2]}) < m_Points.size() - firstVertex) {
            const auto first = std::uint32_t(firstVertex);
            m_Corners.insert(m_Corners.end(), {first + v[0], first + v[1], first + v[2]});
        } else {
            ++ErrorCount;
            report.PrintUnknownVertex(int(m_Lines.GetLineNumber()));
        }
        return true;
    }

    void StoreValues() {
        if (!(ValueType & HasValue)) return;
        // The two start the wrong way round, so that the first real value replaces both. Vertices
        // without a value are left out of the range.
        float min = ColorValue::NoValue, max = -min;
        for (const float value : m_Values) {
            if (value == ColorValue::NoValue) continue;
            min = std::min(min, value);
            max = std::max(max, value);
        }
        if (min <= max) ValueMin = min, ValueMax = max;
        for (std::size_t i = 0; i < m_Values.size(); ++i) {
            ColorValue& colour = m_Colors[i];
            if (!(ValueType & HasColour)) {
                colour.SetValueFloat(m_Values[i]);
                continue;
            }
            // A vertex may come from a block without colours while another block has them; it
            // becomes grey.
            if (!colour.IsColour()) colour.SetRGB(0.5f, 0.5f, 0.5f);
            colour.SetCompressedValue(m_Values[i], ValueMin, ValueMax);
        }
    }

    Cloud::LineReader m_Lines;
    std::string_view m_Line;
    bool m_HasLine = false;
    LargeArray<GPointDouble> m_Points;  // of all blocks
    LargeArray<ColorValue> m_Colors;
    LargeArray<float> m_Values;
    LargeArray<std::uint32_t> m_Corners;
};

}  // namespace

std::unique_ptr<MeshLineParser> OpenMsh(const FilePath& path, MeshReport& report, General::Thermometer* progress) {
    // May end with this call, as the parser reads no more lines once it is constructed.
    General::Thermometer reading(0.5, progress);
    return std::make_unique<Msh>(path, report, progress ? &reading : nullptr);
}

}  // namespace kyl::IO::MeshImport
