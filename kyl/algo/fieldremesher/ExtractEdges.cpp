/*
 * Runs one remesher object from mesh to polylines: the flat arguments become its options, and the
 * first step that fails ends the run.
 */
#include "kyl/algo/fieldremesher/ExtractEdges.h"

#include <memory>

#include "kyl/foundation/Algorithm.h"

namespace kyl::Algo::FieldRemesher {

IAlgorithm::Lines* ExtractEdges(const GPolyhedron& mesh, const Collection::TableSimpleOf<GMultiLine>& curves,
                                double scale, double distanceRatio, double creaseAngle, unsigned int smoothIterations,
                                bool fillHoles, bool removeNonManifold, bool alignToBoundaries, bool pureQuad,
                                bool extrinsic, bool deterministic, IAlgorithm::Lines* borderEdges,
                                IAlgorithm::Lines* outerEdges, Thermometer* progress) {
    // Both symmetries keep their default of 4, hence quadrilaterals. The initialisers must follow
    // the order in which Options declares its fields.
    const IAlgorithm::Builder builder{{.Extrinsic = extrinsic,
                                       .Scale = scale,
                                       .Deterministic = deterministic,
                                       .AlignToBoundaries = alignToBoundaries,
                                       .CreaseAngle = float(creaseAngle),
                                       .SmoothIterations = std::int32_t(smoothIterations),
                                       .PureQuad = pureQuad,
                                       .FillHoles = fillHoles,
                                       .RemoveNonManifold = removeNonManifold}};
    const std::unique_ptr<IAlgorithm> remesher(builder.Build());
    // Three weights serve four steps, as the first two share a gauge; Compute gets 3 of 5 parts.
    ProgressStages stages(progress, {1, 3, 1});
    Thermometer* const preparation = stages.Next();
    if (!remesher->Preprocess(mesh, preparation)) return nullptr;
    // Has to precede Compute, which solves with the curves; if there are any, they replace
    // AlignToBoundaries.
    if (!remesher->SetCurveConstraints(curves, distanceRatio, preparation)) return nullptr;
    if (!remesher->Compute(stages.Next())) return nullptr;
    // Only this step gets the two tables, so after an earlier failure they still hold their former
    // contents.
    return remesher->ExtractEdges(&mesh, borderEdges, outerEdges, stages.Next());
}

}  // namespace kyl::Algo::FieldRemesher
