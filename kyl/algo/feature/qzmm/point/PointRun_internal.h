// What the steps of an extended surface point share: its input, and the sections that are cut from it.
#pragma once

#include <limits>
#include <optional>
#include <string>

#include "kyl/data/feature/measured/MF_ExtendedSurfacePoint.h"
#include "kyl/data/feature/qzmm/RunLog_internal.h"

namespace kyl::Data::Feature::QZMM {

struct PointRun {
    MF_ExtendedSurfacePoint& Feature;
    const InputParameter& Params;
    OutputInformation& Output;

    bool Has(SurfacePointTypeId type) const {
        const MF_SurfacePoint* const point = Feature.GetInputData(type);
        return point && point->getNominal();
    }
    // These two throw E_QZMM_Exception for what the feature lacks.
    const FSurfacePoint& Nominal(SurfacePointTypeId type) const;
    const Multiline& Line(LineForSplineComputationTypeId type) const;
};

// ---- SectionPlane.cpp

using PointList = std::vector<MF_ExtendedSurfacePoint::PointComputation>;

// Whether the first three nominal points at places of their own lie on a ray from the first.
bool AreNominalPointsCollinear(const PointRun& run, const PointList& points);
// That of SECTION_PLN, or the one through the nominal points; a default one when there are only two. Throws when they
// give none, or don't lie in it.
FPlane DefineSectionPlane(const PointRun& run, const PointList& points, bool areCollinear);
// The one place where a line crosses it. Throws when there is none, or several.
GPointDouble ProjectLineOnSectionPlane(const InputParameter& params, const Multiline& line, const FPlane& plane,
                                       const std::string& name);

// ---- SectionLines.cpp. These throw rather than give an empty line.

// The profile of all data in a plane, as seen from where the direction points.
Multiline ComputeSectionLine(const PointRun& run, const FPlane& plane, const GVector3& direction);

// A stretch of sheet: it leads from the probe point over the form point to an edge.
struct Stretch {
    GPointDouble Probe, Form, Edge;
    GVector3 Normal;
};
// Its profile in the data, which ends at the cleaning distance from the edge.
Multiline ComputeSectionLineOnMeasuredData(const PointRun& run, const Stretch& stretch);
// A spline that leaves the anchor towards the edge, and bends into that profile.
Multiline ComputeSplineSectionLine(const PointRun& run, const Stretch& stretch, const GPointDouble& anchor);

// ---- VirtualSection.cpp

// The profile of an edge that was scanned only in part, completed from the input lines or by a right angle.
struct VirtualSection {
    Multiline Line;
    double MaxDistance = std::numeric_limits<double>::max();  // of optional points from it
};
// None when the points are to be measured on the data themselves.
std::optional<VirtualSection> ComputeVirtualSection(const PointRun& run, const FPlane& plane);

}  // namespace kyl::Data::Feature::QZMM
