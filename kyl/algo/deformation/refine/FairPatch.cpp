// A clamped plate, by mixed finite elements with linear functions. The Laplacian of a surface's places is its mean
// curvature. Over the cell around a vertex it amounts to what crosses the cell's rim: the cotangent sum over the
// vertex's edges, and on the border the direction in which the surface is to leave the patch. That direction is all
// that the normals are needed for. The variance of the curvature is made least.
//
// All this is linear only in small moves, so it is repeated on the surface that came out.
#include "kyl/algo/deformation/refine/FairPatch_internal.h"

#include <algorithm>
#include <cmath>
#include <Eigen/SparseCholesky>
#include <limits>

#include "kyl/data/surface/GPolyhedron.h"
#include "kyl/foundation/ThrowIfStopped_internal.h"

namespace kyl::Data::Surface::Details {

using Primitive::NextCorner, Primitive::PreviousCorner;

namespace {

constexpr int MostRounds = 10;
constexpr int Spreads = 5;                   // before each bend: what is still to be evened out would undo it
constexpr double Settled = 3e-3;             // of the patch's size
constexpr double AtRest = 0.1;               // the same: what still moves farther after all rounds never settles
constexpr double SteepestCotangent = 100.0;  // of slivers
constexpr int OnBorder = -1;
constexpr double Infinite = std::numeric_limits<double>::infinity();

double CotangentAt(const Triangle& t, int k) {
    const GVector3 a = t.Corner(NextCorner(k)) - t.Corner(k), b = t.Corner(PreviousCorner(k)) - t.Corner(k);
    const double sine = Cross(a, b).Length(), cosine = Dot(a, b);
    return std::abs(cosine) < SteepestCotangent * sine ? cosine / sine : std::copysign(SteepestCotangent, cosine);
}

class Plate {
public:
    Plate(GPolyhedron& patch, const std::vector<GVector3>& borderNormals)
        : m_Patch(patch), m_BorderNormals(borderNormals), m_Unknowns(patch.Vertices.size(), 0) {
        for (const Triangle* const t : patch.Triangles)
            for (int k = 0; k < 3; ++k)
                if (!t->Neighbor[k])
                    for (const int end : {k, int(NextCorner(k))}) m_Unknowns[t->Vertex[end]->TableIndex] = OnBorder;
        for (int& unknown : m_Unknowns)
            if (unknown != OnBorder) unknown = m_UnknownCount++;
        UpdateNormals();
    }

    bool IsFixed() const { return m_UnknownCount == 0; }

    // Evens out the triangles: each inner vertex goes half the way to the middle of those around it, but keeps its
    // height.
    void Spread() {
        std::vector<std::pair<GVector3, int>> around(m_Unknowns.size());
        for (const Triangle* const t : m_Patch.Triangles)
            for (int k = 0; k < 3; ++k) {
                auto& [sum, count] = around[t->Vertex[k]->TableIndex];
                sum += t->Corner(NextCorner(k)) - t->Corner(k);
                ++count;
            }
        for (std::size_t i = 0; i < around.size(); ++i) {
            if (m_Unknowns[i] == OnBorder) continue;
            const GVector3 way = around[i].first * (0.5 / around[i].second);
            m_Patch.Vertices[i]->Position += way - m_Normals[i] * Dot(way, m_Normals[i]);
        }
        UpdateNormals();
    }

    // Moves the inner vertices along their normals, and gives the length of the longest way: infinite if there is no
    // solution, and then none moves.
    double Bend() {
        const auto [gains, curvatures, cells] = Linearize();
        const double area = cells.sum(), mean = curvatures.sum() / area;
        const Matrix weighted = gains.transpose() * cells.cwiseMax(1e-9 * area).cwiseInverse().asDiagonal();
        const Matrix system = weighted * gains;
        if (!m_IsAnalyzed) m_Solver.analyzePattern(system);
        m_IsAnalyzed = true;
        m_Solver.factorize(system);
        if (m_Solver.info() != Eigen::Success) return Infinite;
        const Eigen::VectorXd ways = m_Solver.solve(weighted * (mean * cells - curvatures));
        if (!ways.allFinite()) return Infinite;
        for (std::size_t i = 0; i < m_Unknowns.size(); ++i)
            if (m_Unknowns[i] != OnBorder) m_Patch.Vertices[i]->Position += m_Normals[i] * ways[m_Unknowns[i]];
        UpdateNormals();
        return ways.lpNorm<Eigen::Infinity>();
    }

private:
    using Matrix = Eigen::SparseMatrix<double>;
    struct System {
        Matrix Gains;                // of the curvatures, by the moves of the unknowns
        Eigen::VectorXd Curvatures;  // along the normals, times the cells
        Eigen::VectorXd Cells;       // their areas
    };

    void UpdateNormals() {
        m_Normals = NormalsByArea(m_Patch);
        for (std::size_t i = 0; i < m_Normals.size(); ++i)
            if (m_Unknowns[i] == OnBorder) m_Normals[i] = m_BorderNormals[i];
    }

    System Linearize() const {
        const auto count = int(m_Unknowns.size());
        System system{Matrix(count, m_UnknownCount), Eigen::VectorXd::Zero(count), Eigen::VectorXd::Zero(count)};
        std::vector<Eigen::Triplet<double>> gains;
        const auto add = [&](int i, int j, double weight, const GVector3& side) {  // of the edge from i to j
            system.Curvatures[i] += weight * Dot(side, m_Normals[i]);
            if (m_Unknowns[i] == OnBorder) return;
            gains.emplace_back(i, m_Unknowns[i], -weight);
            gains.emplace_back(j, m_Unknowns[i], weight * Dot(m_Normals[i], m_Normals[j]));
        };
        for (const Triangle* const t : m_Patch.Triangles) {
            for (int k = 0; k < 3; ++k) {
                const int from = NextCorner(k), to = PreviousCorner(k);
                const auto i = int(t->Vertex[from]->TableIndex), j = int(t->Vertex[to]->TableIndex);
                const GVector3 side = t->Corner(to) - t->Corner(from);
                const double weight = 0.5 * CotangentAt(*t, k);
                add(i, j, weight, side);
                add(j, i, weight, -side);
                system.Cells[int(t->Vertex[k]->TableIndex)] += t->GetArea() / 3.0;
                if (t->Neighbor[from]) continue;
                const GVector3 outwards = Cross(side, m_Normals[i] + m_Normals[j]).Normalized() * (0.5 * side.Length());
                for (const int end : {i, j}) system.Curvatures[end] += Dot(outwards, m_Normals[end]);
            }
        }
        system.Gains.setFromTriplets(gains.begin(), gains.end());
        return system;
    }

    GPolyhedron& m_Patch;
    const std::vector<GVector3>& m_BorderNormals;
    std::vector<int> m_Unknowns;  // by the vertices' indices
    int m_UnknownCount = 0;
    std::vector<GVector3> m_Normals;
    Eigen::SimplicialLDLT<Matrix> m_Solver;
    bool m_IsAnalyzed = false;
};

}  // namespace

std::vector<GVector3> NormalsByArea(const GPolyhedron& mesh) {
    std::vector<GVector3> normals(mesh.Vertices.size());
    for (const Triangle* const t : mesh.Triangles)
        for (const MeshVertex* const v : t->Vertex) normals[v->TableIndex] += t->GetNormal(0);
    for (GVector3& normal : normals) normal = normal.Normalized();
    return normals;
}

bool FairPatch(GPolyhedron& patch, const std::vector<GVector3>& borderNormals, const Thermometer* onlyForStop) {
    Plate plate(patch, borderNormals);
    if (plate.IsFixed()) return true;
    GPointDouble low, high;
    patch.GetBoundingBox(low, high);
    const double size = (high - low).Length();
    double way = Infinite;
    for (int round = 0; round < MostRounds && !(way < Settled * size); ++round) {
        ThrowIfStopped(onlyForStop);
        for (int i = 0; i < Spreads; ++i) plate.Spread();
        way = plate.Bend();
    }
    return way < AtRest * size;
}

}  // namespace kyl::Data::Surface::Details
