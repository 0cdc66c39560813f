// A POLY file is numbers between any white space: a count of vertices and the coordinates of each, then a count of
// triangles and for each its three corners and three neighbours, -1 for none. Nothing says whether they are numbered
// from 0 or from 1: it is 1 when a number would be too large otherwise.
#include <algorithm>
#include <optional>

#include "kyl/data/surface/GPolyhedron.h"
#include "kyl/io/FileBytes_internal.h"
#include "kyl/io/surface/IndexedMesh_internal.h"
#include "kyl/io/surface/RecordWriter_internal.h"
#include "kyl/platform/TextNumbers.h"

namespace kyl::Data::Surface {

using IO::IndexedMesh;

namespace {

// ---- Writing

void AppendLine(const MeshVertex& v, std::string& text) {
    for (const double c : {v.Position.x, v.Position.y, v.Position.z}) {
        General::AppendSignificant(text, c, 15);
        text += ' ';
    }
    text.back() = '\n';
}

void AppendLine(const Triangle& t, std::string& text) {
    for (const MeshVertex* const v : t.Vertex) {
        General::AppendInteger(text, v->TableIndex);
        text += ' ';
    }
    for (const Triangle* const n : t.Neighbor)
        General::AppendInteger(text += ' ', n ? std::int64_t(n->TableIndex) : -1);
    text += " \n";
}

template <class Table>
void WriteTable(const Table& table, IO::RecordWriter& file, General::ThermProgress& progress) {
    file.Write(std::to_string(table.size()) + '\n');
    const auto append = [&](std::size_t i, std::string& text) { AppendLine(*table[i], text); };
    file.WriteRecords(table.size(), 48, append, &progress);
}

// ---- Reading

// The numbers of a file, across its lines.
class Numbers {
public:
    explicit Numbers(IO::FileBytes& file) : m_File(file) {}

    template <class Number>
    bool Take(Number& value) {  // false at the end of the file, and at what is no such number
        while (!m_Line.Take(value)) {
            std::string_view line;
            if (!m_Line.TakeWord().empty() || !m_File.TakeLine(line)) return false;
            m_Line = General::TextScanner(line);
        }
        return true;
    }

    // Also false when the file is too short for them: each number takes a digit and a blank at least.
    bool TakeCount(std::int32_t& count, int numbersOfEach) {
        return Take(count) && count >= 0 && count <= m_File.GetFileSize() / (2 * numbersOfEach);
    }

private:
    IO::FileBytes& m_File;
    General::TextScanner m_Line{""};
};

// With the numbers as the file has them, and None for negative ones.
std::optional<IndexedMesh> ReadNumbers(IO::FileBytes& file) {
    Numbers numbers(file);
    IndexedMesh indexed;
    std::int32_t count = 0;
    if (!numbers.TakeCount(count, 3)) return std::nullopt;
    indexed.Points = MakeLarge<GPointDouble>(count);
    for (GPointDouble& p : indexed.Points)
        if (!numbers.Take(p.x) || !numbers.Take(p.y) || !numbers.Take(p.z)) return std::nullopt;

    const auto takeThree = [&](IndexedMesh::Three& indices) {
        for (std::uint32_t& index : indices) {
            std::int32_t number = 0;
            if (!numbers.Take(number)) return false;
            index = number < 0 ? IndexedMesh::None : std::uint32_t(number);
        }
        return true;
    };
    if (!numbers.TakeCount(count, 6)) return std::nullopt;
    indexed.SetTriangleCount(count);
    for (std::int32_t i = 0; i < count; ++i)
        if (!takeThree(indexed.Corners[i]) || !takeThree(indexed.Neighbors[i])) return std::nullopt;
    return indexed;
}

bool IsInRange(const IndexedMesh& indexed) {
    for (std::size_t i = 0; i < indexed.Corners.size(); ++i) {
        if (std::ranges::max(indexed.Corners[i]) >= indexed.Points.size()) return false;
        for (const std::uint32_t n : indexed.Neighbors[i])
            if (n != IndexedMesh::None && n >= indexed.Corners.size()) return false;
    }
    return true;
}

// A corner 0 falls out of range by this. A neighbour 0 stays, and becomes no link unless the first triangle is one.
void LowerByOne(IndexedMesh& indexed) {
    for (IndexedMesh::Three& corners : indexed.Corners)
        for (std::uint32_t& corner : corners) --corner;
    for (IndexedMesh::Three& neighbors : indexed.Neighbors)
        for (std::uint32_t& n : neighbors) n -= n != 0 && n != IndexedMesh::None;
}

}  // namespace

int GPolyhedron::SavePoly(const General::KylString& path, Thermometer* progress) const {
    IO::RecordWriter file(path, IO::EFileOpenMode::TextWrite);
    General::ThermProgress steps(progress, double(Vertices.size()) + Triangles.size());
    WriteTable(Vertices, file, steps);
    WriteTable(Triangles, file, steps);
    return file.Finish();
}

std::unique_ptr<GPolyhedron> GPolyhedron::ReadPoly(const General::KylString& path) {
    IO::FileBytes file(path);
    std::optional<IndexedMesh> indexed = file.IsOpen() ? ReadNumbers(file) : std::nullopt;
    if (!indexed || file.HasErrors() || !indexed->IsFinite()) return nullptr;
    if (!IsInRange(*indexed)) {
        LowerByOne(*indexed);
        if (!IsInRange(*indexed)) return nullptr;
    }
    auto mesh = indexed->MakeUnlinked();
    mesh->LinkTriangles(indexed->Neighbors, nullptr);
    IO::DeleteTrianglesWithoutCorners(*mesh);
    return mesh;
}

}  // namespace kyl::Data::Surface
