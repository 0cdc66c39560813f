// The lines are read in parts, on all cores. A part doesn't know what stands above it, so groups, materials and corners
// that count back from the last vertex are settled when the parts are joined.
#include "kyl/io/surface/obj/ObjFile.h"

#include <algorithm>
#include <atomic>
#include <limits>

#include "kyl/foundation/Exceptions.h"
#include "kyl/io/cloud/TextFile_internal.h"

namespace kyl::IO::MeshImport {

using General::TextScanner;

namespace {

// Colours go up to 1, or else up to 255.
float ToComponent(double number) { return float(std::min(number > 1.0 ? number / 255.0 : number, 1.0)); }

bool IsLetter(char c, char lowerCase) { return (c | 0x20) == lowerCase; }

// A line that ends in a backslash goes on in the next one. But a comment may just end in the path of a folder.
bool GoesOn(std::string_view line) { return line.ends_with('\\') && line.find('#') == line.npos; }

// What some lines say by themselves, before it is known what stands above them.
class Part {
public:
    void Clear() {
        m_Points.clear();
        m_Colors.clear();
        m_TextureCoordinates.clear();
        m_Faces.clear();
        m_Corners.clear();
        m_RelativeVertices.clear();
        m_RelativeTextures.clear();
        m_Marks.clear();
        m_LineCount = 0;
        m_IsSound = true;
    }
    // False for a line that can't be read: it is the last one.
    bool Add(std::string_view text, std::uint32_t lineCount = 1) {
        m_LineCount += lineCount;
        TextScanner line(text);
        const std::string_view word = line.TakeWord();
        if (word.empty()) return true;
        if (word.size() == 1 && IsLetter(word[0], 'f')) {
            m_Faces.push_back({m_LineCount, AddCorners(line)});
        } else if (!IsLetter(word[0], 'v')) {
            if (IsLetter(word[0], 'g') || word == "usemtl" || word == "mtllib")
                m_Marks.push_back({m_Faces.size(), m_Corners.size(), std::string(text)});
        } else if (word.size() == 1) {
            m_IsSound = AddVertex(line);
        } else if (word.size() == 2 && IsLetter(word[1], 't')) {
            m_IsSound = line.TakeUpTo(m_TextureCoordinates.emplace_back()) == 2;
        }
        return m_IsSound;
    }

private:
    friend class Joiner;
    struct Mark {  // a line that concerns the faces below it
        std::size_t Face, Corner;
        std::string Text;
    };

    bool AddVertex(TextScanner& line) {
        double numbers[6];
        const std::size_t count = line.TakeUpTo(numbers);
        if (count != 3 && count != 4 && count != 6) return false;  // a fourth one is a weight, for curves
        m_Points.push_back({numbers[0], numbers[1], numbers[2]});
        if (count == 6) {
            m_Colors.resize(m_Points.size());
            m_Colors.back().SetRGB(ToComponent(numbers[3]), ToComponent(numbers[4]), ToComponent(numbers[5]));
        }
        return true;
    }

    // A corner is "v", "v/t", "v/t/n" or "v//n".
    std::uint32_t AddCorners(TextScanner& line) {
        std::uint32_t count = 0;
        for (std::string_view word; !(word = line.TakeWord()).empty() && word[0] != '#';) {
            if (word[0] != '-' && word[0] != '+' && (word[0] < '0' || word[0] > '9')) continue;
            TextScanner text(word);
            ObjFile::Corner corner{TakeIndex(text, m_Points.size(), m_RelativeVertices)};
            if (text.GetRest().starts_with('/')) {
                TextScanner texture(text.GetRest().substr(1));
                corner.Texture = TakeIndex(texture, m_TextureCoordinates.size(), m_RelativeTextures);
            }
            m_Corners.push_back(corner);
            ++count;
        }
        return count;
    }
    // Files count from 1, and with a minus sign back from the last one so far, which may stand in another part.
    std::int32_t TakeIndex(TextScanner& text, std::size_t countSoFar, std::vector<std::size_t>& relative) const {
        std::int32_t number = 0;
        text.Take(number);
        if (number >= 0) return number - 1;
        relative.push_back(m_Corners.size());
        return std::int32_t(std::int64_t(countSoFar) + number);
    }

    std::vector<GPointDouble> m_Points;
    std::vector<Data::Primitive::ColorValue> m_Colors;  // up to the last one that has a colour
    std::vector<std::array<double, 2>> m_TextureCoordinates;
    std::vector<ObjFile::Face> m_Faces;
    std::vector<ObjFile::Corner> m_Corners;
    std::vector<std::size_t> m_RelativeVertices, m_RelativeTextures;  // corners that count from the start of this part
    std::vector<Mark> m_Marks;
    std::uint32_t m_LineCount = 0;
    bool m_IsSound = true;
};

template <class T>
void Append(LargeArray<T>& all, const std::vector<T>& more) {
    if (all.size() + more.size() > all.capacity()) all.reserve(3 * (all.size() + more.size()));  // costs nothing unused
    all.insert(all.end(), more.begin(), more.end());
}

// Puts the parts together, one after the other.
class Joiner {
public:
    Joiner(const FilePath& path, ObjFile& file) : m_Path(path), m_File(file) {}
    const std::string& GetLibrary() const { return m_Library; }

    void Add(Part& part) {
        if (!part.m_IsSound)
            throw Exception::EFileError::E_SyntaxError(m_Path.ToUtf8(), m_LineCount + part.m_LineCount);
        for (ObjFile::Face& face : part.m_Faces) face.LineNumber += m_LineCount;
        m_LineCount += part.m_LineCount;
        Lift(part, part.m_RelativeVertices, &ObjFile::Corner::Vertex, m_File.Points.size());
        Lift(part, part.m_RelativeTextures, &ObjFile::Corner::Texture, m_File.TextureCoordinates.size());

        Part::Mark last{};
        for (const Part::Mark& mark : part.m_Marks) {
            AddToRun(mark.Face - last.Face, mark.Corner - last.Corner);
            last = mark;
            Read(mark.Text);
        }
        AddToRun(part.m_Faces.size() - last.Face, part.m_Corners.size() - last.Corner);
        if (!part.m_Colors.empty()) {
            m_File.Colours.resize(m_File.Points.size(), Data::Primitive::ColorValue());
            Append(m_File.Colours, part.m_Colors);
        }
        Append(m_File.Points, part.m_Points);
        Append(m_File.TextureCoordinates, part.m_TextureCoordinates);
        Append(m_File.Faces, part.m_Faces);
        Append(m_File.Corners, part.m_Corners);
    }

private:
    static void Lift(Part& part, const std::vector<std::size_t>& corners, std::int32_t ObjFile::Corner::*index,
                     std::size_t countBefore) {
        for (const std::size_t i : corners) {
            const std::int64_t lifted = std::int64_t(countBefore) + part.m_Corners[i].*index;
            part.m_Corners[i].*index =
                lifted < 0 || lifted > std::numeric_limits<std::int32_t>::max() ? -1 : std::int32_t(lifted);
        }
    }
    void AddToRun(std::size_t faceCount, std::size_t cornerCount) {
        if (faceCount == 0) return;
        if (std::exchange(m_BeginsRun, false))
            m_File.Runs.push_back({m_File.GroupCount, m_Material, m_FaceCount, 0, m_CornerCount});
        m_File.Runs.back().FaceCount += faceCount;
        m_File.Runs.back().CornerCount += cornerCount;
        m_FaceCount += faceCount;
        m_CornerCount += cornerCount;
    }
    void Read(std::string_view text) {
        TextScanner line(text);
        const std::string_view word = line.TakeWord();
        if (IsLetter(word[0], 'g')) {
            ++m_File.GroupCount;
            m_BeginsRun = true;
        } else if (word == "usemtl") {
            m_Material = line.TakeRest();  // names may have blanks
            m_BeginsRun = true;
        } else if (m_Library.empty()) {
            const std::string_view rest = line.TakeRest();  // blanks belong to the name
            m_Library = rest.substr(0, rest.find('\t'));
        }
    }

    const FilePath& m_Path;
    ObjFile& m_File;
    std::string m_Material, m_Library;
    std::uint32_t m_LineCount = 0;
    std::size_t m_FaceCount = 0, m_CornerCount = 0;
    bool m_BeginsRun = true;
};

// On all cores. False at a line that goes on in the next one, which may belong to the next part.
bool ReadAtOnce(const FilePath& path, Joiner& joiner, General::Thermometer* progress) {
    FilePieces file(path);
    General::ThermProgress steps(progress, double(file.GetFileSize()));
    std::vector<Part> parts(FilePieces::MostAtOnce);
    std::atomic<bool> isAnyJoined = false;
    while (file.NextLines()) {
        file.ForEach([&](std::size_t i, std::string_view text) {
            parts[i].Clear();
            if (progress && progress->IsStopRequested()) return;  // the steps below end it
            for (std::string_view line; file.TakeLine(text, line);) {
                if (GoesOn(line)) isAnyJoined = true;
                if (isAnyJoined || !parts[i].Add(line)) return;
            }
        });
        if (isAnyJoined) return false;
        for (std::size_t i = 0; i < file.GetCount(); ++i) joiner.Add(parts[i]);
        steps.Progress(double(file.GetPosition()), ProgressMode::Position);
    }
    return true;
}

void ReadOneByOne(const FilePath& path, Joiner& joiner, General::Thermometer* progress) {
    Cloud::LineReader lines(path, progress);
    Part all;
    std::string joined;
    for (std::string_view text; lines.Next(text);) {
        const std::uint32_t first = lines.GetLineNumber();
        if (GoesOn(text)) {
            joined.clear();
            do {
                joined.append(text.substr(0, text.size() - 1)) += ' ';
                if (!lines.Next(text)) text = {};
            } while (GoesOn(text));
            text = joined.append(text);
        }
        if (!all.Add(text, lines.GetLineNumber() - first + 1)) break;
    }
    joiner.Add(all);
}

void CountFacesAtPoints(ObjFile& file) {
    if (std::ranges::none_of(file.Faces, [](ObjFile::Face face) { return face.CornerCount > 3; })) return;
    file.FacesAtPoints.resize(file.Points.size());
    for (const ObjFile::Corner corner : file.Corners) {
        const auto i = std::size_t(corner.Vertex);  // -1 lies beyond the end
        if (i < file.Points.size() && file.FacesAtPoints[i] < 3) ++file.FacesAtPoints[i];
    }
}

}  // namespace

ObjFile::ObjFile(const FilePath& path, General::Thermometer* progress) {
    Cloud::LineReader(path, nullptr).RequireOpen();
    std::string library;
    if (Joiner joiner(path, *this); ReadAtOnce(path, joiner, progress)) {
        library = joiner.GetLibrary();
    } else {
        *this = {};
        Joiner again(path, *this);
        ReadOneByOne(path, again, progress);
        library = again.GetLibrary();
    }
    CountFacesAtPoints(*this);
    if (!Colours.empty()) Colours.resize(Points.size(), Data::Primitive::ColorValue());
    if (TextureCoordinates.empty() || library.empty()) return;
    const FilePath folder = path.GetParentPath();  // a texture takes an image without a folder for a temporary one
    Materials.emplace(library, folder.IsEmpty() ? "." : folder);
}

}  // namespace kyl::IO::MeshImport
