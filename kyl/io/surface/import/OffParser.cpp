// OFF files: the numbers of vertices and faces, then these, as text or in binary form.
#include <algorithm>
#include <vector>

#include "kyl/foundation/Exceptions.h"
#include "kyl/io/surface/import/Parsers_internal.h"
#include "kyl/io/surface/stl/StlReader_internal.h"

namespace kyl::IO::MeshImport {

namespace {

constexpr std::size_t MostCorners = 4;

class Off : public MeshLineParser {
public:
    Off(const FilePath& path, MeshReport& report)
        : m_Report(report), m_File(OpenToRead(path, EFileOpenMode::TextRead)), m_Lines(m_File) {
        Total = std::uint64_t(std::max<std::int64_t>(0, m_File.GetFileSize()));
        if (!NextLine() || !m_Lines.Get().starts_with("OFF")) return;
        m_IsBinary = m_Lines.Get().find("BINARY") != std::string_view::npos;
        m_IsAtFaces = (m_IsBinary ? ReadBinaryVertices(path) : ReadTextVertices(path)) && m_Vertices.size() >= 3;
    }

    bool Next(MeshVertex (&corners)[3], ParsedTriangleInfo&) override {
        if (m_Quadrangles.IsPending()) {
            m_Quadrangles.TakePending(corners);
            return true;
        }
        std::uint32_t face[MostCorners];
        while (m_IsAtFaces) {
            const std::size_t count = m_IsBinary ? ReadBinaryFace(face) : ReadTextFace(face);
            Consumed = std::uint64_t(m_IsBinary ? m_File.GetPosition() : m_Lines.GetPosition());
            if (count == 0) continue;
            if (std::any_of(face, face + count, [this](std::uint32_t v) { return v >= m_Vertices.size(); })) {
                ++ErrorCount;
                m_Report.PrintUnknownVertex(m_LineNumber);
                continue;
            }
            MeshVertex all[MostCorners];
            for (std::size_t k = 0; k < count; ++k) all[k].Position = m_Vertices[face[k]];
            if (count == 4) {
                m_Quadrangles.Split(all, corners);
            } else {
                for (int k = 0; k < 3; ++k) CopyCorner(all[k], corners[k]);
            }
            return true;
        }
        return false;
    }

private:
    bool NextLine() {
        ++m_LineNumber;
        return m_Lines.Next();
    }

    // ---- Text

    bool ReadTextVertices(const FilePath& path) {
        do {
            if (!NextLine()) return false;
        } while (m_Lines.Get().empty() || m_Lines.Get()[0] < '1' || m_Lines.Get()[0] > '9');
        std::int32_t count = 0;
        General::TextScanner(m_Lines.Get()).Take(count);
        for (; count > 0; --count) {
            if (!NextLine()) return false;
            GPointDouble p;
            General::TextScanner line(m_Lines.Get());
            if (!TakePoint(line, p))
                throw Exception::EFileError::E_SyntaxError(path.ToUtf8(), std::uint32_t(m_LineNumber));
            m_Vertices.push_back(p);
        }
        return true;
    }

    // The number of corners; 0 for a line that is no face, and at the end.
    std::size_t ReadTextFace(std::uint32_t (&face)[MostCorners]) {
        m_IsAtFaces = NextLine();
        General::TextScanner line(m_Lines.Get());
        std::uint32_t number = 0;
        if (!m_IsAtFaces || !line.Take(number)) return 0;
        std::size_t count = 0;
        for (; line.Take(number); ++count)
            if (count < MostCorners) face[count] = number;
        if (count == 3 || count == 4) return count;
        ++ErrorCount;
        m_Report.Print(
            "At line number %d the facet is inconsistent: more than 4 vertices !\n"
            "It has been suppressed from the polyhedron\n\n",
            m_LineNumber);
        return 0;
    }

    // ---- Binary

    template <class T>
    bool Read(T& value) {
        return m_File.Read(&value, 1, sizeof value) == 1;
    }

    bool ReadBinaryVertices(const FilePath& path) {
        const std::int64_t start = m_Lines.GetPosition();
        m_File = OpenToRead(path, EFileOpenMode::BinaryRead);
        std::int32_t counts[3];
        if (m_File.SetPosition(FileContainer::Origin::Start, start) != 0 || !Read(counts) || counts[1] <= 0)
            return false;
        for (; counts[0] > 0; --counts[0]) {
            Math::Algebra::GPointSimple p;
            if (!Read(p)) return false;
            m_Vertices.push_back(p);
        }
        // How wide the number of a face's corners is shows in what is left for each of the triangles.
        const std::int64_t left = m_File.GetFileSize() - m_File.GetPosition();
        m_CountWidth = left / counts[1] - 12;
        m_FaceCount = counts[1];
        return m_CountWidth >= 1 && m_CountWidth <= 4;
    }

    std::size_t ReadBinaryFace(std::uint32_t (&face)[MostCorners]) {
        std::uint32_t count = 0;
        m_IsAtFaces = m_FaceCount-- > 0 && m_File.Read(&count, 1, std::size_t(m_CountWidth)) == 1 &&
                      (count == 3 || count == 4) && m_File.Read(face, count, sizeof *face) == count;
        return m_IsAtFaces ? count : 0;
    }

    MeshReport& m_Report;
    FileContainer m_File;
    TextLines m_Lines;
    int m_LineNumber = 0;
    bool m_IsBinary = false;
    bool m_IsAtFaces = false;  // and not at the end
    std::int64_t m_CountWidth = 0;
    std::int32_t m_FaceCount = 0;
    std::vector<GPointDouble> m_Vertices;
    Quadrangles m_Quadrangles;
};

}  // namespace

std::unique_ptr<MeshLineParser> OpenOff(const FilePath& path, MeshReport& report) {
    return std::make_unique<Off>(path, report);
}

}  // namespace kyl::IO::MeshImport
