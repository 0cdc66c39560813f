// Which dumps are written, and into which files.
#include "kyl/foundation/Dump.h"

#include <atomic>
#include <regex>

#include "kyl/foundation/Configuration.h"
#include "kyl/foundation/DebugToolsManager.h"
#include "kyl/platform/Text.h"

namespace kyl::DebugTool {

using kyl::Log::Verbosity;

// Shorthand for the dumps of the default manager, in whichever form is in force at the moment of
// the call.
DumpEmpty& Dump() { return DebugToolsManager::GetInstance().Dump(); }

// Asks the configuration each time instead of keeping a flag, so a changed option counts from the
// next dump on.
bool DumpFull::IsActivated() const { return m_Manager && m_Manager->Config().IsDumpActivated(); }

void DumpFull::Activate() {
    if (m_Manager) m_Manager->Config().Set(ConfigOptionsBase::Dump_Activate, true);
}

void DumpFull::Desactivate() {
    if (m_Manager) m_Manager->Config().Set(ConfigOptionsBase::Dump_Activate, false);
}

// The filters judge the object's name once. The object gets a function instead of a path, so it
// can ask for several files, and each request takes a new number.
void DumpFull::Object(const std::string& name, const DumpableObject& object) {
    if (!IsWritten(name)) return;
    object.Dump(*this, name, [this](const std::string& fileName, const std::string& extension) {
        return _GetDumpFullPath(fileName, extension);
    });
}

// Activation comes first: while dumps are off, no pattern is evaluated and no skipped file is
// logged.
bool DumpFull::IsWritten(const std::string& name) const {
    return IsActivated() && _CheckInclusionFilter(name) && _CheckExclusionFilter(name);
}

// A path that is returned has already used up a number, whether or not the caller writes the file.
std::optional<IO::FilePath> DumpFull::PathOf(const std::string& name, const char* extension) {
    if (!IsWritten(name)) return {};
    return _GetDumpFullPath(name, extension);
}

IO::FilePath DumpFull::_GetDumpFullPath(const std::string& name, const std::string& extension) {
    // The counter is a plain integer, so concurrent access to it has to go through atomic_ref.
    // With the counter at 7, "Part_Mesh" and ".obj" give 0007_Part_Mesh.obj and leave it at 8.
    // From 10000 on the number just gets longer.
    const std::uint32_t number = std::atomic_ref(m_Count).fetch_add(1);
    const std::string fileName = General::KylStringUtils::FormatBraces("{:04d}_{}{}", number, name, extension);
    if (!m_Manager) return fileName;
    m_Manager->Log().LogFormatted(Verbosity::Progress, "Dump file: {}", fileName);
    return m_Manager->Config().CreateOutputDirIfNecessary() / fileName;
}

bool DumpFull::_CheckInclusionFilter(const std::string& name) const {
    if (!m_Manager) return false;
    const ConfigurationEmpty& config = m_Manager->Config();
    // With no pattern, or one that can't be parsed, the dump is included.
    const bool included = _DoesFileMatchFilter(name, config.GetFilterIncludedFiles()).value_or(true);
    if (!included && config.IsLogSkippedDump()) {
        DebugToolsManager::GetInstance().Log().LogFormatted(Verbosity::Progress,
                                                            "Skipping dump file (inclusion filter): {}", name);
    }
    return included;
}

bool DumpFull::_CheckExclusionFilter(const std::string& name) const {
    if (!m_Manager) return false;
    const ConfigurationEmpty& config = m_Manager->Config();
    // Here the fallback is the opposite, so a missing or broken pattern excludes nothing.
    const bool excluded = _DoesFileMatchFilter(name, config.GetFilterExcludedFiles()).value_or(false);
    if (excluded && config.IsLogSkippedDump()) {
        DebugToolsManager::GetInstance().Log().LogFormatted(Verbosity::Progress,
                                                            "Skipping dump file (exclusion filter): {}", name);
    }
    return !excluded;
}

// Empty means that there is no usable filter, which each caller reads in its own way. The whole
// name has to match: ".*_Mesh" accepts "Part_Mesh" but not "Part_Mesh2".
std::optional<bool> DumpFull::_DoesFileMatchFilter(const std::string& name, const std::string& pattern) {
    if (pattern.empty()) return {};
    try {
        return std::regex_match(name, std::regex(pattern));
    } catch (const std::regex_error&) {
        return {};
    }
}

}  // namespace kyl::DebugTool
