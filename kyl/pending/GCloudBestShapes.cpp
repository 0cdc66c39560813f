#include "kyl/data/cloud/GCloud.h"

#include "kyl/foundation/NotBuiltYet.h"

namespace kyl::Data::Cloud {

using Line::Multiline;

// Circles
int GCloud::BestCircle(unsigned, GPointDouble&, GVector3&, double&, unsigned, bool, double&, double&, Multiline*,
                       PointCloud*, PointCloud*, Thermometer*) const {
    NotBuiltYet("best circle of a cloud");
}
short GCloud::BestCircleInner(unsigned, GPointDouble&, GVector3&, double&, unsigned, bool, double&, double&, Multiline*,
                              PointCloud*, PointCloud*) const {
    NotBuiltYet("inner circle of a cloud");
}
short GCloud::BestCircleOuter(unsigned, GPointDouble&, GVector3&, double&, unsigned, bool, double&, double&, Multiline*,
                              PointCloud*, PointCloud*) const {
    NotBuiltYet("outer circle of a cloud");
}
int GCloud::BestCircularity(GPointDouble&, GVector3&, double*, unsigned, Multiline*, double*, Thermometer*) const {
    NotBuiltYet("circularity of a cloud");
}
int GCloud::BestCircularity(unsigned, GPointDouble&, GVector3&, double*, unsigned, double&, Multiline*, PointCloud*,
                            PointCloud*, Thermometer*) const {
    NotBuiltYet("circularity of a cloud");
}

// Surfaces
int GCloud::BestSphere(GPointDouble&, double&, unsigned, Multiline*, double&, double&, Thermometer*, double*) const {
    NotBuiltYet("best sphere of a cloud");
}
int GCloud::BestSphere(unsigned, GPointDouble&, double&, unsigned, double&, double&, Multiline*, GCloud*, GCloud*,
                       Thermometer*, double*) const {
    NotBuiltYet("best sphere of a cloud");
}
void SplitCloudBySphereDeviation(const GCloud&, const GCloud::GPointDouble&, double, unsigned, GCloud*, GCloud&) {
    NotBuiltYet("parting a cloud by a sphere");
}
int GCloud::BestCylinder(unsigned, GPointDouble&, GPointDouble&, double&, Multiline*, double&, double&,
                         Thermometer*) const {
    NotBuiltYet("best cylinder of a cloud");
}
int GCloud::BestCylinder(unsigned, unsigned, GPointDouble&, GPointDouble&, double&, double&, double&, Multiline*,
                         GCloud*, GCloud*, Thermometer*) const {
    NotBuiltYet("best cylinder of a cloud");
}
int GCloud::BestCone(unsigned, GPointDouble&, GVector3&, double&, double&, double&, double&, double&, Thermometer*,
                     unsigned, GCloud*, GCloud*) const {
    NotBuiltYet("best cone of a cloud");
}

// Outlines
int GCloud::BestN_Polygon(unsigned, unsigned long long, GPointDouble&, GVector3&, GVector3&, double&, double&, double&,
                          double&, Thermometer*) const {
    NotBuiltYet("best polygon of a cloud");
}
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
int GCloud::BestRoundSlot(unsigned, BestRoundSlotForce, GPointDouble&, GVector3&, GVector3&, double&, double&, double&,
                          double&, GCloud*, GCloud*, Thermometer*, bool) const {
    NotBuiltYet("best round slot of a cloud");
}

}  // namespace kyl::Data::Cloud
