#include "kyl/algo/meshhealing/OuterSurface_internal.h"

#include "kyl/data/surface/GPolyhedron.h"
#include "kyl/foundation/ThrowIfStopped_internal.h"

namespace kyl::Algo::MeshHealing::Details {

std::unique_ptr<GPolyhedron> OuterSurfaceOf(const GPolyhedron& solids, double /*thinnest*/, Thermometer* progress) {
    ThrowIfStopped(progress);
    if (!solids.IsClosed()) return nullptr;
    return std::make_unique<GPolyhedron>(solids);
}

}  // namespace kyl::Algo::MeshHealing::Details
