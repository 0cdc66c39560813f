// A straight walk. Inside of a tetrahedron, the segment is tried against the three faces that it didn't come through.
// At a vertex, it is tried against the far faces of all tetrahedra around. No tetrahedron is entered twice, so the walk
// ends whatever rounding does.
#include "kyl/algo/intersection/IntersectionTetraLine.h"

#include <algorithm>

#include "kyl/algo/reconstruction/hole/PolyVolumeFillHoleHelpers.h"
#include "kyl/data/primitive/Triangle.h"
#include "kyl/data/surface/volume/GPolyVolum.h"
#include "kyl/data/surface/volume/TriangleInsertionHelpers_internal.h"
#include "kyl/foundation/Algorithm.h"

namespace kyl::Algo::Intersection {

using Reconstruction::TriangleInsertionHelpers::HasVertex;

namespace IntersectionTetraLineHelpers {
namespace {

constexpr auto WalkMark = Data::Primitive::GTetInfo::InCavity;  // no vertex is inserted during a walk

bool IsMarked(const GTetrah& t) { return t.Info[0].Has(WalkMark); }

int FaceOppositeTo(const GTetrah& t, const TetraVertex* v) {
    return int(GTetrah::GetTriOppositeToVertex(t.FindVertexIndex(v)));
}

// Projects p along the direction onto face f. Corners are tested before edges, since a crossing at
// a corner has a vanishing weight too and would be dropped as one on an edge. A crossing behind p,
// or at p itself, doesn't count; nor does one that is not a number, because the comparison is
// negated.
IntersectionType CrossFace(const GTetrah& t, int f, const GPointDouble& p, const GVector3& direction) {
    MeshVertex a(t.GetVertex2(f, 0)->Position), b(t.GetVertex2(f, 1)->Position), c(t.GetVertex2(f, 2)->Position);
    GPointDouble crossing;
    double weights[3] = {};
    const int location = Triangle(&a, &b, &c).ProjPtTri(p, &direction, crossing, weights);
    if (location == Triangle::Location::Nowhere || !(Dot(crossing - p, direction) > 0.0)) return IntersectionType::None;
    if (HasVertex(GTetFace(const_cast<GTetrah*>(&t), f), crossing)) return IntersectionType::Vertex;
    const bool isOnEdge = std::ranges::min(weights) < Math::Utility::EPSIL_DBLE;
    return location == Triangle::Location::Inside && !isOnEdge ? IntersectionType::Face : IntersectionType::None;
}

// The corner of a face that lies most nearly in a direction from p.
const TetraVertex* CornerAhead(const GTetFace& face, const GPointDouble& p, const GVector3& direction) {
    // The vectors are normalized so that the angle decides and not the distance. Otherwise a
    // corner 10 away with a cosine of 0.5 would give 5 and beat one straight ahead at distance 1.
    return std::ranges::max({face.GetVertex(0), face.GetVertex(1), face.GetVertex(2)}, {},
                            [&](const TetraVertex* v) { return Dot((v->Position - p).Normalized(), direction); });
}

}  // namespace

void ClearWalkMarks(const std::vector<GTetrah*>& tetras) {
    for (GTetrah* const t : tetras) t->Info[0].Set(WalkMark, false);
}

IntersectionType ComputeIntersectionTetrahEdgeFace(const GTetFace& entry, const GPointDouble& p,
                                                   const GVector3& direction, GTetFace& exit) {
    exit = GTetFace(nullptr, NoFace);
    if (IsMarked(*entry.Tetrah)) return IntersectionType::None;
    for (int f = 0; f < 4; ++f) {
        // NoFace is -1 and equals no f, so a walk that starts inside tries all four faces.
        const auto type = f == entry.Face ? IntersectionType::None : CrossFace(*entry.Tetrah, f, p, direction);
        if (type == IntersectionType::None) continue;
        exit = GTetFace(entry.Tetrah, type == IntersectionType::Face ? f : NoFace);
        return type;
    }
    return IntersectionType::None;
}

// The three faces at v hold the start of the ray, so just the opposite one can be its exit. A
// vertex that isn't in this tetrahedron gives None before its index is looked up.
IntersectionType ComputeIntersectionTetrahEdgeVertex(const GTetrah& t, const TetraVertex* v, const GVector3& direction,
                                                     int& face) {
    face = NoFace;
    if (IsMarked(t) || !v->Tetrah || !HasVertex(&t, v->Position)) return IntersectionType::None;
    face = FaceOppositeTo(t, v);
    return CrossFace(t, face, v->Position, direction);
}

bool VisitTetraAroundVertex(const TetraVertex* v, const GVector3& direction, GTetFace& found, IntersectionType& type) {
    found = GTetFace(nullptr, NoFace);
    type = IntersectionType::None;
    std::vector<GTetrah*> around;
    GTetrah::TetraAroundVrtx(v, around);
    int ways = 0;
    const TetraVertex* lastCorner = nullptr;
    const Reconstruction::TriangleInsertionHelpers::LineSides line(v->Position, direction,
                                                                   10.0 * Math::Utility::s_AbsoluteAccuracy);
    for (GTetrah* const t : around) {
        const int away = FaceOppositeTo(*t, v);
        // Tetrahedra whose far face lies wholly beside the line are passed over before the ray is
        // projected.
        if (line.IsBeside({t->GetVertex2(away, 0), t->GetVertex2(away, 1), t->GetVertex2(away, 2)})) continue;
        int f = NoFace;
        const IntersectionType crossing = ComputeIntersectionTetrahEdgeVertex(*t, v, direction, f);
        if (crossing == IntersectionType::None) continue;
        found = GTetFace(t, f);
        type = crossing;
        const TetraVertex* const corner =
            type == IntersectionType::Vertex ? CornerAhead(found, v->Position, direction) : nullptr;
        // A ray along an edge meets the same far corner from the tetrahedra around that edge, so
        // five of them in a row still make one way. Two crossed faces make two ways, and the
        // result is false.
        if (!corner || corner != lastCorner) ++ways;  // all tetrahedra around an edge lead to the same corner
        lastCorner = corner;
    }
    return ways == 1;
}

// Each round makes one step, from a vertex or through a face, then lists and marks the tetrahedron
// it came to. The test is asked before a step, so an accepted tetrahedron is the last one listed;
// if the test accepts the first one already, the list is empty. A tetrahedron from which there is
// no way on can be listed too, so a caller has to check the last one itself.
std::vector<GTetrah*> WalkOnTetra(GPointDouble p, const GPointDouble& end, const GTetFace& startFace,
                                  const std::function<bool(GTetrah*)>& stop) {
    const GVector3 direction = (end - p).Normalized();
    std::vector<GTetrah*> met;
    GTetrah* here = startFace.Tetrah;
    // The walk stands at a vertex, or leaves "here" by a face; or, with neither, it starts inside.
    const TetraVertex* vertex = here && startFace.Face != NoFace ? here->Vertex[(startFace.Face + 3) % 4] : nullptr;
    GTetFace exit(here, NoFace);
    for (IntersectionType type = IntersectionType::Face; here && type != IntersectionType::None && !stop(here);) {
        if (vertex) {
            // The ray starts afresh at the vertex, but keeps the direction of the whole way.
            p = vertex->Position;
            if (!VisitTetraAroundVertex(vertex, direction, exit, type)) break;
            here = exit.Tetrah;
            vertex = type == IntersectionType::Vertex ? CornerAhead(exit, p, direction) : nullptr;
        } else {
            // A copy, because the call below overwrites exit. After a face crossing, the neighbour
            // is entered by the same face, seen from its side.
            const GTetFace entry = exit.Face == NoFace ? exit : exit.OppositeFace();
            here = entry.Tetrah;
            // Without a neighbour, the way leads out of the tetrahedrization. A marked tetrahedron
            // would be listed a second time.
            if (!here || IsMarked(*here)) break;
            type = ComputeIntersectionTetrahEdgeFace(entry, p, direction, exit);
            // A ray that came in through a face can only meet the corner opposite to it, number
            // (face + 3) % 4: 3 for face 0, 0 for face 1. Without an entry face, the corner most
            // nearly in the direction is taken.
            if (type == IntersectionType::Vertex)
                vertex = entry.Face != NoFace ? here->Vertex[(entry.Face + 3) % 4]
                                              : std::ranges::max(here->Vertex, {}, [&](const TetraVertex* v) {
                                                    return Dot((v->Position - p).Normalized(), direction);
                                                });
        }
        met.push_back(here);
        here->Info[0].Set(WalkMark);
    }
    return met;
}

}  // namespace IntersectionTetraLineHelpers

namespace {

using namespace IntersectionTetraLineHelpers;
using ExitCode = IntersectionTetraLine::ExitCode;

Result<IntersectionTetraLine::Output, ExitCode> Run(const IntersectionTetraLine::Input& iParam) {
    const TetraVertex *const start = iParam.Edge.first, *const end = iParam.Edge.second;
    if (iParam.Tetrahedrization.Tetras.empty()) return {{}, ExitCode::EmptyTetrahedrization};
    if (start->Position.IsEqual(end->Position)) return {{}, ExitCode::DegenerateEdge};
    // This also keeps the walk from stopping before its first step: without such an edge, the
    // start's tetrahedron doesn't have the end.
    if (Reconstruction::PolyVolumeFillHoleHelpers::EdgeExistsInTetrahedrization(iParam.Edge, iParam.Tetrahedrization))
        return {{}, ExitCode::EdgeExists};
    if (!start->Tetrah) return {{}, ExitCode::WalkFailed};

    const auto hasEnd = [end](const GTetrah* t) { return HasVertex(t, end); };
    // It doesn't matter which of the tetrahedra around the start is given: its face opposite to
    // the start tells the walk the vertex, and VisitTetraAroundVertex then finds the tetrahedron
    // that the ray enters.
    std::vector<GTetrah*> met =
        WalkOnTetra(start->Position, end->Position, {start->Tetrah, FaceOppositeTo(*start->Tetrah, start)}, hasEnd);
    // Cleared before the result is judged, so that a failed walk leaves no marks either; they
    // would block later walks.
    ClearWalkMarks(met);
    // The walk also ends when there is no way on, so the last tetrahedron must be seen to have the
    // end.
    if (met.empty() || !hasEnd(met.back())) return {{}, ExitCode::WalkFailed};
    return {{std::move(met)}, ExitCode::Success};
}

}  // namespace

Result<IntersectionTetraLine::Output, ExitCode> IntersectionTetraLine::Compute(const Input& iParam) {
    return RunAlgorithm(ExitCode::ExceptionCaught, Run, iParam);
}

}  // namespace kyl::Algo::Intersection
