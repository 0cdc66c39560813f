// The three selection modes of ProjectMultilineOnMeshAlongDirection, which tells what their arguments mean. They append
// to their outputs, and throw when they are stopped.
#pragma once

#include <memory>
#include <vector>

#include "kyl/algo/projection/ProjectMultilineOnMeshAlongDirection.h"

namespace kyl::Algo::Projection::Details {

ProjectMultilineOnMeshAlongDirection::ExitCode ProjectionMultilineOnTrianglesNoSelection(
    const std::vector<Triangle*>& candidates, const Multiline& line, const GVector3& direction, bool isSigned,
    bool storeLocation, std::vector<Multiline>& projected, Thermometer* progress);

ProjectMultilineOnMeshAlongDirection::ExitCode ProjectionMultilineOnTrianglesHardSelection(
    const std::vector<Triangle*>& candidates, const Multiline& line, const GVector3& direction, bool isSigned,
    bool fillHoles, bool keepUnprojected, bool storeLocation, std::vector<Multiline>& projected,
    std::vector<Multiline>& unprojectedLines, std::vector<GPointDouble>& unprojectedPoints, Thermometer* progress);

ProjectMultilineOnMeshAlongDirection::ExitCode ProjectionMultilineOnTrianglesBestSelection(
    const std::vector<Triangle*>& candidates, const Multiline& line, const GVector3& direction, bool isSigned,
    bool fillHoles, bool storeLocation, std::vector<Multiline>& projected, Thermometer* progress);

// Moves the pieces, which have points, to "kept"; those that equal an earlier one stay behind.
using PieceList = std::vector<std::unique_ptr<GMultiLine>>;
void CleanDuplicatesMultiLine(PieceList& pieces, PieceList& kept);

}  // namespace kyl::Algo::Projection::Details
