#include "kyl/data/surface/VertexRing_internal.h"

#include <algorithm>

#include "kyl/data/primitive/TriangleFanCursor.h"

namespace kyl::Data::Surface {

VertexRing::VertexRing(Primitive::MeshVertex& centre) {
    const auto add = [this](Primitive::Triangle& t, int corner) {
        Triangles.push_back(&t);
        for (int i = 0; i < 3; ++i)
            if (i != corner && std::find(Vertices.begin(), Vertices.end(), t.Vertex[i]) == Vertices.end())
                Vertices.push_back(t.Vertex[i]);
    };
    constexpr bool byPosition = true;  // a triangle may have another vertex in the centre's place
    WalkFan(centre.TriUsing, &centre, add, byPosition);
    centre.Scratch = this;
}

}  // namespace kyl::Data::Surface
