// The 3DFACE entities of DXF text files. Lines come in pairs there: a code, and the value that it names. Code 0 begins
// the next entity.
#include <algorithm>

#include "kyl/io/surface/import/Parsers_internal.h"
#include "kyl/io/surface/stl/StlReader_internal.h"

namespace kyl::IO::MeshImport {

namespace {

class Dxf : public MeshLineParser {
public:
    explicit Dxf(const FilePath& path) : m_File(OpenToRead(path, EFileOpenMode::TextRead)), m_Lines(m_File) {
        Total = std::uint64_t(std::max<std::int64_t>(0, m_File.GetFileSize()));
    }

    bool Next(MeshVertex (&corners)[3], ParsedTriangleInfo&) override {
        if (m_Quadrangles.IsPending()) {
            m_Quadrangles.TakePending(corners);
            return true;
        }
        MeshVertex face[4];
        if (!ReadFace(face)) return false;
        Consumed = std::uint64_t(m_Lines.GetPosition());

        const auto take = [&](int a, int b, int c) {
            CopyCorner(face[a], corners[0]);
            CopyCorner(face[b], corners[1]);
            CopyCorner(face[c], corners[2]);
        };
        if (face[0] == face[1])
            take(0, 2, 3);
        else if (face[2] == face[0] || face[2] == face[1])
            take(0, 1, 3);
        else if (face[3] == face[0] || face[3] == face[1] || face[3] == face[2])
            take(0, 1, 2);
        else
            m_Quadrangles.Split(face, corners);
        return true;
    }

private:
    // A fourth corner that isn't given is the third one.
    bool ReadFace(MeshVertex (&face)[4]) {
        do {
            if (!m_Lines.Next()) return false;
        } while (General::TextScanner(m_Lines.Get()).TakeWord() != "3DFACE");
        bool hasFourth = false;
        for (int code = -1; m_Lines.Next();) {
            General::TextScanner(m_Lines.Get()).Take(code);
            if (code == 0) {
                if (!hasFourth) face[3].Position = face[2].Position;
                return true;
            }
            if (!m_Lines.Next()) break;
            const int corner = code % 10;
            if (code < 10 || code >= 40 || corner > 3) continue;
            General::TextScanner(m_Lines.Get()).Take(face[corner].Position[code / 10 - 1]);
            hasFourth |= corner == 3;
        }
        ++ErrorCount;  // the file broke off within the face
        return false;
    }

    FileContainer m_File;
    TextLines m_Lines;
    Quadrangles m_Quadrangles;
};

}  // namespace

std::unique_ptr<MeshLineParser> OpenDxf(const FilePath& path) { return std::make_unique<Dxf>(path); }

}  // namespace kyl::IO::MeshImport
