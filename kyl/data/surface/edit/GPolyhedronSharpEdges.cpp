// The triangles around a vertex fall into sectors, which free and sharp edges bound. The links across the sharp ones
// are cut, and each sector but the last gets a copy of the vertex. All angles are those between compressed normals.
#include <algorithm>
#include <cassert>
#include <cmath>
#include <numbers>
#include <numeric>
#include <optional>

#include "kyl/data/surface/edit/SharpEdges_internal.h"
#include "kyl/data/surface/GPolyhedron2.h"
#include "kyl/data/surface/MeshEdit.h"
#include "kyl/data/surface/TriangleLinks_internal.h"
#include "kyl/data/surface/TrianglesOfVertices_internal.h"
#include "kyl/foundation/Algorithm.h"
#include "kyl/foundation/DebugToolsManager.h"
#include "kyl/foundation/TBBHelper.h"
#include "kyl/platform/Progress.h"

namespace kyl::Data::Surface {

using Multithread::Indices;
using Multithread::TBBHelper::ParallelReduce;
using Primitive::NextCorner;
using Primitive::PreviousCorner;

namespace {

constexpr int Parallel = 127 * 127;      // the product of equal compressed normals
constexpr int RightAngleSlack = 74;      // of such a product: a quarter of a degree
constexpr double UsualDivisions = 40.0;  // of the mesh's size, for the longest edge when none is given
constexpr int KeepExtraData = 1;         // an option: of triangles that are refined

int NormalProduct(const Triangle& t, const Triangle& u) {
    return std::inner_product(t.CompressedNormal, t.CompressedNormal + 3, u.CompressedNormal, 0);
}

class Separation {
public:
    Separation(GPolyhedron& mesh, double cosine)
        : m_Mesh(mesh), m_Limit(int(cosine * 127.0 * 127.0)), m_LastVertex(mesh.Triangles.size()) {}

    // The list has the triangles that use the vertex.
    void Split(MeshVertex* v, Collection::Span<Triangle* const> around) {
        const auto isLeft = [&](const Triangle* t) { return m_LastVertex[t->TableIndex] != v; };
        for (std::size_t i = around.size(); i-- > 0;) {
            if (!isLeft(around[i])) continue;
            CutOutSector(around[i], v);
            const auto left = std::find_if(around.begin(), around.end(), isLeft);
            if (left == around.end()) return;

            auto* const copy = new MeshVertex(*v);
            m_Mesh.Vertices.RecordNewElm(copy);
            for (Triangle* const t : m_Sector) std::replace(t->Vertex, t->Vertex + 3, v, copy);
            copy->TriUsing = around[i];
            v->TriUsing = *left;
        }
    }

private:
    struct Edge {
        Triangle* Holder = nullptr;  // null: none
        int Index = 0;
    };

    bool IsSharp(const Triangle& t, int edge) const {
        if (HasGivenNormal(*t.Vertex[edge]) && HasGivenNormal(*t.Vertex[NextCorner(edge)])) return false;
        return NormalProduct(t, *t.Neighbor[edge]) < m_Limit;
    }

    void Take(Triangle* t, const MeshVertex* v) {
        m_LastVertex[t->TableIndex] = v;
        m_Sector.push_back(t);
    }

    // Takes the triangles behind an edge into the sector. Gives the edge to cut that ended the walk, if one did.
    Edge Walk(Triangle* t, int edge, const MeshVertex* v) {
        while (Triangle* const next = t->Neighbor[edge]) {
            const int back = EdgeBack(*t, edge);
            if (back < 0 || IsSharp(*t, edge)) return {t, edge};
            if (m_LastVertex[next->TableIndex] == v) break;
            Take(next, v);
            t = next;
            edge = t->FindOtherEdge(v, back);
        }
        return {};
    }

    void CutOutSector(Triangle* start, const MeshVertex* v) {
        m_Sector.clear();
        Take(start, v);
        const int corner = start->FindVertexIndex(v);
        assert(corner >= 0);
        const Edge ends[] = {Walk(start, corner, v), Walk(start, PreviousCorner(corner), v)};
        // One sharp edge doesn't part a closed fan. Whether it is cut is decided at its other end.
        const auto& [t, k] = ends[0];
        if (t && t->Neighbor[k] == ends[1].Holder && EdgeBack(*t, k) == ends[1].Index) return;
        for (const auto& [holder, edge] : ends)
            if (holder) CutLink(*holder, edge);
    }

    GPolyhedron& m_Mesh;
    const int m_Limit;                            // lower products of normals make an edge sharp
    std::vector<const MeshVertex*> m_LastVertex;  // for each triangle: around which it was last taken into a sector
    std::vector<Triangle*> m_Sector;
};

// The cosine below which edges are sharp, by how much the mesh looks like a designed part; none when it doesn't. The
// numbers are those of pi / 12 and pi / 4, and yet cosines: callers know the results.
std::optional<double> ChooseCosine(const GPolyhedron& mesh) {
    if (mesh.GetCADRatioVtx() > 0.1) return 0.2617993877991494;  // 75 degrees: the normals tell what is smooth
    double meanCosine = 0.0;
    if (GPolyhedron::GetCADRatioTri(mesh.GetTriangles().begin(), mesh.Triangles.size(), meanCosine) > 0.001)
        return 0.7853981633974483;  // 38 degrees
    return std::nullopt;
}

}  // namespace

void RemoveLinksBetweenSharpEdges(GPolyhedron& mesh, double cosine, General::ThermProgress& progress) {
    const std::uint32_t vertexCount = mesh.Vertices.size();
    const TrianglesOfVertices around(mesh.Triangles, mesh.Vertices);
    {
        const MeshEdit edit(mesh, MeshEdit::Octree::Drop);
        Separation separation(mesh, cosine);
        for (std::uint32_t v = 0; v < vertexCount; ++v) {
            progress.Progress(1, ProgressMode::Increment);
            separation.Split(mesh.GetVertices()[v], around[v]);
        }
    }
    progress.Progress(mesh.Triangles.size(), ProgressMode::Increment);
    mesh.GetNumberOfPieces(true);
}

double GPolyhedron::GetCADRatioTri(IteratorDetails::MeshIterator<Triangle, 1> first, std::uint32_t count,
                                   double& meanCosine) try {
    struct Pairs {
        std::int64_t All = 0, AtRightAngles = 0, SumOfProducts = 0;
    };
    const auto add = [first](const auto& chunk, Pairs pairs) {
        for (const std::uint32_t i : chunk) {
            for (const Triangle* const u : first[i]->Neighbor) {
                if (!u || u->TableIndex <= first[i]->TableIndex) continue;
                const int product = NormalProduct(*first[i], *u);
                ++pairs.All;
                pairs.AtRightAngles += std::abs(product) <= RightAngleSlack;
                pairs.SumOfProducts += product;
            }
        }
        return pairs;
    };
    const Pairs pairs = ParallelReduce(Indices(0, count), Pairs(), add, [](const Pairs& a, const Pairs& b) {
        return Pairs{a.All + b.All, a.AtRightAngles + b.AtRightAngles, a.SumOfProducts + b.SumOfProducts};
    });
    meanCosine = pairs.All == 0 ? 1.0 : double(pairs.SumOfProducts) / double(pairs.All) / Parallel;
    return pairs.All == 0 ? 0.0 : double(pairs.AtRightAngles) / double(pairs.All);
} catch (...) {
    HandleException();
    return -1.0;
}

double GPolyhedron::GetCADRatioVtx() const try {
    const auto add = [](const auto& chunk, std::uint32_t given) {
        for (const MeshVertex* const v : chunk) given += HasGivenNormal(*v);
        return given;
    };
    const auto all = Multithread::TBBHelper::MakeBlockedRange(Vertices, 4096);
    return Vertices.empty() ? 0.0 : double(ParallelReduce(all, std::uint32_t(0), add, std::plus())) / Vertices.size();
} catch (...) {
    HandleException();
    return -1.0;
}

std::unique_ptr<GPolyhedron> GPolyhedron::SeparateSharpEdges(double iThreshold, double iSizeMax,
                                                             Thermometer* iTheThermo, char*, int iOptions) const try {
    KYL_TRACE(iThreshold, iSizeMax, iTheThermo);
    DebugTool::DebugToolsManager::GetInstance().Log().Log(Log::Verbosity::Progress, "Separate Sharp Edges");
    DebugTool::Dump().Mesh("Before Separate Sharp Edges", *this);

    auto result = std::make_unique<GPolyhedron>(*this, false);
    result->UpdateTriUsing(DeleteUnused);
    // Files may have triangles turned over, whose edges would all seem sharp.
    if (iThreshold != 0.0 || iSizeMax != 0.0) GPolyhedron2::CheckInvertPolyTri(*result);
    General::ThermProgress progress(iTheThermo, 1.2 * (double(result->Triangles.size()) + result->Vertices.size()));
    if (iThreshold != 0.0 && iThreshold < std::numbers::pi) {
        result->UpdateCompressedNormal(NormalUpdate::Triangles);
        if (const auto cosine = iThreshold > 0.0 ? std::optional(std::cos(iThreshold)) : ChooseCosine(*result))
            RemoveLinksBetweenSharpEdges(*result, *cosine, progress);
    }
    if (iSizeMax != 0.0) {
        const double divisions = iSizeMax == -1.0 ? UsualDivisions : -iSizeMax;
        const double size = iSizeMax > 0.0 ? iSizeMax : result->GetMaxDimension() / divisions;
        SplitLongEdges(*result, size * size, *this, progress, iTheThermo,
                       {.KeepsExtraData = (iOptions & KeepExtraData) != 0});
    }
    const Thermometer rest(1.0, ThermoShare::OfRest, iTheThermo);
    DebugTool::Dump().Mesh("After Separate Sharp Edges", *result);
    return result;
} catch (...) {
    HandleException();
    return nullptr;
}

}  // namespace kyl::Data::Surface
