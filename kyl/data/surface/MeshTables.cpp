#include "kyl/data/surface/MeshTables.h"

#include <utility>

#include "kyl/data/surface/GPolyhedron.h"

namespace kyl::Data::Surface {

using Collection::TableSimpleOf;

std::vector<Mesh> ToMeshVector(const TableSimpleOf<GPolyhedron>& table) {
    std::vector<Mesh> views;
    views.reserve(table.size());
    for (GPolyhedron* const mesh : table) views.emplace_back(mesh, Conversion::DontTakeOwnership());
    return views;
}

TableSimpleOf<GPolyhedron> ToGPolyhedronViewTable(const std::vector<Mesh>& meshes) {
    TableSimpleOf<GPolyhedron> table;
    table.Reserve(std::uint32_t(meshes.size()));
    for (Mesh handle : meshes) table.Add(&handle.Convert());
    return table;
}

std::vector<Mesh> MoveToMeshVector(TableSimpleOf<GPolyhedron>& table) {
    std::vector<Mesh> meshes;
    meshes.reserve(table.size());
    for (GPolyhedron*& mesh : table) meshes.emplace_back(std::exchange(mesh, nullptr));
    table.Clear();
    return meshes;
}

TableSimpleOf<GPolyhedron> ToGPolyhedronTable(std::vector<Mesh>& meshes) {
    GPolyhedron::MeshTable copies;  // deletes them if one fails
    copies.Reserve(std::uint32_t(meshes.size()));
    for (const Mesh& mesh : meshes) copies.Add(new GPolyhedron(mesh.Convert()));
    meshes.clear();
    TableSimpleOf<GPolyhedron> table;
    table.Swap(copies);
    return table;
}

}  // namespace kyl::Data::Surface
