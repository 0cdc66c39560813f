// The steps stand in BorderImprovementHelper.h; here is their order.
#include "kyl/algo/reconstruction/cloud/BorderImprovement.h"

#include <algorithm>
#include <cassert>
#include <iterator>

#include "kyl/algo/reconstruction/cloud/BorderImprovementHelper.h"
#include "kyl/algo/reconstruction/cloud/Mesh3DStages.h"
#include "kyl/data/surface/volume/ContourMirror_internal.h"
#include "kyl/data/surface/volume/FindSurface_internal.h"
#include "kyl/data/surface/volume/GPolyVolum.h"
#include "kyl/foundation/Algorithm.h"
#include "kyl/foundation/DebugToolsManager.h"

namespace kyl::Algo::Reconstruction {

using namespace BorderImprovementHelper;
using Data::Primitive::GContHole;
using Data::Primitive::GEdge;
using Data::Surface::ContourMirror;
using Data::Surface::GPolyCont;
using Data::Surface::FindSurface_internal::Block;
using ExitCode = BorderImprovement::ExitCode;

namespace {

// Equal bounds are accepted, as in {2, 2}; {-1, 2} and {3, 2} are not.
bool IsInvalid(const std::array<double, 2>& band) { return band[0] < 0.0 || band[0] > band[1]; }

// Puts the points farthest from the mesh first, and that order then also holds for the insertions
// in Run and the search in FindSeeds. The stable sort leaves points of equal distance in the order
// they were found. The thinning gets twice the mean spacing as its distance, and the largest
// number of points.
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
    // Reached only when no insertion touched the contour. The points come in their chosen order,
    // and the first whose triangle is still in the mirror and yields vertices decides alone.
    for (const NonRepresentedPoint& point : points) {
        const auto under = mirror.ContourTriangles.find(point.Triangle);
        if (under == mirror.ContourTriangles.end()) continue;  // it went with its whole piece
        if (auto seeds = GetVerticesFromWhichToContinue({under->second}); !seeds.empty()) return seeds;
    }
    return {};
}

// The triangles around the vertex where a hole's edge starts, but for the largest fan between two holes.
std::vector<GContTri*> LesserFansAt(const GEdge& onHole) {
    // The walk has to begin at an edge on a hole: that opens the first fan, without which back()
    // would have nothing to add to. Each further hole edge begins another fan.
    std::vector<std::vector<GContTri*>> fans;
    onHole.TurnAround([&](const GEdge& e) {
        if (e.IsHoleEdge())
            fans.emplace_back();
        else
            fans.back().push_back(e.GetParentTriangle());
    });
    // A vertex with a single fan is left with nothing, so ordinary border vertices cost no
    // triangles. Fans of 5, 2 and 1 triangles give the 3 of the smaller two; among equally large
    // ones the first is kept.
    fans.erase(std::ranges::max_element(fans, {}, &std::vector<GContTri*>::size));
    std::vector<GContTri*> lesser;
    for (const auto& fan : fans) lesser.insert(lesser.end(), fan.begin(), fan.end());
    return lesser;
}

// Openings that didn't close again may touch each other at a vertex. Joining them may pinch the next one.
void RemovePinches(GPolyCont& contour) {
    // Removing triangles makes new borders, which may meet at another vertex, so the holes are
    // searched again until a round finds nothing. The loop ends because the contour has finitely
    // many triangles.
    for (;;) {  // each round takes triangles away
        std::vector<GContTri*> lesser;
        for (const GContHole& hole : contour.GetHoleTable()) {
            // Walks each hole by its number of edges, following Next from the first one. Triangles
            // are only collected here, since removing them would change the holes during the walk.
            const GEdge* e = hole.GetFirst();
            for (int left = hole.GetNumber(); left > 0; --left, e = e->Next())
                if (e == Block(e->Vertex).GetChainElm())  // once for each vertex
                    std::ranges::copy(LesserFansAt(*e), std::back_inserter(lesser));
        }
        if (lesser.empty()) return;
        // A triangle can lie in the lesser fans of several of its vertices but must be removed
        // only once. Sorting brings its repeats together for unique, and going by table index
        // rather than address keeps the order of removal repeatable.
        std::ranges::sort(lesser, {}, &GContTri::TableIndex);
        lesser.erase(std::unique(lesser.begin(), lesser.end()), lesser.end());
        for (GContTri* const t : lesser) GContHole::RemoveTriangle(t, contour);
    }
}

// Extends the contour from the given vertices and then cleans up after it. The pinches have to go
// before the assertion, which demands that each point be manifold. The flag and the list of open
// vertices are filled by the call but not used here.
void Grow(GPolyCont& contour, const std::vector<TetraVertex*>& vertices, const GPolyCont::ExtractionOptions& options) {
    GPolyCont::SeedSet seeds;
    for (TetraVertex* const v : vertices) seeds.insert(v);
    bool isExtended = false;
    std::vector<TetraVertex*> leftOpen;
    General::ThermProgress unseen(nullptr, 1.0);
    contour.ExtendContour_New(seeds, isExtended, leftOpen, options, unseen);
    RemovePinches(contour);
    assert(contour.CheckAllPointsManifold());
}

// Inserts the chosen points into the volume, which updates the contour along with it, and then
// grows the contour from the places that were touched. The work is changed in place: the checks up
// to the choice of points come before any insertion, but a failure after that leaves the
// insertions in it.
Result<BorderImprovement::Output, ExitCode> Run(const BorderImprovement::Input& iParam, Mesh3D_internal& work) {
    if (IsInvalid(iParam.DistanceFactors)) return {{}, ExitCode::InvalidDistanceFactors};
    // The mirror needs both a contour and a volume; without either, or without triangles in it,
    // there is no border to improve.
    const ContourMirror* const mirror = work.Contour && work.Volume ? ContourMirror::Of(*work.Contour) : nullptr;
    if (!mirror || mirror->Mesh.Triangles.empty()) return {{}, ExitCode::EmptyMesh};
    if (iParam.Cloud.IsEmpty()) return {{}, ExitCode::EmptyCloud};

    const std::vector<NonRepresentedPoint> points = ChoosePoints(iParam, work);
    // Finding nothing to add is a success with both counts at zero, and the mesh stays as it was.
    if (points.empty()) return {{}, ExitCode::Success};

    DumpTetraVertices(*work.Volume);
    BorderImprovement::Output counts;
    std::set<GContTri*> touched;
    for (const NonRepresentedPoint& point : points) {
        // A zero vector means that the point has no direction, which is handed on as null.
        const GVector3* const direction = point.Direction.equals(GVector3()) ? nullptr : &point.Direction;
        // The same set goes into every call, so it gathers the touched triangles of all the points
        // for FindSeeds.
        const int answer = work.Volume->InsertNewPointUpdateGPolyCont(point.Point, 0.0, 0.0, 0.0, direction, nullptr,
                                                                      nullptr, work.Contour.get(), &touched);
        // Any answer other than Inserted counts as not inserted, and the loop goes on: one refused
        // point doesn't stop the rest.
        ++(answer == GPolyVolum::Inserted ? counts.NbInsertedPoints : counts.NbNotInsertedPoints);
    }
    DebugTool::DebugToolsManager::GetInstance().Log().LogFormatted(
        Log::Verbosity::Progress, " {} points could not be inserted in the tetrahedrization",
        counts.NbNotInsertedPoints);
    DumpTetraVertices(*work.Volume);

    // Has to wait until the last insertion, so that the new vertices are covered too, and comes
    // before the seeds are chosen and the contour grows.
    UpdateTheBLinfoForAllVertices(work.Volume.get());
    const std::vector<TetraVertex*> seeds = FindSeeds(touched, points, *mirror);
    DumpTetraVertices(seeds);
    // Points may already be in the volume here, though the counts returned with this code are
    // zero.
    if (seeds.empty()) return {{}, ExitCode::NoVertexToContinue};
    Grow(*work.Contour, seeds, iParam.ExtractionOptions);
    if (DebugTool::Dump().IsActivated())
        DebugTool::Dump().Mesh("MeshAfterBorderImprovement", GPolyhedron(*work.Contour));
    return {counts, ExitCode::Success};
}

// The new triangles are larger than those around, and the outermost points can't have complete fans.
GPolyCont::ExtractionOptions TolerantOptions(double longestSide) {
    GPolyCont::ExtractionOptions options{.completeFansOnly = false, .minFaceQuality = 0.3, .level = 3};
    // The limit is compared as a square: a side of 3 gives 9. Zero or less keeps the default of
    // the options.
    if (longestSide > 0.0) options.maxSquaredLength = longestSide * longestSide;
    return options;
}

// Meshes a cloud and improves the borders within the stages of the meshing, on the working mesh
// that these hand to the callback. The cloud to mesh and the cloud to take points from are
// separate inputs, and neither may be empty.
Result<BorderImprovement::MeshingOutput, ExitCode> RunWithMeshing(const BorderImprovement::MeshingInput& iParam) {
    if (IsInvalid(iParam.DistanceFactors)) return {{}, ExitCode::InvalidDistanceFactors};
    if (iParam.Cloud.IsEmpty() || iParam.Meshing.CloudOfPoints.IsEmpty()) return {{}, ExitCode::EmptyCloud};

    const GPolyCont::ExtractionOptions options = TolerantOptions(iParam.Meshing.SizeTriHole);
    // EmptyMesh stands unless the callback runs and replaces it, so a meshing that never gets
    // there can't pass for an improvement.
    Result<BorderImprovement::Output, ExitCode> improved{{}, ExitCode::EmptyMesh};
    auto [meshes, meshed] = Details::RunStages(iParam.Meshing, [&](Mesh3D_internal& work) {
        improved = Run({iParam.Cloud, options, iParam.DistanceFactors, iParam.MaxNumberOfPoints}, work);
    });
    if (meshed != Mesh3D::ExitCode::Success) return {{}, ExitCode::EmptyMesh};
    // A failed improvement gives up the finished meshes as well: the caller gets its code and an
    // empty output.
    if (improved.ExitCode != ExitCode::Success) return {{}, improved.ExitCode};
    return {{improved.Output, std::move(meshes)}, ExitCode::Success};
}

}  // namespace

Result<BorderImprovement::MeshingOutput, ExitCode> BorderImprovement::MeshAndImprove(const MeshingInput& iParam) {
    return RunAlgorithm(ExitCode::NoVertexToContinue, RunWithMeshing, iParam);
}

// Works directly on the caller's mesh, whereas MeshAndImprove builds one of its own and returns
// it.
Result<BorderImprovement::Output, ExitCode> BorderImprovement::Compute(const Input& iParam, InOut& ioParam) {
    return RunAlgorithm(ExitCode::NoVertexToContinue, Run, iParam, ioParam.Mesh3DInternal);
}

}  // namespace kyl::Algo::Reconstruction
