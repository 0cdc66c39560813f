#include "kyl/io/line/MLI.h"

namespace kyl::IO::Line {

Container::Result<Multiline, MLI::ExitCodeLoad> MLI::Load(const LoadInput& iParam) {
    const auto [lines, exitCode] = SetOfMLI::Load({iParam.FilePath});
    return {lines.empty() ? Multiline() : lines.front(), exitCode};
}

MLI::ExitCodeSave MLI::Save(const SaveInput& iParam) { return SetOfMLI::Save({{&iParam.Line, 1}, iParam.FilePath}); }

}  // namespace kyl::IO::Line
