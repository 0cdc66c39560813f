// Each vertex has a motion. From the vertices that a user has moved, motions spread to the others: by averaging over
// neighbours again and again, or in layers from each vertex to the next farther ones. The mesh moves only at the end.
#include "kyl/algo/stretch/StretchField.h"

#include <functional>
#include <limits>
#include <queue>

#include "kyl/algo/polish/reorganize/ReorganizeAlgo.h"
#include "kyl/data/surface/GPolyhedron.h"
#include "kyl/data/surface/MeshEdit.h"
#include "kyl/foundation/Algorithm.h"
#include "kyl/foundation/Exceptions.h"
#include "kyl/platform/Progress.h"

namespace kyl::Algo::Stretch {

namespace {

constexpr double NoDistance = std::numeric_limits<float>::max();

void FlipEdgesOnce(Mesh& mesh, Thermometer* progress) {
    using Reorganize = Polish::ReorganizeAlgo<decltype(mesh.GetTriangles())>;
    Reorganize::Compute({.MaxIteration = 1, .NeighborLevel = 0, .Thermo = progress}, {mesh.GetTriangles()});
}

}  // namespace

StretchField::StretchField(Mesh& mesh) {
    if (mesh.IsEmpty()) return;
    m_Mesh = mesh;
    // Unused vertices go first: each one left then has a triangle from which its neighbours can be
    // gathered, and the table indices that tie vertices to records are final.
    mesh.Convert().UpdateTriUsing(GPolyhedron::DeleteUnused);
    m_Records.resize(mesh.GetVertexCount());
    for (MeshVertex* const v : mesh.GetVertices())
        v->TriUsing->VerticesAroundVertex(v, &m_Records[v->TableIndex].neighbours);
    // The pointers lead into m_Records, which therefore must not be resized until the release.
    for (MeshVertex* const v : mesh.GetVertices()) v->Scratch = &m_Records[v->TableIndex];
}

StretchField::~StretchField() { ReleasePolyhedron(); }

void StretchField::ReleasePolyhedron() {
    // The pointers are cleared before the records they lead to. A second call, as from the
    // destructor after ApplyMotion, finds an empty mesh and changes nothing.
    for (MeshVertex* const v : m_Mesh.GetVertices()) v->Scratch = nullptr;
    m_Mesh = Mesh();
    m_Records.clear();
}

void StretchField::CheckAttached() const {
    if (m_Records.empty())
        throw Exception::E_Exception(
            "StretchField: Polyhedron has been released, you cannot use this instance anymore.");
}

const GVector3& StretchField::GetMotion(const MeshVertex& v) { return RecordOf(v).motion; }
void StretchField::SetMotion(MeshVertex& v, const GVector3& motion) { RecordOf(v).motion = motion; }

// Two flags keep three cases apart: a vertex that was never set has neither, and starts no front.
// Kernels are told of seed alone.
void StretchField::SetSeedState(MeshVertex& v, bool seed) {
    CheckAttached();
    RecordOf(v).seed = seed;
    RecordOf(v).nonSeed = !seed;
}

GVector3 StretchField::Average(const MeshVertex& v, const Vertices& others, bool blend) {
    // Also keeps the division below from a count of 0.
    if (others.empty()) return GetMotion(v);
    GVector3 sum;
    for (const MeshVertex* const other : others) sum += GetMotion(*other);
    const GVector3 mean = sum / others.size();
    // With an own motion of 0 and others of 1 and 3, the mean is 2 and the blend 1.
    return blend ? (mean + GetMotion(v)) * 0.5 : mean;
}

void StretchField::UpdateMotionFromNeighbors(unsigned iterations, NeighborKernel kernel, void* userData,
                                             Thermometer* progress) {
    CheckAttached();
    General::ThermProgress steps(progress, iterations);
    // Kernels read motions through the vertices, so the new ones wait here until the pass is over;
    // written at once, they would make the result depend on the order of the vertices.
    std::vector<GVector3> next(m_Records.size());
    for (unsigned pass = 0; pass < iterations; ++pass) {
        for (std::uint32_t i = 0; i < next.size(); ++i)
            next[i] = kernel(m_Mesh.GetVertex(i), m_Records[i].neighbours, m_Records[i].seed, userData);
        for (std::uint32_t i = 0; i < next.size(); ++i) m_Records[i].motion = next[i];
        steps.Progress(1.0, ProgressMode::Increment);
    }
}

// Dijkstra's algorithm.
std::vector<double> StretchField::DistancesFrom(const std::vector<MeshVertex*>& sources, std::size_t vertexCount) {
    using Entry = std::pair<double, const MeshVertex*>;
    std::priority_queue<Entry, std::vector<Entry>, std::greater<>> queue;
    std::vector<double> distances(vertexCount, NoDistance);
    const auto offer = [&](const MeshVertex* v, double distance) {
        // A shorter way adds another entry rather than changing the first: a vertex offered at 5
        // and then at 3 is in the queue twice.
        if (distance < distances[v->TableIndex]) queue.emplace(distances[v->TableIndex] = distance, v);
    };
    for (const MeshVertex* const v : sources) offer(v, 0.0);
    while (!queue.empty()) {
        const auto [distance, v] = queue.top();
        queue.pop();
        // Left over from before a shorter way was found; the vertex has been dealt with at that
        // distance.
        if (distance > distances[v->TableIndex]) continue;
        for (const MeshVertex* const n : RecordOf(*v).neighbours)
            offer(n, distance + (n->Position - v->Position).Length());
    }
    return distances;
}

unsigned StretchField::UpdateMotionFromParents(unsigned layers, ParentKernel kernel, void* userData, bool withDistance,
                                               Thermometer* progress) {
    CheckAttached();
    constexpr unsigned Unreached = ~0u;
    std::vector<unsigned> layerOf(m_Records.size(), Unreached);
    std::vector<MeshVertex*> front;
    for (MeshVertex* const v : m_Mesh.GetVertices()) {
        if (!RecordOf(*v).seed && !RecordOf(*v).nonSeed) continue;
        layerOf[v->TableIndex] = 0;
        front.push_back(v);
    }
    // Without sources the search ends at once, and each distance stays NoDistance.
    const std::vector<double> distances =
        DistancesFrom(withDistance ? front : std::vector<MeshVertex*>(), m_Records.size());

    General::ThermProgress steps(progress, double(m_Records.size()));
    std::vector<Vertices> parents(m_Records.size());
    unsigned layer = 0;
    while (!front.empty() && (layers == 0 || layer < layers)) {
        steps.Progress(double(front.size()), ProgressMode::Increment);
        ++layer;
        std::vector<MeshVertex*> next;
        for (MeshVertex* const v : front)
            for (MeshVertex* const n : RecordOf(*v).neighbours) {
                // Unreached is the largest unsigned, so it passes here. So does a vertex already
                // put in this layer, which then gets a further parent; the exchange below queues
                // it just the first time.
                if (layerOf[n->TableIndex] < layer) continue;
                if (std::exchange(layerOf[n->TableIndex], layer) == Unreached) next.push_back(n);
                parents[n->TableIndex].Add(v);
            }
        // Kernels run once the layer is complete, since until then a vertex may lack some of its
        // parents.
        for (MeshVertex* const v : next)
            SetMotion(*v, kernel(*v, parents[v->TableIndex], distances[v->TableIndex], userData));
        front = std::move(next);
    }
    // On a strip of six columns, started from the first, layers 1 to 5 find vertices and the sixth
    // finds none, so 6 is returned. Without a start it is 0.
    return layer;
}

bool StretchField::ApplyMotion(bool removeInverted, bool reorganize, Thermometer* progress) {
    CheckAttached();
    // This handle outlasts m_Mesh, which the release empties before the edges are flipped.
    Mesh mesh = m_Mesh;
    ProgressStages stages(progress, {4, reorganize ? 1.0 : 0.0});
    Thermometer* const moving = stages.Next();
    bool isMoved = true;
    {
        const Data::Surface::MeshEdit edit(mesh.Convert());
        if (removeInverted)
            isMoved = GPolyhedron::RemoveInvertedTriangles(mesh.Convert(), GetDestination, false, moving) == 0;
        else
            for (MeshVertex* const v : mesh.GetVertices()) v->Position = GetDestination(*v);
        // The destinations are read from the records, so the release has to follow the moves. It
        // comes even when they failed, so a result of false leaves no field to try again with.
        ReleasePolyhedron();
    }
    if (reorganize && isMoved) FlipEdgesOnce(mesh, stages.Next());
    return isMoved;
}

}  // namespace kyl::Algo::Stretch
