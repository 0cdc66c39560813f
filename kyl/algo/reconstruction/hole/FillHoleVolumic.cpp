// What lies in a plane between borders is triangulated there (FlatRegions.cpp). All else is surface reconstruction: the
// triangles around the holes are forced into the Delaunay tetrahedrization of their vertices, and become the start of a
// surface. That grows over the holes as it does in the meshing of a cloud, but on the holes' vertices only, and on no
// face that cuts the mesh. What has grown is copied into the mesh.
#include "kyl/algo/reconstruction/hole/FillHoleVolumic.h"

#include <optional>
#include <set>
#include <unordered_set>

#include "kyl/algo/reconstruction/hole/FillHoleVolumicStages.h"
#include "kyl/algo/reconstruction/hole/FlatRegions_internal.h"
#include "kyl/algo/reconstruction/hole/HolePatch_internal.h"
#include "kyl/data/primitive/GBBox.h"
#include "kyl/data/surface/attribute/CarriedData_internal.h"
#include "kyl/data/surface/FloodTriangles.h"
#include "kyl/data/surface/GPolyhedron2.h"
#include "kyl/data/surface/MeshCore.h"
#include "kyl/data/surface/volume/PolyVolumeTriangleInserter.h"
#include "kyl/foundation/Algorithm.h"
#include "kyl/foundation/ThrowIfStopped_internal.h"
#include "kyl/math/AccuracyWithin.h"

namespace kyl::Algo::Reconstruction {

using namespace PolyVolumeFillHoleHelpers;
using namespace FillHoleVolumic_internal_helper;
using ExitCode = FillHoleVolumic::ExitCode;
using Data::Primitive::GBBox;
using Math::Utility::AccuracyWithin, Math::Utility::EnlargementFor;

namespace {

constexpr double Leeway = 4.0;     // from about two units on, the absolute accuracy is fine enough
constexpr double BoxFactor = 2.0;  // of the enclosing box, over that of the triangles around the holes

// Only compares the addresses of what the holes name: triangles that were replaced are gone.
std::uint32_t CountOpenEdges(const std::vector<MeshHole>& holes, const std::vector<Triangle*>& added, const Mesh& mesh,
                             std::uint32_t formerCount) {
    std::unordered_set<const Triangle*> replaced;
    if (mesh.GetTriangleCount() < formerCount + added.size()) {
        for (const MeshHole& hole : holes)
            hole.ForEachCell([&](const KylContTriExtCell& cell) { replaced.insert(cell.BorderTriangle); });
        for (const Triangle* const t : mesh.GetTriangles()) replaced.erase(t);
        replaced.erase(nullptr);  // an edge may have no triangle
    }
    std::set<std::pair<const MeshVertex*, const MeshVertex*>> open;
    for (const MeshHole& hole : holes)
        hole.ForEachCell([&](const KylContTriExtCell& cell) {
            if (!replaced.contains(cell.BorderTriangle)) open.emplace(cell.Next->BorderVertex, cell.BorderVertex);
        });
    for (const Triangle* const t : added)
        for (int i = 0; i < 3; ++i) {
            const MeshVertex *const a = t->Vertex[i], *const b = t->Vertex[Data::Primitive::NextCorner(i)];
            open.erase({a, b});
            open.erase({b, a});
        }
    return std::uint32_t(open.size());
}

// Curves them if there is a tension, one by one, so that only those stay flat which would come to cut the mesh. What
// the mesh carries is continued into them.
void CompletePatches(Mesh& mesh, const std::vector<Triangle*>& added, double tension, const Thermometer* gauge) {
    MeshCore& polyhedron = mesh.Convert();
    const bool carriesData = Data::Surface::HasCarriedData(polyhedron);
    if (tension == 0.0 && !carriesData) return;
    std::vector<bool> isClosed(polyhedron.Triangles.size(), true);  // to the floods
    for (const Triangle* const t : added) isClosed[t->TableIndex] = false;
    std::vector<std::vector<Triangle*>> patches;
    for (Triangle* const t : added)
        if (!isClosed[t->TableIndex])
            patches.push_back(Data::Surface::FloodTriangles(
                t, [](const Triangle&, int) { return true; }, isClosed));
    for (std::vector<Triangle*>& patch : patches) {
        ThrowIfStopped(gauge);
        if (carriesData) Data::Surface::ContinueIntoPatch(polyhedron, patch);
        if (tension == 0.0) continue;
        Details::PatchCheck check(mesh, patch);
        Data::Surface::GPolyhedron2::ReplaceContinuous(
            polyhedron, patch, tension, nullptr, nullptr, nullptr,
            [&](const MeshCore& curved, std::size_t enough) { return check.FindMisfits(curved, enough); });
    }
}

// Tetrahedra only know the absolute accuracy. While it lives, vertices lie as far apart as that asks for.
class EnlargedVertices {
public:
    EnlargedVertices(const SubMesh& mesh, double enlargement) : m_Mesh(mesh), m_Enlargement(enlargement) {
        for (MeshVertex* const v : m_Mesh.GetVertices()) v->Position *= m_Enlargement;
    }
    ~EnlargedVertices() {
        for (MeshVertex* const v : m_Mesh.GetVertices()) v->Position *= 1.0 / m_Enlargement;
    }
    EnlargedVertices(const EnlargedVertices&) = delete;
    EnlargedVertices& operator=(const EnlargedVertices&) = delete;

private:
    const SubMesh& m_Mesh;
    const double m_Enlargement;  // a power of two: nothing is rounded
};

struct Closing {
    Mesh Surface, WithBorder;
    bool IsComplete = true;  // else the growth has failed on its way
};

// Grows over holes through tetrahedra. None when no triangle around them is of use.
std::optional<Closing> GrowOver(const std::vector<const MeshHole*>& holes, double maxSqEdgeLength, Mesh& mesh,
                                Mesh& otherPatches, Thermometer* gauge) {
    SubMesh border = RetrieveHoleBorderMesh::Compute({&holes}).Output;
    // In microseconds, as measured. Around many holes the tetrahedra take the time; else it is the mesh, whose octree
    // is made before the search for crossings.
    const double ofHoles = double(border.GetTriangles().size()), ofMesh = mesh.GetTriangleCount();
    ProgressStages progress(gauge, {23.0 * ofHoles, 8.0 * ofHoles + 0.5 * ofMesh, 4.0 * ofHoles});
    const GBBox box = border.ComputeBoundingBox();
    const double enlargement = EnlargementFor(AccuracyWithin(Leeway * box.GetMaxDimension(), box.GetCenter()));
    std::optional<EnlargedVertices> enlarged(std::in_place, border, enlargement);
    GPolyVolum volume(border.ComputeBoundingBox(), BoxFactor);
    PolyVolumeTriangleInserter inserter(volume);
    GPolyCont contour;
    if (!InitFromMesh(inserter, volume, contour, border, false, progress.Next())) return {};
    const HoleVertices vertices = GetTetraVerticesLyingOnHole(volume, contour, holes);
    enlarged.reset();

    MarkInternalVertices(volume, vertices);
    MarkFacesCrossingMesh(volume, mesh, contour, progress.Next(), enlargement);
    if (!otherPatches.IsEmpty()) MarkFacesCrossingMesh(volume, otherPatches, contour, nullptr, enlargement);
    FillHoleVolumic_internal::InOut growing{&volume, &contour};
    maxSqEdgeLength *= enlargement * enlargement;
    enlarged.emplace(border, enlargement);
    const auto growth =
        FillHoleVolumic_internal::Compute({&vertices, maxSqEdgeLength, false, progress.Next()}, growing);

    ThrowIfStopped(gauge);  // the mesh is as it was
    // The contour may then have been left in the middle of a change.
    if (growth == FillHoleVolumic_internal::ExitCode::ExceptionOccurred) return {};
    Closing closing{FindFilledSurface(contour), Mesh(GPolyhedron(contour)),
                    growth == FillHoleVolumic_internal::ExitCode::Success};
    if (enlargement != 1.0)
        for (Mesh* const surface : {&closing.Surface, &closing.WithBorder})
            surface->Transform(Math::Utility::EnlargedBy(1.0 / enlargement));
    return closing;
}

Result<FillHoleVolumic::Output, ExitCode> Run(const FillHoleVolumic::Input& iParam, Mesh& mesh) {
    DebugTool::Dump().Mesh("MeshWithHoleToBeFilled", mesh);
    if (mesh.IsEmpty()) return {{}, ExitCode::EmptyMesh};
    if (iParam.Holes.empty()) return {{}, ExitCode::EmptyHoles};
    if (iParam.MaxSqEdgeLength < 0.0) return {{}, ExitCode::NegativeLength};

    std::vector<const MeshHole*> holes;
    for (const MeshHole& hole : iParam.Holes) holes.push_back(&hole);
    SubMesh border = RetrieveHoleBorderMesh::Compute({&holes}).Output;
    if (border.GetTriangles().empty()) return {{}, ExitCode::ExceptionOccurred};

    ProgressStages progress(iParam.ProgressBar,
                            {35.0 * double(border.GetTriangles().size()), double(mesh.GetTriangleCount())});
    const Details::FlatRegions flat(holes, iParam.MaxSqEdgeLength, mesh);
    Mesh patches;
    flat.AppendTo(patches.Convert());
    Thermometer* const ofGrowth = progress.Next();
    std::optional<Closing> closing =
        flat.GetOtherHoles().empty() ? Closing{{}, border.ToMesh()}
                                     : GrowOver(flat.GetOtherHoles(), iParam.MaxSqEdgeLength, mesh, patches, ofGrowth);
    if (!closing) return {{}, ExitCode::ExceptionOccurred};

    Thermometer* const ofFusion = progress.Next();
    ThrowIfStopped(ofFusion);
    flat.AppendTo(closing->WithBorder.Convert());
    const KnownVertices known = flat.AppendTo(closing->Surface.Convert());
    const std::uint32_t formerCount = mesh.GetTriangleCount();
    const std::vector<Triangle*> added =
        FuseOriginalAndFilled(closing->Surface, border, mesh, iParam.CheckBorderMatch, iParam.ProgressBar, known);
    if (!closing->IsComplete) return {{}, ExitCode::ExceptionOccurred};

    FillHoleVolumic::Output output{closing->WithBorder, CountOpenEdges(iParam.Holes, added, mesh, formerCount)};
    for (MeshVertex* const v : output.Mesh.Convert().Vertices) v->SetAttribInternal(0);
    CompletePatches(mesh, added, iParam.Tension, iParam.ProgressBar);
    return {output, ExitCode::Success};
}

}  // namespace

Result<FillHoleVolumic::Output, ExitCode> FillHoleVolumic::Compute(const Input& iParam, InOut& ioParam) {
    KYL_TRACE(iParam.MaxSqEdgeLength, iParam.Tension, iParam.Holes, ioParam.Mesh);
    return RunAlgorithm(ExitCode::ExceptionOccurred, Run, iParam, ioParam.Mesh);
}

}  // namespace kyl::Algo::Reconstruction
