// The points of a cloud nearest to a cutting plane, in two walks over its octree.
//
// The first only counts the points of the leaves that the plane cuts, and learns how far they lie from the axis. After
// StartAccumulation the second, which needs a "best" record, takes these points and then the nearest others.
#pragma once

#include <cstdint>
#include <vector>

#include "kyl/math/Matrix3x4.h"
#include "kyl/partition/selection/Select.h"

namespace kyl::Algo::Extraction::TunnelExtractorInternal {

class AveragePoints;

class SelPrcTunnelExtract : public Partition::Selection::SelectProc3D {
public:
    SelPrcTunnelExtract(const GPointDouble& center, const GVector3& direction, const Matrix3x4& matrixWorld2Local);

    Partition::Selection::SelProc_VoxSelectedOutput VoxSelected(Partition::Octree3D::VoxOcExplo3D* cell);
    Partition::Selection::SelProc_CompSelectedOutput CompSelected(void* point, const Data::Cloud::GCloudSubset* subset,
                                                                  Partition::Selection::SelectedComp* bound);

    std::uint32_t GetNbPointsInSlab() const { return m_NbPointsInSlab; }  // in the leaves that the plane cuts
    double ComputeMaxRho() const;  // the radius that a tenth of the directions with points exceed, strays aside
    // The average points, which are borrowed, get all points of the slab, and further ones up to the target.
    void StartAccumulation(std::uint32_t target, AveragePoints* averagePoints);
    void FinishAccumulation();  // and they are averaged

private:
    enum class Mode { Statistics = 0, Accumulation = 1, Finished = 2 };
    struct CutLeaf {  // its centre, around the axis
        std::size_t Degree;
        double Radius;
    };
    struct TunnelPointRecord {
        GPointDouble Point;
        float Key;  // its squared distance from the plane

        bool operator<(const TunnelPointRecord& other) const { return Key < other.Key; }
    };

    GPointDouble m_Center;
    GVector3 m_Direction;
    Matrix3x4 m_MatrixWorld2Local;
    double m_UnitCellHalfExtentSquare;  // along the direction
    Mode m_Mode = Mode::Statistics;
    std::vector<CutLeaf> m_CutLeaves;
    std::uint32_t m_NbPointsInSlab = 0;
    std::uint32_t m_NbPointsAdded = 0;
    AveragePoints* m_AveragePoints = nullptr;
    std::uint32_t m_Capacity = 0;                  // of points beyond the slab
    std::vector<TunnelPointRecord> m_KeptRecords;  // a heap, the farthest on top
};

}  // namespace kyl::Algo::Extraction::TunnelExtractorInternal
