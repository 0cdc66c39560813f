// For callers that still look for it here.
#pragma once

#include "kyl/data/surface/DoubledMesh_internal.h"

namespace kyl::Algo::MeshHealing::Details {
using Data::Surface::Details::ChangePiecesAlike;
}
