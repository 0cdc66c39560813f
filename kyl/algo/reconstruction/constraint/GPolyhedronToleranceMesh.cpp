// Greedy insertion into a curved mesh: a point goes in (AddPointVoro3D) only if the mesh, as it is by then, is farther
// from it than the tolerance. So the mesh gains detail where the points ask for it. Points come in random order, or
// from coarse to fine: in their own order each insertion would rework a long fan.
#include <algorithm>
#include <cmath>
#include <cstdint>
#include <memory>
#include <numeric>
#include <optional>

#include "kyl/algo/fusion/MergeMeshes.h"
#include "kyl/algo/reconstruction/constraint/MeshPointsAlongDirection_internal.h"
#include "kyl/data/cloud/CloudOctree_internal.h"
#include "kyl/data/cloud/CloudRange.h"
#include "kyl/data/cloud/GCloud.h"
#include "kyl/data/cloud/ScanFeature.h"
#include "kyl/data/line/GMultiLine.h"
#include "kyl/data/primitive/TriangleFeet_internal.h"
#include "kyl/data/surface/attribute/CarriedData_internal.h"
#include "kyl/data/surface/edit/LocalEdits_internal.h"
#include "kyl/data/surface/GPolyhedron.h"
#include "kyl/data/surface/GPolyhedron2.h"
#include "kyl/data/surface/insertion/FillContourHoles_internal.h"
#include "kyl/data/surface/insertion/SplitAtPoints_internal.h"
#include "kyl/data/surface/MeshEdit.h"
#include "kyl/data/surface/MeshOperations_internal.h"
#include "kyl/data/surface/TriangleLinks_internal.h"
#include "kyl/foundation/Exceptions.h"
#include "kyl/math/geometry/Distance.h"
#include "kyl/partition/CoarseToFine_internal.h"
#include "kyl/partition/selection/PointTests_internal.h"
#include "kyl/partition/triangle/TriangleSearchOctree.h"
#include "kyl/partition/VoxBaseMulti.h"
#include "kyl/platform/MemoryFailures_internal.h"
#include "kyl/platform/Progress.h"

namespace kyl::Data::Surface {

using General::ThermProgress;
using Math::Utility::s_AbsoluteAccuracySquare;
using Primitive::TriangleSearchOctree;
using BorderMode = GPolyhedron::BorderMode;
using Location = Triangle::Location;
using Voro3D = GPolyhedron::Voro3D;

namespace {

constexpr double NoLimit = 1e30;  // of a squared distance
// Cosines between the normals of triangles that are made anew together, see AddPointVoro3D.
constexpr double LineAngleLimit = 0.866;           // 30 degrees: lines spare the creases of the mesh
constexpr double WideAngleLimit = double(0.001f);  // just under 90 degrees
constexpr double FlatAngleLimit = 0.999999;        // points that lie on the mesh must not change its shape

// Whether a triangle, and the one across the edge if there is any, can be split at a point off the surface, so that no
// part faces away from its triangle.
bool HasPartsUpright(const Triangle& t, int edge, const GPointDouble& p) {
    const auto isUpright = [&p](const Triangle& each, int split) {
        const GVector3 normal = each.GetNormal(0);
        for (int k = 0; k < 3; ++k) {
            const GPointDouble &a = each.Corner(k), &b = each.Corner(Primitive::NextCorner(k));
            if (k != split && !(Dot(Cross(b - a, p - a), normal) > 0.0)) return false;
        }
        return true;
    };
    const int back = edge < 0 ? -1 : EdgeBack(t, edge);
    return isUpright(t, edge) && (edge < 0 || (back >= 0 && isUpright(*t.Neighbor[edge], back)));
}

// An edit of the mesh by insertions, with the mesh's own octree if it has one, else with one that is built for it. That
// one has coarse cells: where thousands of slivers meet in a vertex, each lies in many leaves, and most of the time
// would go into taking them out and putting their parts back. A line across them has about as many points. It gets such
// an octree in any case, as that is made sooner than the mesh's own is kept up, which goes.
//
// Lines whose points are vertices already have nothing to insert, and no octree is made for them.
class Insertions {
public:
    struct Rules {
        double MinimumSquare = 0.0, MaximumSquare = NoLimit, BorderDistance = 0.0;
        short Border = BorderMode::Never;
        int Reorganise = 0;
        double AngleLimit = 0.0;
        bool MaySplit = false;  // see SplitAt
    };

    explicit Insertions(GPolyhedron& mesh, Thermometer* progress = nullptr) : Insertions(mesh, progress, {}, false) {}
    // With "areAll", no other points will come.
    Insertions(GPolyhedron& mesh, Thermometer* progress, const std::vector<GPointDouble>& linePoints, bool areAll)
        : m_Mesh(mesh) {
        GPolyhedron2::CheckInvertPolyTri(mesh);  // files may have triangles turned over
        if (areAll && mesh.GetOptimStructState() == GPolyhedron::OptimStructState::None &&
            AreVertices(linePoints, mesh)) {
            m_Edit.emplace(mesh, MeshEdit::Octree::Drop);
            return;
        }
        const bool cutsSlivers = IsOctreeSoonerMadeAnew(mesh, linePoints.size()) &&
                                 IsOctreeSoonerMadeAnew(mesh, CountWithoutVertex(linePoints, mesh));
        if (cutsSlivers)
            m_Edit.emplace(mesh, MeshEdit::Octree::Drop);
        else
            m_Search = m_Edit.emplace(mesh, Collection::Span<Triangle* const>()).BorrowOctree();
        if (m_Search) return;
        m_Built = std::make_unique<TriangleSearchOctree>(TriangleSearchOctree::Cells::Coarse);
        m_Built->Init(mesh, progress, nullptr);
        m_Search = m_Built.get();
    }

    TriangleSearchOctree* GetSearch() const { return m_Search; }  // null when there is nothing to insert
    int Insert(const GPointDouble& p, const Rules& rules) {
        if (!p.IsValid()) return Voro3D::NotFound;
        MeshVertex v(p);
        return InsertNearby(m_Mesh, v,
                            {.MinimumSquare = rules.MinimumSquare,
                             .MaximumSquare = rules.MaximumSquare,
                             .BorderDistance = rules.BorderDistance,
                             .Search = m_Search,
                             .Border = rules.Border,
                             .Reorganise = rules.Reorganise,
                             .AngleLimit = rules.AngleLimit});
    }

    // For a point that no view of its surroundings suits, as on or above a sharp crease: the edge or the triangle under
    // it is just split. False when that would fold the surface.
    bool SplitAt(const GPointDouble& p) {
        const auto [t, where, distance] = NearestTriangleTo(*m_Search, p, std::sqrt(NoLimit));
        if (!t || t->FindVertexIndexAt(p) >= 0) return false;
        int edge = -1;
        if (distance > s_AbsoluteAccuracySquare) {
            edge = where;
            if (edge >= Location::FirstCorner || !HasPartsUpright(*t, edge, p)) return false;
        }
        double least = s_AbsoluteAccuracySquare;
        for (int k = 0; k < 3; ++k) {
            const double square =
                Math::Distance::SquareDistPtLine3D(p, t->Corner(k), t->Corner(Primitive::NextCorner(k)));
            if (square < least) least = square, edge = k;
        }
        if (edge >= 0 && t->Neighbor[edge] && EdgeBack(*t, edge) < 0) return false;
        auto* const v = new MeshVertex(p);
        m_Mesh.Vertices.RecordNewElm(v);
        TrackedMesh tracked(m_Mesh, m_Search);
        if (edge < 0)
            FanFromCorners(tracked, t, *v);
        else
            SplitEdge(tracked, t, edge, *v);
        return true;
    }

private:
    static std::size_t CountWithoutVertex(const std::vector<GPointDouble>& points, const GPolyhedron& mesh) {
        return std::size_t(std::ranges::count(FindVerticesAt(points, mesh), nullptr));
    }

    GPolyhedron& m_Mesh;
    std::optional<MeshEdit> m_Edit;
    TriangleSearchOctree* m_Search = nullptr;
    std::unique_ptr<TriangleSearchOctree> m_Built;
};

// ---- Choosing the points of a cloud that refine a mesh

struct Choice {
    double MinimumDistance = 0.0, MaximumDistance = 0.0, MaximumSquare = 0.0;
    short Border = BorderMode::Never;
    bool TestsPlace = false;  // against the maximum distance and the border
    bool TestsScanDirection = false;
    double FarthestSquare = -1.0;  // of the points whose place was tested so far

    bool Takes(const Cloud::PointInfo& point, const GPointDouble& p, TriangleSearchOctree& search) {
        if (!TestsPlace && !TestsScanDirection && MinimumDistance <= 0.0) return true;
        const auto [t, where, square] = NearestTriangleTo(search, p, MaximumDistance);
        if (MinimumDistance > 0.0 && (!t || square <= MinimumDistance * MinimumDistance)) return false;
        if (TestsPlace) {
            if (!t || square > MaximumSquare) return false;
            if (square < s_AbsoluteAccuracySquare && where >= Location::FirstCorner) return false;
            FarthestSquare = std::max(FarthestSquare, square);
            if (Border == BorderMode::Never && IsAtBorder(*t, where)) return false;
            if (Border == BorderMode::OnlyGrow && !IsAtBorder(*t, where)) return false;
        }
        if (!TestsScanDirection || !t) return true;
        const GVector3 scanned =
            Cloud::GCloudSubset::GetScanningDirectionOfPoint(point, true, Cloud::ScanFeatureStorage::None);
        return !(Dot(scanned, t->GetNormal(0)) < 0.0);
    }

    static bool IsAtBorder(const Triangle& t, int where) {
        if (where < Location::FirstCorner) return where >= 0 && !t.Neighbor[where];
        return t.IsOnFreeBorder(unsigned(where - Location::FirstCorner)) != Triangle::FreeBorder::None;
    }
};

// From coarse to fine; "sparse" looks at one point for each cube of the spacing.
std::vector<GPointDouble> ChoosePoints(const GCloud& cloud, double spacing, bool sparse, Choice& choice,
                                       TriangleSearchOctree& search, Thermometer* progress) {
    using namespace Partition::Octree3D;
    const double cell = spacing != 0.0 ? spacing : std::min(cloud.GetMaxDimension() / 200.0, 0.001);
    std::unique_ptr<VoxBaseMulti> octree;
    {
        Thermometer building(0.2, progress);
        octree.reset(CreateOctree(
            cloud, {.Leaf = cell, .Flags = Data::Cloud::CloudCore::OctreeFlag::NearCentroid, .Progress = &building}));
    }
    if (!octree) throw Exception::ImpossibleOperation();

    ThermProgress steps(progress, double(cloud.GetNumber()));
    std::vector<GPointDouble> chosen;
    for (auto at = CoarseToFine(octree.get(), {.AllPoints = !sparse}); !at.IsAtEnd(); at.Next()) {
        const Cloud::PointInfo& point = at.GetCurrent();
        const GPointDouble p = Partition::Selection::WorldPoint(point.Point, point.Subset);
        if (p.IsValid() && choice.Takes(point, p, search)) chosen.push_back(p);
        steps.Progress(1.0, ProgressMode::Increment);
    }
    return chosen;
}

}  // namespace

bool WeldAnew(GPolyhedron& mesh, Thermometer* progress) {
    using Algo::Fusion::MergeMeshes;
    Mesh handle(&mesh, Conversion::DontTakeOwnership());
    Thermometer merging(1.0, progress);
    auto [merged, code] = MergeMeshes::Compute({.MeshToMerge = {handle}, .ProgressBar = &merging});
    if (code != MergeMeshes::ExitCode::Success) return false;
    mesh.Clear();
    handle.AddMesh(std::move(merged.Meshes), /*orient=*/false, nullptr);
    return true;
}

void GPolyhedron::Tolerance3DMeshContour(GCloud* cloud, GPolyhedron& mesh,
                                         const Collection::TableSimpleOf<Line::GMultiLine>* lines, double tolerance,
                                         short edgeSplitMode, short options, short zoneMode, short cleanUp,
                                         short interleave, double angleLimit, Thermometer* progress,
                                         std::vector<GPointDouble>* refused) {
    const StepsInMemory inMemory;
    const ScopeBase carried = KeepCarriedData(mesh);
    std::vector<GPointDouble> cloudPoints, linePoints;
    if (cloud) {
        const PointCloud handle(cloud, Conversion::DontTakeOwnership());
        for (const auto& p : handle) cloudPoints.push_back(p);
    }
    Line::GMultiLine::MultiLineList contours = lines ? *lines : Line::GMultiLine::MultiLineList();
    for (const Line::GMultiLine* const line : contours)
        for (const auto* const v : line->GetVertices()) linePoints.push_back(v->Position);
    Shuffle(cloudPoints);
    Shuffle(linePoints);

    Insertions::Rules ofCloud{.MinimumSquare = tolerance * tolerance, .AngleLimit = angleLimit};
    Insertions::Rules ofLines{.AngleLimit = angleLimit != 0.0 ? angleLimit : LineAngleLimit, .MaySplit = true};
    if (interleave) {
        ofCloud.Border = options & ToleranceCloudGrowsBorders ? BorderMode::Grow : BorderMode::Never;
        ofLines.Border = options & ToleranceLinesGrowBorders ? BorderMode::Grow : BorderMode::SplitEdges;
        ofLines.BorderDistance = NoLimit;
    }
    {
        Insertions insertions(mesh, nullptr, linePoints, cloudPoints.empty() && !refused);
        ThermProgress steps(progress, double(cloudPoints.size() + linePoints.size()));
        const auto insert = [&](const GPointDouble& p, const Insertions::Rules& rules) {
            int code = insertions.Insert(p, rules);
            const bool lacksView =
                code == Voro3D::NoRegion || code == Voro3D::NotUnderneath || code == Voro3D::OnTwoEdges;
            if (lacksView && rules.MaySplit && insertions.SplitAt(p)) code = Voro3D::Done;
            if (refused && code != Voro3D::Done && code != Voro3D::AtVertex && code != Voro3D::NotAtBorder)
                refused->push_back(p);
            steps.Progress(1.0, ProgressMode::Increment);
        };
        std::size_t next = 0;  // of the cloud's points
        for (std::size_t i = 0; i < linePoints.size() && insertions.GetSearch(); ++i) {
            if (interleave && i > 0 && next < cloudPoints.size()) insert(cloudPoints[next++], ofCloud);
            insert(linePoints[i], ofLines);
        }
        if (!linePoints.empty())
            Details::FillContourHoles(mesh, contours, nullptr, insertions.GetSearch(), edgeSplitMode,
                                      options & ToleranceVertexPassMask,
                                      zoneMode == ContourZone::Number ? short(ContourZone::None) : zoneMode, progress);
        while (next < cloudPoints.size()) insert(cloudPoints[next++], ofCloud);
    }

    if (zoneMode == ContourZone::Number) {
        mesh.OptimStruct(Operation::Delete, WaitMode::Wait);
        mesh.MarkContourTriangles_Private(ZoneMarking::Number);
    } else if (cleanUp && zoneMode != ContourZone::None) {
        RemoveFrameAndMarkedTriangles(mesh, /*withZone=*/1, nullptr);
    }
    inMemory.ThrowIfOneFailed();
}

int GPolyhedron::Tolerance3DMesh(const GCloud& cloud, double spacing, double maximumDistance, double borderDistance,
                                 short reorganise, short borderMode, short sparse, short, unsigned short passes,
                                 GPolyhedron& mesh, Thermometer* progress, char*, double minimumDistance,
                                 bool checkScanDirection) try {
    if (cloud.GetNumber() == 0) return ToleranceMeshDone;
    const StepsInMemory inMemory;
    const ScopeBase carried = KeepCarriedData(mesh);
    Choice choice{.MinimumDistance = minimumDistance,
                  .MaximumDistance = maximumDistance,
                  .MaximumSquare = maximumDistance >= 1e15 ? NoLimit : maximumDistance * maximumDistance,
                  .Border = borderMode,
                  .TestsPlace = borderMode != BorderMode::Grow || mesh.GetMaxDimension() > maximumDistance,
                  .TestsScanDirection = checkScanDirection};

    Thermometer stage(0.05, progress);
    Insertions insertions(mesh, &stage);
    stage.ReInitChild(0.35, ThermoShare::OfWhole);
    const std::vector<GPointDouble> points =
        ChoosePoints(cloud, spacing, sparse, choice, *insertions.GetSearch(), &stage);

    stage.ReInitChild(1.0, ThermoShare::OfRest);
    const bool allLieOnMesh = choice.FarthestSquare >= 0.0 && choice.FarthestSquare < s_AbsoluteAccuracySquare;
    const Insertions::Rules rules{spacing * spacing, choice.MaximumSquare,
                                  borderDistance,    borderMode,
                                  reorganise,        allLieOnMesh ? FlatAngleLimit : WideAngleLimit};
    ThermProgress steps(&stage, double(passes) * double(points.size()));
    for (unsigned pass = 0; pass < passes; ++pass) {
        for (const GPointDouble& p : points) {
            insertions.Insert(p, rules);
            steps.Progress(1.0, ProgressMode::Increment);
        }
    }
    inMemory.ThrowIfOneFailed();
    return ToleranceMeshDone;
} catch (...) {
    HandleException();
    return WeldAnew(mesh, progress) ? ToleranceMeshRebuilt : ToleranceMeshBroken;
}

}  // namespace kyl::Data::Surface
