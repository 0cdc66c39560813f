/*
 * Ties the measured surface point to its stored type and states which components it accepts; it
 * adds no fitting.
 */
#include "kyl/data/feature/measured/MF_SurfacePoint.h"

#include "kyl/data/feature/FeatureStream_internal.h"
#include "kyl/data/feature/measured/AcceptedKinds_internal.h"

namespace kyl::Data::Feature {

namespace {

const RegisterComponent<MF_SurfacePoint> Registration(StoredType::MeasuredSurfacePoint);

}  // namespace

unsigned MF_SurfacePoint::GetAcceptedKinds(unsigned selector) const {
    using namespace AcceptedKinds;
    // MFeature asks with selector 1 for what it is measured on, and with 2 for nominal members.
    return MaskFor(selector, PointMeasuredOn, NominalPoint);
}

StoredForm MF_SurfacePoint::GetStoredForm() const { return {.Type = StoredType::MeasuredSurfacePoint}; }

}  // namespace kyl::Data::Feature
