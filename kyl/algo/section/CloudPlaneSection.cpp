// A cloud has no edges to follow, and chaining all points of a slab would be slow and lose its way in the noise. So one
// point of each octree leaf is chained. The chain, smoothed, then serves as a guide: each point of the slab is filed
// under its nearest segment and its place along that, and sorting gives their order.
#include "kyl/algo/section/CloudPlaneSection.h"

#include <algorithm>
#include <cassert>
#include <iterator>
#include <optional>
#include <set>

#include "kyl/algo/extraction/CloudExtractChainMultiline.h"
#include "kyl/algo/polish/SmoothMultilineByLaplacian.h"
#include "kyl/algo/section/SlabAreas_internal.h"
#include "kyl/data/cloud/CloudRange.h"
#include "kyl/data/cloud/GCloud.h"
#include "kyl/data/cloud/PointCloud.h"
#include "kyl/data/line/GMultiLine.h"
#include "kyl/foundation/Algorithm.h"
#include "kyl/foundation/Exceptions.h"
#include "kyl/foundation/ThrowIfStopped_internal.h"
#include "kyl/math/Matrix3x4.h"
#include "kyl/partition/KDTree.h"
#include "kyl/partition/RemainingPoints.h"
#include "kyl/partition/segment/PolylineTree.h"
#include "kyl/partition/selection/SelectInto_internal.h"
#include "kyl/partition/selection/shape/SelPrcPlane2.h"
#include "kyl/platform/Progress.h"

namespace kyl::Algo::Section {

using Extraction::CloudExtractChainMultiline;
using Partition::Segment::PolylineTree;
using Partition::Selection::SelPrcPlane2;

namespace {

using Input = CloudPlaneSection::Input;
using ExitCode = CloudPlaneSection::ExitCode;
using Lines = std::vector<Multiline>;

constexpr std::uint32_t SmoothingSteps = 6;  // of the guides; no reason known
constexpr double LeapOverMedian = 5.0;       // leaves differ in size, so steps along one curve are uneven
constexpr double GuideReach = 5.0;           // in mean segments of the guides: points farther from them are strays
constexpr double NearSides = 0.5, AroundSides = 2.0;  // distances between leaves, in their median side
// A ring has more points than this, as for the chaining, and is so many times as long as the gap between its ends.
constexpr std::uint32_t FewestInRing = 10;
constexpr double RingOverGap = 4.0;
constexpr double TangledOverGuide = 1.2;  // in length; corners that a guide cuts off make less

// The distances of the planes from the first one. Nothing when those asked for lie beside the cloud.
std::optional<std::vector<double>> ChoosePlanes(const Input& iParam, const GVector3& normal) {
    const std::uint32_t wanted = iParam.NumberOfParallelPlanes;
    if (wanted == 1) return std::vector{0.0};

    const PointCloud& cloud = iParam.Cloud;
    const double step = iParam.DistanceBetweenPlanes;
    const auto heightOf = [&](const GPointDouble& p) { return Dot(normal, p - iParam.PointOnTheFirstPlane); };
    double min = std::numeric_limits<double>::infinity(), max = -min;
    for (const GPointDouble& p : cloud)
        if (const double height = heightOf(p); std::isfinite(height))
            min = std::min(min, height), max = std::max(max, height);

    // Planes are numbered by doubles: a stray point may lie beyond any integer.
    double first = std::ceil(min / step), last = std::floor(max / step);
    if (wanted != CloudPlaneSection::AllPlanes) {
        if (last < 0.0 || first >= wanted) return std::nullopt;
        first = std::max(first, 0.0), last = std::min(last, wanted - 1.0);
    }
    std::set<double> heights;
    const auto add = [&](double from, double to) {
        for (double i = 0.0; i <= to - from; ++i) heights.insert((from + i) * step);
    };
    if (last - first < double(cloud.GetPointCount())) {
        add(first, last);
    } else {  // most planes are empty
        for (const GPointDouble& p : cloud)
            if (const double height = heightOf(p); std::isfinite(height))
                add(std::max(first, std::ceil((height - iParam.PlaneThickness) / step)),
                    std::min(last, std::floor((height + iParam.PlaneThickness) / step)));
    }
    return std::vector(heights.begin(), heights.end());
}

double MedianSide(const std::vector<SelPrcPlane2::Leaf>& leaves) {
    assert(!leaves.empty());
    std::vector<double> sides;
    for (const SelPrcPlane2::Leaf& leaf : leaves) sides.push_back(leaf.Side);
    std::ranges::sort(sides);
    return sides[sides.size() / 2];
}

// In a thin slab whole stretches of a curve lie in leaves with too few points to be represented. Without a guide there,
// their points would be lost, or shuffled into another stretch. So such a leaf counts too, unless a point of the guide
// is near already, or it is a stray: even together with the leaves around it, it has too few.
void FillGaps(const std::vector<SelPrcPlane2::Leaf>& leaves, GCloud& guidePoints) {
    constexpr std::size_t Fewest = SelPrcPlane2::FewestRepresented;
    if (leaves.empty()) return;
    const double side = MedianSide(leaves);
    std::vector<GPointDouble> feet;
    for (const SelPrcPlane2::Leaf& leaf : leaves) feet.push_back(leaf.Foot);
    Partition::RemainingPoints uncovered(feet);  // by points of the guide
    const double reach = NearSides * side;
    for (std::size_t i = 0; i < leaves.size(); ++i)
        if (leaves[i].FootCount >= Fewest) uncovered.RemoveWithin(feet[i], reach * reach);

    const Partition::Octree3D::KDTree tree(feet);
    Partition::Octree3D::KNNResultSet nearest(Fewest);  // each has a point at least
    for (std::size_t i = 0; i < leaves.size(); ++i) {
        if (!uncovered.Contains(std::uint32_t(i))) continue;
        tree.KnnSearch(feet[i], nearest, false);
        std::size_t around = 0;
        for (const auto& found : nearest.GetResults())
            if (feet[found.Index].IsEqual(feet[i], AroundSides * side)) around += leaves[found.Index].FootCount;
        if (around < Fewest) continue;
        uncovered.RemoveWithin(feet[i], reach * reach);
        guidePoints.AddPointInMemory(feet[i]);
    }
}

Lines Chain(const PointCloud& flat, double limit, Thermometer* progress) {
    using Chaining = CloudExtractChainMultiline;
    auto [output, code] = Chaining::Compute({.Cloud = flat,
                                             .MaxChainingDistance = limit,
                                             .IsCalculIn3D = false,
                                             .ClosingStrategy = Chaining::Closing::LimitedClosing,
                                             .InsertionStrategy = Chaining::Insertion::Reorder,
                                             .ProgressBar = progress});
    if (code == Chaining::ExitCode::UnexpectedError) {
        ThrowIfStopped(progress);
        throw Exception::ImpossibleOperation();
    }
    return std::move(output.Multilines);
}

// The points of the leaves, by the curves that they are on: no link leads from one to another through points of the
// slab in steps within the limit. All are in the frame of the plane.
std::vector<PointCloud> SplitAtGaps(const std::vector<GPointDouble>& slab, const PointCloud& leaves, double limit) {
    std::vector<GPointDouble> points;
    for (const GPointDouble& p : slab) points.emplace_back(p.x, p.y, 0.0);
    for (const GPointDouble& leaf : leaves) points.emplace_back(leaf.x, leaf.y, 0.0);
    std::vector<PointCloud> parts;
    for (const std::vector<std::uint32_t>& cluster : Partition::FindClusters(points, limit)) {
        const auto firstLeaf = std::ranges::lower_bound(cluster, slab.size());
        if (cluster.end() - firstLeaf < 2) continue;
        parts.emplace_back();
        for (auto i = firstLeaf; i != cluster.end(); ++i) parts.back().AddPoint(leaves.GetPoint(*i - slab.size()));
    }
    return parts;
}

std::vector<double> StepsOf(const Lines& chains) {  // the shortest first
    std::vector<double> steps;
    for (const Multiline& chain : chains)
        for (unsigned i = 1; i < chain.GetPointCount(); ++i) steps.push_back((chain[i] - chain[i - 1]).Length());
    std::ranges::sort(steps);
    return steps;
}

// The caller's largest gap is one between the points of the slab, and leaves may lie farther apart: so guides are
// chained without a limit. But such a chain leaps from one curve of the section into the middle of the next. So the
// curves are parted first; and where a chain still leaps, its steps tell a limit.
Lines ChainGuides(const std::vector<GPointDouble>& slab, const PointCloud& leaves, double leafSide, double maxGap,
                  Thermometer* progress) {
    ProgressStages stages(progress, {1, 2});
    Lines chains = Chain(leaves, 0.0, stages.Next());
    const double limit = std::max(maxGap, leafSide);
    std::vector<double> steps = StepsOf(chains);
    if (maxGap == 0.0 || steps.empty() || steps.back() <= limit) return chains;

    chains.clear();
    Thermometer* const rest = stages.Next();
    for (const PointCloud& part : SplitAtGaps(slab, leaves, limit)) {
        Thermometer share(double(part.GetPointCount()) / double(leaves.GetPointCount()), rest);
        ProgressStages attempts(&share, {1, 1});
        Lines ofPart = Chain(part, 0.0, attempts.Next());
        steps = StepsOf(ofPart);
        const double leap = steps.empty() ? 0.0 : std::max(maxGap, LeapOverMedian * steps[steps.size() / 2]);
        if (!steps.empty() && steps.back() > leap) ofPart = Chain(part, leap, attempts.Next());
        std::ranges::move(ofPart, std::back_inserter(chains));
    }
    return chains;
}

struct FiledPoint {
    std::size_t Guide;
    std::uint32_t Segment;
    double Along;  // grows along the segment, and beyond its ends
    GPointDouble Point;
};

std::vector<FiledPoint> SortAlongGuides(const PointCloud& slab, const Matrix3x4& toPlane, const Lines& guides,
                                        double reach) {
    std::vector<PolylineTree> trees;
    for (const Multiline& guide : guides) trees.emplace_back(guide.Convert().GetPoints());

    std::vector<FiledPoint> filed;
    for (const GPointDouble& point : slab) {
        const GPointDouble p = toPlane * point;
        std::optional<FiledPoint> best;
        double squareBound = reach * reach;
        for (std::size_t i = 0; i < trees.size(); ++i) {
            const auto nearest = trees[i].FindNearest(p, squareBound);
            if (!nearest) continue;
            const GPointDouble* const ends = &trees[i].GetPoints()[nearest->Segment];
            best = FiledPoint{i, nearest->Segment, Dot(p - ends[0], ends[1] - ends[0]), point};
            squareBound = nearest->SquareDistance;
        }
        if (best) filed.push_back(*best);
    }
    std::ranges::stable_sort(filed, {}, [](const FiledPoint& f) { return std::tuple(f.Guide, f.Segment, f.Along); });
    return filed;
}

// Polylines through all points of the slab, in the order of the guides, which are smoothed.
void Rebuild(const PointCloud& slab, const Matrix3x4& toPlane, Lines& guides, double maxGap, Lines& output) {
    double length = 0.0, segments = 0.0;
    for (Multiline& guide : guides) {
        using Smoothing = Polish::SmoothMultilineByLaplacian;
        Smoothing::InOut inOut{guide};
        Smoothing::Compute({.Intensity = SmoothingSteps}, inOut);  // a guide that stays rough serves too
        length += guide.GetLength(), segments += guide.GetPointCount() - 1;
    }
    assert(segments > 0.0);  // chains of a single point are gone by now
    const double meanSegment = length / segments;
    const std::vector<FiledPoint> filed = SortAlongGuides(slab, toPlane, guides, GuideReach * meanSegment);

    // A guide that was chained without a limit is never closed: rings are told by their ends.
    const double maxRingGap = maxGap == 0.0 ? meanSegment : maxGap;
    std::vector<GPointDouble> run;
    for (std::size_t i = 0; i < filed.size(); ++i) {
        run.push_back(filed[i].Point);
        if (i + 1 < filed.size() && filed[i + 1].Guide == filed[i].Guide &&
            (maxGap == 0.0 || (filed[i + 1].Point - filed[i].Point).Length() < maxGap))
            continue;
        Multiline line(run);
        const double gap = (run.back() - run.front()).Length();
        if (line.GetPointCount() > FewestInRing && gap < maxRingGap && RingOverGap * gap < line.GetLength())
            line.Close();
        if (line.GetPointCount() >= 2) output.push_back(line);
        run.clear();
    }
}

// The leaves of a thick slab lie behind one another, so their points may be denser than their noise is wide. A chain
// then passes some by, and comes back for them. Points that are a leaf apart show the true way, and the rest is sorted
// along it.
void Untangle(Multiline& chain, double leafSide) {
    PointCloud all, sparse;
    std::vector<GPointDouble> points;
    for (unsigned i = chain.IsClosed() ? 1 : 0; i < chain.GetPointCount(); ++i) points.push_back(chain[i]);
    Partition::RemainingPoints uncovered(points);
    for (std::size_t i = 0; i < points.size(); ++i) {
        all.AddPoint(points[i]);
        if (!uncovered.Contains(std::uint32_t(i))) continue;
        uncovered.RemoveWithin(points[i], leafSide * leafSide);
        sparse.AddPoint(points[i]);
    }
    if (sparse.GetPointCount() < FewestInRing) return;
    Lines guides = Chain(sparse, 0.0, nullptr);
    if (guides.size() != 1) return;
    if (chain.IsClosed()) guides[0].Close();
    if (chain.GetLength() < TangledOverGuide * guides[0].GetLength()) return;

    std::vector<GPointDouble> sorted;
    for (const FiledPoint& filed : SortAlongGuides(all, {}, guides, GuideReach * leafSide))
        sorted.push_back(filed.Point);
    chain = Multiline(sorted);
    if (guides[0].IsClosed()) chain.Close();
}

// The chains of the leaves' points, in the frame of the plane.
Lines ChainLeaves(const PointCloud& slab, const PointCloud& leaves, double leafSide, const Matrix3x4& toPlane,
                  const Input& iParam, Thermometer* progress) {
    PointCloud flat;
    for (const GPointDouble& p : leaves) flat.AddPoint(toPlane * p);
    Lines chains;
    if (iParam.EnableNoiseReduction) {
        chains = Chain(flat, iParam.ChainingDistance, progress);
    } else {
        std::vector<GPointDouble> flatSlab;
        for (const GPointDouble& p : slab) flatSlab.push_back(toPlane * p);
        chains = ChainGuides(flatSlab, flat, leafSide, iParam.ChainingDistance, progress);
    }
    std::erase_if(chains, [&](const Multiline& chain) {
        return chain.GetPointCount() < std::max(2u, iParam.MinPointsInExtractedLine);
    });
    if (iParam.EnableNoiseReduction)
        for (Multiline& chain : chains) Untangle(chain, leafSide);
    return chains;
}

void CutAt(const GPointDouble& point, const GVector3& normal, const Input& iParam, Thermometer* progress,
           Lines& output) {
    SelPrcPlane2 selection(point, normal, iParam.PlaneThickness);
    Select(Partition::Octree3D::ConstructVoxOcExplo3D(iParam.Cloud), selection);
    ReduceAreasToOutlines(selection);
    if (!iParam.EnableNoiseReduction) FillGaps(selection.m_Leaves, *selection.m_Representatives);
    const PointCloud slab(std::move(selection.m_Projected)), leaves(std::move(selection.m_Representatives));
    if (leaves.GetPointCount() < 2) return;

    // The plane becomes z = 0, with its origin at a point of the data.
    Matrix3x3 turn;
    turn.InitLandmarkZ(normal);
    const GVector3 origin(GPointDouble(*leaves.begin()));
    const Matrix3x4 toPlane(turn, -(turn * origin)), toWorld(turn.Transpose(), origin);

    const double leafSide = MedianSide(selection.m_Leaves);
    Lines chains = ChainLeaves(slab, leaves, leafSide, toPlane, iParam, progress);
    if (chains.empty()) return;
    if (!iParam.EnableNoiseReduction) return Rebuild(slab, toPlane, chains, iParam.ChainingDistance, output);
    for (Multiline& chain : chains) {
        chain.Transform(toWorld);
        output.push_back(chain);
    }
}

Result<CloudPlaneSection::Output, ExitCode> Run(const Input& iParam) {
    DebugTool::Dump().Cloud("CloudPlaneSection_Cloud", iParam.Cloud);
    if (iParam.Cloud.IsEmpty()) return {{}, ExitCode::EmptyCloud};
    if (!iParam.Normal.IsValid()) return {{}, ExitCode::InvalidNormal};
    if (!(iParam.DistanceBetweenPlanes > 0.0) && iParam.NumberOfParallelPlanes != 1)
        return {{}, ExitCode::InvalidDistance};
    if (!(iParam.PlaneThickness > 0.0)) return {{}, ExitCode::InvalidThickness};
    if (!(iParam.ChainingDistance >= 0.0)) return {{}, ExitCode::InvalidChainingDistance};

    if (!iParam.Cloud.HasSpaceTree()) iParam.Cloud.CreateSpaceTree(PointCloud::SpaceTreeWaitMode::Wait);
    const GVector3 normal = iParam.Normal.Normalized();
    const std::optional<std::vector<double>> heights = ChoosePlanes(iParam, normal);
    if (!heights) return {{}, ExitCode::NoSection};

    Lines lines;
    for (const double height : *heights) {
        Thermometer share(1.0 / double(heights->size()), iParam.Thermo);
        if (share.IsStopRequested()) throw Exception::E_Escape();
        CutAt(iParam.PointOnTheFirstPlane + height * normal, normal, iParam, &share, lines);
    }
    if (lines.empty()) return {{}, ExitCode::NoLine};
    return {{std::move(lines)}, ExitCode::Success};
}

}  // namespace

Result<CloudPlaneSection::Output, ExitCode> CloudPlaneSection::Compute(const Input& iParam) {
    KYL_TRACE(iParam.Cloud, iParam.Normal, iParam.PointOnTheFirstPlane, iParam.NumberOfParallelPlanes,
              iParam.DistanceBetweenPlanes, iParam.MinPointsInExtractedLine, iParam.PlaneThickness,
              iParam.ChainingDistance, iParam.EnableNoiseReduction, iParam.Thermo);
    return RunAlgorithm(ExitCode::UnexpectedError, Run, iParam);
}

}  // namespace kyl::Algo::Section
