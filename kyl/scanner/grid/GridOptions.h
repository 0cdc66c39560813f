// The settings and the answers of a grid table. Lengths are in the units of the points.
#pragma once

#include <cstdint>
#include <optional>

namespace kyl::Scanner {

// Whether a stripe or a tile continues the current grid.
enum class GridElementInsertion : std::uint32_t {
    Compatible = 0,
    InvalidOrientation = 1,    // no scanning direction; or a tile without the scanner's position
    DirectionChanged = 2,      // too far from the directions with which the grid began
    Backward = 3,              // a stripe doesn't advance beyond the one before
    Reversed = 4,              // its points run the other way
    NoDisplacement = 5,        // its scanner has no position, or hasn't moved sideways
    WrongAcquisitionType = 6,  // stripes and tiles don't mix
    InvalidElement = 255,      // null, or without points or runs
};

namespace IsMisaligned {

enum class ExitCode : std::uint32_t {
    Aligned = 0,     // with some grid; or there is no grid at all
    Misaligned = 1,  // with some grid, and aligned with none
    NotEnoughPoints = 2,
    NotOverlapping = 3,
    InvalidInput = 4,      // null, or no scanning direction
    NoCompatibleGrid = 5,  // none that is validated was scanned from about that direction
    GridTooFar = 6,        // so far that it is taken for another surface
};

struct Output {
    // Of the sampled points beyond the allowed distance, if there are any. Only with Aligned and Misaligned.
    std::optional<double> rmsDistance;
};

}  // namespace IsMisaligned

struct IsMisalignedOptions {       // not stored in files
    std::uint32_t MinNbPts = 100;  // of an element that is tested
    // The share of the points that is sampled, and the share of those that must lie over a grid and not too far from
    // it.
    double PercentageCheck = 0.25;
    double PercentageMisaligned = 0.33;  // the share of the sampled points that may lie beyond the allowed distance
    double TooFarFactor = 5.0;           // times the allowed distance
};

struct GridOptions : IsMisalignedOptions {
    // Within which two tiles, grids or meshes that face alike show the same surface. A length, so the default suits
    // millimetres: it wants to be above the scanner's drift, and below the steps and walls of the part.
    double MaxMergingDist = 1.0;
    double MaxTriangleFactor = 10.0;  // see IsSmallTriangle
    // Holes of a grid are filled up to about this width, and those of the final mesh when they are no longer than a
    // circle of this radius. 0: none.
    double MaxHoleSize = 0.0;
    // Rings of cells beside a seam between grids, over which their distance there is blended out. A seam also keeps so
    // far from the rim of a grid and from its steps; with 0 it may lie on them, and stay open.
    std::int32_t SmoothingFactor = 5;
    std::int32_t BorderRadius = 1;   // rings to either side of a seam that both grids keep
    std::int32_t TransferDepth = 0;  // a sliver of an older grid, up to so many rings wide, moves into the new one
    bool NoMergeOnTransfer = false;  // see IGridTable::Transfer
    bool FillStripeEnds = false;     // the ends of runs fill their cells even when they miss the centres
    bool LimitGapToHoleSize = true;  // stripes that are MaxHoleSize apart aren't joined, unless that is 0
    bool NoCurvature = false;        // grids are validated without curvature scores, and qualities don't count them
};

struct FinalizeOptions {
    struct Treatment {
        enum : std::int32_t { None = 0, Smoothing = 1, Remeshing = 2 };
    };

    bool SkipReduction = false;  // else edges grow long where the surface is flat
    bool DoFillHoles = false;    // see GridOptions::MaxHoleSize
    std::int32_t FinalTreatment = Treatment::None;
    std::uint32_t MinTrianglesPerPiece = 0;
    // The factors count in cells.
    double MaxEdgeLengthFactor = 10.0;  // of the reduction
    // These three are for the remeshing against the cloud, see RemeshWithCloudInterpolated.
    double DeviationErrorFactor = 0.1;
    double MinimalTriangleSizeFactor = 1.0;
    std::int32_t MaximalNumberOfTriangle = 10'000'000;
    std::uint16_t SmoothingIntensity = 1;  // see MeshSmoothing
};

}  // namespace kyl::Scanner
