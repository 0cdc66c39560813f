#include <algorithm>

#include "kyl/io/surface/import/Parsers_internal.h"
#include "kyl/io/surface/ply/PLYFileLoader.h"
#include "kyl/platform/Progress.h"

namespace kyl::IO::MeshImport {

namespace {

// The whole file is read at first: its faces name vertices that may stand anywhere.
class Ply : public MeshLineParser {
public:
    Ply(const FilePath& path, General::Thermometer* progress) {
        OpenToRead(path, EFileOpenMode::BinaryRead);
        if (LoaderPLY::PLYFileLoader(path).LoadPolyPLY(m_Vertices, m_Faces, progress) != 0) m_Faces = {};
        Total = ExpectedTriangles = m_Faces.Ends.size();
        if (m_Vertices.ValueType == 0) return;
        ValueType = m_Vertices.ValueType;
        ValueMin = m_Vertices.Min;
        ValueMax = m_Vertices.Max;
    }

    // Faces with more than four corners become fans of triangles, too.
    bool Next(MeshVertex (&corners)[3], ParsedTriangleInfo&) override {
        while (Consumed < Total) {
            const std::size_t first = Consumed == 0 ? 0 : m_Faces.Ends[Consumed - 1], end = m_Faces.Ends[Consumed];
            const std::uint32_t* const face = m_Faces.Indices.data() + first;
            const std::size_t k = m_Corner;
            if (k + 1 >= end - first) {
                if (k == 1) ++ErrorCount;  // not even one triangle
                ++Consumed;
                m_Corner = 1;
                continue;
            }
            ++m_Corner;
            const std::uint32_t v[3] = {face[0], face[k], face[k + 1]};
            if (std::any_of(v, v + 3, [this](std::uint32_t i) { return i >= m_Vertices.Points.size(); })) {
                ++ErrorCount;
                continue;
            }
            for (int i = 0; i < 3; ++i) {
                corners[i].Position = m_Vertices.Points[v[i]];
                if (!m_Vertices.Values.empty()) corners[i].Colour = m_Vertices.Values[v[i]];
            }
            return true;
        }
        return false;
    }

private:
    LoaderPLY::VertexList m_Vertices;
    LoaderPLY::FaceList m_Faces;
    std::size_t m_Corner = 1;  // the second one of the next triangle
};

}  // namespace

std::unique_ptr<MeshLineParser> OpenPly(const FilePath& path, General::Thermometer* progress) {
    General::Thermometer reading(0.5, progress);
    return std::make_unique<Ply>(path, progress ? &reading : nullptr);
}

}  // namespace kyl::IO::MeshImport
