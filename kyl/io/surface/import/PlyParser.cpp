#include <algorithm>
#include <array>

#include "kyl/io/surface/import/FaceCutter_internal.h"
#include "kyl/io/surface/import/Parsers_internal.h"
#include "kyl/io/surface/import/TriangleSoup_internal.h"
#include "kyl/io/surface/ply/PLYFileLoader.h"
#include "kyl/platform/LargePages.h"
#include "kyl/platform/Progress.h"

namespace kyl::IO::MeshImport {

namespace {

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
        std::array<std::uint32_t, 3> v;
        if (!NextTriangle(v)) return false;
        for (std::size_t i = 0; i < 3; ++i) {
            corners[i].Position = m_Vertices.Points[v[i]];
            info.VertexNumbers[i] = v[i];
            if (!m_Vertices.Values.empty()) corners[i].Colour = m_Vertices.Values[v[i]];
        }
        return true;
    }

    void TakeAll(TriangleSoup& soup, General::Thermometer*) override {
        const auto isMissing = [this](std::uint32_t i) { return i >= m_Vertices.Points.size(); };
        if (m_Faces.Ends.empty() && std::ranges::none_of(m_Faces.Indices, isMissing)) {
            soup.Corners = std::move(m_Faces.Indices);
        } else {
            for (std::array<std::uint32_t, 3> v; NextTriangle(v);)
                for (const std::uint32_t corner : v) AppendLarge(soup.Corners, corner);
        }
        if (soup.Corners.empty()) return;
        soup.Points = std::move(m_Vertices.Points);
        soup.Colours = std::move(m_Vertices.Values);
    }

private:
    bool NextTriangle(std::array<std::uint32_t, 3>& v) {
        for (; m_Cutter.HasMore() || NextFace(); ++ErrorCount) {
            v = m_Cutter.Cut();
            if (std::ranges::all_of(v, [this](std::uint32_t i) { return i < m_Vertices.Points.size(); })) return true;
        }
        return false;
    }
    bool NextFace() {
        for (; Consumed < Total; ++ErrorCount)
            if (m_Cutter.Begin(m_Faces.GetFace(Consumed++))) return true;
        return false;
    }

    LoaderPLY::VertexList m_Vertices;
    LoaderPLY::FaceList m_Faces;
    IndexedFaceCutter m_Cutter{m_Vertices.Points};
};

}  // namespace

std::unique_ptr<MeshLineParser> OpenPly(const FilePath& path, General::Thermometer* progress) {
    General::Thermometer reading(0.5, progress);
    return std::make_unique<Ply>(path, progress ? &reading : nullptr);
}

}  // namespace kyl::IO::MeshImport
