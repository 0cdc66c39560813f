#include "kyl/algo/reconstruction/constraint/TriangleInsertionHelpers_internal.h"

#include <algorithm>
#include <limits>

#include "kyl/data/primitive/TriangleIntersection.h"
#include "kyl/data/surface/volume/GPolyVolum.h"

namespace kyl::Algo::Reconstruction::TriangleInsertionHelpers {

namespace {

bool IsSamePlace(const GPointDouble& p, const GPointDouble& q) {
    return (p - q).SquareLength() <= Math::Utility::s_AbsoluteAccuracySquare;
}

template <class Corner>  // the corners are corner(0) to corner(count - 1)
int Count(int count, const Corner& corner) {
    int sum = 0;
    for (int i = 0; i < count; ++i) sum += corner(i);
    return sum;
}

bool HasCorner(const Triangle& t, const GPointDouble& p) { return t.FindVertexIndexAt(p) >= 0; }

// Where f's corners follow one another in g by that many positions.
bool HasCornersInSteps(const GTetFace& f, const GTetFace& g, int step) {
    for (int k = 0; k < 3; ++k)
        if (g.GetVertex(k) == f.GetVertex(0))
            return g.GetVertex((k + step) % 3) == f.GetVertex(1) && g.GetVertex((k + 2 * step) % 3) == f.GetVertex(2);
    return false;
}

}  // namespace

bool HasVertex(const GTetFace& f, const TetraVertex* v) {
    return Count(3, [&](int i) { return f.GetVertex(i) == v; }) > 0;
}
bool HasVertex(const GTetrah* t, const TetraVertex* v) { return t->FindVertexIndex(v) < 4; }
bool HasVertex(const GTetFace& f, const GPointDouble& p) {
    return Count(3, [&](int i) { return IsSamePlace(f.GetVertex(i)->Position, p); }) > 0;
}
bool HasVertex(const GTetrah* t, const GPointDouble& p) {
    return Count(4, [&](int i) { return IsSamePlace(t->Vertex[i]->Position, p); }) > 0;
}
bool HasEdge(const GTetFace& f, const TetraVertex* a, const TetraVertex* b) {
    return Count(3, [&](int i) { return f.GetVertex(i) == a || f.GetVertex(i) == b; }) == 2;
}
bool HasEdge(const GTetrah* t, const TetraVertex* a, const TetraVertex* b) {
    return Count(4, [&](int i) { return t->Vertex[i] == a || t->Vertex[i] == b; }) == 2;
}
bool IsNeighbor(const GTetrah& t, const GTetrah& u) {
    return Count(4, [&](int i) { return t.Neighbor[i] == &u; }) > 0;
}

bool IsSameFace(const GTetFace& f, const GTetFace& g) { return HasCornersInSteps(f, g, 1); }
bool IsOppositeFace(const GTetFace& f, const GTetFace& g) { return HasCornersInSteps(f, g, 2); }
bool IsSameFace(const GTetNeighb& n, const GTetFace& g) {
    return Count(3, [&](int i) { return HasVertex(g, n.GetFace().GetVertex(i)); }) == 3;
}

double CalcRadius(const GTetFace& f, const TetraVertex* v) {
    GPointDouble centre;
    double squareRadius = 0.0;
    const int isFlat = Sphere4P(f.GetVertex(0)->Position, f.GetVertex(1)->Position, f.GetVertex(2)->Position,
                                v->Position, centre, squareRadius);
    return isFlat ? std::numeric_limits<double>::max() : squareRadius;
}

GTetrah* CreateTetra(const GTetFace& f, TetraVertex* v) {
    return new GTetrah(f.GetVertex(0), f.GetVertex(2), f.GetVertex(1), v);
}

void FillVertexTable(const std::vector<GTetrah*>& tetras, std::vector<TetraVertex*>& out) {
    for (const GTetrah* t : tetras)
        for (TetraVertex* v : t->Vertex)
            if (std::find(out.begin(), out.end(), v) == out.end()) out.push_back(v);
}
void FillVertexTable(Data::Surface::GPolyVolum& volume) {
    for (const GTetrah* t : volume.Tetras)
        for (TetraVertex* v : t->Vertex) volume.Vertices.RecordNewElm(v);
}

unsigned IntersectionFaceFace(const GTetFace& f, const GTetFace& g) {
    GPointDouble out[2];
    return unsigned(Math::Intersection::IntTriTri(
        {g.GetVertex(0)->Position, g.GetVertex(1)->Position, g.GetVertex(2)->Position},
        {f.GetVertex(0)->Position, f.GetVertex(1)->Position, f.GetVertex(2)->Position}, out));
}

bool IntersectionTetrahTri(const GTetrah& t, const Triangle& triangle) {
    for (int i = 0; i < 3; ++i)
        if (!HasVertex(&t, triangle.Corner(i)) && t.IsInside(triangle.Corner(i), GTetrah::Region::Closed)) return true;
    for (int f = 0; f < 4; ++f) {
        GPointDouble out[2];
        const int meeting = Math::Intersection::IntTriTri(
            {triangle.Corner(0), triangle.Corner(1), triangle.Corner(2)},
            {t.GetVertex2(f, 0)->Position, t.GetVertex2(f, 1)->Position, t.GetVertex2(f, 2)->Position}, out);
        if (meeting == Math::Intersection::TriangleContact::Point && !HasCorner(triangle, out[0])) return true;
        if (meeting == Math::Intersection::TriangleContact::Segment &&
            !(HasCorner(triangle, out[0]) && HasCorner(triangle, out[1])))
            return true;
    }
    return false;
}

bool IsValidTetra(const GTetrah& t, const GTetFace& g) {
    for (int f = 0; f < 4; ++f) {
        const GTetFace face(const_cast<GTetrah*>(&t), f);
        unsigned common = 0;
        for (int i = 0; i < 3; ++i) {
            if (HasVertex(face, g.GetVertex(i)))
                ++common;
            else if (t.IsInside(g.GetVertex(i)->Position, GTetrah::Region::Closed))
                return false;
        }
        if (common >= 2) continue;
        const unsigned meeting = IntersectionFaceFace(face, g);
        if (meeting > common && meeting != unsigned(Math::Intersection::TriangleContact::Coplanar)) return false;
    }
    return true;
}

}  // namespace kyl::Algo::Reconstruction::TriangleInsertionHelpers
