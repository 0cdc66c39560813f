#include "kyl/algo/meshhealing/EditWithoutHarm_internal.h"

#include "kyl/data/surface/GPolyhedron.h"
#include "kyl/data/surface/repair/HarmJudge_internal.h"
#include "kyl/data/surface/RestoreMesh_internal.h"
#include "kyl/foundation/Algorithm.h"
#include "kyl/foundation/ThrowIfStopped_internal.h"
#include "kyl/platform/Progress.h"

namespace kyl::Algo::MeshHealing::Details {

using Data::Surface::Details::HarmJudge;

void EditWithoutHarm(Mesh& mesh, Thermometer* progress,
                     const std::function<void(bool isCareful, Thermometer* progress)>& work) {
    ProgressStages stages(progress, {18, 1, 1});  // the last is seldom needed, but then takes longest
    GPolyhedron former(mesh.Convert(), /*withOptimStruct=*/false);
    work(/*isCareful=*/false, stages.Next());
    ThrowIfStopped(progress);
    const bool isHarmful = !HarmJudge(former, 0.0).FindTwisted(mesh.Convert(), stages.Next()).empty();
    ThrowIfStopped(progress);
    Thermometer* const again = stages.Next();
    if (!isHarmful) return;
    Data::Surface::Details::RestoreMesh(mesh.Convert(), std::move(former));
    work(/*isCareful=*/true, again);
}

}  // namespace kyl::Algo::MeshHealing::Details
