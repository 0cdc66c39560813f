#include "kyl/io/line/ASC.h"

#include <optional>

#include "kyl/data/line/GMultiLine.h"
#include "kyl/foundation/Exceptions.h"
#include "kyl/io/cloud/TextFile_internal.h"

namespace kyl::IO::Line {

Container::Result<std::vector<Multiline>, ASC::ExitCodeLoad> ASC::Load(const LoadInput& iParam) {
    constexpr std::uint64_t LinesPerFault = 10;        // with fewer, it is another kind of file
    constexpr std::uint64_t FaultsBeforeJudging = 10;  // a file may begin badly and go on well
    Cloud::LineReader text(iParam.FilePath, nullptr);
    if (!text.IsOpen()) return {{}, ExitCodeLoad::ImpossibleToOpenFile};

    std::vector<Multiline> lines;
    std::optional<Multiline> open;
    std::uint64_t faults = 0;
    const auto areTooMany = [&] { return text.GetLineNumber() < LinesPerFault * faults; };
    const auto finishOpen = [&] {
        if (open->GetPointCount() < 2) {
            ++faults;
        } else {
            if (iParam.CloseLines) open->Close();
            lines.push_back(*open);
        }
        open.reset();
    };

    std::string copy;
    for (std::string_view line; text.Next(line);) {
        double xyz[3] = {};
        const std::size_t count = Cloud::ScanSoundNumbers(Cloud::WithDecimalPoints(line, copy), xyz);
        if (count >= 2) {
            if (!open) open.emplace();
            open->InsertBack({xyz[0], xyz[1], xyz[2]}, 0.0);
        } else if (open) {
            finishOpen();
        } else if (count == 1 && ++faults > FaultsBeforeJudging && areTooMany()) {
            return {{}, ExitCodeLoad::TooManyFaults};
        }
    }
    if (open) finishOpen();
    if (areTooMany()) return {{}, ExitCodeLoad::TooManyFaults};
    return {std::move(lines), ExitCodeLoad::Success};
}

ASC::ExitCodeSave ASC::Save(const SaveInput& iParam) try {
    GMultiLine::ConstMultiLineList lines;
    lines.Add(&iParam.Line.Convert());
    const int result = GMultiLine::SaveAscTable(lines, iParam.FilePath.ToUtf8(), nullptr);
    return result == 0 ? ExitCodeSave::Success : ExitCodeSave::Failure;
} catch (const Exception::EFileError::E_ImpossibleToOpenFile&) {
    return ExitCodeSave::ImpossibleToOpenFile;
} catch (...) {
    HandleException();
    return ExitCodeSave::Failure;
}

}  // namespace kyl::IO::Line
