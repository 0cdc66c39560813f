// The base has no search octree while it is sewn, so everything here goes by the fans around the vertices alone.
#include "kyl/algo/fusion/stitch/SeamRepair_internal.h"

#include <algorithm>
#include <array>
#include <cmath>
#include <cstdint>
#include <map>
#include <numeric>
#include <optional>
#include <unordered_set>
#include <utility>

#include "kyl/algo/fusion/stitch/VertexProjection_internal.h"
#include "kyl/data/primitive/GBBox.h"
#include "kyl/data/primitive/TriangleFanCursor.h"
#include "kyl/data/surface/boolean/BoxTree_internal.h"
#include "kyl/data/surface/edit/LocalEdits_internal.h"
#include "kyl/data/surface/FloodTriangles.h"
#include "kyl/data/surface/GPolyhedron2.h"
#include "kyl/data/surface/MeshEdit.h"
#include "kyl/data/surface/repair/HarmJudge_internal.h"
#include "kyl/data/surface/RestoreMesh_internal.h"
#include "kyl/data/surface/TriangleLinks_internal.h"

namespace kyl::Algo::Fusion::Stitch {

using Data::Primitive::NextCorner;
using Data::Primitive::PreviousCorner;
using Data::Primitive::WalkFan;
using Data::Surface::EdgeBack;
using Data::Surface::MeshEdit;
using Data::Surface::Details::BoxTree;

namespace {

// Cleans up a mesh around a seam: it deletes folded border triangles and small scraps, flips or
// drops triangles without height, collapses vertices into neighbours and splits vertices that
// several fans share. Some functions go through the whole triangle table, others only through the
// fan of one vertex, which they enter by its TriUsing, so that link must be current before they
// run. Small predicates judge by normals and heights, and the functions after them gather
// candidates and edit the mesh. Where one edit can change the next candidate, it is tested again
// when its turn comes.
constexpr double FoldCosine = 0.2;    // 78 degrees
constexpr int MostFoldPasses = 100;   // each peels one more layer off a fold
constexpr int MostCapPasses = 10;     // a flip may only become possible by another one
constexpr double CapHeight = 2e-3;    // of the longest edge; twice the border's perturbation, which makes such caps
constexpr double ThinHeight = 0.05;   // a flip moves the surface by no more than that
constexpr double BentCosine = 0.5;    // 60 degrees
constexpr double LyingCosine = -0.9;  // 26 degrees from lying on its neighbour

int CountNeighbors(const Triangle& t) { return 3 - int(std::ranges::count(t.Neighbor, nullptr)); }

// Compares the triangle's angle to a reference triangle beside it with how much the surface around
// it bends anyway. Being steep is not enough: on a rough or sharply curved part, where the
// neighbours scatter widely themselves, the same angle passes as normal.
bool IsFolded(const Triangle& t) {
    // Most face the way of the triangle that is the reference below. Another corner may have thousands around it.
    constexpr double Rounding = 1e-9;
    // The last triangle of this walk is the later reference, so a clear pass here spares gathering
    // whole fans. Cosines within Rounding of the limit go on to the full test, which then decides
    // alone.
    const Triangle* last = nullptr;
    const auto state = WalkFan(&t, t.Vertex[2], [&](const Triangle& other, int) { last = &other; });
    if (state != Data::Primitive::TriangleFanCursor::State::Broken && last != &t &&
        Dot(last->GetNormal(1), t.GetNormal(1)) > FoldCosine + Rounding)
        return false;

    std::vector<const Triangle*> around;
    for (int corner = 0; corner < 3; ++corner) {
        t.TriangleAroundVertex(t.Vertex[corner], around);
        if (corner == 1 && around.empty()) return false;
    }
    const GVector3 reference = around.back()->GetNormal(1);
    const auto angleOf = [&](const Triangle* other) {
        // Rounding can push the product of two unit normals just past 1, where acos would give
        // NaN.
        return std::acos(std::clamp(Dot(other->GetNormal(1), reference), -1.0, 1.0));
    };
    const double excess = angleOf(&t) - std::acos(FoldCosine);
    if (excess <= 0.0) return false;

    double mean = 0.0, meanSquare = 0.0;
    for (const Triangle* const other : around) {
        mean += angleOf(other) / double(around.size());
        meanSquare += angleOf(other) * angleOf(other) / double(around.size());
    }
    // With the triangle at 170 degrees, the excess is about 91.5. Angles of 0, 0 and 10 around it
    // give a mean of 3.3 and a deviation of 4.7, so it is folded; 0, 90 and 90 give 60 and 42.4,
    // together 102.4, so it is not. The max guards the root against a variance that rounding made
    // negative.
    return excess > mean + std::sqrt(std::max(meanSquare - mean * mean, 0.0));
}

// An ear hangs on one neighbour only, and is folded if it faces 90 degrees or more away from it. A
// neighbour without area is passed over, as its zero normal would meet the test whichever way the
// ear faces.
bool IsFoldedEar(const Triangle* t) {
    return CountNeighbors(*t) == 1 && std::ranges::any_of(t->Neighbor, [&](const Triangle* other) {
               return other && other->GetArea() > 0.0 && Dot(t->GetNormal(0), other->GetNormal(0)) <= 0.0;
           });
}

// The corners are noted before the triangle is freed, so that the caller can look for pinched
// vertices among them afterwards. A vertex may be listed several times.
void DeleteTriangle(GPolyhedron& mesh, Triangle* t, std::vector<MeshVertex*>& corners) {
    for (MeshVertex* const v : t->Vertex) {
        v->ResetCompressedNormal();
        corners.push_back(v);
    }
    mesh.RemoveTriAndDel(t);
}

// A snapshot of the triangles around a vertex and of the other vertices they use, each listed
// once. It covers just the fan that TriUsing leads to, and does not follow later edits. IsOpen
// holds for a fan that ends at a border as well as for one whose walk breaks off.
struct Fan {
    explicit Fan(const MeshVertex& v) {
        const auto state = WalkFan(v.TriUsing, &v, [&](Triangle& t, int) {
            Triangles.push_back(&t);
            for (MeshVertex* const w : t.Vertex)
                if (w != &v && !Reaches(w)) Add(w);
        });
        IsOpen = state != Data::Primitive::TriangleFanCursor::State::Inside;
    }
    bool Reaches(const MeshVertex* w) const {
        return Ring.size() < LargeRing ? std::ranges::find(Ring, w) != Ring.end() : m_LargeRing.contains(w);
    }
    GVector3 AreaNormal() const {
        GVector3 sum;
        for (const Triangle* const t : Triangles) sum += t->GetNormal(0);
        return sum;
    }

    std::vector<Triangle*> Triangles;
    std::vector<MeshVertex*> Ring;
    bool IsOpen;

private:
    static constexpr std::size_t LargeRing = 32;  // that is searched by a table
    void Add(MeshVertex* w) {
        Ring.push_back(w);
        // The table is filled from the whole ring when the ring reaches 32 entries, and one by one
        // from then on. Reaches switches over at the same size, so both ways of searching know the
        // same vertices.
        if (Ring.size() == LargeRing) m_LargeRing.insert(Ring.begin(), Ring.end());
        if (Ring.size() > LargeRing) m_LargeRing.insert(w);
    }

    std::unordered_set<const MeshVertex*> m_LargeRing;
};

// By their areas. Of the thousands in a fan, those next to the triangle tell enough.
GVector3 NormalAround(const Triangle& t, const MeshVertex& v) {
    constexpr int Most = 64;
    GVector3 sum;
    int count = 0;
    WalkFan(&t, &v, [&](const Triangle& other, int) {
        sum += other.GetNormal(0);
        return ++count == Most;
    });
    return sum;
}

// The link condition, no triangle newly turned over, and no edge worn off by more than the gap.
bool MayCollapse(const MeshVertex& v, const Fan& fan, const MeshVertex& target, double gap) {
    const Fan other(target);
    const auto vanishes = [&](const Triangle* t) { return t->FindVertexIndex(&target) >= 0; };
    const auto vanishing = std::ranges::count_if(fan.Triangles, vanishes);
    // Neither vertex is in its own ring, so this counts only their common neighbours. Inside a
    // surface, two triangles vanish and their two far corners are shared. A third shared neighbour
    // that belongs to no vanishing triangle would leave an edge with too many triangles after the
    // collapse.
    if (std::ranges::count_if(fan.Ring, [&](const MeshVertex* w) { return other.Reaches(w); }) != vanishing)
        return false;
    // An inner edge between two border vertices: collapsing it would pinch the surface together to
    // a single point there.
    if (vanishing == 2 && fan.IsOpen && other.IsOpen) return false;

    const GVector3 up = (fan.AreaNormal() + other.AreaNormal()).Normalized();
    return std::ranges::none_of(fan.Triangles, [&](const Triangle* t) {
        const int corner = t->FindVertexIndex(&v);
        if (corner < 0 || vanishes(t)) return false;
        const GVector3 after(target.Position, t->Corner(NextCorner(corner)), t->Corner(PreviousCorner(corner)), false);
        // This is the distance of the old position from the plane of the moved triangle,
        // multiplied by the normal's length on both sides, so that a triangle without area causes
        // no division by zero.
        if (std::abs(Dot(target.Position - v.Position, after)) > gap * after.Length()) return true;
        const double cap = CapHeight * t->LongestEdge() * t->LongestEdge();  // such a one is flipped away later
        // Both products are twice an area as seen along "up". With a longest edge of 1, the cap is
        // 0.002: a change from 0.5 to -0.001 is allowed, one to -0.01 is not. A triangle that
        // already stood at -0.02 may go to -0.01, since it gets no worse.
        return Dot(after, up) < std::min(-cap, Dot(t->GetNormal(0), up));
    });
}

// The height over the longest edge, as a share of it; negative for a triangle that faces away from "up".
double Thickness(const GPointDouble& a, const GPointDouble& b, const GPointDouble& c, const GVector3& up) {
    // "up" must have unit length. An equilateral triangle that faces it gives about 0.87, and one
    // without height gives 0.
    return Dot(Cross(b - a, c - a), up) /
           std::max({(b - a).SquareLength(), (c - b).SquareLength(), (a - c).SquareLength()});
}

double LengthOf(const Triangle& t, int edge) { return (t.Corner(NextCorner(edge)) - t.Corner(edge)).Length(); }

double HeightOf(const Triangle& t) { return 2.0 * t.GetArea() / t.LongestEdge(); }

// Without height; or thin and standing on edge, as between the chords of two meshes over one curved surface.
bool IsCap(const Triangle& t) {
    const double thickness = HeightOf(t) / t.LongestEdge();
    // Written as a negation so that NaN, from a triangle shrunk to a point, also counts as no cap;
    // it has no longest edge to flip.
    if (!(thickness < ThinHeight)) return false;
    const auto isBentAgainst = [&](const Triangle* other) {
        return other && Dot(t.GetNormal(1), other->GetNormal(1)) < BentCosine;
    };
    return thickness < CapHeight || std::ranges::count_if(t.Neighbor, isBentAgainst) >= 2;
}

// Flips an edge if the thinner of its two triangles gains by it, as they are seen on the surface around them.
bool FlipIfThicker(Triangle& t, int edge) {
    namespace Edges = Data::Surface::GPolyhedron2;
    const int back = EdgeBack(t, edge);
    if (back < 0) return false;
    Triangle& other = *t.Neighbor[edge];
    GVector3 up;
    // The direction comes from the fans of all three corners rather than from the triangle, whose
    // own normal means little when it is thin or folded.
    for (const MeshVertex* const v : t.Vertex) up += NormalAround(t, *v);
    up.Normalize();
    const GPointDouble &a = t.Corner(edge), &b = t.Corner(NextCorner(edge));
    const GPointDouble &c = t.Corner(PreviousCorner(edge)), &d = other.Corner(PreviousCorner(back));
    const double before = std::min(Thickness(a, b, c, up), Thickness(b, a, d, up));
    // The edge from a to b gives way to one from c to d. For a (0, 0), b (1, 0), c (0.5, 0.01) and
    // d (0.5, -0.5), the thinner share rises from 0.01 to 0.51. Where the four corners form no
    // convex outline, a new triangle would face backwards and score below zero, which keeps a
    // sound pair from being flipped.
    const double after = std::min(Thickness(c, a, d, up), Thickness(d, b, c, up));
    return after > before && Edges::SwitchEdge(&t, &other, 0) == Edges::SwitchResult::Done;
}

// Gets rid of a cap through its longest edge: by a flip if there is a neighbour, else by deleting
// it. True means that the mesh has changed, and the triangle may then be freed, so callers must
// not use it again.
bool RemoveCap(GPolyhedron& mesh, Triangle& t, double gap) {
    if (!IsCap(t)) return false;
    const int longest = std::ranges::max({0, 1, 2}, {}, [&](int edge) { return LengthOf(t, edge); });
    if (const Triangle* const other = t.Neighbor[longest]) {
        // A thin face at a sharp edge stays: the flip would wear off the edge.
        const double wear = HeightOf(t) * Cross(t.GetNormal(1), other->GetNormal(1)).Length();
        return !(wear > gap) && FlipIfThicker(t, longest);
    }
    // With the longest edge free, the triangle can go if the corner opposite lies inside the
    // surface: the border then just moves back to that corner.
    if (Fan(*t.Vertex[PreviousCorner(longest)]).IsOpen) return false;  // it holds two parts together
    mesh.RemoveTriAndDel(&t);
    return true;
}

// Whether it faces the other way than the surface around it, as where the border passes close to a vertex.
bool IsTurned(const Triangle& t) {
    // All three neighbours must exist and face almost the opposite way; one free edge is enough to
    // rule it out.
    return std::ranges::all_of(t.Neighbor, [&](const Triangle* other) {
        return other && Dot(t.GetNormal(1), other->GetNormal(1)) < LyingCosine;
    });
}

// One that stands on its neighbours, rather than lying back on them, and is higher than what may be lost.
bool IsWall(const Triangle& t, double height) {
    return HeightOf(t) > height && std::ranges::none_of(t.Neighbor, [&](const Triangle* other) {
               return other && Dot(t.GetNormal(1), other->GetNormal(1)) < LyingCosine;
           });
}

using Place = std::array<double, 3>;
Place PlaceOf(const GPointDouble& p) { return {p.x, p.y, p.z}; }

// Triangles with free edges that others lie along, as where more than two triangles meet: there the mesh is closed, and
// would be open without them.
std::unordered_set<const Triangle*> FindClosedBorderTriangles(const GPolyhedron& mesh) {
    std::vector<std::pair<std::pair<Place, Place>, const Triangle*>> edges;
    for (const Triangle* const t : mesh.Triangles)
        for (int k = 0; k < 3; ++k)
            if (!t->Neighbor[k])
                edges.emplace_back(std::minmax({PlaceOf(t->Corner(k)), PlaceOf(t->Corner(NextCorner(k)))}), t);
    // Ends are compared by exact position and in sorted order, so edges of different vertices
    // match, whichever way they run. Equal ones then stand side by side, and a run of three is
    // caught as two overlapping pairs.
    std::ranges::sort(edges, {}, [](const auto& edge) { return edge.first; });
    std::unordered_set<const Triangle*> closed;
    for (std::size_t i = 1; i < edges.size(); ++i)
        if (edges[i].first == edges[i - 1].first) closed.insert({edges[i - 1].second, edges[i].second});
    return closed;
}

}  // namespace

// Peels folded triangles off the border in passes, since each deletion may bare another one.
// Triangles of a closed border are never deleted, so the pointers gathered at the start stay
// valid. The result is kept or undone as a whole: if any area counts as lost by "height", the
// former mesh comes back.
void RemoveFoldedBorderTriangles(GPolyhedron& mesh, double height) {
    const std::unordered_set<const Triangle*> closed = FindClosedBorderTriangles(mesh);
    std::optional<MeshEdit> edit;  // most meshes need none
    std::optional<GPolyhedron> former;
    std::vector<MeshVertex*> corners;
    for (int pass = 0; pass < MostFoldPasses; ++pass) {
        const std::uint32_t countBefore = mesh.Triangles.size();
        // One step may delete the triangle and its neighbours, too. If three of ten go at the
        // first step, the index falls to 7 rather than 9, and stays within the table.
        for (std::uint32_t i = countBefore; i > 0; i = std::min(i - 1, mesh.Triangles.size())) {
            Triangle* const t = mesh.Triangles[i - 1];
            if (CountNeighbors(*t) == 3 || closed.contains(t) || !IsFolded(*t) || IsWall(*t, height)) continue;
            if (!edit) {
                // Copied before the first deletion, as this is what the mesh is judged against and
                // restored from.
                former.emplace(mesh, /*withOptimStruct=*/false);
                edit.emplace(mesh, MeshEdit::Octree::Drop);
            }
            const std::array neighbours = std::to_array(t->Neighbor);
            DeleteTriangle(mesh, t, corners);
            for (int k = 0; k < 3; ++k) {
                // The same triangle may be the neighbour at two edges. It must be looked at once
                // only, as it may have been freed the first time.
                const bool isRepeat =
                    std::find(neighbours.begin(), neighbours.begin() + k, neighbours[k]) != neighbours.begin() + k;
                if (neighbours[k] && !isRepeat && CountNeighbors(*neighbours[k]) == 0 &&
                    !closed.contains(neighbours[k]))
                    DeleteTriangle(mesh, neighbours[k], corners);
            }
        }
        if (mesh.Triangles.size() == countBefore) break;
    }
    if (!edit) return;
    // Layer by layer, a good part of a coarse scan could go beside sharp edges.
    if (Data::Surface::Details::HarmJudge(*former, height).FindLostArea(mesh) > 0.0)
        Data::Surface::Details::RestoreMesh(mesh, std::move(*former));
    else
        SplitPinchedVertices(mesh, corners);
}

std::vector<const Triangle*> FindFoldedEars(const GPolyhedron& mesh) {
    std::vector<const Triangle*> ears;
    std::ranges::copy_if(mesh.Triangles, std::back_inserter(ears), IsFoldedEar);
    return ears;
}

// Ears in "spared", such as FindFoldedEars gave for an earlier state, are kept. Their addresses
// are only compared, never followed.
void RemoveFoldedEars(GPolyhedron& mesh, const std::vector<const Triangle*>& spared) {
    const std::unordered_set<const Triangle*> stay(spared.begin(), spared.end());
    std::vector<Triangle*> ears;
    std::ranges::copy_if(mesh.Triangles, std::back_inserter(ears),
                         [&](const Triangle* t) { return IsFoldedEar(t) && !stay.contains(t); });
    if (ears.empty()) return;
    MeshEdit edit(mesh, ears);
    for (Triangle* const t : ears)
        if (IsFoldedEar(t)) edit.Delete(t);  // of two that hang on each other, one stays
    mesh.UpdateTriUsing();
}

// Finds triangles that face against each other along a common line. Where two borders meet facing
// alike, their edges run in opposite directions; here at least two run from A to B and none from B
// to A. All of these are returned, as this doesn't tell which one is wrong, and a triangle comes
// once for each such edge.
std::vector<const Triangle*> FindTurnedOver(const GPolyhedron& mesh) {
    std::map<std::pair<Place, Place>, std::vector<const Triangle*>> alongFreeEdges;
    for (const Triangle* const t : mesh.Triangles)
        for (int k = 0; k < 3; ++k)
            if (!t->Neighbor[k])
                alongFreeEdges[{PlaceOf(t->Corner(k)), PlaceOf(t->Corner(NextCorner(k)))}].push_back(t);
    std::vector<const Triangle*> turned;
    for (const auto& [ends, along] : alongFreeEdges)
        if (along.size() > 1 && !alongFreeEdges.contains({ends.second, ends.first}))
            turned.insert(turned.end(), along.begin(), along.end());
    return turned;
}

// Deletes separate pieces that have a touched vertex, hold at most a hundredth of the total area
// and lie wholly within "distance" of what remains. For a mesh of area 500, a piece of up to 5
// qualifies. "isTouched" goes by vertex table index.
void RemoveScraps(GPolyhedron& mesh, const std::vector<bool>& isTouched, double distance) {
    constexpr double MostShare = 0.01;  // of the mesh's area
    using Piece = std::vector<Triangle*>;
    const auto areaOf = [](const auto& triangles) {
        return std::accumulate(triangles.begin(), triangles.end(), 0.0,
                               [](double sum, const Triangle* t) { return sum + t->GetArea(); });
    };
    const auto isAtCut = [&](const Triangle* t) {
        return std::ranges::any_of(t->Vertex, [&](const MeshVertex* v) {
            // Vertices beyond the end of the list count as untouched.
            return v->TableIndex < isTouched.size() && isTouched[v->TableIndex];
        });
    };
    std::vector<Piece> scraps = Data::Surface::PiecesOf(mesh.Triangles);
    if (scraps.size() < 2) return;
    const double mostArea = MostShare * areaOf(mesh.Triangles);
    std::erase_if(scraps,
                  [&](const Piece& piece) { return std::ranges::none_of(piece, isAtCut) || areaOf(piece) > mostArea; });
    if (scraps.empty()) return;

    std::vector<bool> isInScrap(mesh.Triangles.size());
    for (const Piece& scrap : scraps)
        for (const Triangle* const t : scrap) isInScrap[t->TableIndex] = true;
    // The search tree holds no scraps, so that two of them lying side by side can't each be the
    // reason to delete the other.
    std::vector<std::uint32_t> rest;
    for (const Triangle* const t : mesh.Triangles)
        if (!isInScrap[t->TableIndex]) rest.push_back(t->TableIndex);
    const BoxTree tree(rest, [&](std::uint32_t i) {
        GBBox box;
        for (const MeshVertex* const v : mesh.Triangles[i]->Vertex) box.Update(v->Position);
        // Boxes are widened by the distance so that a query with the bare point meets each
        // triangle within reach; the exact distance is then checked.
        return Data::Surface::Details::Widened(box, distance);
    });
    const auto isNearRest = [&](const MeshVertex* v) {
        const GPointDouble& p = v->Position;
        return tree.MeetsAny(
            {p, p}, [&](std::uint32_t i) { return (NearestPointIn(*mesh.Triangles[i], p) - p).Length() <= distance; });
    };
    Piece leaving;
    for (const Piece& scrap : scraps)
        if (std::ranges::all_of(scrap, [&](const Triangle* t) { return std::ranges::all_of(t->Vertex, isNearRest); }))
            leaving.insert(leaving.end(), scrap.begin(), scrap.end());
    if (leaving.empty()) return;
    mesh.RemoveTriFromPoly(leaving);
    mesh.UpdateTriUsing();
}

// Gives each further fan around a listed vertex its own copy of it, while the fan that TriUsing
// leads to keeps the original. TriUsing is renewed first, since the triangles it pointed to may
// have been deleted.
void SplitPinchedVertices(GPolyhedron& mesh, const std::vector<MeshVertex*>& vertices) {
    mesh.UpdateTriUsing();
    // A corner, not a triangle, is marked: corner 2 of triangle 7 has key 23. One triangle may be
    // in the first fan of one listed vertex and in a second fan of another.
    const auto keyOf = [](const Triangle& t, int corner) { return 3 * std::uint64_t(t.TableIndex) + corner; };
    std::vector<bool> isListed(mesh.Vertices.size());
    std::unordered_set<std::uint64_t> inFirstFan;
    for (const MeshVertex* const v : vertices) {
        isListed[v->TableIndex] = true;
        WalkFan(v->TriUsing, v, [&](const Triangle& t, int corner) { inFirstFan.insert(keyOf(t, corner)); });
    }
    for (Triangle* const t : mesh.Triangles) {
        for (int corner = 0; corner < 3; ++corner) {
            MeshVertex* const v = t->Vertex[corner];
            // The list keeps its first size, so copies added at the end of the vertex table fall
            // outside it and aren't split again when the loop gets to the other members of their
            // fan.
            if (v->TableIndex >= isListed.size() || !isListed[v->TableIndex] || inFirstFan.contains(keyOf(*t, corner)))
                continue;
            std::vector<Triangle*> fan;
            // The fan is gathered in full before any corner is replaced, because the walk finds
            // its way by the old vertex. If it breaks off, the vertex stays shared there.
            const auto state = WalkFan(t, v, [&](Triangle& member, int) { fan.push_back(&member); });
            if (state == Data::Primitive::TriangleFanCursor::State::Broken) continue;
            auto* const copy = new MeshVertex(*v);
            mesh.Vertices.RecordNewElm(copy);
            copy->TriUsing = t;
            for (Triangle* const member : fan) std::ranges::replace(member->Vertex, v, copy);
        }
    }
}

void CollapseIntoNeighbor(GPolyhedron& mesh, MeshVertex& v, double distance, double gap) {
    const Fan fan(v);
    const auto distanceTo = [&](const MeshVertex* w) { return (w->Position - v.Position).Length(); };
    std::vector<MeshVertex*> targets = fan.Ring;
    std::erase_if(targets, [&](const MeshVertex* w) { return !(distanceTo(w) <= distance); });
    std::ranges::stable_sort(targets, {}, distanceTo);
    const auto target =
        std::ranges::find_if(targets, [&](const MeshVertex* w) { return MayCollapse(v, fan, *w, gap); });
    if (target == targets.end()) return;
    Data::Surface::TrackedMesh tracked(mesh, nullptr);
    CollapseFan(tracked, fan.Triangles, v, **target, Data::Surface::CollapseMarks::OfEither);
    v.TriUsing = nullptr;
}

// Takes a new fan for each pass and stops at the first one that changes nothing. Within a pass,
// RemoveCap frees at most the triangle it was given, so the rest of the snapshot can still be
// used.
void RemoveCapsAround(GPolyhedron& mesh, MeshVertex& v, double gap) {
    for (int pass = 0; pass < MostCapPasses; ++pass) {
        bool isAnyGone = false;
        for (Triangle* const t : Fan(v).Triangles)  // a flip may take others away from the vertex
            isAnyGone |= t->FindVertexIndex(&v) >= 0 && RemoveCap(mesh, *t, gap);
        if (!isAnyGone) return;
    }
}

// Turns low, reversed triangles back by flipping the first edge that allows it; higher ones stay,
// as a flip could move the surface by more than the gap. Flips delete nothing, but may take a
// triangle away from the vertex, so that is checked again each time.
void UnfoldAround(MeshVertex& v, double gap) {
    for (Triangle* const t : Fan(v).Triangles)
        if (t->FindVertexIndex(&v) >= 0 && IsTurned(*t) && HeightOf(*t) <= gap)
            std::ranges::any_of(std::array{0, 1, 2}, [&](int edge) { return FlipIfThicker(*t, edge); });
}

}  // namespace kyl::Algo::Fusion::Stitch
