// The field-aligned remesher in one call: a network of quadrilaterals, as polylines on a mesh.
#pragma once

#include "kyl/algo/fieldremesher/IAlgorithm.h"

namespace kyl::Algo::FieldRemesher {

// Runs Preprocess, SetCurveConstraints, Compute and ExtractEdges of an IAlgorithm, whose header tells what the
// arguments mean. The table of curves may be empty. The result is the caller's; null when one of the steps fails.
IAlgorithm::Lines* ExtractEdges(const GPolyhedron& mesh, const Collection::TableSimpleOf<GMultiLine>& curves,
                                double scale, double distanceRatio, double creaseAngle, unsigned int smoothIterations,
                                bool fillHoles, bool removeNonManifold, bool alignToBoundaries, bool pureQuad,
                                bool extrinsic, bool deterministic, IAlgorithm::Lines* borderEdges,
                                IAlgorithm::Lines* outerEdges, Thermometer* progress);

}  // namespace kyl::Algo::FieldRemesher
