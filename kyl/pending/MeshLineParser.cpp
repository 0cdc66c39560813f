/*
 * Opening an OBJ or MSH file ends in NotBuiltYet before the path is used; the MeshReport gets no
 * entry.
 */
#include "kyl/foundation/NotBuiltYet.h"
#include "kyl/io/meshimport/Parsers.h"

namespace kyl::IO::MeshImport {

std::unique_ptr<MeshLineParser> OpenObj(const FilePath&, MeshReport&) { NotBuiltYet("triangles of OBJ files"); }
std::unique_ptr<MeshLineParser> OpenMsh(const FilePath&, MeshReport&) { NotBuiltYet("triangles of MSH files"); }

}  // namespace kyl::IO::MeshImport
