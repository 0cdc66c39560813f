// Moves a copy of the cloud to the origin, enlarges it if it is small, and lets a SunflowerWrapper carve the box around
// it.
#include "kyl/algo/extraction/pseudoconvexhull/PseudoConvexHullCloud.h"

#include <cmath>

#include "kyl/algo/extraction/pseudoconvexhull/SunflowerWrapper.h"
#include "kyl/data/cloud/CloudRange.h"
#include "kyl/data/cloud/GCloud.h"
#include "kyl/data/primitive/GBBox.h"
#include "kyl/data/surface/volume/GPolyVolum.h"
#include "kyl/foundation/Algorithm.h"
#include "kyl/math/AccuracyWithin.h"
#include "kyl/platform/Progress.h"

namespace kyl::Algo::Extraction {
namespace {

using Math::Utility::EnlargedBy;
using ExitCode = PseudoConvexHullCloud::ExitCode;

constexpr double BoxGrowth = 10.0;  // of the diagonal, in units of Alpha
// With a factor of 1, every tetrahedron would meet the cloud with its own vertices, and none could be carved.
constexpr double LargestOffsetFactor = 0.999;

// One NaN or infinity among the coordinates carries over to the sum, and infinities of opposite
// sign add up to NaN, so one test covers all three.
bool IsFinite(const GPointDouble& p) { return std::isfinite(p.x + p.y + p.z); }

PointCloud CopyFinitePoints(const PointCloud& cloud) {
    // The centroid adds up all points, so a single bad coordinate would spoil it. When it is
    // finite, the cloud can be cloned whole instead of point by point.
    if (IsFinite(cloud.ComputeCentroid())) return cloud.Clone();
    PointCloud finite;
    for (const GPointDouble& p : cloud)
        if (IsFinite(p)) finite.AddPoint(p);
    return finite;
}

Result<PseudoConvexHullCloud::Output, ExitCode> Run(const PseudoConvexHullCloud::Input& iParam) {
    Thermometer progress(1.0, iParam.ProgressBar);
    const double tolerance = iParam.OffsetTolerance;
    // Asked in this form, a NaN tolerance is refused too, as both comparisons are false for it.
    if (!Details::AreSizesValid(iParam.Alpha, iParam.Offset) || !(tolerance >= 0.0 && tolerance <= 1.0))
        return {{}, ExitCode::InvalidParameters};
    PointCloud cloud = CopyFinitePoints(iParam.Cloud);
    // Also reached when the cloud has points, but none of them is finite.
    if (cloud.IsEmpty()) return {{}, ExitCode::EmptyCloud};
    DebugTool::Dump().Cloud("PseudoConvexHull_inputCloud", iParam.Cloud);

    const GVector3 centroid(cloud.ComputeCentroid());
    cloud.Translate(-centroid);
    // Alpha and Offset grow by the same factor as the points, so their proportions to the cloud
    // stay as the caller chose them.
    const double enlargement = Details::EnlargementOf(cloud.ComputeBoundingBox(), iParam.Alpha);
    const double alpha = enlargement * iParam.Alpha, offset = enlargement * iParam.Offset;
    cloud.Convert() *= EnlargedBy(enlargement);
    DebugTool::Dump().Cloud("PseudoConvexHull_Cloud", cloud);

    const auto volume = Details::MakeStartingBox(cloud.ComputeBoundingBox(), BoxGrowth, alpha, offset);
    // The octree is taken here, after the points have reached their final place and size. A
    // tolerance of 0.5 gives a factor of 0.5, and 0 gives 0.999 instead of 1.
    Details::SunflowerWrapper wrapper(
        volume.get(), alpha, offset, tolerance == 0.0 ? LargestOffsetFactor : 1.0 - tolerance, iParam.MaxNumberOfFaces,
        iParam.RepairPinching, iParam.RemoveQuasiEmptyTetra, cloud, cloud.Convert().GetOctree(true), &progress);
    wrapper.CarvingSurface();

    Mesh skin = wrapper.GetSurfaceWrapped();
    // Undone in reverse order: p became (p - centroid) * enlargement, so the division has to come
    // before the shift.
    skin.Transform(EnlargedBy(1.0 / enlargement));
    skin.Translate(centroid);
    DebugTool::Dump().Mesh("PseudoConvexHullCloud_outputMesh", skin);
    const bool isManifold = skin.IsManifold() == Mesh::ExitCodeManifold::Manifold;
    return {{skin}, isManifold ? ExitCode::Success : ExitCode::NonManifoldResult};
}

}  // namespace

Result<PseudoConvexHullCloud::Output, ExitCode> PseudoConvexHullCloud::Compute(const Input& iParam) {
    KYL_TRACE(iParam.Cloud, iParam.ProgressBar);
    return RunAlgorithm(ExitCode::UnexpectedError, Run, iParam);
}

}  // namespace kyl::Algo::Extraction
