// Clouds from the files of meshes.
#include "kyl/data/cloud/GCloud.h"
#include "kyl/data/surface/GPolyhedron.h"
#include "kyl/data/surface/MeshOperations_internal.h"
#include "kyl/foundation/Exceptions.h"
#include "kyl/foundation/ThrowIfStopped_internal.h"
#include "kyl/io/surface/import/MeshLineParser.h"
#include "kyl/io/surface/ply/PLYFileLoader.h"

namespace kyl::Data::Cloud {

using General::KylString;

// Takes one file and appends the samples of its pieces one after the other, so the cloud ends up
// with the points of all of them.
void GCloud::LoadCloudSTL(const KylString& path, Thermometer* progress, int options) {
    // Emptied before the file is read, so the old points are gone even when reading throws.
    if (GetNumber() > 0) Empty();
    int leftOut = 0;
    const auto meshes = Surface::GPolyhedron::ReadExplodedPoly(
        path, {}, leftOut, progress, unsigned(IO::MeshImport::MeshImportFormat::Stl), 0.0, true);
    // No list of meshes ends the load quietly, with an empty cloud.
    if (!meshes) return;
    for (const Surface::GPolyhedron* const mesh : *meshes) {
        ThrowIfStopped(progress);
        AddSamples(*mesh, 0.0, *this, {.Options = options});
    }
}

int GCloud::LoadCloudPLY(const KylString& path, Thermometer* progress, unsigned maxPoints) {
    // Tested before a loader exists, so a missing file gives this exception.
    if (!IO::FileExists(path)) throw Exception::EFileError::E_ImpossibleToOpenFile(path);
    return LoaderPLY::PLYFileLoader(IO::FilePath(path)).LoadCloudPLY(*this, maxPoints, progress);
}

}  // namespace kyl::Data::Cloud
