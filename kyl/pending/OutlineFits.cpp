// What circles, polygons and slots leave to their measured features.
#include "kyl/data/feature/FCircle.h"
#include "kyl/data/feature/FRegularPolygon.h"
#include "kyl/data/feature/FRoundSlot.h"
#include "kyl/data/feature/FSquareSlot.h"
#include "kyl/foundation/NotBuiltYet.h"

namespace kyl::Data::Feature {

using Cloud::PointCloud;

// Has no return statement and so counts on NotBuiltYet not coming back: reaching the closing brace
// of a function that returns a pointer is undefined behaviour. The same holds for the three
// functions below.
MFeature* FCircle::CreateNewMeasuredFeature(unsigned) const { NotBuiltYet("measured circle"); }

MFeature* FRegularPolygon::CreateNewMeasuredFeature(unsigned) const { NotBuiltYet("measured regular polygon"); }

MFeature* FRoundSlot::CreateNewMeasuredFeature(unsigned) const { NotBuiltYet("measured round slot"); }

MFeature* FSquareSlot::CreateNewMeasuredFeature(unsigned) const { NotBuiltYet("measured square slot"); }

}  // namespace kyl::Data::Feature
