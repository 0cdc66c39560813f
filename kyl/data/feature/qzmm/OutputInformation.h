// How a run of the automotive processing ended, and what it worked with. The measured feature itself gets the result.
//
// Holes and studs always fill their record. The others are filled on request: engage one before the run.
//
//     OutputInformation output;
//     output.ContourOutputs.emplace();
//
// Copies of a record share its clouds, polylines and meshes.
#pragma once

#include <cstdint>
#include <map>
#include <memory>
#include <optional>
#include <string>
#include <vector>

#include "kyl/data/cloud/PointCloud.h"
#include "kyl/data/feature/fitted/FPlane.h"
#include "kyl/data/feature/qzmm/E_QZMM_Exception.h"
#include "kyl/data/line/Multiline.h"
#include "kyl/data/surface/Mesh.h"

namespace kyl::Data::Feature::QZMM {

class InputParameter;

// Of holes, slots and studs.
struct HoleData {
    double BestFitRms = 0.0;
    double BestFitMaxDeviation = 0.0;
    PointCloud BestFitPoints;
    PointCloud InsidePoints;           // within the ring band
    PointCloud ProjectedInsidePoints;  // on its plane
    PointCloud RingBandPoints;         // the sheet around the feature
};

// Of gap and flush.
struct ContourData {
    PointCloud splineErrors;
    Multiline masterSection, gaugeSection;          // smoothed
    Multiline usedMasterSection, usedGaugeSection;  // their parts that count
    Multiline masterLine, gaugeLine;                // the references, through the two points
    Multiline distLine;                             // spans the value
    std::optional<Multiline> referenceLine;         // MC and NA
};

// Of a point on a surface (AA).
struct CloudMeshData {
    PointCloud Cloud;  // the points used, with their deviations from the surface, and the result
    Mesh Surface;
    Multiline Line;  // from the nominal point to the result
};

// Of a point on a section (AC).
struct CloudLineData {
    PointCloud Cloud;
    Multiline SectionLine;
    Multiline Line;
};

// The surface on which one of several points was found.
struct SubprocessingData : CloudMeshData {
    enum class Role : std::uint8_t { PPP1, PPP2, M, N, O, P, OasTangent, PasTangent };
    Role Kind = Role::PPP1;
};

struct SectionData : CloudLineData {
    enum class Role : std::uint8_t { M, N };
    Role Kind = Role::M;
};

// Where the tangent planes of two points meet on a third plane.
struct EdgePointData {
    enum class Role : std::uint8_t { Other, OfProbingPoints, OfFormPoints };
    Role Kind = Role::Other;
    Multiline firstLine, secondLine;  // from each of the two points to the edge point
    GPointDouble edgePoint;
};

// Of the points on an edge or a flange (the B codes).
struct ContourPointsData {
    PointCloud Cloud;
    FPlane SectionPlane;
    std::optional<Multiline> SectionProfile;
    std::vector<SubprocessingData> Surfaces;
    std::vector<SectionData> Sections;
    std::vector<EdgePointData> EdgePoints;
};

// All that assigning an OutputInformation copies as it is.
struct OutputValues {
    ExitCode Code = QZ_EXIT_CODE__OK;  // of the first error
    General::KylString Message;
    bool IsForced = false;  // the run went on after that error
    ProcessingName ProcessingCode = QZ_PROCESSING_NONE;

    double AveragePointDistance = -1.0;  // -1: not measured
    double AdjacentPointSpacing = -1.0;  // the largest between close points
    int ExtractionCount = 0;             // the passes begun: the second starts from the result of the first

    std::optional<HoleData> HoleOutputs;
    std::optional<ContourData> ContourOutputs;
    std::optional<CloudMeshData> SurfaceOutputs;
    std::optional<CloudLineData> SectionOutputs;
    std::optional<ContourPointsData> ContourPointOutputs;
};

class OutputInformation : public OutputValues {
public:
    std::unique_ptr<GCloud> FilteredAdditionalData;              // or null
    std::map<unsigned, OutputInformation> SubprocessingOutputs;  // of nested runs, by SurfacePointTypeId
    std::string IntermediateStep;                                // the one in progress
    int UserValue = 0;                                           // the caller's; 0 after an assignment

    OutputInformation();
    explicit OutputInformation(ProcessingName code);
    OutputInformation(const OutputInformation& other);
    // Keeps its nested outputs, and its filtered data unless the other has some. The step is emptied.
    OutputInformation& operator=(const OutputInformation& other);
    ~OutputInformation();

    void ResetItermediateStep() { IntermediateStep.clear(); }
    void SetCurrentItermediateStep(const std::string& step) { IntermediateStep = step; }

    // Logs an error, and keeps it if it is the first.
    void SetExitInformation(const InputParameter& params, ExitCode code, const General::KylString& message,
                            bool forced);
    void SetExitInformation(const InputParameter& params, const E_QZMM_Exception& exception, bool forced);
};

}  // namespace kyl::Data::Feature::QZMM
