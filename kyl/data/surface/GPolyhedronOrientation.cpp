#include "kyl/data/surface/GPolyhedron.h"
#include "kyl/foundation/TBBHelper.h"

namespace kyl::Data::Surface {

using Multithread::TBBHelper::MakeBlockedRange;
using Multithread::TBBHelper::ParallelForEach;

void GPolyhedron::Invert(short what) {
    constexpr short TextureCoordinates = 16;  // for Triangle::Invert
    ParallelForEach(MakeBlockedRange(Triangles), [what](Triangle* t) {
        if (t) t->Invert(static_cast<short>((what & InvertTriangleNormals) | TextureCoordinates));
    });
    if (!(what & (InvertVertexNormals | InvertScanningDirections))) return;
    ParallelForEach(MakeBlockedRange(Vertices), [what](MeshVertex* v) {
        if (v && what & InvertVertexNormals) v->InvertCompressedNormal();
        if (v && what & InvertScanningDirections) v->ScanningDirectionReverse();
    });
}

}  // namespace kyl::Data::Surface
