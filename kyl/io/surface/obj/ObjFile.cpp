#include "kyl/io/surface/obj/ObjFile.h"

#include <algorithm>
#include <limits>

#include "kyl/foundation/Exceptions.h"
#include "kyl/io/cloud/TextFile_internal.h"
#include "kyl/platform/LargePages.h"

namespace kyl::IO::MeshImport {

using General::TextScanner;

namespace {

// Colours go up to 1, or else up to 255.
float ToComponent(double number) { return float(std::min(number > 1.0 ? number / 255.0 : number, 1.0)); }

bool ReadVertex(TextScanner& line, ObjFile& file) {
    double numbers[6];
    const std::size_t count = line.TakeUpTo(numbers);
    if (count != 3 && count != 4 && count != 6) return false;  // a fourth one is a weight, for curves
    AppendLarge(file.Points, {numbers[0], numbers[1], numbers[2]});
    if (count == 6) {
        file.Colours.resize(file.Points.size());
        file.Colours.back().SetRGB(ToComponent(numbers[3]), ToComponent(numbers[4]), ToComponent(numbers[5]));
    }
    return true;
}

bool ReadTextureCoordinates(TextScanner& line, ObjFile& file) {
    AppendLarge(file.TextureCoordinates, {});
    return line.TakeUpTo(file.TextureCoordinates.back()) == 2;
}

// Files count from 1, and with a minus sign back from the last one so far.
std::int32_t TakeIndex(TextScanner& text, std::size_t countSoFar) {
    std::int32_t number = 0;
    text.Take(number);
    const std::int64_t index = number < 0 ? std::int64_t(countSoFar) + number : number - 1;
    return index < 0 || index > std::numeric_limits<std::int32_t>::max() ? -1 : std::int32_t(index);
}

// A corner is "v", "v/t", "v/t/n" or "v//n".
std::uint32_t ReadCorners(TextScanner& line, ObjFile& file) {
    std::uint32_t count = 0;
    for (std::string_view word; !(word = line.TakeWord()).empty() && word[0] != '#';) {
        if (word[0] != '-' && word[0] != '+' && (word[0] < '0' || word[0] > '9')) continue;
        TextScanner text(word);
        ObjFile::Corner corner{TakeIndex(text, file.Points.size())};
        if (text.GetRest().starts_with('/')) {
            TextScanner texture(text.GetRest().substr(1));
            corner.Texture = TakeIndex(texture, file.TextureCoordinates.size());
        }
        AppendLarge(file.Corners, corner);
        ++count;
    }
    return count;
}

void CountFacesAtPoints(ObjFile& file) {
    if (std::ranges::none_of(file.Faces, [](ObjFile::Face face) { return face.CornerCount > 3; })) return;
    file.FacesAtPoints.resize(file.Points.size());
    for (const ObjFile::Corner corner : file.Corners) {
        const auto i = std::size_t(corner.Vertex);  // -1 lies beyond the end
        if (i < file.Points.size() && file.FacesAtPoints[i] < 3) ++file.FacesAtPoints[i];
    }
}

// A line that ends in a backslash goes on in the next one. But a comment may just end in the path of a folder.
bool GoesOn(std::string_view line) { return line.ends_with('\\') && line.find('#') == line.npos; }

bool NextLine(Cloud::LineReader& lines, std::string& joined, std::string_view& text) {
    if (!lines.Next(text)) return false;
    if (!GoesOn(text)) return true;
    joined.clear();
    do {
        joined.append(text.substr(0, text.size() - 1)) += ' ';
        if (!lines.Next(text)) text = {};
    } while (GoesOn(text));
    text = joined.append(text);
    return true;
}

bool IsLetter(char c, char lowerCase) { return (c | 0x20) == lowerCase; }

}  // namespace

ObjFile::ObjFile(const FilePath& path, General::Thermometer* progress) {
    Cloud::LineReader lines(path, progress);
    lines.RequireOpen();
    std::string material, library, joined;
    bool beginsRun = true;
    for (std::string_view text; NextLine(lines, joined, text);) {
        TextScanner line(text);
        const std::string_view word = line.TakeWord();
        if (word.empty()) continue;
        bool isSound = true;
        if (word.size() == 1 && IsLetter(word[0], 'f')) {
            if (std::exchange(beginsRun, false))
                Runs.push_back({GroupCount, material, Faces.size(), 0, Corners.size()});
            AppendLarge(Faces, {lines.GetLineNumber(), ReadCorners(line, *this)});
            ++Runs.back().FaceCount;
            Runs.back().CornerCount += Faces.back().CornerCount;
        } else if (IsLetter(word[0], 'v')) {
            if (word.size() == 1) isSound = ReadVertex(line, *this);
            if (word.size() == 2 && IsLetter(word[1], 't')) isSound = ReadTextureCoordinates(line, *this);
        } else if (IsLetter(word[0], 'g')) {
            ++GroupCount;
            beginsRun = true;
        } else if (word == "usemtl") {
            material = line.TakeRest();  // names may have blanks
            beginsRun = true;
        } else if (word == "mtllib" && library.empty()) {
            const std::string_view rest = line.TakeRest();  // blanks belong to the name
            library = rest.substr(0, rest.find('\t'));
        }
        if (!isSound) throw Exception::EFileError::E_SyntaxError(path.ToUtf8(), lines.GetLineNumber());
    }
    CountFacesAtPoints(*this);
    if (!Colours.empty()) Colours.resize(Points.size());
    if (!TextureCoordinates.empty() && !library.empty()) Materials.emplace(library, path.GetParentPath());
}

}  // namespace kyl::IO::MeshImport
