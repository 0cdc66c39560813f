// How the elements of a table go into a stream, one after the other.
#pragma once

#include "kyl/data/surface/GPolyhedron.h"
#include "kyl/data/surface/Mesh.h"

namespace kyl::IO::SaveLoadTblHelper::SaveLoadTblHelper_Internal {

// 0, or 1 on failure; the mesh to be read then stays as it was.
inline int SaveBin(ReadWrite& stream, const Data::Surface::Mesh& mesh) {
    return mesh.Convert().SaveInExternalFile(stream, nullptr, nullptr) == 0 ? 0 : 1;
}
inline int ReadBin(ReadWrite& stream, Data::Surface::Mesh& mesh) {
    auto read = Data::Surface::GPolyhedron::LoadFromExternalFile(stream, nullptr, nullptr);
    if (!read) return 1;
    mesh = Data::Surface::Mesh(std::move(read));
    return 0;
}

}  // namespace kyl::IO::SaveLoadTblHelper::SaveLoadTblHelper_Internal
