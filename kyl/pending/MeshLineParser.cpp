#include "kyl/foundation/NotBuiltYet.h"
#include "kyl/io/meshimport/MeshLineParser.h"

namespace kyl::IO::MeshImport {

std::unique_ptr<MeshLineParser> MeshLineParser::Open(MeshImportFormat, const FilePath&, void*, MeshReport&,
                                                     General::Thermometer*) {
    NotBuiltYet("sources of loose triangles");
}

}  // namespace kyl::IO::MeshImport
