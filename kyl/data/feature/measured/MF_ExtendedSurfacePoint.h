// Several surface points that are measured together, as on an edge, a corner or a flange. It has three tables, by the
// roles of their entries: the input points, the nominal lines that some of them follow, and the computed points.
//
// The tables outlast Reset. Assigning and reading replace the entries of the same role, and keep the others.
#pragma once

#include "kyl/data/feature/measured/MF_SurfacePoint.h"
#include "kyl/data/feature/qzmm/TypeIds.h"
#include "kyl/data/line/Multiline.h"

namespace kyl::Data::Feature {

class MF_ExtendedSurfacePoint : public UnfittedMFeatureOf<MF_ExtendedSurfacePoint, FSurfacePoint> {
public:
    using PointType = QZMM::SurfacePointTypeId;
    using LineType = QZMM::LineForSplineComputationTypeId;

    std::map<PointType, MF_SurfacePoint> InputData;
    std::map<LineType, Line::Multiline> InputLineData;
    std::map<PointType, FSurfacePoint> OutputData;

    MF_ExtendedSurfacePoint() = default;
    MF_ExtendedSurfacePoint(const MF_ExtendedSurfacePoint& other) : MF_ExtendedSurfacePoint() { *this = other; }
    MF_ExtendedSurfacePoint& operator=(const MF_ExtendedSurfacePoint& other);  // gets polylines of its own

    void SetInputData(PointType type, const MF_SurfacePoint& point) { InputData[type] = point; }
    // The polyline is shared with the caller, and moves with the feature.
    void SetInputData(LineType type, const Line::Multiline& line) { InputLineData[type] = line; }
    void UnSetInputData(PointType type) { InputData.erase(type); }
    void UnSetInputData(LineType type) { InputLineData.erase(type); }
    const MF_SurfacePoint* GetInputData(PointType type) const;  // or null
    Line::Multiline GetInputLineData(LineType type) const;      // or an empty one
    const FSurfacePoint* GetOutputData(PointType type) const;   // or null
    // These append the roles, ascending.
    void GetListOfInputDataType(std::vector<PointType>& types) const;
    void GetListOfInputLineDataType(std::vector<LineType>& types) const;
    void GetListOfOutputDataType(std::vector<PointType>& types) const;

    void operator+=(const GVector3& translation) override;
    bool operator*=(const Matrix3x4& matrix) override;        // when MFeature refuses, the tables stay
    void UndoAlignOnOutputData(const GVector3& translation);  // moves only the computed points

    using MFeature::SetNominal;  // which takes no element, not even a surface point
    unsigned GetAcceptedKinds(unsigned selector) const override { return MaskFor(selector, 0x4011, 0x2002000); }
    int ExtractCloud() override;  // all points, however few; 2 without MeasuredOnTable

private:
    StoredForm GetStoredForm() const override;
    void WriteFields(FieldStream& fields) const override;
    void ReadFields(FieldStream& fields) override;
};

}  // namespace kyl::Data::Feature
