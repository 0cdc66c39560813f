/*
 * Ends the fits of polygons, rectangles and round slots to a cloud in NotBuiltYet. The points,
 * vectors and numbers taken by reference are never assigned, so they keep the values they had
 * before the call.
 */
#include "kyl/data/cloud/GCloud.h"

#include "kyl/foundation/NotBuiltYet.h"

namespace kyl::Data::Cloud {

using Line::Multiline;

// Outlines
int GCloud::BestN_Polygon(unsigned, unsigned long long, GPointDouble&, GVector3&, GVector3&, double&, double&, double&,
                          double&, Thermometer*) const {
    NotBuiltYet("best polygon of a cloud");
}
// Differs from the overload above by a second unsigned and two GCloud pointers but passes the same
// text, so the text alone doesn't tell which of the two was called.
int GCloud::BestN_Polygon(unsigned, unsigned, unsigned long long, GPointDouble&, GVector3&, GVector3&, double&, double&,
                          double&, double&, GCloud*, GCloud*, Thermometer*) const {
    NotBuiltYet("best polygon of a cloud");
}
int GCloud::BestRectangle(unsigned, GPointDouble&, GVector3&, GVector3&, double&, double&, double&, double&,
                          Thermometer*) const {
    NotBuiltYet("best rectangle of a cloud");
}
int GCloud::BestRectangle(unsigned, BestRectangleForce, GPointDouble&, GVector3&, GVector3&, double&, double&, double&,
                          double&, GCloud*, GCloud*, Thermometer*) const {
    NotBuiltYet("best rectangle of a cloud");
}
int GCloud::BestRoundSlot(BestRoundSlotForce, GPointDouble&, GVector3&, GVector3&, double&, double&, double&, double&,
                          Thermometer*, bool) const {
    NotBuiltYet("best round slot of a cloud");
}
// Adds an unsigned before the BestRoundSlotForce and two GCloud pointers before the Thermometer;
// the bool stays last in both overloads.
int GCloud::BestRoundSlot(unsigned, BestRoundSlotForce, GPointDouble&, GVector3&, GVector3&, double&, double&, double&,
                          double&, GCloud*, GCloud*, Thermometer*, bool) const {
    NotBuiltYet("best round slot of a cloud");
}

}  // namespace kyl::Data::Cloud
