// What circles, polygons and slots leave to their measured features.
#include "kyl/data/feature/FCircle.h"
#include "kyl/data/feature/FRegularPolygon.h"
#include "kyl/data/feature/FRoundSlot.h"
#include "kyl/data/feature/FSquareSlot.h"
#include "kyl/foundation/NotBuiltYet.h"

namespace kyl::Data::Feature {

using Cloud::PointCloud;

MFeature* FCircle::CreateNewMeasuredFeature(unsigned) const { NotBuiltYet("measured circle"); }

int FRegularPolygon::InitBest(const PointCloud&, MF_CreateMethod_RegularPolygon, unsigned, PointCloud*, PointCloud*,
                              unsigned, Thermometer*) {
    NotBuiltYet("regular polygon fitted to a cloud");
}
MFeature* FRegularPolygon::CreateNewMeasuredFeature(unsigned) const { NotBuiltYet("measured regular polygon"); }

int FRoundSlot::InitBest(const PointCloud&, MF_CreateMethod_RoundSlot, PointCloud*, PointCloud*) {
    NotBuiltYet("round slot fitted to a cloud");
}
MFeature* FRoundSlot::CreateNewMeasuredFeature(unsigned) const { NotBuiltYet("measured round slot"); }

int FSquareSlot::InitBest(const PointCloud&, MF_CreateMethod_SquareSlot, unsigned, PointCloud*, PointCloud*, unsigned,
                          Thermometer*) {
    NotBuiltYet("square slot fitted to a cloud");
}
MFeature* FSquareSlot::CreateNewMeasuredFeature(unsigned) const { NotBuiltYet("measured square slot"); }

}  // namespace kyl::Data::Feature
