// What writes stripes and tiles into a grid. Both zip two rows of points into a strip of triangles, and sample that.
#pragma once

#include <span>
#include <vector>

#include "kyl/platform/Memory.h"
#include "kyl/scanner/grid/GridHex.h"
#include "kyl/scanner/sensor/StripeData.h"
#include "kyl/scanner/sensor/TileData.h"

namespace kyl::Scanner {

template <class Element>
class IGridInterpolator : public AllocatedObject {
public:
    virtual ~IGridInterpolator() = default;
    virtual bool Add(const Element& element) = 0;  // whether any cell was written
};

// Joins each stripe to the one before. A sample replaces what its cell held.
class StripeGridInterpolator final : public IGridInterpolator<StripeData> {
public:
    using Run = std::span<const GPointDouble>;

    StripeGridInterpolator(GridHex& grid, double maxHoleSize, bool fillStripeEnds, bool limitGapToHoleSize);

    bool Add(const StripeData& stripe) override;  // which stays as it is until the next call has returned

private:
    enum class Order { OlderFirst, NewerFirst };
    bool MatchRuns(std::vector<Run>& first, std::vector<Run>& second, Order order, std::vector<Run>* unmatched);
    bool InterpolatePoints(Run older, Run newer);

    GridHex& m_Grid;
    double m_SquareGapLimit;
    bool m_FillStripeEnds;
    const StripeData* m_Older = nullptr;
    const StripeData* m_Newer = nullptr;
};

// Joins each row of a tile to the one before. A sample is averaged into its cell, unless it is too far from it.
class TileGridInterpolator final : public IGridInterpolator<TileData> {
public:
    TileGridInterpolator(GridHex& grid, double maxMergingDist) : m_Grid(grid), m_MaxMergingDist(maxMergingDist) {}

    bool Add(const TileData& tile) override;

private:
    using Row = std::span<const TilePoint>;
    bool InterpolatePoints(Row rowA, Row rowB, const GPointDouble* position);

    GridHex& m_Grid;
    double m_MaxMergingDist;
    double m_AvgSquareSpacing = 0.0;  // in the first tile that has any
};

}  // namespace kyl::Scanner
