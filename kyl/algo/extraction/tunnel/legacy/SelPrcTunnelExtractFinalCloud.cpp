// Most leaves of the octree are decided as a whole: those far from the mesh are no lining, and those that are near it,
// thin and parallel to it are. The latter leave their normals on the mesh. The undecided leaves come last in the walk,
// and each of their points is lining when the plane through its neighbours agrees with one of the normals left nearby.
#include "kyl/algo/extraction/tunnel/legacy/SelPrcTunnelExtractFinalCloud.h"

#include <algorithm>
#include <cmath>
#include <limits>
#include <numbers>

#include "kyl/algo/extraction/tunnel/legacy/iS3_Normals.h"
#include "kyl/data/cloud/query/ApplySelectionProcedure.h"
#include "kyl/data/primitive/MeshVertex.h"
#include "kyl/data/primitive/Triangle.h"
#include "kyl/math/solver/MeanPlane.h"
#include "kyl/partition/selection/CubeTests.h"
#include "kyl/partition/selection/PointTests_internal.h"
#include "kyl/partition/selection/SelectInto_internal.h"
#include "kyl/partition/selection/shape/SelPrcSph.h"
#include "kyl/partition/selection/triangle/NearestTriangle_internal.h"
#include "kyl/partition/VoxBaseMulti.h"

namespace kyl::Algo::TunnelExtractor_V1 {
namespace {

using namespace Partition::Selection;
using Partition::Octree3D::VoxOctree3D;
using std::numbers::pi;

// In split distances.
constexpr double FarDistance = 4.0;
constexpr double CloseDistance = 5.0;      // from the mesh: what lies nearer is taken leaf by leaf
constexpr double InfluenceRadius = 500.0;  // of a normal on the mesh

constexpr double LeastAngularStep = 5.0;            // in degrees
constexpr double ThicknessRatio = double(0.3f);     // of a thin leaf, to its side
constexpr std::uint32_t LeastPointsOfThinLeaf = 5;  // with fewer, its cell is looked into
constexpr double LeastWeight = 0.3;  // of a corner that gets a normal; below a third, so that one always does
constexpr std::size_t LeastNeighbors = 10, MostNeighbors = 20;  // for a plane
constexpr std::size_t MaxNormalVertices = 50;  // around a point, one of which must agree with its normal
constexpr double MaxNormalAngle = pi / 4.0;    // at the vertex itself; farther away it narrows

// The scores of undecided leaves put them behind all inner nodes, and the likelier ones first.
constexpr double ScoreOfDistantLeaf = 1e10, ScoreOfTiltedLeaf = 1e11, LastScore = std::numeric_limits<double>::max();

GPointDouble PointOf(const VoxOctree3D& leaf, std::uint32_t i) {
    const PointInfo point = leaf.leaf.points[i];
    return WorldPoint(point.Point, point.Subset);
}

GPointDouble getVoxelRepresentativePoint(const VoxOcExplo3D& cell) {
    const VoxOctree3D& voxel = *cell.voxel;
    if (!voxel.IsPointLeaf() || voxel.leaf.points.empty()) return cell.centre;
    const bool hasOne = voxel.representativeState != VoxOctree3D::NoRepresentative;
    const GPointDouble point = PointOf(voxel, hasOne ? voxel.GetRepresentativeIndex() : 0);
    return point.IsValid() ? point : cell.centre;
}

double getVoxelThickness(const VoxOcExplo3D& leaf, const GVector3& normal) {
    double low = std::numeric_limits<double>::max(), high = -low;
    for (std::uint32_t i = 0; i < leaf.voxel->GetPointCount(); ++i) {
        const double height = Dot(PointOf(*leaf.voxel, i) - leaf.centre, normal);
        low = std::min(low, height);
        high = std::max(high, height);
    }
    return high - low;
}

iS3_Normals* NormalsAt(MeshVertex& vertex) {
    return static_cast<iS3_Normals*>(vertex.ExtraData.GetExtraData(General::GetFactoryTypeId<iS3_Normals>()));
}

void attachNormal(Triangle& triangle, const double (&weights)[3], const GVector3& normal) {
    for (int i = 0; i < 3; ++i) {
        if (!(weights[i] > LeastWeight)) continue;
        MeshVertex& vertex = *triangle.Vertex[i];
        if (!NormalsAt(vertex)) vertex.ExtraData.AddExtraData(*new iS3_Normals);
        NormalsAt(vertex)->Normals.push_back(normal);
    }
}

// The nearest so many, the nearest first. Of those at one distance only the first stays, which drops duplicates.
template <class Element>
void KeepNearest(std::vector<std::pair<double, Element>>& byDistance, std::size_t count) {
    const auto distance = [](const auto& entry) { return entry.first; };
    std::ranges::stable_sort(byDistance, {}, distance);
    const auto distinct = std::size_t(std::ranges::unique(byDistance, {}, distance).begin() - byDistance.begin());
    byDistance.resize(std::min(distinct, count));
}

}  // namespace

SelPrcTunnelExtractFinalCloud::SelPrcTunnelExtractFinalCloud(GPolyhedron& mesh, double distance,
                                                             unsigned meanVertexCount,
                                                             const Partition::Octree3D::VoxBaseMulti& cloudOctree,
                                                             std::size_t pointCount, Thermometer* progress)
    : m_Distance(distance),
      m_AngularStep(meanVertexCount > 0 ? std::max(360.0 / meanVertexCount, LeastAngularStep) * pi / 180.0
                                        : std::numeric_limits<double>::infinity()),
      m_CloudOctree(&cloudOctree),
      m_MeshRoot(Partition::Octree3D::ConstructVoxOcExplo3D(mesh)),
      m_NearestSelection({}, std::numeric_limits<double>::max(), 0.0, nullptr, 0.0),
      m_Progress(std::make_unique<General::ThermProgress>(progress, double(pointCount))) {}

SelPrcTunnelExtractFinalCloud::Foot SelPrcTunnelExtractFinalCloud::footOf(const GPointDouble& point) {
    m_NearestSelection.Init(point);
    Foot foot;
    foot.On = static_cast<Triangle*>(FindNearestTriangle(std::span(&m_MeshRoot, 1), m_NearestSelection).m_Comp);
    if (foot.On) foot.On->ProjPtTri(point, nullptr, foot.Point, foot.Weights);
    return foot;
}

// ---- Leaves as a whole

SelProc_VoxSelectedOutput SelPrcTunnelExtractFinalCloud::VoxSelected(VoxOcExplo3D* cell) {
    cell->score = LastScore;
    if (!cell->voxel) return SelProc_VoxAllOut;
    const Foot foot = footOf(getVoxelRepresentativePoint(*cell));
    const double squareGap = foot.On ? SquareDistPtCube(foot.Point, 0.5 * cell->size, cell->centre) : LastScore;
    if (cell->voxel->IsInternal()) {
        cell->score = squareGap;
        return SelProc_VoxExplore;
    }
    const SelProc_VoxSelectedOutput answer = judgeLeaf(*cell, foot, std::sqrt(squareGap));
    if (answer != SelProc_VoxExplore) m_Progress->Progress(cell->voxel->GetPointCount(), ProgressMode::Increment);
    return answer;
}

// The gap lies between the leaf's cell and the foot.
SelProc_VoxSelectedOutput SelPrcTunnelExtractFinalCloud::judgeLeaf(VoxOcExplo3D& cell, const Foot& foot,
                                                                   double gap) const {
    const VoxOctree3D& voxel = *cell.voxel;
    if (!foot.On || !voxel.IsPointLeaf() || gap > FarDistance * m_Distance) return SelProc_VoxAllOut;
    const GVector3 normal = GVector3(voxel.leaf.normal[0], voxel.leaf.normal[1], voxel.leaf.normal[2]).Normalized();

    double reach = gap + cell.size;  // how far the points may lie from the mesh
    if (reach >= CloseDistance * m_Distance) {
        if (voxel.GetPointCount() < LeastPointsOfThinLeaf) return SelProc_VoxExplore;
        const double thinness = 1.0 - getVoxelThickness(cell, normal) / (ThicknessRatio * cell.size);
        if (thinness < 0.0) return SelProc_VoxExplore;

        const double cosine = std::abs(Dot(normal, std::as_const(*foot.On).GetNormal(true)));
        const double tilt = std::acos(std::min(cosine, 1.0)) / m_AngularStep;
        if (tilt >= 4.0) return SelProc_VoxAllOut;
        if (tilt >= 2.0) {
            cell.score = ScoreOfTiltedLeaf;
            return SelProc_VoxExplore;
        }
        reach *= 1.0 - thinness * std::min(1.0, 2.0 - tilt);
        if (reach >= CloseDistance * m_Distance) {
            cell.score = ScoreOfDistantLeaf + reach;
            return SelProc_VoxExplore;
        }
    }
    attachNormal(*foot.On, foot.Weights, normal);
    return SelProc_VoxAllIn;
}

// ---- Point by point

SelProc_CompSelectedOutput SelPrcTunnelExtractFinalCloud::CompSelected(void* point, const GCloudSubset* subset,
                                                                       SelectedComp*) {
    m_Progress->Progress(1.0, ProgressMode::Increment);
    const GPointDouble p = WorldPoint(point, subset);
    if (!p.IsValid()) return SelProc_CompOut;
    const GVector3 normal = normalAround(p);
    if (!normal.IsValid()) return SelProc_CompOut;
    const Foot foot = footOf(p);
    return foot.On && processIntermediateVoxel(normal, foot) ? SelProc_CompIn : SelProc_CompOut;
}

GVector3 SelPrcTunnelExtractFinalCloud::normalAround(const GPointDouble& point) {
    VoxOcExplo3D root;
    root.Initialize(m_CloudOctree->GetRoot(), false, m_CloudOctree->rootCentre, m_CloudOctree->rootSide);
    double quarter = 0.25 * root.size;
    GPointDouble centre = root.centre;
    unsigned char octant = 0;
    root.voxel->WhichVoxel(&point, /*pointCount=*/1, /*checkInside=*/false, quarter, centre, octant, /*path=*/nullptr);

    SelPrcSph ball(2.0 * quarter, point, false);  // as wide as the point's leaf
    m_Found.Clear();
    Select(root, ball, {.Selected = &m_Found});
    std::vector<std::pair<double, GPointDouble>> neighbours;
    for (const SelectedComp& found : m_Found) {
        const GPointDouble q = WorldPoint(found.m_Comp, found.m_Subset);
        if (q.IsValid()) neighbours.emplace_back((q - point).SquareLength(), q);
    }
    KeepNearest(neighbours, MostNeighbors);
    if (neighbours.size() < LeastNeighbors) return {};

    std::vector<GPointDouble> points;
    for (const auto& [squareDistance, q] : neighbours) points.push_back(q);
    struct Plane {
        GPointDouble Centre;
        GVector3 Normal;
    } plane;
    Math::Utility::MeanPlane(points, plane);
    return plane.Normal;
}

bool SelPrcTunnelExtractFinalCloud::processIntermediateVoxel(const GVector3& normal, const Foot& foot) {
    const double squareRadius = std::pow(InfluenceRadius * m_Distance, 2);
    const auto squareDistanceOf = [&](const MeshVertex* v) { return (v->Position - foot.Point).SquareLength(); };
    const auto hasSay = [&](MeshVertex* v) {
        return squareDistanceOf(v) < squareRadius && NormalsAt(*v) && !NormalsAt(*v)->Normals.empty();
    };
    const auto agrees = [&](MeshVertex* v) {
        const double leastCosine = std::cos((1.0 - squareDistanceOf(v) / squareRadius) * MaxNormalAngle);
        return std::ranges::any_of(NormalsAt(*v)->Normals,
                                   [&](const GVector3& known) { return std::abs(Dot(known, normal)) > leastCosine; });
    };
    // On the wall, the corners of the nearest triangle mostly settle it, and spare the search.
    for (MeshVertex* const corner : foot.On->Vertex)
        if (hasSay(corner) && agrees(corner)) return true;

    // The whole neighbourhood holds thousands of vertices, and only the nearest count: so it is searched outwards.
    const double limit = InfluenceRadius * m_Distance;  // as a square
    const double firstReach = std::max(8.0 * foot.On->GetArea(), limit / 1024.0);
    std::vector<std::pair<double, MeshVertex*>> vertices;
    for (double squareReach = firstReach;; squareReach *= 4.0) {
        const bool isLast = !(squareReach > 0.0 && squareReach < limit);
        SelPrcTriPnt4 ball(foot.Point, isLast ? limit : squareReach, false, false);
        m_Found.Clear();
        Select(m_MeshRoot, ball, {.Selected = &m_Found});
        vertices.clear();
        for (const SelectedComp& found : m_Found)
            for (MeshVertex* const v : static_cast<Triangle*>(found.m_Comp)->Vertex)
                if ((isLast || squareDistanceOf(v) <= squareReach) && hasSay(v))
                    vertices.emplace_back(squareDistanceOf(v), v);
        KeepNearest(vertices, MaxNormalVertices);
        if (std::ranges::any_of(vertices, [&](const auto& entry) { return agrees(entry.second); })) return true;
        if (isLast || vertices.size() == MaxNormalVertices) return false;
    }
}

}  // namespace kyl::Algo::TunnelExtractor_V1

template int kyl::GCloud::ApplySelectionProcedure(kyl::Algo::TunnelExtractor_V1::SelPrcTunnelExtractFinalCloud&,
                                                  kyl::GCloud*, kyl::GCloud*, kyl::Thermometer*,
                                                  AutoCompactOption) const;
