// For the surface of a body, the tetrahedra are divided into those inside and those outside, after the power crust of
// Amenta, Choi and Kolluri (2001): the spheres of two neighbours on the same side of a densely sampled surface overlap
// deeply, those on different sides hardly do. Within a thin wall they tell little. But whatever way a triangle of the
// surface faces, it parts two sides, and so the triangles tell the rest.
//
// All hints between two regions vote, since single ones may be wrong: on the rim of a thin blade, one would turn a
// whole side inside out. The air around is taken for one side.
//
// That also goes for a body with openings, such as one that stood on a table. But a sheet has no inside. Instead, land,
// and most of what was scanned from one place, lies in a single layer when seen from its front, and all of it faces
// there.
#include "kyl/algo/reconstruction/cloud/SurfaceSides_internal.h"

#include <oneapi/tbb/parallel_sort.h>

#include <algorithm>
#include <array>
#include <cassert>
#include <cmath>
#include <cstdint>
#include <numeric>
#include <tuple>
#include <utility>
#include <vector>

#include "kyl/data/primitive/tetra/GContTri.h"
#include "kyl/data/surface/boolean/BoxTree_internal.h"
#include "kyl/data/surface/volume/GPolyCont.h"
#include "kyl/data/surface/volume/GPolyVolum.h"
#include "kyl/foundation/Algorithm.h"
#include "kyl/foundation/TBBHelper.h"
#include "kyl/foundation/ThrowIfStopped_internal.h"
#include "kyl/platform/Progress.h"
#include "kyl/platform/table/DisjointSets.h"

namespace kyl::Algo::Reconstruction {

using namespace Multithread;
using Data::Primitive::GContTri;
using Data::Primitive::GTetrah;
using Data::Primitive::TetraVertex;
using Data::Surface::GPolyCont;
using Data::Surface::GPolyVolum;

namespace {

GVector3 AreaVectorOf(const GContTri& t) {
    const GPointDouble& a = t.GetVertex(0)->Position;
    return Cross(t.GetVertex(1)->Position - a, t.GetVertex(2)->Position - a) * 0.5;
}

// ---- Bodies

bool IsAtEnclosingBox(const GTetrah& t) {
    return std::ranges::any_of(t.Vertex, [](const TetraVertex* v) { return v->GetAttribInternal(); });
}

bool IsOnSurface(const GTetrah& t, int f) { return t.GetContTri(f) || t.Neighbor[f]->GetContTri(t.Info[f].GetMatch()); }

// The cosine of the angle at which two spheres meet: near 1 when they are nearly the same, -1 when they only touch.
double Overlap(const GTetrah& a, const GTetrah& b) {
    const double product = std::sqrt(a.SquareRadius * b.SquareRadius);
    const double cosine = (a.SquareRadius + b.SquareRadius - (a.Centre - b.Centre).SquareLength()) / (2.0 * product);
    return cosine >= -1.0 ? std::min(cosine, 1.0) : -1.0;
}

// Those of a part of the tetrahedra, as chunks of parallel loops are.
template <class Chunk, class Visit>
void ForEachInnerFace(const GPolyVolum& volume, const Chunk& chunk, Visit visit) {
    for (const std::size_t i : chunk) {
        const GTetrah* const t = volume.Tetras[i];
        for (int f = 0; f < 4; ++f)
            if (t->Neighbor[f] && t->Neighbor[f]->TableIndex > t->TableIndex) visit(*t, f);
    }
}

// What a face between two tetrahedra says; later, all faces between two sets of them.
struct Vote {
    std::uint32_t A, B;  // tetrahedra; in each round, the roots of two sets, the lower one first
    double Weight;       // above 0: they lie on the same side
    bool IsOfSamePair(const Vote& other) const { return A == other.A && B == other.B; }
};

std::vector<Vote> FindVotes(const GPolyVolum& volume, Thermometer* progress) {
    constexpr std::size_t partSize = 1 << 16;  // tetrahedra for each task
    constexpr double steps = 256.0;            // of the weights: finer differences are chance
    std::vector<std::vector<Vote>> parts(volume.Tetras.size() / partSize + 1);
    const auto fill = [&](std::size_t i) {
        const std::size_t first = i * partSize, last = std::min<std::size_t>(first + partSize, volume.Tetras.size());
        ForEachInnerFace(volume, Indices<std::size_t>(first, last), [&](const GTetrah& t, int f) {
            const bool isOnSurface = IsOnSurface(t, f);
            const double overlap = Overlap(t, *t.Neighbor[f]), sureness = isOnSurface ? -overlap : overlap;
            const double weight = 1.0 - std::floor((1.0 - sureness) / 2.0 * (steps - 1.0)) / steps;
            parts[i].push_back({t.TableIndex, t.Neighbor[f]->TableIndex, isOnSurface ? -weight : weight});
        });
    };
    TBBHelper::ParallelForEach(Indices<std::size_t>(0, parts.size(), 1), fill, progress);
    std::vector<Vote> votes;
    votes.reserve(std::accumulate(parts.begin(), parts.end(), std::size_t(0),
                                  [](std::size_t sum, const auto& part) { return sum + part.size(); }));
    for (std::vector<Vote>& part : parts) {
        votes.insert(votes.end(), part.begin(), part.end());
        part = {};  // gigabytes, for large clouds
    }
    return votes;
}

// Side 2 i is that of tetrahedron i, and 2 i + 1 the other one.
struct SameSides {
    std::uint32_t A, B;
};

// A union-find that also knows which elements of a set lie on the same side. It takes four bytes for each, since it
// has to answer for all tetrahedra, in no order that a cache could follow.
class SideSets {
public:
    explicit SideSets(std::uint32_t count) : m_Parents(count) {
        for (std::uint32_t i = 0; i < count; ++i) m_Parents[i] = 2 * i;
    }
    std::size_t GetCount() const { return m_Parents.size(); }
    std::uint32_t Find(std::uint32_t side) {  // the same one, as a side of the set's root
        while (m_Parents[side / 2] / 2 != side / 2) {
            std::uint32_t& parent = m_Parents[side / 2];
            parent = m_Parents[parent / 2] ^ (parent & 1);  // halves the path
            side = parent ^ (side & 1);
        }
        return side;
    }
    void Unite(SameSides same) {  // unless the two are in one set already
        std::uint32_t a = Find(same.A), b = Find(same.B);
        if (a / 2 == b / 2) return;
        const auto chance = [](std::uint32_t side) { return side / 2 * 0x9E3779B1u; };  // keeps paths short
        if (chance(a) > chance(b)) std::swap(a, b);
        m_Parents[a / 2] = b ^ (a & 1);
    }

private:
    std::vector<std::uint32_t> m_Parents;  // for each element, the side of another one that is the same as its own
};

void UniteAirAround(SideSets& sets, const GPolyVolum& volume) {
    const GTetrah* first = nullptr;
    for (const GTetrah* const t : volume.Tetras) {
        if (!IsAtEnclosingBox(*t)) continue;
        if (!first) first = t;
        sets.Unite({2 * first->TableIndex, 2 * t->TableIndex});
    }
}

// In Borůvka's rounds: each set unites with the one about which its votes together say most, but those of which little
// is said have to wait until the others are done.
void UniteByVotes(SideSets& sets, std::vector<Vote> votes, Thermometer* progress) {
    // Of the least weight that counts, once no votes have it: nearer to 1, the surer ones of those that are left go
    // first, in more rounds.
    constexpr double shrinkage = 0.7;
    double least = 0.99;                                  // the surest have 1
    std::vector<const Vote*> strongest(sets.GetCount());  // by root
    while (!votes.empty()) {
        Thermometer round(0.4, ThermoShare::OfRest, progress);  // each leaves fewer votes
        ThrowIfStopped(&round);
        for (Vote& v : votes) {
            const std::uint32_t a = sets.Find(2 * v.A), b = sets.Find(2 * v.B);
            if ((a ^ b) & 1) v.Weight = -v.Weight;
            v.A = std::min(a, b) / 2, v.B = std::max(a, b) / 2;
        }
        std::erase_if(votes, [](const Vote& v) { return v.A == v.B; });
        ThrowIfStopped(&round);
        const auto key = [](const Vote& v) { return std::tuple(v.A, v.B, v.Weight); };
        oneapi::tbb::parallel_sort(votes.begin(), votes.end(),
                                   [&](const Vote& a, const Vote& b) { return key(a) < key(b); });
        ThrowIfStopped(&round);
        std::size_t count = 0;
        for (const Vote& v : votes) {
            if (count > 0 && v.IsOfSamePair(votes[count - 1]))
                votes[count - 1].Weight += v.Weight;
            else
                votes[count++] = v;
        }
        votes.resize(count);
        for (const Vote& v : votes) strongest[v.A] = strongest[v.B] = nullptr;
        for (const Vote& v : votes) {
            for (const std::uint32_t root : {v.A, v.B}) {
                const Vote*& best = strongest[root];
                if (!best || std::abs(v.Weight) > std::abs(best->Weight)) best = &v;
            }
        }
        bool isUnited = false;
        double most = 0.0;
        for (const Vote& v : votes) {
            most = std::max(most, std::abs(v.Weight));
            if (std::abs(v.Weight) < least || (strongest[v.A] != &v && strongest[v.B] != &v)) continue;
            sets.Unite({2 * v.A, 2 * v.B + (v.Weight < 0.0)});
            isUnited = true;
        }
        if (!isUnited) least = std::min(most, shrinkage * least);
    }
}

std::vector<bool> FindInside(const GPolyVolum& volume, SideSets& sets) {  // by the index of the tetrahedron
    const auto atBox = std::ranges::find_if(volume.Tetras, [](const GTetrah* t) { return IsAtEnclosingBox(*t); });
    const std::uint32_t outside = sets.Find(2 * (*atBox)->TableIndex);
    std::vector<bool> isInside(volume.Tetras.size());
    for (const GTetrah* const t : volume.Tetras) isInside[t->TableIndex] = sets.Find(2 * t->TableIndex) != outside;
    return isInside;
}

// How well the surface fits between the sides: areas.
struct Fit {
    double Surface = 0.0;
    double Astray = 0.0;  // of it, within one side
    double Gaps = 0.0;    // between the sides, without a surface
    double Cuts = 0.0;    // of the gaps, where a box has cut the surface off
};

// The face closes an opening that a side of the box has cut: it lies along that side, seen by its own size.
bool IsAtCut(const GTetrah& t, int f, const GBBox& cut) {
    constexpr double farthest = 0.1;
    GBBox face;
    for (int k = 0; k < 4; ++k)
        if (k != f) face.Update(t.Vertex[k]->Position);
    const double reach = farthest * face.GetMaxDimension();
    for (int axis = 0; axis < 3; ++axis)
        if (face.GetUpperPt()[axis] < cut.GetLowerPt()[axis] + reach ||
            face.GetLowerPt()[axis] > cut.GetUpperPt()[axis] - reach)
            return true;
    return false;
}

Fit MeasureFit(const std::vector<bool>& isInside, const GPolyVolum& volume, const GBBox& cut) {
    const auto add = [&](const auto& chunk, Fit fit) {
        ForEachInnerFace(volume, chunk, [&](const GTetrah& t, int f) {
            const bool parts = isInside[t.TableIndex] != isInside[t.Neighbor[f]->TableIndex];
            const bool isOnSurface = IsOnSurface(t, f);
            if (!parts && !isOnSurface) return;
            const double area = t.GetNormal(f).Length();
            if (isOnSurface) fit.Surface += area;
            if (parts != isOnSurface) (parts ? fit.Gaps : fit.Astray) += area;
            if (parts && !isOnSurface && cut.IsValid() && IsAtCut(t, f, cut)) fit.Cuts += area;
        });
        return fit;
    };
    const auto join = [](const Fit& a, const Fit& b) {
        return Fit{a.Surface + b.Surface, a.Astray + b.Astray, a.Gaps + b.Gaps, a.Cuts + b.Cuts};
    };
    return TBBHelper::ParallelDeterministicReduce(Indices(volume.Tetras), Fit(), add, join);
}

// Openings are gaps. A sheet has larger ones, as land has under a far too large lid; or much of it lies astray.
bool IsBody(const Fit& fit, double gaps) {
    constexpr double mostGaps = 0.6, mostAstray = 0.35;  // of the surface; empirical
    return gaps < mostGaps * fit.Surface && fit.Astray < mostAstray * fit.Surface;
}

// Whether so much of the surface is turned that it should be extracted again. Bodies that touch nowhere, such as the
// limbs that a box holds of a larger one, may face either way: each is turned as a whole, later.
bool FacesBothWays(const GPolyVolum& volume, const GPolyCont& contour, const std::vector<bool>& isInside,
                   bool areSidesSure) {
    // Of the area: single triangles at creases are. Where the sides are less sure, only whole limbs count.
    const double mostTurned = areSidesSure ? 0.001 : 0.2;
    Collection::DisjointSets bodies(volume.Vertices.size());
    for (const GContTri* const t : contour.Triangles)
        for (unsigned i = 1; i < 3; ++i)
            bodies.unite_lock_free(t->GetVertex(0)->TableIndex, t->GetVertex(i)->TableIndex);

    std::vector<std::array<double, 2>> areas(bodies.size());  // that face outwards, and inwards
    for (const GContTri* const t : contour.Triangles) {
        const GTetrah* const front = t->Tetrah ? t->Tetrah->Neighbor[t->Face] : nullptr;
        if (!front || isInside[front->TableIndex] == isInside[t->Tetrah->TableIndex]) continue;
        areas[bodies.find(t->GetVertex(0)->TableIndex)][isInside[front->TableIndex]] += AreaVectorOf(*t).Length();
    }
    double turned = 0.0, all = 0.0;
    for (const auto& [outwards, inwards] : areas) {
        turned += std::min(inwards, outwards);
        all += inwards + outwards;
    }
    return turned > mostTurned * all;
}

// The centre of the largest sphere outside lies above the vertex, also where the wall is thin.
void DirectOutwards(GPolyVolum& volume, const std::vector<bool>& isInside) {
    std::vector<const GTetrah*> largest(volume.Vertices.size());
    for (const GTetrah* const t : volume.Tetras) {
        if (isInside[t->TableIndex]) continue;
        for (const TetraVertex* const v : t->Vertex) {
            const GTetrah*& best = largest[v->TableIndex];
            if (!best || t->SquareRadius > best->SquareRadius) best = t;
        }
    }
    for (TetraVertex* const v : volume.Vertices) {
        const GTetrah* const t = largest[v->TableIndex];
        if (!t || v->GetAttribInternal()) continue;
        v->AccumulatedNormal = (t->Centre - v->Position).Normalized();
        v->SetCompressedNormal(v->AccumulatedNormal, TetraVertex::NormalKind::FromTriangles);
    }
}

// ---- Single layers

// Triangles that hang together by links along which areLinked(from, to) holds.
template <class AreLinked>
std::vector<std::vector<const GContTri*>> FindLinkedPieces(const GPolyCont& contour, const AreLinked& areLinked) {
    std::vector<std::vector<const GContTri*>> pieces;
    std::vector<bool> isKnown(contour.Triangles.size());
    for (const GContTri* const first : contour.Triangles) {
        if (isKnown[first->TableIndex]) continue;
        isKnown[first->TableIndex] = true;
        std::vector<const GContTri*>& piece = pieces.emplace_back(1, first);
        for (std::size_t next = 0; next < piece.size(); ++next)
            for (unsigned i = 0; i < 3; ++i) {
                const Data::Primitive::GEdge* const twin = piece[next]->GetElm(i)->Twin;
                const GContTri* const t = twin ? twin->GetParentTriangle() : nullptr;
                if (!t || isKnown[t->TableIndex] || !areLinked(piece[next], t)) continue;
                isKnown[t->TableIndex] = true;
                piece.push_back(t);
            }
    }
    return pieces;
}

// The surface, seen from its front.
class View {
public:
    View(const GPolyCont& contour, const GVector3& front)
        : m_Contour(contour),
          m_Right(Cross(front, std::abs(front.x) < 0.5 ? GVector3::XDir : GVector3::YDir).Normalized()),
          m_Up(Cross(front, m_Right)),
          m_Tree(AllOf(contour), [&](std::uint32_t t) {
              GBBox box;
              for (const GPointDouble& p : CornersOf(*contour.Triangles[t])) box.Update(p);
              return box;
          }) {}
    // Whether another triangle lies before or behind the middle of this one.
    bool IsOneOfTwoLayers(const GContTri& t) const {
        const auto [p, q, r] = CornersOf(t);
        const GPointDouble middle = p + ((q - p) + (r - p)) / 3.0;
        GBBox place;
        place.Update(middle);
        return m_Tree.MeetsAny(place, [&](std::uint32_t other) {
            if (other == t.TableIndex) return false;
            const auto [a, b, c] = CornersOf(*m_Contour.Triangles[other]);
            const auto isLeftOf = [&](const GPointDouble& from, const GPointDouble& to) {
                return (to.x - from.x) * (middle.y - from.y) > (middle.x - from.x) * (to.y - from.y);
            };
            return isLeftOf(a, b) == isLeftOf(b, c) && isLeftOf(b, c) == isLeftOf(c, a);
        });
    }

private:
    static std::vector<std::uint32_t> AllOf(const GPolyCont& contour) {
        std::vector<std::uint32_t> all(contour.Triangles.size());
        std::iota(all.begin(), all.end(), 0u);
        return all;
    }
    std::array<GPointDouble, 3> CornersOf(const GContTri& t) const {
        const auto cornerAt = [&](unsigned i) {
            const GVector3 p(t.GetVertex(i)->Position);
            return GPointDouble(Dot(p, m_Right), Dot(p, m_Up), 0.0);
        };
        return {cornerAt(0), cornerAt(1), cornerAt(2)};
    }

    const GPolyCont& m_Contour;
    GVector3 m_Right, m_Up;
    Data::Surface::Details::BoxTree m_Tree;
};

// From where the surface is a single layer, at least where parts of it face away. Else null: the back of a block, or of
// a folded rim, lies behind its front.
GVector3 FindFrontOfLayer(const GPolyCont& contour) {
    constexpr double fewestTurned = 0.001;  // of the area, in single triangles
    constexpr int steps = 5;                // of the mean normal
    const auto pieces = FindLinkedPieces(contour, [](const GContTri*, const GContTri*) { return true; });
    assert(!pieces.empty());
    GVector3 front;
    for (const GContTri* const t : *std::ranges::max_element(pieces, {}, &std::vector<const GContTri*>::size))
        front += AreaVectorOf(*t);
    for (int i = 0; i < steps; ++i) {  // so that what faces away doesn't tilt it
        GVector3 sum;
        for (const GContTri* const t : contour.Triangles) {
            const GVector3 areaVector = AreaVectorOf(*t);
            sum += Dot(areaVector, front) < 0.0 ? -areaVector : areaVector;
        }
        front = sum;
    }
    front.Normalize();

    const View view(contour, front);
    const auto areaOf = [&](const GContTri* t) { return Dot(AreaVectorOf(*t), front); };  // below 0: it faces away
    const auto faceAway = [&](const GContTri* a, const GContTri* b) { return areaOf(a) < 0.0 && areaOf(b) < 0.0; };
    double seen = 0.0, turned = 0.0;
    for (const auto& piece : FindLinkedPieces(contour, faceAway)) {
        double area = 0.0, alone = 0.0;
        for (const GContTri* const t : piece) {
            area += std::abs(areaOf(t));
            if (areaOf(t) < 0.0 && !view.IsOneOfTwoLayers(*t)) alone -= areaOf(t);
        }
        seen += area;
        if (alone > 0.5 * area) turned += area;
    }
    return turned > fewestTurned * seen ? front : GVector3();
}

// Gives the vertices that direction, but for those of upright walls, which may face anywhere.
void Direct(GPolyVolum& volume, const GVector3& front) {
    constexpr double steepest = 0.7;  // the cosine of 45 degrees
    for (TetraVertex* const v : volume.Vertices) {
        if (v->GetAttribInternal()) continue;
        if (std::abs(Dot(v->AccumulatedNormal, front)) < steepest * v->AccumulatedNormal.Length()) {
            v->ResetCompressedNormal();
            continue;
        }
        v->SetCompressedNormal(front, TetraVertex::NormalKind::FromTriangles);
        if (Dot(v->AccumulatedNormal, front) < 0.0) v->AccumulatedNormal = -v->AccumulatedNormal;
    }
}

}  // namespace

bool HasBorder(const GPolyCont& contour) {
    return std::ranges::any_of(contour.Triangles, [](const GContTri* t) {
        for (unsigned i = 0; i < 3; ++i)
            if (t->GetElm(i)->Twin && t->GetElm(i)->Twin->IsHoleEdge()) return true;
        return false;
    });
}

bool FindSides(GPolyVolum& volume, const GPolyCont& contour, Thermometer* progress, const GBBox& cut) {
    ProgressStages stages(progress, {1, 5, 1});
    std::vector<Vote> votes = FindVotes(volume, stages.Next());
    SideSets sets(volume.Tetras.size());
    UniteAirAround(sets, volume);
    UniteByVotes(sets, std::move(votes), stages.Next());
    ThrowIfStopped(stages.Next());
    const std::vector<bool> isInside = FindInside(volume, sets);
    const Fit fit = MeasureFit(isInside, volume, cut);
    if (IsBody(fit, fit.Gaps - fit.Cuts)) {  // the lids over cuts are no more than its cross-sections
        // In a box, the sides are less sure beside wide cuts, and where much of the surface lies astray.
        constexpr double muchAstray = 0.1;  // of the surface
        const bool areSure = !cut.IsValid() || (IsBody(fit, fit.Gaps) && fit.Astray < muchAstray * fit.Surface);
        if (!FacesBothWays(volume, contour, isInside, areSure)) return false;
        DirectOutwards(volume, isInside);
        return true;
    }
    const GVector3 front = FindFrontOfLayer(contour);
    if (front.equals(GVector3::NullVector)) return false;
    Direct(volume, front);
    return true;
}

}  // namespace kyl::Algo::Reconstruction
