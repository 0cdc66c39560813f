// Normals and spacings of the points are put into tables once, by the indices that the k-d tree gives out. Each
// triangle then asks the tree alone: for the points at its corners, for those over it, and for the gap at each node of
// a grid about as fine as their spacing. The points at the corners don't count for the gaps: the vertices of a mesh are
// often points of the cloud, and would vouch for a triangle that spans a hole between them.
#include "kyl/algo/analysis/ComputeTrianglesCoherency.h"

#include <algorithm>
#include <array>
#include <cmath>

#include "kyl/algo/analysis/CloudPointDensity_internal.h"
#include "kyl/algo/analysis/TriangleMeasures_internal.h"
#include "kyl/data/cloud/CloudRange.h"
#include "kyl/data/cloud/component/ScanningInfo.h"
#include "kyl/data/cloud/query/CloudQueries_internal.h"
#include "kyl/data/surface/GPolyhedron.h"
#include "kyl/data/surface/Mesh.h"
#include "kyl/foundation/Algorithm.h"
#include "kyl/foundation/TBBHelper.h"

namespace kyl::Algo::Analysis {

using namespace Data::Cloud;
using namespace Partition::Octree3D;
using Data::ExtraData::MeshTriangleCoherency;
using Data::Primitive::NextCorner;
using Data::Primitive::PreviousCorner;
using ExitCode = ComputeTrianglesCoherency::ExitCode;
using General::GetFactoryTypeId;
namespace TBBHelper = Multithread::TBBHelper;

namespace {

constexpr double LeastCosine = 0.25881904510252074;  // 75 degrees, between the normals at the corners
constexpr unsigned MostPointsOverTriangle = 2048;    // enough for a median
constexpr double MostSteps = 256.0;                  // along an edge of the grid; likewise
constexpr double SquareBand = 0.1;  // the squared height up to which a point is over a triangle, in longest edges
// Of the triangle's size. Points are floats, and rounding must not put one that is a corner outside its triangle.
constexpr double Slack = 1e-3;

// By point index.
struct PreparedCloud {
    KDTree Tree;
    std::vector<GVector3> Normals;  // null where there is none
    std::vector<double> SquareSpacings;
};

// Empty after a failure.
std::vector<GVector3> NormalsOf(const PointCloud& cloud, Thermometer* progress) {
    PointCloud copy = cloud.Clone();
    const bool hasNormals =
        copy.IsExtraDataDefinedOnAllPoints(GetFactoryTypeId<Data::ExtraData::CloudNormalExtraData>());
    const auto code = EstimateNormals(copy, {.KeepExisting = hasNormals, .Progress = progress});
    if (code == PointCloud::ExitCodeComputeNormal::Failure) return {};
    std::vector<GVector3> normals;
    normals.reserve(copy.GetPointCount());
    for (auto&& normal : CloudRange(copy, Component::EstimatedNormal()))
        normals.push_back(normal.Value(/*estimateIfMissing=*/false));
    return normals;
}

double UpperMedian(std::vector<double>& values) {
    const auto middle = values.begin() + std::ptrdiff_t(values.size() / 2);
    std::ranges::nth_element(values, middle);
    return *middle;
}

// The corner opposite the longest edge, and the two edges from there.
struct Frame {
    GPointDouble Origin;
    GVector3 U, V;

    explicit Frame(const Triangle& t) {
        const auto squareLength = [&](int edge) {
            return (t.Corner(NextCorner(edge)) - t.Corner(edge)).SquareLength();
        };
        const int longest = std::ranges::max({0, 1, 2}, {}, squareLength);
        Origin = t.Corner(PreviousCorner(longest));
        U = t.Corner(longest) - Origin;
        V = t.Corner(NextCorner(longest)) - Origin;
    }
    double GramDeterminant() const { return U.SquareLength() * V.SquareLength() - Dot(U, V) * Dot(U, V); }
    bool Holds(const GPointDouble& p) const {  // at any height
        const double alongU = Dot(p - Origin, U), alongV = Dot(p - Origin, V);
        const double u = (alongU * V.SquareLength() - alongV * Dot(U, V)) / GramDeterminant();
        const double v = (alongV * U.SquareLength() - alongU * Dot(U, V)) / GramDeterminant();
        return u >= -Slack && v >= -Slack && u + v <= 1.0 + Slack;
    }
};

// Keeps its lists from one triangle to the next; one for each thread.
class Judge {
public:
    explicit Judge(const PreparedCloud& cloud) : m_Cloud(cloud) {}

    double CoherencyOf(Triangle& t) {
        if (!FindCornerPoints(t) || !DoCornerNormalsAgree()) return 0.0;
        const Frame frame(t);
        if (!(frame.GramDeterminant() > 0.0)) return 0.0;
        const double squareSpacing = SquareSpacingOver(t, frame);
        if (!(squareSpacing > 0.0)) return 0.0;
        return 1.0 - std::min(std::sqrt(SquareGapOver(frame, std::sqrt(squareSpacing)) / squareSpacing), 1.0);
    }

private:
    bool FindCornerPoints(const Triangle& t) {
        for (int i = 0; i < 3; ++i) {
            m_Cloud.Tree.KnnSearch(t.Corner(i), m_Nearest, /*toWorld=*/false);
            if (m_Nearest.GetResults().empty()) return false;
            m_CornerPoints[std::size_t(i)] = m_Nearest.GetResults().front().Index;
        }
        return true;
    }

    bool DoCornerNormalsAgree() const {
        const auto agree = [&](std::size_t i, std::size_t k) {
            return std::abs(Dot(m_Cloud.Normals[m_CornerPoints[i]], m_Cloud.Normals[m_CornerPoints[k]])) >= LeastCosine;
        };
        return agree(0, 1) && agree(0, 2) && agree(1, 2);
    }

    // 0 when no point lies over the triangle.
    double SquareSpacingOver(Triangle& t, const Frame& frame) {
        const GPointDouble centre = frame.Origin + (frame.U + frame.V) / 3.0;
        double radius = 0.0;
        for (int i = 0; i < 3; ++i) radius = std::max(radius, (t.Corner(i) - centre).Length() * (1.0 + Slack));
        m_Around.SquareRadius = radius * radius;
        m_Cloud.Tree.RadiusSearch(centre, m_Around, /*toWorld=*/true);

        const GVector3 normal = t.GetNormal(1);
        const double squareBand = SquareBand * (frame.U - frame.V).SquareLength();
        m_Values.clear();
        for (const KNNResult& point : m_Around.Results) {
            const double height = Dot(point.Point - frame.Origin, normal);
            if (height * height <= squareBand && frame.Holds(point.Point))
                m_Values.push_back(m_Cloud.SquareSpacings[point.Index]);
        }
        return m_Values.empty() ? 0.0 : UpperMedian(m_Values);
    }

    // The grid covers the parallelogram of the frame: the triangle, and as much beyond its longest edge.
    double SquareGapOver(const Frame& frame, double spacing) {
        const KDTree::Filter isNoCorner = [this](const KNNResult& point) {
            return std::ranges::find(m_CornerPoints, point.Index) == m_CornerPoints.end();
        };
        const double stepU = std::max(spacing / frame.U.Length(), 1.0 / MostSteps);
        const double stepV = std::max(spacing / frame.V.Length(), 1.0 / MostSteps);
        m_Values.clear();
        for (double v = 0.0; v <= 1.0; v += stepV) {
            for (double u = 0.0; u <= 1.0; u += stepU) {
                m_Cloud.Tree.KnnSearch(frame.Origin + u * frame.U + v * frame.V, m_Nearest, /*toWorld=*/false,
                                       isNoCorner);
                const std::vector<KNNResult>& found = m_Nearest.GetResults();
                m_Values.push_back(found.empty() ? std::numeric_limits<double>::max() : found.front().SquareDistance);
            }
        }
        return UpperMedian(m_Values);
    }

    const PreparedCloud& m_Cloud;
    std::array<std::uint64_t, 3> m_CornerPoints = {};
    KNNResultSet m_Nearest{1};
    RadiusResultSet m_Around{0.0, MostPointsOverTriangle};
    std::vector<double> m_Values;
};

ExitCode Run(const ComputeTrianglesCoherency::Input& iParam, Mesh& mesh) {
    DebugTool::Dump().Cloud("ComputeTrianglesCoherency_Cloud", iParam.Cloud);
    DebugTool::Dump().Mesh("ComputeTrianglesCoherency_Mesh", mesh);
    if (iParam.Cloud.IsEmpty()) return ExitCode::EmptyCloud;
    if (mesh.IsEmpty()) return ExitCode::EmptyMesh;

    ProgressStages progress(iParam.ProgressBar, {0.25, 0.15, 0.6});
    PreparedCloud cloud;
    cloud.Normals = NormalsOf(iParam.Cloud, progress.Next());
    if (cloud.Normals.size() != iParam.Cloud.GetPointCount()) return ExitCode::UnexpectedError;
    cloud.Tree = KDTree(iParam.Cloud);
    cloud.SquareSpacings = Details::SquareReachOfNeighbors(iParam.Cloud, cloud.Tree, progress.Next());

    if (!mesh.AddTriangleExtraData(GetFactoryTypeId<MeshTriangleCoherency>(), nullptr))
        return ExitCode::UnexpectedError;
    const auto judgeTriangles = [&](const auto& chunk) {
        Judge judge(cloud);
        for (Triangle* const t : chunk) Details::ScalarOf<MeshTriangleCoherency>(*t) = judge.CoherencyOf(*t);
    };
    TBBHelper::ParallelForRange(TBBHelper::MakeBlockedRange(mesh.Convert().Triangles, 128), judgeTriangles,
                                progress.Next());
    return ExitCode::Success;
}

}  // namespace

ExitCode ComputeTrianglesCoherency::Compute(const Input& iParam, InOut& ioParam) {
    KYL_TRACE(iParam.Cloud, iParam.ProgressBar, ioParam.Mesh);
    return RunAlgorithm(ExitCode::UnexpectedError, Run, iParam, ioParam.Mesh);
}

}  // namespace kyl::Algo::Analysis
