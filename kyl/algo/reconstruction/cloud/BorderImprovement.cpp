// The steps stand in BorderImprovementHelper_internal.h; here is their order.
#include "kyl/algo/reconstruction/cloud/BorderImprovement.h"

#include <algorithm>
#include <cassert>

#include "kyl/algo/reconstruction/cloud/BorderImprovementHelper_internal.h"
#include "kyl/algo/reconstruction/cloud/Mesh3D_internal.h"
#include "kyl/data/surface/volume/ContourMirror_internal.h"
#include "kyl/data/surface/volume/GPolyVolum.h"
#include "kyl/foundation/Algorithm.h"
#include "kyl/foundation/DebugToolsManager.h"

namespace kyl::Algo::Reconstruction {

using namespace BorderImprovementHelper;
using Data::Surface::ContourMirror;
using Data::Surface::GPolyCont;
using ExitCode = BorderImprovement::ExitCode;

namespace {

std::vector<NonRepresentedPoint> ChoosePoints(const BorderImprovement::Input& iParam, const Mesh3D_internal& work) {
    auto found = GetCloudPointNonRepresentedInMesh(work, iParam.Cloud, iParam.DistanceFactors);
    if (!found) return {};
    DumpDetectedCloud(found->CloseToBorder, {});
    std::ranges::stable_sort(found->CloseToBorder, std::greater(), &NonRepresentedPoint::Distance);
    return DecimatePoints(2.0 * work.MeanSpacing, found->CloseToBorder, iParam.MaxNumberOfPoints);
}

// The borders that the insertions opened; or else the one next to which the points lie.
std::vector<TetraVertex*> FindSeeds(const std::set<GContTri*>& touched, const std::vector<NonRepresentedPoint>& points,
                                    const ContourMirror& mirror) {
    if (!touched.empty()) return GetVerticesFromWhichToContinue(touched);
    for (const NonRepresentedPoint& point : points) {
        const auto under = mirror.ContourTriangles.find(point.Triangle);
        if (under == mirror.ContourTriangles.end()) continue;  // it went with its whole piece
        if (auto seeds = GetVerticesFromWhichToContinue({under->second}); !seeds.empty()) return seeds;
    }
    return {};
}

void Grow(GPolyCont& contour, const std::vector<TetraVertex*>& vertices, const GPolyCont::ExtractionOptions& options) {
    GPolyCont::SeedSet seeds;
    for (TetraVertex* const v : vertices) seeds.insert(v);
    bool isExtended = false;
    std::vector<TetraVertex*> leftOpen;
    General::ThermProgress unseen(nullptr, 1.0);
    contour.ExtendContour_New(seeds, isExtended, leftOpen, options, unseen);
    assert(contour.CheckAllPointsManifold());
}

Result<BorderImprovement::Output, ExitCode> Run(const BorderImprovement::Input& iParam, Mesh3D_internal& work) {
    const auto [lower, upper] = iParam.DistanceFactors;
    if (lower < 0.0 || lower > upper) return {{}, ExitCode::InvalidDistanceFactors};
    const ContourMirror* const mirror = work.Contour && work.Volume ? ContourMirror::Of(*work.Contour) : nullptr;
    if (!mirror || mirror->Mesh.Triangles.empty()) return {{}, ExitCode::EmptyMesh};
    if (iParam.Cloud.IsEmpty()) return {{}, ExitCode::EmptyCloud};

    const std::vector<NonRepresentedPoint> points = ChoosePoints(iParam, work);
    if (points.empty()) return {{}, ExitCode::Success};

    DumpTetraVertices(*work.Volume);
    BorderImprovement::Output counts;
    std::set<GContTri*> touched;
    for (const NonRepresentedPoint& point : points) {
        const GVector3* const direction = point.Direction.equals(GVector3()) ? nullptr : &point.Direction;
        const int answer = work.Volume->InsertNewPointUpdateGPolyCont(point.Point, 0.0, 0.0, 0.0, direction, nullptr,
                                                                      nullptr, work.Contour.get(), &touched);
        ++(answer == GPolyVolum::Inserted ? counts.NbInsertedPoints : counts.NbNotInsertedPoints);
    }
    DebugTool::DebugToolsManager::GetInstance().Log().LogFormatted(
        Log::Verbosity::Progress, " {} points could not be inserted in the tetrahedrization",
        counts.NbNotInsertedPoints);
    DumpTetraVertices(*work.Volume);

    UpdateTheBLinfoForAllVertices(work.Volume.get());
    const std::vector<TetraVertex*> seeds = FindSeeds(touched, points, *mirror);
    DumpTetraVertices(seeds);
    if (seeds.empty()) return {{}, ExitCode::NoVertexToContinue};
    Grow(*work.Contour, seeds, iParam.ExtractionOptions);
    if (DebugTool::Dump().IsActivated())
        DebugTool::Dump().Mesh("MeshAfterBorderImprovement", GPolyhedron(*work.Contour));
    return {counts, ExitCode::Success};
}

}  // namespace

Result<BorderImprovement::Output, ExitCode> BorderImprovement::Compute(const Input& iParam, InOut& ioParam) {
    return RunAlgorithm(ExitCode::NoVertexToContinue, Run, iParam, ioParam.Mesh3DInternal);
}

}  // namespace kyl::Algo::Reconstruction
