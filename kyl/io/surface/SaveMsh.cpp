// An MSH file says how many blocks it has. Each holds the vertices of a mesh, its inner edges and its triangles.
#include <functional>
#include <optional>

#include "kyl/data/surface/GPolyhedron.h"
#include "kyl/foundation/TBBHelper.h"
#include "kyl/io/cloud/TextFile_internal.h"
#include "kyl/io/surface/RecordWriter_internal.h"

namespace kyl::Data::Surface {

using General::AppendInteger;

namespace {

constexpr std::string_view MeshCount = "Mesh_Count: ";

// Copies an older file, if there is one, with room for one more block. Tells how many it had, if it says so.
std::optional<std::int64_t> CopyBlocks(const IO::FilePath& path, IO::RecordWriter& file) {
    // The older file can be read while the new one grows, since RecordWriter writes to the path of
    // its Replacement.
    IO::Cloud::LineReader lines(path, nullptr);
    std::optional<std::int64_t> count;
    std::string text;
    // The line is written in the loop's last part, so it also goes out after a continue.
    for (std::string_view line; lines.IsOpen() && lines.Next(line); file.Write(text += '\n')) {
        text = line;
        // Only the first line with a count is changed; later ones are copied as they are.
        if (count || !line.starts_with(MeshCount)) continue;
        std::int32_t stated = 0;
        General::TextScanner(line.substr(MeshCount.size())).Take(stated);
        count = stated;
        // A file with 2 blocks now says 3, and 2 is returned, which is the number of the new
        // block, as they count from 0.
        text = std::string(MeshCount) + std::to_string(*count + 1);
    }
    return count;
}

void WriteVertices(const GPolyhedron& mesh, IO::RecordWriter& file, General::ThermProgress& progress) {
    const bool hasValue = mesh.GetType() & GPolyhedron::FloatValue, hasColor = mesh.GetType() & GPolyhedron::RgbColor;
    float min = 0.0f, max = 0.0f;
    // Taken once for the whole mesh, before the threads start, so that the values of all vertices
    // refer to one range.
    mesh.GetGradientRange(min, max);
    file.Write("Vertex_Count: " + std::to_string(mesh.Vertices.size()) + (hasColor ? " I C\n" : " I\n"));
    const auto append = [&](std::size_t i, std::string& text) {
        const MeshVertex& v = *mesh.Vertices[i];
        for (const double c : {v.Position.x, v.Position.y, v.Position.z}) {
            General::AppendSignificant(text, c, 15);
            text += ' ';
        }
        if (hasValue)
            General::AppendFixed(text, double(v.Colour.GetValue(min, max)), 6);
        else
            text += "0.5";
        if (hasColor) {
            std::uint8_t rgb[3];
            v.Colour.GetRGB(rgb);
            for (const unsigned c : rgb) AppendInteger(text += ' ', c);
        }
        text += '\n';
    };
    file.WriteRecords(mesh.Vertices.size(), 64, append, &progress);
}

// The first of the two triangles at an edge writes it.
bool WritesEdge(const Triangle& t, int k) { return t.Neighbor[k] && t.TableIndex < t.Neighbor[k]->TableIndex; }

// The count stands before the edges, so the triangles are gone through twice, and both passes must
// ask WritesEdge. For two triangles 0 and 1 with one common edge, triangle 0 writes it and
// triangle 1 doesn't. The count is 1, as the four outer edges have no neighbour.
void WriteEdges(const GPolyhedron& mesh, IO::RecordWriter& file, General::ThermProgress& progress) {
    const std::uint64_t count = Multithread::TBBHelper::ParallelReduce(
        Multithread::TBBHelper::MakeBlockedRange(mesh.Triangles), std::uint64_t(0),
        [](const auto& chunk, std::uint64_t sum) {
            for (const Triangle* const t : chunk)
                for (int k = 0; k < 3; ++k) sum += WritesEdge(*t, k);
            return sum;
        },
        std::plus());
    // Counting is a pass of its own. With the edges and the faces it makes up the 3 steps for a
    // triangle in the total of SaveMsh.
    progress.Progress(mesh.Triangles.size(), ProgressMode::Increment);
    file.Write("Edge_Count: " + std::to_string(count) + "\n");
    const auto append = [&](std::size_t i, std::string& text) {
        const Triangle& t = *mesh.Triangles[i];
        for (int k = 0; k < 3; ++k) {
            // A triangle may thus give from no line to three, which is why the size passed below
            // is only a rough one.
            if (!WritesEdge(t, k)) continue;
            AppendInteger(text, t.Vertex[k]->TableIndex);
            // Edge k runs from corner k to the next one, and Neighbor[k] lies across it.
            AppendInteger(text += ' ', t.Vertex[Primitive::NextCorner(k)]->TableIndex);
            text += '\n';
        }
    };
    file.WriteRecords(mesh.Triangles.size(), 24, append, &progress);
}

void WriteFaces(const GPolyhedron& mesh, IO::RecordWriter& file, General::ThermProgress& progress) {
    file.Write("Face_Count: " + std::to_string(mesh.Triangles.size()) + "\n");
    const auto append = [&](std::size_t i, std::string& text) {
        for (const MeshVertex* const v : mesh.Triangles[i]->Vertex) {
            AppendInteger(text, v->TableIndex);
            text += ' ';
        }
        // Turns the blank after the third corner into the end of the line. The text may already
        // hold earlier triangles of the chunk, which stay as they are.
        text.back() = '\n';
    };
    file.WriteRecords(mesh.Triangles.size(), 24, append, &progress);
}

}  // namespace

// Any append but 0 keeps the older blocks and puts this one after them. The copy has to come
// first, as it also writes the raised count at the top.
int GPolyhedron::SaveMsh(const General::KylString& path, int append, Thermometer* progress) const {
    General::ThermProgress count(progress, 3.0 * Triangles.size() + Vertices.size());
    IO::RecordWriter file(path, IO::EFileOpenMode::TextWrite);
    const std::optional<std::int64_t> before = append ? CopyBlocks(path, file) : std::nullopt;
    // When no count was found, or none was looked for, the block starts a file of its own as
    // number 0.
    file.Write(before ? "Mesh: " + std::to_string(*before) + "\n" : "Mesh_Count: 1\nMesh: 0\n");
    WriteVertices(*this, file, count);
    WriteEdges(*this, file, count);
    WriteFaces(*this, file, count);
    return file.Finish();
}

}  // namespace kyl::Data::Surface
