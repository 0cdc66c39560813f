// Remembers which triangles of a mesh were forced into a tetrahedrization as faces, for the extraction of a surface.
#pragma once

#include <array>
#include <cstdint>
#include <map>
#include <memory>
#include <unordered_map>
#include <utility>
#include <vector>

#include "kyl/Fwd.h"
#include "kyl/platform/table/TableIndex.h"

namespace kyl::Data::Primitive {
class GTetrah;
struct GTetFace;
class TetraVertex;
}  // namespace kyl::Data::Primitive

namespace kyl::Algo::Reconstruction {

struct TriToInsert {
    const Data::Primitive::Triangle* triangle = nullptr;
    std::array<Data::Primitive::TetraVertex*, 3> vertices = {};  // at its corners
};

class TriangleMap {
public:
    using GTetFace = Data::Primitive::GTetFace;
    using GTetrah = Data::Primitive::GTetrah;
    using TetraVertex = Data::Primitive::TetraVertex;
    using Triangle = Data::Primitive::Triangle;
    using VertexMap = std::unordered_map<Data::Primitive::MeshVertex*, TetraVertex*>;

    // Both by the vertices' positions in the table of the tetrahedrization. The corners turn as those of the triangle,
    // the smallest first; the edges run as its edges do.
    std::map<std::array<std::uint32_t, 3>, const Triangle*> trianglesByVertices;
    std::map<std::array<std::uint32_t, 2>, const Triangle*> trianglesByEdge;
    const VertexMap* vertexMap = nullptr;    // borrowed, unless it was loaded
    std::vector<const Triangle*> triangles;  // across whose edges a surface may go on

    void AddTriangle(const TriToInsert& t);  // takes the place of an older one with the same corners or edges
    const Triangle* FindTriangle(std::pair<GTetrah*, unsigned> face) const;  // null without one
    const Triangle* FindEdge(const std::pair<TetraVertex*, TetraVertex*>& edge) const;
    // Whether a face may belong to the surface: it is forced, or goes against none of the triangles.
    bool ValidFace(const GTetFace* f) const;

    // 0, or 1 when the stream fails, is of another kind, or ends too early: then nothing is loaded. The mesh and the
    // vertices must be those of the map that was saved.
    int SaveBin(IO::ReadWrite& stream) const;
    int LoadBin(IO::ReadWrite& stream, Data::Surface::Mesh& mesh,
                const Collection::TableIndexOf<TetraVertex>& vertexTable);

private:
    std::shared_ptr<const VertexMap> m_Loaded;  // what vertexMap points to after loading
};

}  // namespace kyl::Algo::Reconstruction
