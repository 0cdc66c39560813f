/*
 * Makes the stored normals of a cloud agree by copying points and normals into tables, letting
 * UnifySides choose which to turn, and writing the turned ones back.
 */
#include <algorithm>
#include <vector>

#include "kyl/algo/extraction/border/OrientNormals_internal.h"
#include "kyl/data/cloud/CloudRange.h"
#include "kyl/data/cloud/component/ExtraData.h"
#include "kyl/data/cloud/GCloud.h"
#include "kyl/partition/UnifySides_internal.h"

namespace kyl::Algo::Extraction::Details {

using Data::Cloud::CloudRange;
namespace Component = Data::Cloud::Component;

void OrientNormals(GCloud& cloud, const Partition::Octree3D::KDTree& tree) {
    const std::vector<GVector3> normals = cloud.BuildNormalTable();
    if (normals.empty()) return;
    std::vector<GPointDouble> points;
    points.reserve(normals.size());
    for (const GPointDouble& p : CloudRange(cloud, Component::Coordinate())) points.push_back(p);

    auto [isTurned, pieces] = Partition::UnifySides(points, normals, tree);
    for (std::size_t p = 0; p < pieces.size(); ++p) {
        const auto turnedCount = std::ranges::count_if(pieces[p], [&](std::uint32_t i) { return isTurned[i]; });
        // Turning a whole piece keeps its normals in agreement, so the smaller part can be the one
        // that changes. With 6 of 10 turned, the choice is inverted and 4 are turned; at 5 of 10
        // it stays.
        if (2 * std::size_t(turnedCount) > pieces[p].size())
            for (const std::uint32_t i : pieces[p]) isTurned[i] = !isTurned[i];
    }
    // Counts along with the cloud, whose order the tables share, so it must advance for unturned
    // normals too.
    std::size_t i = 0;
    for (auto&& normal : CloudRange(cloud, Component::WriteNormal)) {
        if (isTurned[i]) normal = -normals[i];
        ++i;
    }
}

}  // namespace kyl::Algo::Extraction::Details
