// The sources behind MeshLineParser::Open, one for each format. Those that read their whole file at first take half of
// the progress for it.
#pragma once

#include "kyl/io/surface/import/MeshLineParser.h"

namespace kyl::IO::MeshImport {

struct GlPolyArrays;
struct IndexedTriangleSet;

std::unique_ptr<MeshLineParser> OpenDxf(const FilePath& path);
std::unique_ptr<MeshLineParser> OpenAsciiStl(const FilePath& path);
std::unique_ptr<MeshLineParser> OpenBinaryStl(const FilePath& path);
std::unique_ptr<MeshLineParser> OpenObj(const FilePath& path, MeshReport& report, General::Thermometer* progress);
std::unique_ptr<MeshLineParser> OpenMsh(const FilePath& path, MeshReport& report, General::Thermometer* progress);
std::unique_ptr<MeshLineParser> OpenOff(const FilePath& path, MeshReport& report);
std::unique_ptr<MeshLineParser> OpenPly(const FilePath& path, General::Thermometer* progress);
std::unique_ptr<MeshLineParser> OpenGlArrays(const GlPolyArrays& arrays);
std::unique_ptr<MeshLineParser> OpenPointTriples(const void* points);
std::unique_ptr<MeshLineParser> OpenIndexedTriangles(IndexedTriangleSet& triangles);

// Throws E_ImpossibleToOpenFile.
FileContainer OpenToRead(const FilePath& path, EFileOpenMode mode);

// Faces with four corners, as two triangles.
class Quadrangles {
public:
    using MeshVertex = Data::Primitive::MeshVertex;

    bool IsPending() const { return m_IsPending; }
    void TakePending(MeshVertex (&corners)[3]);
    // The first triangle of a, b, c, d; the other one is pending. Cuts along the shorter diagonal, unless that
    // lies outside the face.
    void Split(const MeshVertex (&face)[4], MeshVertex (&corners)[3]);

private:
    MeshVertex m_Pending[3];
    bool m_IsPending = false;
};

// Places and colours, which is what files have.
inline void CopyCorner(const Data::Primitive::MeshVertex& from, Data::Primitive::MeshVertex& to) {
    to.Position = from.Position;
    to.Colour = from.Colour;
}

}  // namespace kyl::IO::MeshImport
