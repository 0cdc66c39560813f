// How noisy a scan is, place by place: how far its points lie off the surface, as a standard deviation.
#pragma once

#include <cstdint>
#include <vector>

#include "kyl/Fwd.h"
#include "kyl/partition/KDTree.h"

namespace kyl::Data::Cloud {

class ScanNoise {
public:
    ScanNoise() = default;  // none
    // Of the points from first up to, not including, end, which are those of the tree.
    ScanNoise(const Partition::Octree3D::KDTree& tree, const GCloud& cloud, std::uint64_t first, std::uint64_t end);

    double At(const GPointDouble& place) const;

private:
    Partition::Octree3D::KDTree m_Samples;
    std::vector<double> m_Noise;  // by sample
};

}  // namespace kyl::Data::Cloud
