// Questions about tetrahedra, their faces, and the triangles that are forced into them. Whether two of these cross is
// decided by exact predicates on their corners.
#include "kyl/data/surface/volume/TriangleInsertionHelpers_internal.h"

#include <algorithm>
#include <limits>

#include "kyl/data/primitive/TriangleIntersection.h"
#include "kyl/data/surface/volume/GPolyVolum.h"
#include "kyl/math/geometry/Predicates.h"

namespace kyl::Algo::Reconstruction::TriangleInsertionHelpers {

using Math::Utility::Predicates::Orient;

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

// ---- Exact tests. Elements of one tetrahedrization may meet in common corners, edges and faces, and nowhere else. A
// tolerance won't do here: the faces of a machined part lie in one plane, or a rounding beside it.

using Corners = std::array<GPointDouble, 3>;

bool IsIdentical(const GPointDouble& p, const GPointDouble& q) { return p.x == q.x && p.y == q.y && p.z == q.z; }

Corners CornersOf(const GTetrah& t, int f) {
    return {t.GetVertex2(f, 0)->Position, t.GetVertex2(f, 1)->Position, t.GetVertex2(f, 2)->Position};
}

int FindCorner(const Corners& t, const GPointDouble& p) {
    return IsIdentical(t[0], p) ? 0 : IsIdentical(t[1], p) ? 1 : IsIdentical(t[2], p) ? 2 : -1;
}

// Whether a segment meets a triangle elsewhere than in common corners and edges.
bool SegmentCuts(const GPointDouble& p, const GPointDouble& q, const Corners& t) {
    using namespace Math::Utility::Predicates;
    constexpr auto Apart = IntersectionType::NoIntersection;
    const double exactly = Math::Utility::ZERO_DBLE;
    const int cornerP = FindCorner(t, p), cornerQ = FindCorner(t, q);
    if (cornerP >= 0 && cornerQ >= 0) return false;
    if (cornerP < 0 && cornerQ < 0) return SegmentTriangleIntersection(t[0], t[1], t[2], p, q, exactly) != Apart;

    // From a corner: the segment ends in the triangle, or leaves it through the opposite edge.
    const int corner = std::max(cornerP, cornerQ);
    return PointInTriangle(t[0], t[1], t[2], cornerP >= 0 ? q : p, exactly) != Apart ||
           SegmentSegmentIntersection(t[(corner + 1) % 3], t[(corner + 2) % 3], p, q, exactly) != Apart;
}

// Whether a face has the triangle on its outer side, but for common corners. Most pairs end here.
bool IsOutsideOf(const Corners& face, const Corners& triangle) {
    return std::ranges::all_of(triangle, [&](const GPointDouble& p) {
        return FindCorner(face, p) >= 0 || Orient(face[0], face[1], face[2], p) > 0;
    });
}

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

bool IntersectionTetrahTri(const GTetrah& t, const Corners& triangle) {
    const Corners faces[] = {CornersOf(t, 0), CornersOf(t, 1), CornersOf(t, 2), CornersOf(t, 3)};
    if (std::ranges::any_of(faces, [&](const Corners& face) { return IsOutsideOf(face, triangle); })) return false;
    for (const GPointDouble& p : triangle)
        if (FindCorner(faces[0], p) < 0 && FindCorner(faces[1], p) < 0 && t.IsInside(p, GTetrah::Region::Closed))
            return true;
    for (int i = 0; i < 4; ++i)
        for (int j = 0; j < i; ++j)
            if (SegmentCuts(t.Vertex[i]->Position, t.Vertex[j]->Position, triangle)) return true;
    for (const Corners& face : faces)
        for (int i = 0; i < 3; ++i)
            if (SegmentCuts(triangle[i], triangle[(i + 1) % 3], face)) return true;
    return false;
}
bool IntersectionTetrahTri(const GTetrah& t, const Triangle& triangle) {
    Corners corners = {triangle.Corner(0), triangle.Corner(1), triangle.Corner(2)};
    for (GPointDouble& p : corners)
        for (const TetraVertex* v : t.Vertex)
            if (IsSamePlace(p, v->Position)) p = v->Position;
    return IntersectionTetrahTri(t, corners);
}

bool IntersectionFaceTri(const GTetFace& f, const Corners& triangle) {
    const Corners face = CornersOf(*f.Tetrah, f.Face);
    for (int i = 0; i < 3; ++i)
        if (SegmentCuts(face[i], face[(i + 1) % 3], triangle) || SegmentCuts(triangle[i], triangle[(i + 1) % 3], face))
            return true;
    return false;
}

bool IsValidTetra(const GTetrah& t, const GTetFace& g) {
    return !IntersectionTetrahTri(t, CornersOf(*g.Tetrah, g.Face));
}

}  // namespace kyl::Algo::Reconstruction::TriangleInsertionHelpers
