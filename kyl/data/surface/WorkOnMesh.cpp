#include "kyl/data/surface/DoubledMesh_internal.h"
#include "kyl/data/surface/GPolyhedron.h"
#include "kyl/data/surface/RestoreMesh_internal.h"
#include "kyl/data/surface/WorkOnMesh_internal.h"
#include "kyl/foundation/TBBHelper.h"
#include "kyl/platform/MemoryFailures_internal.h"
#include "kyl/platform/Scope.h"

namespace kyl::Data::Surface::Details {

bool WorkOn(Mesh& mesh, const WorkNeeds& needs, const std::function<bool(Mesh& part)>& work) {
    bool isDone = false;
    const auto workOnFirst = [&](Mesh& first) { return isDone = WorkOn(first, needs, work); };
    if (needs.AreCopiesAlike && ChangePiecesAlike(mesh, workOnFirst)) return isDone;

    const ScopeBase carried = needs.Carried ? KeepCarriedData(mesh.Convert(), *needs.Carried) : ScopeBase();
    const StepsInMemory steps;
    const bool hadOctree = mesh.HasSpaceTree(Mesh::SpaceTreeWaitMode::Wait);
    GPolyhedron former(mesh.Convert(), /*withOptimStruct=*/false);
    ScopeBase wayBack([&] {  // mostly after a stop: whoever asked for it doesn't wait for the octree
        Multithread::TBBHelper::InvokeInIsolatedTBBContext([&] {
            RestoreMesh(mesh.Convert(), std::move(former));
            if (hadOctree) mesh.CreateSpaceTree(Mesh::SpaceTreeWaitMode::DontWait);
        });
    });
    isDone = work(mesh);
    if (!isDone) return false;
    steps.ThrowIfOneFailed();
    wayBack.Drop();
    return true;
}

}  // namespace kyl::Data::Surface::Details
