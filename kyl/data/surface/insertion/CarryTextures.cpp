#include <algorithm>
#include <optional>
#include <vector>

#include "kyl/algo/projection/ProjectPointOnMesh.h"
#include "kyl/data/extradata/TriangleUVCoords.h"
#include "kyl/data/surface/insertion/CarryTextures_internal.h"
#include "kyl/data/surface/insertion/LocalRemeshing_internal.h"
#include "kyl/data/surface/Mesh.h"
#include "kyl/foundation/TBBHelper.h"

namespace kyl::Data::Surface {
namespace {

using Math::Algebra::Point2D;
using Primitive::NextCorner;
using Primitive::PreviousCorner;

constexpr double SeamWidth = 1e-5;  // far less than a pixel
constexpr double Inset =
    1e-3;  // of the way from a corner to the centre: tells the side of a seam that the corner is on
constexpr std::size_t TrianglesPerChunk = 64;  // of a parallel loop

Triangle* Below(const Mesh& mesh, const GPointDouble& p) {
    return Algo::Projection::ProjectPointOnMesh::Compute({mesh, p}).Output.ProjectionTriangle;
}

// The triangle's own affine map, also outside it. None without coordinates or area.
std::optional<Point2D> CoordinatesAt(Triangle& t, const GPointDouble& p) {
    const auto* const given = TextureCoordinatesOf(t);
    const GVector3 u = t.Corner(1) - t.Corner(0), v = t.Corner(2) - t.Corner(0), normal = Cross(u, v);
    if (!given || !(normal.SquareLength() > 0.0)) return std::nullopt;
    const GVector3 way = (p - t.Corner(0)) / normal.SquareLength();
    const Point2D origin = given->GetCoords(0);
    return origin + (given->GetCoords(1) - origin) * Dot(Cross(way, v), normal) +
           (given->GetCoords(2) - origin) * Dot(Cross(u, way), normal);
}

bool IsUnchanged(Triangle& former, Triangle& t) {
    for (int k = 0; k < 3; ++k)
        if ((former.Corner(k) - t.Corner(k)).SquareLength() != 0.0) return false;
    return bool(TextureCoordinatesOf(former)) == bool(TextureCoordinatesOf(t));
}

void TakeFromBelow(const Mesh& source, Triangle& t) {
    const GPointDouble centre = (t.Corner(0) + t.Corner(1) + t.Corner(2)) * (1.0 / 3);
    Triangle* const middle = Below(source, centre);
    if (!middle) return;
    ContinueTexture(*middle, t);
    if (!CoordinatesAt(*middle, centre)) return;

    const auto continued = [&](int k) { return *CoordinatesAt(*middle, t.Corner(k)); };
    double size = 0.0;  // in the texture
    for (int k = 0; k < 3; ++k) size = std::max(size, (continued(k) - continued(NextCorner(k))).Length());
    for (unsigned short k = 0; k < 3; ++k) {
        const GPointDouble& corner = t.Corner(k);
        Triangle* const near = Below(source, corner + (centre - corner) * Inset);
        const auto own = near && near->Texture == middle->Texture ? CoordinatesAt(*near, corner) : std::nullopt;
        if (own && (*own - continued(k)).Length() <= size / 2) TextureCoordinatesOf(t)->SetCoords(k, *own);
    }
}

}  // namespace

bool HasTextureCoordinates(const GPolyhedron& mesh) {
    return std::ranges::any_of(mesh.Triangles, [](Triangle* t) { return TextureCoordinatesOf(*t) != nullptr; });
}

void ContinueTexture(Triangle& from, Triangle& t) {
    t.Texture = from.Texture;
    t.ExtraData = from.ExtraData;
    for (unsigned short k = 0; k < 3; ++k)
        if (const auto continued = CoordinatesAt(from, t.Corner(k))) TextureCoordinatesOf(t)->SetCoords(k, *continued);
}

void CarryTextures(const Mesh& source, GPolyhedron& target) {
    std::vector<Triangle*> changed;
    for (Triangle* const t : target.Triangles) {
        Triangle* const former = source.Convert().Triangles.GetElm(t->TableIndex);
        if (!former || !IsUnchanged(*former, *t)) changed.push_back(t);
    }
    if (changed.empty()) return;
    Mesh(source).CreateSpaceTree(Mesh::SpaceTreeWaitMode::Wait);  // which both handles share
    Multithread::TBBHelper::ParallelForEach(Multithread::TBBHelper::MakeBlockedRange(changed, TrianglesPerChunk),
                                            [&source](Triangle* t) { TakeFromBelow(source, *t); });
}

ScopeBase KeepTextures(Mesh& mesh) {
    if (!HasTextureCoordinates(mesh.Convert())) return {};
    return ScopeBase([mesh, former = mesh.Clone()]() mutable {
        Multithread::TBBHelper::InvokeInIsolatedTBBContext([&] { CarryTextures(former, mesh.Convert()); });
    });
}

void FlipTextureCoordinates(Triangle& t1, int edge1, Triangle& t2, int edge2) {
    auto* const uv1 = TextureCoordinatesOf(t1);
    auto* const uv2 = uv1 ? TextureCoordinatesOf(t2) : nullptr;
    if (!uv2) return;
    const auto end1 = static_cast<unsigned short>(NextCorner(edge1)),
               end2 = static_cast<unsigned short>(NextCorner(edge2));
    const auto at = [](const auto* uv, int corner) { return uv->GetCoords(static_cast<unsigned short>(corner)); };
    const double gap = (at(uv1, edge1) - at(uv2, end2)).Length() + (at(uv1, end1) - at(uv2, edge2)).Length();
    if (gap > SeamWidth || t1.Texture != t2.Texture) {
        const auto [small, large] = t1.GetArea() < t2.GetArea() ? std::pair(&t1, &t2) : std::pair(&t2, &t1);
        small->Texture = large->Texture;
        for (unsigned short k = 0; k < 3; ++k)
            if (const auto continued = CoordinatesAt(*large, small->Corner(k)))
                TextureCoordinatesOf(*small)->SetCoords(k, *continued);
    }
    uv1->SetCoords(end1, at(uv2, PreviousCorner(edge2)));
    uv2->SetCoords(end2, at(uv1, PreviousCorner(edge1)));
}

}  // namespace kyl::Data::Surface
