// GPolyhedron::FillContourHoles_Private for longer work, which looks after what the mesh carries.
#pragma once

#include "kyl/Fwd.h"
#include "kyl/platform/table/TableSimple.h"

namespace kyl::Data::Surface::Details {

// After a stop the mesh is whole, but has only some of the marks.
void FillContourHoles(GPolyhedron& mesh, Collection::TableSimpleOf<Line::GMultiLine>& contours, GVector3* direction,
                      Primitive::TriangleSearch* search, short edgeSplitMode, short vertexPassMode, short zoneMode,
                      Thermometer* onlyForStop);

}  // namespace kyl::Data::Surface::Details
