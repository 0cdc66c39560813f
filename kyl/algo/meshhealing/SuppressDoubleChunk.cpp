// Doubles of both kinds have the same bounding box, within the accuracy. So a hash table of the boxes' centres finds
// the few pairs that are worth comparing.
#include "kyl/algo/meshhealing/SuppressDoubleChunk.h"

#include <algorithm>
#include <cmath>
#include <map>
#include <utility>
#include <vector>

#include "kyl/algo/meshhealing/Healing_internal.h"
#include "kyl/algo/meshhealing/HealingLabels.h"
#include "kyl/algo/meshhealing/MeshTriangleAnalysis.h"
#include "kyl/data/primitive/GBBox.h"
#include "kyl/data/surface/TriangleLinks_internal.h"
#include "kyl/foundation/Algorithm.h"
#include "kyl/math/AccuracyWithin.h"
#include "kyl/partition/PointCells_internal.h"
#include "kyl/platform/Progress.h"
#include "kyl/platform/table/DisjointSets.h"

namespace kyl::Algo::MeshHealing::Details {

using ExitCode = SuppressDoubleChunk::ExitCode;

namespace {

constexpr double AreaTolerance = 0.01;  // of the earlier chunk's area

struct Chunk {
    std::uint32_t id = 0;
    std::vector<const Triangle*> triangles;
    GBBox box;
    double area = 0.0;
    bool isRemoved = false;
    Chunk* lastDouble = nullptr;
};

// By ascending id.
std::vector<Chunk> GatherChunks(const Mesh& mesh) {
    std::map<std::uint32_t, Chunk> byId;
    for (const Triangle* const t : mesh.GetTriangles()) {
        Chunk& chunk = byId[GetHealingEd(t)->ChunkId];
        chunk.triangles.push_back(t);
        chunk.area += t->GetArea();
        for (const MeshVertex* const v : t->Vertex) chunk.box.Update(v->Position);
    }
    std::vector<Chunk> chunks;
    for (auto& [id, chunk] : byId) {
        chunk.id = id;
        chunks.push_back(std::move(chunk));
    }
    return chunks;
}

using Vertices = std::vector<const MeshVertex*>;

Vertices VerticesOf(const Chunk& chunk) {
    Vertices vertices;
    for (const Triangle* const t : chunk.triangles) vertices.insert(vertices.end(), t->Vertex, t->Vertex + 3);
    std::ranges::sort(vertices, {}, &MeshVertex::TableIndex);
    vertices.erase(std::unique(vertices.begin(), vertices.end()), vertices.end());
    return vertices;
}

// The vertices are sorted along a direction, so that each triangle only meets those of its own slice.
bool Covers(const Chunk& chunk, Vertices vertices, double accuracy) {
    const GVector3 direction(0.48, 0.6, 0.64);  // of length 1, and across no plane that models are drawn in
    const auto along = [&](const MeshVertex* v) { return Dot(v->Position - chunk.box.GetLowerPt(), direction); };
    std::ranges::sort(vertices, {}, along);

    std::vector<bool> isCovered(vertices.size());
    for (const Triangle* const t : chunk.triangles) {
        const auto [low, high] = std::minmax({along(t->Vertex[0]), along(t->Vertex[1]), along(t->Vertex[2])});
        auto i = std::size_t(std::ranges::lower_bound(vertices, low - accuracy, {}, along) - vertices.begin());
        for (; i < vertices.size() && along(vertices[i]) <= high + accuracy; ++i) {
            if (isCovered[i]) continue;
            signed char where = Triangle::Location::Inside;
            GVector3 normal;
            const double square = t->SquareDistPtTri(vertices[i]->Position, where, normal, accuracy * accuracy);
            isCovered[i] = square <= accuracy * accuracy;
        }
    }
    return std::ranges::count(isCovered, true) == std::ssize(isCovered);
}

bool AreDoubles(const Chunk& earlier, const Chunk& later, double accuracy) {
    if ((earlier.box.GetLowerPt() - later.box.GetLowerPt()).MaxAbs() > accuracy ||
        (earlier.box.GetUpperPt() - later.box.GetUpperPt()).MaxAbs() > accuracy ||
        std::abs(earlier.area - later.area) > AreaTolerance * earlier.area)
        return false;
    const Vertices ofEarlier = VerticesOf(earlier), ofLater = VerticesOf(later);
    return ofEarlier == ofLater || (Covers(earlier, ofLater, accuracy) && Covers(later, ofEarlier, accuracy));
}

void MarkDoubles(std::vector<Chunk>& chunks, double accuracy, bool removeBoth, Thermometer* progress) {
    General::ThermProgress steps(progress, double(chunks.size()));
    Partition::PointCells centers(chunks.size(), 2.0 * accuracy);
    for (std::uint32_t i = 0; i < chunks.size(); ++i) {
        steps.Progress(1, ProgressMode::Increment);
        Chunk& later = chunks[i];
        centers.ForEachNear(later.box.GetCenter(), [&](std::uint32_t earlier) {
            const bool isSettled = later.isRemoved && (!removeBoth || chunks[earlier].isRemoved);
            if (isSettled || !AreDoubles(chunks[earlier], later, accuracy)) return;
            later.isRemoved = true;
            chunks[earlier].isRemoved |= removeBoth;
            chunks[earlier].lastDouble = &later;
        });
        centers.Add(i, later.box.GetCenter());
    }
}

// A fold is a chunk and its double that hang together by an edge. The one that is left stands on a surface that goes on
// without it: at each of its edges there are two other triangles, or none since its double went. Surfaces that only
// touch or cross there both go on, and keep theirs. They may have several chunks in common, which are judged together.
void MarkFolds(Mesh& mesh, std::vector<Chunk>& chunks) {
    if (std::ranges::none_of(chunks, &Chunk::lastDouble)) return;
    std::vector<std::uint32_t> chunkOf(mesh.GetTriangleCount());
    for (std::uint32_t i = 0; i < chunks.size(); ++i)
        for (const Triangle* const t : chunks[i].triangles) chunkOf[t->TableIndex] = i;

    enum : unsigned {
        StandsOnOthers = 1,  // has an edge with two others
        HangsTogether = 2,   // has an edge with its double only
        IsPartOfOthers = 4,  // has any other edge
        IsLinked = 8,        // has an edge where all that comes from without goes on into it or its double
        IsInPieces = 16,     // is judged together with other chunks
    };
    std::vector<unsigned> findings(chunks.size());
    Collection::DisjointSets patchOf(chunks.size());
    const auto hadDouble = [&](std::uint32_t i) { return chunks[i].lastDouble && !chunks[i].isRemoved; };
    EdgeTable(mesh).ForEachEdge([&](std::uint32_t, EdgeTable::Sides sides) {
        if (std::ranges::none_of(sides, [&](const EdgeTable::Side& side) { return hadDouble(chunkOf[side.Owner]); }))
            return;
        std::vector<std::uint32_t> left;
        for (const EdgeTable::Side& side : sides)
            if (const std::uint32_t i = chunkOf[side.Owner]; !chunks[i].isRemoved) left.push_back(i);
        const auto others = std::ranges::partition(left, hadDouble);
        const bool areTwoSurfaces = left.size() == others.size() + 2 && sides.size() == left.size() + 2;
        if (areTwoSurfaces && others.size() % 2 == 0) return patchOf.unite_lock_free(left[0], left[1]);
        const auto isOther = [&](std::uint32_t t) { return std::ranges::count(others, chunkOf[t]) > 0; };
        const auto goesOn = [&](const EdgeTable::Side& side) {  // from without into what is there twice
            const Triangle* const next = mesh.GetTriangle(side.Owner).Neighbor[side.Edge];
            return !isOther(side.Owner) || (next && !isOther(next->TableIndex));
        };
        const bool areLinked = std::ranges::all_of(sides, goesOn);
        for (const EdgeTable::Side& side : sides) {
            const std::uint32_t i = chunkOf[side.Owner];
            const auto own = std::ranges::count(left, i), rest = std::ssize(left) - own;
            if (!hadDouble(i) || (own == 2 && rest == 0)) continue;  // the latter is within the chunk
            findings[i] |= own == 1 && rest == 2                       ? StandsOnOthers
                           : own == 1 && rest == 0 && sides.size() > 1 ? HangsTogether
                                                                       : IsPartOfOthers;
            if (areLinked) findings[i] |= IsLinked;
        }
    });
    for (std::uint32_t i = 0; i < chunks.size(); ++i)
        if (const std::uint32_t patch = patchOf.find(i); patch != i) findings[patch] |= findings[i] | IsInPieces;
    for (std::uint32_t i = 0; i < chunks.size(); ++i) {
        const unsigned found = findings[patchOf.find(i)], atEdges = found & ~(IsLinked | IsInPieces);
        const bool isInPieces = found & IsInPieces;
        if (atEdges == (StandsOnOthers | HangsTogether) && !isInPieces) chunks[i].isRemoved = true;  // a fold
        // Of two surfaces that touch, both keep theirs. A sheet that is there twice, and ends on another one all
        // around, looks alike but for the links.
        if (!hadDouble(i) || atEdges != StandsOnOthers || (isInPieces && !(found & IsLinked))) continue;
        chunks[i].lastDouble->isRemoved = false;
        for (const Triangle* const t : chunks[i].triangles)  // what is linked back to back would go as a fold
            for (int k = 0; k < 3; ++k)
                if (t->Neighbor[k] && &chunks[chunkOf[t->Neighbor[k]->TableIndex]] == chunks[i].lastDouble)
                    Data::Surface::CutLink(mesh.GetTriangle(t->TableIndex), k);
    }
}

Result<SuppressDoubleChunk::Output, ExitCode> Run(const SuppressDoubleChunk::Input& iParam) {
    if (iParam.Mesh->IsEmpty()) return {{}, ExitCode::EmptyMesh};
    ProgressStages progress(iParam.ProgressBar, {0.1, 0.4, 0.5});

    Mesh mesh = iParam.Mesh->Clone();
    Thermometer* const analysing = progress.Next();
    if (!mesh.IsExtraDataDefinedOnAllTriangles(GetHealingTypeId())) {
        MeshTriangleAnalysis::InOut inOut{&mesh};
        const auto analysed =
            MeshTriangleAnalysis::Compute({0.0, false, MeshTriangleAnalysis::Analysis::AllChunks, analysing}, inOut);
        if (analysed != MeshTriangleAnalysis::ExitCode::Success) return {{}, ExitCode::Error};
    }
    std::vector<Chunk> chunks = GatherChunks(mesh);
    const GBBox box = mesh.ComputeBoundingBox();
    const double accuracy = Math::Utility::AccuracyWithin(box.GetMaxDimension(), box.GetUpperPt());
    MarkDoubles(chunks, accuracy, iParam.RemoveBothChunks, progress.Next());
    MarkFolds(mesh, chunks);

    progress.Next();
    std::vector<unsigned> removed;
    for (const Chunk& chunk : chunks)
        if (chunk.isRemoved)
            for (const Triangle* const t : chunk.triangles) removed.push_back(t->TableIndex);
    DeleteWithVertices(mesh, removed);
    TidyUp(mesh, iParam.ProgressBar);
    return {{mesh}, ExitCode::Success};
}

}  // namespace

Result<SuppressDoubleChunk::Output, ExitCode> SuppressDoubleChunk::Compute(const Input& iParam) {
    return RunAlgorithm(ExitCode::Error, Run, iParam);
}

}  // namespace kyl::Algo::MeshHealing::Details
