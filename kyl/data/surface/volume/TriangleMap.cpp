// Finds the triangle of the mesh that a face or an edge of the tetrahedrization stands for. Keys are the places of the
// corners in the table, in an order that doesn't depend on where a triangle starts.
#include "kyl/data/surface/volume/TriangleMap.h"

#include <algorithm>

#include "kyl/data/primitive/tetra/GTetFace.h"
#include "kyl/data/primitive/Triangle.h"
#include "kyl/data/surface/Mesh.h"
#include "kyl/platform/Stream.h"

namespace kyl::Algo::Reconstruction {

using namespace Data::Primitive;

namespace {

std::array<std::uint32_t, 3> SmallestFirst(std::array<std::uint32_t, 3> corners) {
    std::rotate(corners.begin(), std::min_element(corners.begin(), corners.end()), corners.end());
    return corners;
}

template <class T>
std::uint32_t IndexOf(const T* element) {
    return element ? element->TableIndex : NoTableIndex;
}

}  // namespace

void TriangleMap::AddTriangle(const TriToInsert& t) {
    std::array<std::uint32_t, 3> corners;
    for (int i = 0; i < 3; ++i) corners[i] = t.vertices[i]->TableIndex;
    for (int i = 0; i < 3; ++i) trianglesByEdge[{corners[i], corners[(i + 1) % 3]}] = t.triangle;
    trianglesByVertices[SmallestFirst(corners)] = t.triangle;
}

const Triangle* TriangleMap::FindTriangle(std::pair<GTetrah*, unsigned> face) const {
    std::array<std::uint32_t, 3> corners;
    for (int i = 0; i < 3; ++i) corners[i] = face.first->GetVertex2(int(face.second), i)->TableIndex;
    const auto found = trianglesByVertices.find(SmallestFirst(corners));
    return found == trianglesByVertices.end() ? nullptr : found->second;
}

const Triangle* TriangleMap::FindEdge(const std::pair<TetraVertex*, TetraVertex*>& edge) const {
    const auto found = trianglesByEdge.find({edge.first->TableIndex, edge.second->TableIndex});
    if (found == trianglesByEdge.end() || !found->second) return nullptr;
    // Tables may have been sorted since.
    const Triangle* const t = found->second;
    const bool isThere =
        t->FindVertexIndexAt(edge.first->Position) >= 0 && t->FindVertexIndexAt(edge.second->Position) >= 0;
    return isThere ? t : nullptr;
}

bool TriangleMap::ValidFace(const GTetFace* f) const {
    if (f->IsForced()) return true;
    const GTetFace opposite = f->OppositeFace();
    if (opposite.Tetrah && opposite.IsForced()) return false;

    const auto vertexOf = [&](MeshVertex* v) {
        const auto found = vertexMap ? vertexMap->find(v) : VertexMap::const_iterator();
        return vertexMap && found != vertexMap->end() ? found->second : nullptr;
    };
    for (int i = 0; i < 3; ++i) {
        TetraVertex *const a = f->GetVertex(i), *const b = f->GetVertex((i + 1) % 3);
        if (FindEdge({a, b})) return false;
        const Triangle* const t = FindEdge({b, a});
        for (int k = 0; t && k < 3; ++k)
            if (t->Neighbor[k] && vertexOf(t->Vertex[k]) == b && vertexOf(t->Vertex[NextCorner(k)]) == a)
                return std::find(triangles.begin(), triangles.end(), t->Neighbor[k]) != triangles.end();
    }
    return true;
}

// ---- Stream: a version byte, then four lists, each with its count in front. All numbers have 32 bits; elements are
// given by their positions in the tables, and one that is missing by a position that doesn't exist.

int TriangleMap::SaveBin(IO::ReadWrite& stream) const {
    bool isGood = true;
    const auto write = [&](std::uint32_t number) { isGood = isGood && stream.WriteNext(&number, 4) == 0; };
    const auto writeMap = [&](const auto& map) {
        write(std::uint32_t(map.size()));
        for (const auto& [key, triangle] : map) {
            for (const std::uint32_t index : key) write(index);
            write(IndexOf(triangle));
        }
    };
    constexpr std::uint8_t version = 1;
    isGood = stream.WriteNext(&version, 1) == 0;
    writeMap(trianglesByVertices);
    writeMap(trianglesByEdge);
    write(vertexMap ? std::uint32_t(vertexMap->size()) : 0);
    if (vertexMap)
        for (const auto& [meshVertex, vertex] : *vertexMap) {
            write(IndexOf(meshVertex));
            write(IndexOf(vertex));
        }
    write(std::uint32_t(triangles.size()));
    for (const Triangle* t : triangles) write(IndexOf(t));
    return isGood ? 0 : 1;
}

int TriangleMap::LoadBin(IO::ReadWrite& stream, Data::Surface::Mesh& mesh,
                         const Collection::TableIndexOf<TetraVertex>& vertexTable) {
    std::int8_t version = 0;
    if (stream.ReadNext(&version, 1) != 0 || version < 1) return 1;

    bool isGood = true;
    const auto read = [&] {
        std::uint32_t number = NoTableIndex;
        isGood = isGood && stream.ReadNext(&number, 4) == 0;
        return number;
    };
    const auto readCount = [&](std::uint64_t numbersEach) {
        const std::uint32_t count = read();
        isGood = isGood && stream.MayHold(count, 4 * numbersEach);
        return isGood ? count : 0;
    };
    const auto readTriangle = [&]() -> const Triangle* {
        const std::uint32_t i = read();
        return i < mesh.GetTriangleCount() ? &mesh.GetTriangle(i) : nullptr;
    };
    const auto readMap = [&](auto& map) {
        typename std::remove_reference_t<decltype(map)>::key_type key;
        for (std::uint32_t left = readCount(key.size() + 1); left > 0 && isGood; --left) {
            for (std::uint32_t& index : key) index = read();
            map[key] = readTriangle();
        }
    };
    auto byVertices = trianglesByVertices;
    auto byEdge = trianglesByEdge;
    readMap(byVertices);
    readMap(byEdge);
    const auto vertices = std::make_shared<VertexMap>();
    for (std::uint32_t left = readCount(2); left > 0 && isGood; --left) {
        const std::uint32_t i = read();
        (*vertices)[i < mesh.GetVertexCount() ? &mesh.GetVertex(i) : nullptr] = vertexTable.GetElm(read());
    }
    std::vector<const Triangle*> list;
    for (std::uint32_t left = readCount(1); left > 0 && isGood; --left) list.push_back(readTriangle());
    if (!isGood) return 1;

    trianglesByVertices.swap(byVertices);
    trianglesByEdge.swap(byEdge);
    triangles.swap(list);
    m_Loaded = vertices;
    vertexMap = vertices.get();
    return 0;
}

}  // namespace kyl::Algo::Reconstruction
