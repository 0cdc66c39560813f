// The steps that the runs of the automotive processing share. MFeature::SpecificCompute calls them; most users need
// only the names and the .qzi files.
#pragma once

#include <map>
#include <memory>
#include <string>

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
    // or throw E_QZMM_Exception, or E_PrematureEOF. A save that fails leaves an older file whole.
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
    // If the data are one accurate mesh: its border that lies nearest to the nominal centre.
    static void SetAdditionalDataFromInputMesh(const MFeature& feature, InputParameter& params);
    // Moves the data by the offset of the parameters, if they have one; and moves data and result back.
    static void AlignInputDataIfNecessary(MFeature& feature, const InputParameter& params);
    static void UndoAlignInputDataIfNecessary(MFeature& feature, const InputParameter& params);
    // The points of its clouds and samples of its meshes, as a new cloud. None at all is an error.
    static PointCloud GetInputDataAsCloud(const InputParameter& params, OutputInformation& output, const GGroup* group);
    static PointCloud ConvertMeshToCloud(const Mesh& mesh);  // its vertices, in their order
};

}  // namespace kyl::Data::Feature::QZMM
