/*
 * Picks the parser for a format and supplies what parsers have in common. Open makes the parser,
 * from which the caller then draws triangles by Next or all together by TakeAll; the version here
 * simply calls Next until it returns false. Quadrangles cuts a face of four corners in two: Split
 * gives out the first triangle and keeps the second, which TakePending hands over later.
 */
#include "kyl/io/surface/import/MeshLineParser.h"

#include "kyl/foundation/Exceptions.h"
#include "kyl/io/surface/import/MemorySources.h"
#include "kyl/io/surface/import/Parsers_internal.h"
#include "kyl/io/surface/import/TriangleSoup_internal.h"
#include "kyl/math/GVector3.h"
#include "kyl/platform/Progress.h"

namespace kyl::IO::MeshImport {

// The memory pointer is cast unchecked, so it must point to the very type that belongs to the
// format.
std::unique_ptr<MeshLineParser> MeshLineParser::Open(MeshImportFormat format, const FilePath& path, void* memory,
                                                     MeshReport& report, General::Thermometer* progress) {
    switch (format) {
        case MeshImportFormat::Dxf:
            return OpenDxf(path);
        case MeshImportFormat::AsciiStl:
            return OpenAsciiStl(path);
        case MeshImportFormat::BinaryStl:
            return OpenBinaryStl(path);
        case MeshImportFormat::Obj:
            return OpenObj(path, report, progress);
        case MeshImportFormat::Msh:
            return OpenMsh(path, report, progress);
        case MeshImportFormat::Off:
            return OpenOff(path, report);
        case MeshImportFormat::Ply:
            return OpenPly(path, progress);
        case MeshImportFormat::GlArrays:
            return OpenGlArrays(*static_cast<const GlPolyArrays*>(memory));
        case MeshImportFormat::PointTriples:
            return OpenPointTriples(memory);
        case MeshImportFormat::IndexedTriangles:
            return OpenIndexedTriangles(*static_cast<IndexedTriangleSet*>(memory));
        default:
            throw Exception::EFileError::E_UnknownFormat(path.ToUtf8(), nullptr);
    }
}

void MeshLineParser::TakeAll(TriangleSoup& soup, General::Thermometer* progress) {
    constexpr std::size_t TrianglesPerReport = 1024;
    General::ThermProgress steps(progress, double(Total));
    soup.Points.reserve(3 * ExpectedTriangles);
    MeshVertex corners[3];
    // The info is reset after each triangle, because a parser may leave it untouched and old
    // texture indices would otherwise stay. The soup gets three points of its own for each
    // triangle, and no Corners.
    for (ParsedTriangleInfo info; Next(corners, info); info = {}) {
        for (const MeshVertex& v : corners) soup.Points.push_back(v.Position);
        if (ValueType > 0)
            for (const MeshVertex& v : corners) soup.Colours.push_back(v.Colour);
        if (!TextureCoordinates.empty()) {
            soup.TextureIndices.push_back(std::to_array(info.TextureIndices));
            soup.Images.push_back(info.Image);
        }
        if (soup.Points.size() % (3 * TrianglesPerReport) == 0)
            steps.Progress(double(Consumed), ProgressMode::Position);
    }
}

FileContainer OpenToRead(const FilePath& path, EFileOpenMode mode) {
    FileContainer file(path, mode);
    if (!file.IsOpen()) throw Exception::EFileError::E_ImpossibleToOpenFile(path.ToUtf8());
    return file;
}

// Has to come before the next Split, which overwrites the one triangle that is kept.
void Quadrangles::TakePending(MeshVertex (&corners)[3]) {
    for (int k = 0; k < 3; ++k) CopyCorner(m_Pending[k], corners[k]);
    m_IsPending = false;
}

void Quadrangles::Split(const MeshVertex (&face)[4], MeshVertex (&corners)[3]) {
    const GPointDouble &a = face[0].Position, &b = face[1].Position, &c = face[2].Position, &d = face[3].Position;
    // A diagonal lies outside when the two triangles face away from each other.
    const bool isInsideFromA = Dot(Cross(b - a, c - a), Cross(c - a, d - a)) > 0.0;
    const bool isInsideFromB = Dot(Cross(c - b, d - b), Cross(d - b, a - b)) > 0.0;
    // If just one diagonal lies inside, it is taken even when longer; otherwise the shorter one,
    // and a-c when they are equal. With a (0,0), b (5,-1), c (4,0), d (5,1), b-d has the square
    // length 4 against 16 but lies outside, so the cut is a-c.
    const bool isCutFromB =
        isInsideFromA != isInsideFromB ? isInsideFromB : (b - d).SquareLength() < (a - c).SquareLength();
    // Cut from b, the triangles are a b d and b c d, else a b c and a c d. Both keep the direction
    // in which the face turns.
    const int first[3] = {0, 1, isCutFromB ? 3 : 2}, second[3] = {isCutFromB ? 1 : 0, 2, 3};
    for (int k = 0; k < 3; ++k) {
        CopyCorner(face[first[k]], corners[k]);
        CopyCorner(face[second[k]], m_Pending[k]);
    }
    m_IsPending = true;
}

}  // namespace kyl::IO::MeshImport
