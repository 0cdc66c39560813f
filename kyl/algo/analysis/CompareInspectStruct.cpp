// Each point looks for its foot on the mesh by itself, on any thread. What goes to the two further clouds is collected
// by point index and written at the end, as only one thread may move the points of a cloud.
#include "kyl/algo/analysis/CompareInspectStruct.h"

#include <algorithm>
#include <atomic>
#include <cmath>

#include "kyl/algo/analysis/MeasuredSurface_internal.h"
#include "kyl/algo/analysis/PointDeviations_internal.h"
#include "kyl/algo/inspection/GCompHelper.h"
#include "kyl/data/cloud/CloudRange.h"
#include "kyl/data/cloud/component/ExtraData.h"
#include "kyl/data/cloud/GCloud.h"
#include "kyl/data/cloud/storage/GCloudExtraDataContainer.h"
#include "kyl/data/extradata/CloudExtraDataTypes.h"
#include "kyl/data/surface/MeshCore.h"
#include "kyl/data/surface/query/ProjectPointOnMesh.h"
#include "kyl/math/AccuracyWithin.h"
#include "kyl/partition/triangle/TriangleSearchOctree.h"
#include "kyl/platform/Exception.h"

namespace kyl::Algo::Analysis::Inspection_internal {

using Data::GCompHelper;
using Data::Primitive::PointOnMesh;

// ---- The mesh

CompareInspectStructBase::CompareInspectStructBase(TriangleSearchOctree* octree, double searchDistance,
                                                   double squareSearchDistance, int projMask, double offset,
                                                   double distMax, General::Thermometer* thermo, unsigned vertexCount,
                                                   const GVector3* direction, GPolyhedron* polyhedron, double maxCosVal)
    : Octree(octree),
      SearchDistance(searchDistance),
      SquareSearchDistance(squareSearchDistance),
      ProjMask(projMask),
      Offset(offset),
      DistMax(distMax),
      Thermo(thermo),
      Direction(direction),
      Polyhedron(polyhedron),
      VertexWeights(vertexCount),
      VertexWeightedValues(vertexCount),
      TouchedVertices(vertexCount),
      MaxCosVal(maxCosVal),
      m_Accuracy(Math::Utility::AccuracyWithin(octree->GetSize(), octree->GetCenter())),
      m_Mesh(polyhedron, Data::Conversion::DontTakeOwnership()) {}

// Without a direction, the octree finds the nearest triangle and the limits are applied to the
// foot afterwards. A foot refused there isn't replaced by one on another triangle.
std::optional<PointOnMesh> CompareInspectStructBase::Project(const GPointDouble& p, const GVector3* facing) const {
    if (Direction) return ProjectAlongDirection(p, facing);
    int where = 0;
    double square = 0.0;
    // The reach is widened by the accuracy so that rounding in the search doesn't lose a foot
    // right at the limit; the square distance is then held against the actual limit below. The
    // search also sets "where", which tells PointOnMesh on what part of the triangle the foot
    // lies.
    const Triangle* const nearest =
        Octree->GetTriangle(p, 0.0, where, square, SearchDistance + m_Accuracy, facing, MaxCosVal);
    if (!nearest) return {};
    const PointOnMesh foot = PointOnMesh::Below(p, *nearest, where);
    if (ProjMask & GCompHelper::ProjMask_ExcludeBorders && foot.IsOnBorder()) return {};
    if (foot.SquareDistance() > SquareSearchDistance) return {};
    return foot;
}

std::optional<PointOnMesh> CompareInspectStructBase::ProjectAlongDirection(const GPointDouble& p,
                                                                           const GVector3* facing) const {
    using Projection::ProjectPointOnMesh;
    // Without this flag the direction has no sign, so a hit on either side of the point counts.
    const bool isForwardOnly = ProjMask & GCompHelper::ProjMask_ForwardOnly;
    ProjectPointOnMesh::Input input{.Mesh = m_Mesh,
                                    // A point on the mesh is its own foot, so the ray begins a little behind it.
                                    .PointToProject = isForwardOnly ? p + -m_Accuracy * Direction->Normalized() : p,
                                    .ProjDirection = *Direction,
                                    .ConsiderThePointToProjectAsTheOriginOfProjDir = true,
                                    .ConsiderProjDirAsUnsignedDirection = !isForwardOnly};
    if (facing) {
        input.PointScanDir = *facing;
        // acos is defined from -1 to 1 only. A cosine outside that becomes -1, which is an angle
        // of π and shuts out no triangle; 0.5 becomes 60 degrees.
        input.MaxAngleWithScanningDirection = Unit::Radian{std::acos(std::abs(MaxCosVal) <= 1.0 ? MaxCosVal : -1.0)};
    }
    const auto [hit, exitCode] = ProjectPointOnMesh::Compute(input);
    if (exitCode != ProjectPointOnMesh::ExitCode::Success || !hit.ProjectionTriangle) return {};
    // Four times the square is twice the distance: with a SquareSearchDistance of 1, a hit may lie
    // up to 2 away along the direction.
    if ((p - hit.ProjectedPoint).SquareLength() > 4.0 * SquareSearchDistance) return {};
    const PointOnMesh foot = PointOnMesh::Inside(p, *hit.ProjectionTriangle, hit.ProjectedPoint);
    // This has to come before the wall tests, which would refuse a point that lies on a wall and
    // is its own foot.
    if (foot.SquareDistance() <= m_Accuracy * m_Accuracy) return foot;

    // A point on a wall along the direction meets all of that wall, and its rims as rounding has it: no distance.
    constexpr double Parallel = 1e-6, AtEdge = 1e-3;  // a cosine; a share of the triangle
    constexpr double Rounding = 1e-6;                 // of samples, which are kept as floats, against the size
    // The normal of a face that contains the direction is at right angles to it, so the product is
    // close to 0.
    const auto isAlongDirection = [&](const Triangle& t) {
        return std::abs(Dot(t.GetNormal(1), Direction->Normalized())) < Parallel;
    };
    if (isAlongDirection(*foot.Face)) return {};
    // A weight below a thousandth puts the foot next to an edge of its triangle, which may be the
    // rim of a wall that holds the point itself. The face that was hit doesn't show this, so a
    // second search looks for the triangle under the point.
    if (std::ranges::min(foot.Weights()) < AtEdge) {
        int where = 0;
        double square = 0.0;
        // The reach is tiny, so that only a triangle the point practically lies on is found: for a
        // size of 100 it is 0.0001 plus the accuracy. No facing direction is passed, as the wall
        // matters whichever way it looks.
        const Triangle* const own =
            Octree->GetTriangle(p, 0.0, where, square, m_Accuracy + Rounding * Octree->GetSize(), nullptr, MaxCosVal);
        if (own && isAlongDirection(*own)) return {};
    }
    return foot;
}

// Where a mesh was cut at its sharp edges, a point right above one is level with the face beyond. Rounding mustn't put
// it below that.
static double SignedDistanceOf(const PointOnMesh& foot) {
    // Below this share of the distance, the point counts as level with the face and its distance
    // stays positive.
    constexpr double Level = 1e-6;  // a sine: in map coordinates, lengths are exact to 1e-9
    const double distance = foot.Way.Length();
    // Multiplying by both lengths makes the test independent of scale, so the normal needn't have
    // length 1. With a way of length 2, a unit normal and a product of -1e-7, the limit is -2e-6,
    // so the result is +2. A way of length 0 gives 0.
    return Dot(foot.Way, foot.Normal) < -Level * distance * foot.Normal.Length() ? -distance : distance;
}

// A foot within the accuracy counts as distance 0, whose sign would be mere rounding. With an
// offset of 0.5, a point 3 above the mesh deviates by 2.5, and a point on it by -0.5.
double CompareInspectStructBase::DeviationOf(const PointOnMesh& foot) const {
    return (foot.SquareDistance() <= m_Accuracy * m_Accuracy ? 0.0 : SignedDistanceOf(foot)) - Offset;
}

GPointDouble CompareInspectStructBase::ShiftedByOffset(const PointOnMesh& foot) const {
    // Dividing by the signed distance makes this a unit vector towards the positive side, even
    // from below: a way of (0, 0, -3) over -3 gives (0, 0, 1). On the mesh that would divide by
    // almost 0, so the normal stands in.
    const GVector3 up =
        foot.SquareDistance() <= m_Accuracy * m_Accuracy ? foot.Normal.Normalized() : foot.Way / SignedDistanceOf(foot);
    // Foot plus way is the point itself. With an offset of 0.5, a point 3 above the mesh moves to
    // 2.5 above it, which agrees with DeviationOf.
    return foot.Foot + foot.Way - Offset * up;
}

void CompareInspectStructBase::Spread(double value, const Triangle& t, const std::array<double, 3>& weights) {
    for (std::size_t i = 0; i < 3; ++i) {
        // Skips zero, negative and NaN weights. So a vertex marked as touched has a positive
        // weight, and the mean is never divided by 0.
        if (!(weights[i] > 0.0)) continue;
        const std::uint32_t vertex = t.Vertex[i]->TableIndex;
        TouchedVertices.SwitchOnShared(vertex);
        // Relaxed order is enough, as the additions don't depend on one another. Each sum is exact
        // as to what was added only once the threads are done.
        std::atomic_ref(VertexWeights[vertex]).fetch_add(weights[i], std::memory_order_relaxed);
        std::atomic_ref(VertexWeightedValues[vertex]).fetch_add(weights[i] * value, std::memory_order_relaxed);
    }
}

// Reads the sums without atomics, so it must not run while any thread still calls Spread. The
// table indices of the mesh have to be those the values were spread by, and below the vertex count
// given to the constructor.
void CompareInspectStructBase::ShowMeansOn(GPolyhedron& mesh) const {
    CoreOf(mesh).SetType(MeshCore::FloatValue);
    ValueRange range;
    for (Data::Primitive::MeshVertex* const vertex : CoreOf(mesh).Vertices) {
        const std::uint32_t i = vertex->TableIndex;
        const bool isTouched = TouchedVertices.GetBit(i);
        vertex->Colour.SetValueFloat(isTouched ? float(VertexWeightedValues[i] / VertexWeights[i]) : NoValue);
        if (isTouched) range.Add(vertex->Colour.GetValueFloat());
    }
    // When no vertex was touched the range is empty, and OrZero supplies one that can be set.
    CoreOf(mesh).SetGradientRange(range.OrZero().Min, range.OrZero().Max);
}

// ---- The cloud

namespace {

// What one of the two further clouds will get.
class Findings {
public:
    // Without a cloud both vectors stay empty, which turns Set and Write into no-ops. Without
    // "moves" only the values are kept.
    Findings(GCloud* cloud, bool moves) : m_Cloud(cloud), m_Values(cloud ? cloud->GetNumber() : 0) {
        if (moves) m_Places.resize(m_Values.size());
    }
    // Each point writes to its own elements, so threads need no lock as long as no index is
    // visited twice at once.
    void Set(const InspectedPoint& point, const GPointDouble& place, float value) {
        if (!m_Values.empty()) m_Values[point.Index] = value;
        if (!m_Places.empty()) m_Places[point.Index] = place;
    }
    // Touches the cloud itself, so it has to wait until the measuring is over.
    void Write() const {
        if (!m_Cloud) return;
        MovePoints(*m_Cloud, m_Places);
        auto value = m_Values.begin();
        for (auto& stored : Data::Cloud::CloudRange(*m_Cloud, Data::Cloud::Component::WriteUntypedColor()))
            stored.SetValueFloat(*value++);
    }

private:
    GCloud* m_Cloud;
    std::vector<float> m_Values;
    std::vector<GPointDouble> m_Places;
};

// One run over the cloud.
class Pass {
public:
    // An angle limit needs a cosine above -1 and something to compare with: the normals, if they
    // are asked for, or scanning directions on all points. The shifted cloud needs new places only
    // when there is an offset.
    explicit Pass(CompareInspectStruct& engine)
        : m_Engine(engine),
          m_HasScanDirs(engine.Cloud->IsScanningDirectionDefinedOnAllPoints()),
          m_UsesNormals(engine.ProjMask & GCompHelper::ProjMask_MaxCosOnNormals),
          m_HasAngleLimit(engine.MaxCosVal > -1.0 && (m_UsesNormals || m_HasScanDirs)),
          m_Feet(engine.ProjectionCloud, true),
          m_Shifted(engine.DeviationCloud, engine.Offset != 0.0) {
        const int scores = General::GetFactoryTypeId<Data::ExtraData::CloudScoreExtraData>();
        // Scores are loaded only if they are asked for and all points have them. Otherwise
        // m_Scores stays empty, which is how Inspect knows to use distances.
        if (engine.ProjMask & GCompHelper::ProjMask_UseScores && engine.Cloud->IsExtraDataDefinedOnAllPoints(scores))
            engine.Cloud->GetExtraDataForEachSubset(scores, m_Scores);
    }

    // Runs for one point on any thread. It records what the further clouds get even for a refused
    // point, and returns an empty Deviation for it.
    Deviation Inspect(const InspectedPoint& point) {
        const std::optional<PointOnMesh> foot = Match(point);
        if (!foot) {
            m_Feet.Set(point, point.Position, Location::Refused);
            m_Shifted.Set(point, point.Position, NoValue);
            return {};
        }
        // A score is taken as it is, without the offset that DeviationOf subtracts.
        const double value = m_Scores.empty() ? m_Engine.DeviationOf(*foot) : ScoreAt(point.Stored);
        // The offset widens the limit, since it is already subtracted from the value. With DistMax
        // 1 and an offset of 0.5, values from -1.5 to 1.5 pass, which are distances from -1 to 2.
        const bool isInRange = std::abs(value) <= m_Engine.DistMax + std::abs(m_Engine.Offset);
        // A point out of range still shows where its foot is, but is marked as refused.
        m_Feet.Set(point, foot->Foot, isInRange ? Location::Of(*foot) : Location::Refused);
        // The test saves working out the shifted place when no cloud wants it. Values out of range
        // are stored here too, as this comes before the return below.
        if (m_Engine.DeviationCloud)
            m_Shifted.Set(point, m_Scores.empty() ? m_Engine.ShiftedByOffset(*foot) : point.Position, float(value));
        if (!isInRange) return {};
        // When the mesh gets the values, the point hands its own to the vertices around its foot.
        // Refused points have left by now and don't affect the means.
        if (m_Engine.Mode != GCompHelper::CompareMode_OnCompared) {
            m_Engine.Spread(value, *foot->Face, foot->Weights());
            if (m_Engine.Surface) m_Engine.Surface->Set(point.Index, *foot, value);
        }
        return {value, foot->Foot, foot->Face->GetNormal(1)};
    }

    void WriteFurtherClouds() const {
        m_Feet.Write();
        m_Shifted.Write();
    }

private:
    // Applies the angle limit in one of two ways: during the search, where a farther triangle may
    // take the place of one that faces the wrong way, or afterwards, where such a foot is simply
    // refused.
    std::optional<PointOnMesh> Match(const InspectedPoint& point) const {
        if (!m_HasAngleLimit) return m_Engine.Project(point.Position, nullptr);
        const GVector3 own = m_UsesNormals ? point.Normal() : point.ScanningDirection();
        // A point without a valid direction is searched for without the limit.
        if (m_Engine.ProjMask & GCompHelper::ProjMask_UseMaxCos)
            return m_Engine.Project(point.Position, own.IsValid() ? &own : nullptr);

        const std::optional<PointOnMesh> foot = m_Engine.Project(point.Position, nullptr);
        // A point that has no valid scanning direction can't be tested, so it keeps its foot.
        if (!foot || (!m_UsesNormals && !own.IsValid())) return foot;
        // Without a scanner, nothing tells to which side a normal should point.
        const double cosine = Dot(own, foot->Nearest->GetNormal(1));
        // With a limit of 0.5, a cosine of -0.9 is refused when there are scanning directions, but
        // passes as 0.9 when there are none.
        return (m_HasScanDirs ? cosine : std::abs(cosine)) < m_Engine.MaxCosVal ? std::nullopt : foot;
    }

    // Scores are kept by subset, so the point is found by its subset and its index within that,
    // not by its index in the whole cloud.
    double ScoreAt(const Data::Cloud::PointInfo& at) const {
        return *static_cast<const double*>(m_Scores[at.Subset->GetIndexInCloud()]->GetElm(at.Index));
    }

    CompareInspectStruct& m_Engine;
    const bool m_HasScanDirs, m_UsesNormals, m_HasAngleLimit;
    std::vector<GCloud::Container> m_Scores;  // by subset, when they stand for the distances
    Findings m_Feet, m_Shifted;
};

}  // namespace

CompareInspectStruct::CompareInspectStruct(GCloud* cloud, TriangleSearchOctree* octree, double searchDistance,
                                           double squareSearchDistance, int projMask, int mode, double offset,
                                           double distMax, GCloud* projectionCloud, GCloud* deviationCloud,
                                           General::Thermometer* thermo, unsigned vertexCount,
                                           const GVector3* direction, GPolyhedron* polyhedron, double maxCosVal)
    : CompareInspectStructBase(octree, searchDistance, squareSearchDistance, projMask, offset, distMax, thermo,
                               vertexCount, direction, polyhedron, maxCosVal),
      Cloud(cloud),
      Mode(mode),
      ProjectionCloud(projectionCloud),
      DeviationCloud(deviationCloud) {}

// Having no cloud counts as success. The pass is made inside the try block because its constructor
// allocates and may throw.
bool CompareInspectStruct::ProjCloudOnPoly() {
    if (!Cloud) return true;
    try {
        Pass pass(*this);
        // The surface has to know the number of points before the threads report feet by point
        // index.
        if (Surface) Surface->Expect(Cloud->GetNumber());
        const auto inspect = [&pass](const InspectedPoint& point) { return pass.Inspect(point); };
        // Only this mode stores deviations in the cloud and sets ValueMin and ValueMax. In the
        // others they keep their initial values, and the results are in the vertex sums.
        if (Mode == GCompHelper::CompareMode_OnCompared) {
            const ValueRange range = StoreDeviations(*Cloud, ProjMask, Order::ByPlace, inspect, Thermo);
            ValueMin = range.Min;
            ValueMax = range.Max;
        } else {
            MeasurePoints(*Cloud, Order::ByPlace, inspect, Thermo);
        }
        // Runs on the calling thread after the measuring, so a stop or an exception before it
        // leaves the two further clouds as they were.
        pass.WriteFurtherClouds();
        return true;
    } catch (...) {
        HandleException();
        return false;
    }
}

}  // namespace kyl::Algo::Analysis::Inspection_internal
