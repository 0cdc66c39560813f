// Vertices and then triangles, in the order of their tables. Text and bytes are made in chunks on all cores.
#include <algorithm>
#include <cmath>

#include "kyl/data/surface/GPolyhedron.h"
#include "kyl/io/surface/RecordWriter_internal.h"
#include "kyl/platform/TextNumbers.h"

namespace kyl::Data::Surface {

using General::AppendFixed;
using General::AppendInteger;
using General::KylString;

namespace {

// Writes a mesh as PLY, either as text or as little-endian binary. VertexColumns decides first
// whether there are colours and values, and both Header and the vertex lambdas go by it, so they
// have to name and write the columns in the same order. RecordWriter gets a lambda for the
// vertices and then one for the triangles, each of which makes the record of a given index. Both
// runs share one progress count, whose total is the sum of the two tables.
constexpr std::size_t Ahead = 48;  // elements that are fetched early: binary files mostly wait for memory

// Of numbers up to a size. In metres, six would move the vertices of a watch's parts, and leave nothing of deviations.
int DecimalsFor(double size) {
    constexpr int Usual = 6;
    constexpr double Smallest = 1e-20;
    // Sizes below 1 get more decimals: 0.05 has a logarithm of about -1.3, rounded down to -2,
    // which gives 8. Smallest limits this to about 26. For 0, NaN and sizes from 1 up it stays at
    // 6.
    return size > 0.0 && size < 1.0 ? Usual - int(std::floor(std::log10(std::max(size, Smallest)))) : Usual;
}

struct VertexColumns {
    bool HasColour, HasValue;
    float Min = 0.0f, Max = 0.0f;

    // CompressedValue sets both flags. Without values, Min and Max stay 0, for which DecimalsFor
    // gives the usual number.
    explicit VertexColumns(const GPolyhedron& mesh)
        : HasColour(mesh.GetType() == GPolyhedron::RgbColor || mesh.GetType() == GPolyhedron::CompressedValue),
          HasValue(mesh.GetType() == GPolyhedron::FloatValue || mesh.GetType() == GPolyhedron::CompressedValue) {
        if (HasValue) mesh.GetGradientRange(Min, Max);
    }
};

std::string Header(const GPolyhedron& mesh, const VertexColumns& columns, const char* format) {
    std::string text = std::string("ply\nformat ") + format + " 1.0\ncomment made by 3DVantrope\nelement vertex " +
                       std::to_string(mesh.Vertices.size()) +
                       "\nproperty double x\nproperty double y\nproperty double z\n";
    if (columns.HasColour) text += "property uchar red\nproperty uchar green\nproperty uchar blue\n";
    if (columns.HasValue) text += "property float intensity\n";
    // There is no line break at the end, because each record of text begins with one.
    // SaveBinaryPly adds it itself, as its data starts right behind it.
    return text + "element face " + std::to_string(mesh.Triangles.size()) +
           "\nproperty list uchar int vertex_indices\nend_header";
}

}  // namespace

int GPolyhedron::SaveAsciiPly(const KylString& path, Thermometer* progress) const {
    const VertexColumns columns(*this);
    IO::RecordWriter file(path, IO::EFileOpenMode::TextWrite);
    General::ThermProgress count(progress, double(Vertices.size()) + double(Triangles.size()));
    file.Write(Header(*this, columns, "ascii"));
    const int decimals = DecimalsFor(GetMaxDimension());
    const int valueDecimals = DecimalsFor(std::max(std::abs(columns.Min), std::abs(columns.Max)));
    const auto appendVertex = [&](std::size_t i, std::string& text) {
        const MeshVertex& v = *Vertices[i];
        char separator = '\n';
        for (const double c : {v.Position.x, v.Position.y, v.Position.z}) {
            text += separator;
            AppendFixed(text, c, decimals);
            separator = ' ';
        }
        if (columns.HasColour) {
            std::uint8_t rgb[3];
            v.Colour.GetRGB(rgb);
            for (const std::uint8_t c : rgb) {
                text += ' ';
                AppendInteger(text, unsigned(c));
            }
        }
        if (columns.HasValue) {
            text += ' ';
            AppendFixed(text, v.Colour.GetValue(columns.Min, columns.Max), valueDecimals);
        }
    };
    file.WriteRecords(Vertices.size(), 48, appendVertex, &count);
    const auto appendFace = [&](std::size_t i, std::string& text) {
        text += "\n3";
        for (const MeshVertex* const v : Triangles[i]->Vertex) {
            text += ' ';
            // A face refers to vertices by their position in the file, so TableIndex has to agree
            // with the order of Vertices.
            AppendInteger(text, v->TableIndex);
        }
    };
    file.WriteRecords(Triangles.size(), 24, appendFace, &count);
    return file.Finish();
}

int GPolyhedron::SaveBinaryPly(const KylString& path, Thermometer* progress) const {
    const VertexColumns columns(*this);
    IO::RecordWriter file(path, IO::EFileOpenMode::BinaryWriteRead);
    General::ThermProgress count(progress, double(Vertices.size()) + double(Triangles.size()));
    file.Write(Header(*this, columns, "binary_little_endian") + "\n");
    const auto putVertex = [&](std::size_t i, char* bytes) {
        // A hint to the processor, which affects speed but not what is written.
        __builtin_prefetch(Vertices.GetElm(i + Ahead));
        const MeshVertex& v = *Vertices[i];
        // PutBytes returns the position behind what it wrote, so the next column follows without a
        // gap, whichever ones there are.
        bytes = IO::PutBytes(bytes, v.Position.x, v.Position.y, v.Position.z);
        if (columns.HasColour) {
            std::uint8_t rgb[3];
            v.Colour.GetRGB(rgb);
            bytes = IO::PutBytes(bytes, rgb);
        }
        if (columns.HasValue) IO::PutBytes(bytes, v.Colour.GetValue(columns.Min, columns.Max));
    };
    // Three doubles, then three bytes of colour and a float if present: 24, 27, 28 or 31 bytes.
    // This must match what putVertex writes.
    file.WriteFixedRecords(Vertices.size(), 24 + 3 * columns.HasColour + 4 * columns.HasValue, putVertex, &count);
    const auto putFace = [&](std::size_t i, char* bytes) {
        __builtin_prefetch(Triangles.GetElm(i + Ahead));
        MeshVertex* const* const v = Triangles[i]->Vertex;
        IO::PutBytes(bytes, std::uint8_t(3), v[0]->TableIndex, v[1]->TableIndex, v[2]->TableIndex);
    };
    // One byte for the count and three indices of four bytes make 13, as the header announces.
    file.WriteFixedRecords(Triangles.size(), 13, putFace, &count);
    return file.Finish();
}

}  // namespace kyl::Data::Surface
