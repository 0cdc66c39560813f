// The stages stand in Mesh3D_internal.h; here is their order, and what happens between them.
#include "kyl/algo/reconstruction/Mesh3D.h"

#include "kyl/algo/reconstruction/Mesh3D_internal.h"
#include "kyl/data/cloud/PointCloud.h"
#include "kyl/data/surface/GPolyCont.h"
#include "kyl/data/surface/GPolyhedron.h"
#include "kyl/foundation/Algorithm.h"
#include "kyl/scanner/grid/GridFinalize.h"

namespace kyl::Algo::Reconstruction {

using Data::Surface::GPolyhedron;
using Data::Surface::Mesh;
using ExitCode = Mesh3D::ExitCode;

namespace {

Result<Mesh3D::Output, ExitCode> Run(const Mesh3D::Input& iParam) {
    DebugTool::Dump().Cloud("Mesh3D_Cloud", iParam.CloudOfPoints);
    // The work fills 99 percent of the progress and the marks between stages the last one. The 6.0
    // must match the number of finishStage calls below.
    General::Thermometer stages(0.99, iParam.ProgressBar), marks(0.01, iParam.ProgressBar);
    General::ThermProgress steps(iParam.ProgressBar ? &marks : nullptr, 6.0);
    const auto finishStage = [&] { steps.Progress(1.0, 2); };

    Mesh3D_internal work(iParam, iParam.ProgressBar ? &stages : nullptr);
    work.CreateGPolyVolume();
    finishStage();
    work.CreatePolyCont(false);
    work.Output.Mesh = Mesh(std::make_unique<GPolyhedron>(*work.Contour));
    finishStage();
    GPolyhedron& mesh = work.Output.Mesh.Convert();
    // The count is unsigned, so it is capped before it becomes an int: 3,000,000,000 turns into
    // 2,147,483,647 instead of a negative number.
    GridFinalize::RemoveSmallPieces(mesh, int(std::min<std::uint32_t>(iParam.MinimumTriangleNumber, 0x7fffffff)));
    finishStage();
    work.FillHoles();
    finishStage();
    // A negative volume means that the triangles face inwards. Where scanning directions are used
    // that may be right, as for a hall scanned from within, so the mesh is left as it is then.
    if (!work.UsesScanningDirections && mesh.GetVolume() < 0.0) mesh.Invert(0);
    work.RefinePoly();
    finishStage();
    work.PostTreatment();
    finishStage();

    // The pieces may have gone to ListOfMeshes and left Mesh empty, so both are asked, and before
    // the output is moved away.
    const bool isEmpty = work.Output.Mesh.IsEmpty() && work.Output.ListOfMeshes.empty();
    return {std::move(work.Output), isEmpty ? ExitCode::EmptyResult : ExitCode::Success};
}

}  // namespace

Result<Mesh3D::Output, ExitCode> Mesh3D::Compute(const Input& iParam) {
    if (iParam.CloudOfPoints.GetPointCount() < 5) return {{}, ExitCode::NotEnoughPoints};
    KYL_TRACE(iParam.CloudOfPoints, iParam.DeviationError, iParam.EqualityAccuracy, iParam.MiniAverageDist,
              iParam.SizeTriHole, iParam.HoleOption, iParam.OutputListOfPoly, iParam.UseNormalTable,
              iParam.TransferScanDirToPolyhedron, iParam.IgnoreScanDir, iParam.UseOldVersionOfSurfaceExtraction,
              iParam.SmoothingDistanceFactor, iParam.MinimumTriangleNumber, iParam.ForceRecalculationOfCloudNormals,
              iParam.ProgressBar);
    // What Run throws comes back as UnexpectedError. A stop requested through the progress bar
    // ends that way too, with an empty mesh.
    return RunAlgorithm(ExitCode::UnexpectedError, Run, iParam);
}

}  // namespace kyl::Algo::Reconstruction
