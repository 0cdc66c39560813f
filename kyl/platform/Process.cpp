/*
 * Reads the arguments and the folder of the program from /proc on first use, and keeps them for
 * the life of the process. Both live in function-local statics, which the setters overwrite in
 * place and without a lock. Whether a debugger is attached is read anew at each call, since that
 * can change.
 */
#include "kyl/platform/Process.h"

#include <csignal>
#include <filesystem>
#include <fstream>

namespace kyl {
namespace {

std::vector<std::string>& CmdLineArgs() {
    // Never deleted, so it can still be asked while other static objects are destroyed.
    static auto& args = *new std::vector<std::string>([] {
        std::vector<std::string> found;
        std::ifstream stream("/proc/self/cmdline", std::ios::binary);
        for (std::string arg; std::getline(stream, arg, '\0');) found.push_back(arg);
        return found;
    }());
    return args;
}

std::string& SourcePath() {
    static auto& folder = *new std::string([] {
        std::error_code error;
        const auto program = std::filesystem::read_symlink("/proc/self/exe", error);
        return error ? std::string("./") : program.parent_path().string() + "/";
    }());
    return folder;
}

}  // namespace

std::optional<std::string> GetCmdLineArgValue(std::string_view name) {
    const auto& args = CmdLineArgs();
    for (std::size_t i = 1; i < args.size(); ++i) {  // the first one is the program
        const std::string_view arg = args[i];
        if (!arg.starts_with(name)) continue;
        if (arg.size() == name.size()) return i + 1 < args.size() ? std::optional(args[i + 1]) : std::nullopt;
        // "--Name2" starts with "--Name" too, but is passed over: neither its end nor "=" follows
        // the name.
        if (arg[name.size()] == '=') return std::string(arg.substr(name.size() + 1));
    }
    return {};
}

std::string GetSourcePathAsString() { return SourcePath(); }
void SetCmdLineArgs(std::vector<std::string> args) { CmdLineArgs() = std::move(args); }
void SetSourcePath(std::string folder) { SourcePath() = std::move(folder); }

void BreakIntoDebugger() {
    std::ifstream status("/proc/self/status");
    // TracerPid is 0 when nobody traces the process; SIGTRAP would then end it by default.
    for (std::string line; std::getline(status, line);)
        if (line.starts_with("TracerPid:") && std::stoi(line.substr(10)) != 0) std::raise(SIGTRAP);
}

}  // namespace kyl
