// Short ways to the log and the dumps of a run, for the steps of the automotive processing.
#pragma once

#include <string>
#include <string_view>

#include "kyl/data/feature/qzmm/ProcessingSpecificities.h"
#include "kyl/foundation/DebugToolsManager.h"

namespace kyl::Data::Feature::QZMM {

// At the verbosities 1 to 4. Each "{}" takes a value.
void LogError(const InputParameter& params, std::string_view format, const auto&... values) {
    params.GetLogger().Log().LogFormatted(Log::Verbosity::Error, format, values...);
}
void LogWarning(const InputParameter& params, std::string_view format, const auto&... values) {
    params.GetLogger().Log().LogFormatted(Log::Verbosity::Warning, format, values...);
}
void LogStep(const InputParameter& params, std::string_view format, const auto&... values) {
    params.GetLogger().Log().LogFormatted(Log::Verbosity::Progress, format, values...);
}
void LogDetail(const InputParameter& params, std::string_view format, const auto&... values) {
    params.GetLogger().Log().LogFormatted(Log::Verbosity::Detail, format, values...);
}

std::string ToText(const GVector3& v);  // "{1.00000, 2.00000, 3.00000}"

inline constexpr std::string_view ExtractingOnTop =
    "extract point cloud on top to compute the best plane, and extract points corresponding to the feature to extract";

inline DebugTool::DumpEmpty& DumpOf(const InputParameter& params) { return params.GetLogger().Dump(); }
void DumpPoint(const InputParameter& params, const std::string& name, const GPointDouble& point,
               const GVector3& direction);
// Further dumps go into this folder within the run's; with an empty name, into the run's own.
void SetDumpFolder(const InputParameter& params, const std::string& name);
// Into the run's folder for the input as it is processed.
void DumpProcessedInput(const InputParameter& params, const std::string& name, const PointCloud& cloud);
// Logs and dumps the first optional record that the output holds.
void DumpOptionalOutputs(const InputParameter& params, const OutputInformation& output);

// For parameters that may be missing.
inline bool IsOn(const InputParameter& params, InputParameterId id) {
    return params.IsParameterDefined(id) && params.GetBooleanValue(id);
}
inline int IntOr(const InputParameter& params, InputParameterId id, int otherwise) {
    return params.IsParameterDefined(id) ? params.GetIntValue(id) : otherwise;
}

// For a code that another class of features runs.
[[noreturn]] void ThrowUnsupported(ProcessingName code);

inline bool IsOfExtendedSurfacePoint(ProcessingName code) {
    return code >= QZ_PROCESSING_AC && code <= QZ_PROCESSING_BK;
}

}  // namespace kyl::Data::Feature::QZMM
