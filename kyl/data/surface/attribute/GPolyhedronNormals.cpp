#include "kyl/data/surface/attribute/PolyhedronToolbox.h"
#include "kyl/data/surface/MeshCore.h"

namespace kyl::Data::Surface {

void MeshCore::UpdateCompressedNormal(int mode) const {
    namespace Toolbox = Algo::PolyhedronToolbox;
    switch (mode) {
        case NormalUpdate::Triangles:
            return Toolbox::UpdateTrianglesCompressedNormal(Triangles, 0);
        case NormalUpdate::MissingTriangles:
            return Toolbox::UpdateTrianglesCompressedNormal(Triangles, 1);
        case NormalUpdate::ClearTriangles:
            return Toolbox::ResetTrianglesCompressedNormal(Triangles);
        case NormalUpdate::ClearVertices:
            return Toolbox::ResetVerticesCompressedNormal(Vertices);
        case NormalUpdate::ClearBoth:
            Toolbox::ResetTrianglesCompressedNormal(Triangles);
            return Toolbox::ResetVerticesCompressedNormal(Vertices);
        case NormalUpdate::Vertices:
        case NormalUpdate::VerticesAndTriangles:
        case NormalUpdate::MissingVertices:
            return Toolbox::UpdateVerticesCompressedNormal(Triangles, Vertices, mode - NormalUpdate::Vertices);
        default:
            return;
    }
}

}  // namespace kyl::Data::Surface
