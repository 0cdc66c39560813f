// The work at one vertex of the advancing front: gather the candidate faces, choose a fan of them, and put it on the
// surface.
//
// A vertex that isn't on the surface yet starts a piece: each candidate is tried as the first face, the best one first.
// At a vertex on the border, the fan leads from the triangle on one side of the gap to that on the other. A fan's score
// is the pseudo-angle that it covers, its quality that of its worst face.
//
// A poor fan isn't built at once where there is still a choice. It is kept with its vertex, which goes back among the
// seeds with that quality. When its turn comes again the fan is checked, since better ones may have taken its place.
#include <algorithm>
#include <cassert>

#include "kyl/data/primitive/tetra/GContTri.h"
#include "kyl/data/surface/volume/FindSurface_internal.h"
#include "kyl/data/surface/volume/GPolyCont.h"
#include "kyl/data/surface/volume/PolyVolumeTriangleInserter.h"
#include "kyl/data/surface/volume/Tetrahedrisation.h"
#include "kyl/data/surface/volume/TSurfaceExtractor.h"

namespace kyl::Data::Surface {

using namespace FindSurface_internal;
namespace Tetrahedrisation = Algo::Reconstruction::Tetrahedrisation;
using Algo::Reconstruction::FindSurface::NoNonManifold;
using Algo::Reconstruction::FindSurface::TSurfaceExtractor;
using Primitive::GContElmChn;
using Primitive::GTetInfo;

namespace {

constexpr double First = 1e38;                // the fan quality of a vertex that is handled next
constexpr double GoodQuality = double(0.8f);  // fans above it needn't wait
constexpr double Closed = 4.0;                // the score of a fan without a gap: a full turn

std::vector<GTetFace*> Borrow(const std::vector<std::unique_ptr<GTetFace>>& faces) {
    std::vector<GTetFace*> borrowed;
    for (const auto& face : faces) borrowed.push_back(face.get());
    return borrowed;
}

// The fan that fills the gap at a vertex on the border: clockwise, too, if the other way round doesn't close it. Leaves
// its quality with the vertex.
TriangleFan FillGap(TetraVertex* v, const CurrentExtraction& extraction, bool completeFansOnly) {
    const auto search = [&](bool forward) {
        TSurfaceExtractor<NoNonManifold> extractor(v, extraction, forward, false);
        TriangleFan fan;
        fan.score = extractor.ExtendSurfaceAroundVertex(fan.faces, {}, false);
        extractor.Order(fan.faces);
        return fan;
    };
    TriangleFan fan = search(true);
    if (completeFansOnly || fan.score == Closed) return fan;
    const double quality = Block(v).FanQuality;
    Block(v).FanQuality = First;
    TriangleFan other = search(false);
    if (other.score > fan.score) return other;
    Block(v).FanQuality = quality;
    return fan;
}

// Moves the faces of a fan from the extraction to its vertex, where they wait.
void Keep(const std::vector<GTetFace*>& fan, CurrentExtraction& extraction, BlocInfoExtrSfr1& block) {
    block.ClearListAround();
    for (const GTetFace* const face : fan) {
        const auto found = std::find_if(extraction.faces.begin(), extraction.faces.end(),
                                        [&](const auto& candidate) { return candidate.get() == face; });
        assert(found != extraction.faces.end());  // a fan consists of candidates, each once
        block.GetAround().Faces.push_back(std::move(*found));
        extraction.faces.erase(found);
    }
}

// Removes the edges that pierce the triangle which would close the gap. False without one.
bool RemoveCrossingEdges(GPolyVolum& volume, const CurrentExtraction& extraction) {
    if (!extraction.incomingFace || !extraction.outgoingFace) return false;
    const auto edges =
        Tetrahedrisation::FindIntersectingEdges(volume, {extraction.incomingFace, extraction.outgoingFace});
    for (const Tetrahedrisation::TetraEdge& edge : edges) {
        Algo::Reconstruction::PolyVolumeTriangleInserter inserter(volume);
        Tetrahedrisation::RemoveEdge(edge.first, edge.second, inserter);
        inserter.CleanUpCrossedFaces();
    }
    return !edges.empty();
}

// What is left to do when the work at v is over. When v is closed now, no face there will ever be needed, and vertices
// that had no fan may find one without them.
void ReleaseCandidates(TetraVertex* v, const CurrentExtraction& extraction, SeedSet& seeds) {
    if (Block(v).Edge && Block(v).HoleCount == 0) {
        for (const auto& face : extraction.faces) {
            GTetrah* const t = face->Tetrah;
            const int f = face->Face;
            if (t->GetContTri(f)) continue;
            t->Info[f].Set(GTetInfo::Excluded);
            if (t->Neighbor[f]) t->Neighbor[f]->Info[t->Info[f].GetMatch()].Set(GTetInfo::Excluded);
            for (TetraVertex* const w : {face->GetVertex(1), face->GetVertex(2)}) {
                if (!Block(w).IsProcessed || Block(w).FanQuality != 0.0) continue;
                Block(w).FanQuality = Requeued;
                seeds.insert(w);
            }
        }
    }
    const auto forget = [&](TetraVertex* w) {
        if (!VertexIsOnMeshAndNotOnBorder(w)) return;
        Block(w).Clear();
        seeds.erase(w);
        Block(w).FanQuality = 0.0;
    };
    for (TetraVertex* const w : extraction.vertices) forget(w);
    forget(v);
}

}  // namespace

TriangleFan FindSurface_internal::ExtractFree(TetraVertex* v, CurrentExtraction& extraction) {
    std::stable_sort(extraction.faces.begin(), extraction.faces.end(),
                     [](const auto& a, const auto& b) { return GTetFace::Compare(*a, *b); });
    TriangleFan best;
    for (const auto& face : extraction.faces) {
        if (!NoNonManifold::ValidFace(face.get(), v, true) || !NoNonManifold::ValidFace(face.get(), v, false)) continue;
        extraction.incomingFace = extraction.outgoingFace = face.get();
        TSurfaceExtractor<NoNonManifold> extractor(v, extraction, true, false);
        std::vector<GTetFace*> fan = {face.get()};
        const double score = extractor.ExtendSurfaceAroundVertex(fan, {}, false);
        if (score > best.score) best = {std::move(fan), score};
        if (score == Closed) break;
    }
    return best;
}

bool FindSurface_internal::VerifyOldExtraction(const TetraVertex* v, const std::vector<TetraVertex*>& vertices) {
    BlocInfoExtrSfr1& block = Block(v);
    if (!NoNonManifold::ValidSelection(Borrow(block.GetAround().Faces), v)) return false;
    const auto isThere = [&](const TetraVertex* w) {
        return w == v || std::find(vertices.begin(), vertices.end(), w) != vertices.end();
    };
    if (!std::all_of(block.GetAround().Faces.begin(), block.GetAround().Faces.end(), [&](const auto& face) {
            return isThere(face->GetVertex(0)) && isThere(face->GetVertex(1)) && isThere(face->GetVertex(2));
        }))
        DeleteListAroundAndReinitPoint(&block);
    return true;
}

void FindSurface_internal::DeleteListAroundAndReinitPoint(BlocInfoExtrSfr1* block) {
    block->ClearListAround();
    block->FanQuality = Requeued;
}

void FindSurface_internal::RemovePoint(SeedSet& seeds, TetraVertex* first) {
    seeds.erase(first);
    Block(first).FanQuality = 0.0;
    Block(first).ClearListAround();
}

template <GPolyCont::Version version>
int GPolyCont::Extract(TetraVertex* v, SeedSet& seeds, const ExtractionOptions& options) {
    BlocInfoExtrSfr1& block = Block(v);
    const bool isFree = !block.Edge;
    seeds.erase(v);
    if (block.FanQuality == 0.0) block.FanQuality = First;
    if (isFree != (block.HoleCount == 0)) {  // closed
        block.FanQuality = 0.0;
        return Growth::None;
    }

    const auto gather = version == Version::New ? PrepareTriangleList_New : PrepareTriangleList;
    CurrentExtraction extraction = gather(v, options);
    bool commitNow = false;
    if (version == Version::New && volume && !Tetrahedrisation::HasContinuation(v, extraction)) {
        const bool isRepaired = RemoveCrossingEdges(*volume, extraction);
        extraction = gather(v, options);
        commitNow = isRepaired && !Tetrahedrisation::HasContinuation(v, extraction);
    }

    TriangleFan fan;
    if (isFree) {
        fan = ExtractFree(v, extraction);
        if (fan.score < Math::Utility::s_AbsoluteAccuracy) fan.faces.clear();
        commitNow = true;
    } else {
        if (block.HasFacesAround() && !VerifyOldExtraction(v, extraction.vertices)) {
            DeleteListAroundAndReinitPoint(&block);
            commitNow = true;
        }
        if (block.HasFacesAround()) {
            fan.faces = Borrow(block.GetAround().Faces);
            std::move(block.GetAround().Faces.begin(), block.GetAround().Faces.end(),
                      std::back_inserter(extraction.faces));
            block.ClearListAround();
            fan.score = Closed;
            commitNow = true;
        } else {
            if (!extraction.outgoingFace) {
                block.FanQuality = 0.0;
                ReleaseCandidates(v, extraction, seeds);
                return Growth::None;
            }
            if (extraction.incomingFace) fan = FillGap(v, extraction, options.completeFansOnly);
            // A hole of three edges can be closed in one way only; GetSize stops counting at 4.
            const bool canWait = block.HoleCount == 1 && static_cast<GContElmChn*>(block.Edge)->GetSize(4) == 4;
            if (!canWait || block.FanQuality > GoodQuality) commitNow = true;
        }
    }
    if (options.completeFansOnly && fan.score != Closed) fan.faces.clear();

    int result = Growth::None;
    if (fan.faces.empty() || commitNow) {
        if (!isFree && commitNow) OrientNormal(*v, v->AccumulatedNormal);
        if (commitNow) v->AccumulatedNormal.Normalize();
        result = BuildTrianglesAroundVertex(v, seeds, fan.faces);
        seeds.erase(v);
        block.FanQuality = 0.0;
    } else {
        Keep(fan.faces, extraction, block);
        seeds.insert(v);
        result = Growth::Closed;
    }
    ReleaseCandidates(v, extraction, seeds);
    return result;
}

int GPolyCont::ExtractSurface(TetraVertex* v, SeedSet& seeds, const ExtractionOptions& options) {
    return Extract<Version::Old>(v, seeds, options);
}
int GPolyCont::ExtractSurface_New(TetraVertex* v, SeedSet& seeds, const ExtractionOptions& options) {
    return Extract<Version::New>(v, seeds, options);
}

}  // namespace kyl::Data::Surface
