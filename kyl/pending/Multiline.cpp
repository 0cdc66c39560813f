/*
 * Both overloads of IsSelected, for GCompSel and for GCompSelRect, end in NotBuiltYet without a
 * yes or no.
 */
#include "kyl/data/line/Multiline.h"

#include "kyl/foundation/NotBuiltYet.h"

namespace kyl::Data::Line {

bool Multiline::IsSelected(Selection::GCompSel&) const { NotBuiltYet("pick of a polyline"); }
bool Multiline::IsSelected(Selection::GCompSelRect&) const { NotBuiltYet("selection of a polyline"); }

}  // namespace kyl::Data::Line
