// The settings of the debug tools: which of them are on, what they write, and where.
//
// They are read from a JSON file that the process's option --DebugToolsConfig names, or from DebugToolsConfig.json in
// the program's folder:
//
//     {"SDK": {"Folder":  {"OutputBaseDirectory": "/tmp", "CreateSpecificSubfolder": true,
//                          "UseTestNameInFormat": false, "SubfolderFormat": "DebugTools__%Y%m%d_%H%M%S_%s"},
//              "Log":     {"Activate": true, "FileName": "SDK_log.log", "Level": 3,
//                          "InConsole": false, "InFile": true, "InVariable": false},
//              "Tracker": {"Activate": true, "FileName": "SDK_tracker.log", "Level": 2,
//                          "InConsole": false, "InFile": true},
//              "Dump":    {"Activate": true, "IncludedFiles": ".*_Mesh", "ExcludedFiles": "",
//                          "LogSkippedFiles": false, "Depth": 1}}}
//
// No lock is taken: settings change only while no other thread uses the tools of the same manager.
#pragma once

#include <array>
#include <cstdint>
#include <map>
#include <string>
#include <variant>

#include "kyl/platform/File.h"
#include "kyl/platform/Log.h"

namespace kyl::DebugTool {

class DebugToolsManager;
enum class ETrackerVerbosity : std::uint32_t;

// The numbers are fixed: callers name options by them too.
enum class ConfigOptionsBase {
    Dump_Activate,                   // bool
    Log_Activate,                    // bool
    Tracker_Activate,                // bool
    Folder_OutputBaseDirectory,      // FilePath; the system's temporary folder
    Folder_SubfolderFormat,          // text; codes of strftime, and %s for milliseconds
    Folder_CreateSpecificSubfolder,  // bool; each run gets a folder of its own, named by the format
    Log_FileName,                    // text
    Log_Level,                       // Verbosity
    Log_InConsole,                   // bool
    Log_InFile,                      // bool
    Log_InVariable,                  // bool
    Tracker_FileName,                // text
    Tracker_Level,                   // ETrackerVerbosity
    Tracker_InConsole,               // bool
    Tracker_InFile,                  // bool
    Dump_Depth,                      // int
    Dump_IncludedFiles,              // text; a regular expression for whole names, empty: all
    Dump_ExcludedFiles,              // text; the same, empty: none
    Dump_LogSkippedFiles,            // bool
};
inline constexpr int ConfigOptionCount = 19;

using ConfigValue = std::variant<bool, int, double, std::string, IO::FilePath, kyl::Log::Verbosity, ETrackerVerbosity>;

// The configuration in force when the debug tools are disabled: it keeps what is set, and answers off, 0 or empty.
class ConfigurationEmpty : public AllocatedObject {
public:
    virtual ~ConfigurationEmpty() = default;

    virtual void UpdateTools(ConfigOptionsBase) {}  // lets the tools know of a changed option

    // Filters of calls. No option sets them, so nothing is filtered.
    virtual unsigned GetFilterDepth() const { return 0; }
    virtual std::string GetFilterIncludeFunction() const { return {}; }
    virtual std::string GetFilterParameters() const { return {}; }
    virtual std::string GetFilterExcludeFunction() const { return {}; }
    virtual bool IsFiltering() const { return IsExclusionFilterEnabled() || IsInclusionFilterEnabled(); }
    virtual bool IsInclusionFilterEnabled() const;
    virtual bool IsExclusionFilterEnabled() const { return !GetFilterExcludeFunction().empty(); }
    virtual bool IsFilteringUsingParameters() const { return !GetFilterParameters().empty(); }
    virtual bool GetStackInclusionFilterInformation(unsigned& depth, std::string& includeFunction,
                                                    std::string& parameters) const;
    virtual bool GetStackExclusionFilterInformation(std::string& excludeFunction) const;

    virtual IO::FilePath CreateOutputDirIfNecessary() { return m_OutputPath; }
    virtual IO::FilePath OutputDir() const { return m_OutputPath; }
    virtual void ResetOutputPath() { m_OutputPath = {}; }  // the next output goes to a new folder

    virtual std::string LogFileName() const { return {}; }
    virtual IO::FilePath LogFilePath() const { return {}; }
    virtual bool IsLogInConsole() const { return false; }
    virtual bool IsLogInFile() const { return false; }
    virtual bool IsLogInVariable() const { return false; }
    virtual std::string TrackerFileName() const { return {}; }
    virtual IO::FilePath TrackerFilePath() const { return {}; }
    virtual bool IsTrackerInConsole() const { return false; }
    virtual bool IsTrackerInFile() const { return false; }
    virtual std::string GetDebugToolName() const { return {}; }
    virtual kyl::Log::Verbosity LogLevel() const { return {}; }
    virtual ETrackerVerbosity TrackerLevel() const { return {}; }
    virtual bool IsDumpActivated() const { return false; }
    virtual bool IsLogActivated() const { return false; }
    virtual bool IsTrackerActivated() const { return false; }
    virtual std::string GetFilterIncludedFiles() const { return {}; }
    virtual std::string GetFilterExcludedFiles() const { return {}; }
    virtual bool IsLogSkippedDump() const { return false; }

    const ConfigValue& GetValue(ConfigOptionsBase option) const { return m_Values[int(option)]; }
    ConfigValue& GetValue(ConfigOptionsBase option) { return m_Values[int(option)]; }
    const ConfigValue& GetDefaultValue(ConfigOptionsBase option) const { return m_Defaults[int(option)]; }
    ConfigValue& GetDefaultValue(ConfigOptionsBase option) { return m_Defaults[int(option)]; }

    // The value has the type that the option is listed with: std::string("a.log"), not "a.log".
    void Set(ConfigOptionsBase option, const ConfigValue& value);
    void Set(const std::map<ConfigOptionsBase, ConfigValue>& options);
    void UnSet(ConfigOptionsBase option);  // back to its default; the tools don't hear of it
    // All options back to their defaults, then those given are set. The tools hear of the latter only.
    void Define(const std::map<ConfigOptionsBase, ConfigValue>& options);
    void UpdateTools();  // for every option

protected:
    virtual void _AppendSubFolder() {}
    static std::string GetConfigValue(const ConfigValue& value);  // as text

    std::array<ConfigValue, ConfigOptionCount> m_Values;
    std::array<ConfigValue, ConfigOptionCount> m_Defaults;
    IO::FilePath m_OutputPath;  // empty until something asks for it
};

class Configuration : public ConfigurationEmpty {
public:
    Configuration();  // with the built-in defaults

    void SetDebugTool(DebugToolsManager* manager) { m_Manager = manager; }  // whose tools hear of changes; borrowed
    // Names the outputs after the tool and reads the configuration file. Only the first call does anything.
    // What is wrong in the file is reported to the application log, and the option keeps its default.
    void UpdateConfig(const std::string& name);

    using ConfigurationEmpty::UpdateTools;
    void UpdateTools(ConfigOptionsBase option) override;
    unsigned GetFilterDepth() const override;
    IO::FilePath CreateOutputDirIfNecessary() override;  // the path also when it can't be created
    std::string LogFileName() const override;
    IO::FilePath LogFilePath() const override;
    bool IsLogInConsole() const override;
    bool IsLogInFile() const override;
    bool IsLogInVariable() const override;
    std::string TrackerFileName() const override;
    IO::FilePath TrackerFilePath() const override;
    bool IsTrackerInConsole() const override;
    bool IsTrackerInFile() const override;
    std::string GetDebugToolName() const override { return m_Name; }
    kyl::Log::Verbosity LogLevel() const override;
    ETrackerVerbosity TrackerLevel() const override;
    bool IsDumpActivated() const override;
    bool IsLogActivated() const override;
    bool IsTrackerActivated() const override;
    std::string GetFilterIncludedFiles() const override;
    std::string GetFilterExcludedFiles() const override;
    bool IsLogSkippedDump() const override;

protected:
    void _AppendSubFolder() override;
    void _LoadConfigFromFile();

private:
    template <class T>
    const T& Get(ConfigOptionsBase option) const {
        return std::get<T>(GetValue(option));
    }
    void ComputeOutputPath();

    DebugToolsManager* m_Manager = nullptr;
    std::string m_Name;
};

}  // namespace kyl::DebugTool
