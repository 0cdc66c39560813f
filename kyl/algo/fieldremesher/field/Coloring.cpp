// Greedy colouring. Around a vertex where the mesh isn't manifold some links have no way back, yet their one end reads
// the field at the other. So a vertex must also avoid the colours of those that link to it.
#include "kyl/algo/fieldremesher/field/Coloring_internal.h"

#include <oneapi/tbb/spin_mutex.h>

#include <algorithm>
#include <numeric>
#include <stdexcept>

#include "kyl/algo/fieldremesher/field/Pcg32_internal.h"
#include "kyl/algo/fieldremesher/field/SolverLog_internal.h"
#include "kyl/platform/table/PackedLists_internal.h"

namespace kyl::Algo::FieldRemesher {
namespace {

constexpr const char* Message = "Graph coloring";
constexpr std::uint32_t MostParallelColors = 254;  // as a byte has room for; sound meshes need far fewer

class Colorer {
    using Sources = Collection::PackedLists<std::uint32_t, std::uint32_t>;

public:
    Colorer(const AdjacencyMatrix& adjacency, const ProgressSink& progress)
        : m_Adjacency(adjacency), m_Colors(adjacency.size(), INVALID) {
        ReportStart(progress, Message);
        m_Sources = Sources(adjacency.size(), [&](const auto& add) {
            for (std::uint32_t v = 0; v < adjacency.size(); ++v)
                for (const Link& link : adjacency[v]) add(link.id, v);
        });
    }

    // Most come twice.
    void GetNeighbors(std::uint32_t v, VectorXu& neighbours) const {
        neighbours.assign(m_Sources[v].begin(), m_Sources[v].end());
        for (const Link& link : m_Adjacency[v]) neighbours.push_back(link.id);
    }

    // Of n neighbours, one of the first n + 1 colours is free. isTaken is only room to work in.
    std::uint32_t Color(std::uint32_t v, const VectorXu& neighbours, Flags& isTaken) {
        isTaken.assign(neighbours.size() + 1, false);
        for (const std::uint32_t neighbour : neighbours)
            if (m_Colors[neighbour] < isTaken.size()) isTaken[m_Colors[neighbour]] = true;
        return m_Colors[v] = std::uint32_t(std::ranges::find(isTaken, false) - isTaken.begin());
    }

    Phases Finish() const {
        VectorXu sizes;
        for (const std::uint32_t color : m_Colors) {
            if (color >= sizes.size()) sizes.resize(color + 1);
            ++sizes[color];
        }
        Phases phases(sizes.size());
        for (std::size_t color = 0; color < sizes.size(); ++color) phases[color].reserve(sizes[color]);
        for (std::uint32_t v = 0; v < m_Colors.size(); ++v) phases[m_Colors[v]].push_back(v);
        m_Step.Done("{} colors, ", phases.size());
        return phases;
    }

private:
    LoggedStep m_Step{"    Coloring .. "};
    const AdjacencyMatrix& m_Adjacency;
    Sources m_Sources;  // for each vertex, those that link to it
    VectorXu m_Colors;  // INVALID until it has one
};

VectorXu AllBelow(std::uint32_t count) {
    VectorXu all(count);
    std::iota(all.begin(), all.end(), 0u);
    return all;
}

}  // namespace

Phases generate_graph_coloring_sequential(const AdjacencyMatrix& adjacency, const ProgressSink& progress) {
    Colorer colorer(adjacency, progress);
    VectorXu order = AllBelow(adjacency.size());
    pcg32 random;
    for (std::uint32_t count = adjacency.size(); count > 1; --count)  // Fisher and Yates
        std::swap(order[count - 1], order[random.next_bounded(count)]);

    VectorXu neighbours;
    Flags isTaken;
    for (std::size_t i = 0; i < order.size(); ++i) {
        ReportItem(progress, Message, i, order.size());
        colorer.GetNeighbors(order[i], neighbours);
        colorer.Color(order[i], neighbours, isTaken);
    }
    return colorer.Finish();
}

// Locks are always taken in ascending order, so no threads wait for each other in a circle.
Phases generate_graph_coloring(const AdjacencyMatrix& adjacency, const ProgressSink& progress) {
    Colorer colorer(adjacency, progress);
    const std::uint32_t size = adjacency.size();
    std::vector<tbb::spin_mutex> locks(size);
    VectorXu order = AllBelow(size);
    ForEachChunk(size, {}, "", [&](std::uint32_t begin, std::uint32_t end) {
        pcg32 random;
        random.advance(begin);
        for (std::uint32_t i = begin; i < end; ++i) {
            const std::uint32_t j = i + random.next_bounded(size - i);
            if (j == i) continue;
            const std::lock_guard lower(locks[i]), higher(locks[j]);
            std::swap(order[i], order[j]);
        }
    });

    ForEachChunk(size, progress, Message, [&](std::uint32_t begin, std::uint32_t end) {
        VectorXu around;
        Flags isTaken;
        for (std::uint32_t i = begin; i < end; ++i) {
            colorer.GetNeighbors(order[i], around);
            around.push_back(order[i]);
            std::ranges::sort(around);
            around.erase(std::unique(around.begin(), around.end()), around.end());
            isTaken.reserve(around.size() + 1);  // nothing may throw under the locks

            for (const std::uint32_t v : around) locks[v].lock();
            const std::uint32_t color = colorer.Color(order[i], around, isTaken);
            for (const std::uint32_t v : around) locks[v].unlock();
            if (color >= MostParallelColors)
                throw std::runtime_error(
                    "Ran out of colors during graph coloring! The input mesh is very likely corrupt.");
        }
    });
    return colorer.Finish();
}

}  // namespace kyl::Algo::FieldRemesher
