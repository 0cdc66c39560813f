// Samples a strip of triangles at the centres of a grid's cells: a scanline rasterizer in the skewed frame.
//
// A strip runs between two rows of points. Slots 0 and 1 hold the current point of each; SetVertex pushes one of them
// into slot 2, which makes the next triangle.
#pragma once

#include <array>

#include "kyl/scanner/grid/GridHex.h"

namespace kyl {

class ITriangleInterpolator {
public:
    // Points are given in the world.
    explicit ITriangleInterpolator(const GridHex& grid, const GPointDouble& p0 = {}, const GPointDouble& p1 = {})
        : m_Grid(grid) {
        StartStrip({p0, {}}, {p1, {}});
    }
    virtual ~ITriangleInterpolator() = default;

    void StartStrip(const PointWithScore& a, const PointWithScore& b);
    void SetVertex(const PointWithScore& p, std::size_t slot);
    void SetScore(std::size_t slot, const Scanner::ScanningScore& score) { m_Vertices[slot].score = score; }
    GPoint2DIndex GetCell(std::size_t slot) const { return m_Cells[slot]; }

    // Whether any sample was taken. With fillEmpty, the corners are samples too, wherever they lie in their cells.
    bool Rasterize(bool fillEmpty);

private:
    // The sample is in the skewed frame. Returns whether it was taken.
    virtual bool ProcessCell(const PointWithScore& sample, const GPoint2DIndex& cell) = 0;

    void Place(const PointWithScore& p, std::size_t slot);
    bool RasterizeRow(const PointWithScore& a, const PointWithScore& b, bool fillEmpty);
    bool IsInside(const GPointDouble& p) const;

    const GridHex& m_Grid;
    std::array<PointWithScore, 3> m_Vertices;  // in the skewed frame
    std::array<GPoint2DIndex, 3> m_Cells;
    std::size_t m_LastSlot = 0;
};

// Hands the samples to a function.
template <class Operation>
class TriangleLambda : public ITriangleInterpolator {
public:
    TriangleLambda(const GridHex& grid, Operation operation)
        : ITriangleInterpolator(grid), m_Operation(std::move(operation)) {}

private:
    bool ProcessCell(const PointWithScore& sample, const GPoint2DIndex& cell) final {
        return m_Operation(sample, cell);
    }

    Operation m_Operation;
};

// The same, for the triangles with a corner in a marked cell.
template <class Operation, class Mark>
class TriangleLambdaVerify : public TriangleLambda<Operation> {
public:
    TriangleLambdaVerify(const GridHex& grid, Operation operation, const iS3_Grid<Mark>& marks)
        : TriangleLambda<Operation>(grid, std::move(operation)), m_Marks(marks) {}

    bool RasterizeVerified(bool fillEmpty) {
        const auto isMarked = [this](std::size_t slot) { return m_Marks.Find(this->GetCell(slot)) != nullptr; };
        return (isMarked(0) || isMarked(1) || isMarked(2)) && this->Rasterize(fillEmpty);
    }

private:
    const iS3_Grid<Mark>& m_Marks;
};

}  // namespace kyl
