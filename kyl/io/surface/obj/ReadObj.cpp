#include <map>
#include <string_view>

#include "kyl/data/surface/GPolyhedron.h"
#include "kyl/io/surface/import/BuildMeshes_internal.h"
#include "kyl/io/surface/obj/ObjFile.h"
#include "kyl/platform/Progress.h"

namespace kyl::Data::Surface {

using General::KylString;
using IO::MeshImport::ObjFile;

namespace {

using Part = std::vector<const ObjFile::Run*>;

// Groups in the order of the file, and their materials by name. A file without several groups is one part.
std::vector<Part> SplitObjByGroupAndMaterial(const ObjFile& file) {
    using Key = std::pair<std::uint32_t, std::string_view>;
    std::map<Key, Part> sorted;
    for (const ObjFile::Run& run : file.Runs)
        sorted[file.GroupCount < 2 ? Key() : Key(run.Group, run.Material)].push_back(&run);
    std::vector<Part> parts;
    for (auto& [key, part] : sorted) parts.push_back(std::move(part));
    return parts;
}

}  // namespace

std::unique_ptr<GPolyhedron::MeshTable> GPolyhedron::ReadObj(const KylString& path, const KylString& log, int& err,
                                                             Thermometer* progress, double accuracy) {
    KylString name = path;
    IO::SanitizeFilePath(name);
    constexpr double ShareOfReading = 0.7;  // of the time
    Thermometer reading(ShareOfReading, progress);
    const auto file = std::make_shared<const ObjFile>(IO::FilePath(name), progress ? &reading : nullptr);
    reading.ProgressUntilMaxi();

    Helper::PolyLoadHelper::LoadParameters parameters;
    parameters.Format = IO::MeshImport::MeshImportFormat::Obj;
    parameters.Accuracy = accuracy;
    parameters.Flags = Helper::PolyLoadHelper::Explode;
    IO::MeshImport::MeshReport report(log);
    auto meshes = std::make_unique<MeshTable>();
    err = 0;
    for (Part& part : SplitObjByGroupAndMaterial(*file)) {
        const auto source = OpenObj(file, std::move(part), report);
        Thermometer building((1.0 - ShareOfReading) * double(source->Total) / double(file->Faces.size()), progress);
        int leftOut = 0;
        const auto pieces =
            IO::MeshImport::BuildMeshes(*source, parameters, report, leftOut, progress ? &building : nullptr);
        err += leftOut;
        if (!pieces) continue;
        meshes->Add(*pieces);
        pieces->Clear();
    }
    return meshes;
}

}  // namespace kyl::Data::Surface
