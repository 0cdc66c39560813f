/*
 * Selects the points of a cloud whose signed distance from a mesh lies in a band. Run checks the
 * input, obtains the search tree of the mesh, chooses the band with or without the filter on feet,
 * and lets one selection pass fill the clouds asked for. SeparatePointWithMesh leads a bare GCloud
 * through the same path by way of Compute and reduces the exit code to 1 or 0.
 */
#include "kyl/algo/segmentation/cloud/CloudSeparateWithMesh.h"

#include "kyl/data/cloud/GCloud.h"
#include "kyl/data/cloud/PointCloud.h"
#include "kyl/data/cloud/query/ApplySelectionProcedure.h"
#include "kyl/data/cloud/split/GCloudSplitEData_internal.h"
#include "kyl/data/surface/Mesh.h"
#include "kyl/data/surface/MeshCore.h"
#include "kyl/data/surface/OptimStruct_internal.h"
#include "kyl/foundation/Algorithm.h"
#include "kyl/partition/selection/point/SelPrcPntDistPoly.h"
#include "kyl/partition/selection/PointTests_internal.h"
#include "kyl/partition/triangle/TriangleSearchOctree.h"
#include "kyl/platform/Progress.h"

namespace kyl::Algo::Segmentation {

using namespace Partition::Selection;
using ExitCode = CloudSeparateWithMesh::ExitCode;

namespace {

// The band without the points whose feet lie on vertices and free edges: one search for a point answers both.
struct BandOverFaces : SelPrcPntDistPoly {
    using SelPrcPntDistPoly::SelPrcPntDistPoly;

    // A cell that lies wholly in the band may still hold points whose feet are on a vertex or a
    // free edge, so it can't be taken unseen and is explored instead. A cell wholly out stays out,
    // as the filter only removes points.
    SelProc_VoxSelectedOutput VoxSelected(VoxOcExplo3D* cell) const {
        return SelPrcPntDistPoly::VoxSelected(cell) == SelProc_VoxAllOut ? SelProc_VoxAllOut : SelProc_VoxExplore;
    }
    SelProc_CompSelectedOutput CompSelected(void* point, const GCloudSubset* subset, SelectedComp*) const {
        const auto foot = FootOfSelected(WorldPoint(point, subset));
        // Without a foot the point is out, and this must be tested before the foot is used. A foot
        // on an edge that isn't free doesn't exclude its point.
        return foot && !foot->IsOnVertex() && !foot->IsOnFreeEdge() ? SelProc_CompIn : SelProc_CompOut;
    }
};

Result<CloudSeparateWithMesh::Output, ExitCode> Run(const CloudSeparateWithMesh::Input& iParam) {
    DebugTool::Dump().Cloud("CloudSeparateWithMesh_Cloud", iParam.InputCloud);
    DebugTool::Dump().Mesh("CloudSeparateWithMesh_Mesh", iParam.InputMesh);
    if (iParam.InputCloud.IsEmpty()) return {{}, ExitCode::InvalidInput};
    if (!iParam.FillInsideCloud && !iParam.FillOutsideCloud) return {{}, ExitCode::InvalidInput};
    const MeshCore& mesh = CoreOf(iParam.InputMesh);
    StopGauge onlyForStop(iParam.ProgressBar);
    auto* const tree = Data::Surface::Details::OptimStructWithProgress(mesh, &onlyForStop);
    if (!tree || mesh.Triangles.size() == 0) return {{}, ExitCode::InvalidInput};

    CloudSeparateWithMesh::Output parts;
    const GCloud& cloud = iParam.InputCloud.Convert();
    GCloud* const inside = iParam.FillInsideCloud ? &parts.InsideCloud.Convert() : nullptr;
    GCloud* const outside = iParam.FillOutsideCloud ? &parts.OutsideCloud.Convert() : nullptr;
    // The parameter is auto so that the band keeps its own type. Passed by value as a
    // SelPrcPntDistPoly, a BandOverFaces would be sliced and lose its stricter tests.
    const auto separate = [&](auto band) {
        return cloud.ApplySelectionProcedure(band, inside, outside, iParam.ProgressBar,
                                             GCloud::AutoCompactOption::None);
    };
    const int result = iParam.IgnoreEdgeProjection
                           ? separate(BandOverFaces(*tree, iParam.MinDistance, iParam.MaxDistance))
                           : separate(SelPrcPntDistPoly(*tree, iParam.MinDistance, iParam.MaxDistance));
    if (result == GCloud::SelectedPoints::Failure) return {{}, ExitCode::SelectionFailed};
    // At least one target is set, by the check at the top, but the other may be null. Both point
    // into parts, so this comes before the move.
    Data::Cloud::FinishSelection(cloud, inside, outside);
    return {std::move(parts), ExitCode::Success};
}

}  // namespace

Result<CloudSeparateWithMesh::Output, ExitCode> CloudSeparateWithMesh::Compute(const Input& iParam) {
    KYL_TRACE(iParam.InputCloud, iParam.InputMesh, iParam.MinDistance, iParam.MaxDistance, iParam.FillInsideCloud,
              iParam.FillOutsideCloud, iParam.IgnoreEdgeProjection, iParam.ProgressBar);
    return RunAlgorithm(ExitCode::SelectionFailed, Run, iParam);
}

}  // namespace kyl::Algo::Segmentation

// The entry for those who hold the cloud itself.
namespace kyl::Data::Cloud {

int GCloud::SeparatePointWithMesh(const Surface::Mesh& mesh, double distance, GCloud* inside, GCloud* outside,
                                  Thermometer* progress) {
    if (GetNumber() == 0 || (!inside && !outside)) return 0;
    // A wrapper that doesn't own this cloud, so its end leaves the cloud alone.
    const PointCloud cloud(this, Conversion::DontTakeOwnership());
    // A positive distance gives a band on both sides of the mesh: 0.3 selects from -0.3 to 0.3.
    // Zero, a negative value or NaN fails the comparison and selects everything from -1e17 up to
    // the surface.
    auto parts = Algo::Segmentation::CloudSeparateWithMesh::Compute({.InputCloud = cloud,
                                                                     .InputMesh = mesh,
                                                                     .MinDistance = distance > 0.0 ? -distance : -1e17,
                                                                     .MaxDistance = distance > 0.0 ? distance : 0.0,
                                                                     .FillInsideCloud = inside != nullptr,
                                                                     .FillOutsideCloud = outside != nullptr,
                                                                     .ProgressBar = progress});
    // Returns before either target is written, so after a failure they keep what they held. On
    // success their former points are replaced, not added to.
    if (parts.ExitCode != Algo::Segmentation::CloudSeparateWithMesh::ExitCode::Success) return 0;
    if (inside) *inside = std::move(parts.Output.InsideCloud.Convert());
    if (outside) *outside = std::move(parts.Output.OutsideCloud.Convert());
    return 1;
}

}  // namespace kyl::Data::Cloud
