#include "kyl/data/surface/Mesh.h"

#include "kyl/foundation/NotBuiltYet.h"

namespace kyl::Data::Surface {

std::uint32_t Mesh::GetTriangleCount() const { NotBuiltYet("triangles of a mesh"); }
Primitive::Triangle& Mesh::GetTriangle(std::uint32_t) { NotBuiltYet("triangles of a mesh"); }
const Primitive::Triangle& Mesh::GetTriangle(std::uint32_t) const { NotBuiltYet("triangles of a mesh"); }
bool Mesh::AddTriangleExtraData(int, Collection::TableClusterOf<ExtraData::MeshExtraDataBase*>*) {
    NotBuiltYet("extra data of all triangles");
}
bool Mesh::DeleteTriangleExtraData(int) { NotBuiltYet("extra data of all triangles"); }
bool Mesh::IsExtraDataDefinedOnAllTriangles(int) const { NotBuiltYet("extra data of all triangles"); }

}  // namespace kyl::Data::Surface
