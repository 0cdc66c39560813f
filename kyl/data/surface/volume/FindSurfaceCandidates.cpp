// The candidates around one vertex: every face of the tetrahedra there, once, seen from the side where the vertex's
// normal points, if it is about as large and as flat as the surface around it and leaves the surface manifold.
#include <algorithm>
#include <array>
#include <bit>
#include <cassert>
#include <cmath>
#include <limits>

#include "kyl/data/primitive/tetra/GContTri.h"
#include "kyl/data/surface/volume/FindSurface_internal.h"
#include "kyl/data/surface/volume/TriangleMap.h"
#include "kyl/data/surface/volume/TSurfaceExtractor.h"
#include "kyl/math/Angles.h"
#include "kyl/math/Scalars_internal.h"

namespace kyl::Data::Surface::FindSurface_internal {

using Algo::Reconstruction::FindSurface::NoNonManifold;
using Primitive::GTetInfo;

namespace {

struct Level {
    double minWeight, freeLengthFactor, borderLengthFactor;
};
// For the levels of FindSurface.cpp, from strict to tolerant; the figures are empirical. The weight is that of
// ComputeNeighborWeight. The factors limit the length of new edges: at a vertex that starts a piece, in sides of its
// octree cell; at one on the border, in mean lengths of the edges that it has.
constexpr Level Levels[] = {
    {0.75, 1.25, 1.75}, {0.666, 1.25, 1.75}, {0.5, 1.5, 2.0}, {0.333, 1.75, 2.25}, {0.333, 2.0, 2.5}};

// The first fan of a piece has no neighbours to be measured by, so any size will do. Where a face of the surface is
// too long for it, it would close through the inside of the body, and the piece would grow on inside out. So until the
// last pass, the cosine of such a face must reach the least quality by itself.
constexpr unsigned LastStartingLevel = 2;

double SquareDistance(const TetraVertex* a, const TetraVertex* b) { return (a->Position - b->Position).SquareLength(); }

const GTetInfo& InfoOf(const GTetFace& f) { return f.Tetrah->Info[f.Face]; }
GContTri* TriangleBehind(const GTetrah& t, int face) {
    const GTetrah* const neighbour = t.Neighbor[face];
    return neighbour ? neighbour->GetContTri(t.Info[face].GetMatch()) : nullptr;
}
GContTri* TriangleBeside(const GEdge* e) { return e && e->Twin ? e->Twin->GetParentTriangle() : nullptr; }

// Calls visit(tetrahedron, face) once for each face at v that isn't given up, and whose other corners both may serve.
template <class MayServe, class Visit>
void ForEachFaceAround(const TetraVertex* v, MayServe mayServe, Visit visit) {
    const std::vector<GTetrah*>& tetras = *GetTetrasAroundVertex(v);
    for (const GTetrah* const t : tetras) __builtin_prefetch(t->Vertex);  // they lie anywhere in memory
    for (GTetrah* const t : tetras) {
        const unsigned centre = t->FindVertexIndex(v);
        assert(centre < 4);
        unsigned faces = 0xF & ~(1u << GTetrah::GetTriOppositeToVertex(centre));  // a bit for each
        for (unsigned k = 1; k < 4; ++k) {
            const unsigned corner = (centre + k) % 4;
            faces &= mayServe(t->Vertex[corner]) ? 0xF : 1u << GTetrah::GetTriOppositeToVertex(corner);
        }
        for (; faces != 0; faces &= faces - 1) {
            const int f = std::countr_zero(faces);
            const GTetrah* const neighbour = t->Neighbor[f];
            if (neighbour && neighbour->TableIndex < t->TableIndex) continue;  // it has its turn there
            if (t->Info[f].Has(GTetInfo::Excluded) && !t->GetContTri(f) && !TriangleBehind(*t, f)) continue;
            visit(t, f);
        }
    }
}

// Face f of a tetrahedron, or its other side when the normal points there. Starts at v.
GTetFace MakeOrientedFace(const TetraVertex* v, const GVector3& normal, GTetrah* t, int f) {
    const GVector3 n = t->GetNormal(f);
    const bool turn = Dot(normal, n) < 0.0 && t->Neighbor[f];
    const GVector3 turned = -n;
    GTetFace face(turn ? t->Neighbor[f] : t, turn ? t->Info[f].GetMatch() : f, 0, 0.0, turn ? &turned : &n);
    face.SetCenterVertex(v);
    return face;
}

// How well the other two corners of a face go with its first, from 0 to 1; the worse one counts. It is the product of
// two shares:
//
//   nearness  limit² / distance², and 1 within the limit
//   side      (1 + cosine between the scanning directions) / 2, plus 1 - |cosine of the corner's with the normal|
//
// The side only counts where both corners know their front. Its first term keeps the two faces of a thin wall apart.
// The second forgives a corner that was scanned at a grazing angle, whose direction says little about its side.
double ComputeNeighborWeight(const GTetFace& face, const PrepareTriangleParams& params) {
    const TetraVertex* const centre = face.GetVertex(0);
    double smallest = std::numeric_limits<double>::max();
    for (const TetraVertex* const v : {face.GetVertex(1), face.GetVertex(2)}) {
        double weight = 1.0;
        if (params.maxSquaredLength > 0.0) weight = std::min(1.0, params.maxSquaredLength / SquareDistance(centre, v));
        if (KnowsFront(*centre, params.normal) && KnowsFront(*v, params.normal)) {
            const GVector3 direction = v->GetCompressedNormal();
            const double sameSide = std::clamp(0.5 * (Dot(direction, params.scanDirection) + 1.0), 0.0, 1.0);
            const double facing = params.normal.equals(GVector3::NullVector)
                                      ? 1.0
                                      : std::clamp(std::abs(Dot(direction, params.normal)), 0.0, 1.0);
            weight *= std::clamp(1.0 - facing + sameSide, 0.0, 1.0);
        }
        smallest = std::min(smallest, weight);
    }
    return smallest;
}

// The tests that don't depend on the side from which the face is seen. They refuse most of those that lead into the
// middle of a body.
bool IsNear(const GTetFace& face, const PrepareTriangleParams& params) {
    if (params.maxSquaredLength > 0.0 && SquareDistance(face.GetVertex(1), face.GetVertex(2)) > params.maxSquaredLength)
        return false;
    return !(params.minWeight > ComputeNeighborWeight(face, params));
}

// For faces that are near. Gives the face its value and quality.
bool IsAcceptableFace(GTetFace& face, const PrepareTriangleParams& params) {
    const ExtractionOptions& options = *params.options;
    if (params.maxSquaredLength > 0.0 && SquareDistance(face.GetVertex(2), face.GetVertex(0)) > params.maxSquaredLength)
        return false;

    double cosine = 1.0;
    if (params.useNormal) {
        const GVector3 normal = face.GetNormal();
        const double squares = normal.SquareLength() * params.normal.SquareLength();
        cosine = squares > 0.0 ? Dot(normal, params.normal) / std::sqrt(squares) : 0.0;
    }
    if (options.normalsFromCells && options.level < LastStartingLevel && params.useNormal &&
        !Block(face.GetVertex(0)).Edge && cosine < options.minFaceQuality)
        return false;
    const double size = params.scale / face.FaceExcribedCircleRadius();
    face.Quality = std::min(1e38, options.combineScores(cosine, size));
    face.Value = options.lengthAsScale ? face.Quality : cosine;
    if (options.minFaceQuality > face.Quality && !params.normal.equals(GVector3::NullVector)) return false;

    return options.allowOnSurfaceVertices || (!FaceIsOnMesh(face) && NoNonManifold::CheckAllFree(&face));
}

GTetFace* AddTriangle(CurrentExtraction& extraction, const GContTri* triangle, const TetraVertex* centre) {
    if (!triangle || !triangle->Tetrah) return nullptr;
    auto face = std::make_unique<GTetFace>(triangle->GetFace());
    face->SetCenterVertex(centre);
    return extraction.AddFace(std::move(face));
}

}  // namespace

PrepareTriangleParams::PrepareTriangleParams(const ExtractionOptions& o) : options(&o) {
    const Level& level = Levels[std::min(o.level, 4u)];
    minWeight = level.minWeight;
    freeLengthFactor = level.freeLengthFactor;
    borderLengthFactor = level.borderLengthFactor;
}

void PrepareTriangleParams::CalculateParameters(const TetraVertex* v) {
    const BlocInfoExtrSfr1& block = Block(v);
    const GEdge* const e = block.Edge;
    scanDirection = v->GetCompressedNormal();
    normal = v->AccumulatedNormal;
    scale = 1e38;
    if (e) {
        if (!options->lengthAsScale) OrientNormal(*v, normal);
        // The mean over the corners of the triangles on both sides of the gap, v once.
        double count = -block.TriangleCount, sum = count * block.MeanRadius;
        for (const GContTri* const triangle : {TriangleBeside(e), TriangleBeside(e->Prev())}) {
            if (!triangle) continue;
            for (unsigned i = 0; i < 3; ++i) {
                const BlocInfoExtrSfr1& corner = Block(triangle->GetVertex(i));
                count += corner.TriangleCount;
                sum += corner.TriangleCount * corner.MeanRadius;
            }
        }
        scale = count != 0.0 ? sum / count : sum;
    } else if (options->lengthAsScale) {
        scale = std::sqrt(options->maxSquaredLength);
    }
    normal.Normalize();

    maxSquaredLength = options->maxSquaredLength;
    if (options->lengthAsScale || !options->limitLengthLocally || !(maxSquaredLength > 0.0)) return;
    const double limit = e ? borderLengthFactor * borderLengthFactor * e->GetAverageLength()
                           : freeLengthFactor * freeLengthFactor * v->VoxelSize * v->VoxelSize;
    if (limit != 0.0) maxSquaredLength = std::min(maxSquaredLength, limit);
}

CurrentExtraction PrepareTriangleList(const TetraVertex* v, const ExtractionOptions& options) {
    CurrentExtraction extraction;
    const GEdge* const e = Block(v).Edge;
    if (e && e->IsTriangleEdge()) return extraction;
    PrepareTriangleParams params(options);
    params.CalculateParameters(v);

    const auto any = [](const TetraVertex*) { return true; };
    ForEachFaceAround(v, any, [&](GTetrah* t, int f) {
        GTetFace face = MakeOrientedFace(v, params.normal, t, f);
        const GContTri* triangle = face.Tetrah->GetContTri(face.Face);
        if (!triangle) {
            triangle = TriangleBehind(*face.Tetrah, face.Face);
            if (triangle) {
                const GVector3 normal = face.GetNormal();
                face = GTetFace(face.Tetrah->Neighbor[face.Face], InfoOf(face).GetMatch(), 0, 0.0, &normal);
                face.SetCenterVertex(v);
            }
        }
        if (!e || !triangle) {
            if (IsNear(face, params) && IsAcceptableFace(face, params))
                extraction.AddFace(std::make_unique<GTetFace>(face));
            return;
        }
        const bool isOutgoing = triangle == TriangleBeside(e), isIncoming = triangle == TriangleBeside(e->Prev());
        if (!isOutgoing && !isIncoming) return;
        GTetFace* const boundary = extraction.AddFace(std::make_unique<GTetFace>(face));
        if (isOutgoing) extraction.outgoingFace = boundary;
        if (isIncoming) extraction.incomingFace = boundary;
    });
    return extraction;
}

CurrentExtraction PrepareTriangleList_New(const TetraVertex* v, const ExtractionOptions& options) {
    CurrentExtraction extraction;
    const BlocInfoExtrSfr1& block = Block(v);
    const GEdge* const e = block.Edge;
    if (e && e->IsTriangleEdge()) return extraction;
    PrepareTriangleParams params(options);
    params.CalculateParameters(v);

    const auto suitsLine = [&](const GTetFace& face) {
        if (!block.IsOnLine) return true;
        const double radius = face.FaceExcribedCircleRadius();
        return radius * radius <= 0.25 * options.maxSquaredLength &&
               !(Block(face.GetVertex(1)).IsOnLine && Block(face.GetVertex(2)).IsOnLine);
    };
    // Beyond this squared distance, nearness alone puts a corner below the least weight; 1.001 leaves doubtful cases to
    // the real test. That spares most faces the tests below.
    const double reach = params.maxSquaredLength > 0.0 ? 1.001 * params.maxSquaredLength / params.minWeight : NoLimit;
    const auto mayServe = [&](const TetraVertex* w) {
        return SquareDistance(v, w) <= reach && (options.allowOnSurfaceVertices || !VertexIsOnMeshAndNotOnBorder(w));
    };
    ForEachFaceAround(v, mayServe, [&](GTetrah* t, int f) {
        if (t->GetContTri(f) || TriangleBehind(*t, f)) return;
        if (!IsNear(GTetFace(t, f, v), params)) return;
        GTetFace face = MakeOrientedFace(v, params.normal, t, f);
        SelectOrientation(face);
        if (IsAcceptableFace(face, params) && (!options.triangleMap || options.triangleMap->ValidFace(&face)) &&
            suitsLine(face))
            extraction.AddFace(std::make_unique<GTetFace>(face));
    });
    if (e) {
        const GContTri *const outgoing = TriangleBeside(e), *const incoming = GetCorrespondingEndTriangle(e, &block);
        extraction.outgoingFace = AddTriangle(extraction, outgoing, v);
        extraction.incomingFace = incoming == outgoing ? extraction.outgoingFace : AddTriangle(extraction, incoming, v);
    }
    return extraction;
}

void SelectOrientation(GTetFace& face) {
    const std::array v = {face.GetVertex(0), face.GetVertex(1), face.GetVertex(2)};
    const auto runsFromTo = [](const TetraVertex* a, const TetraVertex* b) {
        const GEdge* const e = Block(b).Edge;
        return e && e->Prev()->Vertex == a;
    };
    const bool leaves = runsFromTo(v[0], v[2]), arrives = runsFromTo(v[1], v[0]);
    const bool turn = leaves && arrives   ? Dot(v[2]->Position - v[0]->Position, v[1]->Position - v[0]->Position) > 0.0
                      : leaves || arrives ? true
                                          : runsFromTo(v[2], v[1]);
    if (!turn || !face.Tetrah->Neighbor[face.Face]) return;
    face = face.OppositeFace();
    face.SetCenterVertex(v[0]);
}

// The triangle at which the gap that starts with e ends. Where several fans of triangles meet at the vertex, it is that
// of the fan which comes first when turning about the normal. The fan at which the gap began doesn't count.
GContTri* GetCorrespondingEndTriangle(const GEdge* e, const BlocInfoExtrSfr1* block) {
    if (block->HoleCount < 3) return TriangleBeside(e->Prev());
    const TetraVertex* const v = e->Vertex;
    const GVector3 start = e->Next()->Vertex->Position - v->Position;
    const GEdge* best = nullptr;
    double smallest = 4.0;  // a full turn, as a pseudo-angle
    for (const GEdge* hole = e;;) {
        const GEdge* const next = hole->TurnNextHole();
        if (!next || next == e) break;
        const double angle = Math::Trigo::AnglePseudo3D(v->AccumulatedNormal, start,
                                                        hole->Prev()->Vertex->Position - v->Position, nullptr);
        if (angle < smallest) {
            smallest = angle;
            best = hole->Prev();
        }
        hole = next;
    }
    return TriangleBeside(best ? best : e->Prev());
}

}  // namespace kyl::Data::Surface::FindSurface_internal
