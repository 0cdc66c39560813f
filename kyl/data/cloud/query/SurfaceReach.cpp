// Eight times as many points tell which way is up. Seen from there, a line stays a line, however noisy it is, and the
// nearest points are an area once they are wide. Twice as many must be, too, as a few may look wide by chance; and so
// must be all that told which way is up: of a single line, that would be any way.
#include "kyl/data/cloud/query/SurfaceReach_internal.h"

#include <algorithm>
#include <cmath>
#include <span>
#include <vector>

#include "kyl/data/cloud/Bulk.h"
#include "kyl/data/cloud/GCloud.h"
#include "kyl/math/solver/CovarianceAccumulator.h"
#include "kyl/math/solver/LeastSpread_internal.h"
#include "kyl/partition/KDTree.h"

namespace kyl::Data::Cloud {

using Math::Utility::FindWidth;
using Partition::Octree3D::KDTree;
using Partition::Octree3D::KNNResult;
using Partition::Octree3D::KNNResultSet;

namespace {

// Of the points as seen along a direction; all, if that is null.
std::array<double, 6> ScatterOf(std::span<const KNNResult> points, const GVector3& up) {
    CovarianceAccumulator sums;
    for (const KNNResult& point : points) {
        const GVector3 offset = point.Point - points.front().Point;
        sums.AddOffset(offset - Dot(offset, up) * up, 1.0);
    }
    return sums.GetScatterMatrix();
}

}  // namespace

double FindSurfaceReach(const KDTree& tree, const GPointDouble& place, unsigned fewest, bool whereEvenToo) {
    constexpr unsigned Most = 512, ToSeeAbove = 8;
    constexpr double LeastWidth = 0.1;  // see FindWidth: a disc has 0.25
    constexpr double Margin = 1.5;      // so that the surface shows from any point of the neighbourhood, too
    KNNResultSet found;
    for (unsigned count = fewest; count <= Most; count *= 2) {
        found.Init(ToSeeAbove * count);
        tree.KnnSearch(place, found, false);
        const std::span points(found.GetResults());
        if (points.size() < 2 * count) return 0.0;
        const GVector3 up = Math::Utility::FindLeastSpread(ScatterOf(points, GVector3())).Direction;
        const auto areArea = [&](std::size_t n) { return FindWidth(ScatterOf(points.first(n), up)) > LeastWidth; };
        if (areArea(count) && areArea(2 * count) && areArea(points.size()))
            return count == fewest && !whereEvenToo ? 0.0 : Margin * std::sqrt(points[count - 1].SquareDistance);
    }
    return 0.0;
}

double ReachAcrossLines(const GCloud& cloud, double evenDistance) {
    constexpr std::uint64_t Places = 200;
    constexpr unsigned InEvenDistance = 8;  // at least: a disc of two spacings holds a dozen points
    const KDTree tree(cloud);
    std::vector<double> reaches;
    for (const GPointDouble& place : SamplePlaces(cloud, Places))
        reaches.push_back(FindSurfaceReach(tree, place, InEvenDistance));
    if (reaches.empty()) return evenDistance;
    const auto middle = reaches.begin() + std::ptrdiff_t(reaches.size() / 2);
    std::ranges::nth_element(reaches, middle);
    return std::max(evenDistance, *middle);
}

}  // namespace kyl::Data::Cloud
