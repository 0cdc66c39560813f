// Logs: one of the application, and any number of others with outputs of their own.
//
//     Log::Error("{} of {} points are lost", lost, cloud.GetNumber());
//
// Logging never throws.
#pragma once

#include <cstdint>
#include <functional>
#include <memory>
#include <optional>
#include <string>
#include <string_view>

#include "kyl/platform/Memory.h"
#include "kyl/platform/Text.h"

namespace kyl::Log {

// Of a message: how much it matters. Of a log: it takes the messages up to this level.
enum class Verbosity : std::uint32_t { Nothing = 0, Error = 1, Warning = 2, Progress = 3, Detail = 4 };

// A log whose lines go to any of three outputs. Its operations may be called from several threads; lines stay whole.
class LoggerExtended : public AllocatedObject {
public:
    explicit LoggerExtended(Verbosity level);  // without an output
    ~LoggerExtended();
    LoggerExtended(LoggerExtended&&) noexcept;  // the source can only be destroyed or assigned to
    LoggerExtended& operator=(LoggerExtended&&) noexcept;

    void ToConsole(bool on);  // standard output
    // Every line is in the file when Log returns. False when the file can't be opened; its folder must exist.
    bool ToFile(const std::string& path, bool append, bool = false);
    void ToVariable(bool on, bool = true);  // a text in memory

    std::string GetLogVariable() const;
    void ClearLogVariable();

    // A pattern such as "[%Y-%m-%d %T.%e] [tid:%t] [%l] %v": the time, the thread, the level's name and the message.
    void SetPattern(const std::string& pattern);
    // Other names for the levels; where the function gives none, the usual name stays.
    void SetVerbosityLevelFormat(std::function<std::optional<std::string>(Verbosity)> nameOf);

    void SetVerbosityLevel(Verbosity level);
    Verbosity GetVerbosityLevel() const;

    void Log(Verbosity level, std::string_view text) noexcept;  // the text as it stands, "%" and "{" included

private:
    friend LoggerExtended& ApplicationLog();
    struct Outputs;
    std::unique_ptr<Outputs> m_Outputs;
};

// Where Error, Warn and Debug write: standard error, up to warnings.
LoggerExtended& ApplicationLog();

namespace Details {
void Write(Verbosity level, std::string_view format, std::initializer_list<General::FormatValue> values) noexcept;
}

// To the application log; each "{}" takes a value. Without values the text may hold any braces.
template <class... Args>
void Error(std::string_view format, const Args&... args) {
    Details::Write(Verbosity::Error, format, {General::FormatValue(args)...});
}
template <class... Args>
void Warn(std::string_view format, const Args&... args) {
    Details::Write(Verbosity::Warning, format, {General::FormatValue(args)...});
}
template <class... Args>
void Debug(std::string_view format, const Args&... args) {
    Details::Write(Verbosity::Detail, format, {General::FormatValue(args)...});
}

}  // namespace kyl::Log
