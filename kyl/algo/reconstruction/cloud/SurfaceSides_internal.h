// Which side of each vertex is the outside, told by the whole surface.
//
// An extracted surface grows from one triangle to the next. At a thin wall or a gap it may slip to the back, and from
// there on it faces the wrong way, until it meets itself and leaves a tear. From afar such patches stand out.
#pragma once

#include "kyl/data/primitive/GBBox.h"
#include "kyl/Fwd.h"

namespace kyl::Data::Surface {
class GPolyCont;
class GPolyVolum;
}  // namespace kyl::Data::Surface

namespace kyl::Algo::Reconstruction {

// Where patches of both sides meet, there is a border. Without one, the sides needn't be found.
bool HasBorder(const Data::Surface::GPolyCont& contour);
// For a surface that was extracted from the volume without scanning directions. Gives the vertices directions by which
// another extraction tells the sides apart, so that the surface faces one way. False: nothing is given, as little of
// the surface is turned, or nobody can tell: only a body can be judged, or a single layer. Throws Exception::E_Escape
// after a stop. The gauge may be null. A box that isn't empty has cut the vertices out of a larger cloud.
bool FindSides(Data::Surface::GPolyVolum& volume, const Data::Surface::GPolyCont& contour, Thermometer* progress,
               const Data::Primitive::GBBox& cut = {});

}  // namespace kyl::Algo::Reconstruction
