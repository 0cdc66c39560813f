// A PBI file is a count of vertices and their records, a count of triangles and their records, and the number of pieces
// as far as it was known. Counts have 32 bits, and all is little-endian. Records name each other by ids, which may come
// in any order and have gaps; the mesh gets its elements in the order of their ids.
#include <algorithm>
#include <atomic>
#include <cstring>
#include <optional>

#include "kyl/data/surface/GPolyhedron.h"
#include "kyl/foundation/Exceptions.h"
#include "kyl/foundation/TBBHelper.h"
#include "kyl/io/surface/IndexedMesh_internal.h"
#include "kyl/io/surface/RecordWriter_internal.h"
#include "kyl/platform/LargeArray.h"

namespace kyl::Data::Surface {

using IO::IndexedMesh;
using Multithread::Indices;
using Multithread::TBBHelper::ParallelForEach;

namespace {

constexpr std::uint32_t NoNeighbor = 0;  // so the ids of triangles start at 1

#pragma pack(push, 4)
// Packed to 4 bytes, since a double aligned to 8 would leave a gap after Id and make 32 bytes of
// the 28 in the file.
struct VertexRecord {
    std::uint32_t Id;
    double x, y, z;
};
#pragma pack(pop)
// Seven numbers of 32 bits have no gaps, so this needs no packing.
struct TriangleRecord {
    std::uint32_t Id;
    IndexedMesh::Three Corners, Neighbors;
};
static_assert(sizeof(VertexRecord) == 28 && sizeof(TriangleRecord) == 28);

// ---- Writing

std::string BytesOf(std::uint32_t count) { return {reinterpret_cast<const char*>(&count), sizeof count}; }

// Ids of vertices start at 0. That is no conflict with NoNeighbor, as a corner is never left out.
VertexRecord RecordOf(const MeshVertex& v) { return {v.TableIndex, v.Position.x, v.Position.y, v.Position.z}; }

// Ids are one more than the index: triangle 0 is written as 1, its neighbour 4 as 5, and a missing
// neighbour as 0.
TriangleRecord RecordOf(const Triangle& t) {
    TriangleRecord record{t.TableIndex + 1, {}, {}};
    for (int k = 0; k < 3; ++k) {
        record.Corners[k] = t.Vertex[k]->TableIndex;
        record.Neighbors[k] = t.Neighbor[k] ? t.Neighbor[k]->TableIndex + 1 : NoNeighbor;
    }
    return record;
}

template <class Table>
void WriteTable(const Table& table, IO::RecordWriter& file, General::ThermProgress& progress) {
    file.Write(BytesOf(table.size()));
    const auto fill = [&](std::size_t i, char* bytes) { IO::PutBytes(bytes, RecordOf(*table[i])); };
    // sizeof doesn't evaluate its operand, so table[0] does no harm when the table is empty.
    file.WriteFixedRecords(table.size(), sizeof(RecordOf(*table[0])), fill, &progress);
}

// ---- Reading

// Sorted by their ids. Nothing when the file doesn't hold as many as it says.
template <class Record>
std::optional<LargeArray<Record>> ReadTable(IO::FileContainer& file, Thermometer* progress) {
    std::int32_t count = 0;
    // The count is held against the rest of the file before memory is taken for it. With 100 bytes
    // left there is room for 3 records of 28 bytes, so a count of 4 is refused. Dividing the rest,
    // not multiplying the count, keeps this free of overflow.
    if (file.Read(&count, 1, sizeof count) != 1 || count < 0 ||
        count > (file.GetFileSize() - file.GetPosition()) / std::int64_t(sizeof(Record)))
        return std::nullopt;

    const Thermometer share(0.3, progress);
    LargeArray<Record> records(count);
    if (count > 0 && file.Read(records.data(), records.size(), sizeof(Record)) != records.size()) return std::nullopt;
    // IndexOf needs this order for its binary search. A file in order, as SavePbi writes it when
    // indices rise along the table, costs one pass and no sorting.
    if (!std::ranges::is_sorted(records, {}, &Record::Id)) std::ranges::stable_sort(records, {}, &Record::Id);
    return records;
}

// Where the record with that id stands; None when there is no such. Mostly the ids have no gaps.
template <class Record>
std::uint32_t IndexOf(std::uint32_t id, const LargeArray<Record>& records) {
    if (records.empty()) return IndexedMesh::None;
    // Tries the place the id has when there are no gaps: with ids 1, 2, 3 the id 3 is at 3 - 1 =
    // 2. With 1, 2, 5 the id 5 gives 4, which is out of range, and the search below finds it at 2.
    // An id below the first wraps round to a large number and fails the range check too.
    if (const std::uint32_t guess = id - records[0].Id; guess < records.size() && records[guess].Id == id) return guess;
    const auto found = std::ranges::lower_bound(records, id, {}, &Record::Id);
    return found != records.end() && found->Id == id ? std::uint32_t(found - records.begin()) : IndexedMesh::None;
}

// Turns ids into positions in the sorted tables. An id that isn't there doesn't end the reading:
// it becomes None and sets a bit in errors. Only a table that can't be read gives nothing.
std::optional<IndexedMesh> ReadIndexed(IO::FileContainer& file, Thermometer* progress, unsigned& errors) {
    const auto vertices = ReadTable<VertexRecord>(file, progress);
    // Not tried when the vertices failed, so the check below covers both tables.
    const auto triangles = vertices ? ReadTable<TriangleRecord>(file, progress) : std::nullopt;
    if (!triangles) return std::nullopt;

    IndexedMesh indexed;
    indexed.Points = MakeLarge<GPointDouble>(vertices->size());
    indexed.SetTriangleCount(triangles->size());
    ParallelForEach(Indices(*vertices), [&](std::size_t i) {
        const VertexRecord& v = (*vertices)[i];
        indexed.Points[i] = {v.x, v.y, v.z};
    });
    // Atomic because several threads may set bits at once. The arrays need no such care, as a
    // thread writes only to the elements of its own i.
    std::atomic<unsigned> found = 0;
    ParallelForEach(Indices(*triangles), [&](std::size_t i) {
        const TriangleRecord& t = (*triangles)[i];
        for (int k = 0; k < 3; ++k) {
            // A free side and an unknown id both end as None, so this keeps them apart: only the
            // unknown id is an error.
            const bool isFree = t.Neighbors[k] == NoNeighbor;
            indexed.Corners[i][k] = IndexOf(t.Corners[k], *vertices);
            indexed.Neighbors[i][k] = isFree ? IndexedMesh::None : IndexOf(t.Neighbors[k], *triangles);
            if (indexed.Corners[i][k] == IndexedMesh::None) found |= GPolyhedron::PbiUnknownVertex;
            if (indexed.Neighbors[i][k] == IndexedMesh::None && !isFree) found |= GPolyhedron::PbiUnknownNeighbor;
        }
    });
    errors |= found;
    return indexed;
}

}  // namespace

int GPolyhedron::SavePbi(const IO::FilePath& path, Thermometer* progress) const {
    constexpr int Failure = 2;
    try {
        IO::RecordWriter file(path, IO::EFileOpenMode::BinaryWrite);
        General::ThermProgress steps(progress, double(Vertices.size()) + Triangles.size());
        WriteTable(Vertices, file, steps);
        WriteTable(Triangles, file, steps);
        // ReadPBI doesn't read this number; it stops after the triangles.
        file.Write(BytesOf(m_NumberOfPieces));
        return file.Finish() == 0 ? 0 : Failure;
    } catch (const Exception::CriticalException&) {
        throw;
    } catch (...) {
        HandleException();
        return Failure;
    }
}

// Has three outcomes. It throws when the file can't be opened or a step throws, gives null when a
// table is cut short or a number isn't finite, and otherwise gives a mesh. Unknown ids still give
// a mesh, and errors tells of them; with null it stays 0.
std::unique_ptr<GPolyhedron> GPolyhedron::ReadPBI(const General::KylString& path, Thermometer* progress,
                                                  unsigned* errors) {
    IO::FileContainer file(path, IO::EFileOpenMode::BinaryRead);
    if (!file.IsOpen()) throw Exception::EFileError::E_ImpossibleToOpenFile(path);
    if (errors) *errors = 0;
    try {
        unsigned found = 0;
        const std::optional<IndexedMesh> indexed = ReadIndexed(file, progress, found);
        if (!indexed || !indexed->IsFinite()) return nullptr;

        Thermometer rest(1.0, ThermoShare::OfRest, progress);
        auto mesh = indexed->MakeUnlinked();
        // The neighbours are positions in the table of the file, so linking comes before triangles
        // are deleted, while those positions still hold.
        mesh->LinkTriangles(indexed->Neighbors, &rest);
        IO::DeleteTrianglesWithoutCorners(*mesh);
        // Only a file with unknown ids needs this.
        if (found != 0) mesh->BadLinkRepair(true);
        if (errors) *errors = found;
        return mesh;
    } catch (...) {
        HandleException();
        throw;
    }
}

}  // namespace kyl::Data::Surface
