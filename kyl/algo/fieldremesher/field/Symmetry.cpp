// Half of the representatives of an orientation are the negatives of the others. So R / 2 "axes" are compared by the
// absolute value of the dot product, and its sign tells the rest.
//
// Two lattices agree best near the place where the two tangent planes meet. The extrinsic kernels find the cell of that
// place in each lattice, and take the nearest two of the 4 x 4 corners.
#include "kyl/algo/fieldremesher/field/Symmetry_internal.h"

#include <array>
#include <stdexcept>

#include "kyl/partition/Simd_internal.h"

namespace kyl::Algo::FieldRemesher {
namespace {

using Partition::Simd::Abs;
using Partition::Simd::Float4;
using Partition::Simd::Int4;
using Partition::Simd::Min;

constexpr float Sin60 = 0.8660254f;
constexpr float NearlyParallel = 0.9999f;  // the cosine of 0.8 degrees
constexpr float NoAxis = 1e-12f;           // the squared sine below which a cross product is only rounding

// Unlike a factor of -1, 0 or 1, copysign never wipes out the vector: a sign of 0 leaves v as it
// is.
Vector3f Signed(const Vector3f& v, float sign) { return v * std::copysign(1.0f, sign); }

// The smallest rotation that takes one unit normal to another (Rodrigues' formula). Between opposite ones there is no
// smallest; their tangent planes are the same, so nothing needs to turn.
class Transport {
public:
    // Both normals must have unit length, or the dot product isn't the cosine and the cross
    // product isn't as long as the sine.
    Transport(const Vector3f& from, const Vector3f& to) : m_Cosine(dot(from, to)), m_Axis(cross(from, to)) {}

    // Ask this before turning anything. The first test skips normals that nearly agree; the second
    // catches opposite ones, whose cosine of -1 passes the first test but whose axis is too short
    // to divide by.
    bool IsNeeded() const { return m_Cosine < NearlyParallel && m_Axis.squaredNorm() > NoAxis; }
    // The axis isn't normalized. In the second term its length supplies the sine that the formula
    // wants; in the last term it occurs twice, hence the division by its squared length. From (1,
    // 0, 0) to (0, 1, 0) the axis is (0, 0, 1) and the cosine 0, so v = (1, 0, 0) becomes (0, 1,
    // 0).
    Vector3f operator()(const Vector3f& v) const {
        return v * m_Cosine + cross(m_Axis, v) + m_Axis * (dot(m_Axis, v) * (1.0f - m_Cosine) / m_Axis.squaredNorm());
    }

private:
    float m_Cosine;
    Vector3f m_Axis;  // as long as the sine
};

// ---- Four numbers at once

float Least(Float4 values) { return std::min(std::min(values[0], values[1]), std::min(values[2], values[3])); }

// The lowest number among the lanes that have the least value. Without branches: they couldn't be foreseen.
int NumberOfLeast(Float4 values, Int4 numbers) {
    // Lanes above the least value get the largest integer and so drop out of the minimum below.
    // Values {3, 1, 1, 2} with the numbers {0, 1, 2, 3} leave 1 and 2, and the result is 1.
    const Int4 found = values > Least(values) ? Int4{} + INT32_MAX : numbers;
    return std::min(std::min(found[0], found[1]), std::min(found[2], found[3]));
}
// These are also the pair numbers for the first candidate of i, where 4 * i is 0.
constexpr Int4 Lanes{0, 1, 2, 3};

// ---- Orientations

template <std::size_t Count>
using Axes = std::array<Vector3f, Count>;

// A quarter turn about n follows q. The position in the array is the number of turns, which
// BestTurns relies on.
Axes<2> AxesOf4(const Vector3f& q, const Vector3f& n) { return {q, cross(n, q)}; }
// The order is -60, 0 and +60 degrees: turning about -n goes the other way. Together with their
// negatives these are the six directions.
Axes<3> AxesOf6(const Vector3f& q, const Vector3f& n) { return {rotate_plus60(q, -n), q, rotate_plus60(q, n)}; }

// The indices of the chosen axes, and their cosine with its sign. A negative one means that the
// opposite of axis j is the one that fits axis i.
struct AxisMatch {
    int i = 0, j = 0;
    float cosine = 0.0f;
};

// The two that are most nearly parallel; of equal pairs the first.
template <std::size_t CountI, std::size_t CountJ>
AxisMatch MatchAxes(const Axes<CountI>& ofI, const Axes<CountJ>& ofJ) {
    // An unused lane can't be chosen: its value is 0, the largest that a negated absolute value
    // can have. If all lanes are 0, the number 0 wins, which is a real pair. So j always stays
    // below CountJ.
    static_assert(CountJ < 4);
    // The axes of j, one in each lane. Those that are left stay null, and so lose to all.
    Float4 x{}, y{}, z{};
    for (int j = 0; j < int(CountJ); ++j) x[j] = ofJ[j].x, y[j] = ofJ[j].y, z[j] = ofJ[j].z;
    const auto cosinesTo = [&](const Vector3f& v) { return v.x * x + v.y * y + v.z * z; };

    // For each axis of j the best one of i. A pair has the number 4 * i + j.
    Float4 cosines = cosinesTo(ofI[0]), least = -Abs(cosines);
    Int4 pairs = Lanes;
    // The comparison is strict, so an earlier axis of i keeps its place in a tie. The least values
    // must be updated last, because both selections above compare with the old ones.
    for (int i = 1; i < int(CountI); ++i) {
        const Float4 others = cosinesTo(ofI[i]), values = -Abs(others);
        pairs = values < least ? 4 * i + Lanes : pairs;
        cosines = values < least ? others : cosines;
        least = Min(values, least);
    }
    // The lane of a pair is its j, so the number 6 means i = 1 and j = 2, and the signed cosine is
    // found in lane 2.
    const int best = NumberOfLeast(least, pairs);
    return {best / 4, best % 4, cosines[best % 4]};
}

// Only the axis of j may be negated; that of i is returned as it is. The two returned vectors
// therefore never point away from each other by more than 90 degrees, apart from rounding.
template <std::size_t CountI, std::size_t CountJ>
VectorPair BestPair(const Axes<CountI>& ofI, const Axes<CountJ>& ofJ) {
    const AxisMatch match = MatchAxes(ofI, ofJ);
    return {ofI[match.i], Signed(ofJ[match.j], match.cosine)};
}

// The axes are 180 / Count degrees apart, so the opposite of axis j is Count turns further on.
// With two axes, j = 1 and a negative cosine give 3, or 270 degrees. The first number stays below
// Count, the second below 2 * Count.
template <std::size_t Count>
std::pair<int, int> BestTurns(const Axes<Count>& ofI, const Axes<Count>& ofJ) {
    const AxisMatch match = MatchAxes(ofI, ofJ);
    return {match.i, match.cosine < 0.0f ? match.j + int(Count) : match.j};
}

// The axes of j in the plane of i. Of four directions, the quarter turn comes first and so wins a tie.
Axes<2> FoldedAxesOf4(const Vector3f& nI, const Vector3f& qJ, const Vector3f& nJ) {
    // q has to be brought into the plane first, as the quarter turn is taken about nI. The
    // reversed order means that index 0 is one turn and index 1 none;
    // orientation_index_intrinsic_4 undoes this.
    const Vector3f q = transport_to_normal(qJ, nJ, nI);
    return {cross(nI, q), q};
}
Axes<3> FoldedAxesOf6(const Vector3f& nI, const Vector3f& qJ, const Vector3f& nJ) {
    return AxesOf6(transport_to_normal(qJ, nJ, nI), nI);
}

// ---- Lattices

// Whole numbers, kept as floats.
struct Steps {
    float a, b;

    // Bit 0 of k steps along the first axis and bit 1 along the second, so k = 2 is (a, b + 1).
    // The lanes in CornersOf must keep the same order, since lane numbers are passed in here.
    Steps ToCorner(int k) const { return {a + float(k & 1), b + float(k >> 1)}; }
    Vector2i AsIntegers() const {
        // Converting a float that doesn't fit into an integer is undefined. Whatever isn't below
        // 2^30 in size becomes 2^30, including large negative numbers, infinities and NaN, for
        // which the comparison is false.
        const auto convert = [](float x) { return std::abs(x) < 0x1p30f ? std::int32_t(x) : 1 << 30; };
        return {convert(a), convert(b)};
    }
};

// The four corners of a cell, one in each lane. Most of the solver's time goes into comparing these.
struct Corners {
    // Stored by coordinate instead of by point, so that one expression gives the distances of all
    // four corners.
    Float4 x, y, z;

    Vector3f operator[](int k) const { return {x[k], y[k], z[k]}; }
    Float4 SquaredDistancesTo(const Vector3f& p) const {
        const Float4 dx = x - p.x, dy = y - p.y, dz = z - p.z;
        return dx * dx + dy * dy + dz * dz;
    }
};

// The shape of a cell decides the angle between the lattice axes, 60 or 90 degrees, and with it
// how coordinates and the nearest point are found.
enum class Cells { Triangles, Squares };

template <Cells Shape>
class Lattice {
public:
    // q must be a unit vector perpendicular to n, and invScale the reciprocal of scale: points are
    // made with one and coordinates with the other, so otherwise At and Coordinates wouldn't undo
    // each other.
    Lattice(const Vector3f& o, const Vector3f& q, const Vector3f& n, float scale, float invScale)
        : m_O(o),
          m_Q(q),
          m_T(Shape == Cells::Squares ? cross(n, q) : rotate_plus60(q, n)),
          m_Scale(scale),
          m_InvScale(invScale) {}

    Vector3f At(const Steps& steps) const { return m_O + (m_Q * steps.a + m_T * steps.b) * m_Scale; }

    Corners CornersOf(const Steps& cell) const {
        // The lanes are (0, 0), (1, 0), (0, 1) and (1, 1), counted from the cell's lowest corner.
        const Float4 a = cell.a + Float4{0, 1, 0, 1}, b = cell.b + Float4{0, 0, 1, 1};
        const auto along = [&](int axis) { return m_O[axis] + (m_Q[axis] * a + m_T[axis] * b) * m_Scale; };
        return {along(0), along(1), along(2)};
    }

    // Rounds down also below zero, so -0.2 belongs to cell -1. A height of x above the lattice
    // plane has no influence, because x is only measured along the two axes.
    Steps Floor(const Vector3f& x) const {
        const auto [a, b] = Coordinates(x);
        return {std::floor(a), std::floor(b)};
    }

    Steps Round(const Vector3f& x) const {
        if constexpr (Shape == Cells::Squares) {
            // With perpendicular axes the nearest point follows from rounding each coordinate by
            // itself. A half is rounded away from zero.
            const auto [a, b] = Coordinates(x);
            return {std::round(a), std::round(b)};
        } else {
            // With oblique axes, rounding each coordinate can miss the nearest point. Coordinates
            // (0.45, 0.4) would round to (0, 0) at a squared distance of 0.5425, in units of the
            // scale, but (1, 0) is at 0.2425. So all four corners of the cell are compared, and in
            // a tie the lowest corner number wins.
            const Steps cell = Floor(x);
            return cell.ToCorner(NumberOfLeast(CornersOf(cell).SquaredDistancesTo(x), Lanes));
        }
    }

private:
    std::pair<float, float> Coordinates(const Vector3f& x) const {
        const float alongQ = dot(m_Q, x - m_O), alongT = dot(m_T, x - m_O);
        if constexpr (Shape == Cells::Squares) return {alongQ * m_InvScale, alongT * m_InvScale};
        // The axes are oblique, with q · t = 1/2.
        constexpr float Third = 1.0f / 3.0f;
        // For x = a * q + b * t, the products are a + b / 2 along q and a / 2 + b along t, and
        // this solves the two equations. With a = 1 and b = 2 they are 2 and 2.5, which gives (8 -
        // 5) / 3 = 1 and (10 - 4) / 3 = 2.
        return {(4.0f * alongQ - 2.0f * alongT) * Third * m_InvScale,
                (4.0f * alongT - 2.0f * alongQ) * Third * m_InvScale};
    }

    Vector3f m_O, m_Q, m_T;
    float m_Scale, m_InvScale;
};
using TriLattice = Lattice<Cells::Triangles>;
using QuadLattice = Lattice<Cells::Squares>;

// The steps of i and j are counted in their own lattices, each from its own origin, so they can't
// be compared with each other directly. The points are positions in space and can.
struct CornerMatch {
    Steps i, j;
    VectorPair points;
    float squaredDistance;

    // The error is a squared distance, and is left out if the pointer is null.
    std::pair<Vector2i, Vector2i> Indices(float* error) const {
        if (error) *error = squaredDistance;
        return {i.AsIntegers(), j.AsIntegers()};
    }
};

// Looks at 16 pairs: the corners of the cell around the meeting point in one lattice against those
// in the other. Neither lattice is turned, so the distances are measured straight through space.
template <class L>
CornerMatch MatchCorners(const Vector3f& pI, const Vector3f& nI, const Vector3f& qI, const Vector3f& oI,
                         const Vector3f& pJ, const Vector3f& nJ, const Vector3f& qJ, const Vector3f& oJ, float scale,
                         float invScale) {
    const L latticeI(oI, qI, nI, scale, invScale), latticeJ(oJ, qJ, nJ, scale, invScale);
    const Vector3f meeting = tangent_planes_midpoint(pI, nI, pJ, nJ);
    // The meeting point should lie in both planes, but may miss them where they are nearly
    // parallel. Floor works all the same, as it ignores the height above a plane.
    const Steps cellI = latticeI.Floor(meeting), cellJ = latticeJ.Floor(meeting);
    const Corners cornersI = latticeI.CornersOf(cellI), cornersJ = latticeJ.CornersOf(cellJ);

    // For each corner of j the nearest of i. A pair has the number 4 * kI + kJ.
    Float4 least = cornersJ.SquaredDistancesTo(cornersI[0]);
    Int4 pairs = Lanes;
    // Strictly less, so that an equal distance leaves the earlier corner of i in place and the
    // result doesn't depend on more than the order of the corners.
    for (int kI = 1; kI < 4; ++kI) {
        const Float4 distances = cornersJ.SquaredDistancesTo(cornersI[kI]);
        pairs = distances < least ? 4 * kI + Lanes : pairs;
        least = Min(distances, least);
    }
    // The number 9, for example, is corner 2 of i with corner 1 of j.
    const int best = NumberOfLeast(least, pairs), kI = best / 4, kJ = best % 4;
    return {cellI.ToCorner(kI), cellJ.ToCorner(kJ), {cornersI[kI], cornersJ[kJ]}, Least(least)};
}

// The lattice of j, turned into the plane of i about the line where the two planes meet.
template <class L>
L FoldedLattice(const Vector3f& pI, const Vector3f& nI, const Vector3f& pJ, const Vector3f& nJ, const Vector3f& qJ,
                const Vector3f& oJ, float scale, float invScale) {
    const Transport fold(nJ, nI);
    // For nearly equal or opposite normals j's origin and direction are taken over unturned. The
    // second axis is still built with nI, not nJ.
    if (!fold.IsNeeded()) return L(oJ, qJ, nI, scale, invScale);
    const Vector3f meeting = tangent_planes_midpoint(pI, nI, pJ, nJ);
    // The meeting point is the fixed point of the turn. Turning oJ about the origin of space
    // instead would shift the lattice away from the line that the two planes share.
    return L(meeting + fold(oJ - meeting), fold(qJ), nI, scale, invScale);
}

}  // namespace

// ---- Turns

Vector3f rotate_plus60(const Vector3f& d, const Vector3f& n) {
    // Rodrigues' formula for a unit normal with the cosine 1/2, where 1 - cosine is 1/2 too, so
    // that both terms share the factor. It holds for a d outside the plane as well.
    return 0.5f * (d + n * dot(n, d)) + Sin60 * cross(n, d);
}

Vector3f rotate60(const Vector3f& d, const Vector3f& n, int steps) {
    if (steps < 0 || steps > 5) throw std::runtime_error("rotate60: invalid argument");
    // The remainder 2 means 120 degrees, made as the opposite of -60. Steps from 3 on add half a
    // turn by negation: 5 has the remainder 2, and the opposite of 120 is 300 degrees. Negation is
    // half a turn only if d is perpendicular to n.
    const Vector3f turned = steps % 3 == 0 ? d : steps % 3 == 1 ? rotate_plus60(d, n) : -rotate_plus60(d, -n);
    return steps < 3 ? turned : -turned;
}

// Takes 0 to 3 steps. An odd number needs the cross product, and from 2 on the result is negated:
// 3 gives the opposite of the quarter turn, or 270 degrees.
Vector3f rotate90(const Vector3f& d, const Vector3f& n, int steps) {
    const Vector3f turned = steps & 1 ? cross(n, d) : d;
    return steps < 2 ? turned : -turned;
}

// The normal is unused, as half a turn in any plane that contains d is its negation. The parameter
// keeps the signature equal to that of the other turns, so that all fit into OrientationKernels.
Vector3f rotate180(const Vector3f& d, const Vector3f&, int steps) { return steps & 1 ? -d : d; }

// Where the normals nearly agree q comes back unchanged, so it may still lean out of the new plane
// by a small angle.
Vector3f transport_to_normal(const Vector3f& q, const Vector3f& nFrom, const Vector3f& nTo) {
    const Transport transport(nFrom, nTo);
    return transport.IsNeeded() ? transport(q) : q;
}

// By Lagrange multipliers, one for each plane. The small addend keeps them finite when the planes are parallel.
Vector3f tangent_planes_midpoint(const Vector3f& pI, const Vector3f& nI, const Vector3f& pJ, const Vector3f& nJ) {
    // The result is the point of both planes that is nearest to the middle of pI and pJ. Take pI =
    // (0, 0, 0) with the normal z, and pJ = (1, 0, 1) with the normal x. The heights are 1 and -1,
    // the multipliers about 2 and -2, and (0.5, 0, 0.5) moves to about (1, 0, 0), which has z = 0
    // and x = 1.
    const float cosine = dot(nI, nJ), factor = 1.0f / (1.0f - cosine * cosine + 1e-4f);
    const float heightOverI = dot(nI, pJ - pI), heightOverJ = dot(nJ, pI - pJ);
    const float lambdaI = 2.0f * (heightOverI - cosine * heightOverJ) * factor;
    const float lambdaJ = 2.0f * (heightOverJ - cosine * heightOverI) * factor;
    return 0.5f * (pI + pJ) - 0.25f * (lambdaI * nI + lambdaJ * nJ);
}

// ---- Lattices

Vector3f lattice_floor_tri(const Vector3f& o, const Vector3f& q, const Vector3f& n, const Vector3f& x, float scale,
                           float invScale) {
    // Gives the lowest corner of the cell that holds x, which needn't be the corner nearest to it.
    const TriLattice lattice(o, q, n, scale, invScale);
    return lattice.At(lattice.Floor(x));
}

Vector3f lattice_floor_quad(const Vector3f& o, const Vector3f& q, const Vector3f& n, const Vector3f& x, float scale,
                            float invScale) {
    const QuadLattice lattice(o, q, n, scale, invScale);
    return lattice.At(lattice.Floor(x));
}

Vector2i lattice_floor_index_tri(const Vector3f& o, const Vector3f& q, const Vector3f& n, const Vector3f& x,
                                 float scale, float invScale) {
    return TriLattice(o, q, n, scale, invScale).Floor(x).AsIntegers();
}

Vector2i lattice_floor_index_quad(const Vector3f& o, const Vector3f& q, const Vector3f& n, const Vector3f& x,
                                  float scale, float invScale) {
    return QuadLattice(o, q, n, scale, invScale).Floor(x).AsIntegers();
}

Vector3f lattice_round_tri(const Vector3f& o, const Vector3f& q, const Vector3f& n, const Vector3f& x, float scale,
                           float invScale) {
    const TriLattice lattice(o, q, n, scale, invScale);
    return lattice.At(lattice.Round(x));
}

Vector3f lattice_round_quad(const Vector3f& o, const Vector3f& q, const Vector3f& n, const Vector3f& x, float scale,
                            float invScale) {
    const QuadLattice lattice(o, q, n, scale, invScale);
    return lattice.At(lattice.Round(x));
}

// ---- Orientations

VectorPair orientation_pair_extrinsic_2(const Vector3f& qI, const Vector3f&, const Vector3f& qJ, const Vector3f&) {
    // The opposite of qJ is the only alternative, so one sign decides, without a search over axes.
    return {qI, Signed(qJ, dot(qI, qJ))};
}

VectorPair orientation_pair_extrinsic_4(const Vector3f& qI, const Vector3f& nI, const Vector3f& qJ,
                                        const Vector3f& nJ) {
    return BestPair(AxesOf4(qI, nI), AxesOf4(qJ, nJ));
}

VectorPair orientation_pair_extrinsic_6(const Vector3f& qI, const Vector3f& nI, const Vector3f& qJ,
                                        const Vector3f& nJ) {
    return BestPair(AxesOf6(qI, nI), AxesOf6(qJ, nJ));
}

VectorPair orientation_pair_intrinsic_2(const Vector3f& qI, const Vector3f& nI, const Vector3f& qJ,
                                        const Vector3f& nJ) {
    // Once qJ lies in the plane of i, only the turn between the two matters. So qI stays fixed as
    // the single axis of i, and the choice is left to j; the other intrinsic kernels do the same.
    return BestPair(Axes<1>{qI}, Axes<1>{transport_to_normal(qJ, nJ, nI)});
}

VectorPair orientation_pair_intrinsic_4(const Vector3f& qI, const Vector3f& nI, const Vector3f& qJ,
                                        const Vector3f& nJ) {
    return BestPair(Axes<1>{qI}, FoldedAxesOf4(nI, qJ, nJ));
}

VectorPair orientation_pair_intrinsic_6(const Vector3f& qI, const Vector3f& nI, const Vector3f& qJ,
                                        const Vector3f& nJ) {
    return BestPair(Axes<1>{qI}, FoldedAxesOf6(nI, qJ, nJ));
}

std::pair<int, int> orientation_index_extrinsic_2(const Vector3f& qI, const Vector3f&, const Vector3f& qJ,
                                                  const Vector3f&) {
    return {0, dot(qI, qJ) < 0.0f ? 1 : 0};
}

std::pair<int, int> orientation_index_extrinsic_4(const Vector3f& qI, const Vector3f& nI, const Vector3f& qJ,
                                                  const Vector3f& nJ) {
    return BestTurns(AxesOf4(qI, nI), AxesOf4(qJ, nJ));
}

// Both count from -60 degrees, which cancels in their difference.
std::pair<int, int> orientation_index_extrinsic_6(const Vector3f& qI, const Vector3f& nI, const Vector3f& qJ,
                                                  const Vector3f& nJ) {
    return BestTurns(AxesOf6(qI, nI), AxesOf6(qJ, nJ));
}

std::pair<int, int> orientation_index_intrinsic_2(const Vector3f& qI, const Vector3f& nI, const Vector3f& qJ,
                                                  const Vector3f& nJ) {
    // Here a dot product of exactly 0 counts as a half turn, whereas the extrinsic kernel counts
    // it as none.
    return {0, dot(qI, transport_to_normal(qJ, nJ, nI)) > 0.0f ? 0 : 1};
}

std::pair<int, int> orientation_index_intrinsic_4(const Vector3f& qI, const Vector3f& nI, const Vector3f& qJ,
                                                  const Vector3f& nJ) {
    const AxisMatch match = MatchAxes(Axes<1>{qI}, FoldedAxesOf4(nI, qJ, nJ));
    // Undoes the order of FoldedAxesOf4: axis 0 is one quarter turn and axis 1 none. The opposite
    // direction is two more, so axis 0 with a negative cosine gives 3.
    const int turnsOfAxis = 1 - match.j;
    return {0, match.cosine > 0.0f ? turnsOfAxis : turnsOfAxis + 2};
}

std::pair<int, int> orientation_index_intrinsic_6(const Vector3f& qI, const Vector3f& nI, const Vector3f& qJ,
                                                  const Vector3f& nJ) {
    const AxisMatch match = MatchAxes(Axes<1>{qI}, FoldedAxesOf6(nI, qJ, nJ));
    // Axis 0 is at -60 degrees, which is 5 turns, axis 1 is at 6 or 0, and axis 2 at 7 or 1. The
    // opposite adds 3: axis 0 with a negative cosine gives 8 % 6 = 2, or 120 degrees.
    const int turnsOfAxis = match.j + 5;
    return {0, (match.cosine > 0.0f ? turnsOfAxis : turnsOfAxis + 3) % 6};
}

// ---- Positions

VectorPair position_pair_extrinsic_tri(const Vector3f& pI, const Vector3f& nI, const Vector3f& qI, const Vector3f& oI,
                                       const Vector3f& pJ, const Vector3f& nJ, const Vector3f& qJ, const Vector3f& oJ,
                                       float scale, float invScale) {
    return MatchCorners<TriLattice>(pI, nI, qI, oI, pJ, nJ, qJ, oJ, scale, invScale).points;
}

VectorPair position_pair_extrinsic_quad(const Vector3f& pI, const Vector3f& nI, const Vector3f& qI, const Vector3f& oI,
                                        const Vector3f& pJ, const Vector3f& nJ, const Vector3f& qJ, const Vector3f& oJ,
                                        float scale, float invScale) {
    return MatchCorners<QuadLattice>(pI, nI, qI, oI, pJ, nJ, qJ, oJ, scale, invScale).points;
}

std::pair<Vector2i, Vector2i> position_index_extrinsic_tri(const Vector3f& pI, const Vector3f& nI, const Vector3f& qI,
                                                           const Vector3f& oI, const Vector3f& pJ, const Vector3f& nJ,
                                                           const Vector3f& qJ, const Vector3f& oJ, float scale,
                                                           float invScale, float* error) {
    return MatchCorners<TriLattice>(pI, nI, qI, oI, pJ, nJ, qJ, oJ, scale, invScale).Indices(error);
}

std::pair<Vector2i, Vector2i> position_index_extrinsic_quad(const Vector3f& pI, const Vector3f& nI, const Vector3f& qI,
                                                            const Vector3f& oI, const Vector3f& pJ, const Vector3f& nJ,
                                                            const Vector3f& qJ, const Vector3f& oJ, float scale,
                                                            float invScale, float* error) {
    return MatchCorners<QuadLattice>(pI, nI, qI, oI, pJ, nJ, qJ, oJ, scale, invScale).Indices(error);
}

VectorPair position_pair_intrinsic_tri(const Vector3f& pI, const Vector3f& nI, const Vector3f&, const Vector3f& oI,
                                       const Vector3f& pJ, const Vector3f& nJ, const Vector3f& qJ, const Vector3f& oJ,
                                       float scale, float invScale) {
    // oI doesn't move; j's lattice is folded into its plane, and the point nearest to oI is taken
    // there. The returned point of j is thus a folded one, not a position in j's own plane.
    const auto lattice = FoldedLattice<TriLattice>(pI, nI, pJ, nJ, qJ, oJ, scale, invScale);
    return {oI, lattice.At(lattice.Round(oI))};
}

VectorPair position_pair_intrinsic_quad(const Vector3f& pI, const Vector3f& nI, const Vector3f&, const Vector3f& oI,
                                        const Vector3f& pJ, const Vector3f& nJ, const Vector3f& qJ, const Vector3f& oJ,
                                        float scale, float invScale) {
    const auto lattice = FoldedLattice<QuadLattice>(pI, nI, pJ, nJ, qJ, oJ, scale, invScale);
    return {oI, lattice.At(lattice.Round(oI))};
}

std::pair<Vector2i, Vector2i> position_index_intrinsic_quad(const Vector3f& pI, const Vector3f& nI, const Vector3f&,
                                                            const Vector3f& oI, const Vector3f& pJ, const Vector3f& nJ,
                                                            const Vector3f& qJ, const Vector3f& oJ, float scale,
                                                            float invScale, float* error) {
    const auto lattice = FoldedLattice<QuadLattice>(pI, nI, pJ, nJ, qJ, oJ, scale, invScale);
    const Steps steps = lattice.Round(oI);
    // Measured after folding, so the error is a squared distance to the turned lattice, not to j's
    // lattice as it lies in space.
    if (error) *error = (lattice.At(steps) - oI).squaredNorm();
    // oI is the origin of i's own lattice and needs no steps, so the offset is wholly in the steps
    // of j, counted from its folded origin.
    return {Vector2i(), steps.AsIntegers()};
}

// ---- The kernels of a symmetry

OrientationKernels orientation_kernels(int rotationalSymmetry, bool extrinsic) {
    // The three functions of an entry belong together: the index kernel's numbers are steps for
    // the turn beside it, in units of 180, 90 or 60 degrees. Mixing entries would give them
    // another meaning.
    switch (rotationalSymmetry) {
        case 2:
            if (extrinsic) return {orientation_pair_extrinsic_2, orientation_index_extrinsic_2, rotate180};
            return {orientation_pair_intrinsic_2, orientation_index_intrinsic_2, rotate180};
        case 4:
            if (extrinsic) return {orientation_pair_extrinsic_4, orientation_index_extrinsic_4, rotate90};
            return {orientation_pair_intrinsic_4, orientation_index_intrinsic_4, rotate90};
        case 6:
            if (extrinsic) return {orientation_pair_extrinsic_6, orientation_index_extrinsic_6, rotate60};
            return {orientation_pair_intrinsic_6, orientation_index_intrinsic_6, rotate60};
    }
    throw std::runtime_error("Unsupported symmetry!");
}

PositionKernels position_kernels(int positionalSymmetry, bool extrinsic) {
    switch (positionalSymmetry) {
        case 3:
            if (extrinsic) return {position_pair_extrinsic_tri, position_index_extrinsic_tri, lattice_round_tri};
            // There is no index kernel for folded triangle lattices, so a caller has to check for
            // null before using it.
            return {position_pair_intrinsic_tri, nullptr, lattice_round_tri};
        case 4:
            if (extrinsic) return {position_pair_extrinsic_quad, position_index_extrinsic_quad, lattice_round_quad};
            return {position_pair_intrinsic_quad, position_index_intrinsic_quad, lattice_round_quad};
    }
    // Reached by any symmetry other than 3 and 4, since both cases return.
    throw std::runtime_error("Unsupported symmetry!");
}

}  // namespace kyl::Algo::FieldRemesher
