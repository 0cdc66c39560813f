// GPolyhedron2::ReadExplodedPolyAndReduce as the library itself calls it, and the same for a source that is open.
#pragma once

#include <memory>

#include "kyl/data/surface/GPolyhedron.h"
#include "kyl/io/surface/import/PolyLoadHelper.h"

namespace kyl::IO::MeshImport {

struct TriangleSource {
    General::KylString Path = {};  // of a file
    void* Memory = nullptr;        // or what MemorySources.h has for the format
    General::KylString Log = {};   // the report's file; empty: none
};
// "leftOut" gets the number of faces and triangles that were refused. The cloud, which may be null, gets the positions
// of the vertices.
std::unique_ptr<Data::Surface::GPolyhedron::MeshTable> ReadMeshes(
    const TriangleSource& source, Data::Surface::Helper::PolyLoadHelper::LoadParameters parameters, int& leftOut,
    General::Thermometer* progress, Data::Cloud::GCloud* cloud = nullptr);

std::unique_ptr<Data::Surface::GPolyhedron::MeshTable> BuildMeshes(
    MeshLineParser& source, Data::Surface::Helper::PolyLoadHelper::LoadParameters parameters, MeshReport& report,
    int& err, General::Thermometer* progress);

}  // namespace kyl::IO::MeshImport
