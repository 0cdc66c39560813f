// A round evens the mesh out, pulls it onto the cloud, smooths away what is no more than the cloud's noise, and halves
// the edges that still bend too much. Vertices without such an edge are done, and the points around them leave the
// cloud: so later rounds work only where the detail is, and the last one is that which keeps no point. Smoothing takes
// some of the shape along each time, and new vertices lie on curves: so at the end, all are pulled onto the cloud
// once more.
#include "kyl/algo/deformation/refine/RefineRounds_internal.h"

#include <algorithm>
#include <array>
#include <cmath>
#include <memory>
#include <optional>
#include <unordered_set>

#include "kyl/algo/deformation/refine/PartInWork_internal.h"
#include "kyl/algo/deformation/refine/RefinePreparation_internal.h"
#include "kyl/algo/polish/reorganize/EdgeMarks_internal.h"
#include "kyl/algo/polish/reorganize/ReorganizeAlgo.h"
#include "kyl/algo/polish/smoothing/MeshSmoothing_internal.h"
#include "kyl/algo/polish/smoothing/OldMeshSmoothing_internal.h"
#include "kyl/data/cloud/GCloud.h"
#include "kyl/data/cloud/PointCloud.h"
#include "kyl/data/cloud/query/CloudToolbox.h"
#include "kyl/data/primitive/TriangleFeet_internal.h"
#include "kyl/data/surface/GPolyhedron2.h"
#include "kyl/data/surface/repair/CrossingSearch_internal.h"
#include "kyl/data/surface/repair/HarmJudge_internal.h"
#include "kyl/data/surface/RestoreMesh_internal.h"
#include "kyl/data/surface/ScratchOf.h"
#include "kyl/data/surface/TriangleLinks_internal.h"
#include "kyl/data/surface/WorkOnMesh_internal.h"
#include "kyl/foundation/Algorithm.h"
#include "kyl/foundation/DebugToolsManager.h"
#include "kyl/foundation/Dump.h"
#include "kyl/foundation/Logger.h"
#include "kyl/foundation/ThrowIfStopped_internal.h"
#include "kyl/math/Scalars_internal.h"
#include "kyl/partition/triangle/TriangleSearchOctree.h"
#include "kyl/platform/Progress.h"

namespace kyl::Algo::Deformation::Refinement {
namespace {

constexpr int EnoughForNoise = 100;  // points
constexpr int LastPulls = 2;         // more bring little
constexpr double LastPullShare = 0.05;
constexpr double SharpAngle = 40.0 * Degree;  // noise seldom bends edges so far, and chamfers do

struct Shares {  // of the progress
    double Smoothing, Projection, LateSmoothing;
};
constexpr std::array<Shares, 8> RoundShares{{{0.01, 0.1, 0.01},
                                             {0.01, 0.1, 0.01},
                                             {0.02, 0.1, 0.02},
                                             {0.02, 0.1, 0.06},
                                             {0.01, 0.05, 0.02},
                                             {0.01, 0.01, 0.01},
                                             {0.01, 0.01, 0.01},
                                             {0.01, 0.01, 0.01}}};

class Rounds {
public:
    Rounds(Mesh& mesh, const Mesh& initial, const Settings& settings, const std::vector<bool>& stays, Steps& steps)
        : m_Mesh(mesh),
          m_Initial(initial),
          m_In(settings),
          m_Stays(stays),
          m_Steps(steps),
          m_Progress(settings.ProgressBar, settings.KeepsSharpEdges ? 110 : 100) {}

    void Run(const GCloud* cloud) {
        if (cloud) OrientAlike();
        m_Steps.Begin();
        Advance();
        if (cloud) Refine(*cloud);
        m_Steps.End();
        if (m_In.KeepsSharpEdges) Reorganize();
        m_Progress.Progress(0, ProgressMode::Increment);  // a stop in the last step is a stop too
    }

private:
    void Restore() {
        GPolyhedron& mesh = m_Mesh.Convert();
        {  // what is restored in its place must have no records of the spoilt round
            const Data::Surface::ScratchClaim<Triangle> ofTriangles(mesh);
            const Data::Surface::ScratchClaim<MeshVertex> ofVertices(mesh);
        }
        Data::Surface::Details::RestoreMesh(mesh, m_Initial.Convert());
    }

    // Files may have triangles turned over, and splits would open the surface there.
    void OrientAlike() { Data::Surface::GPolyhedron2::CheckInvertPolyTri(m_Mesh.Convert()); }

    // Also notices a stop that the smoothing has only reported.
    void Advance() { m_Progress.Progress(1, ProgressMode::Increment); }

    void Refine(const GCloud& cloud) {
        m_Cloud = &cloud;
        cloud.GetOctree(/*create=*/true);
        m_AverageEdge = KylRefine::GetAverageEdgLen(m_Mesh.Convert());
        m_Distance = DistanceOfPoints(m_In, m_AverageEdge);
        std::unique_ptr<GCloud> left = FirstRound(cloud, /*grows=*/m_In.Borders == KylRefine::GrowingBorders);
        if (!left) {  // once more from the mesh as it came, whose borders now only move
            Restore();
            OrientAlike();
            m_Steps.Begin();
            left = FirstRound(cloud, /*grows=*/false);
        }
        for (std::size_t round = 1; round < RoundShares.size() && left->GetNumber() > 0; ++round)
            left = LaterRound(*left, round);
        if (m_Resting.size() < m_Mesh.GetVertexCount())
            for (int pull = 0; pull < LastPulls; ++pull) Settle();
    }

    std::unique_ptr<GCloud> FirstRound(const GCloud& cloud, bool grows) {
        // Unused ones are soon deleted, and new vertices may get their addresses.
        const auto noteIfUsed = [](std::unordered_set<const MeshVertex*>& vertices, const MeshVertex& v) {
            if (v.TriUsing) vertices.insert(&v);
        };
        if (!m_In.MoveNonCoveredVertices) m_Steps.UnselectFar(cloud, m_Distance);
        m_Staying.clear();
        for (std::uint32_t i = 0; i < m_Stays.size(); ++i) {
            if (!m_Stays[i]) continue;
            noteIfUsed(m_Staying, m_Mesh.GetVertex(i));
            m_Steps.Unselect(m_Mesh.GetVertex(i));
        }
        KeepEdgesBetweenStaying();
        m_Resting.clear();
        for (const MeshVertex* const v : m_Mesh.GetVertices())
            if (!v->GetAttribSelect()) noteIfUsed(m_Resting, *v);
        Advance();
        return Round(cloud, 0, grows);
    }

    // Mostly only a few places are left to refine.
    std::unique_ptr<GCloud> LaterRound(GCloud& cloud, std::size_t round) {
        const auto part = m_In.WorkOnSelection || !m_Steps.MovesSelectedOnly() ? nullptr : TakePart(cloud);
        std::unique_ptr<GCloud> left = Round(cloud, round, /*grows=*/false);
        if (part && !part->PutBack()) throw Exception::ImpossibleOperation();
        return left;
    }

    // Points beside it go, too: without their own triangles, they would pull the nearest of the others, such as the far
    // side of a wall.
    std::unique_ptr<PartInWork> TakePart(GCloud& cloud) {
        GPolyhedron& mesh = m_Mesh.Convert();
        Data::Primitive::TriangleSearchOctree octree(mesh, nullptr);
        auto part = PartInWork::TakeSelected(mesh, m_In.Reach, m_In.MaxTriangles);
        if (part)
            DropPoints({.Cloud = &cloud,
                        .Poly = &mesh,
                        .Search = &octree,
                        .RejectBorderPoints = false,
                        .DistanceMax = m_Distance,
                        .CosAngleMax = m_In.CosAngleMax},
                       cloud, [&](const Triangle& t) { return !mesh.Triangles.IsPresent(&t); });
        return part;
    }

    void Settle() {
        GPolyhedron& mesh = m_Mesh.Convert();
        mesh.SetAttribFreeEdge();
        Data::Primitive::TriangleSearchOctree octree(mesh, nullptr);
        Thermometer progress(LastPullShare, m_In.ProgressBar);
        const bool areBordersFixed = m_In.Borders == KylRefine::FixedBorders;
        Refinement::Settle({.Cloud = &m_OnMesh,
                            .Poly = &mesh,
                            .Search = &octree,
                            .RejectBorderPoints = true,
                            .DistanceMax = m_Distance,
                            .CosAngleMax = m_In.CosAngleMax,
                            .Progress = &progress},
                           [&](const MeshVertex& v) {
                               return !m_Resting.contains(&v) && !(areBordersFixed && v.GetAttribFreeEdge());
                           });
    }

    // What fits stays as it is: no step flips them.
    void KeepEdgesBetweenStaying() {
        m_KeptEdges.reset();
        if (m_Staying.empty()) return;
        m_KeptEdges.emplace(m_Mesh.Convert());
        m_KeptEdges->MarkWhere([&](const Triangle& t, int edge, int) {
            return m_Staying.contains(t.Vertex[edge]) &&
                   m_Staying.contains(t.Vertex[Data::Primitive::NextCorner(edge)]);
        });
    }

    // Gives the points for the next one; null when growing the borders has spoilt the mesh.
    std::unique_ptr<GCloud> Round(const GCloud& cloud, std::size_t round, bool grows) {
        const bool isFirst = round == 0;
        Smooth(isFirst, RoundShares[round].Smoothing);
        Advance();

        GCloud beyondBorders;
        {
            Thermometer projecting(RoundShares[round].Projection, m_In.ProgressBar);
            m_Steps.Fit(cloud, m_Distance, grows ? &beyondBorders : nullptr, isFirst ? &m_OnMesh : nullptr,
                        &projecting);
        }
        std::unique_ptr<GCloud> left(cloud.GetClone());
        double noiseSum = 0.0;
        int noiseCount = 0;
        m_Steps.RegenCloud(*left, /*keepBorder=*/grows, noiseSum, noiseCount);
        Advance();

        if (beyondBorders.GetNumber() > 0 && !GrowBorders(beyondBorders, *left)) return nullptr;
        if (!m_In.AvoidLateSmoothing)
            SmoothWithin(noiseCount > EnoughForNoise ? noiseSum / noiseCount : TypicalDistance(cloud),
                         RoundShares[round].LateSmoothing);
        ThrowIfStopped(m_In.ProgressBar);
        m_Steps.Split(*m_Cloud);
        if (m_KeptEdges) m_KeptEdges->MarkAgain();
        Advance();
        return left;
    }

    // The first time, the vertices only slide on the smooth surface through the mesh as it came. Sharp edges stay: they
    // would take along the faces beside them, also where these weren't scanned.
    void Smooth(bool isFirst, double share) {
        using Polish::MeshSmoothing;
        Thermometer progress(share, m_In.ProgressBar);
        const auto code = Polish::SmoothAsStep({.Intensity = 2,
                                                .MaxDistance = isFirst ? 0.0 : -1.0,
                                                .IsComplexSurface = isFirst,
                                                .NeighborLevel = m_In.KeepsSharpEdges ? 3 : 1,
                                                .MinTriangleAngle{(m_In.KeepsSharpEdges ? 5.0 : 30.0) * Degree},
                                                .RefineSharpEdgeAngle{{SharpAngle}},
                                                .Thermo = &progress},
                                               m_Mesh);
        if (code != MeshSmoothing::ExitCode::Success)
            DebugTool::DebugToolsManager::GetInstance().Log().LogFormatted(
                Log::Verbosity::Warning, "Smoothing should work! ErrorCode {}", unsigned(code));
        DebugTool::Dump().Mesh("afterSmoothing", m_Mesh);
    }

    // Half of the points are as near to the mesh. Where hardly any surface is done, their noise isn't known, and this
    // stands for it: it is small where only sharp edges are left to refine, which smoothing would wear down, and large
    // while the mesh is rough.
    double TypicalDistance(const GCloud& cloud) const {
        Data::Primitive::TriangleSearchOctree octree(m_Mesh.Convert(), nullptr);
        std::vector<double> squares;
        for (const GPointDouble& p : SomePointsOf(cloud)) {
            const auto near = NearestTriangleTo(octree, p, m_Distance);
            if (near.Found) squares.push_back(near.SquareDistance);
        }
        if (squares.empty()) return 0.0;
        const auto middle = squares.begin() + std::ptrdiff_t(squares.size() / 2);
        std::ranges::nth_element(squares, middle);
        return std::sqrt(*middle);
    }

    // Points beyond a border are joined to the triangles behind it, as seen along their mean normal. That takes both
    // sides of a sharp edge for one, if they are large, and would cut the corner between them off.
    int GrowBehindSharpEdges(GCloud& beyondBorders) {
        Polish::EdgeMarks marks(m_Mesh.Convert());
        marks.MarkWhere([](const Triangle& t, int edge, int) {
            const GVector3 normal = t.GetNormal(0), behind = t.Neighbor[edge]->GetNormal(0);
            return Dot(normal, behind) < std::cos(SharpAngle) * normal.Length() * behind.Length();
        });
        return m_Steps.GrowBorders(beyondBorders, m_Distance, m_AverageEdge);
    }

    // Whether the mesh is fit to go on with. One that was welded anew no longer tells what had been selected.
    bool GrowBorders(GCloud& beyondBorders, GCloud& left) {
        m_KeptEdges.reset();
        const Data::Surface::Details::HarmJudge judge(m_Mesh.Convert(), /*reach=*/0.0);
        const int result = GrowBehindSharpEdges(beyondBorders);
        if (result == GPolyhedron::ToleranceMeshBroken) return false;
        if (result == GPolyhedron::ToleranceMeshRebuilt && m_In.WorkOnSelection) return false;
        if (result == GPolyhedron::ToleranceMeshRebuilt) {  // new vertices may lie at their addresses
            m_Staying.clear();
            m_Resting.clear();
        }
        StopGauge onlyForStop(m_In.ProgressBar);
        m_Mesh.DeleteTriangles(judge.FindTwisted(m_Mesh.Convert(), &onlyForStop));  // grown through another part
        KeepEdgesBetweenStaying();
        left |= beyondBorders;
        m_OnMesh |= beyondBorders;
        Advance();
        return true;
    }

    void SmoothWithin(double displacement, double share) {
        Thermometer progress(share, m_In.ProgressBar);
        Polish::SmoothAlongNormals(m_Mesh.Convert(), /*iterations=*/3, displacement,
                                   /*flipBudget=*/m_In.KeepsSharpEdges ? 3 : -1, &progress);
    }

    void Reorganize() {
        const GPolyhedron& mesh = m_Mesh.Convert();
        const std::vector<Triangle*> triangles(mesh.Triangles.begin(), mesh.Triangles.end());
        Data::Surface::Details::CrossingSearch crossings(mesh);
        General::ThermProgress progress(m_In.ProgressBar, std::sqrt(double(triangles.size())));
        Polish::Reorganise2(mesh, {triangles}, /*maximumPasses=*/1, /*neighbourLevel=*/3, std::sin(6.0 * Degree),
                            /*updated=*/nullptr, /*onlySelected=*/true, &progress, /*direction=*/nullptr,
                            /*records=*/nullptr, &crossings);
    }

    Mesh& m_Mesh;
    const Mesh& m_Initial;
    const Settings& m_In;
    const std::vector<bool>& m_Stays;
    std::unordered_set<const MeshVertex*> m_Staying;  // only compared: some may be gone
    std::unordered_set<const MeshVertex*> m_Resting;  // these, and all others that take no part
    std::optional<Polish::EdgeMarks> m_KeptEdges;
    Steps& m_Steps;
    General::ThermProgress m_Progress;
    const GCloud* m_Cloud = nullptr;  // the whole one
    GCloud m_OnMesh;  // less what lay beyond borders, which would draw out a surface that now leans there
    double m_AverageEdge = 0.0, m_Distance = 0.0;
};

}  // namespace

void RunRounds(Mesh& mesh, const GCloud* cloud, const Mesh& initial, const Settings& settings,
               const std::vector<bool>& stays, Steps& steps) {
    Rounds(mesh, initial, settings, stays, steps).Run(cloud);
}

void RefineWhatDeviates(Mesh& mesh, const PointCloud& cloud, const Settings& settings,
                        const std::function<void(const PointCloud& cloud, const Settings& settings,
                                                 const std::vector<bool>& stays)>& refine) {
    constexpr double Spacings = 3.0;  // between sound surface and the points, some of which are missing
    const bool hasOctree = cloud.Convert().GetOctree(/*create=*/false) != nullptr;
    const PointCloud points = hasOctree ? cloud : PointCloud(GCloud(cloud.Convert()));  // else it goes with the copy
    points.Convert().GetOctree(/*create=*/true);
    Settings own = settings;
    own.Reach = 2.0 * settings.DeviationError + Spacings * CloudToolbox::ComputeMeanDistance(points);
    if (own.DistanceWrongPoint)  // edges get shorter
        own.DistanceWrongPoint = DistanceOfPoints(settings, KylRefine::GetAverageEdgLen(mesh.Convert()));
    const auto refineAll = [&](Mesh&) {
        constexpr double RefiningTime = 8.0;  // over that of the search for what fits
        // Smoothing fails at a link that leads one way only, and steps that delete its triangle leave it behind.
        for (Triangle* const t : mesh.Convert().Triangles)
            for (int k = 0; k < 3; ++k)
                if (Data::Surface::EdgeBack(*t, k) < 0) Data::Surface::CutLink(*t, k);
        ProgressStages stages(settings.ProgressBar, {1.0, RefiningTime});
        std::vector<bool> fitting = FindFittingVertices(mesh.Convert(), points.Convert(), own, stages.Next());
        Thermometer* const refining = stages.Next();
        StopGauge onlyForStop(refining);
        if (std::ranges::find(fitting, false) != fitting.end() && SplitAtRimOfScan(mesh, points.Convert(), own))
            fitting = FindFittingVertices(mesh.Convert(), points.Convert(), own, &onlyForStop);
        if (const std::optional<Slivers> slivers = FindUnfitSlivers(mesh, points.Convert(), own, fitting)) {
            Thermometer evening(0.2, ThermoShare::OfRest, refining);
            EvenOut(*slivers, mesh, &evening);
            fitting = FindFittingVertices(mesh.Convert(), points.Convert(), own, &onlyForStop);
        }
        Thermometer ofRounds(1.0, ThermoShare::OfRest, refining);
        own.ProgressBar = &ofRounds;
        refine(points, own, fitting);
        mesh.UpdateNormals();  // the last pulls have only moved vertices
        return true;
    };
    // Vertices slide in every round, with the smoothing and towards the points, so what the mesh carries is taken over
    // once, by place.
    Data::Surface::Details::WorkOn(mesh, {.Carried = Data::Surface::DuringWork::SetAside}, refineAll);
}

}  // namespace kyl::Algo::Deformation::Refinement
