#include "kyl/data/surface/FindSurface_internal.h"

#include <bit>

#include "kyl/data/surface/GPolyhedron.h"
#include "kyl/data/surface/Mesh.h"
#include "kyl/foundation/Dump.h"
#include "kyl/io/surface/MSD.h"

namespace kyl::Data::Surface::FindSurface_internal {

bool FaceIsOnMesh(const GTetFace& face) {
    return VertexIsOnMeshAndNotOnBorder(face.GetVertex(0)) || VertexIsOnMeshAndNotOnBorder(face.GetVertex(1)) ||
           VertexIsOnMeshAndNotOnBorder(face.GetVertex(2));
}

std::vector<GTetrah*>* GetTetrasAroundVertex(const TetraVertex* v) {
    std::vector<GTetrah*>& tetras = Block(v).TetrasAround;
    if (!tetras.empty()) return &tetras;
    // Each vertex takes memory once, in few different sizes, so that others soon find it free again.
    thread_local std::vector<GTetrah*> found;
    found.clear();
    GTetrah::TetraAroundVrtx(v, found);
    tetras.reserve(std::bit_ceil(found.size()));
    tetras = found;
    return &tetras;
}

void OrientNormal(const GVector3& scanDirection, const BlocInfoExtrSfr1* block, GVector3& normal) {
    thread_local Math::Algebra::GSolidAngle cone;  // kept for its memory
    cone = block->SolidAngle;
    const bool isScanned = !scanDirection.equals(GVector3::NullVector);
    if (!isScanned && Dot(cone.GetNormal(), normal) < 0.0) normal = -normal;
    cone.Insert(normal);
    normal = cone.GetNormal();
    if (isScanned && Dot(scanDirection, normal) < 0.0) normal = -normal;
}

// ---- Files ----

namespace {

GPolyhedron Soup(const std::vector<const GTetFace*>& faces) {
    GPolyhedron mesh;
    for (const GTetFace* const face : faces) {
        Primitive::MeshVertex* corners[3];
        for (int k = 0; k < 3; ++k) {
            corners[k] = new Primitive::MeshVertex(face->GetVertex(k)->Position);
            mesh.Vertices.RecordNewElm(corners[k]);
        }
        mesh.InsertInTable(new Primitive::Triangle(corners[0], corners[1], corners[2]));
    }
    return mesh;
}

}  // namespace

void SaveToFile(const std::vector<GTetFace*>& faces, const std::string& name) {
    if (!DebugTool::Dump().IsActivated()) return;
    DebugTool::Dump().Mesh(name, Soup({faces.begin(), faces.end()}));
}
void SaveToFile(const std::vector<GTetFace*>& faces, const IO::FilePath& path) {
    GPolyhedron soup = Soup({faces.begin(), faces.end()});
    const Mesh mesh(&soup, Conversion::DontTakeOwnership{});
    IO::Surface::MSD::Save({mesh, path});
}
void SaveToFile(const std::vector<GTetNeighb>& faces, const std::string& name) {
    if (!DebugTool::Dump().IsActivated()) return;
    std::vector<const GTetFace*> borrowed;
    for (const GTetNeighb& pair : faces) borrowed.push_back(&pair.GetFace());
    DebugTool::Dump().Mesh(name, Soup(borrowed));
}

}  // namespace kyl::Data::Surface::FindSurface_internal
