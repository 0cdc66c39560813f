// Around a cut edge the pieces stand like the leaves of a book, and each faces one of the gaps beside it. The gap that
// is outside both solids is the narrowest one whose two walls face it: these two pieces are kept, and all others on the
// edge are rejected. Where pieces lie on each other the angles tie. Such edges wait until a neighbour has been kept,
// and then continue it.
//
// A shell that no cut touches has no such edge; a ray tells whether it lies in the other solid.
#include "kyl/data/surface/boolean/BooleanPieces_internal.h"

#include <algorithm>
#include <array>
#include <limits>
#include <map>
#include <optional>

#include "kyl/data/surface/GPolyhedron.h"
#include "kyl/foundation/Algorithm.h"
#include "kyl/math/Angles.h"
#include "kyl/partition/RemainingPoints.h"
#include "kyl/platform/Progress.h"
#include "kyl/platform/table/DisjointSets.h"

namespace kyl::Data::Surface::Details {

using Math::Utility::s_AbsoluteAccuracy;
using Math::Utility::s_AbsoluteAccuracySquare;
using Primitive::NextCorner;

namespace {

struct iS3_BoolEdge;

struct iS3_BoolPiece {
    const GPolyhedron* Mesh;
    bool IsOfA;
    bool IsKept = false, IsRejected = false;
    std::vector<iS3_BoolEdge*> Edges = {};
    std::uint32_t FirstVertex = 0, FirstTriangle = 0;  // in the numbering through all pieces of the result
};

// A triangle at a cut edge.
struct iS3_BoolTriangle {
    iS3_BoolPiece* Piece;
    const Triangle* Face;
    int Edge;
    bool RunsForward = true;

    // The numbers of the vertices at the start and at the end of its own edge.
    std::uint32_t Start() const { return Piece->FirstVertex + Face->Vertex[Edge]->TableIndex; }
    std::uint32_t End() const { return Piece->FirstVertex + Face->Vertex[NextCorner(Edge)]->TableIndex; }
};

struct iS3_BoolEdge {
    GVector3 Forward;
    std::vector<iS3_BoolTriangle> Triangles = {};
    double LeastHeight = std::numeric_limits<double>::infinity();  // among them
    unsigned KeptCount = 0;

    bool IsSettled() const { return KeptCount >= 2; }
    bool JoinsBothSurfaces() const {
        return std::ranges::any_of(Triangles, [&](const auto& t) { return t.Piece->IsOfA != Triangles[0].Piece->IsOfA; });
    }
};

using Pieces = std::vector<iS3_BoolPiece>;
using Edges = std::vector<iS3_BoolEdge>;
using Pair = std::array<const iS3_BoolTriangle*, 2>;

// ---- Matching the free edges of all pieces

// For each point, the first one that it coincides with.
std::vector<std::uint32_t> NumberPlaces(const std::vector<GPointDouble>& points) {
    std::vector<std::uint32_t> places(points.size());
    Partition::RemainingPoints remaining(points);
    for (std::uint32_t i = 0; i < points.size(); ++i) {
        if (!remaining.Contains(i)) continue;
        remaining.ForEachWithin(points[i], s_AbsoluteAccuracySquare, [&](std::uint32_t other, double) {
            places[other] = i;
            remaining.Remove(other);
        });
    }
    return places;
}

// One edge decides for whole pieces, and the normal of a sliver may point anywhere: so those with slivers come last.
Edges MatchFreeEdges(Pieces& pieces) {
    std::vector<iS3_BoolTriangle> borders;
    std::vector<GPointDouble> ends;  // two for each
    for (iS3_BoolPiece& piece : pieces) {
        for (const Triangle* const t : piece.Mesh->Triangles) {
            for (int k = 0; k < 3; ++k) {
                if (t->Neighbor[k]) continue;
                borders.push_back({&piece, t, k});
                ends.insert(ends.end(), {t->Corner(k), t->Corner(NextCorner(k))});
            }
        }
    }
    const std::vector<std::uint32_t> places = NumberPlaces(ends);

    Edges edges;
    std::map<std::pair<std::uint32_t, std::uint32_t>, std::size_t> edgeBetween;
    for (std::size_t i = 0; i < borders.size(); ++i) {
        const auto [low, high] = std::minmax(places[2 * i], places[2 * i + 1]);
        const auto [entry, isNew] = edgeBetween.try_emplace({low, high}, edges.size());
        if (isNew) edges.push_back({ends[high] - ends[low]});
        borders[i].RunsForward = places[2 * i] == low;
        iS3_BoolEdge& edge = edges[entry->second];
        edge.Triangles.push_back(borders[i]);
        const double area = borders[i].Face->GetArea();
        edge.LeastHeight = std::min(edge.LeastHeight, area > 0.0 ? 2.0 * area / borders[i].Face->LongestEdge() : 0.0);
    }
    std::ranges::stable_sort(edges, std::greater(), &iS3_BoolEdge::LeastHeight);
    for (iS3_BoolEdge& edge : edges)
        for (const iS3_BoolTriangle& t : edge.Triangles) t.Piece->Edges.push_back(&edge);
    return edges;
}

// ---- Choosing the pieces

// The two triangles around the narrowest gap; none when there is no gap, or when it must be clear and isn't.
std::optional<Pair> FindNarrowestGap(const iS3_BoolEdge& edge, bool mustBeClear) {
    constexpr double HalfTurn = 2.0, FullTurn = 4.0;  // as pseudo-angles
    const std::vector<iS3_BoolTriangle>& all = edge.Triangles;
    if (all.size() <= 2 && !edge.JoinsBothSurfaces()) return std::nullopt;

    const bool continuesKept = edge.KeptCount == 1;
    std::optional<Pair> best;
    double least = 0.0;
    bool isTie = false;
    for (std::size_t i = 0; i < all.size(); ++i) {
        const iS3_BoolTriangle& first = all[i];
        if (first.Piece->IsRejected || (continuesKept && !first.Piece->IsKept)) continue;
        for (std::size_t j = continuesKept ? 0 : i + 1; j < all.size(); ++j) {
            const iS3_BoolTriangle& second = all[j];
            if (second.Piece->IsRejected || second.RunsForward == first.RunsForward) continue;
            const bool changesSurface = first.Piece->IsOfA != second.Piece->IsOfA;
            const GVector3 from = (first.RunsForward ? first : second).Face->GetNormal(1);
            const GVector3 to = (first.RunsForward ? second : first).Face->GetNormal(1);
            const bool isParallel = GVector3().VectProdParal(from, to, s_AbsoluteAccuracy);
            if (isParallel && mustBeClear && changesSurface) return std::nullopt;
            const double angle = !isParallel            ? Math::Trigo::AnglePseudo3D(edge.Forward, -from, to, nullptr)
                                 : Dot(from, to) >= 0.0 ? HalfTurn
                                                        : FullTurn;
            const bool ties = best && std::abs(angle - least) <= s_AbsoluteAccuracy;
            isTie |= ties;
            if (ties ? changesSurface : !best || angle < least) best = {&first, &second}, least = angle, isTie = ties;
        }
    }
    return isTie && mustBeClear ? std::nullopt : best;
}

class Selection {
public:
    std::vector<iS3_BoolPiece*> Kept;  // in the order of their choice

    explicit Selection(Edges& edges) {
        for (iS3_BoolEdge& edge : edges)
            if (!Settle(edge, /*mustBeClear=*/true)) m_Deferred.push_back(&edge);
        std::ranges::reverse(m_Deferred);
        while (!m_Deferred.empty()) {
            std::vector<iS3_BoolEdge*>& list = m_HalfKept.empty() ? m_Deferred : m_HalfKept;
            iS3_BoolEdge& edge = *list.back();
            list.pop_back();
            Settle(edge, /*mustBeClear=*/false);
        }
    }

    void Keep(iS3_BoolPiece& piece) {
        if (std::exchange(piece.IsKept, true)) return;
        Kept.push_back(&piece);
        for (iS3_BoolEdge* const edge : piece.Edges) {
            if (++edge->KeptCount == 1)
                m_HalfKept.push_back(edge);
            else
                for (const iS3_BoolTriangle& t : edge->Triangles) t.Piece->IsRejected |= !t.Piece->IsKept;
        }
    }

private:
    bool Settle(const iS3_BoolEdge& edge, bool mustBeClear) {
        if (edge.IsSettled()) return true;
        const std::optional<Pair> walls = FindNarrowestGap(edge, mustBeClear);
        if (walls)
            for (const iS3_BoolTriangle* const t : *walls) Keep(*t->Piece);
        return walls.has_value();
    }

    std::vector<iS3_BoolEdge*> m_HalfKept, m_Deferred;
};

// A ray from inside meets the back of a triangle first; or nothing, if the solid is the complement of a bounded one.
bool LiesInside(const GPolyhedron& shell, const GPolyhedron& solid, bool isComplement) {
    constexpr GVector3 Askew(0.5377, 0.3188, 0.7805);  // along no edge or face of the usual parts
    const Triangle& t = *shell.Triangles[0];
    const GPointDouble centre = t.Corner(0) + ((t.Corner(1) - t.Corner(0)) + (t.Corner(2) - t.Corner(0))) / 3.0;
    GPointDouble hit;
    Triangle* met = nullptr;
    if (solid.GetClosestRayProjPoint(centre, Askew, hit, met, nullptr) != 0) return isComplement;
    return Dot(std::as_const(*met).GetNormal(0), Askew) > 0.0;
}

void KeepUncutShells(Pieces& pieces, bool ofA, const GPolyhedron& other, Selection& selection) {
    std::optional<bool> isComplement;
    for (iS3_BoolPiece& piece : pieces) {
        if (piece.IsOfA != ofA || !piece.Edges.empty()) continue;
        if (!isComplement) isComplement = other.GetVolume() < 0.0;
        if (!LiesInside(*piece.Mesh, other, *isComplement)) selection.Keep(piece);
    }
}

// ---- Sewing them together

// The kept triangles at an edge, if they are two that run through it in opposite directions.
std::optional<Pair> FindSeam(const iS3_BoolEdge& edge) {
    Pair seam{};
    for (const iS3_BoolTriangle& t : edge.Triangles)
        if (t.Piece->IsKept && std::exchange(seam[t.RunsForward], &t)) return std::nullopt;
    return seam[0] && seam[1] ? std::optional(seam) : std::nullopt;
}

// Only the ends of a seam are welded: pieces that merely touch in a point keep a vertex each.
std::unique_ptr<GPolyhedron> Assemble(const std::vector<iS3_BoolPiece*>& pieces, const std::vector<Pair>& seams,
                                      Thermometer* progress) {
    std::uint32_t vertexCount = 0, triangleCount = 0;
    for (iS3_BoolPiece* const piece : pieces) {
        piece->FirstVertex = std::exchange(vertexCount, vertexCount + piece->Mesh->Vertices.size());
        piece->FirstTriangle = std::exchange(triangleCount, triangleCount + piece->Mesh->Triangles.size());
    }
    Collection::DisjointSets welded(vertexCount);
    for (const auto& [a, b] : seams) {
        welded.unite_lock_free(a->Start(), b->End());
        welded.unite_lock_free(a->End(), b->Start());
    }

    auto mesh = std::make_unique<GPolyhedron>();
    std::vector<MeshVertex*> vertices(vertexCount);
    const auto copyOf = [&](const iS3_BoolPiece& piece, const MeshVertex* v) {
        MeshVertex*& copy = vertices[welded.find(piece.FirstVertex + v->TableIndex)];
        if (!copy) mesh->Vertices.RecordNewElm(copy = new MeshVertex(v->Position));
        return copy;
    };
    const auto triangleFor = [&](const iS3_BoolPiece& piece, const Triangle* t) {
        return t ? mesh->Triangles[piece.FirstTriangle + t->TableIndex] : nullptr;
    };
    General::ThermProgress steps(progress, double(pieces.size()));
    for (const iS3_BoolPiece* const piece : pieces) {
        for (const Triangle* const t : piece->Mesh->Triangles)
            mesh->InsertInTable(new Triangle{copyOf(*piece, t->Vertex[0]), copyOf(*piece, t->Vertex[1]),
                                             copyOf(*piece, t->Vertex[2])});
        for (const Triangle* const t : piece->Mesh->Triangles)
            for (int k = 0; k < 3; ++k) triangleFor(*piece, t)->Neighbor[k] = triangleFor(*piece, t->Neighbor[k]);
        steps.Progress(1.0, ProgressMode::Increment);
    }
    for (const auto& [a, b] : seams) {
        triangleFor(*a->Piece, a->Face)->Neighbor[a->Edge] = triangleFor(*b->Piece, b->Face);
        triangleFor(*b->Piece, b->Face)->Neighbor[b->Edge] = triangleFor(*a->Piece, a->Face);
    }
    return mesh;
}

// The edge of a triangle that is left when the two others lead to the same neighbour; else -1.
int OpenEdgeOfFold(const Triangle& t) {
    for (int k = 0; k < 3; ++k)
        if (t.Neighbor[k] && t.Neighbor[k] == t.Neighbor[NextCorner(k)]) return Primitive::PreviousCorner(k);
    return -1;
}

// Two triangles that share two edges lie back to back. They go, and what lay beyond them is linked.
void RemoveFolds(GPolyhedron& mesh) {
    std::vector<Triangle*> suspects, gone;
    for (Triangle* const t : mesh.Triangles)
        if (OpenEdgeOfFold(*t) >= 0) suspects.push_back(t);
    while (!suspects.empty()) {
        Triangle* const t = suspects.back();
        suspects.pop_back();
        const int edge = OpenEdgeOfFold(*t);
        if (edge < 0) continue;
        Triangle* const twin = t->Neighbor[NextCorner(edge)];
        const std::array<Triangle*, 2> fold{t, twin}, beyond{t->Neighbor[edge], twin->Neighbor[OpenEdgeOfFold(*twin)]};
        for (const int i : {0, 1}) {
            if (!beyond[i]) continue;
            std::ranges::replace(beyond[i]->Neighbor, fold[i], beyond[1 - i]);
            suspects.push_back(beyond[i]);
        }
        for (Triangle* const each : fold) {
            std::ranges::fill(each->Neighbor, nullptr);
            gone.push_back(each);
        }
    }
    if (gone.empty()) return;
    mesh.RemoveTriFromPoly(gone);
    mesh.UpdateTriUsing(GPolyhedron::DeleteUnused);
}

}  // namespace

std::unique_ptr<GPolyhedron> UnitePieces(const CutSurface& a, const CutSurface& b, bool onlyOfA, Thermometer* progress) {
    Pieces pieces;
    for (const CutSurface* const surface : {&a, &b})
        for (const Mesh& piece : surface->Pieces) pieces.push_back({&piece.Convert(), surface == &a});
    Edges edges = MatchFreeEdges(pieces);

    Selection selection(edges);
    if (selection.Kept.empty()) return nullptr;
    KeepUncutShells(pieces, /*ofA=*/true, b.Whole, selection);
    if (!onlyOfA) KeepUncutShells(pieces, /*ofA=*/false, a.Whole, selection);

    const auto isLeftOut = [&](const iS3_BoolPiece* piece) { return onlyOfA && !piece->IsOfA; };
    std::vector<Pair> seams;
    for (const iS3_BoolEdge& edge : edges) {
        if (edge.KeptCount == 0) continue;
        const std::optional<Pair> seam = FindSeam(edge);
        if (!seam) return nullptr;
        if (!isLeftOut((*seam)[0]->Piece) && !isLeftOut((*seam)[1]->Piece)) seams.push_back(*seam);
    }
    std::erase_if(selection.Kept, isLeftOut);
    std::unique_ptr<GPolyhedron> mesh = Assemble(selection.Kept, seams, progress);
    RemoveFolds(*mesh);
    return mesh;
}

}  // namespace kyl::Data::Surface::Details
