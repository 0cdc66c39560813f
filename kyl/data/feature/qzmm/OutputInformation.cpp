/*
 * Copies the record of a run and decides what becomes of an error. ManageException either throws,
 * or logs and records the error so that a forced run can go on. Recording goes through
 * SetExitInformation, which keeps the first error and only logs later ones.
 */
#include "kyl/data/feature/qzmm/OutputInformation.h"

#include "kyl/data/cloud/GCloud.h"
#include "kyl/data/feature/qzmm/RunLog_internal.h"

namespace kyl::Data::Feature::QZMM {

OutputInformation::OutputInformation() = default;

OutputInformation::OutputInformation(ProcessingName code) { ProcessingCode = code; }

// Starts from the defaults and then assigns, so the nested outputs of the other aren't taken over.
OutputInformation::OutputInformation(const OutputInformation& other) : OutputInformation() { *this = other; }

OutputInformation::~OutputInformation() = default;

OutputInformation& OutputInformation::operator=(const OutputInformation& other) {
    if (this == &other) return *this;
    OutputValues::operator=(other);
    // A unique_ptr can't be copied, so a new GCloud is made from the other's.
    if (other.FilteredAdditionalData) FilteredAdditionalData = std::make_unique<GCloud>(*other.FilteredAdditionalData);
    ResetItermediateStep();
    UserValue = 0;
    return *this;
}

void OutputInformation::SetExitInformation(const InputParameter& params, ExitCode code,
                                           const General::KylString& message, bool forced) {
    LogWarning(params, "error detected: {}", message);
    // Any code but OK closes the record, even QZ_EXIT_CODE__OK_WITH_WARNING.
    if (Code != QZ_EXIT_CODE__OK) return;
    Code = code;
    Message = message;
    IsForced = forced;
}

void OutputInformation::SetExitInformation(const InputParameter& params, const E_QZMM_Exception& exception,
                                           bool forced) {
    SetExitInformation(params, exception.GetExitCode(), exception.GetExitMessage(), forced);
}

void ProcessingSpecificities::ManageException(const InputParameter& params, OutputInformation& output, ExitCode code,
                                              const std::string& message) {
    // Without the force option the output stays untouched; the exception alone carries code and
    // message.
    if (!params.GetBooleanValue(QZ_GLOBAL_STRATEGY__FORCE_COMPUTATION)) throw E_QZMM_Exception(code, message);
    LogWarning(params, "error raised! force option is activated so the processing still continues");
    output.SetExitInformation(params, code, message, true);
}

void ThrowUnsupported(ProcessingName code) {
    throw E_QZMM_Exception(QZ_EXIT_CODE__CRITICAL_ERROR,
                           General::KylString::Format("processing '%s' not supported by current feature",
                                                      ProcessingSpecificities::GetProcessingName(code)));
}

}  // namespace kyl::Data::Feature::QZMM
