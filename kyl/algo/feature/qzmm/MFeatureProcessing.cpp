// The frame of the automotive processing. A run has parameters and an output of its own; it prepares the input, lets
// the feature's class measure, and turns whatever happened into an exit code.
#include "kyl/data/feature/measured/MF_ExtendedSurfacePoint.h"
#include "kyl/data/feature/qzmm/ProcessParameters.h"
#include "kyl/data/feature/qzmm/RunLog_internal.h"
#include "kyl/platform/MemoryFailures_internal.h"

namespace kyl::Data::Feature {

using namespace QZMM;
using Steps = ProcessingSpecificities;

namespace {

// A caller asks for an optional record by holding one. The first counts.
void CarryRequest(const OutputInformation& caller, OutputInformation& run) {
    if (caller.ContourOutputs)
        run.ContourOutputs = caller.ContourOutputs;
    else if (caller.SectionOutputs)
        run.SectionOutputs = caller.SectionOutputs;
    else if (caller.SurfaceOutputs)
        run.SurfaceOutputs = caller.SurfaceOutputs;
    else
        run.ContourPointOutputs = caller.ContourPointOutputs;
}

// While the result lives, the feature's data are moved by the offset of the parameters. A copy of them is: moving the
// caller's there and back would round their coordinates, and disturb whoever else reads them.
ScopeBase Align(MFeature& feature, const InputParameter& params) {
    if (params.IsParameterMissing(QZ_COMPUTATION_STRATEGY__OFFSET_ALIGNMENT)) return {};
    const GVector3 offset = params.GetVectorValue(QZ_COMPUTATION_STRATEGY__OFFSET_ALIGNMENT);

    auto data = std::make_shared<std::unique_ptr<GGroup>>(std::make_unique<GGroup>(*feature.MeasuredOnTable));
    ScopeBase undo([&feature, data] { feature.MeasuredOnTable.swap(*data); });
    feature.MeasuredOnTable.swap(*data);
    Steps::AlignInputDataIfNecessary(feature, params);

    // A run that fails leaves the results of an earlier one, which will be moved back as well.
    Steps::MoveResults(feature, offset);
    undo.Add([&] { Steps::UndoAlignInputDataIfNecessary(feature, params); });
    return undo;
}

void Process(MFeature& feature, InputParameter& params, OutputInformation& output, GComp* measuredOn) {
    SetDumpFolder(params, "InputData");
    if (measuredOn != feature.MeasuredOnTable.get()) feature.SetMeasuredOn(measuredOn);
    Steps::CommonPreProcessing(feature, params);
    const ScopeBase alignment = Align(feature, params);

    SetDumpFolder(params, "IntermediateData");
    LogStep(params, "launch processing {}", Steps::GetProcessingName(params.GetProcessingName()));
    feature.LauchQMProcessing(params, output);

    SetDumpFolder(params, "Results");
    LogStep(params, "cleanup internal data");
    feature.MeasuredCloud = PointCloud();
}

// Gives the output its final code and message. True when there is a result.
bool Conclude(const InputParameter& params, OutputInformation& output) {
    if (output.Code == QZ_EXIT_CODE__OK) {
        output.Message = "computation finished successfully";
    } else if (output.IsForced) {
        output.Message = "computation finished with error but had been forced";
        output.Code = QZ_EXIT_CODE__OK_WITH_WARNING;
    } else if (output.Code != QZ_EXIT_CODE__OK_WITH_WARNING) {
        LogError(params, "error while processing: {} ({})", output.Message, output.Code);
        return false;
    }
    return true;
}

}  // namespace

int MFeature::SpecificCompute(ComputationMethod method, InputParameter* params, OutputInformation* output,
                              GComp* measuredOn) {
    if (method == ComputationMethod{}) method = ProcessingMethod;
    if (method == ComputationMethod::Automotive) return RunAutomotiveProcessing(params, output, measuredOn);
    return method == ComputationMethod::Generic ? NotComputed::GenericMethod : NotComputed::UnknownMethod;
}

int MFeature::RunAutomotiveProcessing(const InputParameter* callersParams, OutputInformation* callersOutput,
                                      GComp* measuredOn) {
    InputParameter params;
    if (callersParams) params = *callersParams;
    const bool isOverruled = Steps::ChangeProcessingTypeIfNecessary(FeatureType, params);
    Steps::InitDebugTools(GetName(), params);
    Steps::LogProcessingStarting(params, params.GetProcessName(), isOverruled);
    OutputInformation output(params.GetProcessingName());
    if (callersOutput) CarryRequest(*callersOutput, output);

    // A run that is cut short has no result, even if it was forced past earlier errors.
    try {
        const StepsInMemory steps;
        Process(*this, params, output, measuredOn);
        steps.ThrowIfOneFailed();
    } catch (const E_QZMM_Exception& exception) {
        output.SetExitInformation(params, exception, false);
        output.IsForced = false;
    } catch (...) {
        output.Code = QZ_EXIT_CODE__UNKNOWN_ERROR;
        output.Message = "unknown error";
        output.IsForced = false;
    }

    if (Conclude(params, output)) Steps::CheckAndDumpOutputDataAccordingToProcessingType(*this, params);
    if (callersOutput) {
        *callersOutput = output;
        DumpOptionalOutputs(params, output);
    }
    LogStep(params, "exit code: {} ({})", Steps::GetExitCodeName(output.Code), output.Code);
    SetDumpFolder(params, "");
    return int(output.Code);
}

int MFeature::LauchQMProcessing(InputParameter&, OutputInformation&) {
    throw E_QZMM_Exception(QZ_EXIT_CODE__CRITICAL_ERROR,
                           "function 'LauchQMProcessing' is not implemented for the current MFeature type");
}

// ---- Holes and studs

bool MFeature::RunExtractionWithRetry(const InputParameter& params, OutputInformation& output,
                                      const Extraction& extract, const ProcessParameters& options) {
    MFeature& feature = *options.MeasuredFeature;
    const bool isDoubtful = extract(params, output, options);
    const bool mayRetry = params.GetBooleanValue(QZ_GLOBAL_STRATEGY__ACCURATE_CALCULATION);
    if (!isDoubtful || !mayRetry || output.ExtractionCount != 1 || !feature.ActualFeature) return isDoubtful;

    const std::unique_ptr<MFeature> second(static_cast<MFeature*>(feature.GetCopy()));
    if (!second) throw std::bad_alloc();
    second->NominalFeature = std::move(second->ActualFeature);
    const bool isStillDoubtful = extract(params, output, ProcessParameters(options, second.get()));
    if (isStillDoubtful) LogWarning(params, "computed feature could be wrong or not accurate");
    feature.ActualFeature.swap(second->ActualFeature);
    return isStillDoubtful;
}

}  // namespace kyl::Data::Feature
