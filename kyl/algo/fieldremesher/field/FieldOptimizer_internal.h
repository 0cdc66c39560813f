// Solving the fields of a hierarchy.
#pragma once

#include "kyl/algo/fieldremesher/field/Hierarchy_internal.h"

namespace kyl::Algo::FieldRemesher {

// First the orientations, then the positions; each from the coarsest level down, starting with the values that are
// there. The hierarchy is built and has its fields; the bar may be null. Throws std::runtime_error for a symmetry that
// doesn't exist, before anything changes. After another exception, such as a stop, the fields are half solved.
void optimize_fields(MultiResolutionHierarchy& hierarchy, int rotationalSymmetry, int positionalSymmetry,
                     bool extrinsic, IProgressBar* progressBar);

}  // namespace kyl::Algo::FieldRemesher
