#include <algorithm>
#include <array>
#include <set>
#include <span>
#include <utility>
#include <vector>

#include "kyl/io/surface/import/FaceCutter_internal.h"
#include "kyl/io/surface/import/Parsers_internal.h"
#include "kyl/io/surface/ply/PLYFileLoader.h"
#include "kyl/platform/Progress.h"

namespace kyl::IO::MeshImport {

namespace {

// Of a face that isn't convex. One with more would take seconds to cut, and counts as an error.
constexpr std::size_t MostCorners = 10'000;

// The whole file is read at first: its faces name vertices that may stand anywhere.
class Ply : public MeshLineParser {
public:
    Ply(const FilePath& path, General::Thermometer* progress) {
        OpenToRead(path, EFileOpenMode::BinaryRead);
        if (LoaderPLY::PLYFileLoader(path).LoadPolyPLY(m_Vertices, m_Faces, progress) != 0) m_Faces = {};
        Total = ExpectedTriangles = m_Faces.GetCount();
        VertexCount = m_Vertices.Points.size();
        if (m_Vertices.ValueType == 0) return;
        ValueType = m_Vertices.ValueType;
        ValueMin = m_Vertices.Min;
        ValueMax = m_Vertices.Max;
    }

    bool Next(MeshVertex (&corners)[3], ParsedTriangleInfo& info) override {
        while (m_TrianglesLeft > 0 || NextFace()) {
            const std::array<std::uint32_t, 3> v = NextTriangle();
            if (!AreKnown(v)) {
                ++ErrorCount;
                continue;
            }
            for (std::size_t i = 0; i < 3; ++i) {
                corners[i].Position = m_Vertices.Points[v[i]];
                info.VertexNumbers[i] = v[i];
                if (!m_Vertices.Values.empty()) corners[i].Colour = m_Vertices.Values[v[i]];
            }
            return true;
        }
        return false;
    }

private:
    bool AreKnown(std::span<const std::uint32_t> vertices) const {
        return std::ranges::all_of(vertices, [this](std::uint32_t i) { return i < m_Vertices.Points.size(); });
    }

    bool NextFace() {
        while (Consumed < Total) {
            m_Face = m_Faces.GetFace(Consumed++);
            if (m_Face.size() >= 3 && BeginToCut()) {
                m_TrianglesLeft = m_Face.size() - 2;
                return true;
            }
            ++ErrorCount;
        }
        return false;
    }

    // Convex faces become fans and need no cutter. False for one that is too large.
    bool BeginToCut() {
        if (m_Face.size() == 3 || !AreKnown(m_Face)) return true;
        m_Places.clear();
        for (const std::uint32_t i : m_Face) m_Places.push_back(m_Vertices.Points[i]);
        if (IsConvex(m_Places)) return true;
        if (m_Face.size() > MostCorners) return false;
        m_Cutter.Begin(m_Places, [this](std::size_t a, std::size_t b) {
            return m_Cuts.contains(std::minmax(m_Face[a], m_Face[b]));
        });
        return true;
    }

    std::array<std::uint32_t, 3> NextTriangle() {
        const std::size_t last = m_Face.size() - m_TrianglesLeft--;
        if (!m_Cutter.HasMore()) return {m_Face[0], m_Face[last - 1], m_Face[last]};
        const auto [a, b, c] = m_Cutter.Cut();
        if (m_Cutter.HasMore()) m_Cuts.insert(std::minmax(m_Face[a], m_Face[c]));
        return {m_Face[a], m_Face[b], m_Face[c]};
    }

    LoaderPLY::VertexList m_Vertices;
    LoaderPLY::FaceList m_Faces;

    std::span<const std::uint32_t> m_Face;  // the present one
    std::vector<GPointDouble> m_Places;     // of its corners
    std::size_t m_TrianglesLeft = 0;
    FaceCutter m_Cutter;
    std::set<std::pair<std::uint32_t, std::uint32_t>> m_Cuts;  // all that the cutter has made
};

}  // namespace

std::unique_ptr<MeshLineParser> OpenPly(const FilePath& path, General::Thermometer* progress) {
    General::Thermometer reading(0.5, progress);
    return std::make_unique<Ply>(path, progress ? &reading : nullptr);
}

}  // namespace kyl::IO::MeshImport
