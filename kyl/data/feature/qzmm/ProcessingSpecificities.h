// The steps that the runs of the automotive processing share. MFeature::SpecificCompute calls them; most users need
// only the names and the .qzi files.
#pragma once

#include <map>
#include <memory>
#include <string>
#include <vector>

#include "kyl/data/feature/qzmm/InputParameter.h"
#include "kyl/data/feature/qzmm/OutputInformation.h"

namespace kyl::Data {
class GGroup;
}

namespace kyl::Data::Feature {
class FSurfacePoint;
class MFeature;
}  // namespace kyl::Data::Feature

namespace kyl::Data::Feature::QZMM {

class ProcessingSpecificities {
public:
    // ---- Names (Names.cpp): that of the enumerator, or one such as "unknown_processing".
    static std::string GetProcessingName(ProcessingName id);
    static std::string GetExitCodeName(ExitCode id);
    static std::string GetInputParameterName(InputParameterId id);
    static std::string GetContourTypeName(ContourOutputTypeId id);
    static std::string GetSurfacePointTypeName(SurfacePointTypeId id);
    static std::string GetInputLineDataTypeName(LineForSplineComputationTypeId id);

    // ---- Errors (OutputInformation.cpp). Throws E_QZMM_Exception, unless the computation is forced: then the error is
    // recorded, and the step goes on with what it has.
    static void ManageException(const InputParameter& params, OutputInformation& output, ExitCode code,
                                const std::string& message);

    // ---- Files from which a run can be repeated (QziFile.cpp): its nominal feature, data and parameters. Both give 0,
    // or throw E_QZMM_Exception, or what the stream throws on a damaged file. A failed save leaves an older file whole.
    static int SaveInputDataInQZI(const MFeature& feature, const General::KylString& path,
                                  const InputParameter& params);
    // An extended surface point comes as nominalPoints, by SurfacePointTypeId; all else as nominal. The caller deletes
    // nominal and inputData, also when a later part of the file fails.
    static int LoadInputData(const General::KylString& path, InputParameter& params, GFeature*& nominal,
                             std::map<unsigned, std::unique_ptr<FSurfacePoint>>& nominalPoints, GGroup*& inputData);

    // ---- Log and dumps (RunLog.cpp)
    // Names the run's folder after the feature, and gives the parameters the debug tools that they ask for.
    static void InitDebugTools(const std::string& name, InputParameter& params);
    static void LogProcessingStarting(const InputParameter& params, const std::string& text, bool forced);
    // Throws E_QZMM_Exception when the nominal data or the numbers of sectors don't suit the processing.
    static void CheckAndDumpInputDataAccordingToProcessingType(const MFeature& feature, const InputParameter& params);
    static void CheckAndDumpOutputDataAccordingToProcessingType(const MFeature& feature, const InputParameter& params);
    // Throws E_QZMM_Exception for a member that is no feature, polyline, mesh or cloud.
    static void DumpGGroup(const InputParameter& params, const GGroup& group, const std::string& name);
    static void DumpMFeature(const InputParameter& params, const MFeature& feature);  // a .qzi file, in debug mode

    // ---- The input of a run (InputPreparation.cpp)
    // Of the feature's code and that of the parameters, one that is 0 takes the other. True when the parameters name
    // another than the feature did: theirs is run.
    static bool ChangeProcessingTypeIfNecessary(unsigned& code, InputParameter& params);
    // Checks parameters and data, completes the parameters by the next three, and dumps the input.
    static void CommonPreProcessing(MFeature& feature, InputParameter& params);
    static void SetNoisyDataIfNeeded(const MFeature& feature, InputParameter& params);
    static void AddNominalPlaneFromSettingsIfAny(const MFeature& feature, InputParameter& params);
    // If the data are one accurate mesh: its border that lies nearest to the nominal centre; for an outline, only
    // one that lies around it.
    static void SetAdditionalDataFromInputMesh(const MFeature& feature, InputParameter& params);
    // Moves the data by the offset of the parameters, if they have one; and moves data and result back.
    static void AlignInputDataIfNecessary(MFeature& feature, const InputParameter& params);
    static void UndoAlignInputDataIfNecessary(MFeature& feature, const InputParameter& params);
    static void MoveResults(MFeature& feature, const GVector3& translation);
    // The points of its clouds and samples of its meshes, as a new cloud. None at all is an error.
    static PointCloud GetInputDataAsCloud(const InputParameter& params, OutputInformation& output, const GGroup* group);
    static PointCloud ConvertMeshToCloud(const Mesh& mesh);  // its vertices, in their order

    // ---- Density, planes and meshes (DensityAndMeshes.cpp)
    // Both tell the output the spacing of noisy data, and report one that is too wide: the mean and the longest edge,
    // or the mean distance to the nearest neighbour. Accurate data and an empty cloud aren't checked.
    static void CheckDensity(const InputParameter& params, OutputInformation& output, Mesh& mesh);
    static void CheckDensityWithKdTree(const InputParameter& params, OutputInformation& output, const PointCloud& cloud,
                                       bool parallel);
    // A square around the points, which faces the way of the nominal normal; the caller deletes it. Throws
    // E_QZMM_Exception when there is none.
    static FPlane* ComputeBestPlane(const InputParameter& params, OutputInformation& output, const PointCloud& ringBand,
                                    const GVector3& nominalNormal);
    // As seen along the direction; smooth: within the greatest deviation of the parameters. Both may be empty.
    static Mesh Compute2DMesh(const InputParameter& params, OutputInformation& output, const PointCloud& cloud,
                              const GVector3& direction, bool checkDensity, bool smooth);
    static Mesh Compute3DMesh(const PointCloud& cloud);

    // ---- Parts of a cloud (SubClouds.cpp). Flat shapes have no end along their normal; polygons select nothing.
    // Outputs may be null. Throws E_QZMM_Exception when the points outside are wanted, and there are none.
    static void ExtractSubCloudInShape(const InputParameter& params, const PointCloud& cloud, const GFeature& shape,
                                       PointCloud* inside, PointCloud* outside);
    // The ring band. innerPoints gets those in the small shape, or unless keepInnerPoints all in the big one. Throws
    // E_QZMM_Exception when the band is empty, or the small shape whose points are wanted.
    static PointCloud ExtractSubCloudBetweenTwoShapes(const InputParameter& params, const PointCloud& cloud,
                                                      const GFeature& smallShape, const GFeature& bigShape,
                                                      bool keepInnerPoints, PointCloud* innerPoints);
    // The points in the small shape; surroundingPoints gets all in the big one.
    static PointCloud ExtractSubCloudInShapeAndSurrounding(const InputParameter& params, const PointCloud& cloud,
                                                           const GFeature& smallShape, const GFeature& bigShape,
                                                           bool ignored, PointCloud* surroundingPoints);
    // The points between the heights that two parameters give: over the plane, within its square or the box of a shape
    // that isn't flat; or over the cubic surface through the ring band, within its extent. "invert" puts the heights
    // on the other side, and so does QZ_COMPUTATION_STRATEGY_INVDIRECTION_OFFSET, if it is the last id and set. Both
    // throw E_QZMM_Exception when there is no such point.
    static PointCloud GetPointCloudBetweenPlane2AndPlane3(const InputParameter& params, const PointCloud& cloud,
                                                          const GFeature& shape, bool invert, const FPlane& bestPlane,
                                                          InputParameterId firstOffsetId,
                                                          InputParameterId secondOffsetId,
                                                          InputParameterId inversionId);
    static PointCloud GetPointCloudBetweenSurface2AndSurface3(const InputParameter& params, const PointCloud& cloud,
                                                              const PointCloud& ringBand, const FPlane& bestPlane,
                                                              bool invert, InputParameterId firstOffsetId,
                                                              InputParameterId secondOffsetId,
                                                              InputParameterId inversionId);

    // ---- Separation by normals (SeparationByNormals.cpp). Unless oriented, the opposite way counts too. Directions
    // have length 1. Outputs may be null, and stay as they are when the separation fails.
    static void SeparateCloudWithPointsHavingSimilarNormal(double angleInDegrees, const PointCloud& cloud,
                                                           const GVector3& direction, bool oriented,
                                                           PointCloud* similar, PointCloud* others);
    // Within the parameters' angle for walls: of the way into a feature, or to the axis through a position.
    static void SeparateCloudWithPointsHavingNormalPointingToFeautreMedialSurface(const InputParameter& params,
                                                                                  PointCloud& cloud,
                                                                                  const GFeature& feature,
                                                                                  bool oriented, GCloud* pointing,
                                                                                  GCloud* others);
    static void SeparateCloudWithPointsHavingNormalPointingToPosition(const InputParameter& params, PointCloud& cloud,
                                                                      const GPointDouble& position,
                                                                      const GVector3& direction, bool oriented,
                                                                      PointCloud* pointing, PointCloud* others);
    // The first of these two for a circle, a slot or a polygon, moved to the position; else the second. Points whose
    // scanning directions don't lead to the axis are dropped before, if all have one.
    static void SeparateCloudWithTheoreticalNormal(const InputParameter& params, GCloud& cloud, const GFeature& nominal,
                                                   const GPointDouble& position, const GVector3& direction,
                                                   bool oriented, GCloud* pointing, GCloud* others);

    // ---- The points on which a hole or a stud is fitted (hole/ContourPoints.cpp). "warning" tells that they may not
    // be reliable. What can't go on throws E_QZMM_Exception. Its wall between two heights, see above; with normals, the
    // skin that faces the axis if there is one. They must be dense, and surround the centre of the plane.
    static PointCloud GetFeatureContourPointsOnMeasurableData(bool betweenPlanes, const InputParameter& params,
                                                              OutputInformation& output, const PointCloud& cloud,
                                                              const PointCloud& ringBand, const GFeature& feature,
                                                              bool isInner, const GVector3& direction,
                                                              const FPlane& plane, InputParameterId firstOffset,
                                                              InputParameterId secondOffset, InputParameterId inversion,
                                                              bool& warning);
    // Without a wall: the innermost of the points on the plane; maybe none. "projected", which may be null, gets all.
    static PointCloud GetFeatureContourPointsOnUnMeasurableData(const InputParameter& params, OutputInformation& output,
                                                                const PointCloud& cloud, const FPlane& plane,
                                                                const GFeature& feature, const GVector3& direction,
                                                                bool& warning, PointCloud* projected);
    // The same, or else the border of the hole in their mesh.
    static PointCloud GetFeatureContourPointsOnUnMeasurableDataUsingClosestPointOrMesh(
        const InputParameter& params, OutputInformation& output, const PointCloud& cloud, const FPlane& plane,
        const GFeature& feature, const GVector3& direction, double nominalPerimeter, bool checkCompatibility,
        bool analyseSingleContour, bool& warning);
    // The innermost point in front of each piece of the feature's outline; none when that can't be told. Pieces
    // without points are reported.
    static PointCloud ExtractClosestPointsWithSignedDistance(const InputParameter& params, OutputInformation& output,
                                                             const PointCloud& cloud, const GFeature& feature);

    // ---- By sectors (hole/PolarSections.cpp)
    // Whether the points surround the centre by half; that they don't is reported.
    static bool ArePointsWellLocatedAroundCenter(const InputParameter& params, OutputInformation& output,
                                                 const PointCloud& cloud, const GPointDouble& center,
                                                 const GVector3& normal, const GVector3& xAxis);
    // An innermost point for each sector. A gap around the feature is a warning in the first pass, later an error.
    static PointCloud ExtractClosestPointsFromOrigin(const InputParameter& params, OutputInformation& output,
                                                     const PointCloud& cloud, const GFeature& feature,
                                                     const GVector3& direction, bool& warning);

    // ---- By the borders of a flat mesh (hole/ContourSelection.cpp). The centre of a contour is that of its box.
    // The points of the hole's border, out of one or two contours. "size" is half the hole's. The warning is cleared
    // only when the compatibility is checked, and holds.
    static PointCloud ProcessContourPointsToExtractPossibleFeaturePoints(
        const InputParameter& params, OutputInformation& output, const GPointDouble& center, double size,
        const GVector3& direction, double nominalPerimeter, std::vector<Multiline>& contours, bool checkCompatibility,
        bool analyseSingleContour, bool& warning);
    // These three take the first two contours, and throw E_QZMM_Exception for fewer.
    // Empties and removes the one whose centre is farther away.
    static void RemoveLessPossiblyValidContour(const InputParameter& params, OutputInformation& output,
                                               const GPointDouble& center, std::vector<Multiline>& contours);
    static PointCloud GetShortestContourPoints(const InputParameter& params, OutputInformation& output,
                                               std::vector<Multiline>& contours, const GVector3& direction,
                                               double& length);
    // Whether the shorter one surrounds the centre of the longer.
    static bool AreTheContoursConcentric(const InputParameter& params, std::vector<Multiline>& contours,
                                         const GVector3& direction);
    // True when the perimeters are NOT alike.
    static bool CheckContourCompatibilityWithNominal(const InputParameter& params, OutputInformation& output,
                                                     double foundPerimeter, double nominalPerimeter);
    // The stretch that stays near the contour's centre, walked both ways from its nearest vertex; empty when too short.
    static PointCloud FindMostPossiblePointsOfTheOnlyOneContour(const InputParameter& params, double size,
                                                                const GVector3& direction,
                                                                std::vector<Multiline>& contours);
};

}  // namespace kyl::Data::Feature::QZMM
