// One plane across a curve: how it is placed, and how it cuts a mesh or a cloud. See SectionsAlongCurve.h.
#pragma once

#include <cstdint>
#include <memory>

#include "kyl/algo/section/ChainingMode.h"
#include "kyl/data/line/GMultiLine.h"

namespace kyl::Algo::Section {

enum class ComputeSectionError : std::uint32_t {
    SectionOk = 0,
    DistanceBeyondCurve = 1,  // counted from the start index
    InvalidLimit = 2,         // reserved
    InvalidMultiline = 3,     // reserved
    InvalidSectionInput = 4,  // distances out of order or off the curve; both a cloud and a mesh, or neither
    InvalidCurve = 6,         // it has no segment, or no vertex at the start index
    CurvePointFailed = 7,
    TangentFailed = 8,
};

struct ComputeSectionParams {
    std::uint32_t MinClosedLine = 0;  // polylines with fewer points are dropped, open ones too
    std::uint32_t MinOpenedLine = 0;  // not read
    // For clouds, see CloudPlaneSection.
    double PlaneThickness = 0.0;
    double ChainingDistance = 0.0;
    bool EnableNoiseReduction = false;
    // For meshes, see MeshPlaneSection.
    ChainingMode Mode = ChainingMode::NoChaining;
    double OffsetDistance = 0.0;
    double MinPointsInExtractedLine = 0.0;  // above 0, its whole part takes the place of MinClosedLine
};

struct PlanarSection {
    using LineTable = GMultiLine::MultiLineTable;

    GPointDouble Point;              // on the curve
    GVector3 Normal;                 // the curve's mean tangent there
    std::uint32_t SegmentIndex = 0;  // of the segment that holds the point
    double SegmentParameter = 0.0;   // from 0 at its start to 1 at its end
    bool IsEmpty = false;            // see SectionsAlongCurve::MarkEmpty

    // The distance is an arc length from the vertex "start". After an error the plane is as before.
    ComputeSectionError SetCurvilinearPoint(const GMultiLine& curve, double distance, int start);
    ComputeSectionError SetTangentMean(const GMultiLine& curve, bool interpolate);  // see MultilineTangentMeanOnPoint
    void SetVertical();  // the normal becomes horizontal and of length 1; null if it was vertical
    ComputeSectionError ComputePlane(const GMultiLine& curve, double distance, int start, bool interpolate,
                                     double = 0.0);
    // The distance is measured on the curve as it was projected along the direction.
    ComputeSectionError ComputePlane2D(const GMultiLine& projected, const GMultiLine& curve, double distance, int start,
                                       const GVector3& direction, bool interpolate, double = 0.0);

    // Null when there is no section, and for other components. A section that fails on its way, or is stopped, throws.
    // A cloud gets its octree.
    std::unique_ptr<LineTable> ComputeSection(GCloud& cloud, const ComputeSectionParams& params,
                                              Thermometer* progress) const;
    std::unique_ptr<LineTable> ComputeSection(const GPolyhedron& mesh, const ComputeSectionParams& params,
                                              Thermometer* progress) const;
    std::unique_ptr<LineTable> ComputeSection(Data::GComp* component, const ComputeSectionParams& params,
                                              Thermometer* progress) const;
};

}  // namespace kyl::Algo::Section
