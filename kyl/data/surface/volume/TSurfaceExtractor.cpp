// The fan around a vertex, by depth-first search with backtracking: each face that shares the last edge is tried in
// turn, and the first fan that closes the gap wins. If none does, the one that turns farthest.
//
// Two tests prune the search. Seen along the normal, a fan must keep turning the same way, which pseudo-angles (0 to 4
// for a full turn) tell without trigonometry. And it must not jump over a vertex: the circumcircle of each face, taken
// as a ball, holds no candidate corner that the fan has yet to reach, as in the Gabriel criterion. The policy adds what
// keeps the surface manifold.
#include "kyl/data/surface/volume/TSurfaceExtractor.h"

#include <algorithm>

#include "kyl/data/primitive/tetra/BlocInfoExtrSfr1.h"
#include "kyl/data/primitive/tetra/GContHole.h"
#include "kyl/data/primitive/tetra/GContTri.h"
#include "kyl/data/surface/volume/FindSurface_internal.h"
#include "kyl/math/Angles.h"
#include "kyl/math/geometry/Circles.h"

namespace kyl::Algo::Reconstruction::FindSurface {

using Data::Primitive::BlocInfoExtrSfr1;
using Data::Primitive::GContElmChn;
using Data::Primitive::GEdge;

namespace {

constexpr int MaximumTurn = 1000;      // edges around a vertex that are looked at
constexpr double Closed = 4.0;         // the score of a fan without a gap: a full turn
constexpr double SmoothCosine = 0.93;  // about 21 degrees; beside a forced line, faces may bend no more than this

struct Place {  // of a vertex, relative to the surface
    explicit Place(const TetraVertex* v) : block(*v->ExtractionBlock()), element(block.GetChainElm()) {}
    bool IsOn() const { return block.Edge; }
    bool IsFollowedBy(const Place& other) const { return element && other.element && element->Next() == other.element; }

    const BlocInfoExtrSfr1& block;
    const GContElmChn* element;  // of a hole, or null: then the surface is closed here, or isn't here at all
};

bool HasTriangle(const GTetFace* face) { return face->Tetrah->GetContTri(face->Face); }

}  // namespace

// ---- What keeps the surface manifold ----

bool NoNonManifold::IsFreeEdge(const TetraVertex* a, const TetraVertex* b) {
    const Place placeA(a), placeB(b);
    if ((placeA.IsOn() && !placeA.element) || (placeB.IsOn() && !placeB.element)) return false;
    if (!placeA.IsOn() || !placeB.IsOn()) return true;
    if (placeB.IsFollowedBy(placeA)) return false;
    if (placeA.IsFollowedBy(placeB)) return true;
    int count = 0;
    bool isFree = true;
    placeA.block.Edge->TurnAround([&](const GEdge& e) {
        if (++count > MaximumTurn) return true;
        if (e.Next()->Vertex != b) return false;
        isFree = e.IsHoleEdge();
        return true;
    });
    return isFree;
}

bool NoNonManifold::CheckAllFree(const GTetFace* face) {
    for (int i = 0; i < 3; ++i)
        if (!IsFreeEdge(face->GetVertex(i), face->GetVertex(i + 1))) return false;
    return true;
}
bool NoNonManifold::CheckAllFree(const std::vector<GTetFace*>& fan) {
    return std::all_of(fan.begin(), fan.end(), [](const GTetFace* face) { return CheckAllFree(face); });
}

bool NoNonManifold::ValidFace(const GTetFace* face, const TetraVertex* centre, bool first) {
    if (face->GetVertex(0) != centre) return false;
    const Place p(face->GetVertex(1)), q(face->GetVertex(2));
    if (p.IsOn() && q.IsOn()) return p.IsFollowedBy(q);
    if (p.IsOn()) return first;
    if (q.IsOn()) return !first;
    return true;
}

bool NoNonManifold::ValidFaces(const GTetFace* next, const GTetFace* previous, const TetraVertex*) {
    const Place shared(previous->GetVertex(2));
    if (!shared.IsOn()) return true;
    const Place before(previous->GetVertex(1)), after(next->GetVertex(2));
    return (before.IsOn() && before.IsFollowedBy(shared)) || (after.IsOn() && shared.IsFollowedBy(after));
}

bool NoNonManifold::ValidSelection(const std::vector<GTetFace*>& fan, const TetraVertex* v) {
    if (fan.empty()) return false;
    if (std::any_of(fan.begin(), fan.end(), [&](const GTetFace* face) { return face->GetVertex(0) != v; }))
        return false;
    const bool isOn = Place(v).IsOn();
    if (!ValidFace(fan.front(), v, false)) {
        const GEdge* const edge = Place(fan.front()->GetVertex(1)).block.Edge;
        if (!isOn || (edge && edge->Prev()->Vertex != v)) return false;
    }
    for (std::size_t i = 0; i + 1 < fan.size(); ++i)
        if (!ValidFaces(fan[i + 1], fan[i], v)) return false;
    if (!ValidFace(fan.back(), v, true)) {
        const GEdge* const edge = Place(fan.back()->GetVertex(2)).block.Edge;
        if (!isOn || (edge && edge->Next()->Vertex != v)) return false;
    }
    return CheckAllFree(fan);
}

bool AllowNonManifold::IsValidEndEdge(const GTetFace* face, unsigned i) {
    const TetraVertex* const a = face->GetVertex(static_cast<int>(i));
    const TetraVertex* const b = face->GetVertex(static_cast<int>(i + 1));
    const Place placeA(a), placeB(b);
    if (!placeA.IsOn() || !placeB.IsOn()) return false;
    if (placeA.block.Edge->IsHoleEdge() && placeB.block.Edge->IsHoleEdge() && placeA.block.Edge->Next()->Vertex == b)
        return true;
    return Data::Primitive::GContHole::FindEdgeConnectingVertices(b, a);
}

// ---- The search ----

template <class Policy>
TSurfaceExtractor<Policy>::TSurfaceExtractor(TetraVertex* centerVertex, const CurrentExtraction& candidates,
                                             bool forward, bool keepAxis)
    : startFace(forward ? candidates.outgoingFace : candidates.incomingFace),
      endFace(forward ? candidates.incomingFace : candidates.outgoingFace),
      centre(centerVertex),
      record(centerVertex->ExtractionBlock()),
      axis(centerVertex->AccumulatedNormal),
      extraction(&candidates),
      backIndex(forward ? 1 : 2),
      frontIndex(3 - backIndex),
      onSurface(record->Edge) {
    endVertex = endFace->GetVertex(backIndex);
    if (onSurface && !keepAxis) Data::Surface::FindSurface_internal::OrientNormal(*centre, axis);
    axis.Normalize();
    if (!forward) axis = -axis;
}

template <class Policy>
double TSurfaceExtractor<Policy>::AngleOf(const TetraVertex* v) const {
    return Math::Trigo::AnglePseudo3D(axis, endVertex->Position - centre->Position, v->Position - centre->Position,
                                      nullptr);
}

template <class Policy>
double TSurfaceExtractor<Policy>::ExtendSurfaceAroundVertex(std::vector<GTetFace*>& fan, Angles angles,
                                                            bool checkNormals) {
    const GTetFace* const last = fan.empty() ? startFace : fan.back();
    if (!HasTriangle(last) && !ValidateTriangle(last, angles.reached)) return 0.0;
    const double quality = record->FanQuality;
    const TetraVertex* const front = last->GetVertex(frontIndex);
    if (front == endVertex) return Closed;
    if (angles.candidate == 0.0) angles.candidate = AngleOf(front);
    angles.reached = angles.candidate;

    const auto candidates = backIndex == 1 ? extraction->GetFaces(front, centre) : extraction->GetFaces(centre, front);
    const std::size_t size = fan.size();
    double bestScore = 0.0, bestQuality = quality;
    std::vector<GTetFace*> bestFan;
    bool isAnyValid = false;
    for (GTetFace* const face : candidates) {
        const bool isAtBorder = onSurface && (face == endFace || last == startFace);
        if (!isAtBorder &&
            !(backIndex == 1 ? Policy::ValidFaces(face, last, centre) : Policy::ValidFaces(last, face, centre)))
            continue;
        if (checkNormals && !HasCompatibleNormals(front, last, face)) continue;
        isAnyValid = true;
        const TetraVertex* const next = face->GetVertex(frontIndex);
        angles.candidate = AngleOf(next);
        if (!(angles.candidate > angles.reached) && next != endVertex) continue;

        fan.push_back(face);
        const double score = ExtendSurfaceAroundVertex(fan, angles, checkNormals);
        if (score == Closed) return Closed;
        if (score > bestScore) {
            bestScore = score;
            bestFan = fan;
            bestQuality = record->FanQuality;
        }
        fan.resize(size);
        record->FanQuality = quality;
    }
    if (bestScore > 0.0) {
        fan = std::move(bestFan);
        record->FanQuality = bestQuality;
        return bestScore;
    }
    if (!candidates.empty() && !isAnyValid) return 0.0;

    // The fan ends here. That is fine on an edge where the surface can grow on later.
    const GTetFace* const end = fan.empty() ? startFace : fan.back();
    if (HasTriangle(end)) return 0.0;
    if (Policy::ValidFace(end, centre, backIndex == 1) && Policy::IsFreeEdge(centre, end->GetVertex(frontIndex)))
        return angles.reached;
    if (!fan.empty()) fan.pop_back();
    return 0.0;
}

template <class Policy>
bool TSurfaceExtractor<Policy>::ValidateTriangle(const GTetFace* face, double maximumAngle) {
    const TetraVertex* const corners[] = {face->GetVertex(1), face->GetVertex(2)};
    const TetraVertex* const ends[] = {startFace->GetVertex(backIndex), endFace->GetVertex(frontIndex)};
    GPointDouble middle;
    double squareRadius;
    Math::Extraction::Circle3Points3D(middle, squareRadius, face->GetVertex(0)->Position, corners[0]->Position,
                                      corners[1]->Position);
    squareRadius *= 0.99999999;  // vertices on the circle don't count
    for (const TetraVertex* const v : extraction->vertices) {
        if (!extraction->checksCircles) break;
        if (!((v->Position - middle).SquareLength() < squareRadius)) continue;
        if (v == corners[0] || v == corners[1] || v == ends[0] || v == ends[1]) continue;
        const double angle = AngleOf(v);
        if (angle >= maximumAngle || angle == 0.0) return false;
    }
    record->FanQuality = std::min(record->FanQuality, face->Quality);
    return true;
}

template <class Policy>
bool TSurfaceExtractor<Policy>::HasCompatibleNormals(const TetraVertex* front, const GTetFace* last,
                                                     const GTetFace* candidate) const {
    if (!record->IsOnLine || front->ExtractionBlock()->IsOnLine) return true;
    return Dot(last->GetNormal().Normalized(), candidate->GetNormal().Normalized()) >= SmoothCosine;
}

template <class Policy>
void TSurfaceExtractor<Policy>::Order(std::vector<GTetFace*>& fan) const {
    if (backIndex == 2) std::reverse(fan.begin(), fan.end());
}

template class TSurfaceExtractor<NoNonManifold>;
template class TSurfaceExtractor<AllowNonManifold>;

}  // namespace kyl::Algo::Reconstruction::FindSurface
