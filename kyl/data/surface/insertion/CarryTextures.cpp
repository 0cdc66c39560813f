#include <algorithm>
#include <optional>
#include <vector>

#include "kyl/algo/projection/ProjectPointOnMesh.h"
#include "kyl/data/extradata/TriangleUVCoords.h"
#include "kyl/data/surface/edit/LocalEdits_internal.h"
#include "kyl/data/surface/insertion/CarryTextures_internal.h"
#include "kyl/data/surface/Mesh.h"
#include "kyl/foundation/TBBHelper.h"

namespace kyl::Data::Surface {
namespace {

using Math::Algebra::Point2D;
using Primitive::NextCorner;

constexpr double Inset =
    1e-3;  // of the way from a corner to the centre: tells the side of a seam that the corner is on
constexpr std::size_t TrianglesPerChunk = 64;  // of a parallel loop

Triangle* Below(const Mesh& mesh, const GPointDouble& p) {
    return Algo::Projection::ProjectPointOnMesh::Compute({mesh, p}).Output.ProjectionTriangle;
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
    if (!TextureAt(*middle, centre)) return;

    const auto continued = [&](int k) { return *TextureAt(*middle, t.Corner(k)); };
    double size = 0.0;  // in the texture
    for (int k = 0; k < 3; ++k) size = std::max(size, (continued(k) - continued(NextCorner(k))).Length());
    for (unsigned short k = 0; k < 3; ++k) {
        const GPointDouble& corner = t.Corner(k);
        Triangle* const near = Below(source, corner + (centre - corner) * Inset);
        const auto own = near && near->Texture == middle->Texture ? TextureAt(*near, corner) : std::nullopt;
        if (own && (*own - continued(k)).Length() <= size / 2) TextureCoordinatesOf(t)->SetCoords(k, *own);
    }
}

}  // namespace

bool HasTextureCoordinates(const GPolyhedron& mesh) {
    return std::ranges::any_of(mesh.Triangles, [](Triangle* t) { return TextureCoordinatesOf(*t) != nullptr; });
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

}  // namespace kyl::Data::Surface
