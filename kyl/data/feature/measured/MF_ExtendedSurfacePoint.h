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
    unsigned GetAcceptedKinds(unsigned selector) const override;
    int ExtractCloud() override;  // all points, however few; 2 without MeasuredOnTable

    // ---- The automotive processing (algo/feature/qzmm/point/). Each code measures its input points in a fixed order,
    // and after most of them shifts the data onto the nominal, so that the next is sought where it belongs on the real
    // part. Results are in the frame of the data, which don't move. A point that isn't found has no entry in
    // OutputData.
    //
    //   AC  ON_SECTION_PT, the highest along its normal in the plane of SECTION_PLN
    //   BA  PRE_PROBING_PT1 and 2, FORM_PT1 and 2
    //   BD  the same, and CORNER_PT, where the tangent planes of the form points meet on CORNER_PLN
    //   BF  PRE_PROBING_TNG_PT and TNG_PT as highest points, PRE_PROBING_FORM_PT1, FORM_PT1
    //   BH  PRE_PROBING_PT1, PRE_PROBING_MID_PT, FORM_PT1, MID_PT; if given, TNG_PT and MID_TNG_PT
    //   BP  the same, and EDGE_MID_PT, the corner of FORM_PT1 and MID_PT on SECTION_PLN
    //   BK  PRE_PROBING_PT1, PRE_PROBING_CUT_PT, FORM_PT1, CUT_PT: the cut edge of a sheet
    //   BM  PRE_PROBING_PT1 and 2, FORM_PT1 and 2, TNG_PT
    //   BN  the same, and CORNER_TNG_PT, the corner of TNG_PT and FORM_PT2 on CORNER_PLN
    //
    // Unless the contour is flipped, the points must lie in one plane. Input lines that cross it stand in for what
    // wasn't scanned. For AC and BK that is line 4, the edge itself. For BF, BH, BM, BN and BP they outline a hem:
    // line 0 on its top, 1 at the corner of the top's tangent and the side's, 2 at its outermost, and 3, if any, on
    // its underside.
    int LauchQMProcessing(QZMM::InputParameter& params, QZMM::OutputInformation& output) override;
    // Single codes, on input that CommonPreProcessing has passed. They throw E_QZMM_Exception.
    void ComputeProcessingBA(const QZMM::InputParameter& params, QZMM::OutputInformation& output);
    void ComputeProcessingBD(const QZMM::InputParameter& params, QZMM::OutputInformation& output);
    void ComputeProcessingBF(const QZMM::InputParameter& params, QZMM::OutputInformation& output);
    void ComputeProcessingBH(const QZMM::InputParameter& params, QZMM::OutputInformation& output);
    void ComputeProcessingBK(const QZMM::InputParameter& params, QZMM::OutputInformation& output);
    void ComputeProcessingBM(const QZMM::InputParameter& params, QZMM::OutputInformation& output);
    void ComputeProcessingBN(const QZMM::InputParameter& params, QZMM::OutputInformation& output);
    void ComputeProcessingBP(const QZMM::InputParameter& params, QZMM::OutputInformation& output);

    struct PointComputation {
        static constexpr PointType None{20};
        enum class Way : std::uint32_t {
            Projection = 0,    // along its normal, on the section from the lines or else on the data
            HighestPoint = 1,  // in the plane of FirstType; with a SecondType, in the plane of their two normals
            EdgePoint = 2,     // of the results of FirstType and SecondType, on the plane of the input ThirdType
            Missing = 3,
        };
        // RightAngle is for cut points: it counts where they lie on the corner, also of a bent sheet.
        enum class IfCollinear : std::uint32_t { Compute = 0, Skip = 1, RightAngle = 2 };
        enum class Shift : std::uint32_t { Never = 0, AlongNormal = 1, Fully = 2 };

        PointType Type = None;
        Way Method = Way::Projection;
        IfCollinear AlignedMode = IfCollinear::Compute;  // when the input points lie on a line
        Shift AlignmentMode = Shift::Never;              // of the data, from the result onto the nominal point
        bool IsDerived = false;                          // needn't lie in the section plane
        bool IsOptional = false;
        PointType FirstType = None, SecondType = None, ThirdType = None;
        bool IsOutput = true;
    };
    // The same for any list of points.
    void ComputeSurfacePoints(const QZMM::InputParameter& params, QZMM::OutputInformation& output,
                              const std::vector<PointComputation>& points);

private:
    StoredForm GetStoredForm() const override;
    void WriteFields(FieldStream& fields) const override;
    void ReadFields(FieldStream& fields) override;
};

}  // namespace kyl::Data::Feature
