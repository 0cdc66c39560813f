#include "kyl/data/primitive/VertexNormal.h"

#include "kyl/data/primitive/TriangleFanCursor.h"
#include "kyl/math/Trigo.h"

using kyl::Data::Primitive::MeshVertex;
using kyl::Data::Primitive::Triangle;
using kyl::Data::Primitive::TriangleFanCursor;
using kyl::Math::Algebra::GVector3;

bool KylGeom::ComputeVertexNormal(GVector3& normal, const MeshVertex& v, const Triangle* t, double cosLimit) {
    if (!t) return false;
    normal = {};
    const TriangleFanCursor start(t, &v);
    if (start.GetCorner() < 0) return false;

    const auto stored = [](const Triangle& triangle) {
        const signed char* const n = triangle.CompressedNormal;
        return GVector3(n[0], n[1], n[2]);
    };
    const auto add = [&](const TriangleFanCursor& at) {
        const Triangle& triangle = *at.GetTriangle();
        const auto edgeTo = [&](int corner) { return (triangle.Corner(corner) - v.Position).Normalized(); };
        const int next = kyl::Data::Primitive::NextCorner(at.GetCorner());
        const int previous = kyl::Data::Primitive::PreviousCorner(at.GetCorner());
        normal += kyl::Math::Trigo::FastACos(Dot(edgeTo(next), edgeTo(previous))) * stored(triangle);
    };
    const double limit = std::trunc(cosLimit * 127.0 * 127.0);
    const auto belongs = [&](const TriangleFanCursor& at) {
        return at.IsInside() && at.GetTriangle() != t && Dot(stored(*at.GetTriangle()), stored(*t)) >= limit;
    };

    add(start);
    bool found = false;
    TriangleFanCursor at = start;
    for (at.Forward(); belongs(at); at.Forward()) {
        add(at);
        found = true;
    }
    if (!at.IsInside() || at.GetTriangle() != t) {  // not all around
        at = start;
        for (at.Backward(); belongs(at); at.Backward()) {
            add(at);
            found = true;
        }
    }
    if (found) normal.Normalize();
    return found;
}
