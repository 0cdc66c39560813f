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
    // one side may go to the points of the other.
    constexpr double Few = 0.25;
    std::vector<char> isSliver(mesh.GetTriangleCount());
    double area = 0.0, areaOfSlivers = 0.0;
    for (const Triangle* const t : mesh.GetTriangles()) {
        if (!mayChange[t->TableIndex]) continue;
        isSliver[t->TableIndex] = IsSliver(*t);
        const double own = 0.5 * t->GetNormal(0).Length();
        area += own;
        if (isSliver[t->TableIndex]) areaOfSlivers += own;
    }
    if (!(areaOfSlivers > Few * area)) return {};

    const double each = areaOfSlivers / double(std::ranges::count(isSliver, true));
    Slivers found{isSliver, std::sqrt(4.0 / std::numbers::sqrt3 * each)};
    for (const Triangle* const t : mesh.GetTriangles())
        if (mayChange[t->TableIndex])
            for (const Triangle* const n : t->Neighbor)
                if (n && isSliver[n->TableIndex]) found.Region[t->TableIndex] = true;
    return found;
}

void EvenOut(const Slivers& slivers, Mesh& mesh, Thermometer* progress) {
    {
        const Data::Surface::MeshEdit edit(mesh.Convert());
        Data::Surface::GPolyhedron2::CheckInvertPolyTri(mesh.Convert());
    }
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
    for (Triangle* const t : mesh.GetTriangles())
        setFlags(*t, t->Flags & (Triangle::SelectedFlag | Triangle::ZoneFlag) ? Triangle::SelectedFlag : 0);
    mesh.SelectAllVertices();
}

}  // namespace kyl::Algo::Deformation::Refinement
