// Meshes what a hand scanner sends, while it scans: either stripes or tiles.
//
//     // In millimetres, with points 0.25 apart.
//     const StripeFilter filter(2.0, 5, -1.0, -1.0, 0.5, 0.1, 0.0, StripeFilter::Mode::Smooth, 0.0, 0.0, {});
//     GridOptions options;
//     options.MaxHoleSize = 2.0;
//     const std::unique_ptr<IGridTable> table(IGridTable::Create(0.5, options));
//     const auto closeGrid = [&] {
//         table->ValidateCurrentGrid(nullptr, nullptr);
//         table->MergeCurrentGrid();
//     };
//     for (const StripeData& raw : stream) {
//         StripeData stripe;
//         if (filter.FilterStripe(raw, stripe) != StripeFilter::Code::Done) continue;
//         const GridElementInsertion answer = table->IsCompatible(&stripe, 0.9);
//         if (answer == GridElementInsertion::InvalidElement) continue;  // it saw nothing
//         if (answer == GridElementInsertion::NoDisplacement) continue;  // the hand rests: a new grid leaves a slit
//         if (answer != GridElementInsertion::Compatible) {
//             std::vector<StripeData> last;
//             for (const StripeData* const s : table->GetLastStripes()) last.push_back(*s);
//             closeGrid();
//             if (answer == GridElementInsertion::DirectionChanged)  // the sweep goes on round a bend
//                 for (std::size_t i = std::max<std::size_t>(last.size(), 6) - 6; i < last.size(); ++i)
//                     table->AddStripe(&last[i]);
//         }
//         table->AddStripe(&stripe);
//     }
//     closeGrid();
//     const Mesh mesh = table->FinalizeMesh({}, {}, nullptr);
//
// Both are needed: without a filter, a single wrong point draws a ridge along its stripe, and without a MaxHoleSize, a
// sheet spans whatever wasn't seen between two stripes. The options' defaults suit millimetres, see GridOptions.h.
//
// Each sweep of the hand is sampled into a height field of its own, see GridHex.h; one over a curved surface into
// several. These become one piece where they overlap by three cells: hence the six stripes, half a cell apart, that are
// added again. Scanning directions are of length 1 and point towards the scanner, and so the meshes face it. An element
// costs the same however many came before. Memory follows the scanned area, and that between stripes, however far
// apart, unless MaxHoleSize is set. One thread at a time uses a table. Elements stay the caller's; gauges may be null.
#pragma once

#include <vector>

#include "kyl/Fwd.h"
#include "kyl/platform/Result.h"
#include "kyl/scanner/grid/GridOptions.h"

namespace kyl::IO {
class FilePath;
}

namespace kyl::Scanner {

class StripeData;
class TileData;

// Holds saved tables. Only one that Create made will do.
class IMemoryBuffer {
public:
    static IMemoryBuffer* Create();  // empty; the caller owns it
    virtual ~IMemoryBuffer() = default;
};

class IGridTable {
public:
    using Misalignment = Container::Result<IsMisaligned::Output, IsMisaligned::ExitCode>;

    // The caller owns the table. The cell size is the edge length of its meshes, above 0; twice the points' spacing
    // suits.
    static IGridTable* Create(double cellSize);
    static IGridTable* Create(double cellSize, GridOptions options);
    virtual ~IGridTable() = default;

    // ---- Scanning
    // Whether the element continues the current grid: its directions may differ from the first ones up to that cosine.
    // The opposite view is another direction. A stripe's turn shows one stripe late, so close the grid between sweeps.
    virtual GridElementInsertion IsCompatible(const TileData* tile, double minCos) = 0;
    virtual GridElementInsertion IsCompatible(const StripeData* stripe, double minCos) = 0;
    // Whether a cell was written. They begin a grid when the last one is validated, loaded or transferred. That takes
    // two stripes, so the first one only waits. Within a grid, a later stripe replaces what it covers; tiles are
    // averaged.
    virtual bool AddStripe(const StripeData* stripe) = 0;
    virtual bool AddTile(const TileData* tile) = 0;

    virtual unsigned GetNumberOfGrids() const = 0;
    virtual double GetGridCellSize() const = 0;
    virtual int GetSmoothingFactor() const = 0;
    virtual double GetMaxMergingDist() const = 0;
    // Up to 10 since the last validation, the oldest first: the table's own copies, until it changes. Single points far
    // off the others are NaN in them.
    virtual std::vector<StripeData*> GetLastStripes() = 0;

    // Closes the current grid: scores its curvature, and fills its holes. The points of the cloud, which may be null,
    // get the quality of their cells as values. The gauge isn't used.
    virtual void ValidateCurrentGrid(PointCloud* cloud, Thermometer* progress) = 0;
    virtual void MergeCurrentGrid() = 0;  // with those before it, see GridMergeTable; once for each grid

    // ---- What there is so far. These append a mesh or a cloud for each grid: for each that is validated, where the
    // name says so. Vertices have their quality as value. 0, or 1 after an error or a requested stop.
    virtual unsigned GetAllValidPolys(std::vector<Mesh>& out, bool withScores, Thermometer* progress) = 0;
    // onlyChanged: an empty mesh stands for a validated grid that is as it was when its mesh was last handed out.
    virtual unsigned GetAllPolys(std::vector<Mesh>& out, bool onlyChanged, bool withScores, Thermometer* progress) = 0;
    virtual unsigned GetAllValidClouds(std::vector<PointCloud>& out, Thermometer* progress) = 0;
    virtual bool AreGridsValid() const = 0;  // all are validated

    // Takes over the other table's grids, and merges them unless NoMergeOnTransfer is set. An empty table goes on
    // with stripes or tiles as the other did.
    virtual void Transfer(IGridTable&& other) = 0;

    // ---- Whether the scanner has drifted: an element is held against the validated grids whose viewing axes make at
    // least that cosine with its direction. "distance" gets the rmsDistance, or -1.
    virtual IsMisaligned::ExitCode IsMisaligned(const TileData* tile, double iMaxDist, double minCos,
                                                double& distance) = 0;
    virtual Misalignment IsMisaligned(const TileData* tile, double iMaxDist, double minCos) = 0;
    virtual IsMisaligned::ExitCode IsMisaligned(const StripeData* stripe, double iMaxDist, double minCos,
                                                double& distance) = 0;
    virtual Misalignment IsMisaligned(const StripeData* stripe, double iMaxDist, double minCos) = 0;

    // One mesh of all grids, see GridFinalize::Finalize; empty when that gives none. Scanning may go on afterwards.
    virtual Mesh FinalizeMesh(const PointCloud& cloud, FinalizeOptions options, Thermometer* progress) = 0;

    // ---- Storing the grids, and the options from MaxMergingDist on. 0; or 1, and then nothing has changed.
    // Loaded grids replace the table's own, and are validated. Whether they are of stripes or tiles isn't stored: they
    // count as what the table held last. A new one goes on with either.
    virtual int SaveToFile(const IO::FilePath& path) = 0;
    virtual int LoadFromFile(const IO::FilePath& path) = 0;
    virtual int SaveToBuffer(IMemoryBuffer* buffer) = 0;    // at its end
    virtual int LoadFromBuffer(IMemoryBuffer* buffer) = 0;  // from its beginning

    // Moves the grids rigidly. The last stripes stay, so validate the current grid first.
    virtual void Transform(const Matrix3x4& motion) = 0;
};

}  // namespace kyl::Scanner
