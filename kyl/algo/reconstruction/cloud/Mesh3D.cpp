// The stages stand in Mesh3DStages.h; here is their order, and what happens between them.
#include "kyl/algo/reconstruction/cloud/Mesh3D.h"

#include <algorithm>
#include <array>
#include <cassert>
#include <cmath>
#include <numbers>
#include <optional>
#include <vector>

#include "kyl/algo/reconstruction/cloud/CutCorners_internal.h"
#include "kyl/algo/reconstruction/cloud/DepthPicture_internal.h"
#include "kyl/algo/reconstruction/cloud/Mesh3DStages.h"
#include "kyl/algo/reconstruction/cloud/NoiseRemoval_internal.h"
#include "kyl/data/cloud/Bulk.h"
#include "kyl/data/cloud/filter/RepeatedPoints_internal.h"
#include "kyl/data/cloud/GCloud.h"
#include "kyl/data/cloud/PointCloud.h"
#include "kyl/data/primitive/GBBox.h"
#include "kyl/data/surface/FloodTriangles.h"
#include "kyl/data/surface/GPolyhedron.h"
#include "kyl/data/surface/MeshInvariants_internal.h"
#include "kyl/data/surface/volume/GPolyCont.h"
#include "kyl/data/surface/volume/GPolyVolum.h"
#include "kyl/foundation/Algorithm.h"
#include "kyl/foundation/TBBHelper.h"
#include "kyl/foundation/ThrowIfStopped_internal.h"
#include "kyl/math/AccuracyWithin.h"
#include "kyl/platform/Thread.h"
#include "kyl/scanner/grid/GridFinalize.h"

namespace kyl::Algo::Reconstruction {

using ExitCode = Mesh3D::ExitCode;
using Data::Cloud::FindTypicalNoise;
using Data::Cloud::TypicalNoise;
using Data::Cloud::WithoutRepeatedPoints;
using Multithread::Indices;
using Multithread::TBBHelper::ParallelForEach;

namespace {

// The front is what one sees from around, and of land from above. Above 0 if one sees more of the fronts, below 0 if
// more of the backs, and 0 if that doesn't tell.
double SideSeen(const std::vector<Details::Corners>& piece) {
    using std::numbers::pi;
    constexpr std::size_t around = 8;
    std::array<Details::Sight, around + 1> sights;  // the last one from above
    ParallelForEach(Indices<std::size_t>(0, sights.size(), 1), [&](std::size_t i) {
        const double elevation = i < around ? pi / 18.0 : pi / 2.0;  // a little down, to see floors
        sights[i] = Details::LookAt(piece, 2.0 * pi * double(i) / around, elevation);
    });
    double balance = 0.0, all = 0.0, oneSided = 0.0;
    for (std::size_t i = 0; i < sights.size(); ++i) {
        const auto& [fronts, backs, straight] = sights[i];
        // From above, most of land is level, and of a bowl little is. The weight makes land of streets and pits, too,
        // until they are nearly twice as deep as wide.
        const bool isLand = straight > 0.6 * (fronts + backs);
        const double weight = i < around ? 1.0 : isLand ? 2.5 * around : 0.0;
        balance += weight * (fronts - backs);
        all += weight * (fronts + backs);
        oneSided += weight * std::abs(fronts - backs);
    }
    // A single sheet, such as a door, shows as much of its front to one side as of its back to the other.
    const bool isSheet = std::abs(balance) < 0.1 * all && oneSided > 0.5 * all;
    return isSheet ? 0.0 : balance;
}

// As its vertices tell, or else what one sees of it. A single sheet bulges outwards.
bool IsInsideOut(const std::vector<Triangle*>& piece) {
    const GPointDouble start = piece.front()->Corner(0);
    std::vector<Details::Corners> surface;  // from the start
    surface.reserve(piece.size());
    GVector3 moment, areaVector;
    double area = 0.0, volume = 0.0;  // the latter from the start
    double told = 0.0;                // the area that faces as its vertices tell, less that which doesn't
    for (const Triangle* const t : piece) {
        const auto& [a, b, c] =
            surface.emplace_back(Details::Corners{t->Corner(0) - start, t->Corner(1) - start, t->Corner(2) - start});
        const GVector3 normal = t->GetNormal(0) * 0.5, middle = (a + b + c) / 3.0;
        area += normal.Length();
        areaVector += normal;
        moment += middle * normal.Length();
        volume += Dot(middle, normal) / 3.0;
        for (const MeshVertex* const v : t->Vertex)  // filled holes leave normals that only repeat the triangles'
            if (v->GetCompressedNormalType() == MeshVertex::NormalKind::Measured)
                told += Dot(v->GetCompressedNormal(), normal) / 3.0;
    }
    // Of the area: by chance, a few points anywhere look like a thin wall, and tell nothing.
    constexpr double leastTold = 0.2;
    if (!(area > 0.0)) return false;
    if (std::abs(told) > leastTold * area) return told < 0.0;
    if (const double side = SideSeen(surface); side != 0.0) return side < 0.0;
    return volume - Dot(moment / area, areaVector) / 3.0 < 0.0;  // the volume from the centroid
}

}  // namespace

void Details::FaceOutwards(GPolyhedron& mesh) {
    const std::vector<std::vector<Triangle*>> pieces = Data::Surface::PiecesOf(mesh.Triangles);
    std::vector<char> areInsideOut(pieces.size());
    ParallelForEach(Indices<std::size_t>(0, pieces.size(), 1),
                    [&](std::size_t i) { areInsideOut[i] = IsInsideOut(pieces[i]); });
    for (std::size_t i = 0; i < pieces.size(); ++i)
        if (areInsideOut[i])
            for (Triangle* const t : pieces[i]) t->Invert(Triangle::InvertPart::AveragedCornerNormals);
}

void Details::RemoveSmallPieces(GPolyhedron& mesh, std::uint32_t fewestTriangles) {
    const std::uint32_t count = mesh.Triangles.size();
    GridFinalize::RemoveSmallPieces(mesh, int(std::min<std::uint32_t>(fewestTriangles, 0x7fffffff)));
    if (mesh.Triangles.size() != count) mesh.UpdateTriUsing(GPolyhedron::DeleteUnused);
}

Result<Mesh3D::Output, ExitCode> Details::RunStages(const Mesh3D::Input& iParam, const SurfaceEdit& edit,
                                                    const GBBox& box, double shareInDoubt,
                                                    std::optional<double> thinnestWall) {
    if (!std::isfinite(iParam.MiniAverageDist)) return {{}, ExitCode::EmptyResult};  // as with any that is too long
    DebugTool::Dump().Cloud("Mesh3D_Cloud", iParam.CloudOfPoints);
    Mesh3D_internal work(iParam);
    if (work.Input.CloudOfPoints.IsEmpty()) return {{}, ExitCode::EmptyResult};  // no point is a number
    work.Cut = box + work.Translation;
    work.ShareInDoubt = shareInDoubt;
    work.ThinnestWall = thinnestWall;
    work.CreateGPolyVolume();
    assert(work.Volume);
    if (!edit) work.DropWhatInsertionNeeded();
    work.CreatePolyCont(bool(edit));
    if (edit) edit(work);
    assert(work.Volume && work.Contour);
    work.ConvertContour();
    GPolyhedron& mesh = work.Output.Mesh.Convert();
    assert(Data::Surface::IsSoundOrTellsWhy(mesh));
    General::ThermProgress cleaning(work.StartStep(Mesh3D_internal::Cleaning), 4.0);
    const auto finishStage = [&] { cleaning.Progress(1.0, ProgressMode::Increment); };
    Details::RemoveSmallPieces(mesh, iParam.MinimumTriangleNumber);
    finishStage();
    work.FillHoles();
    if (iParam.HoleOption == EHoleOption::KeepHoles) ClearCutCorners(mesh);
    finishStage();
    if (!work.UsesScanningDirections) Details::FaceOutwards(mesh);
    if (work.KnowsWalls && !box.IsValid())
        for (MeshVertex* const v : mesh.Vertices) v->ResetCompressedNormal();
    finishStage();
    work.RefinePoly();
    work.PostTreatment();
    assert(std::ranges::is_sorted(work.Output.ListOfMeshes, std::greater(), &Mesh::GetTriangleCount));
    ThrowIfStopped(iParam.ProgressBar);

    const bool isEmpty = work.Output.Mesh.IsEmpty() && work.Output.ListOfMeshes.empty();
    return {std::move(work.Output), isEmpty ? ExitCode::EmptyResult : ExitCode::Success};
}

namespace {

// The tetrahedra only know the absolute accuracy. That would be much in a small cloud, so it is meshed enlarged, by a
// power of two, which rounds nothing. They stand around the origin, wherever the cloud lies.
Result<Mesh3D::Output, ExitCode> MeshEnlarged(const Mesh3D::Input& iParam, const GBBox& box, double shareInDoubt,
                                              std::optional<double> thinnestWall) {
    using namespace Math::Utility;
    const GBBox extent = Data::Cloud::ComputeBoxWithoutStrays(iParam.CloudOfPoints.Convert());
    const double enlargement = EnlargementFor(AccuracyWithin(extent.GetMaxDimension(), {}));
    if (enlargement == 1.0) return Details::RunStages(iParam, Details::SurfaceEdit(), box, shareInDoubt, thinnestWall);

    Mesh3D::Input input = iParam;
    input.CloudOfPoints = iParam.CloudOfPoints.Clone();
    input.CloudOfPoints.Convert() *= EnlargedBy(enlargement);
    for (double* const length :
         {&input.DeviationError, &input.EqualityAccuracy, &input.MiniAverageDist, &input.SizeTriHole})
        *length *= enlargement;
    auto result = Details::RunStages(input, Details::SurfaceEdit(), box * EnlargedBy(enlargement), shareInDoubt,
                                     thinnestWall ? std::optional(*thinnestWall * enlargement) : std::nullopt);
    result.Output.Mesh.Transform(EnlargedBy(1.0 / enlargement));
    for (Mesh& piece : result.Output.ListOfMeshes) piece.Transform(EnlargedBy(1.0 / enlargement));
    return result;
}

// Of a surface through all points; as measured, for noise that needn't be smoothed. What looks like more is no noise,
// but the two layers of a wall.
double GuessShareInDoubt(const TypicalNoise& noise) {
    constexpr double most = 0.15;  // in spacings
    return noise.Deviation < most * noise.Spacing ? 4.2 * noise.Deviation / noise.Spacing : 0.0;
}

Result<Mesh3D::Output, ExitCode> MeshSmoothed(Mesh3D::Input iParam) {
    const bool offersAll = iParam.MiniAverageDist == 0.0 && iParam.DeviationError == 0.0;
    const bool isAsked = iParam.NoiseOption == ENoiseOption::Smooth;
    const bool looksForNoise = isAsked || (iParam.NoiseOption == ENoiseOption::SmoothUnlessMeasured && offersAll);
    if (offersAll || looksForNoise) iParam.CloudOfPoints = WithoutRepeatedPoints(iParam.CloudOfPoints);
    if (!looksForNoise) return MeshEnlarged(iParam, GBBox(), 0.0, {});
    const TypicalNoise noise = FindTypicalNoise(iParam.CloudOfPoints, iParam.IgnoreScanDir);
    if (!(isAsked ? noise.RoughensMeshes : noise.TearsMeshes))
        return MeshEnlarged(iParam, GBBox(), GuessShareInDoubt(noise), noise.ThinnestWall);

    // Microseconds for each point, as measured. The threads share the smoothing, but only a part of the meshing.
    const double threadCount = Multithread::TBBHelper::GetThreadCount();
    const double smoothing = 1.0 + 20.0 / threadCount;
    const double meshing = iParam.DeviationError != 0.0    ? 3.5
                           : iParam.MiniAverageDist != 0.0 ? 1.2
                                                           : 5.5 + 18.0 / threadCount;
    ProgressStages progress(iParam.ProgressBar, {smoothing, meshing});
    Mesh3D::Input input = iParam;
    const bool usesDirections = !iParam.IgnoreScanDir && iParam.CloudOfPoints.IsScanningDirectionDefinedOnAllPoints();
    input.CloudOfPoints = WithoutNoise(iParam.CloudOfPoints, noise, usesDirections, progress.Next());
    input.ProgressBar = progress.Next();
    auto result = MeshEnlarged(input, GBBox(), 0.0, noise.ThinnestWall);
    result.Output.SmoothedNoise = noise.Deviation;
    return result;
}

}  // namespace

Result<Mesh3D::Output, ExitCode> Mesh3D::Compute(const Input& iParam) {
    if (iParam.CloudOfPoints.GetPointCount() < 5) return {{}, ExitCode::NotEnoughPoints};
    KYL_TRACE(iParam.CloudOfPoints, iParam.DeviationError, iParam.EqualityAccuracy, iParam.MiniAverageDist,
              iParam.SizeTriHole, iParam.HoleOption, iParam.OutputListOfPoly, iParam.UseNormalTable,
              iParam.TransferScanDirToPolyhedron, iParam.IgnoreScanDir, iParam.UseOldVersionOfSurfaceExtraction,
              iParam.SmoothingDistanceFactor, iParam.MinimumTriangleNumber, iParam.ForceRecalculationOfCloudNormals,
              iParam.NoiseOption, iParam.ProgressBar);
    return RunAlgorithm(ExitCode::UnexpectedError, MeshSmoothed, iParam);
}

Result<Mesh3D::Output, ExitCode> Details::MeshPart(const Mesh3D::Input& iParam, const GBBox& box,
                                                   std::optional<double> thinnestWall) {
    if (iParam.CloudOfPoints.GetPointCount() < 5) return {{}, ExitCode::NotEnoughPoints};
    KYL_TRACE(iParam.CloudOfPoints, iParam.SizeTriHole);
    return RunAlgorithm(ExitCode::UnexpectedError, MeshEnlarged, iParam, box, 0.0, thinnestWall);
}

}  // namespace kyl::Algo::Reconstruction
