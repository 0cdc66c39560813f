// A cloud that grows during a selection from another cloud, of which it is a clone: a point may join it when it lies
// close to a point that it has already. So a region spreads from the first points, along the shape that the selection
// procedure tests.
#pragma once

#include <map>
#include <optional>

#include "kyl/Fwd.h"
#include "kyl/math/GPointDouble.h"

namespace kyl::Data::Cloud {
class GCloudSubset;
}  // namespace kyl::Data::Cloud
namespace kyl::Partition::Octree3D {
class VoxBaseMulti;
struct VoxOcExplo3D;
}  // namespace kyl::Partition::Octree3D

namespace kyl::Partition::Selection {

class GrowingCloud {
public:
    // Without a cloud, which is borrowed, nothing grows.
    GrowingCloud(const Data::Cloud::GCloud* walked, Data::Cloud::GCloud* growing, double squareDistance);

    explicit operator bool() const { return m_Octree; }
    // Scores a cell, so that the nearest ones to the growing cloud come first. False while that has no point.
    bool Score(Octree3D::VoxOcExplo3D& cell) const;
    // The same, but also false when no point of the cell may join as yet: a walk then doesn't come back to it.
    bool Reaches(Octree3D::VoxOcExplo3D& cell) const;
    // Takes a point in. False when it is too far, or is there already.
    bool Join(const Data::Cloud::PointInfo& point) const;

    // The two steps of that. The nearest point of the growing cloud, if it is near enough to a place.
    std::optional<GPointDouble> FindLink(const GPointDouble& p) const;
    bool Add(const PointInfo& point) const;  // however far it is; false when it is there already
    double GetSquareDistance() const { return m_SquareDistance; }

private:
    bool Score(Octree3D::VoxOcExplo3D& cell, double radius) const;

    Octree3D::VoxBaseMulti* m_Octree = nullptr;  // of the growing cloud
    double m_SquareDistance;
    std::map<const Data::Cloud::GCloudSubset*, Data::Cloud::GCloudSubset*> m_Subsets;  // from those of the walked cloud
};

}  // namespace kyl::Partition::Selection
