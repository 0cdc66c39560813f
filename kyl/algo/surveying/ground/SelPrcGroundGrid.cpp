// A cone spreads from the four corners of its point's cell, each into its own quadrant, and stops at the nodes that are
// lower already. The first points lower the whole grid, the later ones hardly a node; so the walk begins with the cells
// of the octree that lie deepest under the grid, and leaves out those that have come to lie above it.
#include <algorithm>
#include <cmath>
#include <limits>
#include <new>
#include <numbers>

#include "kyl/algo/surveying/ground/SelPrcGroundGrid_internal.h"
#include "kyl/foundation/TBBHelper.h"
#include "kyl/math/Scalars_internal.h"
#include "kyl/partition/selection/SelectInto_internal.h"
#include "kyl/partition/selection/SelectWalk.h"

namespace kyl::Algo::Surveying {

using namespace Partition::Selection;

namespace {

constexpr double Slack = 1e-5;                   // in steps; keeps the sides of the box off the outermost nodes
constexpr double MaxNodeCount = 1 << 28;         // they take some 25 GB
constexpr std::uint32_t MaxRankedCells = 20000;  // by then the grid is about down, and depth first is cheaper
constexpr double ProgressDecay = 0.1;            // the last point costs about a tenth of the first

// A node that has no record is only averaged when its cells hold so many points, and so much weight.
constexpr std::size_t LeastPoints = 6;
constexpr double LeastWeight = 2.0;  // the sum of how far they lie within its reach, in steps of the grid

double OriginBelow(double least, double step) {
    const double origin = std::floor(least / step) * step;
    return origin > least - Slack * step ? origin - step : origin;
}

double HorizontalDistance(const GVector3& d) { return std::sqrt(d.x * d.x + d.y * d.y); }

}  // namespace

SelPrcGroundGrid::SelPrcGroundGrid(const GCloud* cloud, double step, double angleDegrees, Thermometer* thermometer)
    : m_Step(std::abs(step)),
      m_AngleRad(angleDegrees * Degree),
      m_TanAngle(std::tan(m_AngleRad)),
      m_TanAngle2(m_TanAngle * m_TanAngle),
      m_Thermometer(thermometer),
      m_ProgressRatio(std::pow(ProgressDecay, 1.0 / double(std::max<std::size_t>(cloud->GetNumber(), 1)))),
      m_Progress(thermometer, 1.0 - ProgressDecay) {
    if (step == 0.0) return;
    const GPointDouble lower = cloud->GetLowerPoint(), upper = cloud->GetUpperPoint();
    if (cloud->GetRestrictedBBox(m_BoxMin, m_BoxMax, nullptr) != 0) m_BoxMin = lower, m_BoxMax = upper;

    m_OriginX = OriginBelow(m_BoxMin.x, m_Step);
    m_OriginY = OriginBelow(m_BoxMin.y, m_Step);
    const double lastColumn = std::trunc((m_BoxMax.x - m_OriginX) / m_Step + Slack);
    const double lastRow = std::trunc((m_BoxMax.y - m_OriginY) / m_Step + Slack);
    if (!(lastColumn >= 0.0 && lastRow >= 0.0 && (lastColumn + 2.0) * (lastRow + 2.0) <= MaxNodeCount)) return;
    m_LastColumn = int(lastColumn), m_ColumnCount = m_LastColumn + 2;
    m_LastRow = int(lastRow), m_RowCount = m_LastRow + 2;

    const GVector3 extent = upper - lower;
    const double width = std::max(extent.x, extent.y);
    m_StartHeight = m_BoxMax.z + (width > extent.z ? width : 0.0);
    m_HighestCorner = m_BoxMax.z + std::numbers::sqrt2 * m_Step / m_TanAngle;

    // Rounding may have put the outermost points beyond the cloud's box. A side that cuts off no stray cuts off
    // nothing.
    for (std::size_t axis = 0; axis < 3; ++axis) {
        if (m_BoxMin[axis] <= lower[axis]) m_BoxMin[axis] = std::numeric_limits<double>::lowest();
        if (m_BoxMax[axis] >= upper[axis]) m_BoxMax[axis] = std::numeric_limits<double>::max();
    }

    try {
        m_Records.resize(Offset({m_ColumnCount, 0}));
        m_Nodes.reserve(m_Records.size());
    } catch (const std::bad_alloc&) {
        m_Records = std::vector<GroundCellRecord>();
        return;
    }
    for (int i = 0; i < m_ColumnCount; ++i)
        for (int j = 0; j < m_RowCount; ++j)
            m_Nodes.push_back({{m_OriginX + i * m_Step, m_OriginY + j * m_Step, m_StartHeight}});
}

bool SelPrcGroundGrid::TouchesBox(const VoxOcExplo3D& cell) const {
    const GPointDouble& c = cell.centre;
    const double h = cell.size / 2.0;
    return c.x + h >= m_BoxMin.x && c.x - h <= m_BoxMax.x && c.y + h >= m_BoxMin.y && c.y - h <= m_BoxMax.y &&
           c.z + h - m_BoxMin.z >= -Slack * m_Step && c.z - h - m_BoxMax.z <= Slack * m_Step;
}

GridIndex SelPrcGroundGrid::NearestCell(double x, double y) const {
    const auto index = [&](double offset, int last) {
        return offset > 0.0 ? int(std::min(offset / m_Step, double(last))) : 0;
    };
    return {index(x - m_OriginX, m_LastColumn), index(y - m_OriginY, m_LastRow)};
}

double SelPrcGroundGrid::SurfaceHeight(GridIndex cell, const GPointDouble& p) const {
    const GPointDouble& origin = Node(cell).Position;
    const double x = std::clamp((p.x - origin.x) / m_Step, 0.0, 1.0),
                 y = std::clamp((p.y - origin.y) / m_Step, 0.0, 1.0);
    const auto along = [&](int i) {
        return std::lerp(Node({cell.i + i, cell.j}).Position.z, Node({cell.i + i, cell.j + 1}).Position.z, y);
    };
    return std::lerp(along(0), along(1), x);
}

std::optional<double> SelPrcGroundGrid::LoweredHeight(const GroundNode& node, const GPointDouble& apex) const {
    const GVector3 offset = node.Position - apex;
    if (!IsInsideCone(offset, m_TanAngle2)) return std::nullopt;
    // Far from height 0, rounding may leave nothing of the way down.
    const double height = apex.z + HorizontalDistance(offset) / m_TanAngle;
    return height < node.Position.z ? std::optional(height) : std::nullopt;
}

// ---- The walk

void SelPrcGroundGrid::Walk(const VoxOcExplo3D& root, const Craters* craters) {
    m_Craters = craters;
    m_OpenedCells = 0;
    m_ProgressTerm = 1.0;
    Select(root, *this);
    m_Craters = nullptr;
}

void SelPrcGroundGrid::AccountFor(std::uint32_t pointCount) {
    if (!m_Thermometer) return;
    m_ProgressTerm *= pointCount == 1 ? m_ProgressRatio : std::pow(m_ProgressRatio, pointCount);
    m_Progress.Progress(1.0 - m_ProgressTerm, ProgressMode::Position);
}

bool SelPrcGroundGrid::TouchesCrater(const VoxOcExplo3D& cell) const {
    const double h = cell.size / 2.0;
    return std::ranges::any_of(*m_Craters, [&](const Data::Primitive::VertexBase& crater) {
        const double dx = std::max(std::abs(crater.Position.x - cell.centre.x) - h, 0.0);
        const double dy = std::max(std::abs(crater.Position.y - cell.centre.y) - h, 0.0);
        const double radius = crater.Colour.GetValueFloat();
        return dx * dx + dy * dy <= radius * radius;
    });
}

SelProc_VoxSelectedOutput SelPrcGroundGrid::VoxSelected(VoxOcExplo3D* cell) {
    if (m_Nodes.empty() || !cell->voxel) return SelProc_VoxStopOut;
    if (!TouchesBox(*cell)) return SelProc_VoxAllOut;

    // The four nodes around the cell's centre are held against the four corners of its bottom.
    bool isOpened = false;
    double key = std::numbers::pi;  // any start above the 0 of cells that aren't ranked would do
    if (!m_Craters || TouchesCrater(*cell)) {
        const double h = cell->size / 2.0;
        const GridIndex first = NearestCell(cell->centre.x, cell->centre.y);
        for (const GridIndex at : Corners(first)) {
            const GPointDouble corner = cell->centre + GVector3(at.i > first.i ? h : -h, at.j > first.j ? h : -h, -h);
            const GVector3 d = Node(at).Position - corner;
            const double across = d.x * d.x + d.y * d.y, depth = d.z * d.z;
            const bool isNear = across <= 2.0 * h * h, isAbove = d.z > 0.0;
            if (isNear && isAbove)
                key -= depth;
            else if (isNear)
                key += std::min(depth - across * m_TanAngle2, 0.0);
            else if (isAbove)
                key += std::min(across * m_TanAngle2 - depth, 0.0);
            isOpened |= isNear || isAbove;
        }
    }
    if (!isOpened) {
        AccountFor(cell->voxel->GetPointCount());
        return SelProc_VoxAllOut;
    }
    const bool isRanked = m_OpenedCells <= MaxRankedCells;
    m_OpenedCells += isRanked;
    cell->score = isRanked ? key : 0.0;
    return SelProc_VoxExplore;
}

void SelPrcGroundGrid::PushCellCorners(GridIndex cell) {
    for (const GridIndex at : Corners(cell))
        m_NodeStack.push_back({at, {at.i > cell.i ? 1 : -1, at.j > cell.j ? 1 : -1}, true});
}

void SelPrcGroundGrid::PushOnwards(const Front& from) {
    if (Node(from.At).Position.z > m_HighestCorner) return;
    const auto [i, j] = from.At;
    for (const GridIndex next : {GridIndex{i + from.Onwards.i, j}, GridIndex{i, j + from.Onwards.j}})
        if (HasNode(next)) m_NodeStack.push_back({next, from.Onwards});
}

SelProc_CompSelectedOutput SelPrcGroundGrid::CompSelected(void* point, const GCloudSubset* subset, SelectedComp*) {
    if (m_Nodes.empty()) return SelProc_CompStopIn;
    AccountFor(1);
    const GPointDouble p = WorldPosition({point, subset});
    if (!IsInBox(p) || IsExcluded(point)) return SelProc_CompIgnore;

    PushCellCorners(NearestCell(p.x, p.y));
    while (!m_NodeStack.empty()) {
        const Front front = m_NodeStack.back();
        m_NodeStack.pop_back();
        GroundNode& node = Node(front.At);
        const std::optional<double> height = LoweredHeight(node, p);
        if (!height) continue;
        node.Position.z = *height;
        if (front.IsSeed) {
            Link(front.At).m_Point = {point, subset};
            node.IsFrozen = false;
        } else {
            node.Record = nullptr;
        }
        PushOnwards(front);
    }
    return SelProc_CompIgnore;
}

// The defined nodes go down first, each by its own point. So the cones that spread afterwards stop at the next defined
// node, where they would else run on to the end of the grid.
void SelPrcGroundGrid::RecomputeEnvelope() {
    for (GroundNode& node : m_Nodes) {
        node.Position.z = m_StartHeight;
        if (node.IsDefined()) node.Position.z = LoweredHeight(node, node.DefiningPoint()).value_or(m_StartHeight);
    }
    for (const GroundNode& defined : m_Nodes) {
        if (!defined.IsDefined()) continue;
        const GPointDouble p = defined.DefiningPoint();
        PushCellCorners(NearestCell(p.x, p.y));
        while (!m_NodeStack.empty()) {
            const Front front = m_NodeStack.back();
            m_NodeStack.pop_back();
            GroundNode& node = Node(front.At);
            const std::optional<double> height = LoweredHeight(node, p);
            if (height) node.Position.z = *height;
            if (height || &node == &defined) PushOnwards(front);
        }
    }
}

// ---- Averaging. Each point is moved along the slope to its node, or on steep ground the heights would tell where the
// points happen to lie. Records that aren't linked have no points, so a node reads nothing that another one writes.

std::size_t SelPrcGroundGrid::CountPointsBefore(GridIndex at) const {
    std::size_t count = 0;
    for (const GridIndex cell : {GridIndex{at.i - 1, at.j}, {at.i - 1, at.j - 1}, {at.i, at.j - 1}})
        if (HasNode(cell)) count += m_Records[Offset(cell)].m_Points.size();
    return count;
}

// What the surface rises along x and y, per unit.
GVector3 SelPrcGroundGrid::SlopeAt(GridIndex at) const {
    const auto along = [&](GridIndex before, GridIndex after) {
        if (!HasNode(before)) before = at;
        if (!HasNode(after)) after = at;
        return (Node(after).Position.z - Node(before).Position.z) /
               (m_Step * (after.i - before.i + after.j - before.j));
    };
    return {along({at.i - 1, at.j}, {at.i + 1, at.j}), along({at.i, at.j - 1}, {at.i, at.j + 1}), 0.0};
}

void SelPrcGroundGrid::AverageNode(GridIndex at, const GVector3& slope) {
    const auto forEachPoint = [&](const auto& visit) {
        for (const GridIndex cell : {GridIndex{at.i, at.j - 1}, {at.i - 1, at.j - 1}, {at.i - 1, at.j}, at})
            if (HasNode(cell))
                for (const LightSelectedComp& point : m_Records[Offset(cell)].m_Points)
                    visit(point, WorldPosition(point));
    };
    GroundNode& node = Node(at);
    const double reach = m_Step * 1.4142135623731;  // a hair more than a cell's diagonal: all weights are above 0
    double weights = 0.0, rises = 0.0, base = 0.0;
    forEachPoint([&](const LightSelectedComp&, const GPointDouble& p) {
        if (weights == 0.0) base = p.z;
        const double weight = reach - HorizontalDistance(p - node.Position);
        weights += weight;
        const GVector3 offset = p - node.Position;
        rises += weight * (p.z - base - (offset.x * slope.x + offset.y * slope.y));
    });
    if (weights == 0.0) node.Record = nullptr;
    if (!node.Record && weights < LeastWeight * m_Step) return;

    node.Position.z = base + rises / weights;
    GroundCellRecord& record = Link(at);
    double nearest = std::numeric_limits<double>::infinity();
    forEachPoint([&](const LightSelectedComp& point, const GPointDouble& p) {
        const double distance = (p - node.Position).SquareLength();
        if (distance < nearest) nearest = distance, record.m_Point = point;
    });
}

void SelPrcGroundGrid::ComputeAverageHeight() {
    std::vector<GVector3> slopes(m_Nodes.size());  // the nodes move meanwhile
    Multithread::TBBHelper::ParallelForEach(Multithread::Indices(0, m_ColumnCount, 1), [&](int i) {
        for (int j = 0; j < m_RowCount; ++j) slopes[Offset({i, j})] = SlopeAt({i, j});
    });
    Multithread::TBBHelper::ParallelForEach(Multithread::Indices(0, m_LastColumn + 1, 1), [&](int i) {
        for (int j = 0; j <= m_LastRow; ++j)
            if (Node({i, j}).IsDefined() || CountPointsBefore({i, j}) >= LeastPoints)
                AverageNode({i, j}, slopes[Offset({i, j})]);
    });
}

}  // namespace kyl::Algo::Surveying
