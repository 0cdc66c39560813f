// One small edit undoes most folds that are left, but many others only pass them on, or push the surface through
// another one. So for each fold all collapses and flips of the edges there are tried on paper. Of those whose new
// triangles neither cross anything nor lie on a neighbour, the one that sweeps the least volume is made.
#include "kyl/algo/meshhealing/MendFolds_internal.h"

#include <algorithm>
#include <array>
#include <cmath>
#include <cstdint>
#include <iterator>
#include <memory>
#include <numeric>
#include <optional>
#include <set>
#include <span>
#include <unordered_set>
#include <utility>
#include <vector>

#include "kyl/data/primitive/GBBox.h"
#include "kyl/data/primitive/TriangleFanCursor.h"
#include "kyl/data/surface/boolean/BoxTree_internal.h"
#include "kyl/data/surface/boolean/DeepCrossing_internal.h"
#include "kyl/data/surface/edit/LocalEdits_internal.h"
#include "kyl/data/surface/GPolyhedron.h"
#include "kyl/data/surface/Mesh.h"
#include "kyl/data/surface/MeshEdit.h"
#include "kyl/data/surface/repair/EdgeTable_internal.h"
#include "kyl/data/surface/repair/FoldedPairs_internal.h"
#include "kyl/data/surface/repair/InSight_internal.h"
#include "kyl/data/surface/TriangleLinks_internal.h"
#include "kyl/foundation/ThrowIfStopped_internal.h"
#include "kyl/math/PlaceHash_internal.h"

namespace kyl::Algo::MeshHealing::Details {

using Data::Primitive::NextCorner;
using Data::Primitive::PreviousCorner;
using Data::Surface::EdgeBack;
using Data::Surface::MeshEdit;
using Data::Surface::Details::BoxTree;
using Data::Surface::Details::DoCrossDeeply;
using Data::Surface::Details::FindFoldedPairs;
using Data::Surface::Details::LieOnEachOther;
using Data::Surface::Details::Widened;

namespace {

using Corners = std::array<MeshVertex*, 3>;
using Triangles = std::vector<Triangle*>;
using Pair = std::array<Triangle*, 2>;

Corners CornersOf(const Triangle& t) { return {t.Vertex[0], t.Vertex[1], t.Vertex[2]}; }
std::array<GPointDouble, 3> PlacesOf(const Corners& t) { return {t[0]->Position, t[1]->Position, t[2]->Position}; }
GVector3 NormalOf(const Corners& t) { return Cross(t[1]->Position - t[0]->Position, t[2]->Position - t[0]->Position); }

int CountCommon(const Corners& a, const Corners& b) {
    return int(std::ranges::count_if(a, [&](const MeshVertex* v) { return std::ranges::find(b, v) != b.end(); }));
}

bool Contains(const Triangles& triangles, const Triangle* t) {
    return std::ranges::find(triangles, t) != triangles.end();
}

GBBox BoxAround(const Corners& t) {
    GBBox box;
    for (const MeshVertex* const v : t) box.Update(v->Position);
    return box;
}

// A tetrahedron between the old surface and the new one.
struct Swept {
    Swept(const GPointDouble& a, const GPointDouble& b, const GPointDouble& c, const GPointDouble& d)
        : Volume(std::abs(Dot(Cross(b - a, c - a), d - a)) / 6.0) {
        const double largest = 0.5 * std::max({Cross(b - a, c - a).Length(), Cross(c - a, d - a).Length(),
                                               Cross(d - a, b - a).Length(), Cross(c - b, d - b).Length()});
        if (largest > 0.0) Height = 3.0 * Volume / largest;
    }
    double Volume, Height = 0.0;
};

int EdgeTo(const Triangle& t, const Triangle& neighbour) {  // -1: they aren't linked
    for (int k = 0; k < 3; ++k)
        if (t.Neighbor[k] == &neighbour) return k;
    return -1;
}

enum class Fan { Any, Closed };

// All triangles around a vertex; none where the links are broken, or it has a border and mustn't.
Triangles FanAround(const Triangle& t, const MeshVertex* v, Fan wanted) {
    using State = Data::Primitive::TriangleFanCursor::State;
    Triangles fan;
    const State state = Data::Primitive::WalkFan(&t, v, [&](Triangle& member, int) { fan.push_back(&member); });
    return state == State::Inside || (state == State::Border && wanted == Fan::Any) ? fan : Triangles();
}

// A flip, or the collapse of an edge into one of its ends.
struct Edit {
    Triangle* At = nullptr;
    int Edge = 0;
    MeshVertex *Lost = nullptr, *Kept = nullptr;  // null for a flip
    Triangles Parted = {};                        // that have the edge already that a flip makes
    Triangles Removed = {};
    std::vector<Corners> Made = {};
    double Volume = 0.0, Height = 0.0;  // of what lies between the old surface and the new one

    void Add(const Swept& swept) {
        Volume += swept.Volume;
        Height = std::max(Height, swept.Height);
    }
};

template <class Table>
std::vector<std::uint32_t> IndicesOf(const Table& table) {
    std::vector<std::uint32_t> indices(table.size());
    std::iota(indices.begin(), indices.end(), 0u);
    return indices;
}

using Places = std::unordered_set<std::uint64_t>;

// That of the edge between two neighbours.
std::uint64_t PlaceOf(const Triangle& t, const Triangle& neighbour) {
    const int k = EdgeTo(t, neighbour);
    return Math::Algebra::PlaceHash(t.Corner(k)) + Math::Algebra::PlaceHash(t.Corner(NextCorner(k)));
}

class Mender {
public:
    // The size and the area are those of the whole.
    Mender(GPolyhedron& mesh, double size, double area, const Places& meant)
        : m_Mesh(mesh),
          m_Meant(meant),
          m_Depth(Rounding * size),
          m_MostHeight(MostMoved * size),
          m_MostInEdit(LargestCrumb * area),
          m_MostBared(LargestGap * area),
          m_AreaLeft(MostOfArea * area) {}

    void MendAll(Thermometer* progress) {
        constexpr int MostRounds = 100;
        std::vector<Pair> folds;
        for (const auto& [first, second] : FindFoldedPairs(m_Mesh))
            folds.push_back({m_Mesh.Triangles[first], m_Mesh.Triangles[second]});
        for (int round = 0; round < MostRounds; ++round) {
            std::erase_if(folds, [&](const Pair& pair) { return m_Meant.contains(PlaceOf(*pair[0], *pair[1])); });
            if (folds.empty() || !DoRound(folds)) break;
            ThrowIfStopped(progress);
            folds = FindFoldsInRegion();
        }
    }

private:
    static constexpr double Rounding = 1e-6;      // of the size, as in files
    static constexpr double Exact = 1e-3;         // of that: what crosses no deeper only touches
    static constexpr double MostMoved = 5e-5;     // of the size; between sheets that are farther apart is a gap
    static constexpr double LargestCrumb = 2e-3;  // of the area, on both sides: thin wings may be modelled like one
    static constexpr double MostOfArea = 5e-3;    // of all edits
    static constexpr double LargestGap = 1e-4;    // of the area

    // A triangle, with what each round asks of it. Edits change only what is near to them.
    struct Member {
        Member() = default;
        explicit Member(Triangle& t) : Of(&t), Box(BoxAround(CornersOf(t))) {}
        void FindFolds() {
            AreFoldsKnown = true;
            const GVector3 normal = Of->GetNormal(0);
            for (std::size_t k = 0; k < 3; ++k)
                IsFolded[k] = Of->Neighbor[k] && LieOnEachOther(normal, Of->Neighbor[k]->GetNormal(0));
        }
        Triangle* Of = nullptr;  // null once gone
        GBBox Box;
        bool AreFoldsKnown = false;
        std::array<bool, 3> IsFolded = {};  // on the neighbour there
    };

    // Makes edits that are far enough from each other. False if there was none to make.
    bool DoRound(const std::vector<Pair>& pairs) {
        const std::vector<GBBox> formerlyChanged = std::exchange(m_Changed, {});
        const std::set<Pair> formerlyDeferred = std::exchange(m_Deferred, {});
        std::vector<GBBox> taken;  // places
        std::vector<GBBox> places;
        std::vector<const Pair*> tried;
        for (const Pair& pair : pairs) {
            const GBBox place = BoxAroundFans(pair);
            // Where nothing has changed, it would be in vain again.
            if (m_IsFirstRound || formerlyDeferred.contains(Sorted(pair)) || MeetsAny(formerlyChanged, place)) {
                places.push_back(place);
                tried.push_back(&pair);
            }
        }
        m_IsFirstRound = false;
        GatherNear(places);
        for (std::size_t i = 0; i < tried.size(); ++i) {
            if (MeetsAny(taken, places[i])) {
                m_Deferred.insert(Sorted(*tried[i]));
                continue;
            }
            if (MakeBest(*tried[i])) taken.push_back(places[i]);
        }
        if (taken.empty()) return false;
        for (std::size_t i = 0; i < m_Near.size(); ++i)
            m_Region[m_InRegion[i]] = m_Near[i] ? Member(*m_Near[i]) : Member();
        return true;
    }

    static Pair Sorted(Pair pair) {
        std::ranges::sort(pair, std::less());
        return pair;
    }

    bool MakeBest(const Pair& pair) {
        const std::optional<Edit> edit = FindBest(pair);
        if (edit) Make(*edit);
        return edit.has_value();
    }

    // Whether a place lies above or below a triangle, no farther than that.
    static bool IsOver(const Corners& t, const GPointDouble& place, double distance) {
        const GVector3 normal = NormalOf(t);
        bool isOver = std::abs(Dot(place - t[0]->Position, normal)) <= distance * normal.Length();
        for (std::size_t k = 0; k < 3 && isOver; ++k) {
            const GPointDouble& start = t[k]->Position;
            isOver = Dot(Cross(t[(k + 1) % 3]->Position - start, place - start), normal) > 0.0;
        }
        return isOver;
    }

    static bool MeetsAny(const std::vector<GBBox>& boxes, const GBBox& place) {
        return std::ranges::any_of(boxes, [&](const GBBox& box) { return box.Intersects(place, false); });
    }

    GBBox BoxAroundFans(const Pair& pair) const {
        GBBox box;
        for (const Triangle* const t : pair)
            for (const MeshVertex* const v : t->Vertex) box.Update(BoxAroundFan(*t, *v));
        return box;
    }
    static GBBox BoxAroundFan(const Triangle& t, const MeshVertex& v) {
        GBBox box;
        Data::Primitive::WalkFan(&t, &v,
                                 [&](const Triangle& member, int) { box.Update(BoxAround(CornersOf(member))); });
        return box;
    }

    // What all edits there may come across. Only when one reaches farther is the whole mesh looked at again.
    void GatherRegion(const std::vector<GBBox>& places) {
        constexpr double Margin = 0.5;  // of a place
        const auto isInside = [&](const GBBox& place) {
            return std::ranges::any_of(m_Around, [&](const GBBox& box) { return box.Contains(place); });
        };
        const std::size_t count = m_Around.size();
        for (const GBBox& place : places)
            if (!isInside(place)) m_Around.push_back(Widened(place, Margin * place.GetMaxDimension()));
        if (m_Around.size() == count) return;
        const BoxTree tree = TreeOf(m_Around);
        m_Region.clear();
        for (Triangle* const t : m_Mesh.Triangles)
            if (const Member member(*t); tree.MeetsAny(member.Box)) m_Region.push_back(member);
    }

    static BoxTree TreeOf(const std::vector<GBBox>& boxes) {
        return {IndicesOf(boxes), [&](std::uint32_t i) { return boxes[i]; }};
    }

    void GatherNear(const std::vector<GBBox>& places) {
        GatherRegion(places);
        const BoxTree tree = TreeOf(places);
        m_Near.clear();
        m_InRegion.clear();
        for (std::uint32_t i = 0; i < m_Region.size(); ++i) {
            if (!m_Region[i].Of || !tree.MeetsAny(m_Region[i].Box)) continue;
            m_Near.push_back(m_Region[i].Of);
            m_InRegion.push_back(i);
        }
        m_Tree.emplace(IndicesOf(m_Near), [&](std::uint32_t i) { return m_Region[m_InRegion[i]].Box; });
    }

    std::vector<Pair> FindFoldsInRegion() {
        std::vector<Pair> folds;
        for (Member& member : m_Region) {
            if (!member.Of) continue;
            if (!member.AreFoldsKnown) member.FindFolds();
            for (std::size_t k = 0; k < 3; ++k)
                if (member.IsFolded[k] && member.Of->Neighbor[k]->TableIndex > member.Of->TableIndex)
                    folds.push_back({member.Of, member.Of->Neighbor[k]});
        }
        return folds;
    }

    std::optional<Edit> FindBest(const Pair& pair) const {
        std::optional<Edit> best;
        const auto offer = [&](Edit edit) {
            if (AreaChangeOf(edit) > std::min(m_AreaLeft, m_MostInEdit)) return;
            const std::vector<Corners> around = FindAround(edit);
            if ((best && edit.Volume >= best->Volume) || AreFolded(edit.Made, around) || !IsClear(edit) ||
                (!CompletesFaces(edit, around) && (edit.Height > m_MostHeight || LeavesGap(edit))))
                return;
            best = std::move(edit);
        };
        for (Triangle* const t : pair)
            for (int k = 0; k < 3; ++k) {
                if (EdgeBack(*t, k) < 0 || Data::Surface::RunsLikeNeighbor(*t, k)) continue;
                if (std::optional<Edit> flip = ForeseeFlip(*t, k)) offer(std::move(*flip));
                for (const auto& [lost, kept] : {std::pair(k, NextCorner(k)), std::pair(NextCorner(k), k)}) {
                    std::optional<Edit> collapse = ForeseeCollapse(*t, k, *t->Vertex[lost], *t->Vertex[kept]);
                    if (collapse && Data::Surface::MayCollapse(*t, k)) offer(std::move(*collapse));
                }
            }
        return best;
    }

    // Whether each new triangle goes on in the plane of one beside it, as the walls at a corner do when a flip has
    // given the quadrangle there its right diagonal. So does a surface when a collapse has taken a fin away.
    static bool CompletesFaces(const Edit& edit, const std::vector<Corners>& around) {
        return std::ranges::all_of(edit.Made, [&](const Corners& t) {
            const GVector3 normal = NormalOf(t);
            return std::ranges::any_of(around, [&](const Corners& other) {
                return CountCommon(t, other) == 2 && LieOnEachOther(normal, -NormalOf(other));
            });
        });
    }

    static std::vector<Corners> FindAround(const Edit& edit) {
        std::vector<Corners> around;
        for (const Triangle* const t : edit.Removed)
            for (const Triangle* const n : t->Neighbor)
                if (n && !Contains(edit.Removed, n)) around.push_back(CornersOf(*n));
        for (const Triangle* const t : edit.Parted) around.push_back(CornersOf(*t));
        return around;
    }

    // Whether any of the triangles lie on each other, or on those around them.
    static bool AreFolded(const std::vector<Corners>& triangles, const std::vector<Corners>& around) {
        for (std::size_t i = 0; i < triangles.size(); ++i) {
            const GVector3 normal = NormalOf(triangles[i]);
            const auto isFolded = [&](const Corners& other) {
                return CountCommon(triangles[i], other) >= 2 && LieOnEachOther(normal, NormalOf(other));
            };
            if (std::ranges::any_of(around, isFolded) || std::ranges::any_of(std::span(triangles).first(i), isFolded))
                return true;
        }
        return false;
    }

    static std::optional<Edit> ForeseeFlip(Triangle& t, int k) {
        Triangle& n = *t.Neighbor[k];
        MeshVertex *const a = t.Vertex[k], *const b = t.Vertex[NextCorner(k)];
        MeshVertex *const c = t.Vertex[PreviousCorner(k)], *const d = n.Vertex[PreviousCorner(EdgeBack(t, k))];
        Edit edit{.At = &t, .Edge = k, .Removed = {&t, &n}, .Made = {{a, d, c}, {b, c, d}}};
        const Triangles around = FanAround(t, c, Fan::Any);
        std::ranges::copy_if(around, std::back_inserter(edit.Parted),
                             [&](const Triangle* member) { return member->FindVertexIndex(d) >= 0; });
        const bool arePair = edit.Parted.size() == 2 && EdgeTo(*edit.Parted[0], *edit.Parted[1]) >= 0;
        if (around.empty() || !(edit.Parted.empty() || arePair)) return {};
        edit.Add({a->Position, b->Position, c->Position, d->Position});
        return edit;
    }

    static std::optional<Edit> ForeseeCollapse(Triangle& t, int k, MeshVertex& lost, MeshVertex& kept) {
        Edit edit{.At = &t, .Edge = k, .Lost = &lost, .Kept = &kept, .Removed = FanAround(t, &lost, Fan::Closed)};
        constexpr std::size_t MostTriangles = 100;  // each is compared with all others
        if (edit.Removed.empty() || edit.Removed.size() > MostTriangles) return {};
        for (const Triangle* const member : edit.Removed) {
            if (member->FindVertexIndex(&kept) >= 0) continue;
            Corners& made = edit.Made.emplace_back(CornersOf(*member));
            edit.Add({kept.Position, made[0]->Position, made[1]->Position, made[2]->Position});
            std::ranges::replace(made, &lost, &kept);
        }
        return edit;
    }

    double AreaChangeOf(const Edit& edit) const {
        double change = 0.0;
        for (const Triangle* const t : edit.Removed) change += t->GetArea();
        for (const Corners& t : edit.Made) change -= 0.5 * NormalOf(t).Length();
        return std::abs(change);
    }

    // Whether one could look through where triangles go: as at a fin that has both sides in one place.
    // This looks farther than all else, so it may come across what an edit close by has removed.
    bool LeavesGap(const Edit& edit) const {
        const auto isBared = [&](const GPointDouble& place) {
            const auto isNearTo = [&](const Corners& t) { return IsOver(t, place, m_MostHeight); };
            return std::ranges::none_of(edit.Made, isNearTo) &&
                   !m_Tree->MeetsAny(Widened(GBBox(place, place), m_MostHeight), [&](std::uint32_t n) {
                       const Triangle* const t = m_Near[n];
                       return t && !Contains(edit.Removed, t) && isNearTo(CornersOf(*t));
                   });
        };
        double area = 0.0, largest = 0.0;
        GPointDouble middle;  // of the largest part
        for (const Triangle* const t : edit.Removed) {
            const GPointDouble centre = (t->Corner(0) + t->Corner(1) + t->Corner(2)) / 3.0;
            for (const GPointDouble& corner : {centre, t->Corner(0), t->Corner(1), t->Corner(2)}) {
                const GPointDouble place = (centre + corner) / 2.0;
                const double part = t->GetArea() / 4.0;
                if (!isBared(place)) continue;
                area += part;
                if (part > largest) largest = part, middle = place;
            }
        }
        if (area <= m_MostBared) return false;
        if (!m_Before) m_Before.emplace(m_Mesh);
        return m_Before->IsInSight(middle, m_MostHeight);
    }

    static double HeightOf(const Corners& t) {
        const auto [a, b, c] = PlacesOf(t);
        return NormalOf(t).Length() / std::max({(b - a).Length(), (c - b).Length(), (a - c).Length()});
    }

    // Whether no new triangle crosses another one, or is without height; but among slivers, it may be as flat as the
    // flattest of them was.
    bool IsClear(const Edit& edit) const {
        double least = m_Depth;
        for (const Triangle* const t : edit.Removed) least = std::min(least, HeightOf(CornersOf(*t)));
        for (std::size_t i = 0; i < edit.Made.size(); ++i) {
            const Corners& t = edit.Made[i];
            const std::array places = PlacesOf(t);
            if (!(HeightOf(t) > least)) return false;
            const auto crosses = [&](const Corners& other) {
                const int common = CountCommon(t, other);
                return common == 3 || (common < 2 && DoCrossDeeply(places, PlacesOf(other), Exact * m_Depth));
            };
            if (std::ranges::any_of(std::span(edit.Made).first(i), crosses)) return false;
            const auto isInItsWay = [&](std::uint32_t n) {
                return !Contains(edit.Removed, m_Near[n]) && crosses(CornersOf(*m_Near[n]));
            };
            if (m_Tree->MeetsAny(BoxAround(t), isInItsWay)) return false;
        }
        return true;
    }

    void NoteChange(const Edit& edit) {
        GBBox box;
        for (const Triangles* const triangles : {&edit.Removed, &edit.Parted})
            for (const Triangle* const t : *triangles) {
                box.Update(BoxAround(CornersOf(*t)));
                if (edit.Parted.empty()) continue;
                for (const MeshVertex* const v : t->Vertex) box.Update(BoxAroundFan(*t, *v));  // some get another one
            }
        m_Changed.push_back(Widened(box, m_MostHeight));
    }

    void Make(const Edit& edit) {
        NoteChange(edit);
        m_AreaLeft -= AreaChangeOf(edit);
        for (const Triangle* const t : edit.Removed)
            for (MeshVertex* const v : t->Vertex) v->ResetCompressedNormal();
        if (!edit.Lost) {
            m_Mesh.FlipEdge(*edit.At, edit.Edge);
            if (!edit.Parted.empty()) Part(edit);
            return;
        }
        Triangles going = edit.Removed;  // those of another fan may share the edge, and stay
        std::erase_if(going, [&](const Triangle* t) { return t->GetEdge(edit.Lost, edit.Kept) < 0; });
        // The tree knows the others by their numbers.
        std::ranges::replace_if(
            m_Near, [&](const Triangle* t) { return Contains(going, t); }, nullptr);
        Data::Surface::TrackedMesh tracked(m_Mesh, nullptr);
        CollapseFan(tracked, edit.Removed, *edit.Lost, *edit.Kept, Data::Surface::CollapseMarks::OfEither);
    }

    // Two sheets touch in the new edge: each has one of the new triangles, and one of those that were there.
    void Part(const Edit& edit) {
        MeshVertex *const c = edit.Made[0][2], *const d = edit.Made[0][1];
        for (Triangle* const made : edit.Removed) {
            const int edge = made->GetEdge(c, d);
            for (Triangle* const old : edit.Parted) {
                const int oldEdge = old->GetEdge(c, d);
                if (old->Vertex[oldEdge] != made->Vertex[edge]) Data::Surface::Link(made, edge, old, oldEdge);
            }
        }
        for (MeshVertex* const v : {c, d}) SeparateFans(*edit.Removed[0], *edit.Removed[1], *v);
    }

    // The second triangle's fan gets a vertex of its own, unless both are in one.
    void SeparateFans(const Triangle& first, const Triangle& second, MeshVertex& v) {
        const Triangles fan = FanAround(second, &v, Fan::Any);
        if (fan.empty() || Contains(fan, &first)) return;
        auto own = std::make_unique<MeshVertex>(v);
        for (Triangle* const t : fan) t->Vertex[t->FindVertexIndex(&v)] = own.get();
        own->TriUsing = fan.front();
        v.TriUsing = const_cast<Triangle*>(&first);
        m_Mesh.Vertices.RecordNewElm(own.release());
    }

    GPolyhedron& m_Mesh;
    const Places& m_Meant;  // folds there stay
    double m_Depth, m_MostHeight, m_MostInEdit, m_MostBared, m_AreaLeft;
    std::vector<GBBox> m_Changed;  // in the last round
    std::set<Pair> m_Deferred;     // to the next round, since another edit was close by
    bool m_IsFirstRound = true;
    std::vector<GBBox> m_Around;
    std::vector<Member> m_Region;           // that meet these
    Triangles m_Near;                       // those of them that a round may come across; null once gone
    std::vector<std::uint32_t> m_InRegion;  // their numbers there
    std::optional<BoxTree> m_Tree;
    mutable std::optional<Data::Surface::Details::Outlook> m_Before;  // edits change little of it
};

}  // namespace

bool MendFolds(Mesh& mesh, Thermometer* progress, const GPolyhedron* whole,
               std::initializer_list<const GPolyhedron*> former) {
    constexpr std::size_t MostPairs = 1000;  // more than that are no leftovers
    const std::size_t count = FindFoldedPairs(mesh.Convert()).size();
    if (count == 0 || count > MostPairs) return false;
    const GPolyhedron& all = whole ? *whole : mesh.Convert();
    const double size = all.GetMaxDimension(), area = all.GetSurface();
    Places meant;
    for (const GPolyhedron* const each : former)
        for (const auto& [first, second] : FindFoldedPairs(*each))
            meant.insert(PlaceOf(*each->Triangles[first], *each->Triangles[second]));
    Mesh mended = mesh.Clone();
    {
        const MeshEdit edit(mended.Convert(), MeshEdit::Octree::Drop);
        Mender(mended.Convert(), size, area, meant).MendAll(progress);
        mended.Convert().UpdateTriUsing(GPolyhedron::DeleteUnused);
        mended.Convert().UpdateCompressedNormal(GPolyhedron::NormalUpdate::MissingVertices);
    }
    if (FindFoldedPairs(mended.Convert()).size() >= count) return false;
    mesh = mended;
    return true;
}

}  // namespace kyl::Algo::MeshHealing::Details
