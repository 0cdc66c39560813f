// One pass of measuring a hole or a stud: a circle, a slot, a regular polygon, a sphere, a cylinder or a cone.
// MFeature::SpecificCompute runs it; see there.
//
// The nominal shape, enlarged by R1 and by R2, cuts a ring band out of the sheet, whose plane is the reference. Within
// the band lie the inside points, and among them the contour points, on which the shape is fitted. Its position is
// where its axis meets that plane; so also for a sphere. The band has no ends: it also takes in the other skin of a
// sheet, and of a solid part the walls and what lies behind. Only its layer nearest to the nominal plane counts then.
//
// The steps are called once each, in the order in which they stand, and throw E_QZMM_Exception. The measured feature
// changes only in the last one.
#pragma once

#include <memory>
#include <optional>
#include <string>

#include "kyl/data/feature/qzmm/InputParameter.h"
#include "kyl/data/feature/qzmm/OutputInformation.h"
#include "kyl/data/feature/qzmm/ProcessParameters.h"

namespace kyl::Data::Feature::QZMM {

class Processing {
public:
    // Values for the DiagnosticsParameter. With these bits, the fit is repeated on all inside points within R1 of it.
    static constexpr int RefineOnInsidePoints = 0x8A1040;
    // With this very number, additional data beyond the ring band are an error.
    static constexpr int StrictAdditionalData = 4194311;

    // All three must outlive it. Counts a pass in the output.
    Processing(const InputParameter& parameters, OutputInformation& output, const ProcessParameters& options);

    // Points that have scanning directions get normals, unless the options don't filter by them.
    Processing& ExtractInputPointCloud();

    // ---- The ring band (RingBand.cpp)
    Processing& ComputeSmallerRingBandFeature();
    Processing& ComputeBiggerRingBandFeature();
    // For a reference plane on the top of a stud, the "band" is all within the smaller shape, and the inside points are
    // all within the bigger one.
    Processing& ExtractRingBandPoints();
    Processing& CheckRingBandDensity();
    Processing& ComputeRingBandPlaneAndFilterInsidePoints();

    // ---- The contour points: by the next four steps, or by the first and the top plane
    // That of the plane; for a twisted feature, turned against it as the nominal one is against the nominal plane.
    Processing& EstimateFeatureNormal();
    Processing& CheckAndFilterAdditionalData();
    // The wall from H1 to H2, which count from the sheet where that is curved; or without a wall the additional data,
    // or else the innermost points.
    Processing& ExtractFeatureContourPoints();
    Processing& EnsureFeatureContourPoints();
    // The wall within R4, from H3 to H4 over the top: which is the plane of the points within R3, from H1 to H2.
    Processing& ExtractFeatureContourPointsWithTopPlane();

    // ---- The result
    // A fit that fails is an error. When forced past it, the nominal sizes and position stand in. (BestFeature.cpp)
    Processing& ComputeBestFeature();
    Processing& IntersectWithRingBand();
    Processing& SetComputedFeature();
    // Hands the clouds over. The last step does that; after a failure call it without a feature.
    void FillOutputInformation(const GFeature* feature);
    bool HasWarning() const { return Warning; }  // the result may be wrong, and a second pass may do better

private:
    std::unique_ptr<GFeature> ComputeRingBandFeature(InputParameterId radius, const std::string& name) const;
    void FilterAdditionalData();
    PointCloud ProjectAdditionalDataOnBestPlane();
    PointCloud GetMeasurableContourPoints(const PointCloud& cloud, const GFeature& feature, const GVector3& normal,
                                          const FPlane& plane, bool betweenPlanes, InputParameterId firstLevel,
                                          InputParameterId secondLevel, InputParameterId inversion);
    class Fit;

    const InputParameter& Parameters;
    OutputInformation& Output;
    const ProcessParameters& Options;
    const GFeature* NominalFeature;
    std::optional<GVector3> NominalPlaneNormal;  // of a twisted feature

    PointCloud InputCloud;
    std::unique_ptr<GFeature> SmallerRingBandFeature, BiggerRingBandFeature;
    PointCloud InsidePoints, RingBandPoints;
    FPlane RingBandPlane;
    FPlane EstimatedFeaturePlane;  // the same, but with the normal and the x axis that the feature should have
    std::optional<PointCloud> FilteredAdditionalData;
    PointCloud ContourPoints;
    PointCloud InsidePointsCopy, ProjectedInsidePoints;  // for the output

    std::unique_ptr<GFeature> ComputedFeature;
    double BestFitRms = 0.0, BestFitMaxDeviation = 0.0;
    bool Warning = false;
};

}  // namespace kyl::Data::Feature::QZMM
