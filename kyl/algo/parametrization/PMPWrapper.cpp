// The other library has half-edges, which refuse triangles at non-manifold places. These triangles go into further
// meshes of their own. Coordinates are made relative to the centroid, since it keeps floats.
#include "kyl/algo/parametrization/PMPWrapper.h"

#include "kyl/algo/reconstruction/CreateMesh.h"
#include "kyl/algo/segmentation/mesh/MeshExplode.h"
#include "kyl/data/extradata/TriangleLayeredIndices.h"
#include "kyl/data/extradata/TriangleUVCoords.h"
#include "kyl/data/surface/attribute/CarriedData_internal.h"
#include "kyl/data/surface/GetSubMesh.h"
#include "kyl/data/surface/GPolyhedron.h"
#include "kyl/foundation/Exceptions.h"

namespace kyl::Algo::PMPWrapper {

using Data::ExtraData::TriangleLayeredIndices;
using Data::ExtraData::TriangleUVCoords;
using General::GetFactoryTypeId;

namespace {

// Mesh2Pmp writes under these names, and Pmp2Mesh and RoundTrip look them up.
// PlainUVComputation.cpp spells out "v:tex" itself, so a change here is needed there too.
constexpr const char *UVName = "v:tex", *TriangleIdName = "f:fid", *StateIdName = "o:sId";

// Returns the indices of the triangles that the target refuses.
std::vector<unsigned> AddElements(const Mesh& mesh, pmp::SurfaceMesh& target, const GVector3& translation,
                                  bool withTriangleIds, std::optional<std::uint32_t> stateId) {
    // Made before the vertices, so each new one starts at (0, 0). It exists even if no triangle
    // has coordinates, so Pmp2Mesh adds TriangleUVCoords to whatever comes from here.
    const auto uvs = target.vertex_property<pmp::TexCoord>(UVName);
    const auto ids = withTriangleIds ? target.face_property<std::uint32_t>(TriangleIdName)
                                     : pmp::Property<pmp::Face, std::uint32_t>();
    if (stateId) target.object_property(StateIdName, *stateId);

    // The target may hold vertices already. With 8 of them, the vertex of table index 2 becomes
    // vertex 10.
    const std::uint32_t firstVertex = target.vertices_size();
    for (const MeshVertex* const v : mesh.GetVertices()) {
        // Moved in doubles, then narrowed. Near 1000000 floats are 0.0625 apart, so x = 1000000.01
        // would lose its 0.01; moved by -1000000 first, it keeps it.
        const GPointDouble p = v->Position + translation;
        target.add_vertex({float(p.x), float(p.y), float(p.z)});
    }

    std::vector<unsigned> refused;
    for (const Triangle* const t : mesh.GetTriangles()) {
        const auto corner = [&](int k) { return pmp::Vertex(firstVertex + t->Vertex[k]->TableIndex); };
        const pmp::Vertex a = corner(0), b = corner(1), c = corner(2);
        // Tested on the rounded positions, and before add_triangle, so that a flat triangle
        // neither takes up an edge nor counts as refused. What gets past has three different
        // corners, so a target without faces takes the first.
        if (pmp::triangle_area(target.position(a), target.position(b), target.position(c)) == 0.0f) continue;
        const pmp::Face face = target.add_triangle(a, b, c);
        if (!face.is_valid()) {
            refused.push_back(t->TableIndex);
            continue;
        }
        const auto* const coords =
            static_cast<const TriangleUVCoords*>(t->ExtraData.GetExtraData(GetFactoryTypeId<TriangleUVCoords>()));
        for (unsigned short k = 0; coords && k < 3; ++k)
            uvs[corner(k)] = {float(coords->GetCoords(k).x), float(coords->GetCoords(k).y)};
        if (const std::uint32_t id = Data::ExtraData::GetLayeredIndex(*t); ids && id != Collection::NoTableIndex)
            ids[face] = id;
    }
    return refused;
}

// Throws rather than lose triangles in silence.
std::vector<Mesh> PiecesOf(const Mesh& mesh, const std::vector<unsigned>& triangles) {
    using MeshToolbox::GetSubMesh;
    using Segmentation::MeshExplode;
    const auto part = GetSubMesh::Compute({mesh, triangles, true});
    const auto pieces = MeshExplode::Compute({part.Output.ExtractedMesh});
    if (part.ExitCode != GetSubMesh::ExitCode::Success || pieces.ExitCode != MeshExplode::ExitCode::Success)
        throw Exception::E_InconsistentValue();
    return pieces.Output.Meshes;
}

template <class Record>
Record& DataOf(Triangle& t) {
    return static_cast<Record&>(*t.ExtraData.GetExtraData(GetFactoryTypeId<Record>()));
}

// "between" must come in empty, as Mesh2Pmp adds to it. It belongs to the caller, who can still
// read the number of the mesh from it afterwards.
Mesh ThereAndBack(const Mesh& input, pmp::SurfaceMesh& between, bool withTriangleIds,
                  std::optional<std::uint32_t> stateId) {
    const GVector3 centroid = input.Convert().GetCentroid() - GPointDouble();
    std::vector<pmp::SurfaceMesh> rejected;
    Mesh2Pmp(input, between, -centroid, withTriangleIds, stateId, &rejected);
    Mesh result;
    Pmp2Mesh(between, result, centroid);
    std::vector<Mesh> pieces(rejected.size());
    for (std::size_t i = 0; i < pieces.size(); ++i) Pmp2Mesh(rejected[i], pieces[i], centroid);
    // The pieces join before CarryOver, so that it sees their triangles too.
    if (!pieces.empty()) result.AddMesh(std::move(pieces), false, nullptr);
    Data::Surface::CarryOver(input.Convert(), result.Convert());
    // CarryOver may have brought the input's indices along, which the caller didn't ask for.
    if (!withTriangleIds) result.DeleteTriangleExtraData(GetFactoryTypeId<TriangleLayeredIndices>());
    return result;
}

}  // namespace

// The recursion ends, since a new mesh takes at least the first triangle that has an area.
void Mesh2Pmp(const Mesh& mesh, pmp::SurfaceMesh& target, const GVector3& translation, bool withTriangleIds,
              std::optional<std::uint32_t> stateId, std::vector<pmp::SurfaceMesh>* rejected) {
    const std::vector<unsigned> refused = AddElements(mesh, target, translation, withTriangleIds, stateId);
    if (!rejected || refused.empty()) return;
    for (const Mesh& piece : PiecesOf(mesh, refused)) {
        // The slot is taken before the recursion, which appends behind it: if piece A refuses A1,
        // the list becomes A, A1, B. It is kept as an index and filled at the end, since growth of
        // the list may move its meshes.
        const std::size_t place = rejected->size();
        rejected->emplace_back();
        pmp::SurfaceMesh converted;
        Mesh2Pmp(piece, converted, translation, withTriangleIds, stateId, rejected);
        (*rejected)[place] = std::move(converted);
    }
}

void Pmp2Mesh(const pmp::SurfaceMesh& source, Mesh& mesh, const GVector3& translation) {
    std::vector<GPointDouble> points;
    std::vector<unsigned> corners;
    for (const pmp::Vertex v : source.vertices()) {
        const pmp::Point& p = source.position(v);
        points.push_back(GPointDouble(p[0], p[1], p[2]) + translation);
    }
    for (const pmp::Face f : source.faces()) {
        // Begins at the first corner, so corner k stays corner k and the orientation is kept.
        pmp::Halfedge h = source.halfedge(f);
        for (int k = 0; k < 3; ++k, h = source.next_halfedge(h)) corners.push_back(source.to_vertex(h).idx());
    }
    Mesh result = Reconstruction::CreateMesh::Compute({points, corners}).Output;
    // Properties are looked up below by table index. A triangle left out by CreateMesh would shift
    // the rest, and give them the data of others.
    if (result.GetTriangleCount() != source.faces_size()) throw Exception::E_InconsistentValue();

    if (const auto uvs = source.get_vertex_property<pmp::TexCoord>(UVName)) {
        result.AddTriangleExtraData(GetFactoryTypeId<TriangleUVCoords>(), nullptr);
        for (Triangle* const t : result.GetTriangles()) {
            for (unsigned short k = 0; k < 3; ++k) {
                const pmp::TexCoord& uv = uvs[pmp::Vertex(t->Vertex[k]->TableIndex)];
                DataOf<TriangleUVCoords>(*t).SetCoords(k, {uv[0], uv[1]});
            }
        }
    }
    if (const auto ids = source.get_face_property<std::uint32_t>(TriangleIdName)) {
        Data::ExtraData::SetupLayeredIndices(result);
        for (Triangle* const t : result.GetTriangles())
            DataOf<TriangleLayeredIndices>(*t).Indices.back() = ids[pmp::Face(t->TableIndex)];
    }
    // Comes after the look-ups, which need the table indices as CreateMesh set them. A border
    // vertex of the source may have several fans.
    result.Convert().BadLinkRepair(true);
    // Set last, so the handle keeps its old mesh when something above throws.
    mesh = result;
}

void RoundTrip(const Mesh& input, Mesh& output, bool withTriangleIds) {
    pmp::SurfaceMesh between;
    output = ThereAndBack(input, between, withTriangleIds, {});
}

void RoundTrip(const std::vector<Mesh>& inputs, std::vector<std::pair<Mesh, std::uint32_t>>& outputs) {
    for (std::uint32_t i = 0; i < inputs.size(); ++i) {
        // A new one each time: a used mesh would keep its faces, and also its first number, as
        // object_property sets a value only where there is none.
        pmp::SurfaceMesh between;
        const Mesh result = ThereAndBack(inputs[i], between, false, i);
        outputs.emplace_back(result, between.get_object_property<std::uint32_t>(StateIdName)[0]);
    }
}

}  // namespace kyl::Algo::PMPWrapper
