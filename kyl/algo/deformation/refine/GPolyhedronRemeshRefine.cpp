// Refinement from coarse to fine. Each level halves the long edges, measures the cloud against the mesh, and moves each
// vertex along its normal by the mean deviation of the points around it, with smoothing before, between and after. So
// no level has to move a vertex by much more than the bulge of its triangles. Beside sharp edges and thin parts some
// still go too far, and are taken back at once: from a single fold, each further level would make many.
//
// Without a cloud, the mesh itself is the surface to follow. The splits lie on it, so a single level halves edges as
// often as needed, and only then smooths, within a small distance: large triangles would cut corners off.
#include <algorithm>
#include <cassert>

#include "kyl/algo/deformation/refine/RefinePasses_internal.h"
#include "kyl/algo/deformation/SubdivideMesh.h"
#include "kyl/algo/inspection/CompareCloud_internal.h"
#include "kyl/algo/inspection/GCompHelper.h"
#include "kyl/algo/polish/smoothing/MeshSmoothing.h"
#include "kyl/data/cloud/CloudRange.h"
#include "kyl/data/cloud/component/ExtraData.h"
#include "kyl/data/cloud/GCloud.h"
#include "kyl/data/extradata/CloudExtraDataTypes.h"
#include "kyl/data/primitive/TriangleFanCursor.h"
#include "kyl/data/surface/attribute/CarriedData_internal.h"
#include "kyl/data/surface/edit/LocalEdits_internal.h"
#include "kyl/data/surface/GPolyhedron.h"
#include "kyl/data/surface/MeshEdit.h"
#include "kyl/data/surface/MeshOperations_internal.h"
#include "kyl/data/surface/OrderByPlace_internal.h"
#include "kyl/data/surface/repair/HarmJudge_internal.h"
#include "kyl/data/surface/SmallMesh_internal.h"
#include "kyl/foundation/Algorithm.h"
#include "kyl/foundation/Exceptions.h"
#include "kyl/foundation/TBBHelper.h"
#include "kyl/foundation/ThrowIfStopped_internal.h"
#include "kyl/math/GSolidAngle.h"
#include "kyl/platform/Progress.h"

namespace kyl::Data::Surface {

using Policy = GPolyhedron::RemeshRefineFreeBorderPolicy;

namespace {

constexpr int MostLevels = 10;                           // each halves the edges
constexpr Unit::Radian CreaseAngle{0.451027};            // 26 degrees
constexpr Unit::Radian LeastBend{1e-4};                  // the crease angle without a cloud: splits move nothing
constexpr Unit::Radian AnyAngle{1.0471975511965978e-4};  // of the triangles that flips make
constexpr Unit::Radian WellShapedAngle{std::numbers::pi / 4.0};
constexpr double WidestFold = double(-0.999f);  // the cosine between normals that still have one between them
constexpr float NoDeviation = 1e10f;            // and above: no point lies near the vertex
constexpr float RefusedPoint = 3.0f;            // the value of its foot, see GCompHelper::CompareInspect
constexpr double FinerThanAny = 0.0;            // length of edges: the first level is the last one
constexpr double MostSlack = 0.05;              // of the target length: how far vertices may be from the mesh to follow
constexpr double MostSunk = 1.0 / 6.0;  // of it, too: so deep lie the triangles of a ball whose radius is their edges'

// The direction in the middle of the normals around a vertex. Null where it has to stay.
GVector3 WayOf(const MeshVertex& v, bool keepBorders) {
    Math::Algebra::GSolidAngle cone(WidestFold);
    bool stays = false;
    Primitive::WalkFan(v.TriUsing, &v, [&](const Triangle& t, int corner) {
        stays = corner < 0 ||
                (keepBorders && (!t.Neighbor[corner] || !t.Neighbor[Primitive::PreviousCorner(corner)])) ||
                cone.Insert(t.GetNormal(0)) == Math::Algebra::GSolidAngle::Fit::No;
        return stays;
    });
    return stays ? GVector3() : cone.GetNormal().Normalized();
}

// The vertices hold their deviations as values. Those without one, or on the points, are unselected, so that no
// smoothing moves them. Gives marks for all that have one, by their indices.
std::vector<char> MoveByDeviations(GPolyhedron& mesh, bool keepBorders, Thermometer* progress) {
    const MeshEdit edit(mesh, MeshEdit::Octree::Drop);
    mesh.UpdateTriUsing();
    std::vector<GVector3> moves(mesh.Vertices.size());
    std::vector<char> isNearPoints(moves.size());
    const auto findMove = [&](std::size_t i) {
        MeshVertex& v = *mesh.Vertices[i];
        if (!v.TriUsing) return;
        const float deviation = v.Colour.GetValueFloat();
        isNearPoints[i] = deviation <= NoDeviation;
        if (isNearPoints[i] && deviation != 0.0f)
            moves[i] = double(deviation) * WayOf(v, keepBorders);
        else
            v.SetAttribSelect(0);
    };
    Multithread::TBBHelper::ParallelForEach(Multithread::Indices(moves), findMove, progress);
    const auto move = [&] {
        for (MeshVertex* const v : mesh.Vertices) v->Position += moves[v->TableIndex];
    };
    Algo::Deformation::Refinement::MoveWithoutCrossings(mesh, move, progress);
    mesh.SetType(GPolyhedron::NoValue);
    return isNearPoints;
}

// The feet are a copy of the cloud, point by point.
GCloud WithoutRefusedPoints(const GCloud& cloud, const GCloud& feet) {
    assert(cloud.GetNumber() == feet.GetNumber());
    namespace Component = Cloud::Component;
    const std::unique_ptr<GCloud> kept(cloud.GetClone());
    auto point = Cloud::CloudRange(cloud, Component::Coordinate()).begin();
    for (const auto& status :
         Cloud::CloudRange(feet, Component::ReadExtraData<ExtraData::CloudInspectionExtraData>())) {
        if (status.GetValueFloat() != RefusedPoint)
            kept->SetBit({point.GetCursor().GetSubsetIndex(), std::uint32_t(point.GetCursor().GetPosition())}, true);
        ++point;
    }
    return std::move(*kept);
}

class Refiner {
public:
    struct Settings {
        double TargetLength;
        Policy Borders;
        bool WideFinalSmoothing;
        double MaximumDistance;
        Thermometer* Progress;
    };

    Refiner(const GPolyhedron& source, const PointCloud* cloud, const Settings& settings)
        : m_Source(source), m_In(settings), m_Mesh(CopyOfSource()), m_HasCloud(cloud), m_HasStrayPoints(cloud) {
        if (cloud) m_Cloud = cloud->Convert();
    }

    std::unique_ptr<GPolyhedron> Run() {
        double size = m_HasCloud ? m_Mesh->AverageEdgeLength(/*withFreeEdges=*/true) : FinerThanAny;
        if (m_In.MaximumDistance == 0.0) m_In.MaximumDistance = size;
        if (m_In.Borders == Policy::MoveAndExtend && m_HasStrayPoints) GrowBorders();
        for (int level = 0; level < MostLevels && RunLevel(size); ++level)
            size = 0.5 * m_Mesh->AverageEdgeLength(/*withFreeEdges=*/true);
        if (HasCarriedData(m_Source)) {
            m_Mesh->SetType(GPolyhedron::NoValue);  // now the vertices have deviations
            CarryOver(m_Source, *m_Mesh);
        }
        if (m_Source.CountSelectedVertices() == m_Source.Vertices.size()) SelectVertices();
        return std::move(m_Mesh);
    }

private:
    std::unique_ptr<GPolyhedron> CopyOfSource() const { return std::make_unique<GPolyhedron>(UnloadedCopy(m_Source)); }
    Mesh Handle() const { return Mesh(m_Mesh.get(), Conversion::DontTakeOwnership()); }

    void SelectVertices() {
        if (!m_HasCloud) return Handle().SelectAllVertices();
        assert(m_IsNearPoints.size() <= m_Mesh->Vertices.size());
        for (std::size_t i = 0; i < m_IsNearPoints.size(); ++i)
            if (m_IsNearPoints[i]) m_Mesh->Vertices[i]->SetAttribSelect(1);
    }
    // Its vertices have other indices then.
    bool Weld() {
        m_IsNearPoints.clear();
        return WeldAnew(*m_Mesh, nullptr);
    }

    void GrowBorders() {
        Thermometer progress(0.1, ThermoShare::OfRest, m_In.Progress);
        const int result = InsertCloud(*m_Mesh, m_Cloud,
                                       {.Spacing = 0.5 * m_In.TargetLength,
                                        .MaximumDistance = m_In.MaximumDistance,
                                        .BorderDistance = m_In.MaximumDistance,
                                        .Progress = &progress});
        ThrowIfStopped(&progress);
        if (result == GPolyhedron::ToleranceMeshBroken) m_Mesh = CopyOfSource();
    }

    // Whether another one is to follow. A mesh that a level has broken is welded anew, and stays as it is if that
    // fails.
    bool RunLevel(double size) {
        const double ratio = m_In.TargetLength / size;
        Thermometer progress(ratio >= 1.0  ? 1.0
                             : ratio > 0.5 ? 0.3
                                           : ratio * ratio,
                             ThermoShare::OfRest, m_In.Progress);
        try {
            if (m_HasCloud) Smooth({.Intensity = 1, .NeighborLevel = 3}, 0.188, progress);
            Subdivide(std::max(size, m_In.TargetLength), progress);
            if (!IsIntact(*m_Mesh) && !Weld()) return false;
            // Splits scatter their triangles over the table and the memory.
            m_Mesh = Details::OrderedByPlace(*m_Mesh, m_Source.Vertices.size(), m_Source.Triangles.size());
            if (m_HasCloud) FollowCloud(progress);
            const bool isLast = m_In.TargetLength > size;
            Smooth({.Intensity = 2,
                    .NeighborLevel = m_In.WideFinalSmoothing ? 3 : 0,
                    .MinTriangleAngle = isLast && !m_In.WideFinalSmoothing ? WellShapedAngle : AnyAngle},
                   1.0, progress);
            return !isLast;
        } catch (const Exception::CriticalException&) {
            throw;
        } catch (...) {
            HandleException();
        }
        return Weld() && m_In.TargetLength < size;
    }

    void FollowCloud(Thermometer& level) {
        Smooth({.Intensity = 2}, 0.075, level);
        Compare(level);
        Thermometer moving(0.157, ThermoShare::OfRest, &level);
        m_IsNearPoints = MoveByDeviations(*m_Mesh, m_In.Borders == Policy::Fixed, &moving);
    }

    void Smooth(Algo::Polish::MeshSmoothing::Input input, double share, Thermometer& level) const {
        Thermometer progress(share, ThermoShare::OfRest, &level);
        input.Thermo = &progress;
        if (!m_HasCloud) input.MaxDistance = MostSlack * m_In.TargetLength;  // from the splits, so from the surface
        Algo::Polish::MeshSmoothing::Compute(input, {Handle()});
        ThrowIfStopped(&level);
    }

    void Subdivide(double size, Thermometer& level) const {
        using Algo::Deformation::SubdivideMesh;
        Thermometer progress(0.231, ThermoShare::OfRest, &level);
        Mesh handle = Handle();
        SubdivideMesh::InOut inOut{&handle};
        SubdivideMesh::Compute({.SizeMax = size,
                                .SplitFree = m_In.Borders != Policy::Fixed,
                                .LimitAngle = m_HasCloud ? CreaseAngle : LeastBend,
                                .Thermo = &progress,
                                .PreserveGeometry = !m_HasCloud},
                               inOut);
        ThrowIfStopped(&level);
    }

    // The mesh becomes a copy with the deviations. Points that the first comparison finds too far leave the cloud.
    void Compare(Thermometer& level) {
        Thermometer progress(0.612, ThermoShare::OfRest, &level);
        GCloud feet;
        std::unique_ptr<GPolyhedron> compared(
            static_cast<GPolyhedron*>(CompareCloud(*m_Mesh, m_Cloud,
                                                   {.MaximumDistance = m_In.MaximumDistance,
                                                    .Progress = &progress,
                                                    .Feet = m_HasStrayPoints ? &feet : nullptr})
                                          .release()));
        ThrowIfStopped(&level);
        if (!compared) throw Exception::ImpossibleOperation();
        m_Mesh = std::move(compared);
        if (std::exchange(m_HasStrayPoints, false)) m_Cloud = WithoutRefusedPoints(m_Cloud, feet);
    }

    const GPolyhedron& m_Source;
    Settings m_In;
    std::unique_ptr<GPolyhedron> m_Mesh;
    std::vector<char> m_IsNearPoints;  // of its vertices, by their indices when they were last compared
    bool m_HasCloud;
    GCloud m_Cloud;
    bool m_HasStrayPoints;  // it may: it is the caller's, and hasn't been compared yet
};

std::unique_ptr<GPolyhedron> Refine(const GPolyhedron& source, const PointCloud* cloud, Refiner::Settings settings) {
    constexpr double JudgingTime = 0.05;  // over that of the work
    ProgressStages stages(settings.Progress, {1.0, cloud ? JudgingTime : 0.0});
    settings.Progress = stages.Next();
    std::unique_ptr<GPolyhedron> refined = Refiner(source, cloud, settings).Run();
    // Each vertex follows the points by itself, so that parts of the surface may come to cross.
    const double reach = MostSunk * settings.TargetLength;
    if (cloud && !Details::HarmJudge(source, reach).FindTwisted(*refined, stages.Next()).empty())
        return std::make_unique<GPolyhedron>(source);
    return refined;
}

}  // namespace

std::unique_ptr<GPolyhedron> GPolyhedron::RemeshRefine(double targetLength, Policy freeBorderPolicy,
                                                       bool wideFinalSmoothing, const PointCloud* cloud,
                                                       Thermometer* progress, double maximumDistance) const {
    if (Triangles.empty()) return std::make_unique<GPolyhedron>(*this);
    if (!(targetLength > 0.0)) throw Exception::InvalidArgumentsException();
    // The levels are made of steps that know the absolute accuracy only.
    const double enlargement = Details::EnlargementOf(*this);
    const Refiner::Settings settings{targetLength * enlargement, freeBorderPolicy, wideFinalSmoothing,
                                     maximumDistance * enlargement, progress};
    if (enlargement == 1.0) return Refine(*this, cloud, settings);

    GPolyhedron source(*this, /*withOptimStruct=*/false);
    source *= Math::Utility::EnlargedBy(enlargement);
    PointCloud points;
    if (cloud) {
        points = cloud->Clone();
        points.Convert() *= Math::Utility::EnlargedBy(enlargement);
    }
    auto refined = Refine(source, cloud ? &points : nullptr, settings);
    *refined *= Math::Utility::EnlargedBy(1.0 / enlargement);
    return refined;
}

}  // namespace kyl::Data::Surface
