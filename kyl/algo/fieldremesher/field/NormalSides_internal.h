// A plane fitted to points has no front or back. Yet the solver links only points whose normals agree in sign too, and
// would take a cloud with normals to either side for two surfaces in one place.
#pragma once

#include "kyl/algo/fieldremesher/field/Matrices_internal.h"
#include "kyl/Fwd.h"

namespace kyl::Algo::FieldRemesher {

// Reverses normals of the finite points V until neighbours face the same way. Those with "hasSide" stay as they are,
// and lead the others. A piece without any faces outwards; if it is flat, upwards.
void unify_normal_sides(const MatrixXf& V, MatrixXf& N, const Flags& hasSide, Thermometer* progress = nullptr);

}  // namespace kyl::Algo::FieldRemesher
