// The surface that the points of a cloud show: around each point, a paraboloid through the points nearest to it.
#pragma once

#include <atomic>
#include <memory>
#include <optional>
#include <vector>

#include "kyl/math/GPointDouble.h"
#include "kyl/math/GVector3.h"
#include "kyl/partition/KDTree.h"

namespace kyl::Algo::Registration {

constexpr unsigned NeighborCount = 12;  // so few follow every bend

// What the nearest points of a place show.
struct Neighborhood {
    GPointDouble Centre;                   // relative to the centre of the tree, like the points
    GVector3 Up;                           // the normal of the mean plane, either way
    double SquareRadius, SquareThickness;  // means; a single row of a scan is as thick as it is wide
    bool IsSurface;
};
Neighborhood Measure(const std::vector<Partition::Octree3D::KNNResult>& points);  // at least one

class CloudSurface {
public:
    explicit CloudSurface(const GCloud& cloud);  // keeps nothing of it
    ~CloudSurface();

    // The points run along a curve, as those of a cable or an edge do: feet lie on its middle, and have no normal.
    bool IsCurve() const { return m_IsCurve; }

    struct Foot {
        GPointDouble Point;
        GVector3 Normal;  // towards the scanner, if the cloud knows the way for all points; else either way
    };
    // None beyond the border of the cloud, nor where its points show no surface. Any number of threads may ask.
    std::optional<Foot> FootOf(const GPointDouble& p) const;

private:
    using KNNResult = Partition::Octree3D::KNNResult;
    struct Patch;
    enum class State : unsigned char { Unknown, InWork, Known };

    Patch MakePatch(const KNNResult& point) const;
    Patch MakeLine(const KNNResult& point) const;
    static std::optional<Foot> FootOn(const Patch& patch, const GPointDouble& p, const GVector3& offPoint);

    bool m_IsCurve;
    std::size_t m_PointCount = 0;
    unsigned m_NeighborCount = NeighborCount;  // more where points lie densely on lines
    double m_Hold = 1e-6;                      // draws the patches to their mean planes
    Partition::Octree3D::KDTree m_Tree;
    // Of the points in the tree; patches are made when they are first asked for.
    std::unique_ptr<std::atomic<State>[]> m_States;
    std::unique_ptr<Patch[]> m_Patches;
    std::vector<GVector3> m_TowardsScanner;  // likewise, or empty
};

bool RunsAlongCurve(const GCloud& cloud);  // as the points of a cable or an edge do

}  // namespace kyl::Algo::Registration
