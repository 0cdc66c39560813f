// What the steps of surface extraction share.
#pragma once

#include <string>
#include <vector>

namespace kyl::Data::Primitive {
struct GTetFace;
struct GTetNeighb;
class GTetrah;
class TetraVertex;
}  // namespace kyl::Data::Primitive
namespace kyl::IO {
class FilePath;
}

namespace kyl::Data::Surface::FindSurface_internal {

// The tetrahedra around a vertex, as its extraction record keeps them; gathered when it has none.
std::vector<Primitive::GTetrah*>* GetTetrasAroundVertex(Primitive::TetraVertex* v);
bool FaceIsOnMesh(const Primitive::GTetFace& f);  // whether a corner lies inside of the surface, not on its border

// Faces as a mesh of loose triangles, for debugging: as a dump of that name while dumps are on, or in a file.
void SaveToFile(const std::vector<Primitive::GTetFace*>& faces, const std::string& name);
void SaveToFile(const std::vector<Primitive::GTetNeighb>& faces, const std::string& name);
void SaveToFile(const std::vector<Primitive::GTetFace*>& faces, const IO::FilePath& path);

}  // namespace kyl::Data::Surface::FindSurface_internal
