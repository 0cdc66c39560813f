// The first triangles of a surface with constraint lines: fans around the lines' vertices, searched as
// TSurfaceExtractor.cpp does, but made to pass through the lines' edges.
//
// Corners come first, one sector between two lines at a time, each with a normal of its own. Along a line, a fan leads
// from the edge that arrives, over the edge that leaves, and back; once the strip has begun, from its one side to its
// other. Where only one side of the line has faces, as on an outline, half a fan does.
#include <algorithm>
#include <cassert>
#include <map>

#include "kyl/algo/reconstruction/constraint/ConstraintLinesExtractor_internal.h"
#include "kyl/data/surface/volume/FindSurface_internal.h"
#include "kyl/data/surface/volume/TriangleInsertionHelpers_internal.h"
#include "kyl/data/surface/volume/TSurfaceExtractor.h"
#include "kyl/math/Angles.h"

namespace kyl::Data::Surface {

using namespace ConstraintLinesExtractor_Internal;
using namespace FindSurface_internal;
using namespace Algo::Reconstruction::FindSurface;
using Algo::Reconstruction::TriangleInsertionHelpers::HasVertex;

namespace {

using Faces = std::vector<GTetFace*>;  // as a fan: anticlockwise, and empty when there is none

constexpr double Closed = 4.0;           // the score of a fan that reaches its end
constexpr double LineBonus = 2.0;        // ranks a face with an edge on a line before the others
constexpr double NearlyHalfTurn = 1.99;  // as a pseudo-angle

ExtractionOptions OptionsAtLines(double scale) {
    ExtractionOptions options;
    options.maxSquaredLength = scale * scale;
    options.level = 3;
    options.lengthAsScale = true;
    return options;
}

double AngleAround(const TetraVertex* centre, const TetraVertex* from, const TetraVertex* to) {
    return Math::Trigo::AnglePseudo3D(centre->AccumulatedNormal, from->Position - centre->Position,
                                      to->Position - centre->Position, nullptr);
}

// The candidates that meet a condition, with their bonus, the best first.
template <class Condition>
Faces Favour(CurrentExtraction& extraction, const Condition& isWanted) {
    Faces faces;
    for (const auto& face : extraction.faces) {
        if (face->Tetrah->GetContTri(face->Face) || !isWanted(*face)) continue;
        face->Value += LineBonus;
        faces.push_back(face.get());
    }
    std::ranges::stable_sort(faces, std::greater(), &GTetFace::Value);
    extraction.SortFaces();
    return faces;
}

// Whether no corner comes twice on the same side, and no new face looks against the normal or has that vertex.
bool IsValidFan(const Faces& fan, const TetraVertex* centre, const TetraVertex* excluded) {
    for (std::size_t i = 0; i < fan.size(); ++i) {
        const GTetFace& face = *fan[i];
        if (face.Tetrah->GetContTri(face.Face)) continue;
        if (face.GetVertex(0) != centre || face.GetVertex(2) == excluded) return false;
        if (Dot(face.GetNormal(), centre->AccumulatedNormal) < 0.0) return false;
        for (std::size_t j = 0; j < fan.size(); ++j)
            if (j != i && (fan[j]->GetVertex(1) == face.GetVertex(1) || fan[j]->GetVertex(2) == face.GetVertex(2)))
                return false;
    }
    return true;
}

// Carries a fan on from its last face up to another one, which isn't appended.
bool Reach(TetraVertex* centre, CurrentExtraction& extraction, Faces& fan, GTetFace* goal) {
    extraction.outgoingFace = fan.back();
    extraction.incomingFace = goal;
    return TSurfaceExtractor<NoNonManifold>(centre, extraction, true, true).ExtendSurfaceAroundVertex(fan, {}, true) ==
           Closed;
}

Faces TryFanBetween(TetraVertex* centre, CurrentExtraction& extraction, GTetFace* start, GTetFace* end,
                    const TetraVertex* excluded = nullptr) {
    Faces fan = {start};
    if (!Reach(centre, extraction, fan, end)) return {};
    fan.push_back(end);
    return IsValidFan(fan, centre, excluded) ? fan : Faces();
}

Faces TryFanViaMiddle(TetraVertex* centre, CurrentExtraction& extraction, GTetFace* start, GTetFace* middle,
                      GTetFace* end) {
    const double back = AngleAround(centre, middle->GetVertex(1), start->GetVertex(2));
    if (back > 0.0 && back < NearlyHalfTurn) return {};  // the middle is more than half a turn ahead
    Faces fan = {start};
    if (!Reach(centre, extraction, fan, middle)) return {};
    fan.push_back(middle);
    if (!Reach(centre, extraction, fan, end)) return {};
    if (end != start) fan.push_back(end);
    return IsValidFan(fan, centre, nullptr) ? fan : Faces();
}

// The first fan that a search finds between a face of one list and one of the other.
template <class Search>
Faces FirstFan(const Faces& some, const Faces& others, const Search& search) {
    for (GTetFace* const one : some)
        for (GTetFace* const other : others)
            if (Faces fan = search(one, other); !fan.empty()) return fan;
    return {};
}

// What a fan at a vertex of a line may start and end with. Searches overwrite the boundary faces of the extraction.
struct FanEnds {
    GTetFace *gapStart, *gapEnd;  // triangles of the surface; both null where it hasn't reached the vertex
    Faces incoming, outgoing;     // candidates at the line's two edges; the first only without those triangles
};

Faces WholeFan(TetraVertex* centre, CurrentExtraction& extraction, const FanEnds& ends) {
    return FirstFan(ends.gapStart ? Faces{ends.gapStart} : ends.incoming, ends.outgoing,
                    [&](GTetFace* start, GTetFace* middle) {
                        return TryFanViaMiddle(centre, extraction, start, middle, ends.gapEnd ? ends.gapEnd : start);
                    });
}

// On one side of the line.
Faces FallbackFan(TetraVertex* centre, CurrentExtraction& extraction, const FanEnds& ends) {
    const auto between = [&](GTetFace* start, GTetFace* end) { return TryFanBetween(centre, extraction, start, end); };
    Faces fan = FirstFan(ends.incoming, ends.outgoing, [&](GTetFace* in, GTetFace* out) {
        const Faces forward = between(in, out);
        return forward.empty() ? between(out, in) : forward;
    });
    if (fan.empty() && ends.gapStart) fan = FirstFan({ends.gapStart}, ends.outgoing, between);
    if (fan.empty() && ends.gapEnd) fan = FirstFan(ends.outgoing, {ends.gapEnd}, between);
    return fan;
}

Faces CornerFan(TetraVertex* corner, CurrentExtraction& extraction, const Faces& firsts, const Faces& lasts,
                const TetraVertex* excluded) {
    return FirstFan(firsts, lasts, [&](GTetFace* first, GTetFace* last) {
        if (first == last) return Faces{first};
        const Faces fan = TryFanBetween(corner, extraction, first, last, excluded);
        const auto angleOf = [&](const GTetFace* face) {
            return AngleAround(corner, first->GetVertex(1), face->GetVertex(2));
        };
        const bool leavesSector =
            std::ranges::any_of(fan, [&](const GTetFace* face) { return angleOf(face) > angleOf(last); });
        return leavesSector ? Faces() : fan;
    });
}

void MarkVertices(const std::vector<ConstraintLinesExtractor::TetraEdges>& pieces, bool areOnLine) {
    for (const auto& edges : pieces)
        for (const auto& [a, b] : edges) Block(a).IsOnLine = Block(b).IsOnLine = areOnLine;
}

void Commit(GPolyCont& surface, TetraVertex* centre, const Faces& fan) {
    SeedSet unused;
    surface.BuildTrianglesAroundVertex_New(centre, unused, fan);
}

}  // namespace

void ConstraintLinesExtractor::ExtractSurfaceFromLines(const std::vector<TetraEdges>& pieces, double scale) {
    std::map<std::uint32_t, TetraEdges> leaving;  // the ends of pieces, by their vertex
    for (const TetraEdges& edges : pieces) {
        if (edges.empty()) continue;
        leaving[edges.front().first->TableIndex].push_back(edges.front());
        leaving[edges.back().second->TableIndex].push_back({edges.back().second, edges.back().first});
    }
    for (const auto& [index, edges] : leaving) {
        if (edges.size() < 3) continue;
        std::vector<GVector3> normals;
        for (const TetraEdge& e : edges) normals.push_back(e.second->AccumulatedNormal);
        ExtractSurfaceFromCorners(edges, scale, normals);
    }
    MarkVertices(pieces, true);
    for (const TetraEdges& edges : pieces)
        if (!edges.empty()) ExtractSurfaceAlongLines(edges, scale, edges.front().first == edges.back().second);

    // Marked vertices take no face with all its corners on lines. But between two close lines there is no other.
    MarkVertices(pieces, false);
    const ExtractionOptions options = OptionsAtLines(scale);
    for (const TetraEdges& edges : pieces)
        for (std::size_t k = 0; k + 1 < edges.size(); ++k) {
            const BlocInfoExtrSfr1& seed = Block(edges[k].second);
            if (edges[k].second == edges[k + 1].first && !seed.IsOnBorder() && !seed.IsInsideMesh())
                ExtractSurfaceAroundSeed(edges[k], edges[k + 1], options, false);
        }
    MarkVertices(pieces, true);
}

// ---- Along lines ----

void ConstraintLinesExtractor::ExtractSurfaceAlongLines(const TetraEdges& edges, double scale, bool closed) {
    const ExtractionOptions options = OptionsAtLines(scale);
    for (std::size_t k = 0; k + (closed ? 0 : 1) < edges.size(); ++k) {
        const TetraEdge &incoming = edges[k], &outgoing = edges[(k + 1) % edges.size()];
        if (incoming.second == outgoing.first) ExtractSurfaceAroundSeed(incoming, outgoing, options, false);
    }
}

bool ConstraintLinesExtractor::ExtractSurfaceAroundSeed(const TetraEdge& incoming, const TetraEdge& outgoing,
                                                        const ExtractionOptions& options, bool keepVertices) {
    TetraVertex *const before = incoming.first, *const seed = incoming.second, *const after = outgoing.second;
    if (seed->AccumulatedNormal.SquareLength() < Math::Utility::s_AbsoluteAccuracySquare)
        seed->AccumulatedNormal = before->AccumulatedNormal;
    CurrentExtraction extraction = PrepareTriangleList_New(seed, options);
    if (extraction.faces.empty()) {
        if (!Block(seed).IsInsideMesh()) AddLinesAsNonInserted(incoming, outgoing);
        return Block(seed).IsInsideMesh();
    }
    extraction.checksCircles = keepVertices;

    FanEnds ends{extraction.outgoingFace, extraction.incomingFace, {}, {}};
    if (!ends.gapStart && !ends.gapEnd)
        ends.incoming =
            Favour(extraction, [&](const GTetFace& f) { return HasVertex(f, before) && !HasVertex(f, after); });
    ends.outgoing = Favour(extraction, [&](const GTetFace& f) { return HasVertex(f, after) && !HasVertex(f, before); });

    const std::size_t onOneSide = extraction.GetFaces(seed, after).size();
    const bool hasTwoSides = onOneSide != 0 && onOneSide != ends.outgoing.size();
    Faces fan = hasTwoSides ? WholeFan(seed, extraction, ends) : Faces();
    if (fan.empty() && !(hasTwoSides && keepVertices)) fan = FallbackFan(seed, extraction, ends);
    Commit(m_Surface, seed, fan);
    return !fan.empty();
}

// ---- At corners ----

void ConstraintLinesExtractor::ExtractSurfaceFromCorners(const TetraEdges& edges, double scale,
                                                         std::vector<GVector3>& normals) {
    if (edges.empty()) return;
    const ExtractionOptions options = OptionsAtLines(scale);
    const std::size_t count = edges.size();
    TetraVertex* const corner = edges[0].first;
    if (normals.empty())
        for (const TetraEdge& e : edges) normals.push_back(NormalFromTetrahedra(e.second, scale));

    assert(normals.size() == count);
    GVector3 mean;
    for (const GVector3& normal : normals) mean += normal;
    corner->AccumulatedNormal = mean.Normalized();
    std::vector<std::pair<double, std::size_t>> order{{0.0, 0}};  // anticlockwise, as the surface is seen
    for (std::size_t i = 1; i < count; ++i)
        order.emplace_back(AngleAround(corner, edges[0].second, edges[i].second), i);
    std::ranges::sort(order);
    for (std::size_t k = 0; k < count; ++k) {
        const auto at = [&](std::size_t steps) { return order[(k + steps) % count].second; };
        corner->AccumulatedNormal = (normals[at(0)] + normals[at(1)]).Normalized();
        ExtractCornerSurface(edges[at(0)], edges[at(1)], options, edges[at(2)].second);
    }
    corner->AccumulatedNormal = mean.Normalized();
}

void ConstraintLinesExtractor::ExtractCornerSurface(const TetraEdge& first, const TetraEdge& second,
                                                    const ExtractionOptions& options, const TetraVertex* excluded) {
    TetraVertex* const corner = first.first;
    CurrentExtraction extraction = PrepareTriangleList_New(corner, options);
    extraction.checksCircles = false;
    Faces firsts = Favour(extraction, [&](const GTetFace& f) { return f.GetVertex(1) == first.second; });
    const Faces lasts = Favour(extraction, [&](const GTetFace& f) { return f.GetVertex(2) == second.second; });
    // A face that fills the sector alone has got both bonuses.
    std::ranges::stable_sort(firsts, std::greater(), &GTetFace::Value);
    Commit(m_Surface, corner, CornerFan(corner, extraction, firsts, lasts, excluded));
}

}  // namespace kyl::Data::Surface
