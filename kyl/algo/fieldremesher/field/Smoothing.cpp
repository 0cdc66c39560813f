// Values that count only up to a symmetry can't just be added up. So the mean is a running one: each neighbour in turn
// is matched against the mean of those before it. The letters are those of Symmetry_internal.h; capitals are the arrays
// of a level.
#include "kyl/algo/fieldremesher/field/Smoothing_internal.h"

namespace kyl::Algo::FieldRemesher {
namespace {

// The arrays of one level under short names. All but the two scales are references, so the
// hierarchy must outlive this, and writing to Q or O changes the hierarchy even through a const
// Level.
struct Level {
    Level(MultiResolutionHierarchy& h, std::size_t l)
        : links(h.adjacency[l]),
          V(h.positions[l]),
          N(h.normals[l]),
          Q(h.orientationField[l]),
          O(h.positionField[l]),
          CQ(h.orientationConstraints[l]),
          CO(h.positionConstraints[l]),
          CQw(h.orientationConstraintWeights[l]),
          COw(h.positionConstraintWeights[l]),
          scale(h.scale),
          invScale(1.0f / h.scale) {}

    AdjacencyMatrix& links;
    const MatrixXf &V, &N;
    MatrixXf &Q, &O;
    const MatrixXf &CQ, &CO;    // the constraints
    const VectorXf &CQw, &COw;  // their weights; may be empty
    float scale, invScale;
};

// The phases run one after the other, the vertices of one phase in parallel. Updates write in
// place and read their neighbours, so no phase may hold two linked vertices; later phases already
// see the new values of earlier ones.
template <class Update>
void Sweep(const Phases& phases, const SweepCounter& count, const Update& update) {
    for (const VectorXu& phase : phases) {
        ForEachIndex(phase.size(), [&](std::uint32_t place) { update(phase[place]); });
        count(std::uint32_t(phase.size()));
    }
}

// The old value only decides how the first neighbour is matched: its share is 0 at that point, so
// q becomes that neighbour's match. From then on q stands for all the weight so far. It is made a
// unit tangent after each link, since the next match starts from it.
void SmoothOrientation(const Level& at, std::uint32_t i, OrientationPair* match) {
    const Vector3f n = at.N[i];
    Vector3f q = at.Q[i];
    float weight = 0.0f;
    for (const Link& link : at.links[i]) {
        // As the first link, a weight of 0 would leave q a zero vector, which has no direction to
        // normalize.
        if (link.weight == 0.0f) continue;
        const auto [own, other] = match(q, n, at.Q[link.id], at.N[link.id]);
        q = tangential(own * weight + other * link.weight, n).normalized();
        weight += link.weight;
    }
    // The pull is a share: 1 replaces the mean by the constraint, 0.25 keeps three quarters of the
    // mean. The constraint belongs to this very vertex, hence the same normal on both sides.
    if (const float pull = at.CQw.empty() ? 0.0f : at.CQw[i]; pull != 0.0f) {
        const auto [own, wanted] = match(q, n, at.CQ[i], n);
        q = tangential(own * (1.0f - pull) + wanted * pull, n).normalized();
    }
    if (weight > 0.0f) at.Q[i] = q;
}

// Turns each neighbour's value by the stored turn of its own side, then back by the stored turn of
// this side; the negated normal makes it go backwards. With 1 here and 2 there, a neighbour in the
// same plane is turned by one quarter in all. As the matches are fixed, a plain sum does, and the
// old value has no influence.
void SmoothFrozenOrientation(const Level& at, std::uint32_t i, Rotation* rotate) {
    Vector3f sum;
    float weight = 0.0f;
    for (const Link& link : at.links[i]) {
        if (link.weight == 0.0f) continue;
        const Vector3f agreed = rotate(at.Q[link.id], at.N[link.id], link.aux[1].rotation);
        sum += link.weight * rotate(agreed, -at.N[i], link.aux[0].rotation);
        weight += link.weight;
    }
    if (weight > 0.0f) at.Q[i] = tangential(sum, at.N[i]).normalized();
}

// The orientations are given with length 1.
void SmoothPosition(const Level& at, const MatrixXf& Q, std::uint32_t i, const PositionKernels& kernels) {
    const Vector3f p = at.V[i], n = at.N[i], q = Q[i];
    Vector3f o = at.O[i];
    float weight = 0.0f;
    for (const Link& link : at.links[i]) {
        if (link.weight == 0.0f) continue;
        const std::uint32_t j = link.id;
        const auto [own, other] = kernels.pair(p, n, q, o, at.V[j], at.N[j], Q[j], at.O[j], at.scale, at.invScale);
        o = own * weight + other * link.weight;
        weight += link.weight;
        // Back from a sum to a mean: after weights 1 and 3 it is (own * 1 + other * 3) / 4. The
        // next match needs a real position in the tangent plane, so this can't wait until after
        // the loop.
        if (weight > SmallestDivisor) o /= weight;
        o = onto_plane(o, p, n);
    }
    if (const float pull = at.COw.empty() ? 0.0f : at.COw[i]; pull != 0.0f)
        o = onto_plane(o + pull * tangential(at.CO[i] - o, at.CQ[i]), p, n);  // only across the constraint's direction
    // The mean may have moved away from the vertex. Rounding goes to a point near p of the same
    // lattice, so the field stays equivalent but each position stays close to its vertex.
    if (weight > 0.0f) at.O[i] = kernels.round(o, q, n, p, at.scale, at.invScale);
}

// Each neighbour proposes its position, moved by its own stored steps and back by those of this
// side. At scale 3, with steps (1, 0) here and (0, 0) there, that is O[j] - 3 * Q[i]. The result
// isn't rounded: a jump to another lattice point would no longer fit the steps that the links
// hold.
void SmoothFrozenPosition(const Level& at, const MatrixXf& Q, std::uint32_t i) {
    const auto steps = [&](std::uint32_t v, const IntegerVariables& stored) {
        return float(stored.latticeA) * Q[v] + float(stored.latticeB) * cross(at.N[v], Q[v]);
    };
    Vector3f sum;
    float weight = 0.0f;
    for (const Link& link : at.links[i]) {
        if (link.weight == 0.0f) continue;
        sum += link.weight * (at.O[link.id] + at.scale * (steps(link.id, link.aux[1]) - steps(i, link.aux[0])));
        weight += link.weight;
    }
    if (weight > 0.0f) at.O[i] = onto_plane(sum / weight, at.V[i], at.N[i]);
}

// Prolonging projects directions into another plane without restoring their length, but lattice
// steps are laid off along them and need length 1. The copy leaves the stored field as it is.
MatrixXf Normalized(const MatrixXf& directions) {
    MatrixXf units(directions.size());
    ForEachIndex(units.size(), [&](std::uint32_t v) { units[v] = directions[v].normalized(); });
    return units;
}

}  // namespace

// The frozen flag holds for the whole hierarchy, whereas freezing fills the links of one level. A
// frozen sweep therefore needs a level whose own links have been filled.
void smooth_orientation_level(MultiResolutionHierarchy& hierarchy, std::size_t level, const OrientationKernels& kernels,
                              const SweepCounter& count) {
    const Level at(hierarchy, level);
    if (hierarchy.frozenRotations)
        Sweep(hierarchy.phases[level], count, [&](std::uint32_t i) { SmoothFrozenOrientation(at, i, kernels.rotate); });
    else
        Sweep(hierarchy.phases[level], count, [&](std::uint32_t i) { SmoothOrientation(at, i, kernels.pair); });
}

void smooth_position_level(MultiResolutionHierarchy& hierarchy, std::size_t level, const PositionKernels& kernels,
                           const SweepCounter& count) {
    const Level at(hierarchy, level);
    // One copy serves the whole sweep, because smoothing positions doesn't write to Q.
    const MatrixXf Q = Normalized(at.Q);
    if (hierarchy.frozenOffsets)
        Sweep(hierarchy.phases[level], count, [&](std::uint32_t i) { SmoothFrozenPosition(at, Q, i); });
    else
        Sweep(hierarchy.phases[level], count, [&](std::uint32_t i) { SmoothPosition(at, Q, i, kernels); });
}

// Overwrites the level with values of the next coarser one, which must exist and be solved
// already. Each vertex writes only its own entry, so the order doesn't matter.
void prolong_orientations(MultiResolutionHierarchy& hierarchy, std::size_t level) {
    const Level fine(hierarchy, level), coarse(hierarchy, level + 1);
    const VectorXu& parents = hierarchy.fineToCoarse[level];
    ForEachIndex(parents.size(), [&](std::uint32_t v) { fine.Q[v] = tangential(coarse.Q[parents[v]], fine.N[v]); });
}

void prolong_positions(MultiResolutionHierarchy& hierarchy, std::size_t level) {
    const Level fine(hierarchy, level), coarse(hierarchy, level + 1);
    const VectorXu& parents = hierarchy.fineToCoarse[level];
    ForEachIndex(parents.size(),
                 [&](std::uint32_t v) { fine.O[v] = onto_plane(coarse.O[parents[v]], fine.V[v], fine.N[v]); });
}

// The link from i to j and the one from j to i are filled separately, each seen from its own end:
// aux[0] is for the vertex that holds the link, aux[1] for the one it leads to. The frozen sweeps
// rely on this order.
void freeze_rotation_variables(MultiResolutionHierarchy& hierarchy, std::size_t level, OrientationIndex* match) {
    const Level at(hierarchy, level);
    const MatrixXf Q = Normalized(at.Q);
    ForEachIndex(Q.size(), [&](std::uint32_t i) {
        for (Link& link : at.links[i]) {
            const auto [own, other] = match(Q[i], at.N[i], Q[link.id], at.N[link.id]);
            // Brings the turns into 0 to 3: one quarter back, -1, becomes 3, which is the same
            // direction.
            link.aux[0].rotation = own & 3;
            link.aux[1].rotation = other & 3;
        }
    });
    hierarchy.frozenRotations = true;
}

// The steps count along the present orientation of each end. If a vertex later switched to another
// of its equivalent directions, its steps would point elsewhere, so the orientations must have
// settled before.
void freeze_translation_variables(MultiResolutionHierarchy& hierarchy, std::size_t level, PositionIndex* match) {
    const Level at(hierarchy, level);
    const MatrixXf Q = Normalized(at.Q);
    const auto store = [](IntegerVariables& variables, const Vector2i& steps) {
        variables.latticeA = std::int16_t(steps.a);
        variables.latticeB = std::int16_t(steps.b);
    };
    ForEachIndex(Q.size(), [&](std::uint32_t i) {
        for (Link& link : at.links[i]) {
            const std::uint32_t j = link.id;
            const auto [own, other] =
                match(at.V[i], at.N[i], Q[i], at.O[i], at.V[j], at.N[j], Q[j], at.O[j], at.scale, at.invScale, nullptr);
            store(link.aux[0], own);
            store(link.aux[1], other);
        }
    });
    hierarchy.frozenOffsets = true;
}

// Goes around each triangle and adds up by how many turns the matching directions differ along its
// three edges. In a regular triangle they cancel out to a multiple of the symmetry.
std::map<std::uint32_t, std::uint32_t> find_orientation_singularities(const MultiResolutionHierarchy& hierarchy,
                                                                      int rotationalSymmetry, OrientationIndex* match) {
    const MatrixXu& F = hierarchy.F;
    const MatrixXf &Q = hierarchy.orientationField[0], &N = hierarchy.normals[0];
    std::map<std::uint32_t, std::uint32_t> singularities;
    std::mutex mutex;
    ForEachIndex(F.cols(), [&](std::uint32_t f) {
        int turns = 0;
        for (std::uint32_t e = 3 * f; e < 3 * f + 3; ++e) {
            const auto [own, other] = match(Q[F.from(e)], N[F.from(e)], Q[F.to(e)], N[F.to(e)]);
            turns += other - own;
        }
        // The remainder of a negative number is negative in C++, so it is lifted: -5 with symmetry
        // 4 gives -1, then 3.
        const int index = (turns % rotationalSymmetry + rotationalSymmetry) % rotationalSymmetry;
        if (index != 1 && index != rotationalSymmetry - 1) return;
        // Only triangles that are entered take the lock. The map sorts by triangle, so the result
        // doesn't depend on the threads.
        const std::lock_guard lock(mutex);
        singularities[f] = std::uint32_t(index);
    });
    return singularities;
}

}  // namespace kyl::Algo::FieldRemesher
