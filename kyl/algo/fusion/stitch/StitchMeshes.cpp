// The checks, and what the meshes keep across the work. The method is told in iS3_Stitch_internal.h.
#include "kyl/algo/fusion/stitch/StitchMeshes.h"

#include <algorithm>
#include <utility>

#include "kyl/algo/fusion/stitch/iS3_Stitch_internal.h"
#include "kyl/data/surface/GPolyhedron.h"
#include "kyl/data/surface/GPolyhedron2.h"
#include "kyl/data/surface/SmallMesh_internal.h"
#include "kyl/foundation/Algorithm.h"

namespace kyl::Algo::Fusion {

using ExitCode = StitchMeshes::ExitCode;

namespace {

bool HasOctree(const Mesh& mesh) { return mesh.Convert().GetOptimStructState() != GPolyhedron::OptimStructState::None; }

void LeaveOctree(Mesh& mesh, bool isWanted) {
    if (isWanted)
        mesh.CreateSpaceTree(Mesh::SpaceTreeWaitMode::Wait);
    else
        mesh.DeleteSpaceTree(Mesh::SpaceTreeWaitMode::Cancel);
}

ExitCode Run(const StitchMeshes::Input& iParam, StitchMeshes::InOut& ioParam) {
    Mesh &base = ioParam.BaseMesh, &overlapping = ioParam.OverlappingMesh;
    DebugTool::Dump().Mesh("StitchMeshes_BaseMesh", base);
    DebugTool::Dump().Mesh("StitchMeshes_OverlappingMesh", overlapping);
    if (!(iParam.ToleranceDistance > 0.0)) return ExitCode::BadToleranceDistance;
    if (base.IsEmpty() && overlapping.IsEmpty()) return ExitCode::BothMeshesEmpty;
    if (base.IsEmpty()) std::swap(base, overlapping);
    if (overlapping.IsEmpty()) return ExitCode::OneMeshEmpty;
    if (&base.Convert() == &overlapping.Convert()) return ExitCode::StitchingFailed;

    for (Mesh* const mesh : {&base, &overlapping})  // files may have triangles turned over
        Data::Surface::GPolyhedron2::CheckInvertPolyTri(mesh->Convert());
    bool isWhole = true;
    const bool baseHadOctree = HasOctree(base), overlappingHadOctree = HasOctree(overlapping);
    {
        using namespace Data::Surface::Details;
        const double enlargement = std::max(EnlargementOf(base.Convert()), EnlargementOf(overlapping.Convert()));
        const EnlargedScope enlargedBase(base, enlargement), enlargedOverlapping(overlapping, enlargement);
        StitchMeshes::Input input = iParam;
        input.ToleranceDistance *= enlargement;
        Stitch::iS3_Stitch stitcher(base, overlapping, input);
        stitcher.Setup();
        stitcher.Stitching();
        stitcher.PostTreatment();
        isWhole = !stitcher.HasLostSurface();
    }
    LeaveOctree(base, baseHadOctree);
    LeaveOctree(overlapping, overlappingHadOctree);
    return isWhole ? ExitCode::Success : ExitCode::SurfaceLost;
}

}  // namespace

ExitCode StitchMeshes::Compute(const Input& iParam, InOut& ioParam) {
    KYL_TRACE(ioParam.BaseMesh, ioParam.OverlappingMesh, iParam.ToleranceDistance, iParam.ModifySewingZone,
              iParam.ReorganizeSewingZone, iParam.MeanOverlappingSurface, iParam.KeepTriangleOrientation);
    return RunAlgorithm(ExitCode::StitchingFailed, Run, iParam, ioParam);
}

}  // namespace kyl::Algo::Fusion
