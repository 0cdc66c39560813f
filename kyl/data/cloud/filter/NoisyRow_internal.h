// Range finders have noise along their beam only. If they leave points dense in rows, the nearest points then stand in
// a narrow sheet across the surface, and don't tell which way is up.
#pragma once

#include <optional>

#include "kyl/Fwd.h"
#include "kyl/partition/KDTree.h"

namespace kyl::Data::Cloud {

struct NoisyRow {
    double Noise = 0.0;    // standard deviation
    double Crowd = 1.0;    // with one of so many points, the row is about as dense as the rows lie
    double Spacing = 0.0;  // the mean distance between points of all rows that are next to each other
};
// None where the points don't lie in rows, have no noise, or have it along the surface, too.
std::optional<NoisyRow> FindNoisyRow(const Partition::Octree3D::KDTree& tree, const GPointDouble& place);

}  // namespace kyl::Data::Cloud
