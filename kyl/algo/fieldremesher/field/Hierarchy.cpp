// Smoothing carries news only from neighbour to neighbour, so on the input alone it would take as many sweeps as the
// surface is wide, and get stuck in needless singularities. On the coarse levels the same distance is a few links.
#include "kyl/algo/fieldremesher/field/Hierarchy_internal.h"

#include <numbers>

#include "kyl/algo/fieldremesher/field/Coloring_internal.h"
#include "kyl/algo/fieldremesher/field/Downsampling_internal.h"
#include "kyl/algo/fieldremesher/field/Pcg32_internal.h"
#include "kyl/algo/fieldremesher/field/SolverLog_internal.h"
#include "kyl/algo/fieldremesher/field/Symmetry_internal.h"

namespace kyl::Algo::FieldRemesher {
namespace {

// Fills a field with valueAt(v, random), which draws so many numbers. Those of a vertex depend only on its index.
template <class ValueAt>
MatrixXf RandomField(std::size_t size, std::uint64_t drawsPerVertex, const ValueAt& valueAt) {
    MatrixXf field(size);
    ForEachChunk(size, {}, "", [&](std::uint32_t begin, std::uint32_t end) {
        pcg32 random;
        // Skips the numbers of all earlier vertices: at two per vertex, a chunk that begins at
        // 1000 starts 2000 numbers in. So the field doesn't depend on how the chunks are cut, as
        // long as valueAt draws exactly drawsPerVertex numbers.
        random.advance(drawsPerVertex * begin);
        for (std::uint32_t v = begin; v < end; ++v) field[v] = valueAt(v, random);
    });
    return field;
}

MatrixXf randomize_orientation_field(const MatrixXf& normals) {
    return RandomField(normals.size(), 1, [&](std::uint32_t v, pcg32& random) {
        const auto [t, s] = tangent_frame(normals[v]);
        // A draw of 0.25 gives a quarter turn, which is s itself. Since t and s are perpendicular
        // unit vectors, the result is a unit tangent.
        const auto angle = float(2.0f * random.next_float() * std::numbers::pi);
        return std::sin(angle) * s + std::cos(angle) * t;
    });
}

MatrixXf randomize_position_field(const MatrixXf& positions, const MatrixXf& normals, float scale) {
    return RandomField(normals.size(), 2, [&](std::uint32_t v, pcg32& random) {
        const auto [t, s] = tangent_frame(normals[v]);
        // Two statements, because the operands of a single expression may be evaluated in either
        // order, which could swap the draws. The point stays in the tangent plane, less than 1.5
        // scale from the vertex.
        const float alongT = 2.0f * random.next_float() - 1.0f;
        const float alongS = 2.0f * random.next_float() - 1.0f;
        return positions[v] + scale * (alongS * s + alongT * t);
    });
}

struct Constraint {
    Vector3f value;
    float weight = 0.0f;
};

// Of a coarse vertex, from those of its children. blend(w0, w1) is asked when both have one.
template <class Blend>
Constraint Inherit(const MatrixXf& values, const VectorXf& weights, std::uint32_t c0, std::uint32_t c1,
                   const Blend& blend) {
    const float w0 = weights[c0], w1 = c1 == INVALID ? 0.0f : weights[c1];
    if (w0 == 0.0f && w1 == 0.0f) return {};
    // A lone constrained child passes its value on unchanged. Any positive sum becomes the weight
    // 1, so two children of weight 1 don't give 2.
    return {w1 == 0.0f ? values[c0] : w0 == 0.0f ? values[c1] : blend(w0, w1), w0 + w1 > 0.0f ? 1.0f : w0 + w1};
}

}  // namespace

// Both counters start at 0, so the first ticket passes at once. The mutex guards just the counters
// and isn't held while the caller owns the lock. They may wrap around, as they are compared for
// equality alone.
void SharedCounter::Acquire() {
    std::unique_lock lock(m_Mutex);
    const std::uint32_t ticket = m_NextTicket++;
    m_Condition.wait(lock, [&] { return m_NowServing == ticket; });
}

// For the holder only: a call too many would admit the next thread early. All waiters share one
// condition, so waking a single one might reach a thread whose turn it isn't, while the right one
// sleeps on.
void SharedCounter::Release() {
    const std::lock_guard lock(m_Mutex);
    ++m_NowServing;
    m_Condition.notify_all();
}

void MultiResolutionHierarchy::build(bool deterministic, const ProgressSink& progress) {
    assert(levels() == 1 && adjacency.size() == 1 && phases.empty());
    const auto color = deterministic ? generate_graph_coloring_sequential : generate_graph_coloring;
    solverLog("Processing level 0 ..");
    phases.push_back(color(adjacency[0], progress));
    totalSize = size();

    solverLog("Building multiresolution hierarchy ..");
    const Timer timer;
    // The test comes last, so even a single vertex gets a second level above it.
    do {
        CoarseLevel coarse =
            downsample_graph(adjacency.back(), positions.back(), normals.back(), areas.back(), deterministic, progress);
        phases.push_back(color(coarse.adjacency, progress));
        totalSize += coarse.adjacency.size();
        adjacency.push_back(std::move(coarse.adjacency));
        positions.push_back(std::move(coarse.positions));
        normals.push_back(std::move(coarse.normals));
        areas.push_back(std::move(coarse.areas));
        coarseToFine.push_back(std::move(coarse.coarseToFine));
        fineToCoarse.push_back(std::move(coarse.fineToCoarse));
    } while (positions.back().size() > 1 && levels() < MaxLevels);

    orientationConstraints.resize(levels());
    positionConstraints.resize(levels());
    orientationConstraintWeights.resize(levels());
    positionConstraintWeights.resize(levels());
    frozenRotations = frozenOffsets = false;
    solverLog("Hierarchy construction took {}.", format_duration(timer.value()));
}

// Needs scale, which sets how far the points stray. Each level starts the random sequence anew, so
// vertex v draws the same numbers on all of them.
void MultiResolutionHierarchy::set_random_solution() {
    const LoggedStep step("Setting to random solution .. ");
    orientationField.resize(levels());
    positionField.resize(levels());
    for (std::size_t l = 0; l < levels(); ++l) {
        orientationField[l] = randomize_orientation_field(normals[l]);
        positionField[l] = randomize_position_field(positions[l], normals[l], scale);
    }
    // What the links have frozen belongs to the old fields and doesn't fit the new ones.
    frozenRotations = frozenOffsets = false;
    step.Done();
}

void MultiResolutionHierarchy::clear_constraints() {
    if (levels() > 0 && orientationConstraints[0].empty()) solverLog("Allocating memory for constraints ..");
    for (std::size_t l = 0; l < levels(); ++l) {
        orientationConstraints[l].resize(size(l));
        positionConstraints[l].resize(size(l));
        orientationConstraintWeights[l].assign(size(l), 0.0f);
        positionConstraintWeights[l].assign(size(l), 0.0f);
    }
}

// clear_constraints must have run, or there is no entry to write. A second call for a vertex
// replaces the first.
void MultiResolutionHierarchy::constrain(std::uint32_t vertex, const Vector3f& point, const Vector3f& tangent) {
    orientationConstraints[0][vertex] = tangent;
    positionConstraints[0][vertex] = point;
    orientationConstraintWeights[0][vertex] = positionConstraintWeights[0][vertex] = 1.0f;
}

void MultiResolutionHierarchy::propagate_constraints(int rotationalSymmetry, int positionalSymmetry) {
    if (levels() == 0) return;
    const LoggedStep step("Propagating constraints .. ");
    OrientationPair* const matchDirections = orientation_kernels(rotationalSymmetry, true).pair;
    PositionPair* const matchPoints = position_kernels(positionalSymmetry, true).pair;

    // Each step reads level l and fills level l + 1, so the order must be upwards.
    for (std::size_t l = 0; l + 1 < levels(); ++l) {
        const MatrixXf &V = positions[l], &N = normals[l], &CQ = orientationConstraints[l],
                       &CO = positionConstraints[l];
        ForEachIndex(size(l + 1), [&](std::uint32_t k) {
            const std::uint32_t i = coarseToFine[l](0, k), j = coarseToFine[l](1, k);
            const Constraint direction = Inherit(CQ, orientationConstraintWeights[l], i, j, [&](float wI, float wJ) {
                // Directions are matched before they are mixed: under fourfold symmetry (1, 0, 0)
                // and (0, 1, 0) are the same cross, yet their plain mean is a diagonal. The sum is
                // normalised below, so it needs no division.
                const auto [a, b] = matchDirections(CQ[i], N[i], CQ[j], N[j]);
                return wI * a + wJ * b;
            });
            const Constraint point = Inherit(CO, positionConstraintWeights[l], i, j, [&](float wI, float wJ) {
                // The matching takes the constrained directions as lattice axes, so a constrained
                // position needs one. A point, unlike a direction, must be a true mean, hence the
                // division.
                const auto [a, b] =
                    matchPoints(V[i], N[i], CQ[i], CO[i], V[j], N[j], CQ[j], CO[j], scale, 1.0f / scale);
                return (wI * a + wJ * b) / (wI + wJ);
            });

            const Vector3f &p = positions[l + 1][k], &n = normals[l + 1][k];
            // The coarse vertex has its own normal and plane, so the inherited values are
            // projected again. With no constraint the direction stays null.
            orientationConstraints[l + 1][k] = tangential(direction.value, n).normalized();
            orientationConstraintWeights[l + 1][k] = direction.weight;
            positionConstraints[l + 1][k] = point.weight != 0.0f ? onto_plane(point.value, p, n) : Vector3f();
            positionConstraintWeights[l + 1][k] = point.weight;
        });
    }
    step.Done();
}

void MultiResolutionHierarchy::propagate_solution(int rotationalSymmetry) {
    OrientationPair* const match = orientation_kernels(rotationalSymmetry, true).pair;
    const LoggedStep step("Propagating updated solution.. ");
    for (std::size_t l = 0; l + 1 < levels(); ++l) {
        const MatrixXf &Q = orientationField[l], &N = normals[l];
        ForEachIndex(size(l + 1), [&](std::uint32_t k) {
            const std::uint32_t i = coarseToFine[l](0, k), j = coarseToFine[l](1, k);
            // A single child is paired with a null vector, so a + b is its own direction and
            // Q[INVALID] is never read.
            const auto [a, b] = j == INVALID ? VectorPair(Q[i], {}) : match(Q[i], N[i], Q[j], N[j]);
            orientationField[l + 1][k] = tangential(a + b, normals[l + 1][k]).normalized();
        });
    }
    step.Done();
}

}  // namespace kyl::Algo::FieldRemesher
