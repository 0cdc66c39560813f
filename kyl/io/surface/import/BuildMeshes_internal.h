// Meshes of the triangles of a source that is open: GPolyhedron::ReadExplodedPolyAndReduce without the file.
#pragma once

#include <memory>

#include "kyl/data/surface/GPolyhedron.h"
#include "kyl/io/surface/import/PolyLoadHelper.h"

namespace kyl::IO::MeshImport {

std::unique_ptr<Data::Surface::GPolyhedron::MeshTable> BuildMeshes(
    MeshLineParser& source, Data::Surface::Helper::PolyLoadHelper::LoadParameters parameters, MeshReport& report,
    int& err, General::Thermometer* progress, Data::Cloud::GCloud* cloud);

}  // namespace kyl::IO::MeshImport
