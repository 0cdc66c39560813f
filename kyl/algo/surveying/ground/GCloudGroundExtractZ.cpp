// The ground of an upright scene, by a slope-based filter on a grid (SelPrcGroundGrid_internal.h).
//
// The lower envelope of cones is blind to all that stands on the ground, but one stray point below it cuts a wide
// crater, noise leaves it at the underside of the points, and steep ground stands out of it. So the noise strategies go
// on: they mesh the envelope, exclude the bottoms of its craters and let the grid settle there again, until there is
// none. Then they lay it on the lowest points that aren't raised above those around, and take turns at sorting the
// points by the grid, and at moving the grid to the mean of those that are ground.
#include <algorithm>
#include <cmath>
#include <optional>

#include "kyl/algo/polish/RemeshWithCloudInterpolated.h"
#include "kyl/algo/reconstruction/constraint/MeshingOperations_internal.h"
#include "kyl/algo/surveying/ground/ExtractGroundFromCloud.h"
#include "kyl/algo/surveying/ground/GroundGridOperations_internal.h"
#include "kyl/algo/surveying/ground/GroundWalks_internal.h"
#include "kyl/algo/surveying/ground/SteepGround_internal.h"
#include "kyl/data/line/Multiline.h"
#include "kyl/data/surface/GPolyhedron.h"
#include "kyl/data/surface/OrderByPlace_internal.h"
#include "kyl/foundation/Exceptions.h"
#include "kyl/platform/Exception.h"
#include "kyl/platform/MemoryFailures_internal.h"

namespace kyl::Algo::Surveying {
namespace {

using Strategy = ExtractGroundFromCloud::GroundExtractionStrategy;
using Meshing = ExtractGroundFromCloud::MeshingStrategy;
using CraterResult = GPolyhedron::CraterResult;

constexpr int MaxCraterRounds = 1000;  // of filling what craters are left
constexpr int AveragingPasses = 4;     // no reason known

// How long the stages take, for the gauge: in microseconds, as measured.
struct StageTimes {
    StageTimes(const GCloud& cloud, double step, Meshing meshing) {
        const GVector3 extent = cloud.GetUpperPoint() - cloud.GetLowerPoint();
        const double points = double(cloud.GetNumber()), cells = extent.x * extent.y / (step * step) + 1.0;
        const double defined = std::min(points, cells);  // nodes at most
        Fill = 0.25 * points;
        FirstMesh = 0.3 * defined;
        Craters = 0.1 * defined;
        Steep = cells;
        Passes = AveragingPasses * 0.1 * points;
        LastMesh = 0.2 * defined;
        Refinement = meshing == Meshing::RefineMesh ? 60.0 * cells : 0.0;
    }
    double Share(double time) const {
        return time / (Fill + FirstMesh + Craters + Steep + Passes + LastMesh + Refinement);
    }

    double Fill, FirstMesh, Craters, Steep, Passes, LastMesh, Refinement;
};

struct Clouds {  // null where one isn't wanted
    GCloud *Grid = nullptr, *Ground = nullptr, *NonGround = nullptr, *Excluded = nullptr;
};

// Stages that return a bool give false when the mesh can't be made.
class GroundExtraction {
public:
    GroundExtraction(const GCloud& cloud, GPolyhedron& mesh, double step, double angleDegrees, Meshing meshing,
                     Thermometer* progress)
        : m_Cloud(cloud),
          m_Mesh(mesh),
          m_AngleDegrees(angleDegrees),
          m_Meshing(meshing),
          m_Progress(progress),
          m_Times(cloud, step, meshing),
          m_Root(Partition::Octree3D::ConstructVoxOcExplo3D(cloud)),
          m_FillGauge(m_Times.Share(m_Times.Fill), progress),
          m_Grid(&cloud, step, std::abs(90.0 - angleDegrees), progress ? &m_FillGauge : nullptr) {}

    short Run(Strategy strategy, const Clouds& clouds) {
        if (m_Grid.m_Nodes.empty()) return GCloud::GroundResult::NoGrid;
        m_Grid.Walk(m_Root);
        m_FillGauge.ProgressUntilMaxi();

        const bool isMeshed = strategy == Strategy::NoNoiseFilter ? TakeEnvelope(clouds) : FilterNoise(clouds);
        if (!isMeshed || m_Mesh.Triangles.size() == 0) return GCloud::GroundResult::Failed;

        if (clouds.Grid) GCloud::Swap(*clouds.Grid, ExportNodePoints(m_Grid, NodePoints::Positions).Convert());
        for (GCloud* const cloud : {clouds.Excluded, clouds.Ground, clouds.NonGround})
            if (cloud) cloud->AutoCompact();
        return GCloud::GroundResult::Done;
    }

private:
    bool TakeEnvelope(const Clouds& clouds) {
        Thermometer gauge(1.0, ThermoShare::OfRest, m_Progress);
        if (!TriangulateNodes(&gauge)) return false;
        if (clouds.Ground || clouds.NonGround || clouds.Excluded) Classify(clouds);
        return true;
    }

    bool FilterNoise(Clouds clouds) {
        if (Thermometer gauge(m_Times.Share(m_Times.FirstMesh), m_Progress);
            !Triangulate(NodePoints::DefiningPoints, &gauge))
            return false;
        if (!FillCraters()) return false;
        {
            Thermometer gauge(m_Times.Share(m_Times.Steep), m_Progress);
            FreezeDefinedNodes(m_Grid);  // only frozen nodes tell the noise, and without a crater none is yet
            LayOnSteepGround(m_Grid, m_Root, EstimateNoiseLevel(m_Grid, m_Root), &gauge);
        }

        FreezeDefinedNodes(m_Grid);
        const double noise = EstimateNoiseLevel(m_Grid, m_Root);

        GCloud ground;
        if (!clouds.Ground && m_Meshing == Meshing::RefineMesh) clouds.Ground = &ground;
        Average(noise, clouds);
        if (Thermometer gauge(m_Times.Share(m_Times.LastMesh), m_Progress); !TriangulateNodes(&gauge)) return false;
        RemoveSteepBorderTriangles(m_AngleDegrees, m_Mesh);
        return m_Meshing != Meshing::RefineMesh || Refine(*clouds.Ground, noise);
    }

    bool Triangulate(NodePoints which, Thermometer* gauge) {
        Mesh made = Reconstruction::MeshSeenAlong(GVector3::ZDir, ExportNodePoints(m_Grid, which), {.Progress = gauge});
        if (made.IsEmpty()) return false;
        GPolyhedron::Swap(m_Mesh, made.Convert());
        return true;
    }

    bool TriangulateNodes(Thermometer* gauge) {
        return Triangulate(m_Meshing == Meshing::GridMeshing ? NodePoints::Positions : NodePoints::DefiningPoints,
                           gauge);
    }

    // Inserts the points that have come to define a node since the grid was frozen.
    void InsertNewPoints(Thermometer* gauge) {
        const PointCloud points = ExportNodePoints(m_Grid, NodePoints::DefiningPointsNotFrozen);
        if (points.IsEmpty()) return;
        Mesh mesh(&m_Mesh, Data::Conversion::DontTakeOwnership{});
        Reconstruction::InsertSeenAlong(GVector3::ZDir, points, mesh, gauge);
    }

    void Exclude(const Craters& craters) {
        CollectCraterPoints(craters, m_Root, m_Grid.m_ExcludedSet);
        RemoveCraterNodes(m_Grid, craters);
        FreezeDefinedNodes(m_Grid);
    }

    bool FillCraters() {
        Thermometer gauge(m_Times.Share(m_Times.Craters), m_Progress);
        for (int round = 0; round < MaxCraterRounds; ++round) {
            Thermometer roundGauge(0.5, ThermoShare::OfRest, &gauge);  // each finds fewer craters
            Craters craters;
            const short found = m_Mesh.GroundCraterDetection(craters, m_Grid.m_AngleRad);
            if (found == CraterResult::None) break;
            Exclude(craters);
            m_Grid.Walk(m_Root, &craters);
            if (found == CraterResult::Removed)
                InsertNewPoints(&roundGauge);
            else if (!Triangulate(NodePoints::DefiningPoints, &roundGauge))
                return false;
        }
        return true;
    }

    void Average(double noise, const Clouds& clouds) {
        Thermometer gauge(m_Times.Share(m_Times.Passes), m_Progress);
        for (int pass = 1; pass <= AveragingPasses; ++pass) {
            Thermometer passGauge(1.0 / AveragingPasses, &gauge);
            Classify(pass == AveragingPasses ? clouds : Clouds(), noise, m_Progress ? &passGauge : nullptr);
            m_Grid.ComputeAverageHeight();
        }
    }

    // By the envelope, or by the surface that runs through the middle of the noise.
    void Classify(const Clouds& clouds, std::optional<double> noise = {}, Thermometer* gauge = nullptr) {
        // As the rest, the points that aren't ground include those that no octree holds.
        const bool isRest = clouds.Ground && clouds.Excluded;
        ComputeThresholdHeights(m_Grid);
        if (noise) ComputeClearances(m_Grid, *noise);
        SelPrcGroundCellExtract sorted(
            m_Cloud.GetNumber(), m_Grid,
            {.Ground = !!clouds.Ground, .Above = clouds.NonGround && !isRest, .Other = !!clouds.Excluded}, gauge);
        sorted.Walk(m_Root);

        if (clouds.Excluded) m_Cloud.PopulateFromLightSelectedComp(sorted.m_OtherTable, *clouds.Excluded);
        if (clouds.Ground) m_Cloud.PopulateFromLightSelectedComp(sorted.m_GroundTable, *clouds.Ground);
        if (!clouds.NonGround) return;
        if (isRest) {
            *clouds.NonGround = m_Cloud;
            *clouds.NonGround -= *clouds.Excluded;
            *clouds.NonGround -= *clouds.Ground;
        } else {
            m_Cloud.PopulateFromLightSelectedComp(sorted.m_AboveTable, *clouds.NonGround);
        }
    }

    bool Refine(GCloud& ground, double noise) {
        // The noise of exact points is their rounding. To follow that would take several triangles for each of them.
        const double deviation = noise > 0.0 ? std::max(noise, m_Grid.m_Step / 100.0) : m_Grid.m_Step / 10.0;
        using Remesh = Polish::RemeshWithCloudInterpolated;
        Thermometer gauge(m_Times.Share(m_Times.Refinement), m_Progress);
        GPolyhedron::Swap(m_Mesh, *Data::Surface::Details::OrderedByPlace(m_Mesh));
        const PointCloud points(&ground, Data::Conversion::DontTakeOwnership{});
        Mesh mesh(&m_Mesh, Data::Conversion::DontTakeOwnership{});
        Remesh::InOut inOut{mesh};
        const Remesh::ExitCode code =
            Remesh::Compute({.Cloud = points,
                             .DeviationError = deviation,
                             .MinimalTriangleSize = std::max(m_Grid.m_Step / 5.0, 5.0 * deviation),
                             .DistanceWrongPoint = m_Grid.m_Step,
                             .MoveFreeBorders = true,
                             .ReorganizeOnSharpEdges = true,
                             .ProgressBar = &gauge},
                            inOut);
        if (gauge.IsStopRequested()) throw Exception::E_Escape();
        return code == Remesh::ExitCode::Success;
    }

    const GCloud& m_Cloud;
    GPolyhedron& m_Mesh;
    const double m_AngleDegrees;
    const Meshing m_Meshing;
    Thermometer* const m_Progress;
    const StageTimes m_Times;
    const VoxOcExplo3D m_Root;
    Thermometer m_FillGauge;
    SelPrcGroundGrid m_Grid;
};

}  // namespace
}  // namespace kyl::Algo::Surveying

namespace kyl::Data::Cloud {

short GCloud::GroundExtractZ(GCloud* gridCloud, GCloud* groundCloud, GCloud* nonGroundCloud, GCloud* excludedCloud,
                             GPolyhedron& mesh, double step, double angleDegrees,
                             unsigned short groundExtractionStrategy, unsigned short meshingStrategy,
                             Thermometer* progress) const try {
    using namespace Algo::Surveying;
    if (GetNumber() == 0) return GroundResult::Failed;
    const StepsInMemory steps;
    const auto result =
        GroundExtraction(*this, mesh, step, angleDegrees, Meshing(meshingStrategy), progress)
            .Run(Strategy(groundExtractionStrategy), {gridCloud, groundCloud, nonGroundCloud, excludedCloud});
    steps.ThrowIfOneFailed();
    return result;
} catch (const Exception::E_Escape&) {
    throw;
} catch (const Exception::E_TbbTasksCancelled&) {
    throw;
} catch (...) {
    HandleException();
    return GroundResult::GridFailed;
}

}  // namespace kyl::Data::Cloud
