// Compares two classifications of the same points, such as a filter's with one made by hand.
#pragma once

#include "kyl/Fwd.h"

namespace kyl::Algo::Toolbox {

// Pairs the points of the clouds in their order. Class 65 (PCANegative) is negative, every other one positive. Writes
// the confusion matrix, the accuracy, the precision and the Matthews correlation coefficient to the debug log.
//
// The second cloud gets colours: green where both are positive, red where both are negative, white where only the first
// is positive, blue where only the second is, and black for points without a partner.
//
// Nothing happens unless both clouds have CloudClassificationExtraData on all points.
void DumpStatistics(const PointCloud& predicted, PointCloud& actual);

}  // namespace kyl::Algo::Toolbox
