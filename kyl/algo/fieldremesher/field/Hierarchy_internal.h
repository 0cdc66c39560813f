// The pyramid of ever coarser graphs on which the fields are solved, and the fields themselves.
#pragma once

#include <condition_variable>
#include <mutex>
#include <vector>

#include "kyl/algo/fieldremesher/field/Adjacency_internal.h"

namespace kyl::Algo::FieldRemesher {

// A ticket lock: threads pass in the order in which they came, so one that releases it and asks again at once lets the
// others have their turn.
class SharedCounter {
public:
    void Acquire();
    void Release();
    void lock() { Acquire(); }  // for std::lock_guard
    void unlock() { Release(); }

private:
    std::condition_variable m_Condition;
    std::mutex m_Mutex;
    std::uint32_t m_NextTicket = 0;
    std::uint32_t m_NowServing = 0;
};

// The colour classes of a graph: no link joins two vertices of one class. Each is in ascending order.
using Phases = std::vector<VectorXu>;

// Every std::vector here has one entry for each level, and that one an entry for each vertex. Level 0 is the input.
struct MultiResolutionHierarchy {
    static constexpr std::size_t MaxLevels = 26;  // each has at least half the vertices of the finer one

    MatrixXu F;               // the triangles of level 0; none for a cloud
    VectorXu edgeToOpposite;  // of their directed edges
    std::vector<Phases> phases;
    std::vector<AdjacencyMatrix> adjacency;
    std::vector<MatrixXf> positions;
    std::vector<MatrixXf> normals;
    std::vector<VectorXf> areas;

    // Entry l lies between the levels l and l + 1.
    std::vector<VectorXu> fineToCoarse;
    std::vector<MatrixXu> coarseToFine;  // two children to a column; the second may be INVALID

    std::vector<MatrixXf> positionField;     // a point of the vertex's lattice
    std::vector<MatrixXf> orientationField;  // a unit tangent

    // Each level's entries are empty until clear_constraints. A weight of 0 is no constraint. A vertex whose position
    // is constrained has a direction too: its lattice point may slide along that.
    std::vector<MatrixXf> orientationConstraints;
    std::vector<MatrixXf> positionConstraints;
    std::vector<VectorXf> orientationConstraintWeights;
    std::vector<VectorXf> positionConstraintWeights;

    bool frozenRotations = false;  // the links of level 0 hold their turns, and smoothing goes by these
    bool frozenOffsets = false;    // the same for the lattice steps
    SharedCounter sharedCounter;   // held by whoever touches the hierarchy while an optimiser lives
    float scale = 0.0f;            // the edge length wanted: the spacing of the lattices
    std::uint32_t totalSize = 0;   // the vertices of all levels

    std::size_t levels() const { return positions.size(); }
    std::uint32_t size(std::size_t level = 0) const { return std::uint32_t(positions[level].size()); }

    // Given the graph, positions, normals and areas of level 0, adds levels until one has a single vertex or there are
    // MaxLevels, and colours them all.
    void build(bool deterministic, const ProgressSink& progress = {});

    void set_random_solution();  // both fields on all levels; always the same
    void clear_constraints();    // makes room for them, with all weights 0
    // On level 0, with the weight 1: edges shall run through the point, in the direction of the unit tangent.
    void constrain(std::uint32_t vertex, const Vector3f& point, const Vector3f& tangent);

    // From level 0 to all others. They throw std::runtime_error for a symmetry that doesn't exist.
    void propagate_constraints(int rotationalSymmetry, int positionalSymmetry);
    void propagate_solution(int rotationalSymmetry);  // the orientations only
};

}  // namespace kyl::Algo::FieldRemesher
