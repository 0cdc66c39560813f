// One runner for each HealingStep. It works on the mesh behind the handle or gives the handle another one, fills the
// result, and writes no log. After a failure the mesh is as the last algorithm that succeeded left it. The gauge may be
// null.
#pragma once

#include "kyl/algo/meshhealing/HealingStep.h"
#include "kyl/Fwd.h"

namespace kyl::Algo::MeshHealing::Details {

using StepRunner = void(const StepContext& context, StepResult& result, Mesh* mesh, Thermometer* progress);

StepRunner RunMergeVerticesAndTriangle, RunMeshAnalysis, RunMergeSimilarChunks, RunMergeCommonBorders,
    RunSuppressDegeneratedTriangles, RunSplitTriangleByIntersections, RunSmartMergeChunks, RunFillHoles, RunRemesh,
    RunReorientNormals;

StepRunner* FindRunner(HealingStep step);  // null for a value that is no step

}  // namespace kyl::Algo::MeshHealing::Details
