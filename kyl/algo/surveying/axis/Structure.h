// What the searches for the axis of a tunnel, a gallery or a pipe are given.
#pragma once

#include <variant>

#include "kyl/data/cloud/PointCloud.h"
#include "kyl/data/feature/measured/MF_Circle.h"
#include "kyl/data/feature/measured/MF_SquareSlot.h"
#include "kyl/data/surface/Mesh.h"
#include "kyl/Fwd.h"

namespace kyl::Algo::Surveying::NeutralAxis {

using ScannedGeometry = std::variant<Mesh, PointCloud>;

// The shape of the cross-section: the nominal feature gives its size, which may be 0 for unknown, and the creation
// method how it is fitted.
using SectionProfile = std::variant<Data::Feature::MF_Circle, Data::Feature::MF_SquareSlot>;

bool IsEmpty(const ScannedGeometry& geometry);
bool HasNominal(const SectionProfile& profile);
double ExpectedDiameter(const SectionProfile& profile);  // of a slot, the mean of its sides; -1 when it is unknown

}  // namespace kyl::Algo::Surveying::NeutralAxis
