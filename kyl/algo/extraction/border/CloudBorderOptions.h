// What the four algorithms for the borders of a cloud have in common.
//
// A point is on a border when, seen along its normal, its neighbours leave a sector of 30 degrees empty, and that
// emptiness reaches as far as the hole threshold. Normals are estimated anew. They point to the scanner if the cloud
// knows where that stood; otherwise neighbours agree on a side.
//
// It is made for sheets. Where surfaces lie above each other within the hole threshold, as roofs above the ground, a
// border may wander between them. Of a sheet that was scanned from both sides, pass one: else its borders may be
// missed, or break off. One that keeps circling without meeting its start ends open, and a point is flagged.
// A hole of less than about 0.7 thresholds in radius may give a part of its rim, or nothing.
#pragma once

#include <optional>

namespace kyl::Algo::Extraction {

struct CloudBorderOptions {
    // Neighbours that face the other way don't count, so the two sides of a thin wall don't hide each other's borders.
    bool UseNormalFilter = true;
    bool EnablePermutations = false;       // look from the side where the neighbours spread more along the normal
    bool ForceNormalComputations = false;  // where the estimate fails, try again at once, not when a normal is needed
    bool StoreNormals = true;              // in a table: four bytes a point, and faster
    // Work on a copy whose unit is the spacing of the points. Without it, the caller's own cloud gets the normals.
    bool WorkInMeanDistanceUnit = true;
    double TimeOutInMinutes = 0.0;  // of following borders, which then end where they are; 0 or less: none
    bool UseOptimization = false;   // a picked seed counts as on a border only where a coarse grid expects one
    bool CorrectBorders = false;    // cut off the loops where a border crosses itself
    // About the radius of the smallest hole that has a border, or half the width of a narrow one, in the cloud's units.
    // Each algorithm has its default. A smaller threshold finds more holes, but also gaps between scattered points.
    std::optional<double> HoleThreshold = {};
};

}  // namespace kyl::Algo::Extraction
