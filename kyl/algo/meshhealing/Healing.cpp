/*
 * Supplies the algorithms of mesh healing with tolerances and with the basic changes they make to
 * a mesh. Welded and PartOf leave their input alone and return another mesh, while CloseCracks,
 * TidyUp and DeleteWithVertices work in place. Failures and stops come out as exceptions, so a
 * stop during TidyUp can leave the mesh with only some of its steps done.
 */
#include <algorithm>
#include <numeric>

#include "kyl/algo/fusion/TJunctions_internal.h"
#include "kyl/algo/meshhealing/Healing_internal.h"
#include "kyl/algo/meshrepair/MergeDoubleVertices.h"
#include "kyl/data/primitive/GBBox.h"
#include "kyl/data/surface/FloodTriangles.h"
#include "kyl/data/surface/GetSubMesh.h"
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

using Data::Primitive::NextCorner;
using Data::Surface::MeshEdit;

double ContactToleranceFor(const Mesh& mesh, double most) {
    constexpr double Rounding = 2e-7;  // of the size: two faces, each rounded to floats
    // The share that grows with the size passes 1e-6 only above a size of 5: at 100 it is 2e-5.
    // The cap applies to that share alone, so a smaller cap still yields ContactTolerance.
    return std::max(ContactTolerance, std::min(most, Rounding * mesh.ComputeMaxDimension()));
}

double RaiseToRounding(double tolerance, const Mesh& mesh) {
    constexpr double RoundingError = 1e-14;  // relative to the coordinates
    const GBBox box = mesh.ComputeBoundingBox();
    // Rounding grows with the distance from the origin, not with the size of the mesh: a small
    // part at a coordinate of 1e6 gets at least 1e-8.
    const double largest = std::max(GVector3(box.GetLowerPt()).MaxAbs(), GVector3(box.GetUpperPt()).MaxAbs());
    return std::max({Math::Utility::ZERO_DBLE, RoundingError * largest, tolerance});
}

Mesh Welded(const Mesh& mesh, double distance, Weld which, double wholeArea, const Thermometer* onlyForStop) {
    using MeshRepair::Details::MergeDoubleVertices;
    constexpr std::uint32_t Any = MergeDoubleVertices::Input::Any, Alone = MergeDoubleVertices::Input::Alone;
    std::vector<std::uint32_t> sheets(mesh.GetVertexCount(), Any);
    const auto pieces = Data::Surface::PiecesOf(mesh.Convert().Triangles);
    for (std::uint32_t i = 0; i < pieces.size(); ++i)
        for (const Triangle* const t : pieces[i])
            for (const MeshVertex* const v : t->Vertex)
                sheets[v->TableIndex] = which == Weld::Pieces ? i : which == Weld::Seams ? Alone : 0;
    // Has to follow the numbering by pieces, which it overrides: both ends of an edge without a
    // neighbor become Any, whichever kind of weld is wanted.
    for (const Triangle* const t : mesh.GetTriangles())
        for (int k = 0; k < 3; ++k)
            if (!t->Neighbor[k]) sheets[t->Vertex[k]->TableIndex] = sheets[t->Vertex[NextCorner(k)]->TableIndex] = Any;
    // Has to follow the marking of borders, since it takes that mark back. Otherwise both ends of
    // a short edge would be free to merge, and its triangle would collapse.
    if (which == Weld::Seams)
        for (const Triangle* const t : mesh.GetTriangles())
            for (int k = 0; k < 3; ++k)
                if ((t->Corner(k) - t->Corner(NextCorner(k))).Length() < distance)
                    sheets[t->Vertex[k]->TableIndex] = sheets[t->Vertex[NextCorner(k)]->TableIndex] = Alone;
    ThrowIfStopped(onlyForStop);
    const auto [merged, code] = MergeDoubleVertices::Compute({&mesh, distance * distance, &sheets});
    ThrowIfStopped(onlyForStop);
    if (code == MergeDoubleVertices::ExitCode::UnexpectedError)
        throw Exception::E_Exception("The vertices could not be merged.");
    const double lost = std::max(mesh.ComputeSurface() - merged.Mesh.ComputeSurface(), merged.FoldedArea);
    constexpr double MostLost = 0.01;  // slivers are far less, and edges shorter than the distance far more
    // With a whole area of 200, a loss above 2 throws. The default of HUGE_VAL makes the limit
    // infinite, so no finite loss is refused then.
    if (lost > MostLost * wholeArea) throw Exception::E_Exception("The tolerance is too large for the triangles.");
    return merged.Mesh;
}

void CloseCracks(Mesh& mesh, double tolerance) {
    Fusion::Details::CloseTJunctions(mesh.Convert(), 100.0 * tolerance, 10.0 * tolerance, nullptr,
                                     Fusion::Details::Rims::Apart);
}

Mesh PartOf(const Mesh& mesh, const std::vector<unsigned>& triangles) {
    // Choosing nothing is no error: it gives an empty mesh without asking GetSubMesh, where any
    // code but Success throws.
    if (triangles.empty()) return {};
    const auto [part, code] = MeshToolbox::GetSubMesh::Compute({mesh, triangles});
    if (code != MeshToolbox::GetSubMesh::ExitCode::Success)
        throw Exception::E_Exception("The mesh could not be taken apart.");
    return part.ExtractedMesh;
}

void TidyUp(Mesh& mesh, const Thermometer* onlyForStop) {
    {
        // The block ends the edit before the normals are computed, which is done last because they
        // depend on the triangles that the repairs leave.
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

void DeleteWithVertices(Mesh& mesh, const std::vector<unsigned>& triangles) {
    if (triangles.empty()) return;
    const MeshEdit edit(mesh.Convert(), MeshEdit::Octree::Drop);
    mesh.DeleteTriangles(triangles);
    // Only after the triangles are gone does it show which vertices have become unused.
    mesh.Convert().UpdateTriUsing(GPolyhedron::DeleteUnused);
}

}  // namespace kyl::Algo::MeshHealing::Details
