// A point inside a triangle makes three of it, and one on an edge two of each triangle there. Nothing is flipped. So
// a segment that lay in one triangle is an edge afterwards, or crosses only parts of that triangle, which are coplanar.
#include "kyl/data/surface/insertion/SplitAtPoints_internal.h"

#include <algorithm>
#include <array>
#include <optional>

#include "kyl/data/extradata/TriangleUVCoords.h"
#include "kyl/data/line/Multiline.h"
#include "kyl/data/surface/edit/LocalEdits_internal.h"
#include "kyl/data/surface/Mesh.h"
#include "kyl/data/surface/MeshEdit.h"
#include "kyl/data/surface/TriangleLinks_internal.h"
#include "kyl/partition/triangle/TriangleSearchOctree.h"

namespace kyl::Data::Surface {

using ExtraData::TriangleUVCoords;
using Math::Algebra::Point2D;
using Math::Utility::s_AbsoluteAccuracy;
using Math::Utility::s_AbsoluteAccuracySquare;
using Primitive::NextCorner;
using Primitive::PreviousCorner;

namespace {

// What a triangle hands down to its parts.
class Heritage {
public:
    explicit Heritage(const Triangle& t)
        : m_Corners{t.Corner(0), t.Corner(1), t.Corner(2)}, m_Texture(t.Texture), m_ExtraData(t.ExtraData) {}

    void GiveTo(Triangle& part) const {
        part.Texture = m_Texture;
        part.ExtraData = m_ExtraData;
        TriangleUVCoords* const coordinates = TextureCoordinatesOf(part);
        if (!coordinates) return;
        const std::array old{coordinates->GetCoords(0), coordinates->GetCoords(1), coordinates->GetCoords(2)};
        for (unsigned short corner = 0; corner < 3; ++corner)
            coordinates->SetCoords(corner, Blend(old, part.Corner(corner)));
    }

private:
    // By the areas that p makes with the sides.
    Point2D Blend(const std::array<Point2D, 3>& values, const GPointDouble& p) const {
        double x = 0.0, y = 0.0, whole = 0.0;
        for (int k = 0; k < 3; ++k) {
            const double area = Cross(m_Corners[NextCorner(k)] - p, m_Corners[PreviousCorner(k)] - p).Length();
            x += area * values[k].x, y += area * values[k].y, whole += area;
        }
        return whole > 0.0 ? Point2D{x / whole, y / whole} : values[0];
    }

    std::array<GPointDouble, 3> m_Corners;
    std::uint16_t m_Texture;
    ExtraData::PrimitiveExtraData m_ExtraData;
};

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

void SplitAt(TrackedMesh& tracked, Triangle* t, const GPointDouble& p) {
    const std::optional<EdgePoint> onEdge = OnOutline(*t, p);
    Triangle* const across = onEdge ? t->Neighbor[onEdge->Edge] : nullptr;
    const auto hasCornerAtPoint = [&](const Triangle* each) {
        return each && std::ranges::any_of(each->Vertex, [&](const MeshVertex* v) {
                   return (v->Position - p).SquareLength() < s_AbsoluteAccuracySquare;
               });
    };
    if (hasCornerAtPoint(t) || hasCornerAtPoint(across)) return;
    if (across && !HasSoundLink(*t, onEdge->Edge)) return;

    auto* const v = new MeshVertex(onEdge ? onEdge->Position : p);
    const auto distance = [&](const MeshVertex* corner) { return (corner->Position - p).SquareLength(); };
    v->Colour = std::ranges::min(t->Vertex, {}, distance)->Colour;
    tracked.mesh.Vertices.RecordNewElm(v);
    const Heritage own(*t);
    if (!onEdge) {
        for (Triangle* const part : FanFromCorners(tracked, t, *v)) own.GiveTo(*part);
        return;
    }
    const Heritage other(across ? *across : *t);
    const auto [near, far] = SplitEdge(tracked, t, onEdge->Edge, *v);
    v->TriUsing = t;
    for (Triangle* const part : {t, near}) own.GiveTo(*part);
    if (across)
        for (Triangle* const part : {across, far}) other.GiveTo(*part);
}

}  // namespace

void SplitAtPoints(Mesh& mesh, const std::vector<Multiline>& lines) {
    if (mesh.IsEmpty()) return;
    mesh.CreateSpaceTree(Mesh::SpaceTreeWaitMode::Wait);
    MeshEdit edit(mesh.Convert(), Collection::Span<Triangle* const>());
    Primitive::TriangleSearchOctree* const search = edit.BorrowOctree();
    if (!search) return;
    TrackedMesh tracked(mesh.Convert(), search);
    for (const Multiline& line : lines) {
        for (const GPointDouble& p : line) {
            if (!p.IsValid()) continue;
            int where = Triangle::Location::Inside;
            double square = 0.0;
            Triangle* const t = search->GetTriangle(p, 0.0, where, square, s_AbsoluteAccuracy, nullptr, 0.0);
            if (t && square < s_AbsoluteAccuracySquare) SplitAt(tracked, t, p);
        }
    }
    mesh.Convert().UpdateCompressedNormal(GPolyhedron::NormalUpdate::Triangles);
}

}  // namespace kyl::Data::Surface
