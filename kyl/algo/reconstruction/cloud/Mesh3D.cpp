// The stages stand in Mesh3DStages.h; here is their order, and what happens between them.
#include "kyl/algo/reconstruction/cloud/Mesh3D.h"

#include <algorithm>
#include <cassert>
#include <cmath>
#include <optional>
#include <unordered_map>
#include <unordered_set>

#include "kyl/algo/reconstruction/cloud/CutCorners_internal.h"
#include "kyl/algo/reconstruction/cloud/Mesh3DStages.h"
#include "kyl/algo/reconstruction/cloud/NoiseRemoval_internal.h"
#include "kyl/data/cloud/Bulk.h"
#include "kyl/data/cloud/filter/RepeatedPoints_internal.h"
#include "kyl/data/cloud/GCloud.h"
#include "kyl/data/cloud/PointCloud.h"
#include "kyl/data/primitive/GBBox.h"
#include "kyl/data/surface/GPolyhedron.h"
#include "kyl/data/surface/MeshInvariants_internal.h"
#include "kyl/data/surface/volume/GPolyCont.h"
#include "kyl/data/surface/volume/GPolyVolum.h"
#include "kyl/foundation/Algorithm.h"
#include "kyl/foundation/ThrowIfStopped_internal.h"
#include "kyl/math/AccuracyWithin.h"
#include "kyl/platform/Thread.h"
#include "kyl/scanner/grid/GridFinalize.h"

namespace kyl::Algo::Reconstruction {

using ExitCode = Mesh3D::ExitCode;
using Data::Cloud::FindTypicalNoise;
using Data::Cloud::TypicalNoise;
using Data::Cloud::WithoutRepeatedPoints;

// Each piece is turned as its vertices tell, or else to the side to which it bulges: outwards, if it is closed. Land
// was seen from above. It hardly bulges, and to either side; or it lies between houses, and then most of what can be
// seen of it from above is level. Of a bowl, little is.
void Details::FaceOutwards(GPolyhedron& mesh) {
    struct Piece {  // sums over its triangles
        GPointDouble Start;
        GVector3 Moment, AreaVector;  // the first from the start
        double Area = 0.0, VolumeFromStart = 0.0;
        double Told = 0.0;   // the area that faces as its vertices tell, less that which doesn't
        double Seen = 0.0;   // the area as seen from above, with all that lies over each other
        double Level = 0.0;  // of that, what is about level and looks up, less what looks down

        void Add(const Triangle& t) {
            const GVector3 areaVector = t.GetNormal(0) * 0.5;
            const GVector3 middle = ((t.Corner(0) - Start) + (t.Corner(1) - Start) + (t.Corner(2) - Start)) / 3.0;
            const double area = areaVector.Length();
            Area += area;
            AreaVector += areaVector;
            Moment += middle * area;
            VolumeFromStart += Dot(middle, areaVector) / 3.0;
            Seen += std::abs(areaVector.z);
            if (std::abs(areaVector.z) > 0.8 * area) Level += areaVector.z;  // also where noise tilts it
            for (const MeshVertex* const v : t.Vertex)  // filled holes leave normals that only repeat the triangles'
                if (v->GetCompressedNormalType() == MeshVertex::NormalKind::Measured)
                    Told += Dot(v->GetCompressedNormal(), areaVector) / 3.0;
        }
        bool IsUpsideDown() const {
            // Of the area: by chance, a few points anywhere look like a thin wall, and tell nothing.
            constexpr double leastTold = 0.2;
            if (!(Area > 0.0)) return false;
            if (std::abs(Told) > leastTold * Area) return Told < 0.0;
            // From the centroid. That of a ball is 0.094 of the measure, that of a bowl 0.1. Land has less than a third
            // of that, and is on the whole no steeper than 75 degrees: else it has no upper side.
            const double volume = VolumeFromStart - Dot(Moment / Area, AreaVector) / 3.0;
            const bool isOpenLand =
                std::abs(AreaVector.z) > 0.25 * Area && std::abs(volume) < 0.03 * std::pow(Area, 1.5);
            // A pit that is nearly twice as deep as wide counts as a vessel.
            const bool isStreet = std::abs(Level) > 0.12 * Area && std::abs(Level) > 0.6 * Seen;
            return (isOpenLand || isStreet ? AreaVector.z : volume) < 0.0;
        }
    };
    mesh.GetNumberOfPieces(true);  // stamps each piece with a number of its own
    std::unordered_map<std::uint32_t, Piece> pieces;
    for (const Triangle* t : mesh.Triangles)
        pieces.try_emplace(t->SearchNumber, Piece{t->Corner(0), {}, {}}).first->second.Add(*t);
    assert(int(pieces.size()) == mesh.GetNumberOfPieces(false));
    std::unordered_set<std::uint32_t> upsideDown;
    for (const auto& [number, piece] : pieces)
        if (piece.IsUpsideDown()) upsideDown.insert(number);
    if (upsideDown.empty()) return;
    for (Triangle* t : mesh.Triangles)
        if (upsideDown.contains(t->SearchNumber)) t->Invert(Triangle::InvertPart::AveragedCornerNormals);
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
