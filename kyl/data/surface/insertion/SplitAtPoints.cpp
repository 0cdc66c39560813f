// A point inside a triangle makes three of it, and one on an edge two of each triangle there. Nothing is flipped. So
// a segment that lay in one triangle is an edge afterwards, or crosses only parts of that triangle, which are coplanar.
#include "kyl/data/surface/insertion/SplitAtPoints_internal.h"

#include <algorithm>
#include <array>
#include <optional>

#include "kyl/data/line/Multiline.h"
#include "kyl/data/primitive/TriangleFeet_internal.h"
#include "kyl/data/surface/edit/LocalEdits_internal.h"
#include "kyl/data/surface/Mesh.h"
#include "kyl/data/surface/MeshEdit.h"
#include "kyl/data/surface/TriangleLinks_internal.h"
#include "kyl/partition/triangle/TriangleSearchOctree.h"

namespace kyl::Data::Surface {

using Math::Utility::s_AbsoluteAccuracy;
using Math::Utility::s_AbsoluteAccuracySquare;
using Primitive::NextCorner;

namespace {

struct EdgePoint {
    int Edge = 0;
    GPointDouble Position;
};

// The nearest point of the triangle's outline, if it is within the accuracy.
std::optional<EdgePoint> OnOutline(const Triangle& t, const GPointDouble& p) {
    std::optional<EdgePoint> nearest;
    double least = s_AbsoluteAccuracySquare;
    for (int k = 0; k < 3; ++k) {
        const GVector3 side = t.Corner(NextCorner(k)) - t.Corner(k);
        const double share = Dot(p - t.Corner(k), side) / side.SquareLength();
        if (!(share > 0.0 && share < 1.0)) continue;
        const GPointDouble foot = t.Corner(k) + share * side;
        if (const double square = (foot - p).SquareLength(); square < least) least = square, nearest = {k, foot};
    }
    return nearest;
}

// Whether the neighbour knows the triangle, and runs through the edge the other way.
bool HasSoundLink(const Triangle& t, int edge) {
    const int back = EdgeBack(t, edge);
    return back >= 0 && t.Neighbor[edge]->Vertex[back] == t.Vertex[NextCorner(edge)];
}

// Gives the place of the vertex that stands for the point: a new one, or one that is there.
GPointDouble SplitAt(TrackedMesh& tracked, Triangle* t, const GPointDouble& p) {
    const std::optional<EdgePoint> onEdge = OnOutline(*t, p);
    Triangle* const across = onEdge ? t->Neighbor[onEdge->Edge] : nullptr;
    for (const Triangle* const each : {t, across})
        for (int k = 0; each && k < 3; ++k)
            if ((each->Corner(k) - p).SquareLength() < s_AbsoluteAccuracySquare) return each->Corner(k);
    if (across && !HasSoundLink(*t, onEdge->Edge)) return p;

    auto* const v = new MeshVertex(onEdge ? onEdge->Position : p);
    tracked.mesh.Vertices.RecordNewElm(v);
    if (onEdge)
        SplitEdge(tracked, t, onEdge->Edge, *v);
    else
        FanFromCorners(tracked, t, *v);
    return v->Position;
}

}  // namespace

void SplitAtPoints(Mesh& mesh, std::vector<Multiline>& lines) {
    if (mesh.IsEmpty()) return;
    mesh.CreateSpaceTree(Mesh::SpaceTreeWaitMode::Wait);
    MeshEdit edit(mesh.Convert(), Collection::Span<Triangle* const>());
    Primitive::TriangleSearchOctree* const search = edit.BorrowOctree();
    if (!search) return;
    TrackedMesh tracked(CoreOf(mesh), search);
    for (Multiline& line : lines) {
        for (GPointDouble& p : line) {
            if (!p.IsValid()) continue;
            const auto [t, where, square] = NearestTriangleTo(*search, p, s_AbsoluteAccuracy);
            if (t && square < s_AbsoluteAccuracySquare) p = SplitAt(tracked, t, p);
        }
        line.InvalidateCache();
    }
    CoreOf(mesh).UpdateCompressedNormal(MeshCore::NormalUpdate::Triangles);
}

}  // namespace kyl::Data::Surface
