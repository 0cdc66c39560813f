// OFF files: the numbers of vertices and faces, then these, as text or in binary form. In text, each has a line, which
// may go on with colours; and "#" begins a comment.
#include <algorithm>
#include <cstring>
#include <vector>

#include "kyl/foundation/Exceptions.h"
#include "kyl/io/FileBytes_internal.h"
#include "kyl/io/surface/import/FaceCutter_internal.h"
#include "kyl/io/surface/import/Parsers_internal.h"
#include "kyl/math/GPointSimple.h"
#include "kyl/platform/TextNumbers.h"

namespace kyl::IO::MeshImport {

namespace {

// The constructor reads all vertices, and Next reads one face at a time. A face with four corners
// goes to m_Quadrangles and any other to m_Cutter, which hand out its triangles over the following
// calls.
class Off : public MeshLineParser {
public:
    Off(const FilePath& path, MeshReport& report) : m_Report(report), m_File(path) {
        if (!m_File.IsOpen()) throw Exception::EFileError::E_ImpossibleToOpenFile(path.ToUtf8());
        Total = std::uint64_t(std::max<std::int64_t>(0, m_File.GetFileSize()));
        // Without the keyword m_IsAtFaces stays false, and Next ends at once without an error.
        if (!NextLine() || !m_Line.starts_with("OFF")) return;
        m_IsBinary = m_Line.find("BINARY") != std::string_view::npos;
        m_IsAtFaces = (m_IsBinary ? ReadBinaryVertices() : ReadTextVertices(path)) && m_Vertices.size() >= 3;
    }

    bool Next(MeshVertex (&corners)[3], ParsedTriangleInfo&) override {
        // What is left of the last face comes out before another one is read, so the two never
        // hold triangles at the same time.
        while (!m_Quadrangles.IsPending() && !m_Cutter.HasMore()) {
            if (!m_IsAtFaces) return false;
            const bool isFace = m_IsBinary ? ReadBinaryFace() : ReadTextFace();
            Consumed = std::uint64_t(m_File.GetPosition());
            // Either a line to skip, or the end, where m_IsAtFaces is now false and the next round
            // returns.
            if (!isFace) continue;
            // Must come before the cutting, which looks up the places by these numbers. With 8
            // vertices, 7 is the last one allowed.
            if (std::ranges::any_of(m_Face, [this](std::uint32_t v) { return v >= m_Vertices.size(); })) {
                ++ErrorCount;
                m_Report.PrintUnknownVertex(m_LineNumber);
            } else if (m_Face.size() == 4) {
                MeshVertex all[4];
                for (std::size_t k = 0; k < 4; ++k) all[k].Position = m_Vertices[m_Face[k]];
                m_Quadrangles.Split(all, corners);
                return true;
            } else if (!m_Cutter.Begin(m_Face, m_Vertices)) {
                RefuseFace();
            }
        }
        if (m_Quadrangles.IsPending()) {
            m_Quadrangles.TakePending(corners);
        } else {
            const std::array<std::uint32_t, 3> v = m_Cutter.Cut();
            for (std::size_t k = 0; k < 3; ++k) corners[k].Position = m_Vertices[v[k]];
        }
        return true;
    }

private:
    void RefuseFace() {
        ++ErrorCount;
        m_Report.Print(
            "At line number %d the facet is inconsistent: more than 4 vertices !\n"
            "It has been suppressed from the polyhedron\n\n",
            m_LineNumber);
    }

    // ---- Text

    bool NextLine() {  // that holds more than blanks and a comment
        // "3 0 1 2 # red" becomes "3 0 1 2", while "# red" becomes empty and is passed over. Such
        // lines are counted too, so that reports give the line's number in the file.
        do {
            ++m_LineNumber;
            if (!m_File.TakeLine(m_Line)) return false;
            m_Line = General::TextScanner(m_Line.substr(0, m_Line.find('#'))).TakeRest();
        } while (m_Line.empty());
        return true;
    }

    bool ReadTextVertices(const FilePath& path) {
        std::int32_t counts[2] = {};
        m_Line.remove_prefix(3);  // the counts may stand beside the keyword
        // For "OFF 8 6 12" the counts are found at once; for "OFF" alone nothing is left, and the
        // search goes on in the next lines.
        while (General::TextScanner(m_Line).TakeUpTo(counts) == 0 || counts[0] <= 0)
            if (!NextLine()) return false;
        // Doesn't limit the reading, which goes on to the end of the file; it only tells how many
        // faces are missing there.
        m_FaceCount = std::max(counts[1], 0);
        for (; counts[0] > 0; --counts[0]) {
            if (!NextLine()) return false;
            double p[3];
            // Numbers after the third, such as colours, are ignored.
            if (General::TextScanner(m_Line).TakeUpTo(p) != 3)
                throw Exception::EFileError::E_SyntaxError(path.ToUtf8(), std::uint32_t(m_LineNumber));
            m_Vertices.push_back({p[0], p[1], p[2]});
        }
        return true;
    }

    // False for a line that is no face, and at the end.
    bool ReadTextFace() {
        m_IsAtFaces = NextLine();
        if (!m_IsAtFaces) {
            // With 12 faces announced and 10 lines read, 2 are left and count as errors. More
            // lines than announced make the number negative, which counts as 0.
            ErrorCount += std::uint32_t(std::max(m_FaceCount, 0));  // the file broke off
            return false;
        }
        // Counts refused lines too, so that they aren't taken for missing ones at the end as well.
        --m_FaceCount;
        General::TextScanner line(m_Line);
        std::uint32_t count = 0, index = 0;
        if (!line.Take(count)) return false;
        // Grows with the numbers found, so a huge count takes no memory by itself. "3 0 1 2 255 0
        // 0" gives 0 1 2 and leaves the colour; "4 0 1 2" gives three of four and is refused.
        m_Face.clear();
        while (m_Face.size() < count && line.Take(index)) m_Face.push_back(index);
        if (m_Face.size() == count) return true;
        RefuseFace();
        return false;
    }

    // ---- Binary

    template <class T>
    bool Read(T& value, std::size_t size = sizeof(T)) {
        const std::byte* const bytes = m_File.Take(size);
        if (bytes) std::memcpy(&value, bytes, size);
        return bytes;
    }

    bool ReadBinaryVertices() {
        std::int32_t counts[3];
        if (!Read(counts) || counts[1] <= 0) return false;
        for (; counts[0] > 0; --counts[0]) {
            Math::Algebra::GPointSimple p;
            if (!Read(p)) return false;
            m_Vertices.push_back(p);
        }
        // How wide the number of a face's corners is shows in what is left for each of the triangles.
        const std::int64_t left = m_File.GetFileSize() - m_File.GetPosition();
        // Three numbers of a triangle take 12 bytes. Two triangles with 26 bytes left give 26 / 2
        // - 12 = 1. A few quadrangles vanish in the rounding: nine triangles and one of them take
        // 9 * 13 + 17 = 134 bytes, and 134 / 10 - 12 is 1 again.
        m_CountWidth = left / counts[1] - 12;
        m_FaceCount = counts[1];
        // ReadBinaryFace copies so many bytes into a count of four, which a greater width would
        // overrun.
        return m_CountWidth >= 1 && m_CountWidth <= 4;
    }

    bool ReadBinaryFace() {
        // Must be zero, as a narrow count fills only its first bytes.
        std::uint32_t count = 0;
        // Any other count of corners ends the reading, as does the end of the data.
        m_IsAtFaces = m_FaceCount-- > 0 && Read(count, std::size_t(m_CountWidth)) && (count == 3 || count == 4);
        m_Face.resize(m_IsAtFaces ? count : 0);
        for (std::uint32_t& index : m_Face) m_IsAtFaces = m_IsAtFaces && Read(index);
        return m_IsAtFaces;
    }

    MeshReport& m_Report;
    FileBytes m_File;
    std::string_view m_Line;  // without blanks around it
    int m_LineNumber = 0;
    bool m_IsBinary = false;
    bool m_IsAtFaces = false;  // and not at the end
    std::int64_t m_CountWidth = 0;
    std::int32_t m_FaceCount = 0;  // to come
    std::vector<GPointDouble> m_Vertices;
    // Refilled only when m_Quadrangles and m_Cutter have nothing left.
    std::vector<std::uint32_t> m_Face;  // the present one
    Quadrangles m_Quadrangles;
    IndexedFaceCutter m_Cutter;
};

}  // namespace

std::unique_ptr<MeshLineParser> OpenOff(const FilePath& path, MeshReport& report) {
    return std::make_unique<Off>(path, report);
}

}  // namespace kyl::IO::MeshImport
