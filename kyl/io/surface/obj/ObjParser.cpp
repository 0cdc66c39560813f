// The faces of an OBJ file as triangles, see FaceCutter_internal.h.
#include <algorithm>
#include <set>
#include <span>

#include "kyl/io/surface/import/FaceCutter_internal.h"
#include "kyl/io/surface/import/Parsers_internal.h"
#include "kyl/io/surface/import/TriangleSoup_internal.h"
#include "kyl/io/surface/obj/ObjFile.h"
#include "kyl/platform/Progress.h"

namespace kyl::IO::MeshImport {

using Corner = ObjFile::Corner;
using Diagonal = std::pair<std::int32_t, std::int32_t>;

namespace {

class Obj : public MeshLineParser {
public:
    Obj(std::shared_ptr<const ObjFile> file, std::vector<const ObjFile::Run*> runs, MeshReport& report)
        : m_File(std::move(file)), m_Runs(std::move(runs)), m_Report(report) {
        if (m_File->Points.size() < 3) m_Runs.clear();
        std::size_t cornerCount = 0;
        for (const ObjFile::Run* const run : m_Runs) {
            Total += run->FaceCount;
            cornerCount += run->CornerCount;
        }
        ExpectedTriangles = Total;
        if (m_File->Points.size() <= cornerCount) VertexCount = m_File->Points.size();
        if (!m_File->Colours.empty() && AnyCorner([this](Corner c) { return HasColour(c); })) ValueType = 2;
        if (m_File->TextureCoordinates.empty() || !AnyCorner([](Corner c) { return c.Texture >= 0; })) return;
        TextureCoordinates = m_File->TextureCoordinates;
        if (m_File->Materials) m_Materials = &*m_File->Materials;
    }

    bool Next(MeshVertex (&corners)[3], ParsedTriangleInfo& info) override {
        Corner triangle[3];
        if (!NextTriangle(triangle)) return false;
        for (std::size_t k = 0; k < 3; ++k) {
            const auto vertex = std::size_t(triangle[k].Vertex);
            corners[k].Position = m_File->Points[vertex];
            if (ValueType == 2) corners[k].Colour = m_File->Colours[vertex];
            info.VertexNumbers[k] = std::uint32_t(vertex);
            info.TextureIndices[k] = triangle[k].Texture;
        }
        info.Image = m_Image;
        return true;
    }

    void TakeAll(TriangleSoup& soup, General::Thermometer* progress) override {
        if (VertexCount == 0) return MeshLineParser::TakeAll(soup, progress);
        soup.Corners.reserve(3 * ExpectedTriangles);
        for (Corner triangle[3]; NextTriangle(triangle);) {
            for (const Corner corner : triangle) soup.Corners.push_back(std::uint32_t(corner.Vertex));
            if (TextureCoordinates.empty()) continue;
            soup.TextureIndices.push_back({triangle[0].Texture, triangle[1].Texture, triangle[2].Texture});
            soup.Images.push_back(m_Image);
        }
        if (soup.Corners.empty()) return;
        soup.Points.assign(m_File->Points.begin(), m_File->Points.end());
        if (ValueType == 2) soup.Colours.assign(m_File->Colours.begin(), m_File->Colours.end());
    }

private:
    bool NextTriangle(Corner (&corners)[3]) {
        if (!m_Cutter.HasMore() && !NextFace()) return false;
        const std::array<std::size_t, 3> places = m_Polygon.size() == 3 ? std::array<std::size_t, 3>{0, 1, 2} : Cut();
        for (std::size_t k = 0; k < 3; ++k) corners[k] = m_Polygon[places[k]];
        return true;
    }

    bool HasVertex(Corner c) const { return c.Vertex >= 0 && std::size_t(c.Vertex) < m_File->Points.size(); }
    bool HasColour(Corner c) const { return HasVertex(c) && m_File->Colours[std::size_t(c.Vertex)].IsColour(); }
    template <class Test>
    bool AnyCorner(const Test& test) const {
        return std::ranges::any_of(m_Runs, [&](const ObjFile::Run* run) {
            return std::ranges::any_of(std::span(m_File->Corners).subspan(run->FirstCorner, run->CornerCount), test);
        });
    }

    Diagonal DiagonalOf(std::size_t a, std::size_t b) const {
        return std::minmax(m_Polygon[a].Vertex, m_Polygon[b].Vertex);
    }

    void BeginToCut() {
        m_Places.clear();
        for (const Corner c : m_Polygon) m_Places.push_back(m_File->Points[std::size_t(c.Vertex)]);
        m_MayShare = std::ranges::any_of(
            m_Polygon, [this](Corner c) { return m_File->FacesAtPoints[std::size_t(c.Vertex)] == 2; });
        m_Cutter.Begin(
            m_Places, [this](std::size_t a, std::size_t b) { return m_MayShare && m_Cuts.contains(DiagonalOf(a, b)); });
    }

    std::array<std::size_t, 3> Cut() {
        const std::array<std::size_t, 3> places = m_Cutter.Cut();
        if (m_MayShare && m_Cutter.HasMore()) m_Cuts.insert(DiagonalOf(places[0], places[2]));
        return places;
    }

    bool NextFace() {
        while (!m_Faces.empty() || NextRun()) {
            const ObjFile::Face face = m_Faces.front();
            const std::span<const Corner> corners = m_Corners.first(face.CornerCount);
            m_Faces = m_Faces.subspan(1);
            m_Corners = m_Corners.subspan(face.CornerCount);
            ++Consumed;
            if (!IsSound(corners, int(face.LineNumber))) continue;
            m_Polygon = corners;
            if (corners.size() > 3) BeginToCut();
            return true;
        }
        return false;
    }

    bool NextRun() {
        if (m_RunsBegun == m_Runs.size()) return false;
        const ObjFile::Run& run = *m_Runs[m_RunsBegun++];
        m_Faces = std::span(m_File->Faces).subspan(run.FirstFace, run.FaceCount);
        m_Corners = std::span(m_File->Corners).subspan(run.FirstCorner, run.CornerCount);
        m_Image = m_Materials ? m_Materials->FindImage(run.Material) : nullptr;
        return true;
    }

    bool IsSound(std::span<const Corner> corners, int lineNumber) {
        const std::uint32_t before = ErrorCount;
        if (corners.size() < 3 || corners.size() > FaceCutter::MostCorners) {
            ++ErrorCount;
            m_Report.Print(
                "At line number %d the facet is inconsistent: more than 9 verticies !\n"
                "It has been suppressed from the polyhedron\n\n",
                lineNumber);
            return false;
        }
        for (const Corner corner : corners) {
            if (HasVertex(corner)) continue;
            ++ErrorCount;
            m_Report.PrintUnknownVertex(lineNumber);
        }
        return ErrorCount == before;
    }

    const std::shared_ptr<const ObjFile> m_File;
    std::vector<const ObjFile::Run*> m_Runs;
    MeshReport& m_Report;
    const ObjMaterials* m_Materials = nullptr;

    std::size_t m_RunsBegun = 0;
    std::span<const ObjFile::Face> m_Faces;  // what is left of the run
    std::span<const Corner> m_Corners;
    const FilePath* m_Image = nullptr;
    std::span<const Corner> m_Polygon;   // the present face
    std::vector<GPointDouble> m_Places;  // of its corners
    FaceCutter m_Cutter;
    bool m_MayShare = false;    // whether it has a vertex with only two faces
    std::set<Diagonal> m_Cuts;  // of faces at vertices that have two
};

}  // namespace

std::unique_ptr<MeshLineParser> OpenObj(std::shared_ptr<const ObjFile> file, std::vector<const ObjFile::Run*> runs,
                                        MeshReport& report) {
    return std::make_unique<Obj>(std::move(file), std::move(runs), report);
}

std::unique_ptr<MeshLineParser> OpenObj(const FilePath& path, MeshReport& report, General::Thermometer* progress) {
    General::Thermometer reading(0.5, progress);
    const auto file = std::make_shared<const ObjFile>(path, progress ? &reading : nullptr);
    std::vector<const ObjFile::Run*> runs;
    for (const ObjFile::Run& run : file->Runs) runs.push_back(&run);
    return OpenObj(file, std::move(runs), report);
}

}  // namespace kyl::IO::MeshImport
