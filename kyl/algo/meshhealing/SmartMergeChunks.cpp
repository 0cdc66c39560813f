// The choice is a weighted packing problem. A Monte Carlo tree search works on it: a node is a set of chunks, its
// children have one chunk more, and each descent goes down to a set that nothing can be added to.
//
// One descent makes about half the square of the number of chunks in nodes, and a few descents can't mend many
// independent choices. So the tree has a limited size, and competes with the greedy choice, which is as a rule the
// better one among hundreds of chunks.
#include "kyl/algo/meshhealing/SmartMergeChunks.h"

#include <algorithm>
#include <cassert>
#include <cmath>
#include <numeric>
#include <random>
#include <unordered_set>
#include <vector>

#include "kyl/algo/meshhealing/Healing_internal.h"
#include "kyl/algo/meshhealing/HealingLabels.h"
#include "kyl/algo/meshhealing/MeshTriangleAnalysis.h"
#include "kyl/foundation/Algorithm.h"
#include "kyl/platform/Progress.h"

namespace kyl::Algo::MeshHealing::Details {

using ExitCode = SmartMergeChunks::ExitCode;

namespace {

constexpr std::size_t MostNodes = 500'000;  // some 50 MB, and a fraction of a second

// Here chunks go by their position among the ascending ids.
struct ChunkProblem {
    std::vector<std::uint32_t> Chunks;  // the ids
    std::vector<double> ChunkAreas;
    double TotalArea = 0.0;
    // A conflict is a set of chunks that meet in a non-manifold edge.
    std::vector<int> Capacities;                        // of each conflict: how many of its chunks may stay
    std::vector<std::vector<std::uint32_t>> Conflicts;  // of each chunk

    std::uint32_t ChunkOf(const Triangle& t) const {
        assert(std::ranges::binary_search(Chunks, GetHealingEd(t)->MergedChunkId));
        return std::uint32_t(std::ranges::lower_bound(Chunks, GetHealingEd(t)->MergedChunkId) - Chunks.begin());
    }
    double ShareOf(std::uint32_t chunk) const { return TotalArea > 0.0 ? ChunkAreas[chunk] / TotalArea : 0.0; }
};

ChunkProblem SetupProblem(const Mesh& mesh, const Thermometer* onlyForStop) {
    ChunkProblem problem;
    const std::set<std::uint32_t> ids = GetChunks(mesh, true);
    problem.Chunks.assign(ids.begin(), ids.end());
    problem.ChunkAreas.resize(ids.size());
    ThrowIfStopped(onlyForStop);
    for (const Triangle* const t : mesh.GetTriangles()) problem.ChunkAreas[problem.ChunkOf(*t)] += t->GetArea();
    problem.TotalArea = std::accumulate(problem.ChunkAreas.begin(), problem.ChunkAreas.end(), 0.0);

    std::set<std::set<std::uint32_t>> conflicts;
    ThrowIfStopped(onlyForStop);
    EdgeTable(mesh).ForEachEdge([&](std::uint32_t, EdgeTable::Sides sides) {
        ThrowIfStopped(onlyForStop);
        if (sides.size() <= 2) return;
        std::set<std::uint32_t> present;
        for (const EdgeTable::Side& side : sides) present.insert(problem.ChunkOf(mesh.GetTriangle(side.Owner)));
        if (present.size() >= 2) conflicts.insert(std::move(present));
    });
    problem.Conflicts.resize(ids.size());
    for (const std::set<std::uint32_t>& conflict : conflicts) {
        for (const std::uint32_t c : conflict) problem.Conflicts[c].push_back(std::uint32_t(problem.Capacities.size()));
        problem.Capacities.push_back(conflict.size() == 2 ? 1 : 2);
    }
    return problem;
}

// A set of chunks that may stay together.
class Choice {
public:
    explicit Choice(const ChunkProblem& problem)
        : m_Problem(&problem), m_IsKept(problem.Chunks.size()), m_Room(problem.Capacities) {}

    bool IsKept(std::uint32_t chunk) const { return m_IsKept[chunk]; }
    bool Admits(std::uint32_t chunk) const {
        return !m_IsKept[chunk] &&
               std::ranges::all_of(m_Problem->Conflicts[chunk], [&](std::uint32_t k) { return m_Room[k] > 0; });
    }
    void Add(std::uint32_t chunk) {
        m_IsKept[chunk] = true;
        for (const std::uint32_t k : m_Problem->Conflicts[chunk]) --m_Room[k];
    }
    double GetValue() const {  // the share of the whole area
        double value = 0.0;
        for (std::uint32_t c = 0; c < m_IsKept.size(); ++c) value += m_IsKept[c] ? m_Problem->ShareOf(c) : 0.0;
        return value;
    }
    // Adds all that still fit, from the largest on.
    void FillGreedily() {
        std::vector<std::uint32_t> order(m_IsKept.size());
        std::iota(order.begin(), order.end(), 0);
        std::ranges::stable_sort(order, std::greater(), [&](std::uint32_t c) { return m_Problem->ChunkAreas[c]; });
        for (const std::uint32_t chunk : order)
            if (Admits(chunk)) Add(chunk);
    }

private:
    const ChunkProblem* m_Problem;
    std::vector<bool> m_IsKept;
    std::vector<int> m_Room;  // left in each conflict
};

// Its set is that of its parent, and one chunk more.
struct DecisionTreeNode {
    std::uint32_t Parent = 0, Chunk = 0;
    std::uint32_t FirstChild = 0, ChildCount = 0;
    std::uint64_t Hash = 0;  // of the set
    double Value = 0.0;
    double BestValue = 0.0;  // also of the expanded nodes below
    std::uint32_t VisitCount = 1;
    bool IsExhausted = false;
};

class DecisionTree {
public:
    // Zobrist hashing: each chunk has a random key, and a set the exclusive or of them.
    explicit DecisionTree(const ChunkProblem& problem) : m_Problem(problem), m_Keys(problem.Chunks.size()), m_Nodes(1) {
        std::ranges::generate(m_Keys, std::mt19937_64());
    }

    bool CanGrow() const { return !m_Nodes[Root].IsExhausted && m_Nodes.size() < MostNodes; }
    double GetBestValue() const { return m_Nodes[Root].BestValue; }

    void Descend() {
        Choice choice(m_Problem);
        for (std::uint32_t node = Root; m_Nodes.size() < MostNodes;) {
            if (m_Nodes[node].ChildCount == 0) Expand(node, choice);
            if (m_Nodes[node].IsExhausted) return;
            node = SelectChild(m_Nodes[node]);
            choice.Add(m_Nodes[node].Chunk);
        }
    }

    Choice GetBestChoice() const {  // the later one of equals
        std::uint32_t best = Root;
        for (std::uint32_t node = 0; node < m_Nodes.size(); ++node)
            if (m_Nodes[node].Value >= m_Nodes[best].Value) best = node;
        Choice choice(m_Problem);
        for (; best != Root; best = m_Nodes[best].Parent) choice.Add(m_Nodes[best].Chunk);
        return choice;
    }

private:
    static constexpr std::uint32_t Root = 0;

    void Expand(std::uint32_t leaf, const Choice& choice) {
        m_Nodes[leaf].FirstChild = std::uint32_t(m_Nodes.size());
        for (std::uint32_t chunk = 0; chunk < m_Keys.size(); ++chunk) {
            const std::uint64_t hash = m_Nodes[leaf].Hash ^ m_Keys[chunk];
            if (!choice.Admits(chunk) || !m_Known.insert(hash).second) continue;
            const double value = m_Nodes[leaf].Value + m_Problem.ShareOf(chunk);
            m_Nodes.push_back({.Parent = leaf, .Chunk = chunk, .Hash = hash, .Value = value, .BestValue = value});
            ++m_Nodes[leaf].ChildCount;
        }
        Backpropagate(leaf, m_Nodes[leaf].ChildCount == 0);
    }

    void UpdateExhausted(DecisionTreeNode& node) const {
        const auto first = m_Nodes.begin() + node.FirstChild;
        node.IsExhausted = std::all_of(first, first + node.ChildCount, [](const auto& c) { return c.IsExhausted; });
    }

    void Backpropagate(std::uint32_t node, bool countsAsVisit) {
        for (UpdateExhausted(m_Nodes[node]); node != Root; node = m_Nodes[node].Parent) {
            DecisionTreeNode& parent = m_Nodes[m_Nodes[node].Parent];
            parent.VisitCount += countsAsVisit;
            parent.BestValue = std::max(parent.BestValue, m_Nodes[node].BestValue);
            UpdateExhausted(parent);
        }
    }

    // The first child that has something left, unless another one promises more for the visits that it has had.
    std::uint32_t SelectChild(const DecisionTreeNode& parent) const {
        std::uint32_t chosen = Root;
        double highest = 0.0;
        for (std::uint32_t i = parent.FirstChild; i < parent.FirstChild + parent.ChildCount; ++i) {
            const DecisionTreeNode& child = m_Nodes[i];
            if (child.IsExhausted) continue;
            const std::uint32_t neglect = parent.VisitCount / child.VisitCount;
            const double weight = chosen == Root ? 1.0 : std::sqrt(std::log(neglect));
            const double score = weight * child.BestValue / child.VisitCount;
            if (chosen == Root || score > highest) chosen = i, highest = score;
        }
        return chosen;
    }

    const ChunkProblem& m_Problem;
    std::vector<std::uint64_t> m_Keys;
    std::vector<DecisionTreeNode> m_Nodes;      // in the order of their making
    std::unordered_set<std::uint64_t> m_Known;  // no set is in the tree twice
};

Choice Search(const ChunkProblem& problem, const SmartMergeChunks::Input& iParam, Thermometer* progress) {
    DecisionTree tree(problem);
    General::ThermProgress steps(progress, iParam.IterationCount);
    for (std::uint32_t i = 0, inVain = 0; i < iParam.IterationCount && tree.CanGrow(); ++i) {
        steps.Progress(1, ProgressMode::Increment);
        const double before = tree.GetBestValue();
        tree.Descend();
        if (tree.GetBestValue() > before)
            inVain = 0;
        else if (++inVain == iParam.MaxIterationsWithoutImprovement)
            break;
    }
    Choice searched = tree.GetBestChoice(), greedy(problem);
    searched.FillGreedily();
    greedy.FillGreedily();
    return greedy.GetValue() > searched.GetValue() ? greedy : searched;
}

Result<SmartMergeChunks::Output, ExitCode> Run(const SmartMergeChunks::Input& iParam) {
    if (iParam.Mesh->IsEmpty()) return {{}, ExitCode::EmptyMesh};
    ProgressStages progress(iParam.TheThermometer, {0.1, 0.9});

    SmartMergeChunks::Output output{iParam.Mesh->Clone(), {}};
    MeshTriangleAnalysis::InOut inOut{&output.Mesh};
    const auto analysed =
        MeshTriangleAnalysis::Compute({0.0, true, MeshTriangleAnalysis::Analysis::AllChunks, progress.Next()}, inOut);
    if (analysed != MeshTriangleAnalysis::ExitCode::Success) return {{}, ExitCode::Error};

    const ChunkProblem problem = SetupProblem(output.Mesh, iParam.TheThermometer);
    const Choice choice = Search(problem, iParam, progress.Next());
    for (std::uint32_t chunk = 0; chunk < problem.Chunks.size(); ++chunk)
        if (choice.IsKept(chunk)) output.KeptChunks.insert(problem.Chunks[chunk]);

    if (iParam.DeleteDroppedChunks && output.KeptChunks.size() < problem.Chunks.size()) {
        std::vector<unsigned> dropped;
        for (const Triangle* const t : output.Mesh.GetTriangles())
            if (!choice.IsKept(problem.ChunkOf(*t))) dropped.push_back(t->TableIndex);
        DeleteWithVertices(output.Mesh, dropped);
        TidyUp(output.Mesh, iParam.TheThermometer);
    }
    return {std::move(output), ExitCode::Success};
}

}  // namespace

Result<SmartMergeChunks::Output, ExitCode> SmartMergeChunks::Compute(const Input& iParam) {
    return RunAlgorithm(ExitCode::Error, Run, iParam);
}

}  // namespace kyl::Algo::MeshHealing::Details
