#include "kyl/data/surface/FindSurface_internal.h"

#include "kyl/data/primitive/BlocInfoExtrSfr1.h"
#include "kyl/data/primitive/Triangle.h"
#include "kyl/data/surface/GPolyhedron.h"
#include "kyl/data/surface/Mesh.h"
#include "kyl/foundation/Dump.h"
#include "kyl/io/surface/MSD.h"
#include "kyl/platform/File.h"

namespace kyl::Data::Surface::FindSurface_internal {

std::vector<Primitive::GTetrah*>* GetTetrasAroundVertex(Primitive::TetraVertex* v) {
    auto& tetras = v->ExtractionBlock()->TetrasAround;
    if (tetras.empty()) Primitive::GTetrah::TetraAroundVrtx(v, tetras);
    return &tetras;
}

bool FaceIsOnMesh(const Primitive::GTetFace& f) {
    for (int i = 0; i < 3; ++i)
        if (f.GetVertex(i)->ExtractionBlock()->IsInsideMesh()) return true;
    return false;
}

namespace {

void AddLooseTriangle(GPolyhedron& mesh, const Primitive::GTetFace& f) {
    Primitive::MeshVertex* corners[3];
    for (int i = 0; i < 3; ++i) {
        corners[i] = new Primitive::MeshVertex(f.GetVertex(i)->Position);
        mesh.Vertices.RecordNewElm(corners[i]);
    }
    mesh.InsertInTable(new Primitive::Triangle(corners[0], corners[1], corners[2], &mesh));
}

}  // namespace

void SaveToFile(const std::vector<Primitive::GTetFace*>& faces, const std::string& name) {
    if (!DebugTool::Dump().IsActivated()) return;
    GPolyhedron mesh;
    for (const Primitive::GTetFace* f : faces) AddLooseTriangle(mesh, *f);
    DebugTool::Dump().Mesh(name, mesh);
}
void SaveToFile(const std::vector<Primitive::GTetNeighb>& faces, const std::string& name) {
    if (!DebugTool::Dump().IsActivated()) return;
    GPolyhedron mesh;
    for (const Primitive::GTetNeighb& pair : faces) AddLooseTriangle(mesh, pair.GetFace());
    DebugTool::Dump().Mesh(name, mesh);
}
void SaveToFile(const std::vector<Primitive::GTetFace*>& faces, const IO::FilePath& path) {
    Mesh mesh;
    for (const Primitive::GTetFace* f : faces) AddLooseTriangle(mesh.Convert(), *f);
    IO::Surface::MSD::Save({mesh, path});
}

}  // namespace kyl::Data::Surface::FindSurface_internal
