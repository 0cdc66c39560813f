// The lining as a region growing, in passes. A seed reaches the points around it that lie near its tangent plane and
// whose normals agree with its own. It passes its confidence on to them, lessened by how much the normals differ, and
// makes the best of them seeds of the next pass. So confidence lasts along a smooth wall, and dies within a few steps
// round an edge. All that is reached is lining.
//
// A seed's confidence is final when its pass begins. So a point needs no link to the seed that reached it, only the
// product so far: one number, which threads raise atomically. Which of two seeds comes first to a point may vary.
#include <algorithm>
#include <atomic>
#include <cmath>
#include <numbers>
#include <optional>
#include <vector>

#include "kyl/algo/extraction/tunnel/ExtractTunnel.h"
#include "kyl/data/cloud/CloudRange.h"
#include "kyl/data/cloud/GCloud.h"
#include "kyl/data/cloud/query/CloudQueries_internal.h"
#include "kyl/data/extradata/CloudExtraDataTypes.h"
#include "kyl/foundation/Algorithm.h"
#include "kyl/foundation/Logger.h"
#include "kyl/foundation/Logger_internal.h"
#include "kyl/foundation/ThreadAlgo.h"
#include "kyl/foundation/ThrowIfStopped_internal.h"
#include "kyl/partition/KDTree.h"

namespace kyl::Algo::Extraction::TunnelExtractorInternal {
namespace {

using Log::Verbosity;
using namespace Partition::Octree3D;

// A seed's radius is the first with enough points of those whose squares are 1, 5, 9 ... squared thicknesses.
constexpr unsigned LeastNeighbors = 50;
constexpr unsigned MostNeighbors = 200;          // that one seed reaches
constexpr double SquareRadiusStep = 4.0;         // between the squared radii that are used, in squares of the thickness
constexpr double GreatestSquareRadius = 1000.0;  // in squares of the thickness: farther apart, the points are too few
constexpr double PlaneTolerance = 0.3;           // in radii

constexpr double HarmlessAngle = std::numbers::pi / 18.0;  // between normals: the noise of a smooth wall
constexpr double GreatestAngle = std::numbers::pi / 4.0;   // from a distance of one thickness on
constexpr float LeastConfidence = 0.05f;                   // below, the normals differ too much on the way to a point
constexpr float LeastAgreementOfSeeds = 0.5f;              // 0 to 1
constexpr std::size_t MostSuccessors = 10;                 // of a seed: the best ones
constexpr unsigned MostPasses = 1000;                      // ends a growth that goes in circles
constexpr std::size_t SeedsPerBatch = 1024;                // so that the work of a task outweighs its start

struct PointWithNormal {
    static constexpr std::int64_t Coarse = -2;  // as index: no point of the cloud

    GPointDouble Position;
    GVector3 Normal;
    std::int64_t Index = Coarse;
};
using Seeds = std::vector<PointWithNormal>;

// The relative confidence, from 0 to 1, by the cosine between two normals, whose signs don't count, and the distance
// between their points in thicknesses.
float Agreement(double cosine, double distance) {
    static const double harmlessCosine = std::cos(HarmlessAngle);
    if (std::abs(cosine) > harmlessCosine) return 1.0f;
    const double angle = std::acos(std::abs(cosine));
    const double tolerance = std::clamp(distance * GreatestAngle, HarmlessAngle, GreatestAngle);
    return angle < tolerance ? float((tolerance - angle) / tolerance) / 0.9f : 0.0f;
}

// The points that agree best with a seed, the best first; among equals the latest.
class Candidates {
public:
    void Offer(const KNNResult& point, float agreement) {
        const auto place = std::ranges::find_if(m_Best, [&](const Entry& e) { return e.Agreement <= agreement; });
        m_Best.insert(place, {&point, agreement});
        if (m_Best.size() > MostSuccessors) m_Best.pop_back();
    }

    struct Entry {
        const KNNResult* Point;
        float Agreement;
    };
    const std::vector<Entry>& Get() const { return m_Best; }
    void Clear() { m_Best.clear(); }

private:
    std::vector<Entry> m_Best;
};

class Growth {
public:
    Growth(const GCloud& cloud, std::vector<GVector3> normals, double thickness, bool addCloseSeeds)
        : m_Tree(cloud),
          m_Normals(std::move(normals)),
          m_Confidence(m_Normals.size(), 0.0f),
          m_IsSeed(m_Normals.size()),
          m_Thickness(thickness),
          m_AddCloseSeeds(addCloseSeeds) {}

    // Returns the seeds of the next pass, if they are wanted.
    Seeds RunPass(const Seeds& seeds, bool wantsSuccessors, const Thermometer* gauge) {
        using Multithread::ThreadAlgo::ParallelForEachDynDistributionReduce;
        const auto expandSome = [&](Seeds::const_iterator first, Seeds::const_iterator last) {
            ThrowIfStopped(gauge);
            Workspace workspace;
            Seeds successors;
            for (; first != last; ++first) {
                Expand(*first, workspace);
                if (wantsSuccessors) Promote(workspace, successors);
            }
            return successors;
        };
        const auto append = [](Seeds all, const Seeds& more) {
            all.insert(all.end(), more.begin(), more.end());
            return all;
        };
        return ParallelForEachDynDistributionReduce(seeds.begin(), seeds.end(), SeedsPerBatch, Seeds(), expandSome,
                                                    append);
    }

    std::vector<float> TakeConfidences() { return std::move(m_Confidence); }  // 0 for points that weren't reached

private:
    struct Workspace {
        KNNResultSet Nearest{LeastNeighbors};
        RadiusResultSet Unreached{0.0, MostNeighbors};
        Candidates Far, Close;  // beyond and within half a thickness
    };

    float ConfidenceOf(std::uint64_t point) {
        return std::atomic_ref(m_Confidence[point]).load(std::memory_order_relaxed);
    }

    // False when another seed has given the point as much meanwhile.
    bool Raise(std::uint64_t point, float confidence) {
        const std::atomic_ref stored(m_Confidence[point]);
        for (float known = stored.load(std::memory_order_relaxed); known < confidence;)
            if (stored.compare_exchange_weak(known, confidence, std::memory_order_relaxed)) return true;
        return false;
    }

    // The farthest of the nearest points tells which radius is the first to hold them all. None where the cloud is
    // thin.
    std::optional<double> SquareRadiusAround(const GPointDouble& centre, KNNResultSet& nearest) const {
        m_Tree.KnnSearch(centre, nearest, false);
        if (nearest.GetResults().size() < LeastNeighbors) return std::nullopt;
        const double unit = m_Thickness * m_Thickness, needed = nearest.GetResults().back().SquareDistance / unit;
        const double square = 1.0 + SquareRadiusStep * (std::floor((needed - 1.0) / SquareRadiusStep) + 1.0);
        return square <= GreatestSquareRadius ? std::optional(square * unit) : std::nullopt;
    }

    void Expand(const PointWithNormal& seed, Workspace& work) {
        work.Far.Clear();
        work.Close.Clear();
        const std::optional<double> squareRadius = SquareRadiusAround(seed.Position, work.Nearest);
        if (!squareRadius) return;

        const GPointDouble inTree(seed.Position - m_Tree.GetCentre());
        const double band = PlaneTolerance * std::sqrt(*squareRadius);
        const auto isOpen = [&](const KNNResult& point) {
            return ConfidenceOf(point.Index) == 0.0f && std::abs(Dot(point.Point - inTree, seed.Normal)) <= band;
        };
        work.Unreached.SquareRadius = *squareRadius;
        m_Tree.RadiusSearch(seed.Position, work.Unreached, true, std::ref(isOpen));

        const float inherited = seed.Index == PointWithNormal::Coarse ? 1.0f : ConfidenceOf(std::uint64_t(seed.Index));
        for (const KNNResult& point : work.Unreached.Results) {
            const double distance = std::sqrt(point.SquareDistance) / m_Thickness;
            const float agreement = Agreement(Dot(m_Normals[point.Index], seed.Normal), distance);
            const float confidence = agreement * inherited;
            if (confidence <= LeastConfidence || !Raise(point.Index, confidence)) continue;
            if (agreement > LeastAgreementOfSeeds) (distance > 0.5 ? work.Far : work.Close).Offer(point, agreement);
        }
    }

    void Promote(const Workspace& work, Seeds& successors) {
        const std::size_t end = successors.size() + MostSuccessors;
        const auto promote = [&](const Candidates& candidates) {
            for (const auto& [point, agreement] : candidates.Get()) {
                if (successors.size() == end) return;
                if (m_IsSeed[point->Index].exchange(true, std::memory_order_relaxed)) continue;
                successors.push_back({point->Point, m_Normals[point->Index], std::int64_t(point->Index)});
            }
        };
        promote(work.Far);
        if (m_AddCloseSeeds) promote(work.Close);
    }

    const KDTree m_Tree;
    const std::vector<GVector3> m_Normals;
    std::vector<float> m_Confidence;
    std::vector<std::atomic<bool>> m_IsSeed;  // or has been one
    const double m_Thickness;
    const bool m_AddCloseSeeds;
};

// The coarse points that have a normal.
Seeds FirstSeeds(const PointCloud& coarse) {
    const std::vector<GVector3> normals = coarse.Convert().BuildNormalTable();
    Seeds seeds;
    if (normals.empty()) return seeds;
    auto normal = normals.begin();
    for (const GPointDouble& p : coarse) {
        if (p.IsValid() && normal->IsValid()) seeds.push_back({p, *normal});
        ++normal;
    }
    return seeds;
}

// The stored ones, unless some are missing. Empty when they can't be computed.
std::vector<GVector3> NormalsOf(GCloud& cloud, Thermometer* progress) {
    Logger().Log(Verbosity::Progress, "Compute normal point if missing");
    std::vector<GVector3> normals = cloud.BuildNormalTable();
    Logger().LogFormatted(Verbosity::Detail, "Normals defined on all points: {}", !normals.empty());
    if (!normals.empty()) {
        Logger().Log(Verbosity::Detail, "Double-check defined normals are valid (meaning not null)");
        if (!std::ranges::all_of(normals, &GVector3::IsValid)) {
            Logger().Log(Verbosity::Detail, "Some normals are missing, force computation");
            normals = std::vector<GVector3>();
        }
    }
    if (normals.empty()) {
        Logger().Log(Verbosity::Detail, "Compute point normals");
        EstimateNormals(cloud, progress);
        if (DebugTool::DumpEmpty& dump = DebugTool::Dump(); dump.IsActivated())
            DebugTool::DumpEmpty::_DumpCloudWithDirections(dump, "inputCloud", cloud, true, false);
    }
    Logger().Log(Verbosity::Progress, "Pre-computation to extract and uncompress all normals");
    if (normals.empty()) normals = cloud.BuildNormalTable();
    return normals;
}

void DumpSeeds(const Seeds& seeds) {
    if (!DebugTool::Dump().IsActivated()) return;
    std::vector<GPointDouble> positions;
    for (const PointWithNormal& seed : seeds) positions.push_back(seed.Position);
    DebugTool::Dump().Cloud("newList", positions);
}

std::vector<float> Grow(Growth growth, Seeds seeds, unsigned mostPasses, const Thermometer* gauge) {
    unsigned passes = 0;
    while (!seeds.empty()) {
        seeds = growth.RunPass(seeds, ++passes < mostPasses, gauge);
        DumpSeeds(seeds);
    }
    Logger().LogFormatted(Verbosity::Detail, "Nb of loop: {}", passes);
    Logger().Log(Verbosity::Progress, "Compute absolute confidence based on consecutive relative confidence");
    return growth.TakeConfidences();
}

}  // namespace

bool ExtractTunnel::ComputeDenseExternalCloud(const PointCloud& iCoarseExternalCloud, double iSeparationTickness,
                                              PointCloud& oTunnelCloud, PointCloud& oNoisyCloud, Thermometer* iThermo,
                                              bool iAddCloseSeeds) {
    KYL_TRACE(iCoarseExternalCloud, iSeparationTickness, oTunnelCloud, oNoisyCloud, iThermo, iAddCloseSeeds);
    if (!(iSeparationTickness >= Math::Utility::s_AbsoluteAccuracy)) return false;
    Logger().Log(Verbosity::Progress, "Initialize list of seeds with all points in coarse cloud");
    Seeds seeds = FirstSeeds(iCoarseExternalCloud);
    if (seeds.empty()) return false;
    std::vector<GVector3> normals = NormalsOf(m_Cloud, iThermo);
    if (normals.empty()) return false;

    Logger().Log(Verbosity::Progress, "Creation of kdtree");
    const std::vector<float> confidences =
        Grow(Growth(m_Cloud, std::move(normals), iSeparationTickness, iAddCloseSeeds), std::move(seeds),
             m_ComputingDenseSegmentation ? MostPasses : 1, iThermo);

    Logger().Log(Verbosity::Progress, "Split initial point cloud according to absolute confidence");
    return m_Cloud.SeparateCloudAccordingToSelection(confidences, GCloud::ScoreAsInspectionPolicy::Selected,
                                                     &oTunnelCloud.Convert(), &oNoisyCloud.Convert(), nullptr) == 1;
}

}  // namespace kyl::Algo::Extraction::TunnelExtractorInternal
