/*
 * Turns tetrahedra and triangles into meshes for viewing. Tetrahedra are split into their four
 * faces each, so a face between two of them is written twice. Triangles are copied into a mesh of
 * their own, which goes to the dump.
 */
#include "kyl/algo/reconstruction/constraint/SaveToFile_internal.h"

#include "kyl/data/primitive/tetra/GTetFace.h"
#include "kyl/data/primitive/Triangle.h"
#include "kyl/data/surface/GPolyhedron.h"
#include "kyl/data/surface/volume/FindSurface_internal.h"
#include "kyl/foundation/Dump.h"
#include "kyl/platform/File.h"

namespace kyl::Algo::Reconstruction {

using namespace Data::Primitive;

namespace {

template <class Target>
void SaveFaces(const std::vector<GTetrah*>& tetras, const Target& target) {
    std::vector<GTetFace> faces;
    for (GTetrah* t : tetras)
        for (int f = 0; f < 4; ++f) faces.emplace_back(t, f);
    // Pointers are taken only once all faces are in place: a vector that grows moves its elements,
    // and earlier pointers would dangle.
    std::vector<GTetFace*> borrowed;
    for (GTetFace& f : faces) borrowed.push_back(&f);
    Data::Surface::FindSurface_internal::SaveToFile(borrowed, target);
}

}  // namespace

void SaveToFile(const std::vector<GTetrah*>& tetras, const std::string& name) {
    if (DebugTool::Dump().IsActivated()) SaveFaces(tetras, name);
}
// Unlike the other two, this one writes even while dumps are off.
void SaveToFile(const std::vector<GTetrah*>& tetras, const IO::FilePath& path) { SaveFaces(tetras, path); }

void SaveToFile(const std::vector<Triangle*>& triangles, const IO::FilePath& name) {
    if (!DebugTool::Dump().IsActivated()) return;
    Data::Surface::GPolyhedron mesh;
    for (const Triangle* t : triangles) {
        MeshVertex* corners[3];
        for (int i = 0; i < 3; ++i) {
            // Corners aren't shared, so two triangles with a common edge give six vertices.
            corners[i] = new MeshVertex(t->Corner(i));
            mesh.Vertices.RecordNewElm(corners[i]);
        }
        mesh.InsertInTable(new Triangle(corners[0], corners[1], corners[2], &mesh));
    }
    DebugTool::Dump().Mesh(name.ToUtf8(), mesh);
}

}  // namespace kyl::Algo::Reconstruction
