// Between lists of mesh handles and tables of pointers to meshes. All keep the order.
#pragma once

#include <vector>

#include "kyl/data/surface/Mesh.h"
#include "kyl/platform/table/TableSimple.h"

namespace kyl::Data::Surface {

// ---- Views: the meshes stay with their owners, and must outlive the result.
std::vector<Mesh> ToMeshVector(const Collection::TableSimpleOf<GPolyhedron>& table);
Collection::TableSimpleOf<GPolyhedron> ToGPolyhedronViewTable(const std::vector<Mesh>& meshes);

// ---- These leave their argument empty.
std::vector<Mesh> MoveToMeshVector(Collection::TableSimpleOf<GPolyhedron>& table);  // the handles own the meshes
// New copies, which are the caller's to delete: other handles may share the originals.
Collection::TableSimpleOf<GPolyhedron> ToGPolyhedronTable(std::vector<Mesh>& meshes);

}  // namespace kyl::Data::Surface
