/*
 * Reads a placement line by line and reports the first thing that is missing. Each failure returns
 * a fresh matrix, so rows already read are never handed out.
 */
#include "kyl/io/alignment/MatFile.h"

#include <cmath>
#include <filesystem>

#include "kyl/foundation/Exceptions.h"
#include "kyl/io/cloud/TextFile_internal.h"

namespace kyl::IO::Alignment {

Container::Result<Matrix3x4, MatFile::ExitCodeLoad> MatFile::Load(const Input& iParam) try {
    if (!std::filesystem::exists(GetFileSystemPath(iParam.filePath))) return {{}, ExitCodeLoad::NoSuchFile};
    Cloud::LineReader lines(iParam.filePath, nullptr);
    if (!lines.IsOpen()) return {{}, ExitCodeLoad::ImpossibleToOpenFile};

    std::string_view line;
    // The results don't matter here: if a title is missing, the first row is too, and that gives
    // TooFewLines.
    for (int title = 0; title < 2; ++title) lines.Next(line);
    Matrix3x4 matrix;
    for (unsigned row = 0; row < 3; ++row) {
        if (!lines.Next(line)) return {{}, ExitCodeLoad::TooFewLines};
        General::TextScanner text(line);
        for (double* const number : {&matrix.m[row][0], &matrix.m[row][1], &matrix.m[row][2], &matrix.t[row]}) {
            // A scanner may accept "nan" as a number, so finiteness is checked separately.
            if (!text.Take(*number) || !std::isfinite(*number)) return {{}, ExitCodeLoad::TooFewNumbers};
        }
    }
    return {matrix, ExitCodeLoad::Success};
} catch (...) {
    HandleException();
    return {{}, ExitCodeLoad::Failure};
}

}  // namespace kyl::IO::Alignment
