/*
 * Maps an open mesh to the texture plane by way of the half-edge mesh. Mesh2Pmp converts it about
 * its centroid, Parametrize solves for one place per vertex and stores it as "v:tex", and Pmp2Mesh
 * turns that into TriangleUVCoords. The caller's handle is set at the very end, so each way out
 * with false leaves it alone.
 */
#include "kyl/algo/parametrization/PlainUVComputation.h"

#include "kyl/algo/parametrization/ConformalMap_internal.h"
#include "kyl/algo/parametrization/PMPWrapper.h"
#include "kyl/data/extradata/TriangleUVCoords.h"
#include "kyl/data/surface/attribute/CarriedData_internal.h"
#include "kyl/data/surface/GPolyhedron.h"
#include "kyl/data/surface/Mesh.h"

namespace kyl::Algo::PMPWrapper {
namespace {

using namespace Parametrization::Details;

// Writes "v:tex".
bool Parametrize(pmp::SurfaceMesh& surface) {
    std::vector<GPointDouble> points;
    for (const pmp::Vertex v : surface.vertices())
        points.emplace_back(surface.position(v)[0], surface.position(v)[1], surface.position(v)[2]);

    std::vector<Corners> triangles;
    std::vector<bool> isOnBorder(points.size());
    for (const pmp::Face face : surface.faces()) {
        Corners& corners = triangles.emplace_back();
        pmp::Halfedge h = surface.halfedge(face);
        for (int k = 0; k < 3; ++k, h = surface.next_halfedge(h)) {
            // The edge from corner k to the next. Without a half-edge back it lies on the border,
            // and marking its start is enough: the next border edge marks its end.
            const pmp::Vertex from = surface.to_vertex(h), to = surface.to_vertex(surface.next_halfedge(h));
            corners[k] = from.idx();
            if (!surface.find_halfedge(to, from).is_valid()) isOnBorder[from.idx()] = true;
        }
    }
    std::vector<std::uint32_t> border;
    for (std::uint32_t v = 0; v < points.size(); ++v)
        if (isOnBorder[v]) border.push_back(v);

    const auto [uvs, exitCode] = SolveConformalMap(points, triangles, border, [] {});
    if (exitCode != Parametrization::LSCM::ExitCode::Success) return false;
    // The places are doubles but are stored as floats, in which a thin triangle may lose its area.
    for (const auto& [a, b, c] : triangles)
        if (AreaInFloats({uvs[a], uvs[b], uvs[c]}) == 0.0) return false;
    const auto coords = surface.vertex_property<pmp::TexCoord>("v:tex");
    for (const pmp::Vertex v : surface.vertices()) coords[v] = {float(uvs[v.idx()].x), float(uvs[v.idx()].y)};
    return true;
}

}  // namespace

bool PlainUVComputation(Mesh& mesh) try {
    const GVector3 centroid(mesh.Convert().GetCentroid());
    pmp::SurfaceMesh surface;
    std::vector<pmp::SurfaceMesh> refused;
    Mesh2Pmp(mesh, surface, -centroid, false, {}, &refused);
    if (!refused.empty() || !Parametrize(surface)) return false;

    Mesh mapped;
    Pmp2Mesh(surface, mapped, centroid);
    if (mapped.CountPieces(true) != 1) return false;  // two pins hold only one piece
    if (Mesh former = mesh.Clone(); Data::Surface::HasCarriedData(former.Convert())) {
        // Otherwise CarryOver could put the old coordinates, and textures that fit only those,
        // over the new ones. The clone keeps the caller's mesh out of this.
        former.DeleteTriangleExtraData(General::GetFactoryTypeId<Data::ExtraData::TriangleUVCoords>());
        former.Convert().TextureNumberSet(Triangle::NoTexture, /*all=*/true);
        former.Convert().ClearTextures();
        Data::Surface::CarryOver(former.Convert(), mapped.Convert());
    }
    mesh = mapped;
    return true;
} catch (...) {
    return false;
}

}  // namespace kyl::Algo::PMPWrapper
