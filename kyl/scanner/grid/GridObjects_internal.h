// The grids in a table. One that begins with elements chooses its frame by them: z is the scanning direction, and the
// origin their first point that isn't wild.
#pragma once

#include "kyl/scanner/grid/GridInterpolators_internal.h"
#include "kyl/scanner/grid/IGridObject.h"
#include "kyl/scanner/grid/IGridTable.h"

namespace kyl::Scanner {

// How a hand moves from one stripe to another. Each vector is of length 1, or null when there is no telling.
struct StripeFrame {
    StripeFrame() = default;
    StripeFrame(const StripeData& other, const StripeData& reference);  // both with points

    GVector3 Direction;  // in which the reference was scanned; the other two lie across it
    GVector3 Chord;      // from its last point to its first
    GVector3 Motion;     // of the scanner
};

// One that came from a file, or from the caller: whether of stripes or of tiles isn't known any more.
class FinishedGridObject final : public IGridObject {
public:
    explicit FinishedGridObject(std::unique_ptr<GridHex> finished) : IGridObject(std::move(finished), Validated) {}
};

class StripeGridObject final : public IGridObject {
public:
    StripeGridObject(const StripeData* newest, const StripeData* previous, double cellSize, double maxHoleSize,
                     bool fillStripeEnds, bool limitGapToHoleSize);

    bool Add(const StripeData& stripe);

    StripeFrame frame;
    std::unique_ptr<StripeGridInterpolator> interpolator;
};

class TileGridObject final : public IGridObject {
public:
    TileGridObject(const TileData& tile, double cellSize, double maxMergingDist);  // one that can start a grid
    static bool CanStartGrid(const TileData& tile);                                // it has a valid point

    bool Add(const TileData& tile);

    GVector3 direction;
    std::unique_ptr<TileGridInterpolator> interpolator;
};

}  // namespace kyl::Scanner
