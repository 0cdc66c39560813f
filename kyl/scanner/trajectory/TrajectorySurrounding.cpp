// How high a scanner is above the ground, and how much room it has. Both are distances to the nearest point in a probe
// that is fixed to the scanner: a rod downwards, and cones ahead and to the sides that stay just clear of the ground.
#include <algorithm>

#include "kyl/data/cloud/CloudCore.h"
#include "kyl/data/cloud/PointCloud.h"
#include "kyl/foundation/TBBHelper.h"
#include "kyl/partition/selection/PointTests_internal.h"
#include "kyl/partition/selection/SelectInto_internal.h"
#include "kyl/partition/selection/SelectWalk.h"
#include "kyl/partition/selection/shape/SelPrcCone.h"
#include "kyl/partition/selection/shape/SelPrcCyl.h"
#include "kyl/scanner/trajectory/Trajectory.h"

namespace kyl::Scanner {

namespace {

using namespace Partition::Selection;
using Node = Trajectory::ExtendedNode;
constexpr double Unset = Trajectory::Unset;

constexpr double RodLength = 15.0, RodRadius = 0.5;       // metres: finds the ground under the scanner
constexpr double ConeLength = 10.0, ConeTipRadius = 0.5;  // metres: finds walls beside it
constexpr double GroundClearance = 0.5;                   // of the far end of a cone
constexpr double NoGround = Unset / 10.0;                 // also what was interpolated towards an unset pose
constexpr std::size_t PosesOfATask = 100;                 // so that the work of a task outweighs its start

bool Holds(const SelPrcCyl& rod, const PointInfo& point) { return rod.CompSelected(point, nullptr) == SelProc_CompIn; }
bool Holds(const SelPrcCone& cone, const PointInfo& point) {
    return cone.CompSelected(point.Point, point.Subset, nullptr) == SelProc_CompIn;
}

// Looks for the nearest of the points that a shape would select. It lists none, and skips the cells beyond the nearest
// so far: a probe costs the same however large the cloud is.
template <class Shape>
struct NearestIn : SelectProc3D {
    const Shape& Probe;
    GPointDouble From;
    double Distance;

    NearestIn(const Shape& probe, const GPointDouble& from, double limit) : Probe(probe), From(from), Distance(limit) {}

    SelProc_VoxSelectedOutput VoxSelected(VoxOcExplo3D* cell) const {
        const bool isTooFar = (cell->centre - From).Length() - cell->size * HalfDiagonal > Distance;
        return isTooFar || Probe.VoxSelected(cell) == SelProc_VoxAllOut ? SelProc_VoxAllOut : SelProc_VoxExplore;
    }
    SelProc_CompSelectedOutput CompSelected(const PointInfo& point, SelectedComp*) {
        const double distance = (WorldPoint(point.Point, point.Subset) - From).Length();
        if (distance < Distance && Holds(Probe, point)) Distance = distance;
        return SelProc_CompOut;
    }
};

// The limit when no point is nearer.
template <class Shape>
double DistanceWithin(const VoxOcExplo3D& root, const Shape& probe, const GPointDouble& from, double limit) {
    NearestIn nearest(probe, from, limit);
    Select(root, nearest);
    return nearest.Distance;
}

void Probe(const VoxOcExplo3D& root, Node& node) {
    const GPointDouble position(node.pose.t);
    const GPointDouble below = position - RodLength * node.pose.Column(1).Normalized();
    if (!below.IsValid()) return;
    const SelPrcCyl rod(position, below, 0.0, RodRadius, false);
    node.altitude = DistanceWithin(root, rod, position, node.altitude);
    if (node.altitude >= NoGround) return;

    node.surrounding = std::min(node.surrounding, ConeLength);
    for (const GVector3& axis : {-node.pose.Column(2), node.pose.Column(0), -node.pose.Column(0)}) {
        const Data::Feature::FCone cone(position + ConeLength * axis, -axis.Normalized(),
                                        node.altitude - GroundClearance, ConeTipRadius, ConeLength);
        node.surrounding = DistanceWithin(root, SelPrcCone(cone, 0.0), position, node.surrounding);
    }
}

void Interpolate(Node& node, const Node& a, const Node& b) {
    if (a.time == b.time) return;
    const double ratio = std::clamp((node.time - a.time) / (b.time - a.time), 0.0, 1.0);
    node.altitude = std::lerp(a.altitude, b.altitude, ratio);
    node.surrounding = std::lerp(a.surrounding, b.surrounding, ratio);
}

double Least(std::span<const Node> nodes, double Node::*value) {
    double least = Unset;
    for (const Node& node : nodes) least = std::min(least, node.*value);
    return least;
}

double Greatest(std::span<const Node> nodes, double Node::*value) {
    double greatest = std::numeric_limits<double>::min();
    for (const Node& node : nodes) greatest = std::max(greatest, node.*value);
    return greatest;
}

}  // namespace

void Trajectory::ComputeAltituteAndSurrounding(const PointCloud& cloud, double step) {
    if (m_Nodes.empty() || cloud.IsEmpty() || !CoreOf(cloud).GetOctree(true)) return;
    std::vector<Node*> probed = {&m_Nodes.front()};
    double way = 0.0;
    for (std::size_t i = 1; i < m_Nodes.size(); ++i) {
        way += (m_Nodes[i].pose.t - m_Nodes[i - 1].pose.t).Length();
        if (way < step && i + 1 < m_Nodes.size()) continue;
        probed.push_back(&m_Nodes[i]);
        way = 0.0;
    }
    const VoxOcExplo3D root = Partition::Octree3D::ConstructVoxOcExplo3D(cloud.Convert());
    Multithread::TBBHelper::ParallelForEach(Multithread::TBBHelper::MakeBlockedRange(probed, PosesOfATask),
                                            [&](Node* node) { Probe(root, *node); });
}

void Trajectory::ConsolidateAltitudeAndSurroundingData() {
    for (std::size_t from = 0, to = 1; to < m_Nodes.size(); ++to) {
        if (m_Nodes[to].surrounding == Unset && to + 1 < m_Nodes.size()) continue;
        for (std::size_t i = from + 1; i < to; ++i) Interpolate(m_Nodes[i], m_Nodes[from], m_Nodes[to]);
        from = to;
    }
}

double Trajectory::ComputeMinimumAltitude() const { return Least(m_Nodes, &Node::altitude); }
double Trajectory::ComputeMaximumAltitude() const { return Greatest(m_Nodes, &Node::altitude); }
double Trajectory::ComputeMinimumSurrounding() const { return Least(m_Nodes, &Node::surrounding); }
double Trajectory::ComputeMaximumSurrounding() const { return Greatest(m_Nodes, &Node::surrounding); }

}  // namespace kyl::Scanner
