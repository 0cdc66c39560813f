// The grid of heights on which the ground is found, and the walk over the cloud that lowers it.
//
// Each point is the apex of a cone that opens upwards, and pulls down the nodes that lie inside. After the walk the
// nodes follow the lower envelope of all cones. A node is "defined" when the point that pulled it lowest lies in one of
// its four cells: there the grid touches the ground. Under a roof, it hangs from the cones of the ground around.
#pragma once

#include <array>
#include <cstdint>
#include <limits>
#include <optional>
#include <unordered_set>
#include <vector>

#include "kyl/data/cloud/GCloud.h"
#include "kyl/data/primitive/VertexBase.h"
#include "kyl/partition/selection/Select.h"
#include "kyl/partition/VoxOcExplo3D.h"
#include "kyl/platform/Progress.h"

namespace kyl::Algo::Surveying {

using Data::Cloud::GCloudSubset;
using Partition::Octree3D::VoxOcExplo3D;
using Partition::Selection::LightSelectedComp;
using Partition::Selection::SelectedComp;
using Partition::Selection::SelProc_CompSelectedOutput;
using Partition::Selection::SelProc_VoxSelectedOutput;

using Craters = std::vector<Data::Primitive::VertexBase>;  // with their radii as values

inline GPointDouble WorldPosition(const LightSelectedComp& point) {
    return point.m_Subset->GetMatrix() * GPointDouble(*static_cast<const GPointSimple*>(point.m_Comp));
}

// Of a node, and of the cell whose lowest corner that is: the column runs along x, the row along y.
struct GridIndex {
    int i = 0, j = 0;
};

struct GroundCellRecord {
    LightSelectedComp m_Point;                                // that defines the node, if any
    double m_Threshold = 0.0;                                 // up to this height the points of the cell are ground,
    double m_Clearance = std::numeric_limits<double>::max();  // and so far above the surface through its corners
    std::vector<LightSelectedComp> m_Points;                  // those points
};

struct GroundNode {
    GPointDouble Position;
    GroundCellRecord* Record = nullptr;  // its own, while it is linked to that
    bool IsFrozen = false;               // it was defined at the last FreezeDefinedNodes, and hasn't been lowered since

    bool IsDefined() const { return Record && Record->m_Point.m_Comp; }
    GPointDouble DefiningPoint() const { return WorldPosition(Record->m_Point); }
};

struct SelPrcGroundGrid : Partition::Selection::SelectProc3D {
    // A node that a cone is about to reach, with the directions, 1 or -1, in which the cone spreads on from there.
    struct Front {
        GridIndex At, Onwards;
        bool IsSeed = false;  // a corner of the cell of the apex
    };

    std::vector<GroundNode> m_Nodes;  // column by column; none when there is no grid
    std::vector<GroundCellRecord> m_Records;
    double m_Step = 0.0;
    int m_RowCount = 0, m_ColumnCount = 0;  // of nodes
    int m_LastRow = 0, m_LastColumn = 0;    // of cells
    double m_OriginX = 0.0, m_OriginY = 0.0;
    double m_AngleRad = 0.0, m_TanAngle = 0.0, m_TanAngle2 = 0.0;  // between the vertical and the side of a cone
    GPointDouble m_BoxMin, m_BoxMax;                               // points outside don't count
    double m_StartHeight = 0.0;
    // No corner of a cell with points ends up above this: what a cone does from there on, it does to empty land.
    double m_HighestCorner = 0.0;
    std::unordered_set<const void*> m_ExcludedSet;  // nor do these

    // The thermometer, which may be null, outlives the grid.
    SelPrcGroundGrid(const GCloud* cloud, double step, double angleDegrees, Thermometer* thermometer);

    // Lowers the nodes by the points of the octree; with craters, by those in the cells that touch one.
    void Walk(const VoxOcExplo3D& root, const Craters* craters = nullptr);
    SelProc_VoxSelectedOutput VoxSelected(VoxOcExplo3D* cell);
    SelProc_CompSelectedOutput CompSelected(void* point, const GCloudSubset* subset, SelectedComp*);

    // Makes the heights the lower envelope of the cones of the defining points alone. These stay as they are.
    void RecomputeEnvelope();
    // Gives each node the weighted mean height of the ground points in its four cells, and the nearest of them.
    void ComputeAverageHeight();

    std::size_t Offset(GridIndex at) const { return std::size_t(at.i) * std::size_t(m_RowCount) + std::size_t(at.j); }
    GroundNode& Node(GridIndex at) { return m_Nodes[Offset(at)]; }
    const GroundNode& Node(GridIndex at) const { return m_Nodes[Offset(at)]; }
    bool HasNode(GridIndex at) const { return at.i >= 0 && at.i < m_ColumnCount && at.j >= 0 && at.j < m_RowCount; }
    bool HasCell(GridIndex at) const { return at.i >= 0 && at.i <= m_LastColumn && at.j >= 0 && at.j <= m_LastRow; }
    GroundCellRecord& Link(GridIndex at) { return *(Node(at).Record = &m_Records[Offset(at)]); }
    static std::array<GridIndex, 4> Corners(GridIndex c) {
        return {c, {c.i, c.j + 1}, {c.i + 1, c.j}, {c.i + 1, c.j + 1}};
    }

    bool IsInBox(const GPointDouble& p) const {
        return p.x >= m_BoxMin.x && p.x <= m_BoxMax.x && p.y >= m_BoxMin.y && p.y <= m_BoxMax.y && p.z >= m_BoxMin.z &&
               p.z <= m_BoxMax.z;
    }
    bool TouchesBox(const VoxOcExplo3D& cell) const;
    bool IsExcluded(const void* point) const { return !m_ExcludedSet.empty() && m_ExcludedSet.contains(point); }
    GridIndex NearestCell(double x, double y) const;  // the one that holds the place, if it lies in the grid

    bool IsGround(GridIndex cell, const GPointDouble& p) const {
        const GroundCellRecord* const record = Node(cell).Record;
        return record && p.z <= record->m_Threshold && p.z - record->m_Clearance <= SurfaceHeight(cell, p);
    }

    // The height of the cone of a point at a node, if the node lies inside the cone.
    std::optional<double> LoweredHeight(const GroundNode& node, const GPointDouble& apex) const;

private:
    double SurfaceHeight(GridIndex cell, const GPointDouble& p) const;  // bilinear
    void PushCellCorners(GridIndex cell);
    void PushOnwards(const Front& from);
    bool TouchesCrater(const VoxOcExplo3D& cell) const;
    void AccountFor(std::uint32_t pointCount);
    std::size_t CountPointsBefore(GridIndex at) const;
    GVector3 SlopeAt(GridIndex at) const;
    void AverageNode(GridIndex at, const GVector3& slope);

    std::vector<Front> m_NodeStack;
    const Craters* m_Craters = nullptr;  // of the walk under way
    std::uint32_t m_OpenedCells = 0;
    Thermometer* m_Thermometer;
    double m_ProgressRatio, m_ProgressTerm = 1.0;
    General::ThermProgress m_Progress;
};

template <class Visit>
void ForEachCell(const SelPrcGroundGrid& grid, const Visit& visit) {
    for (int i = 0; i <= grid.m_LastColumn; ++i)
        for (int j = 0; j <= grid.m_LastRow; ++j) visit(GridIndex{i, j});
}

// Whether a point at that offset from the apex lies inside a cone; one on its side, but for rounding, doesn't.
inline bool IsInsideCone(const GVector3& offset, double squaredTangent) {
    return offset.z > 0.0 &&
           offset.x * offset.x + offset.y * offset.y < 0.99999999999 * offset.z * offset.z * squaredTangent;
}

}  // namespace kyl::Algo::Surveying
