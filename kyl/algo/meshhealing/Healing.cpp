#include <algorithm>
#include <numeric>

#include "kyl/algo/meshhealing/Healing_internal.h"
#include "kyl/data/primitive/GBBox.h"
#include "kyl/data/surface/GPolyhedron.h"
#include "kyl/data/surface/Mesh.h"
#include "kyl/data/surface/MeshEdit.h"
#include "kyl/data/surface/repair/GPolyhedronLinkRepair_internal.h"
#include "kyl/data/surface/repair/HarmJudge_internal.h"
#include "kyl/data/surface/TriangleLinks_internal.h"
#include "kyl/foundation/Exceptions.h"
#include "kyl/foundation/ThrowIfStopped_internal.h"
#include "kyl/platform/Progress.h"

namespace kyl::Algo::MeshHealing::Details {

using Data::Surface::MeshEdit;

double RaiseToRounding(double tolerance, const Mesh& mesh) {
    constexpr double RoundingError = 1e-14;  // relative to the coordinates
    const GBBox box = mesh.ComputeBoundingBox();
    const double largest = std::max(GVector3(box.GetLowerPt()).MaxAbs(), GVector3(box.GetUpperPt()).MaxAbs());
    return std::max({Math::Utility::ZERO_DBLE, RoundingError * largest, tolerance});
}

void TidyUp(Mesh& mesh, const Thermometer* onlyForStop) {
    {
        const MeshEdit edit(mesh.Convert(), MeshEdit::Octree::Drop);
        mesh.Convert().CompactTables();
        ThrowIfStopped(onlyForStop);
        Data::Surface::RepairLinks(mesh.Convert(), true, onlyForStop);
        ThrowIfStopped(onlyForStop);
        Data::Surface::RelinkCrowdedEdges(mesh.Convert(), true);
    }
    ThrowIfStopped(onlyForStop);
    mesh.UpdateNormals();
}

bool AreMissed(const Mesh& mesh, const std::vector<unsigned>& triangles, double mostSeen) {
    // Of what is buried, some may seem to be in sight: where it is joined to the outer wall, a look may slip by.
    constexpr double MostInSight = 0.1, MostOfRest = 2e-3;
    Mesh rest = mesh.Clone();
    rest.DeleteTriangles(triangles);
    const Data::Surface::Details::HarmJudge judge(mesh.Convert(), 1e-4 * mesh.ComputeMaxDimension());
    const Data::Surface::Details::Harm harm = judge.FindHarm(rest.Convert());
    return harm.LostArea - harm.BuriedArea >
           std::max(mostSeen, std::min(MostInSight * harm.LostArea, MostOfRest * rest.ComputeSurface()));
}

std::vector<unsigned> CrumbsOrNone(const Mesh& mesh, const std::vector<unsigned>& triangles) {
    const double area = std::accumulate(triangles.begin(), triangles.end(), 0.0, [&](double sum, unsigned t) {
        return sum + mesh.Convert().Triangles[t]->GetArea();
    });
    constexpr double MostUnchecked = 1e-3;  // of the area: more may be the legs of a plane's wheels
    const double most = MostUnchecked * mesh.ComputeSurface();
    return area > most && AreMissed(mesh, triangles, most) ? std::vector<unsigned>() : triangles;
}

void DeleteWithVertices(Mesh& mesh, const std::vector<unsigned>& triangles) {
    if (triangles.empty()) return;
    const MeshEdit edit(mesh.Convert(), MeshEdit::Octree::Drop);
    mesh.DeleteTriangles(triangles);
    mesh.Convert().UpdateTriUsing(GPolyhedron::DeleteUnused);
}

}  // namespace kyl::Algo::MeshHealing::Details
