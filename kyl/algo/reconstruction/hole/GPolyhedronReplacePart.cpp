// Replaces a region by patches. The work is done on copies of the mesh's pieces, which take its place at the very end.
//
// The holes that the removal opens must not join the borders that are to stay open: those along which lies a large
// selected region. So triangles that touch such a border stay. Any other border goes with the region around it, and so
// do the small selected islands on it.
#include <algorithm>
#include <set>

#include "kyl/algo/extraction/contour/ExtractMeshSingleFreeContour.h"
#include "kyl/algo/polish/smoothing/MeshSmoothing.h"
#include "kyl/algo/reconstruction/hole/FillHole3D.h"
#include "kyl/algo/reconstruction/hole/MeshHole.h"
#include "kyl/algo/reconstruction/hole/MeshHole_Helpers.h"
#include "kyl/algo/segmentation/mesh/MeshExplode.h"
#include "kyl/data/surface/attribute/CarriedData_internal.h"
#include "kyl/data/surface/FloodTriangles.h"
#include "kyl/data/surface/GetSubMesh.h"
#include "kyl/data/surface/GPolyhedron.h"
#include "kyl/data/surface/iS3_IntersectionTriTri.h"
#include "kyl/data/surface/MeshEdit.h"
#include "kyl/foundation/Algorithm.h"
#include "kyl/platform/MemoryFailures_internal.h"
#include "kyl/platform/table/TableBits.h"

namespace kyl::Data::Surface {
namespace {

using Algo::Segmentation::MeshExplode;

constexpr std::uint32_t SmoothingRounds = 10;  // of what reaches a border that stays: it can't be replaced

// Of the triangles around a corner, one with a free edge at it; null when there is none.
Triangle* FindFreeBorderTriangleAtVertex(Triangle* t, const MeshVertex* v) {
    std::vector<Triangle*> fan{t};
    t->TriangleAroundVertex(v, fan);
    const auto found = std::ranges::find_if(fan, [v](const Triangle* each) {
        const int corner = each->FindVertexIndex(v);
        return corner >= 0 && !(each->Neighbor[corner] && each->Neighbor[Primitive::PreviousCorner(corner)]);
    });
    return found == fan.end() ? nullptr : *found;
}

// Which triangles of a piece go. Leaves those vertices selected that no selected triangle uses.
class Region {
public:
    explicit Region(GPolyhedron& piece)
        : m_Borders(piece.Vertices.size(), Border::None), m_LargeCount(piece.CountSelectedTriangles() / 2) {
        for (const Triangle* const t : piece.Triangles)
            for (int edge = 0; edge < 3; ++edge)
                if (!t->Neighbor[edge]) m_Borders[t->Vertex[edge]->TableIndex] = Border::Unknown;
        piece.ResetAttribSelect(GPolyhedron::SelectionMarks::Vertices);
        for (Triangle* const t : piece.Triangles) {
            if (t->IsSelected())
                for (MeshVertex* const v : t->Vertex) v->SetAttribSelect(0);
            else if (MayGo(t))
                Going.push_back(t->TableIndex);
        }
    }

    std::vector<unsigned> Going;
    bool TouchesKeptBorder = false;

private:
    enum class Border : std::uint8_t { None, Unknown, Goes, Stays };

    bool MayGo(Triangle* t) {
        for (const MeshVertex* const v : t->Vertex) {
            if (m_Borders[v->TableIndex] == Border::Unknown)
                if (Triangle* const seed = FindFreeBorderTriangleAtVertex(t, v))
                    ClassifyFreeContourForReplacement(seed, *v);
            if (m_Borders[v->TableIndex] == Border::Stays) return false;
        }
        return true;
    }

    void ClassifyFreeContourForReplacement(Triangle* seed, const MeshVertex& start) {
        using Extract = Algo::Extraction::ExtractMeshSingleFreeContour;
        const auto [contour, code] = Extract::Compute({seed, true, Extract::TriangleOnBorder::OneEdge});
        const bool stays = code != Extract::ExitCode::Success || !AbsorbIslands(contour.TrianglesOnBorder);
        TouchesKeptBorder |= stays;
        m_Borders[start.TableIndex] = stays ? Border::Stays : Border::Goes;
        for (const MeshVertex* const v : contour.VerticesOnBorder)
            m_Borders[v->TableIndex] = m_Borders[start.TableIndex];
    }

    // Unselects the regions along a border, up to the first large one; false when there is one.
    bool AbsorbIslands(const std::vector<Triangle*>& border) {
        const auto intoSelected = [](const Triangle& from, int edge) { return from.Neighbor[edge]->IsSelected(); };
        for (Triangle* const t : border) {
            if (!t->IsSelected()) continue;
            // What was flooded before and is still selected is large.
            const std::vector<Triangle*> region = FloodTriangles(t, intoSelected, m_IsFlooded);
            if (region.empty() || region.size() >= m_LargeCount) return false;
            for (Triangle* const each : region) each->Flags &= std::uint8_t(~Triangle::SelectedFlag);
        }
        return true;
    }

    std::vector<Border> m_Borders;  // by the index of the vertex
    std::size_t m_LargeCount;       // of triangles
    std::vector<bool> m_IsFlooded;
};

bool HasFreeEdgeAmong(const GPolyhedron& mesh, const std::set<GPointDouble>& places) {
    for (const Triangle* const t : mesh.Triangles)
        for (int edge = 0; edge < 3; ++edge)
            if (!t->Neighbor[edge] && places.contains(t->Corner(edge)) &&
                places.contains(t->Corner(Primitive::NextCorner(edge))))
                return true;
    return false;
}

// Whether any triangle from the given one on crosses the mesh.
bool DoesPatchCross(const GPolyhedron& mesh, std::uint32_t firstOfPatch) {
    Collection::QuickTableOfBit isCrossing(mesh.Triangles.size());
    std::vector<iS3_IntersectionTriTri> crossings;
    iS3_IntersectionTriTri::GetIntersections(mesh, isCrossing, crossings, nullptr);
    return std::ranges::any_of(crossings, [&](const auto& c) { return c.Second->TableIndex >= firstOfPatch; });
}

// Fills the holes that start at a vertex of what was removed. False when an opening is left, as where triangles that
// are turned against each other break its border, and when a patch crosses the mesh.
bool FillOpenings(Mesh& mesh, const Mesh& removed, double tension) {
    using namespace Algo::Reconstruction;
    std::set<GPointDouble> places;
    for (const MeshVertex* const v : removed.Convert().Vertices) places.insert(v->Position);
    std::vector<MeshHole> holes = MeshHole_Helpers::ExtractAllHoles(mesh, nullptr);
    std::erase_if(holes, [&](const MeshHole& hole) {
        return hole.IsEmpty() || !places.contains(hole.GetContour()->First->BorderVertex->Position);
    });
    mesh.UpdateNormals();
    const std::uint32_t firstOfPatch = mesh.GetTriangleCount();
    const auto fill = [&](MeshHole& hole) {
        return FillHole3D::Compute({.ForceFilling = true, .StopIfIntersection = true, .Tension = tension},
                                   {&mesh, &hole}) == FillHole::ExitCode::Success;
    };
    return std::ranges::all_of(holes, fill) && !HasFreeEdgeAmong(mesh.Convert(), places) &&
           !DoesPatchCross(mesh.Convert(), firstOfPatch);
}

// False when a step failed: the piece has all its triangles then.
bool ReplaceInPiece(Mesh& piece, double tension) {
    using Algo::MeshToolbox::GetSubMesh;
    using Algo::Polish::MeshSmoothing;
    if (piece.CountSelectedTriangles() == 0) return true;
    const Region region(piece.Convert());
    if (region.Going.empty()) return true;
    if (region.TouchesKeptBorder &&
        MeshSmoothing::Compute({.Intensity = SmoothingRounds}, {piece}) != MeshSmoothing::ExitCode::Success)
        return false;

    const auto [removed, extraction] = GetSubMesh::Compute({piece, region.Going, /*KeepTextures=*/false});
    if (extraction != GetSubMesh::ExitCode::Success) return false;
    DebugTool::Dump().Mesh("MeshWithHole", removed.ExtractedMesh);
    Mesh rest = piece.Clone();
    rest.DeleteTriangles(region.Going);
    auto [parts, explosion] = MeshExplode::Compute({rest});
    if (explosion != MeshExplode::ExitCode::Success) return false;
    Mesh& largest = parts.Meshes.front();
    // What is cut off goes with the region. But not most of the piece: that is no island.
    if (2.0 * largest.Convert().GetSurface() < rest.Convert().GetSurface()) return false;
    if (!FillOpenings(largest, removed.ExtractedMesh, tension)) return false;
    piece = largest;
    return true;
}

}  // namespace

short GPolyhedron::ReplacePart_Private(double tension) try {
    const StepsInMemory steps;
    const std::uint32_t selected = CountSelectedTriangles();
    if (selected == 0) return ReplaceResult::NoneSelected;
    if (selected == Triangles.size()) return ReplaceResult::AllSelected;
    const ScopeBase carried = KeepCarriedData(*this);
    auto [pieces, code] = MeshExplode::Compute({Mesh(this, Conversion::DontTakeOwnership{})});
    if (code != MeshExplode::ExitCode::Success) return ReplaceResult::Failure;

    short result = ReplaceResult::Done;
    std::ranges::reverse(pieces.Meshes);
    for (Mesh& piece : pieces.Meshes)
        if (!ReplaceInPiece(piece, tension)) result = ReplaceResult::Failure;
    Mesh whole;
    whole.AddMesh(std::move(pieces.Meshes), false, nullptr);
    whole.Convert().ResetAttribSelect(SelectionMarks::Both);
    steps.ThrowIfOneFailed();

    const MeshEdit edit(*this);
    Swap(*this, whole.Convert());
    return result;
} catch (...) {
    HandleException();
    return ReplaceResult::Failure;
}

}  // namespace kyl::Data::Surface
