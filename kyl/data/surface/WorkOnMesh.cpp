#include "kyl/data/surface/DoubledMesh_internal.h"
#include "kyl/data/surface/GPolyhedron.h"
#include "kyl/data/surface/RestoreMesh_internal.h"
#include "kyl/data/surface/WorkOnMesh_internal.h"

namespace kyl::Data::Surface::Details {

bool WorkOn(Mesh& mesh, const WorkNeeds& needs, const std::function<bool(Mesh& part)>& work) {
    bool isDone = false;
    const auto workOnFirst = [&](Mesh& first) { return isDone = WorkOn(first, needs, work); };
    if (needs.AreCopiesAlike && ChangePiecesAlike(mesh, workOnFirst)) return isDone;

    const ScopeBase carried = needs.Carried ? KeepCarriedData(mesh.Convert(), *needs.Carried) : ScopeBase();
    WayBack wayBack(mesh);
    isDone = work(mesh);
    if (isDone) wayBack.Drop();
    return isDone;
}

}  // namespace kyl::Data::Surface::Details
