// Doubles of both kinds have the same bounding box, within the accuracy. So a hash table of the boxes' centres finds
// the few pairs that are worth comparing.
#include "kyl/algo/meshhealing/SuppressDoubleChunk.h"

#include <algorithm>
#include <cmath>
#include <map>
#include <set>
#include <utility>
#include <vector>

#include "kyl/algo/meshhealing/Healing_internal.h"
#include "kyl/algo/meshhealing/HealingLabels.h"
#include "kyl/algo/meshhealing/MeshTriangleAnalysis.h"
#include "kyl/foundation/Algorithm.h"
#include "kyl/partition/PointCells_internal.h"
#include "kyl/platform/Progress.h"

namespace kyl::Algo::MeshHealing::Details {

using ExitCode = SuppressDoubleChunk::ExitCode;
using Math::Utility::s_AbsoluteAccuracy;
using Math::Utility::s_AbsoluteAccuracySquare;

namespace {

constexpr double AreaTolerance = 0.01;  // of the earlier chunk's area

struct Chunk {
    std::uint32_t id = 0;
    std::vector<const Triangle*> triangles;
    GBBox box;
    double area = 0.0;
    bool isRemoved = false;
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

// The pairs of chunks, the smaller id first, that hang together by an edge. Where they lie on each other, the sheet is
// folded, and without one of them it would be open. Copies that face the same way only have the edge in common.
using Joints = std::set<std::pair<std::uint32_t, std::uint32_t>>;

Joints FindJoints(const Mesh& mesh) {
    Joints joints;
    EdgeTable(mesh).ForEachEdge([&](std::uint32_t, EdgeTable::Sides sides) {
        if (sides.size() != 2 || sides[0].Rises == sides[1].Rises) return;
        const auto idOf = [&](int i) { return GetHealingEd(mesh.GetTriangle(sides[i].Owner))->ChunkId; };
        if (idOf(0) != idOf(1)) joints.insert(std::minmax(idOf(0), idOf(1)));
    });
    return joints;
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
bool Covers(const Chunk& chunk, Vertices vertices) {
    const GVector3 direction(0.48, 0.6, 0.64);  // of length 1, and across no plane that models are drawn in
    const auto along = [&](const MeshVertex* v) { return Dot(v->Position - chunk.box.GetLowerPt(), direction); };
    std::ranges::sort(vertices, {}, along);

    std::vector<bool> isCovered(vertices.size());
    for (const Triangle* const t : chunk.triangles) {
        const auto [low, high] = std::minmax({along(t->Vertex[0]), along(t->Vertex[1]), along(t->Vertex[2])});
        auto i =
            std::size_t(std::ranges::lower_bound(vertices, low - s_AbsoluteAccuracy, {}, along) - vertices.begin());
        for (; i < vertices.size() && along(vertices[i]) <= high + s_AbsoluteAccuracy; ++i) {
            if (isCovered[i]) continue;
            signed char where = Triangle::Location::Inside;
            GVector3 normal;
            const double square = t->SquareDistPtTri(vertices[i]->Position, where, normal, s_AbsoluteAccuracySquare);
            isCovered[i] = square <= s_AbsoluteAccuracySquare;
        }
    }
    return std::ranges::count(isCovered, true) == std::ssize(isCovered);
}

bool AreDoubles(const Chunk& earlier, const Chunk& later) {
    if ((earlier.box.GetLowerPt() - later.box.GetLowerPt()).MaxAbs() > s_AbsoluteAccuracy ||
        (earlier.box.GetUpperPt() - later.box.GetUpperPt()).MaxAbs() > s_AbsoluteAccuracy ||
        std::abs(earlier.area - later.area) > AreaTolerance * earlier.area)
        return false;
    const Vertices ofEarlier = VerticesOf(earlier), ofLater = VerticesOf(later);
    return ofEarlier == ofLater || (Covers(earlier, ofLater) && Covers(later, ofEarlier));
}

void MarkDoubles(std::vector<Chunk>& chunks, const Joints& joints, bool removeBoth, Thermometer* progress) {
    General::ThermProgress steps(progress, double(chunks.size()));
    Partition::PointCells centres(chunks.size(), 2.0 * s_AbsoluteAccuracy);
    for (std::uint32_t i = 0; i < chunks.size(); ++i) {
        steps.Progress(1, ProgressMode::Increment);
        Chunk& later = chunks[i];
        centres.ForEachNear(later.box.GetCenter(), [&](std::uint32_t earlier) {
            const bool bothGo = removeBoth || joints.contains({chunks[earlier].id, later.id});
            const bool isSettled = later.isRemoved && (!bothGo || chunks[earlier].isRemoved);
            if (isSettled || !AreDoubles(chunks[earlier], later)) return;
            later.isRemoved = true;
            chunks[earlier].isRemoved |= bothGo;
        });
        centres.Add(i, later.box.GetCenter());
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
    MarkDoubles(chunks, FindJoints(mesh), iParam.RemoveBothChunks, progress.Next());

    progress.Next();
    std::vector<unsigned> removed;
    for (const Chunk& chunk : chunks)
        if (chunk.isRemoved)
            for (const Triangle* const t : chunk.triangles) removed.push_back(t->TableIndex);
    DeleteWithVertices(mesh, removed);
    TidyUp(mesh);
    return {{mesh}, ExitCode::Success};
}

}  // namespace

Result<SuppressDoubleChunk::Output, ExitCode> SuppressDoubleChunk::Compute(const Input& iParam) {
    return RunAlgorithm(ExitCode::Error, Run, iParam);
}

}  // namespace kyl::Algo::MeshHealing::Details
