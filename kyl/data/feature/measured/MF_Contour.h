// A measurement of gap and flush on a sheet-metal edge: a nominal and an actual contour, and the master points that
// tell where they are taken.
//
//     MF_Contour joint;
//     joint.SetInputData(QZMM::ACTUAL_MASTER_PT, {pointOnAPanel, itsNormal, directionOfTheJoint});
//     QZMM::InputParameter params(QZMM::QZ_PROCESSING_MA);
//     if (joint.SpecificCompute(ComputationMethod::Automotive, &params, nullptr, &scan.Convert()) == 0)
//         Report(joint.getResult()->getGap_Or_Flushness_Or_Radius());
//
// It is measured on a group of up to three: first the two nominal sections, if there are any, and then a cloud or a
// mesh of the two panels. The nominal sections are measured only if there is a nominal element, which receives copies
// of them. Each contour that is measured needs its master point, and the code MD a nominal element besides, which may
// be empty: SetNominal(FContour()). FContour tells what the five codes measure.
//
// Lengths are in millimetres. The default parameters suit a scanner's noise of up to 0.03 at a spacing of 0.1; beside
// tight bends, smoothing makes gaps and flushes up to 0.03 too small. Noisier sections are smoothed more, which costs
// accuracy; one that stays rippled, or runs back over itself, is refused.
#pragma once

#include "kyl/data/feature/measured/MFeature.h"
#include "kyl/data/feature/section/FContour.h"

namespace kyl::Data::Feature {

class MF_Contour : public UnfittedMFeatureOf<MF_Contour, FContour> {
public:
    MF_Contour() = default;
    MF_Contour(const MF_Contour& other) : MF_Contour() { *this = other; }
    MF_Contour& operator=(const MF_Contour& other);  // whole contours, which share their polylines

    // The master points are copied and stored. They outlast Reset, and don't move with the feature.
    void SetInputData(QZMM::ContourInputTypeId type, const MasterPoint& point) { m_MasterPoints[type] = point; }
    const MasterPoint* GetInputData(QZMM::ContourInputTypeId type) const;  // or null
    // Moves what the two contours hold, but not their frames. Copies of the feature keep their sections.
    void UndoAlignOnOutputData(const GVector3& translation);

    // Measured on meshes, polylines and clouds. No kind of component passes for its nominal table.
    unsigned GetAcceptedKinds(unsigned selector) const override;

    // Runs MA, MB, MC, MD or NA. (MF_ContourProcessing.cpp)
    int LauchQMProcessing(QZMM::InputParameter& params, QZMM::OutputInformation& output) override;

    // ---- From a scan to its two sections. These throw E_QZMM_Exception, with QZ_EXIT_CODE__CRITICAL_ERROR unless the
    // master point is missing, and the sections then stay as they were.
    // Cuts a cloud or a mesh through the actual master point. If that has no plane, one is found, and stays with it.
    // 0; or that code, and empty sections, when one has fewer than two points.
    int EvaluateActualFlushAndGap(const QZMM::InputParameter& params, QZMM::OutputInformation& output, GComp* inputData,
                                  Multiline& masterSection, Multiline& gaugeSection);
    // Splits a cloud or a mesh into its two largest parts; the master is the one nearer to the master point, which may
    // be null. A normal that isn't null stays, and the plane passes through the master point. Else the plane is found
    // that crosses the middle of the joint at right angles: for that the panels must be about flat, and lie side by
    // side. The points of a scan with wide noise come smoothed, but around a given plane only. Gives 0.
    // (algo/feature/section/SectionPlane.cpp)
    static int FindFlushAndGapSectionPlane(const QZMM::InputParameter& params, QZMM::OutputInformation& output,
                                           GComp* inputData, const GPointDouble* masterPoint,
                                           GPointDouble& sectionPoint, GVector3& sectionNormal, PointCloud& masterCloud,
                                           PointCloud& gaugeCloud);
    // Cuts the clouds themselves, or meshes of their points near the plane. Gives 0. (PanelSections.cpp beside it)
    static int SectionMasterAndGaugeClouds(const QZMM::InputParameter& params, PointCloud& masterCloud,
                                           PointCloud& gaugeCloud, const GPointDouble& point, const GVector3& normal,
                                           Multiline& masterSection, Multiline& gaugeSection);

private:
    StoredForm GetStoredForm() const override;
    void WriteFields(FieldStream& fields) const override;
    void ReadFields(FieldStream& fields) override;

    std::map<QZMM::ContourInputTypeId, MasterPoint> m_MasterPoints;
};

}  // namespace kyl::Data::Feature
