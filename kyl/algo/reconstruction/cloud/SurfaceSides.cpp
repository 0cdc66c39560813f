// For the surface of a body, the tetrahedra are divided into those inside and those outside, after the power crust of
// Amenta, Choi and Kolluri (2001): the spheres of two neighbours on the same side of a densely sampled surface overlap
// deeply, those on different sides hardly do. Within a thin wall they tell little. But whatever way a triangle of the
// surface faces, it parts two sides, and so the triangles tell the rest.
//
// That also goes for a body with openings, such as one that stood on a table. But a sheet has no inside. Instead, land,
// and most of what was scanned from one place, lies in a single layer when seen from its front, and all of it faces
// there.
#include "kyl/algo/reconstruction/cloud/SurfaceSides_internal.h"

#include <algorithm>
#include <array>
#include <cmath>
#include <cstdint>
#include <utility>
#include <vector>

#include "kyl/data/primitive/tetra/GContTri.h"
#include "kyl/data/surface/volume/GPolyCont.h"
#include "kyl/data/surface/volume/GPolyVolum.h"
#include "kyl/foundation/TBBHelper.h"
#include "kyl/foundation/ThrowIfStopped_internal.h"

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

// Side 2 i is that of tetrahedron i, and 2 i + 1 the other one.
struct SameSides {
    std::uint32_t A, B;
};

// What each of those faces says. First come the ones that tell most surely whether they part two sides.
std::vector<SameSides> HintsBySureness(const GPolyVolum& volume) {
    constexpr int classCount = 256;  // so that sorting takes two rounds
    constexpr std::size_t partSize = 1 << 16;
    struct Part {
        std::vector<std::uint8_t> Classes;
        std::array<std::uint32_t, classCount> Places{};  // first how many there are, then where the next one goes
    };
    std::vector<Part> parts(volume.Tetras.size() / partSize + 1);
    const auto forEachPart = [&](const auto& body) {
        TBBHelper::ParallelForEach(Indices<std::size_t>(0, parts.size(), 1), [&](std::size_t i) {
            const std::size_t first = i * partSize,
                              last = std::min<std::size_t>(first + partSize, volume.Tetras.size());
            body(parts[i], Indices<std::size_t>(first, last));
        });
    };
    forEachPart([&](Part& part, const auto& chunk) {
        ForEachInnerFace(volume, chunk, [&](const GTetrah& t, int f) {
            const double overlap = Overlap(t, *t.Neighbor[f]), sureness = IsOnSurface(t, f) ? -overlap : overlap;
            part.Classes.push_back(std::uint8_t((1.0 - sureness) / 2.0 * (classCount - 1)));
            ++part.Places[part.Classes.back()];
        });
    });
    std::uint32_t count = 0;
    for (int c = 0; c < classCount; ++c)
        for (Part& part : parts) count += std::exchange(part.Places[std::size_t(c)], count);
    std::vector<SameSides> hints(count);
    forEachPart([&](Part& part, const auto& chunk) {
        auto next = part.Classes.begin();
        ForEachInnerFace(volume, chunk, [&](const GTetrah& t, int f) {
            hints[part.Places[*next++]++] = {2 * t.TableIndex, 2 * t.Neighbor[f]->TableIndex + IsOnSurface(t, f)};
        });
    });
    return hints;
}

// A union-find that also knows which elements of a set lie on the same side. It takes four bytes for each, since it
// has to answer for all tetrahedra, in no order that a cache could follow.
class SideSets {
public:
    explicit SideSets(std::uint32_t count) : m_Parents(count) {
        for (std::uint32_t i = 0; i < count; ++i) m_Parents[i] = 2 * i;
    }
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

struct Division {
    std::vector<bool> IsInside;  // by the index of the tetrahedron
    bool IsClosed = true;        // all of the enclosing box lies outside; else only most of it
};

Division Divide(const GPolyVolum& volume, const Thermometer* progress) {
    SideSets sets(volume.Tetras.size());
    std::size_t count = 0;
    for (const SameSides& hint : HintsBySureness(volume)) {
        if (count++ % 0x100000 == 0) ThrowIfStopped(progress);
        sets.Unite(hint);  // what contradicts surer ones is ignored
    }

    Division division;
    division.IsInside.resize(volume.Tetras.size());
    const std::uint32_t anySide = sets.Find(0);
    std::size_t there = 0, elsewhere = 0;  // of the tetrahedra at the enclosing box
    for (const GTetrah* const t : volume.Tetras) {
        const bool isThere = sets.Find(2 * t->TableIndex) == anySide;
        division.IsInside[t->TableIndex] = isThere;
        if (IsAtEnclosingBox(*t)) ++(isThere ? there : elsewhere);
    }
    if (there > elsewhere) division.IsInside.flip();
    division.IsClosed = there == 0 || elsewhere == 0;
    return division;
}

// Whether the surface lies between the sides, and they between it. Where it has wide openings, the border between the
// sides goes on somewhere outside. So it is longer then, but the surface itself must fit well.
bool IsTrustworthy(const Division& division, const GPolyVolum& volume) {
    constexpr double mostGaps = 1.0, mostGapsOfOpen = 1.5, mostAstrayOfOpen = 0.05;  // of the surface; empirical
    struct Areas {
        double Surface = 0.0, Astray = 0.0, Gaps = 0.0;
    };
    const auto add = [&](const auto& chunk, Areas areas) {
        ForEachInnerFace(volume, chunk, [&](const GTetrah& t, int f) {
            const bool parts = division.IsInside[t.TableIndex] != division.IsInside[t.Neighbor[f]->TableIndex];
            const bool isOnSurface = IsOnSurface(t, f);
            if (!parts && !isOnSurface) return;
            const double area = t.GetNormal(f).Length();
            if (isOnSurface) areas.Surface += area;
            if (parts != isOnSurface) (parts ? areas.Gaps : areas.Astray) += area;
        });
        return areas;
    };
    const auto join = [](const Areas& a, const Areas& b) {
        return Areas{a.Surface + b.Surface, a.Astray + b.Astray, a.Gaps + b.Gaps};
    };
    const auto [surface, astray, gaps] =
        TBBHelper::ParallelDeterministicReduce(Indices(volume.Tetras), Areas(), add, join);
    if (division.IsClosed) return gaps < mostGaps * surface;
    return gaps < mostGapsOfOpen * surface && astray < mostAstrayOfOpen * surface;
}

bool FacesBothWays(const GPolyCont& contour, const std::vector<bool>& isInside) {
    constexpr double mostTurned = 0.001;  // of the area, in single triangles at creases
    double inwards = 0.0, outwards = 0.0;
    for (const GContTri* const t : contour.Triangles) {
        const GTetrah* const front = t->Tetrah ? t->Tetrah->Neighbor[t->Face] : nullptr;
        if (!front || isInside[front->TableIndex] == isInside[t->Tetrah->TableIndex]) continue;
        (isInside[front->TableIndex] ? inwards : outwards) += AreaVectorOf(*t).Length();
    }
    return std::min(inwards, outwards) > mostTurned * (inwards + outwards);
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
        v->SetCompressedNormal(v->AccumulatedNormal, 2);
    }
}

// ---- Single layers

std::vector<std::vector<const GContTri*>> FindPieces(const GPolyCont& contour) {
    std::vector<std::vector<const GContTri*>> pieces;
    std::vector<bool> isKnown(contour.Triangles.size());
    const auto add = [&](std::vector<const GContTri*>& piece, const GContTri* t) {
        if (!t || isKnown[t->TableIndex]) return;
        isKnown[t->TableIndex] = true;
        piece.push_back(t);
    };
    for (const GContTri* const first : contour.Triangles) {
        if (isKnown[first->TableIndex]) continue;
        std::vector<const GContTri*>& piece = pieces.emplace_back();
        add(piece, first);
        for (std::size_t next = 0; next < piece.size(); ++next)
            for (unsigned i = 0; i < 3; ++i)
                if (const Data::Primitive::GEdge* const twin = piece[next]->GetElm(i)->Twin)
                    add(piece, twin->GetParentTriangle());
    }
    return pieces;
}

// The area that the vertices cover, seen from the front. Cells as large as the room of four vertices are hardly empty.
double CoveredArea(const GPolyVolum& volume, const GVector3& front, double cellArea) {
    const double side = std::sqrt(cellArea);
    const GVector3 right = Cross(front, std::abs(front.x) < 0.5 ? GVector3(1, 0, 0) : GVector3(0, 1, 0)).Normalized();
    const GVector3 up = Cross(front, right);
    std::vector<std::pair<std::int64_t, std::int64_t>> cells;
    for (const TetraVertex* const v : volume.Vertices) {
        const GVector3 place(v->Position);
        if (!v->GetAttribInternal())
            cells.emplace_back(std::llround(Dot(place, right) / side), std::llround(Dot(place, up) / side));
    }
    std::ranges::sort(cells);
    return double(std::unique(cells.begin(), cells.end()) - cells.begin()) * cellArea;
}

// From where the surface is a single layer, if pieces of it face both ways all the same. Else null.
GVector3 FindFrontOfLayer(const GPolyVolum& volume, const GPolyCont& contour) {
    constexpr double mostLayers = 1.25;                       // the roughest land has 1.2, what was seen all around 2
    constexpr double mostTurned = 0.25, fewestTurned = 0.01;  // of the area. Beyond it, these are two sides of a wall
    constexpr int steps = 5;
    const auto pieces = FindPieces(contour);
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

    double seen = 0.0, turned = 0.0;  // areas, as seen from the front
    for (const auto& piece : pieces) {
        double towards = 0.0, away = 0.0;
        for (const GContTri* const t : piece) {
            const double area = Dot(AreaVectorOf(*t), front);
            (area > 0.0 ? towards : away) += std::abs(area);
        }
        seen += towards + away;
        turned += std::min(towards, away);  // whole pieces are turned later
    }
    if (!(turned > fewestTurned * seen && turned < mostTurned * seen)) return {};
    const double cellArea = 4.0 * seen / volume.Vertices.size();
    return seen < mostLayers * CoveredArea(volume, front, cellArea) ? front : GVector3();
}

void Direct(GPolyVolum& volume, const GVector3& front) {
    for (TetraVertex* const v : volume.Vertices) {
        if (v->GetAttribInternal()) continue;
        v->SetCompressedNormal(front, 2);
        if (Dot(v->AccumulatedNormal, front) < 0.0) v->AccumulatedNormal = -v->AccumulatedNormal;
    }
}

bool HasBorder(const GPolyCont& contour) {
    return std::ranges::any_of(contour.Triangles, [](const GContTri* t) {
        for (unsigned i = 0; i < 3; ++i)
            if (t->GetElm(i)->Twin && t->GetElm(i)->Twin->IsHoleEdge()) return true;
        return false;
    });
}

}  // namespace

Sides FindSides(GPolyVolum& volume, const GPolyCont& contour, const Thermometer* progress) {
    if (!HasBorder(contour)) return Sides::Kept;  // where patches of both sides meet, there is one
    const Division division = Divide(volume, progress);
    if (IsTrustworthy(division, volume)) {
        if (!FacesBothWays(contour, division.IsInside)) return Sides::Kept;
        DirectOutwards(volume, division.IsInside);
        return division.IsClosed ? Sides::Outwards : Sides::OneFront;
    }
    const GVector3 front = FindFrontOfLayer(volume, contour);
    if (front.equals(GVector3::NullVector)) return Sides::Kept;
    Direct(volume, front);
    return Sides::OneFront;
}

}  // namespace kyl::Algo::Reconstruction
