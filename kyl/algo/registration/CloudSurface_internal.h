// The surface that the points of a cloud show: around each place, the plane through the points nearest to it.
#pragma once

#include <optional>
#include <vector>

#include "kyl/math/GPointDouble.h"
#include "kyl/math/GVector3.h"
#include "kyl/partition/KDTree.h"

namespace kyl::Algo::Registration {

class CloudSurface {
public:
    explicit CloudSurface(const GCloud& cloud);  // keeps nothing of it

    struct Foot {
        GPointDouble Point;
        GVector3 Normal;  // towards the scanner, if the cloud knows the way for all points; else either way
    };
    // None beyond the border of the cloud, nor where its points show no surface. Any number of threads may ask.
    std::optional<Foot> FootOf(const GPointDouble& p) const;

private:
    Partition::Octree3D::KDTree m_Tree;
    std::vector<GVector3> m_TowardsScanner;  // of the points in the tree, or empty
};

}  // namespace kyl::Algo::Registration
