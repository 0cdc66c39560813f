// Keeps, of the points around a hole or a surface point, those on the skin that the nominal feature belongs to.
#pragma once

#include <string>

#include "kyl/data/feature/qzmm/InputParameter.h"

namespace kyl::Data::Feature {
class GFeature;
}

namespace kyl::Data::Feature::QZMM {

bool HasNormals(const PointCloud& cloud);  // on all points
// The degrees under that id; 90 when they are missing or negative.
double AngleOrRightAngle(const InputParameter& params, InputParameterId id);

// The handle gets a new cloud: the points whose normals lie within so many degrees of the nominal one. If the
// parameters ask for it, those far from the nominal plane go too, when they seem to be of another sheet. The label
// stands for the points in the log. Throws E_QZMM_Exception when none is left.
void FilterCloudByNominalNormal(const InputParameter& params, PointCloud& cloud, const GFeature& nominal,
                                double degrees, const std::string& label, const std::string& dumpName);

}  // namespace kyl::Data::Feature::QZMM
