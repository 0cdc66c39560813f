/*
 * Writes messages about faces that were left out, each of them through Print, which opens the file
 * when it is first needed and returns at once when there is no path.
 */
#include <cstdarg>
#include <cstdio>

#include "kyl/foundation/Exceptions.h"
#include "kyl/io/surface/import/MeshLineParser.h"

namespace kyl::IO::MeshImport {

void MeshReport::Print(const char* format, ...) {
    if (m_Path.IsEmpty()) return;
    if (!m_File.IsOpen() && !m_File.Open(m_Path, EFileOpenMode::TextWrite))
        throw Exception::EFileError::E_ImpossibleToOpenFile(m_Path);
    // A longer message is cut off after 511 characters, as vsnprintf keeps the last byte for the
    // closing zero.
    char text[512];
    std::va_list arguments;
    va_start(arguments, format);
    std::vsnprintf(text, sizeof text, format, arguments);
    va_end(arguments);
    m_File.PutString(text);
}

void MeshReport::PrintUnknownVertex(int lineNumber) {
    Print(
        "At line number %d the vertex do not belongs to the table of points!\n"
        "This facet has been suppressed from the polyhedron\n\n",
        lineNumber);
}

void MeshReport::PrintSuppressed(const char* reason, const std::array<GPointDouble, 3>& triangle) {
    Print("%s\n", reason);
    for (const GPointDouble& p : triangle) Print("%g,%g,%g\n", p.x, p.y, p.z);
    Print("It has been suppressed from the polyhedron\n\n");
}

}  // namespace kyl::IO::MeshImport
