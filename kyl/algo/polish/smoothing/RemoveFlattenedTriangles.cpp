/*
 * Gathers the thin ears first and then removes them in one go, so a triangle that becomes an ear
 * only through this removal stays.
 */
#include "kyl/algo/polish/smoothing/RemoveFlattenedTriangles.h"

#include <vector>

#include "kyl/data/surface/Mesh.h"
#include "kyl/data/surface/MeshCore.h"
#include "kyl/math/Trigo.h"

namespace kyl::Algo::Polish {

namespace {

bool IsThinEar(const Triangle& t, double angle) {
    if (t.Neighbor[0] || t.Neighbor[2]) return false;
    const auto way = [&t](int from, int to) { return (t.Corner(to) - t.Corner(from)).Normalized(); };
    const auto isNarrow = [angle](const GVector3& a, const GVector3& b) {
        return Math::Trigo::ACos(Dot(a, b)) < angle;
    };
    // The last test takes the turn at corner 1, which is the sum of the angles at corners 0 and 2:
    // for 2 and 3 degrees it is 5.
    return isNarrow(way(0, 1), way(0, 2)) || isNarrow(way(1, 2), way(0, 2)) || isNarrow(way(0, 1), way(1, 2));
}

}  // namespace

bool RemoveFlattenedTriangles(Mesh& mesh, Unit::Radian angle) {
    std::vector<Triangle*> ears;
    for (Triangle* const t : CoreOf(mesh).Triangles)
        if (t && IsThinEar(*t, angle.Value)) ears.push_back(t);
    if (ears.empty()) return false;
    CoreOf(mesh).RemoveTriFromPoly(ears);
    return true;
}

}  // namespace kyl::Algo::Polish
