// Points pull each corner of a sliver by itself, and so sliver past sliver: what comes of it is folds, which cost far
// more time than all the rest, or ever thinner triangles. The shape that long slivers draw, mostly the flat and round
// faces of a machined part, needs no more even triangles than it had slivers.
#include <algorithm>
#include <cmath>
#include <numbers>
#include <optional>
#include <vector>

#include "kyl/algo/deformation/refine/RefineRounds_internal.h"
#include "kyl/algo/deformation/remesh/Remesh_internal.h"
#include "kyl/data/surface/GPolyhedron.h"
#include "kyl/data/surface/GPolyhedron2.h"
#include "kyl/data/surface/Mesh.h"
#include "kyl/data/surface/MeshEdit.h"

namespace kyl::Algo::Deformation::Refinement {
namespace {

bool IsSliver(const Triangle& t) {
    constexpr double Narrow = 0.1;  // the height over the longest edge, by its length
    double longest = 0.0;
    for (int k = 0; k < 3; ++k)
        longest = std::max(longest, (t.Corner(Data::Primitive::NextCorner(k)) - t.Corner(k)).SquareLength());
    return t.GetNormal(0).Length() < Narrow * longest;
}

}  // namespace

std::optional<Slivers> FindManySlivers(const Mesh& mesh, const std::vector<char>& mayChange) {
    // Of the area. Fewer do little harm; and where the scan lies farther off than a wall is thick, finer triangles of
    // one side may go to the points of the other. Narrow ones may take up little of a plate and yet end at all of its
    // large triangles, as around a hole.
    constexpr double Few = 0.25, FewWithNeighbors = 0.5;
    std::vector<char> isSliver(mesh.GetTriangleCount());
    for (const Triangle* const t : mesh.GetTriangles())
        isSliver[t->TableIndex] = mayChange[t->TableIndex] && IsSliver(*t);
    std::vector<char> region = isSliver;
    double area = 0.0, areaOfSlivers = 0.0, areaOfRegion = 0.0;
    for (const Triangle* const t : mesh.GetTriangles()) {
        if (!mayChange[t->TableIndex]) continue;
        for (const Triangle* const n : t->Neighbor)
            if (n && isSliver[n->TableIndex]) region[t->TableIndex] = true;
        const double own = 0.5 * t->GetNormal(0).Length();
        area += own;
        if (isSliver[t->TableIndex]) areaOfSlivers += own;
        if (region[t->TableIndex]) areaOfRegion += own;
    }
    if (!(areaOfSlivers > Few * area || areaOfRegion > FewWithNeighbors * area)) return {};

    // Slivers may have next to no area, and the even triangles are to be no more than a few times as many.
    constexpr double MostForEach = 4.0;
    const double each = std::max(areaOfSlivers / double(std::ranges::count(isSliver, true)),
                                 areaOfRegion / double(std::ranges::count(region, true)) / MostForEach);
    return Slivers{std::move(region), std::sqrt(4.0 / std::numbers::sqrt3 * each)};
}

void EvenOut(const Slivers& slivers, Mesh& mesh, Thermometer* progress) {
    {
        const Data::Surface::MeshEdit edit(mesh.Convert());
        Data::Surface::GPolyhedron2::CheckInvertPolyTri(mesh.Convert());
    }
    const bool hadMarks = std::ranges::any_of(mesh.GetTriangles(), [&](const Triangle* t) {
        return slivers.Region[t->TableIndex] && (t->Flags & Triangle::EdgeFlags) != 0;
    });
    // Those beside the region that are selected, too, are marked meanwhile.
    const auto setFlags = [](Triangle& t, int flags) {
        t.Flags = std::uint8_t((t.Flags & ~(Triangle::SelectedFlag | Triangle::ZoneFlag)) | flags);
    };
    for (Triangle* const t : mesh.GetTriangles())
        setFlags(*t, slivers.Region[t->TableIndex] ? Triangle::SelectedFlag : t->IsSelected() ? Triangle::ZoneFlag : 0);
    const Remesh::Input input{.UseSelection = true,
                              .IsProjectionNeeded = true,
                              .PreserveSharpEdges = true,
                              .TargetEdgeLength = slivers.EvenLength,
                              .ProgressBar = progress};
    RemeshInternal::RemeshRepeatedly(input, input.Iterations, mesh);  // if that fails, the slivers stay
    for (Triangle* const t : mesh.GetTriangles()) {
        if (t->IsSelected() && !hadMarks) t->Flags &= std::uint8_t(~Triangle::EdgeFlags);  // flips mark free edges
        setFlags(*t, t->Flags & (Triangle::SelectedFlag | Triangle::ZoneFlag) ? Triangle::SelectedFlag : 0);
    }
    mesh.SelectAllVertices();
}

}  // namespace kyl::Algo::Deformation::Refinement
