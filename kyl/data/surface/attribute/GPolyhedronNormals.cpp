#include "kyl/algo/toolbox/PolyhedronToolbox.h"
#include "kyl/data/surface/GPolyhedron.h"

namespace kyl::Data::Surface {

void GPolyhedron::UpdateCompressedNormal(int mode) const {
    namespace Toolbox = Algo::PolyhedronToolbox;
    switch (mode) {
        case 0:
            return Toolbox::UpdateTrianglesCompressedNormal(Triangles, 0);
        case 4:
            return Toolbox::UpdateTrianglesCompressedNormal(Triangles, 1);
        case 1:
            return Toolbox::ResetTrianglesCompressedNormal(Triangles);
        case 2:
            return Toolbox::ResetVerticesCompressedNormal(Vertices);
        case 3:
            Toolbox::ResetTrianglesCompressedNormal(Triangles);
            return Toolbox::ResetVerticesCompressedNormal(Vertices);
        case 5:
        case 6:
        case 7:
            return Toolbox::UpdateVerticesCompressedNormal(Triangles, Vertices, mode - 5);
        default:
            return;
    }
}

}  // namespace kyl::Data::Surface
