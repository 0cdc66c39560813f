// A line is put together once, by spdlog's pattern formatter, and then written to each output.
//
// The formatter knows only levels of its own. Ours travels as the line number of a source position that nothing else
// uses, and a flag of ours turns it into its name.
#include "kyl/platform/Log.h"

#include <spdlog/pattern_formatter.h>

#include <atomic>
#include <cstdio>
#include <mutex>

namespace kyl::Log {
namespace {

using LevelNames = std::function<std::optional<std::string>(Verbosity)>;

std::string UsualName(Verbosity level) {
    switch (level) {
        case Verbosity::Error:
            return "error";
        case Verbosity::Warning:
            return "warning";
        case Verbosity::Progress:
            return "progress";
        case Verbosity::Detail:
            return "detail";
        default:
            return std::to_string(static_cast<std::uint32_t>(level));
    }
}

// Registered for 'l', it takes the place of spdlog's own level flag, whose names don't cover our
// levels.
class LevelFlag : public spdlog::custom_flag_formatter {
public:
    explicit LevelFlag(const LevelNames& nameOf) : m_NameOf(nameOf) {}
    void format(const spdlog::details::log_msg& message, const std::tm&, spdlog::memory_buf_t& line) override {
        const auto level = static_cast<Verbosity>(message.source.line);
        // The function may be unset, or may return nothing for levels that it doesn't want to
        // name; both lead to the usual name.
        auto name = m_NameOf ? m_NameOf(level) : std::nullopt;
        if (!name) name = UsualName(level);
        line.append(name->data(), name->data() + name->size());
    }
    std::unique_ptr<custom_flag_formatter> clone() const override { return std::make_unique<LevelFlag>(m_NameOf); }

private:
    // Refers to Outputs::nameOf, so a function set later takes effect without a new pattern, in
    // clones as well. This needs Outputs to stay at its address, which it does when a logger is
    // moved, because only the pointer to it changes hands.
    const LevelNames& m_NameOf;
};

struct CloseFile {
    void operator()(std::FILE* file) const { std::fclose(file); }
};

// A null file is an output that is switched off. The flush after each line keeps it from being
// lost in the buffer if the program crashes.
void WriteLine(std::FILE* file, const spdlog::memory_buf_t& line) {
    if (!file) return;
    std::fwrite(line.data(), 1, line.size(), file);
    std::fflush(file);
}

}  // namespace

struct LoggerExtended::Outputs {
    mutable std::mutex mutex;  // guards all but the level
    // Atomic, so that Log can turn a message away without taking the lock.
    std::atomic<Verbosity> level;
    LevelNames nameOf;
    spdlog::pattern_formatter formatter;
    std::FILE* console = nullptr;  // not owned
    std::unique_ptr<std::FILE, CloseFile> file;
    // Without a value, collecting is off; an empty string means that it is on and holds no text
    // yet.
    std::optional<std::string> variable;

    explicit Outputs(Verbosity l) : level(l) {
        formatter.add_flag<LevelFlag>('l', nameOf).set_pattern("[%Y-%m-%d %T.%e] [tid:%t] [%l] %v");
    }
};

LoggerExtended::LoggerExtended(Verbosity level) : m_Outputs(std::make_unique<Outputs>(level)) {}
// Defined here because the unique_ptr can delete Outputs only where that type is complete.
LoggerExtended::~LoggerExtended() = default;
LoggerExtended::LoggerExtended(LoggerExtended&&) noexcept = default;
LoggerExtended& LoggerExtended::operator=(LoggerExtended&&) noexcept = default;

void LoggerExtended::ToConsole(bool on) {
    std::lock_guard lock(m_Outputs->mutex);
    m_Outputs->console = on ? stdout : nullptr;
}

bool LoggerExtended::ToFile(const std::string& path, bool append, bool) {
    std::lock_guard lock(m_Outputs->mutex);
    // The new file is opened before reset closes the old one. If opening fails, the old one is
    // closed all the same, and nothing goes to a file until the next successful call.
    m_Outputs->file.reset(std::fopen(path.c_str(), append ? "ab" : "wb"));
    return m_Outputs->file != nullptr;
}

void LoggerExtended::ToVariable(bool on, bool) {
    std::lock_guard lock(m_Outputs->mutex);
    // Switching off discards the collected text, while switching on twice keeps it.
    if (!on)
        m_Outputs->variable.reset();
    else if (!m_Outputs->variable)
        m_Outputs->variable.emplace();
}

std::string LoggerExtended::GetLogVariable() const {
    std::lock_guard lock(m_Outputs->mutex);
    return m_Outputs->variable.value_or("");
}

void LoggerExtended::ClearLogVariable() {
    std::lock_guard lock(m_Outputs->mutex);
    if (m_Outputs->variable) m_Outputs->variable->clear();
}

void LoggerExtended::SetPattern(const std::string& pattern) {
    std::lock_guard lock(m_Outputs->mutex);
    // Flags that were added stay registered, so %l still gives our names in the new pattern.
    m_Outputs->formatter.set_pattern(pattern);
}

// Log calls this function while it holds the mutex, which can't be locked twice by one thread. So
// the function must not log to the same logger or change its settings.
void LoggerExtended::SetVerbosityLevelFormat(LevelNames nameOf) {
    std::lock_guard lock(m_Outputs->mutex);
    m_Outputs->nameOf = std::move(nameOf);
}

void LoggerExtended::SetVerbosityLevel(Verbosity level) { m_Outputs->level = level; }
Verbosity LoggerExtended::GetVerbosityLevel() const { return m_Outputs->level; }

void LoggerExtended::Log(Verbosity level, std::string_view text) noexcept {
    if (level > GetVerbosityLevel()) return;
    try {
        const spdlog::source_loc carrier("", static_cast<int>(level), "");
        const spdlog::details::log_msg message(carrier, "", spdlog::level::info, spdlog::string_view_t(text));
        spdlog::memory_buf_t line;
        // Taken before formatting, since the formatter and nameOf are shared, and held until each
        // output has the line, so that lines don't mix.
        std::lock_guard lock(m_Outputs->mutex);
        m_Outputs->formatter.format(message, line);
        WriteLine(m_Outputs->console, line);
        WriteLine(m_Outputs->file.get(), line);
        if (m_Outputs->variable) m_Outputs->variable->append(line.data(), line.size());
    } catch (...) {
        // Nowhere is left to report it.
    }
}

LoggerExtended& ApplicationLog() {
    static auto& log = *[] {  // never destroyed: destructors of other static objects may still report to it
        auto* made = new LoggerExtended(Verbosity::Warning);
        // No lock is needed, as nobody else can reach the logger yet. A later ToConsole(true)
        // moves its output from stderr to stdout.
        made->m_Outputs->console = stderr;
        return made;
    }();
    return log;
}

void Details::Write(Verbosity level, std::string_view format,
                    std::initializer_list<General::FormatValue> values) noexcept {
    try {
        LoggerExtended& log = ApplicationLog();
        // Log checks the level again, but asking here saves filling in the values of a message
        // that nobody will see.
        if (level > log.GetVerbosityLevel()) return;
        std::string text(format);
        // Without values the text is taken as it stands, so braces in it are kept.
        if (values.size() != 0) {
            try {
                text = General::KylStringUtils::FillBraces(format, values);
            } catch (const std::runtime_error&) {
                // The braces don't fit the values. The bare text still says what happened.
            }
        }
        log.Log(level, text);
    } catch (...) {
        // Out of memory, and nowhere is left to report it.
    }
}

}  // namespace kyl::Log
