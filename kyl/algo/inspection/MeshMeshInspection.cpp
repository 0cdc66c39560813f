/*
 * Turns the input into the mask, mode and pointers of GCompHelper::CompareInspect, and hands back
 * the mesh that it makes. Empty meshes are turned away first, the measured one before the
 * reference, so two empty ones give EmptyMeasureMesh. The inputs stay borrowed; the caller owns
 * only the new mesh.
 */
#include "kyl/algo/inspection/MeshMeshInspection.h"

#include "kyl/algo/inspection/GCompHelper.h"
#include "kyl/data/primitive/GBBox.h"
#include "kyl/data/surface/GPolyhedron.h"
#include "kyl/foundation/Algorithm.h"

namespace kyl::Algo::Inspection {

using Data::GCompHelper;
using ExitCode = MeshMeshInspection::ExitCode;

namespace {

double ReachOverBoth(const MeshCore& a, const MeshCore& b) {
    Data::Primitive::GBBox box, other;
    a.GetBoundingBox(box.GetLowerPt(), box.GetUpperPt());
    b.GetBoundingBox(other.GetLowerPt(), other.GetUpperPt());
    box += other;
    return 1.1 * box.GetDiagonalLength();
}

Result<MeshMeshInspection::Output, ExitCode> Run(const MeshMeshInspection::Input& iParam) {
    if (!iParam.MeasureMesh || iParam.MeasureMesh->IsEmpty()) return {{}, ExitCode::EmptyMeasureMesh};
    if (!iParam.ReferenceMesh || iParam.ReferenceMesh->IsEmpty()) return {{}, ExitCode::EmptyReferenceMesh};

    const GPolyhedron &measured = iParam.MeasureMesh->Convert(), &reference = iParam.ReferenceMesh->Convert();
    const auto& [x, y, z] = iParam.Direction;
    const int mask = (iParam.BothDirections ? 0 : GCompHelper::ProjMask_ForwardOnly) |
                     (iParam.ExcludeBorders ? GCompHelper::ProjMask_ExcludeBorders : 0);
    // The comparison only changes a reference that is a cloud.
    std::unique_ptr<Data::GComp> result(GCompHelper::CompareInspect(
        const_cast<GPolyhedron*>(&reference), &measured, iParam.DistanceOffset,
        iParam.MaxDistance == 0.0 ? ReachOverBoth(measured, reference) : iParam.MaxDistance, mask,
        iParam.StoreOnReference ? GCompHelper::CompareMode_OnReference : GCompHelper::CompareMode_OnCompared,
        iParam.ProgressBar, nullptr, nullptr, nullptr,
        (iParam.SharpEdgesFlag4 ? 4 : 0) | (iParam.SharpEdgesFlag1 ? 1 : 0),
        x == 0.0 && y == 0.0 && z == 0.0 ? nullptr : &iParam.Direction, -2.0));
    // Null both without a result and for one of another type. The unique_ptr still owns the mesh,
    // whose contents are moved out below.
    auto* const mesh = dynamic_cast<GPolyhedron*>(result.get());
    if (!mesh) return {{}, ExitCode::NoMeshResult};
    return {{Data::Surface::Mesh(std::move(*mesh))}, ExitCode::Success};
}

}  // namespace

Result<MeshMeshInspection::Output, ExitCode> MeshMeshInspection::Compute(const Input& iParam) {
    return RunAlgorithm(ExitCode::UnexpectedError, Run, iParam);
}

}  // namespace kyl::Algo::Inspection
