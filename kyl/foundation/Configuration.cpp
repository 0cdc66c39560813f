// The file is read into the defaults, never into the current values; at its end all defaults become current.
#include "kyl/foundation/Configuration.h"

#include <json/json.h>

#include <cassert>
#include <chrono>
#include <ctime>
#include <filesystem>

#include "kyl/foundation/DebugToolsManager.h"
#include "kyl/foundation/Logger.h"
#include "kyl/foundation/Tracker.h"
#include "kyl/platform/Json.h"
#include "kyl/platform/Process.h"

namespace kyl::DebugTool {
namespace {

using enum ConfigOptionsBase;
using General::KylStringUtils::FormatBraces;
using kyl::Log::Verbosity;

// ReadSection compares these pointers, not their texts. The table of options must therefore use
// the elements of this array, never an equal literal.
constexpr const char* Sections[] = {"/SDK/Folder", "/SDK/Log", "/SDK/Tracker", "/SDK/Dump"};

// The type held by the built-in value decides how the key is read from the file, and which type
// the getters must ask for.
struct Option {
    ConfigOptionsBase id;
    const char* section;
    const char* key;
    ConfigValue builtIn;
};

// In the order in which the keys are read.
const std::vector<Option>& Options() {
    // Built at the first call, not at load, so a Configuration that is itself built at load finds
    // the table complete.
    static const std::vector<Option> options = {
        {Folder_OutputBaseDirectory, Sections[0], "/OutputBaseDirectory", IO::GetTempDir()},
        {Folder_CreateSpecificSubfolder, Sections[0], "/CreateSpecificSubfolder", true},
        {Folder_SubfolderFormat, Sections[0], "/SubfolderFormat", std::string("DebugTools__%Y%m%d_%H%M%S_%s")},
        {Log_Activate, Sections[1], "/Activate", false},
        {Log_FileName, Sections[1], "/FileName", std::string("SDK_log.log")},
        {Log_Level, Sections[1], "/Level", Verbosity()},
        {Log_InConsole, Sections[1], "/InConsole", false},
        {Log_InFile, Sections[1], "/InFile", false},
        {Log_InVariable, Sections[1], "/InVariable", false},
        {Tracker_Activate, Sections[2], "/Activate", false},
        {Tracker_FileName, Sections[2], "/FileName", std::string("SDK_tracker.log")},
        {Tracker_Level, Sections[2], "/Level", ETrackerVerbosity()},
        {Tracker_InConsole, Sections[2], "/InConsole", false},
        {Tracker_InFile, Sections[2], "/InFile", false},
        {Dump_Activate, Sections[3], "/Activate", false},
        {Dump_IncludedFiles, Sections[3], "/IncludedFiles", std::string()},
        {Dump_ExcludedFiles, Sections[3], "/ExcludedFiles", std::string()},
        {Dump_LogSkippedFiles, Sections[3], "/LogSkippedFiles", false},
        {Dump_Depth, Sections[3], "/Depth", 1},
    };
    return options;
}

// Each throws Json::Exception when the value can't be converted.
void Convert(const Json::Value& json, bool& value) { value = json.asBool(); }
// JsonCpp also converts other kinds of values here: true gives 1 and 2.7 gives 2, while a text
// throws.
void Convert(const Json::Value& json, int& value) { value = json.asInt(); }
void Convert(const Json::Value& json, double& value) { value = json.asDouble(); }
void Convert(const Json::Value& json, std::string& value) { value = json.asString(); }
void Convert(const Json::Value& json, IO::FilePath& value) {
    const std::string path = json.asString();
    // An empty path stands for the temporary folder, which is also the built-in value.
    value = path.empty() ? IO::GetTempDir() : IO::FilePath::FromUtf8(path);
}
// Levels stand in the file as numbers, not as names.
void Convert(const Json::Value& json, Verbosity& value) { value = Verbosity(json.asInt()); }
void Convert(const Json::Value& json, ETrackerVerbosity& value) { value = ETrackerVerbosity(json.asInt()); }

// Leaves the value as it is when the key is absent or has a wrong type.
template <class T>
void ReadKey(const Json::Value& section, const char* sectionPath, const char* key, T& value) {
    const Json::Value* json = IO::JSON::Get(section, key);
    if (!json) return kyl::Log::Error("[DebugTools] {} {} not found.", sectionPath, key);
    try {
        // Convert assigns only after the conversion has succeeded, so an exception leaves the old
        // value in place.
        Convert(*json, value);
    } catch (const Json::Exception&) {
        kyl::Log::Error("[DebugTools] Bad type for {} {} in config file.", sectionPath, key);
    }
}

// Without a format, folders are named by the test alone, or get no name at all.
std::string ReadSubfolderFormat(const Json::Value& section, const Option& option) {
    bool useTestName = false;
    // Starts empty rather than with the built-in format, so a missing key gives an empty format.
    // With the test name "Cut" and the format "_%H" the result is "Cut_%H"; with the switch off it
    // is "_%H".
    std::string format;
    ReadKey(section, option.section, "/UseTestNameInFormat", useTestName);
    ReadKey(section, option.section, option.key, format);
    return useTestName ? DebugToolsMemoryManager::GetInstance().GetCurrentTestName() + format : format;
}

void ReadSection(const Json::Value& section, const char* path, ConfigurationEmpty& config) {
    for (const Option& option : Options()) {
        if (option.section != path) continue;
        // A reference into the defaults: what is read below changes them, and the current values
        // stay as they are until the whole file is done.
        ConfigValue& value = config.GetDefaultValue(option.id);
        // This option depends on two keys, so it can't go through the general path, which reads
        // one key into the type that the value already holds.
        if (option.id == Folder_SubfolderFormat)
            value = ReadSubfolderFormat(section, option);
        else
            std::visit([&](auto& typed) { ReadKey(section, path, option.key, typed); }, value);
    }
}

IO::FilePath ConfigurationFile() {
    // An argument with an empty value counts as absent.
    const std::string named = GetCmdLineArgValue("--DebugToolsConfig").value_or("");
    return named.empty() ? GetSourcePathAsString() + "DebugToolsConfig.json" : named;
}

}  // namespace

bool ConfigurationEmpty::IsInclusionFilterEnabled() const {
    // Either a depth of 0 or an empty function name turns the filter off.
    return GetFilterDepth() != 0 && !GetFilterIncludeFunction().empty();
}

bool ConfigurationEmpty::GetStackInclusionFilterInformation(unsigned& depth, std::string& includeFunction,
                                                            std::string& parameters) const {
    // The caller's variables are left untouched when the filter is off, so the result must be
    // looked at first.
    if (!IsInclusionFilterEnabled()) return false;
    depth = GetFilterDepth();
    includeFunction = GetFilterIncludeFunction();
    parameters = GetFilterParameters();
    return true;
}

bool ConfigurationEmpty::GetStackExclusionFilterInformation(std::string& excludeFunction) const {
    if (!IsExclusionFilterEnabled()) return false;
    excludeFunction = GetFilterExcludeFunction();
    return true;
}

void ConfigurationEmpty::Set(ConfigOptionsBase option, const ConfigValue& value) {
    // Replaces the current value and its type; the default stays. The value must hold the type
    // that the table gives the option: a depth passed as 2.0 would be stored as double, and
    // reading it as int would throw.
    GetValue(option) = value;
    UpdateTools(option);
}

void ConfigurationEmpty::Set(const std::map<ConfigOptionsBase, ConfigValue>& options) {
    // The map hands the options over in the order of their enumerators, whatever order the caller
    // wrote them in. The tools are updated after each one, so they also see the states in between.
    for (const auto& [option, value] : options) Set(option, value);
}

void ConfigurationEmpty::UnSet(ConfigOptionsBase option) { GetValue(option) = GetDefaultValue(option); }

void ConfigurationEmpty::Define(const std::map<ConfigOptionsBase, ConfigValue>& options) {
    // Options that aren't given return to their defaults, whatever was set before.
    m_Values = m_Defaults;
    Set(options);
}

void ConfigurationEmpty::UpdateTools() {
    // Relies on the enumerators running from 0 without gaps up to the count.
    for (int option = 0; option < ConfigOptionCount; ++option) UpdateTools(ConfigOptionsBase(option));
}

std::string ConfigurationEmpty::GetConfigValue(const ConfigValue& value) {
    struct ToText {
        std::string operator()(bool flag) const { return flag ? "true" : "false"; }
        std::string operator()(int number) const { return std::to_string(number); }
        // to_string writes six decimals, so 0.5 becomes "0.500000".
        std::string operator()(double number) const { return std::to_string(number); }
        std::string operator()(const std::string& text) const { return text; }
        std::string operator()(const IO::FilePath& path) const { return path.ToUtf8(); }
        std::string operator()(Verbosity level) const { return std::to_string(std::uint32_t(level)); }
        std::string operator()(ETrackerVerbosity level) const { return std::to_string(std::uint32_t(level)); }
    };
    return std::visit(ToText(), value);
}

Configuration::Configuration() {
    // Gives each default its type as well as its value. An option left out of the table would keep
    // the type that ConfigValue starts with.
    for (const Option& option : Options()) GetDefaultValue(option.id) = option.builtIn;
    m_Values = m_Defaults;
}

void Configuration::UpdateConfig(const std::string& name) {
    // The first name that isn't empty wins; later calls change nothing and don't read the file
    // again.
    if (!m_Name.empty()) return;
    m_Name = name;
    Set(Folder_SubfolderFormat, name + "__%Y%m%d_%H%M%S_%s");
    Set(Log_FileName, name + ".log");
    Set(Tracker_FileName, name + "_tracker.log");
    // Comes last, so a file that is found prevails over the names set above. For "Cut" without a
    // file, the log is named Cut.log; with a file, its name is the one given there or the built-in
    // one.
    _LoadConfigFromFile();
}

void Configuration::_LoadConfigFromFile() {
    const IO::FilePath path = ConfigurationFile();
    std::error_code error;
    // The overload with an error code returns false instead of throwing when the path can't be
    // examined. The early return leaves the current values as they were.
    if (!std::filesystem::is_regular_file(IO::GetFileSystemPath(path), error))
        return kyl::Log::Error("[DebugTools] Config file not found");

    const Json::Value document = IO::JSON::LoadFromFile(path);
    for (const char* sectionPath : Sections) {
        const Json::Value* section = IO::JSON::Get(document, sectionPath);
        if (document.isNull())
            kyl::Log::Error("[DebugTools] Config file not found");
        else if (!section)
            kyl::Log::Error("[DebugTools] {} not found in config file.", sectionPath);
        else
            ReadSection(*section, sectionPath, *this);
    }
    m_Values = m_Defaults;
}

void Configuration::UpdateTools(ConfigOptionsBase option) {
    assert(GetValue(option).index() == GetDefaultValue(option).index());  // else the getters would throw
    // Without a manager there are no tools to inform, and the value is merely stored.
    if (!m_Manager) return;
    switch (option) {
        case Dump_Activate:
            return m_Manager->ActivateDump(IsDumpActivated());
        case Log_Activate:
            return m_Manager->ActivateLog(IsLogActivated());
        case Tracker_Activate:
            return m_Manager->ActivateTracker(IsTrackerActivated());
        // A change to any of these three builds the whole path again, with the time of the change
        // in the subfolder's name.
        case Folder_OutputBaseDirectory:
        case Folder_SubfolderFormat:
        case Folder_CreateSpecificSubfolder:
            return ComputeOutputPath();
        case Log_Level:
            return m_Manager->Log().SetVerbosityLevel(LogLevel());
        case Tracker_Level:
            return m_Manager->Tracker().SetVerbosityLevel(TrackerLevel());
        default:
            return;  // read by the tools when they open their outputs
    }
}

void Configuration::ComputeOutputPath() {
    // Starts again from the base folder, so repeated calls don't nest one subfolder in another.
    m_OutputPath = Get<IO::FilePath>(Folder_OutputBaseDirectory);
    _AppendSubFolder();
}

void Configuration::_AppendSubFolder() {
    if (!Get<bool>(Folder_CreateSpecificSubfolder)) return;
    // Read once, so that seconds and milliseconds belong to the same moment. For 12.345 s, seconds
    // is 12 and milliseconds is 12345 % 1000 = 345.
    const auto now = std::chrono::system_clock::now().time_since_epoch();
    const std::time_t seconds = std::chrono::floor<std::chrono::seconds>(now).count();
    std::tm local{};
    // Fills the caller's own structure, where localtime would use one shared by all threads.
    localtime_r(&seconds, &local);

    General::KylString name = Get<std::string>(Folder_SubfolderFormat);
    // The codes are replaced one at a time because %s means milliseconds here. Given the whole
    // format, strftime of glibc would write the seconds since the epoch for it.
    for (const char* code : {"%Y", "%m", "%d", "%H", "%M", "%S"}) {
        char digits[32];
        std::strftime(digits, sizeof digits, code, &local);
        name.Replace(code, digits);
    }
    const auto milliseconds = std::chrono::floor<std::chrono::milliseconds>(now).count() % 1000;
    // Padded to three digits so that names sort by time: at 03:04:05.007, "_%H%M%S_%s" becomes
    // "_030405_007".
    name.Replace("%s", FormatBraces("{:03}", milliseconds));
    m_OutputPath /= name;
}

IO::FilePath Configuration::CreateOutputDirIfNecessary() {
    // The path is worked out at first need and then kept, so later outputs go to the same folder
    // until one of the folder options is set.
    if (m_OutputPath.IsEmpty()) ComputeOutputPath();
    // A failure is only logged; the path is returned all the same.
    if (!IO::CreateDirectoryIfNotPresent(m_OutputPath)) {
        LoggerEmpty& log = DebugToolsManager::GetInstance().Log();
        log.LogFormatted(Verbosity::Error, "Creation of output directory failed : {}", m_OutputPath.ToUtf8());
    }
    return m_OutputPath;
}

// A negative depth counts as 0, which turns the inclusion filter off. Converted directly, -1 would
// become a huge unsigned number.
unsigned Configuration::GetFilterDepth() const { return std::max(Get<int>(Dump_Depth), 0); }
std::string Configuration::LogFileName() const { return Get<std::string>(Log_FileName); }
IO::FilePath Configuration::LogFilePath() const { return OutputDir() / LogFileName(); }
bool Configuration::IsLogInConsole() const { return Get<bool>(Log_InConsole); }
bool Configuration::IsLogInFile() const { return Get<bool>(Log_InFile); }
bool Configuration::IsLogInVariable() const { return Get<bool>(Log_InVariable); }
std::string Configuration::TrackerFileName() const { return Get<std::string>(Tracker_FileName); }
IO::FilePath Configuration::TrackerFilePath() const { return OutputDir() / TrackerFileName(); }
bool Configuration::IsTrackerInConsole() const { return Get<bool>(Tracker_InConsole); }
bool Configuration::IsTrackerInFile() const { return Get<bool>(Tracker_InFile); }
// Asks for the level's own type, as the table stores it. Asking for an int would fail, although
// the file holds a number.
Verbosity Configuration::LogLevel() const { return Get<Verbosity>(Log_Level); }
ETrackerVerbosity Configuration::TrackerLevel() const { return Get<ETrackerVerbosity>(Tracker_Level); }
bool Configuration::IsDumpActivated() const { return Get<bool>(Dump_Activate); }
bool Configuration::IsLogActivated() const { return Get<bool>(Log_Activate); }
bool Configuration::IsTrackerActivated() const { return Get<bool>(Tracker_Activate); }
std::string Configuration::GetFilterIncludedFiles() const { return Get<std::string>(Dump_IncludedFiles); }
std::string Configuration::GetFilterExcludedFiles() const { return Get<std::string>(Dump_ExcludedFiles); }
bool Configuration::IsLogSkippedDump() const { return Get<bool>(Dump_LogSkippedFiles); }

}  // namespace kyl::DebugTool
