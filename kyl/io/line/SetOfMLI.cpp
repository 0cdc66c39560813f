#include "kyl/io/line/SetOfMLI.h"

#include "kyl/data/line/GMultiLine.h"
#include "kyl/foundation/Exceptions.h"
#include "kyl/platform/File.h"

namespace kyl::IO::Line {

using Exception::EFileError::E_ImpossibleToOpenFile;

Container::Result<std::vector<Multiline>, SetOfMLI::ExitCodeLoad> SetOfMLI::Load(const LoadInput& iParam) {
    try {
        const auto table = GMultiLine::LoadMliTable(iParam.FilePath.ToUtf8(), nullptr);
        if (!table) return {{}, ExitCodeLoad::Failure};
        std::vector<Multiline> lines;
        lines.reserve(table->size());
        while (!table->empty()) lines.emplace_back(std::unique_ptr<GMultiLine>(table->RemoveFirst()));
        return {std::move(lines), ExitCodeLoad::Success};
    } catch (const E_ImpossibleToOpenFile&) {
        return {{}, ExitCodeLoad::ImpossibleToOpenFile};
    } catch (...) {
        HandleException();
        return {{}, ExitCodeLoad::Failure};
    }
}

SetOfMLI::ExitCodeSave SetOfMLI::Save(const SaveInput& iParam) {
    try {
        GMultiLine::ConstMultiLineList lines;
        for (const Multiline& line : iParam.Lines) lines.Add(&line.Convert());
        const int result = GMultiLine::SaveMliTable(lines, iParam.FilePath.ToUtf8(), nullptr);
        return result == 0 ? ExitCodeSave::Success : ExitCodeSave::Failure;
    } catch (const E_ImpossibleToOpenFile&) {
        return ExitCodeSave::ImpossibleToOpenFile;
    } catch (...) {
        HandleException();
        return ExitCodeSave::Failure;
    }
}

}  // namespace kyl::IO::Line
