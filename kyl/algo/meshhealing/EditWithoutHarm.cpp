#include "kyl/algo/meshhealing/EditWithoutHarm_internal.h"

#include "kyl/data/surface/GPolyhedron.h"
#include "kyl/data/surface/repair/HarmJudge_internal.h"
#include "kyl/data/surface/RestoreMesh_internal.h"
#include "kyl/foundation/Algorithm.h"
#include "kyl/foundation/ThrowIfStopped_internal.h"
#include "kyl/platform/Progress.h"

namespace kyl::Algo::MeshHealing::Details {

using Data::Surface::Details::HarmJudge;

namespace {

bool HasDoneHarm(const GPolyhedron& former, const GPolyhedron& mesh, double reach, Thermometer* progress) {
    StopGauge onlyForStop(progress);
    if (std::isfinite(reach) && !HarmJudge(former, reach).FindAdded(mesh, &onlyForStop).empty()) return true;
    return !HarmJudge(former, 0.0).FindTwisted(mesh, progress).empty();
}

}  // namespace

void EditWithoutHarm(Mesh& mesh, Thermometer* progress,
                     const std::function<void(bool isCareful, Thermometer* progress)>& work, double reach) {
    ProgressStages stages(progress, {18, 1, 1});  // the last is seldom needed, but then takes longest
    GPolyhedron former(mesh.Convert(), /*withOptimStruct=*/false);
    work(/*isCareful=*/false, stages.Next());
    ThrowIfStopped(progress);
    const bool isHarmful = HasDoneHarm(former, mesh.Convert(), reach, stages.Next());
    ThrowIfStopped(progress);
    Thermometer* const again = stages.Next();
    if (!isHarmful) return;
    Data::Surface::Details::RestoreMesh(mesh.Convert(), std::move(former));
    work(/*isCareful=*/true, again);
}

}  // namespace kyl::Algo::MeshHealing::Details
