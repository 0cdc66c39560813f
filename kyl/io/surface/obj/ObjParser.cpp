// The faces of an OBJ file as triangles: from a polygon, the best shaped ear is cut until three corners are left.
//
// The shape alone would spoil closed surfaces: with ears outside their polygon, with a rest that has no area, and with
// one diagonal in both faces at a vertex that has no others. So such cuts come last.
#include <algorithm>
#include <set>
#include <span>
#include <tuple>

#include "kyl/io/surface/import/Parsers_internal.h"
#include "kyl/io/surface/obj/ObjFile.h"
#include "kyl/math/geometry/KylGeom.h"
#include "kyl/math/GVector3.h"
#include "kyl/platform/Progress.h"

namespace kyl::IO::MeshImport {

using Corner = ObjFile::Corner;
using Diagonal = std::pair<std::int32_t, std::int32_t>;

namespace {

constexpr std::size_t MostCorners = 9;

// Whether the triangle of the corners from "start" on lies within the polygon, as seen along its unit normal.
bool IsEar(std::span<const GPointDouble> polygon, std::size_t start, const GVector3& normal) {
    const auto at = [&](std::size_t k) -> const GPointDouble& { return polygon[(start + k) % polygon.size()]; };
    const auto turn = [&](const GPointDouble& a, const GPointDouble& b, const GPointDouble& c) {
        return Dot(Cross(b - a, c - a), normal);
    };
    if (!(turn(at(0), at(1), at(2)) > 0.0)) return false;
    // A corner that is a millionth of the cut's length away from it lies on it.
    const double onCut = -1e-6 * (at(2) - at(0)).SquareLength();
    for (std::size_t k = 3; k < polygon.size(); ++k)
        if (turn(at(0), at(1), at(k)) > 0.0 && turn(at(1), at(2), at(k)) > 0.0 && turn(at(2), at(0), at(k)) >= onCut)
            return false;
    return true;
}

// Its first corner. isTaken(start) tells whether another face has been cut there.
template <class IsTaken>
std::size_t FindBestEar(std::span<const GPointDouble> polygon, const IsTaken& isTaken) {
    const std::size_t n = polygon.size();
    GVector3 normal;
    for (std::size_t i = 2; i < n; ++i) normal += Cross(polygon[i - 1] - polygon[0], polygon[i] - polygon[0]);
    normal.Normalize();
    std::size_t best = 0;
    std::tuple least(true, true, 1e100);  // taken, no ear, and how far from equilateral
    for (std::size_t i = 0; i + 1 < n; ++i) {
        const double aspect = KylGeom::AspectRatioSq(polygon[i], polygon[i + 1], polygon[(i + 2) % n]);
        const std::tuple flaws(isTaken(i), !IsEar(polygon, i, normal), aspect);
        if (!(aspect > 0.0) || flaws >= least) continue;
        least = flaws;
        best = i;
    }
    return best;
}

class Obj : public MeshLineParser {
public:
    Obj(std::shared_ptr<const ObjFile> file, std::vector<const ObjFile::Run*> runs, MeshReport& report)
        : m_File(std::move(file)), m_Runs(std::move(runs)), m_Report(report) {
        if (m_File->Points.size() < 3) m_Runs.clear();
        for (const ObjFile::Run* const run : m_Runs) Total += run->FaceCount;
        ExpectedTriangles = Total;
        if (!m_File->Colours.empty() && AnyCorner([this](Corner c) { return HasColour(c); })) ValueType = 2;
        if (m_File->TextureCoordinates.empty() || !AnyCorner([](Corner c) { return c.Texture >= 0; })) return;
        TextureCoordinates = m_File->TextureCoordinates;
        if (m_File->Materials) m_Materials = &*m_File->Materials;
    }

    bool Next(MeshVertex (&corners)[3], ParsedTriangleInfo& info) override {
        if (m_Count < 3 && !NextFace()) return false;
        const std::size_t start = m_Count == 3 ? 0 : FindStart();
        const auto wrap = [this](std::size_t i) { return i < m_Count ? i : i - m_Count; };
        for (std::size_t k = 0; k < 3; ++k) {
            const Corner corner = m_Polygon[wrap(start + k)];
            corners[k].Position = m_File->Points[std::size_t(corner.Vertex)];
            if (ValueType == 2) corners[k].Colour = m_File->Colours[std::size_t(corner.Vertex)];
            info.TextureIndices[k] = corner.Texture;
        }
        info.Image = m_Image;
        if (m_Count > 3) std::shift_left(m_Polygon + wrap(start + 1), m_Polygon + m_Count, 1);  // the tip goes
        --m_Count;
        return true;
    }

private:
    bool HasVertex(Corner c) const { return c.Vertex >= 0 && std::size_t(c.Vertex) < m_File->Points.size(); }
    bool HasColour(Corner c) const { return HasVertex(c) && m_File->Colours[std::size_t(c.Vertex)].IsColour(); }
    template <class Test>
    bool AnyCorner(const Test& test) const {
        return std::ranges::any_of(m_Runs, [&](const ObjFile::Run* run) {
            return std::ranges::any_of(std::span(m_File->Corners).subspan(run->FirstCorner, run->CornerCount), test);
        });
    }

    std::size_t FindStart() {
        GPointDouble points[MostCorners];
        for (std::size_t i = 0; i < m_Count; ++i) points[i] = m_File->Points[std::size_t(m_Polygon[i].Vertex)];
        const auto diagonal = [this](std::size_t start) -> Diagonal {
            return std::minmax(m_Polygon[start].Vertex, m_Polygon[(start + 2) % m_Count].Vertex);
        };
        const bool mayShare = std::any_of(m_Polygon, m_Polygon + m_Count, [this](Corner c) {
            return m_File->FacesAtPoints[std::size_t(c.Vertex)] == 2;
        });
        const std::size_t start =
            FindBestEar({points, m_Count}, [&](std::size_t i) { return mayShare && m_Cuts.contains(diagonal(i)); });
        if (mayShare) m_Cuts.insert(diagonal(start));
        return start;
    }

    bool NextFace() {
        while (!m_Faces.empty() || NextRun()) {
            const ObjFile::Face face = m_Faces.front();
            const std::span<const Corner> corners = m_Corners.first(face.CornerCount);
            m_Faces = m_Faces.subspan(1);
            m_Corners = m_Corners.subspan(face.CornerCount);
            ++Consumed;
            if (!IsSound(corners, int(face.LineNumber))) continue;
            std::ranges::copy(corners, m_Polygon);
            m_Count = corners.size();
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
        if (corners.size() < 3 || corners.size() > MostCorners) {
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
    Corner m_Polygon[MostCorners];  // what is left of the face
    std::size_t m_Count = 0;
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
