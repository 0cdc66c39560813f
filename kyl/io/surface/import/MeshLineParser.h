// Sources of loose triangles: the formats that mesh import reads, one triangle after the other.
//
//     MeshReport report(logPath);
//     const auto source = MeshLineParser::Open(MeshImportFormat::BinaryStl, path, nullptr, report, progress);
//     MeshVertex corners[3];
//     for (ParsedTriangleInfo info; source->Next(corners, info);) ...
//
// Callers want GPolyhedron::ReadExplodedPoly, which makes meshes of them.
#pragma once

#include <array>
#include <cstdint>
#include <memory>
#include <span>

#include "kyl/data/primitive/MeshVertex.h"
#include "kyl/Fwd.h"
#include "kyl/platform/File.h"

namespace kyl::IO::MeshImport {

enum class MeshImportFormat : std::uint32_t {
    Dxf = 1,
    AsciiStl = 2,
    BinaryStl = 3,
    Stl = 4,  // of either kind: the builder finds out which
    Obj = 5,
    Msh = 6,
    Off = 8,
    Ply = 9,
    // From memory, see MemorySources.h
    GlArrays = 100,
    PointTriples = 101,
    IndexedTriangles = 102,
};

// The text file that tells which faces were left out, and why. It is created with the first message.
class MeshReport {
public:
    explicit MeshReport(General::KylString path = {}) : m_Path(std::move(path)) {}  // empty: nothing is written

    [[gnu::format(printf, 2, 3)]] void Print(const char* format, ...);  // may throw E_ImpossibleToOpenFile
    void PrintUnknownVertex(int lineNumber);                            // of a face that is left out for it
    void PrintSuppressed(const char* reason, const std::array<Math::Algebra::GPointDouble, 3>& triangle);

private:
    General::KylString m_Path;
    FileContainer m_File;
};

struct TriangleRecord;
struct TriangleSoup;

// What a triangle has besides its corners.
struct ParsedTriangleInfo {
    TriangleRecord* Source = nullptr;               // of IndexedTriangles
    std::int32_t TextureIndices[3] = {-1, -1, -1};  // into the parser's texture coordinates; -1 for none
    const FilePath* Image = nullptr;                // of Obj: what its material names, as long as the parser lives
    std::uint32_t VertexNumbers[3] = {};            // of the corners, below the parser's VertexCount if that isn't 0
};

class MeshLineParser {
public:
    // Throws E_ImpossibleToOpenFile, and E_UnknownFormat for Stl and for what is no format. The memory source, which is
    // null for files, and the report outlive the parser.
    static std::unique_ptr<MeshLineParser> Open(MeshImportFormat format, const FilePath& path, void* memory,
                                                MeshReport& report, General::Thermometer* progress);

    virtual ~MeshLineParser() = default;
    MeshLineParser(const MeshLineParser&) = delete;
    MeshLineParser& operator=(const MeshLineParser&) = delete;

    // Sets position, colour and extra data of the three corners, where the format has them, and leaves the rest of them
    // alone. False after the last triangle. Damaged files end early, or throw an exception of EFileError.
    virtual bool Next(Data::Primitive::MeshVertex (&corners)[3], ParsedTriangleInfo& info) = 0;
    // All triangles at once. Unless the source IsPlain, without what they carry, and Next still begins with the first.
    virtual void TakeAll(TriangleSoup& soup, General::Thermometer* progress);

    std::uint64_t Total = 0;              // of what Consumed counts: bytes of a file, triangles in memory
    std::uint64_t Consumed = 0;           // grows up to about Total
    std::uint64_t ExpectedTriangles = 0;  // to take memory for: no more than the source can hold; 0 when unknown
    std::size_t VertexCount = 0;          // of the source; 0 when its vertices have no numbers
    std::uint32_t ErrorCount = 0;         // faces that were left out
    int ValueType = -1;  // a GPolyhedron::ValueType, known with the first triangle; -1: the format has none
    float ValueMin = 0, ValueMax = 0;  // the range of the values, with ValueType 1 and 3
    bool IsPlain = true;               // whether a TriangleSoup can hold all that the triangles have

    std::span<const std::array<double, 2>> TextureCoordinates;

protected:
    MeshLineParser() = default;
};

}  // namespace kyl::IO::MeshImport
