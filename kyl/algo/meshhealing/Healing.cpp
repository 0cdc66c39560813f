#include <algorithm>

#include "kyl/algo/meshhealing/Healing_internal.h"
#include "kyl/data/primitive/GBBox.h"
#include "kyl/data/surface/GPolyhedron.h"
#include "kyl/data/surface/Mesh.h"
#include "kyl/data/surface/MeshEdit.h"
#include "kyl/data/surface/TriangleLinks_internal.h"
#include "kyl/foundation/Exceptions.h"
#include "kyl/platform/Progress.h"

namespace kyl::Algo::MeshHealing::Details {

using Data::Surface::MeshEdit;

double RaiseToRounding(double tolerance, const Mesh& mesh) {
    constexpr double RoundingError = 1e-14;  // relative to the coordinates
    const GBBox box = mesh.ComputeBoundingBox();
    const double largest = std::max(GVector3(box.GetLowerPt()).MaxAbs(), GVector3(box.GetUpperPt()).MaxAbs());
    return std::max({Math::Utility::ZERO_DBLE, RoundingError * largest, tolerance});
}

void TidyUp(Mesh& mesh) {
    {
        const MeshEdit edit(mesh.Convert(), MeshEdit::Octree::Drop);
        mesh.Convert().CompactTables();
        mesh.Convert().BadLinkRepair(true);
        Data::Surface::RelinkCrowdedEdges(mesh.Convert(), true);
    }
    mesh.UpdateNormals();
}

void DeleteWithVertices(Mesh& mesh, const std::vector<unsigned>& triangles) {
    if (triangles.empty()) return;
    const MeshEdit edit(mesh.Convert(), MeshEdit::Octree::Drop);
    mesh.DeleteTriangles(triangles);
    mesh.Convert().UpdateTriUsing(GPolyhedron::DeleteUnused);
}

}  // namespace kyl::Algo::MeshHealing::Details
