// Outlines of meshes with no more points than their shape needs.
#pragma once

#include "kyl/algo/extraction/contour/ExtractMeshContourFromView.h"

namespace kyl::Algo::Extraction::Details {

// As ExtractMeshContourFromView, but leaves out points that lie within the deviation on the way between others.
Container::Result<ExtractMeshContourFromView::Output, ExtractMeshContourFromView::ExitCode> ExtractReducedOutline(
    const ExtractMeshContourFromView::Input& iParam, double deviation);

}  // namespace kyl::Algo::Extraction::Details
