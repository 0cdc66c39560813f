/*
 * Ends two searches for the borders of a mesh in NotBuiltYet, one for the free borders and one for
 * the nearest. Neither looks at its Input, so a mesh without borders ends there too.
 */
#include "kyl/algo/extraction/ExtractMeshAllFreeContour.h"
#include "kyl/algo/extraction/ExtractMeshClosestContour.h"
#include "kyl/foundation/NotBuiltYet.h"

namespace kyl::Algo::Extraction {

Container::Result<ExtractMeshAllFreeContour::Output, ExtractMeshAllFreeContour::ExitCode>
ExtractMeshAllFreeContour::Compute(const Input&) {
    NotBuiltYet("borders of a mesh as polylines");
}
Container::Result<ExtractMeshClosestContour::Output, ExtractMeshClosestContour::ExitCode>
ExtractMeshClosestContour::Compute(const Input&) {
    NotBuiltYet("nearest border of a mesh");
}

}  // namespace kyl::Algo::Extraction
